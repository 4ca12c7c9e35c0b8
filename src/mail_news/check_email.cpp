#include "mail_news/check_email.h"

#include <algorithm>
#include <map>
#include <memory>
#include <ranges>
#include <set>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/chan_share.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "mail_news/mailbox_pop.h"
#include "users/online.h"
#include "users/user_prefs.h"

namespace {

constexpr int silence_limit_s = 30;
constexpr int undisturbed_s = 30;  // then a check may have to go for somebody else's

using account_key = std::pair<int, int>;  // user id and slot

struct watched_account {
    time_t due;  // or when the running check began
    bool record_only;
    std::shared_ptr<chan_caller> address;  // from which its user has come
};

std::map<account_key, watched_account> watched;
using check_queue = std::set<std::pair<time_t, account_key>>;
check_queue queue;                   // those that wait
std::map<account_key, int> running;  // the others, with their channels

check_email_account stored_account(account_key key) {
    return check_email_from_pref(user_value_get(key.first, check_email_slot_name(key.second)));
}

bool is_checkable(const check_email_account& account) {
    return ini_true(setting::check_email_enabled) && account.enabled && !account.host.empty() &&
           !account.user.empty() && !account.password.empty();
}

void schedule(account_key key, watched_account next) {
    watched[key] = next;
    queue.insert({next.due, key});
}

void check_email_one_complete(const mailbox_check& check) {
    const account_key key{check.uid, check.slot};
    running.erase(key);
    schedule(key, {time_now() + std::max(check.account.interval_s, 1), check.record_only, watched[key].address});
}

// One user's silent servers must not take all connections.
bool has_his_share(int uid) {
    const auto his = std::distance(running.lower_bound({uid, 0}), running.lower_bound({uid + 1, 0}));
    return his >= std::max(ini_get_int(setting::check_email_max_chans) / check_email_slots, 1);
}

auto checks_from(const std::shared_ptr<chan_caller>& address) {
    return std::ranges::count_if(running, [&](const auto& each) { return watched[each.first].address == address; });
}

// Users cost nothing, so the next one is of the address that has the fewest connections, and among those the one who
// has waited longest.
check_queue::iterator next_in_turn() {
    auto next = queue.end();
    auto fewest = std::ssize(running) + 1;
    for (auto due = queue.begin(); due != queue.end() && due->first <= time_now() && fewest > 0; ++due) {
        if (has_his_share(due->second.first)) continue;
        const auto his = checks_from(watched[due->second].address);
        if (his < fewest) next = due, fewest = his;
    }
    return next;
}

// Ends the longest check of an address that has more connections than this one will have.
bool make_room_for(account_key newcomer) {
    const auto has_too_many = [places = checks_from(watched[newcomer].address) + 1](const auto& each) {
        return checks_from(watched[each.first].address) > places;
    };
    auto others = running | std::views::filter(has_too_many);
    const auto longest = std::ranges::min_element(others, {}, [](const auto& each) { return watched[each.first].due; });
    if (longest == others.end() || time_now() - watched[longest->first].due < undisturbed_s) return false;
    chan* c = chan_find(longest->second);
    if (!c) return false;
    c->lookup_pending ? chan_do_close(*c) : chan_end(*c);  // without waiting for the server
    return true;
}

// False when there is no connection for it.
bool check_email_do_one(account_key key) {
    const check_email_account account = stored_account(key);
    if (!is_checkable(account)) {
        watched.erase(key);
        return true;
    }
    if (std::ssize(running) >= ini_get_int(setting::check_email_max_chans) && !make_room_for(key)) return false;
    chan* c = chan_new(chan_class::mailbox);
    if (!c) return false;
    running[key] = c->id;
    watched[key].due = time_now();
    mailbox_check_begin(*c, {key.first, key.second, account, watched[key].record_only}, check_email_one_complete);
    return true;
}

// The connections are few and shared, so a server that is silent, or never stops talking, must not keep one.
void end_overlong_checks() {
    for (const auto& [key, id] : std::map(running)) {
        chan* c = chan_find(id);
        if (c && c->is_open() &&
            (time_now() - c->last_read > silence_limit_s ||
             time_now() - watched[key].due > ini_get_time(setting::socket_expire)))
            chan_do_close(*c);
    }
}

void check_email_begin_user(int uid, bool changed) {
    for (int slot = 1; slot <= check_email_slots; slot++) {
        const check_email_account account = stored_account({uid, slot});
        const bool was_watched = changed && !account.seen.empty();
        if (is_checkable(account))
            schedule({uid, slot}, {time_now(), !account.notify_offline && !was_watched, chan_payer()});
    }
}

void check_email_clear_user(int uid) {
    for (int slot = 1; slot <= check_email_slots; slot++) {
        const account_key key{uid, slot};
        if (const auto account = watched.extract(key)) queue.erase({account.mapped().due, key});
        if (const auto check = running.extract(key))
            if (chan* c = chan_find(check.mapped())) chan_abandon(*c);
    }
}

}  // namespace

void check_email_do() {
    end_overlong_checks();
    for (auto next = next_in_turn(); next != queue.end(); next = next_in_turn()) {
        auto first = queue.extract(next);
        if (check_email_do_one(first.value().second)) continue;
        dmsg("too many channels currently used checking email now\n");
        queue.insert(std::move(first));
        return;
    }
}

void check_email_free_all() {
    while (!watched.empty()) check_email_clear_user(watched.begin()->first.first);
}

void check_email_state_change(int uid, int old_state, int new_state) {
    if (kalto_is_freeing() || (old_state != presence_offline && new_state != presence_offline)) return;
    check_email_clear_user(uid);
    if (new_state != presence_offline) check_email_begin_user(uid, false);
}

void check_email_prefs_updated(int uid, int state) {
    if (state == presence_offline) return;
    check_email_clear_user(uid);
    check_email_begin_user(uid, true);
}

void check_email_apply_default(int uid, const std::string& name, const std::string& password,
                               const std::string& email) {
    const std::string first_slot = check_email_slot_name(1);
    if (!ini_true(setting::check_email_enabled) || !user_value_get(uid, first_slot).empty()) return;
    const std::optional<check_email_account> account = check_email_first_account(name, password, email);
    if (account && user_value_set(uid, first_slot, check_email_to_pref(*account)))
        check_email_prefs_updated(uid, user_state_get(host_id(), uid));
}

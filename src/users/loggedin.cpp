#include "users/loggedin.h"

#include <algorithm>
#include <cstdio>
#include <unordered_map>
#include <utility>

#include "base/before_main.h"
#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/visitor.h"
#include "discussions/sub.h"
#include "users/friends.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/remembered_login.h"
#include "users/rooms.h"
#include "users/user_check.h"
#include "users/user_login.h"
#include "users/user_notices.h"
#include "users/user_prefs.h"
#include "users/user_table.h"
#include "web/request.h"
#include "web/turns.h"

loggedin_entry::loggedin_entry() = default;
loggedin_entry::~loggedin_entry() = default;

namespace {

constexpr size_t shown_name_length = 20;
constexpr int gives_way_after_s = 5 * 60;  // of silence, while others wait for a place
constexpr int image_refresh_s = 5 * 60;    // how far the last contact in the image may lag, for a start after a crash

std::unordered_map<int, std::unique_ptr<loggedin_entry>> sessions;  // by user id

// ---- Beginning

loggedin_entry& add_session(std::unique_ptr<loggedin_entry> entry, const Uinf& user) {
    entry->hid = user.hid;
    entry->uid = user.uid;
    entry->user = uinfo_user(user);
    entry->display = uinfo_display(user);
    entry->friends = user_friends_begin(user.uid);
    entry->ignore = user_ignore_read(user.uid);
    entry->subs = sub_read(user.uid);
    entry->folder_names = user_folder_names_read(user.uid);
    return *(sessions[user.uid] = std::move(entry));
}

void drop_old_login(loggedin_entry& entry) {
    imsg("User was still logged in \n");
    user_assign_update_chan(entry, nullptr, cmd_cur_chan());
    entry.listen_port = listen_none;
    entry.updates.clear();
    user_clear_chans(entry.hid, entry.uid, true);
    if (!entry.requests.empty()) imsg("User request(s) waiting %d\n", int(entry.requests.size()));
}

void give_tokens(loggedin_entry& entry, const login_origin& origin) {
    for (const int old_token = entry.token; entry.token == old_token;) entry.token = user_make_tok();
    entry.cookie_token = origin.client_version == 0 ? user_make_tok() : 0;
    entry.cookie_token_high = origin.client_version == 0 ? user_make_tok() : 0;
    entry.cookie_shown = false;
    entry.cookie_site.clear();
    entry.client_ip = origin.client_ip;
    entry.forwarded_for = origin.forwarded_for;
    entry.ssl = origin.ssl;
    entry.client_version = origin.client_version;
}

void keep_password(const Uinf& user, std::string_view password) {
    Uinf changed = user;
    if (password.empty() || !uinfo_sets(changed, user_text::pass, password)) return;
    dmsg("Caching the password of user %d\n", user.uid);
    if (!uinfo_save(changed, true)) imsg("The password of user %d is not cached\n", user.uid);
}

void announce(const loggedin_entry& entry) {
    const char* preference = entry.login_state == login_state_online ? "online_msg" : "offline_msg";
    user_state_set3(entry.hid, entry.uid, user_set_state_translate(entry.login_state), 0,
                    user_value_get(entry.uid, preference));
}

loggedin_entry& reactivate(std::unique_ptr<loggedin_entry> image, const Uinf& user) {
    imsg("User  re-login %d %d %s\n", user.uid, user.uid, uinfo_user(user).c_str());
    gmsg({log_id::users, log_id::actions}, "Re-activating login of %s (%s)", uinfo_display(user).c_str(),
         cmd_full_username(user.hid, user.uid).c_str());
    loggedin_entry& entry = add_session(std::move(image), user);
    entry.last_contact = entry.last_command = time_now();
    announce(entry);
    friend_updates(entry.uid, true);
    user_notices.came_back(entry.uid);
    return entry;
}

// ---- A full server

time_t last_heard_of(const loggedin_entry& entry) {
    return entry.listen_chan && entry.listen_chan->is_open() ? time_now() : entry.last_contact;
}

// ---- Ending

void forget_ways_back(int uid) {
    std::remove(file_loggedin(uid).c_str());
    remembered_login_forget_all(uid);
}

bool has_expired(const loggedin_entry& entry) {
    return entry.last_contact < time_now() - ini_get_time(setting::online_expire) &&
           !(entry.listen_chan && entry.listen_chan->is_open());
}

const before_main connections{[] {
    chan_upper.on_gone = [](chan& c, bool record_goes) {
        user_clear_chan(c);
        if (record_goes) cmd_forget_chan(c);
    };
    chan_upper.user_text = [](const Uinf& user) {
        return str_format("%d:%d:%s", user.hid, user.uid, stringwidth(uinfo_display(user), shown_name_length).c_str());
    };
}};

}  // namespace

// ---- Finding

loggedin_entry* user_find_online(int uid) {
    const auto found = sessions.find(uid);
    return found == sessions.end() ? nullptr : found->second.get();
}

loggedin_entry* loggedin_user_find(int hid, int uid) {
    return hid == host_id() ? user_find_online(uid) : nullptr;
}

std::vector<int> loggedin_uids() {
    std::vector<int> uids;
    uids.reserve(sessions.size());
    for (const auto& [uid, entry] : sessions) uids.push_back(uid);
    return uids;
}

int users_num_online() {
    return int(sessions.size());
}

Uinf* uinfo_inf(const loggedin_entry& entry) {
    return uinfo_find(entry.hid, entry.uid, true);
}

void user_showinfo(const loggedin_entry& entry) {
    if (const Uinf* user = uinfo_inf(entry)) uinfo_tpl_set(*user);
}

// ---- Beginning

int user_make_tok() {
    return std::max(lib_rand(), 1);
}

int user_set_state_translate(int login_state) {
    if (login_state == login_state_idle) return presence_idle;
    return login_state == login_state_offline ? presence_offline : presence_online;
}

loggedin_entry& user_login_complete(const Uinf& user, std::string_view password, int login_state,
                                    const login_origin& origin) {
    imsg("user_login_complete\n");
    keep_password(user, password);  // first, because a new one ends the old session
    loggedin_entry* old = user_find_online(user.uid);
    if (old) drop_old_login(*old);
    loggedin_entry& entry = old ? *old : add_session(std::make_unique<loggedin_entry>(), user);
    give_tokens(entry, origin);
    entry.login_state = login_state;
    entry.last_command = time_now();
    // Without an image he can work all the same, but the last login's must not outlive this one.
    if (!loggedin_write(entry)) std::remove(file_loggedin(entry.uid).c_str());

    announce(entry);
    user_clear_popup_messages(entry);
    if (!old) friend_updates(entry.uid, true);
    user_notices.came(entry.uid);
    return entry;
}

bool loggedin_make_room(const login_origin& origin) {
    if (users_num_online() < ini_get_int(setting::max_online_users)) return true;
    std::vector<loggedin_entry*> holders;
    for (const auto& [uid, entry] : sessions) holders.push_back(entry.get());
    loggedin_entry* entry =
        loggedin_who_gives_way(holders, visitor_address(lib_int_to_ip(origin.client_ip), origin.forwarded_for),
                               [](const loggedin_entry&) { return true; });
    if (entry) loggedin_put_out(*entry);
    return entry != nullptr;
}

loggedin_entry* loggedin_who_gives_way(const std::vector<loggedin_entry*>& holders, const std::string& newcomer,
                                       bool (*is_at_work)(const loggedin_entry&)) {
    if (holders.empty()) return nullptr;
    loggedin_entry* silent =
        *std::ranges::min_element(holders, {}, [](const loggedin_entry* each) { return last_heard_of(*each); });
    if (time_now() - last_heard_of(*silent) >= gives_way_after_s) return silent;

    text_map<std::vector<loggedin_entry*>> by_address;
    for (loggedin_entry* each : holders) by_address[loggedin_address(*each)].push_back(each);
    const size_t his = by_address[newcomer].size();
    const auto& most =
        std::ranges::max_element(by_address, {}, [](const auto& each) { return each.second.size(); })->second;
    if (most.size() <= his + 1) return nullptr;

    loggedin_entry* found = *std::ranges::min_element(
        most, {}, [&](const loggedin_entry* each) { return std::pair(is_at_work(*each), each->last_command); });
    return is_at_work(*found) && most.size() * 2 <= holders.size() ? nullptr : found;
}

void loggedin_put_out(loggedin_entry& entry) {
    gmsg({log_id::users, log_id::actions}, "Logging out user %s from %s, as all places are taken", entry.user.c_str(),
         loggedin_address(entry).c_str());
    std::remove(file_loggedin(entry.uid).c_str());  // or his next request would bring him back
    user_assign_update_chan(entry, nullptr, cmd_cur_chan());
    user_logout(&entry);
}

std::string loggedin_address(const loggedin_entry& entry) {
    return visitor_address(lib_int_to_ip(entry.client_ip), entry.forwarded_for);
}

bool user_check_token(int hid, int uid, int token) {
    const loggedin_entry* entry = loggedin_user_find(hid, uid);
    return entry && entry->token == token;
}

loggedin_entry* user_find_loggedin(int hid, int uid, int token,
                                   const std::function<bool(const loggedin_entry&)>& admits) {
    if (hid != host_id() || token <= 0) return nullptr;
    if (loggedin_entry* entry = user_find_online(uid)) {
        if (entry->token == token) return admits(*entry) ? entry : nullptr;
        imsg("Token wrong for user %d\n", uid);
        return nullptr;
    }
    const Uinf* user = uinfo_find(hid, uid);
    if (!user) {
        imsg("No such user (%d) \n", uid);
        return nullptr;
    }
    imsg("Found list user=%s\n", uinfo_user(user).c_str());
    std::unique_ptr<loggedin_entry> image = user_is_banned(*user) ? nullptr : loggedin_read(uid, token);
    return image && admits(*image) ? &reactivate(std::move(image), *user) : nullptr;
}

// ---- While it lasts

void loggedin_attach(loggedin_entry& entry, chan& c) {
    if (c.loggedin == &entry) return;
    user_clear_chan(c);
    std::erase_if(entry.chan_ids, [&](int id) {
        const chan* other = chan_find(id);
        return !other || other->loggedin != &entry;
    });
    entry.chan_ids.push_back(c.id);
    c.loggedin = &entry;
}

void loggedin_contacted_now(loggedin_entry& entry) {
    entry.last_contact = time_now();
    if (!cur.chan || !cur.chan->update_request) entry.last_command = entry.last_contact;
    if (entry.last_contact - entry.last_written >= image_refresh_s) loggedin_write(entry);
}

bool loggedin_contacted_now2(int hid, int uid) {
    loggedin_entry* entry = loggedin_user_find(hid, uid);
    if (entry) loggedin_contacted_now(*entry);
    return entry != nullptr;
}

void user_assign_update_chan(loggedin_entry& entry, chan* c, const chan* keep) {
    chan* old = std::exchange(entry.listen_chan, c);
    if (!old || old == c) return;
    old->update_listener = false;
    if (old != keep) chan_close(*old, true);
}

void friend_updates(int uid, bool on) {
    const loggedin_entry* entry = user_find_online(uid);
    if (!entry) return;
    for (const friend_entry& each : entry->friends) {
        (on ? user_state_add_interest : user_state_del_interest)(each.hid, each.uid);
        (on ? local_online_add_interest : local_online_del_interest)(uid, each.hid, each.uid);
    }
}

void user_update_last_online_real(int uid) {
    Uinf* user = uinfo_find(host_id(), uid);
    if (!user) return;
    uinfo_seti(*user, user_int::last_online_real, time_now());
    uinfo_setf2(*user, user_flag2::is_never_logged_in, false);
    uinfo_save2(*user);
}

bool loggedin_change_locks_out(const Uinf& stored, const Uinf& changed) {
    const std::string& password = uinfo_gets(stored, user_text::pass);
    // A login only fills in the password that is held elsewhere; a form replaces it.
    const bool is_filled_in = password == external_password && !changed.pass_changed;
    return (!is_filled_in && password != uinfo_gets(changed, user_text::pass)) ||
           (user_is_banned(changed) && !user_is_banned(stored));
}

void loggedin_user_changed(const Uinf& user, bool locked_out) {
    loggedin_entry* entry = user_find_online(user.uid);
    if (entry) {
        entry->user = uinfo_user(user);
        entry->display = uinfo_display(user);
    }
    if (!locked_out) return;
    user_notices.locked_out(user.hid, user.uid);
    if (entry && cmd_cur_local_uid() == user.uid && cur.chan && cur.chan->token_num == entry->token)
        return forget_ways_back(user.uid);
    user_logout2(user.hid, user.uid);
    if (const Uinf* stored = uinfo_find(user.hid, user.uid)) user_clear_chan_inf(*stored);
}

// ---- Ending

void user_logout(loggedin_entry* entry) {
    if (!entry) return;
    const int hid = entry->hid, uid = entry->uid;
    if (user_state_get(hid, uid) != presence_offline)
        user_state_set3(hid, uid, presence_offline, 0, user_value_get(uid, "offline_msg"));
    friend_updates(uid, false);
    user_clear_chans(hid, uid, false);
    sessions.erase(uid);
    user_update_last_online_real(uid);
    user_notices.left(uid);
}

void user_logout2(int hid, int uid) {
    if (hid != host_id()) return;
    if (loggedin_entry* entry = user_find_online(uid)) {
        user_assign_update_chan(*entry, nullptr, cmd_cur_chan());
        user_logout(entry);
    }
    forget_ways_back(uid);
}

// When a network fails, many fall silent at the same moment.
void loggedin_expire() {
    std::vector<int> silent;
    for (const auto& [uid, entry] : sessions)
        if (has_expired(*entry)) silent.push_back(uid);
    turns_begin([silent](const turn& time) mutable {
        while (!silent.empty()) {
            loggedin_entry* entry = user_find_online(silent.back());
            silent.pop_back();
            if (!entry || !has_expired(*entry)) continue;  // he has come back meanwhile
            gmsg({log_id::users, log_id::actions}, "Auto-logout user %s. Last contacted %s ago", entry->user.c_str(),
                 lib_time_approx(time_now() - entry->last_contact).c_str());
            entry->listen_port = listen_expired;
            loggedin_write(*entry);
            user_logout(entry);
            if (time.is_over()) break;
        }
        return !silent.empty();
    });
}

void user_exit() {
    for (const int uid : loggedin_uids()) {
        loggedin_entry& entry = *user_find_online(uid);
        loggedin_write(entry);
        user_clear_chans(entry.hid, uid, false);
        if (user_state_get(entry.hid, uid) != presence_offline)
            user_state_set3(entry.hid, uid, presence_offline, 0, "");
    }
    sessions.clear();
}

// ---- Connections

void user_clear_chan(chan& c) {
    loggedin_entry* entry = std::exchange(c.loggedin, nullptr);
    if (entry && entry->listen_chan == &c) {
        entry->listen_chan = nullptr;
        entry->last_contact = time_now();  // he has been there until now, and has the usual time to come back
    }
    c.update_listener = false;
    c.token_num = 0;
    const Uinf* user = std::exchange(c.user, nullptr);
    if (!user) return;
    const int hid = user->hid, uid = user->uid;
    for (const changes_entry& watched : std::exchange(c.changes, {})) {
        // He may have come back on another connection before this one was found dead.
        const online_entry* member = online_find(watched.gid, hid, uid);
        if (member && member->push_chan == &c) online_leave(watched.gid, hid, uid);
        if (watched.talk_id > 0) user_notices.talk_connection_lost(watched.talk_id, hid, uid, c);
    }
}

void user_clear_chans(int hid, int uid, bool close) {
    loggedin_entry* entry = loggedin_user_find(hid, uid);
    if (!entry) return;
    for (const int id : std::exchange(entry->chan_ids, {})) {
        chan* c = chan_find(id);
        if (!c || c->loggedin != entry) continue;
        user_clear_chan(*c);
        if (close && c != cmd_cur_chan() && c->is_open()) chan_do_close(*c);
    }
}

void user_clear_chan_inf(const Uinf& user) {
    for (chan* c : chan_getlist())
        if (c->user == &user) user_clear_chan(*c);
}

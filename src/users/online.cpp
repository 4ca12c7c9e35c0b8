/*
 * Answers what presence a user has, and carries changes of it to those concerned. kept_in_record
 * decides where the truth lies: in the user table for our own users, and on the master for all,
 * otherwise in remote_states. A change enters through user_state_set3, is written down, and only
 * then leaves through user_state_tell, first to local friends and then to user_notices. Telling
 * may remove entries from remote_states, so no reference into it may be used afterwards.
 */
#include "users/online.h"

#include <algorithm>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/kalto.h"
#include "users/loggedin_news.h"
#include "users/presence_tables.h"
#include "users/user_notices.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"

// Shared with online_servers.cpp. user_state_find makes the entries; they go when the last
// interest is dropped.
std::unordered_map<uint64_t, user_state> remote_states;

namespace {

// Indexed by the state's number, so the order is fixed: 2 is Online, 3 Idle, 5 Unknown.
// Translation waits until user_state_string, as the language may differ from call to call.
constexpr const char* state_names[] = {
    lang_mark("Unknown (Error)"), lang_mark("Offline"), lang_mark("Online"), lang_mark("Idle"),
    lang_mark("Online now"),      lang_mark("Unknown"),
};

interest_table local_interests;
int num_online = 0, num_idle = 0;

bool kept_in_record(int hid) {
    return hid == host_id() || kalto_ismaster();
}

// Asking makes no entry, or anybody could fill the table by asking for users who do not exist.
const user_state& heard_of(int hid, int uid) {
    static const user_state nothing;
    const auto found = remote_states.find(presence_key(hid, uid));
    return found == remote_states.end() ? nothing : found->second;
}

// Each comparison counts as 0 or 1: from online to idle, num_online gets 0 - 1 and num_idle 1 - 0.
// An unchanged state adds nothing.
void user_state_changed(int old_state, int new_state) {
    num_online += (new_state == presence_online) - (old_state == presence_online);
    num_idle += (new_state == presence_idle) - (old_state == presence_idle);
}

void tell_from_record(const Uinf& user, int state, int seconds_ago) {
    user_state_tell(user.hid, user.uid, state, seconds_ago, uinf_status_message(user, false, false),
                    uinf_status_message(user, false, true));
}

struct record_change {
    // Kept because change_record overwrites the state in the record, and the caller still has to
    // compare.
    int old_state;
    bool message_changed = false;
    bool saved = true;
};

// State and time change in the table's own record, so that they hold also while the disk is full.
record_change change_record(Uinf& user, int state, int seconds_ago, std::optional<std::string_view> message) {
    record_change change{.old_state = user.state};
    // Only entering or leaving online moves the time, so going from idle to offline keeps the
    // moment when he was last online.
    const bool comes_or_goes = state != user.state && (state == presence_online || user.state == presence_online);
    const bool relayed = kalto_ismaster() && !uinfo_is_local(user);
    if (comes_or_goes || relayed) uinfo_seti(user, user_int::last_online, time_now() - seconds_ago);
    user.state = state;

    change.message_changed = message && *message != uinfo_gets(user, user_text::status_message);
    if (state == change.old_state && !change.message_changed) return change;
    // The new message goes into a copy, so that a failed save leaves the old one in the table.
    Uinf changed = user;
    if (change.message_changed) uinfo_sets(changed, user_text::status_message, str_until(*message, "\r\n<>"));
    change.saved = uinfo_save(changed, true);
    return change;
}

void change_remote_state(int hid, int uid, int state, int seconds_ago, std::optional<std::string_view> message) {
    user_state& heard = user_state_find(hid, uid);
    if (state == heard.state && (!message || *message == heard.status_message)) return;
    // The first state after unknown is a discovery, not an arrival. Entering it beforehand keeps
    // user_state_tell from raising a notice, also when contact returns after a loss.
    if (heard.state == presence_unknown) loggedin_learn_presence(hid, uid, state);
    if (message) heard.status_message = *message;
    heard.state = state == 0 ? presence_unknown : state;
    // A negative number means that the time is not known. It is stored as 0, which
    // user_state_get_online_ago turns back into online_ago_unknown.
    heard.online_since = seconds_ago >= 0 ? time_now() - seconds_ago : 0;
    const std::string told = heard.status_message;  // the entry goes when his last watcher does
    user_state_tell(hid, uid, state, seconds_ago, told, told);
}

// A time in the future, as after the clock was set back, gives 0; one too long ago gives the
// largest value.
int seconds_since(time_t time) {
    return static_cast<int>(std::clamp<time_t>(time_now() - time, 0, INT32_MAX));
}

}  // namespace

// Makes the entry if there is none, unlike heard_of. The ids are written into it because
// heard_of_others passes on entries without their keys.
user_state& user_state_find(int hid, int uid) {
    user_state& heard = remote_states[presence_key(hid, uid)];
    heard.hid = hid;
    heard.uid = uid;
    return heard;
}

// ---- Asking

int user_state_get(int hid, int uid) {
    if (!kept_in_record(hid)) return heard_of(hid, uid).state;
    const Uinf* user = uinfo_find(hid, uid);
    return user ? user->state : presence_unknown;
}

std::string user_state_get_status_message(int hid, int uid, bool for_friends) {
    if (uid <= 0) return "";
    if (!kept_in_record(hid)) return heard_of(hid, uid).status_message;
    const Uinf* user = uinfo_find(hid, uid);
    return user && for_friends ? uinf_status_message(user, false, true) : uinfo_gets(user, user_text::status_message);
}

int user_state_get_online_ago(int hid, int uid) {
    const int state = user_state_get(hid, uid);
    if (state == presence_unknown) return online_ago_unknown;
    if (state == presence_online) return 0;
    // A record is preferred where there is one, even for another server's user; otherwise what was
    // heard counts.
    const Uinf* user = uinfo_find(hid, uid);
    const time_t last_online = user ? uinfo_geti(user, user_int::last_online) : heard_of(hid, uid).online_since;
    return last_online > 0 ? seconds_since(last_online) : online_ago_unknown;
}

const char* user_state_string(int state) {
    // A number outside the table shows the text at 0.
    return lang_get(state_names[state >= 0 && state < std::ssize(state_names) ? state : 0]);
}

int cmd_online_ago(maybe_user u) {
    if (!u) return online_ago_unknown;
    const int last_online = uinfo_geti(u, user_int::last_online);
    // As 0 stands for never, someone who came within this second counts as 1.
    return last_online < 1 ? 0 : std::max(seconds_since(last_online), 1);
}

int user_state_num_online() {
    return num_online;
}

int user_state_num_idle() {
    return num_idle;
}

// ---- Changing

bool user_state_set3(int hid, int uid, int state, int seconds_ago, std::optional<std::string_view> message) {
    Uinf* user = uinfo_find(hid, uid);
    // This user belongs elsewhere and we are not the master. A record that exists here is kept in
    // step, but having none is no failure.
    if (!kept_in_record(hid)) {
        const bool saved = !user || change_record(*user, state, seconds_ago, message).saved;
        change_remote_state(hid, uid, state, seconds_ago, message);
        return saved;
    }
    if (!user) return false;

    // From here on the record's own time is what gets told: when one of our users comes online
    // with seconds_ago 0, his friends hear 1.
    const record_change change = change_record(*user, state, seconds_ago, message);
    const bool ours = hid == host_id(), state_changed = state != change.old_state;
    if (ours) user_state_changed(change.old_state, state);
    if (ours && state_changed) user_notices.state_changed(uid, change.old_state, state);
    // The master relays whatever it hears, changed or not.
    if (state_changed || change.message_changed || !ours) tell_from_record(*user, state, cmd_online_ago(user));
    return change.saved;
}

// Without a value the status message stays, whereas an empty message would clear it.
bool user_state_set2(int hid, int uid, int state, int seconds_ago) {
    return user_state_set3(hid, uid, state, seconds_ago, std::nullopt);
}

bool user_state_set(int hid, int uid, int state) {
    return user_state_set2(hid, uid, state, 0);
}

void user_state_tell(int hid, int uid, int state, int seconds_ago, const std::string& message,
                     const std::string& friends_message) {
    if (main_is_exiting()) return;
    loggedin_tellthose_who_have_friend(hid, uid, state, seconds_ago, friends_message);
    user_notices.state_told(hid, uid, state, seconds_ago, message);
}

// Sends out again what the getters return, without changing record or table. Where there is no
// record, both messages are empty.
void user_state_get_and_tell(int hid, int uid) {
    const int state = user_state_get(hid, uid), seconds_ago = user_state_get_online_ago(hid, uid);
    if (const Uinf* user = uinfo_find(hid, uid))
        tell_from_record(*user, state, seconds_ago);
    else
        user_state_tell(hid, uid, state, seconds_ago, "", "");
}

// ---- Who watches whom

void local_online_add_interest(int local_uid, int hid, int uid) {
    dmsg("local_online_add_interest(%d,%d,%d)\n", local_uid, hid, uid);
    if (uid != outside_uid) local_interests.add(local_uid, hid, uid);
}

void local_online_del_interest(int local_uid, int hid, int uid) {
    dmsg("local_online_del_interest(%d,%d,%d)\n", local_uid, hid, uid);
    local_interests.remove(local_uid, hid, uid);
}

std::vector<int> local_online_get_interested(int hid, int uid) {
    return local_interests.watchers_of(hid, uid);
}

void local_online_free() {
    local_interests.clear();
}

// Names and interest counts go together with the states.
void user_state_free() {
    remote_states.clear();
}

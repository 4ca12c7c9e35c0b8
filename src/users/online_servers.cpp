/*
 * Turns presence into lines of text and back, and keeps both ends of the watching between servers.
 * On the master, server_interests notes which server wants to hear of whom, and the expire
 * functions put a lost server's users offline. On a slave, the interest count in remote_states
 * decides when user_notices.watched is called: for the first watcher, after the last one, and
 * again for all who are watched when updates are requested. Received lines end in user_state_set3,
 * like other changes.
 */
#include "users/online_servers.h"

#include <functional>

#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/kalto.h"
#include "users/presence_tables.h"
#include "users/user_notices.h"
#include "users/user_rights.h"
#include "users/user_table.h"

namespace {

constexpr size_t single_line_max_bytes = 999, listed_line_max_bytes = 4999;
constexpr size_t received_message_max_bytes = 4999;

// The watchers here are the hids of servers, not uids as in local_interests.
interest_table server_interests;

// A line that is too long loses the end of its message, but never its LF.
std::string state_line(int hid, int uid, int state, int seconds_ago, std::string_view message, size_t max_bytes) {
    const std::string numbers = str_format("%d %d %d %d ", hid, uid, state, seconds_ago);
    // Only the message is cut: "7 42 2 0 " takes 9 bytes, so with 999 the encoder gets a limit of
    // 999 - 9 + 1 = 991.
    return numbers + lib_line_encode(message, max_bytes - numbers.size() + 1) + "\n";
}

// Stops at the first user of another hid, so it relies on the walk giving each server's users in a
// row. The visitor may change the state of the record, as user_state_expire_one does.
void for_each_not_offline(int hid, const std::function<void(Uinf&)>& visit) {
    user_walk walk{hid, 1};
    for (Uinf* user = user_walk_next(walk); user && user->hid == hid; user = user_walk_next(walk))
        if (!uinfo_deleted(user) && user->state != presence_offline) visit(*user);
}

// Asked by both add and del, so that they count the same users.
bool asks_master_about(int hid, int uid) {
    return kalto_isslave() && hid != host_id() && uid != outside_uid;
}

// A copy, because a change of one entry may remove another.
std::vector<user_state> heard_of_others() {
    std::vector<user_state> all;
    for (const auto& [key, heard] : remote_states)
        if (heard.hid != host_id()) all.push_back(heard);
    return all;
}

}  // namespace

// ---- The message

std::string user_state_line(int hid, int uid, int state, int seconds_ago, std::string_view message) {
    return state_line(hid, uid, state, seconds_ago, message, single_line_max_bytes);
}

std::string user_state_lines_with_hid(int hid) {
    std::string lines;
    for_each_not_offline(hid, [&lines](const Uinf& user) {
        const int last_online = uinfo_geti(user, user_int::last_online);
        // Without this test a missing time, stored as 0, would be sent as an enormous age.
        const int seconds_ago = last_online ? static_cast<int>(time_now() - last_online) : online_ago_unknown;
        lines += state_line(user.hid, user.uid, user.state, seconds_ago, uinf_status_message(user, false, false),
                            listed_line_max_bytes);
    });
    return lines;
}

void user_state_apply_line(std::string_view line) {
    std::string_view rest = str_until(line, "\r\n");
    std::vector<int> numbers;
    // The size is tested before token_next runs, so whatever follows the fourth number stays in
    // `rest` as the message.
    for (text_piece field; numbers.size() < 4 && (field = token_next(rest, " \t"));)
        numbers.push_back(str_to_int(*field));

    // "7 42 2" sets him online as of now and leaves his message. "7 42 3 60 lunch" makes him idle,
    // 60 seconds after he was last online, and replaces the message.
    if (numbers.size() == 3) user_state_set(numbers[0], numbers[1], numbers[2]);
    if (numbers.size() < 4) return;
    const std::string message = lib_string_decode(rest);
    user_state_set3(numbers[0], numbers[1], numbers[2], numbers[3], utf8_cut(message, received_message_max_bytes));
}

// ---- On the master

bool online_tellme(int server_hid, int hid, int uid, bool add) {
    imsg("onlinetellme %d:%d to %d, add=%d\n", hid, uid, server_hid, add);
    if (add)
        server_interests.add(server_hid, hid, uid);
    else
        server_interests.remove(server_hid, hid, uid);
    return add;
}

std::vector<int> online_servers_interested(int hid, int uid) {
    return server_interests.watchers_of(hid, uid);
}

void user_state_expire(int server_hid) {
    imsg("user_state_expire(%d)\n", server_hid);
    for_each_not_offline(server_hid, user_state_expire_one);
}

void user_state_expire_one(Uinf& user) {
    if (user.state == presence_offline) return;
    // What he said while he was connected is not his message for being away.
    const std::string message = uinf_status_message(user, true, false);
    const std::string friends_message = uinf_status_message(user, true, true);
    // Worked out while the old state still stands. One who was online was there until now, hence
    // 1; for one who was idle the time in his record counts.
    const int seconds_ago = user.state == presence_online ? 1 : cmd_online_ago(user);
    user.state = presence_offline;
    user_state_tell(user.hid, user.uid, presence_offline, seconds_ago, message, friends_message);
}

void online_free_all() {
    server_interests.clear();
}

// ---- On a slave

void user_state_add_interest(int hid, int uid) {
    if (!asks_master_about(hid, uid)) return;
    imsg("user_state_add_interest(%d,%d)\n", hid, uid);
    // Only the step from 0 to 1 is announced; a second watcher merely makes it 2. The count rises
    // first, so user_state_is_watched is already true during the call.
    if (user_state_find(hid, uid).interest++ == 0) user_notices.watched(hid, uid, true);
}

void user_state_del_interest(int hid, int uid) {
    if (!asks_master_about(hid, uid)) return;
    imsg("user_state_del_interest(%d,%d)\n", hid, uid);
    user_state& heard = user_state_find(hid, uid);
    if (heard.interest == 0) imsg("Error: Should not delete interest for user with ref=0\n");
    if (--heard.interest > 0) return;
    // `heard` refers to nothing after this, so only the parameters may be used.
    remote_states.erase(presence_key(hid, uid));
    user_notices.watched(hid, uid, false);
}

bool user_state_is_watched(int hid, int uid) {
    const auto found = remote_states.find(presence_key(hid, uid));
    return found != remote_states.end() && found->second.interest > 0;
}

void user_state_set_name(int hid, int uid, std::string_view display) {
    // Without the test user_state_find would make an entry for someone unwatched, and no del would
    // follow to remove it.
    if (user_state_is_watched(hid, uid)) user_state_find(hid, uid).display = display;
}

std::string user_state_get_name(int hid, int uid) {
    const auto found = remote_states.find(presence_key(hid, uid));
    return found == remote_states.end() ? "" : found->second.display;
}

void user_state_request_updates(const chan* master_link) {
    if (!master_link) return;
    imsg("user_state_request_updates()\n");
    // Entries with a count of 0 exist too, as change_remote_state makes them for users whom nobody
    // watches. The counts stay as they are, since this only repeats the announcement.
    for (const user_state& heard : heard_of_others())
        if (heard.interest > 0) user_notices.watched(heard.hid, heard.uid, true);
}

// The state becomes unknown, not offline, so no friend gets a notice that someone left. Watched
// entries keep their counts, from which user_state_request_updates can ask again.
void user_state_expire_remote() {
    imsg("user_state_expire_remote()\n");
    for (const user_state& heard : heard_of_others())
        if (heard.state != presence_unknown)
            user_state_set3(heard.hid, heard.uid, presence_unknown, online_ago_unknown, "");
}

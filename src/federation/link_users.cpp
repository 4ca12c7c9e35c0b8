/*
 * Exchanges user records, presence, names and searches between a master and its slaves. On the
 * master a slave's records are checked for their host, stripped, counted against a memory limit,
 * saved and confirmed, while users_of_slaves holds what the slave watches and who has not been
 * named since its login. master_users_begin sets that state up at login and master_users_forget
 * drops it. On a slave the messages bring names and presence, mark records as received, and raise
 * vars.last_uid past numbers the master still knows. Long lists are worked through in turns that
 * end when their time is over.
 */
#include "federation/link_users.h"

#include <cstdlib>
#include <map>
#include <memory>
#include <set>
#include <unordered_set>
#include <utility>

#include "account/user_search.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/vars.h"
#include "federation/master.h"
#include "federation/slave.h"
#include "federation/user_registration.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/online_servers.h"
#include "users/user_line.h"
#include "users/user_table.h"

namespace {

// From this version on a user_details also carries presence: slave_usertomaster then sends no line
// of its own, and tomaster_user_details applies what the record says.
constexpr std::string_view presence_in_details_since = "2.1g";
constexpr std::string_view newer_search_since = "2.2c";
constexpr std::string_view names_since = "2.9e";
constexpr size_t name_max_bytes = 99;
constexpr int largest_clock_difference_s = 5 * 24 * 60 * 60;
// A slave may ask for a user before that user's own server has joined; but not for ever more of them.
constexpr size_t most_watched_strangers = 100'000;
// Nobody here can tell whether a slave's users exist. This is the memory of 600,000 with everything filled in.
constexpr int64_t most_bytes_of_slave = 512 << 20, bytes_of_record = 600;
constexpr int most_deleted_in_a_row = 100;  // among the users who are lost with a restored backup

// What the master keeps of one slave's latest login.
struct slave_users {
    std::set<std::pair<int, int>> watched;  // by host id and user id
    // Those who were there before the login, and have not been named since. A slave that was killed and is back
    // within the time of grace has no reason to speak of them.
    std::unordered_set<int> unnamed;
};

std::map<int, slave_users> users_of_slaves;
std::map<int, int64_t> bytes_of_slaves;  // with those who have gone: their records last as long as we run

// Goes back to vars.last_uid at each login and otherwise only grows. toslave_lost_user takes no
// number above it, since nobody asked about that.
int asked_up_to = 0;  // which of our numbers the master has been asked about

std::string for_log(std::string_view data) {
    return stringwidth(data, 200);
}

// Relies on presence_offline being the lowest state and presence_unknown the highest. A peer's
// number outside that range is turned away here.
bool is_presence(int state) {
    return state >= presence_offline && state <= presence_unknown;
}

// Applies the lines of a "user_states" whose user `takes` accepts, and then calls `done`.
void apply_states(chan& link, std::string_view lines, std::function<bool(int hid, int uid)> takes,
                  std::function<void()> done) {
    link_work_in_turns(link, [=](const turn& time) mutable {
        while (const text_piece line = line_next(lines)) {
            int hid = 0, uid = 0, state = 0;
            // `takes` comes last because on the master it also strikes the user off the unnamed. A
            // line with a bad state therefore does not count as having named him.
            if (parse_line3(*line, hid, uid, state) && is_presence(state) && takes(hid, uid))
                user_state_apply_line(*line);
            // Time is looked at after a line, so each turn gets at least one done. With nothing
            // left, `done` runs in this same turn.
            if (!lines.empty() && time.is_over()) return true;
        }
        done();
        return false;
    });
}

// A fixed share plus the length of each text: texts of 10, 20 and 5 bytes make 635.
int64_t bytes_of(const Uinf& user) {
    int64_t bytes = bytes_of_record;
    for (int n = 0; n < user_text_count; n++) bytes += std::ssize(user.strs[n]);
    return bytes;
}

bool save_user_of_slave(Uinf& user) {
    const Uinf* known = uinfo_find(user.hid, user.uid, true);
    // The slave is charged for the difference alone: a record that grows from 700 to 760 bytes
    // costs 60. One that shrinks or stays the same passes even at the limit, so deletions still
    // get through.
    const int64_t more = bytes_of(user) - (known ? bytes_of(*known) : 0);
    int64_t& bytes = bytes_of_slaves[user.hid];
    if (more > 0 && bytes + more > most_bytes_of_slave) {
        static std::set<int> told;
        if (told.insert(user.hid).second) emsg("Server %d has too many users: no more of them are taken\n", user.hid);
        return false;
    }
    // The disk is asked about room unless the new line is strictly shorter than the old one. With
    // a line_size of 120, a line of 119 bytes goes ahead, and one of 120 is checked first.
    const int64_t line_bytes = std::ssize(uinfo_to_file(user, false));
    const bool fits_into_its_place = known && line_bytes < known->line_size;
    if (!fits_into_its_place && kalto_disk_refusal(line_bytes)) return false;
    if (!uinfo_save(user, false)) return false;
    // Counted after the save has succeeded, so a refused or failed record leaves the sum as it
    // was.
    bytes += more;
    return true;
}

// A peer's record goes into our table, where these would count.
void drop_password_and_rights(Uinf& user) {
    uinfo_sets(user, user_text::pass, "");
    uinfo_sets(user, user_text::communicate_with, "");
    uinfo_seti(user, user_int::permissions, 0);
}

// The name is encoded because the message is one line of text, and toslave_user_name takes
// everything after the two numbers as the name.
void send_name(chan& link, const Uinf& user) {
    const bool is_hidden = uinfo_deleted(user) || uinfo_getf(user, user_flag::local_visible);
    if (is_hidden || !link_peer_is_at_least(link, names_since)) return;
    slave_send_data(link, "user_name",
                    str_format("%d %d %s\n", user.hid, user.uid, lib_string_encode(uinfo_display(user)).c_str()));
}

// The request id tells the user, below the ids that others use.
void ask_for_lost_users(chan& link) {
    // Keeps 100 numbers asked about beyond last_uid. With last_uid at 500 it asks for 501 to 600;
    // if 550 turns out to be known, last_uid becomes 550 and the next call asks for 601 to 650. A
    // hundred unknown numbers in a row end the search.
    while (asked_up_to < vars.last_uid + most_deleted_in_a_row) {
        asked_up_to++;
        // The zeros stand where tomaster_user_list reads day, hour, minute and second. The times
        // in the answer do not matter, as toslave_lost_user looks at its first two characters and
        // the request id.
        slave_send_dataid(link, "user_list", no_request_id - asked_up_to,
                          str_format("%d %d 0 0 0 0\n", host_id(), asked_up_to));
    }
}

}  // namespace

// ---- For the users' own code

bool user_state_send(chan& link, int hid, int uid, int state, int seconds_ago, std::string_view message) {
    return slave_send_data(link, "user_states", user_state_line(hid, uid, state, seconds_ago, message));
}

bool user_state_send_all_with_hid(chan& link, int hid) {
    const std::string lines = user_state_lines_with_hid(hid);
    imsg("user_state Sending {%s}\n", lines.c_str());
    return slave_send_data(link, "user_states", lines);
}

void slave_send_user_details(const Uinf& user) {
    chan* link = kalto_is_freeing() ? nullptr : get_master_chan();
    if (!link) return;
    // A user with local_visible is written as deleted, and the full set of fields goes out just
    // for one whose details are open to everyone. Times are shifted by the clock difference noted
    // at login.
    const user_line_form form{.public_only = true,
                              .all_fields = uinfo_geti(user, user_int::details_visible) == int(user_audience::everyone),
                              .as_deleted = uinfo_getf(user, user_flag::local_visible),
                              .online_ago = true,
                              .time_adjust = link_peer_of(*link).clock_ahead_s};
    slave_send_data(*link, "user_details", uinfo_to_file2(user, form));
}

void slave_tellusabout(int hid, int uid, bool want) {
    if (chan* link = get_master_chan())
        slave_send_data(*link, "user_updates", str_format("%d %d %d %d", hid, uid, want, host_id()));
}

// Serves masters older than presence_in_details_since; a newer one learns the state from
// slave_send_user_details.
void slave_usertomaster(int hid, int uid, int state, int seconds_ago, std::string_view message) {
    if (chan* link = get_master_chan(); link && !link_peer_is_at_least(*link, presence_in_details_since))
        user_state_send(*link, hid, uid, state, seconds_ago, message);
}

void master_usertoslave(int slave_hid, int hid, int uid, int state, int seconds_ago, std::string_view message) {
    if (chan* link = master_link_to(slave_hid))
        user_state_send(*link, hid, uid, state, seconds_ago, message);
    else
        imsg("Host %d not connected in master_usertoslave\n", slave_hid);
}

void master_tell_name(const Uinf& user) {
    for (const int server_hid : online_servers_interested(user.hid, user.uid))
        if (chan* link = master_link_to(server_hid)) send_name(*link, user);
}

void online_tellthem(int hid, int uid, int state, int seconds_ago, std::string_view message) {
    imsg("online_tellthem(%d,%d,%d)\n", hid, uid, state);
    for (const int server_hid : online_servers_interested(hid, uid))
        master_usertoslave(server_hid, hid, uid, state, seconds_ago, message);
}

// ---- On the master

void master_users_begin(int slave_hid) {
    slave_users& slave = users_of_slaves[slave_hid];
    // The set is emptied before the watches are called off. The slave sends its requests anew
    // after login, so one it no longer makes must not linger from the old link.
    for (const auto& [hid, uid] : std::exchange(slave.watched, {})) online_tellme(slave_hid, hid, uid, false);
    slave.unnamed.clear();
    int64_t bytes = 0;
    user_walk walk{slave_hid, 1};
    // Starts at the slave's first possible user and stops at the first record of another host,
    // which needs the table to be walked in order of host id.
    for (const Uinf* user; (user = user_walk_next(walk)) && user->hid == slave_hid;) {
        if (user->state != presence_offline) slave.unnamed.insert(user->uid);
        bytes += bytes_of_record + user->line_size;
    }
    // An existing sum is kept: the walk's estimate counts at the first login since our start, and
    // from then on save_user_of_slave keeps the number up to date.
    bytes_of_slaves.try_emplace(slave_hid, bytes);
}

void master_users_forget(int slave_hid) {
    for (const auto& [hid, uid] : users_of_slaves[slave_hid].watched) online_tellme(slave_hid, hid, uid, false);
    // bytes_of_slaves is left alone, because the records stay in the table when their users go
    // offline.
    users_of_slaves.erase(slave_hid);
    user_state_expire(slave_hid);
}

// The first of these after a login lists all who are there.
void master_set_user_states(chan& link, const link_message& message) {
    const int slave_hid = link.peer_hid;
    // Filter and bookkeeping in one: a slave may speak for its own users alone, and each one it
    // names is no longer unnamed.
    const auto is_its_own = [slave_hid](int hid, int uid) {
        if (hid == slave_hid) users_of_slaves[hid].unnamed.erase(uid);
        return hid == slave_hid;
    };
    // Runs when all lines are through. If 5, 7 and 9 were present before the login and the list
    // names 5 and 9, then 7 is expired. The exchange leaves the set empty, so later messages,
    // which list just changes, expire nobody.
    apply_states(link, message.data, is_its_own, [slave_hid] {
        for (const int uid : std::exchange(users_of_slaves[slave_hid].unnamed, {}))
            if (Uinf* user = uinfo_find(slave_hid, uid)) user_state_expire_one(*user);
    });
}

void tomaster_user_details(chan& link, const link_message& message) {
    std::optional<Uinf> user = uinfo_parse_from_peer(message.data);
    if (!user) return imsg("failed to parse user details {%s}\n", for_log(message.data).c_str());
    // The state is put aside here because the record itself is saved as offline; user_state_set3
    // applies it afterwards. A number that is no presence counts as offline.
    const int hid = user->hid, uid = user->uid, state = is_presence(user->state) ? user->state : presence_offline;
    if (hid != link.peer_hid)
        return imsg("got slave user %d:%d. Should have hid=%d so ignoring\n", hid, uid, link.peer_hid);
    const int seconds_ago = uinfo_online_ago_restore(*user);
    const bool has_presence = link_peer_is_at_least(link, presence_in_details_since);
    drop_password_and_rights(*user);

    // Presence needs a living record: that of a newcomer is saved before it, that of one who leaves after it.
    if (Uinf* known = uinfo_find(hid, uid); known && uinfo_deleted(*user)) user_state_expire_one(*known);
    user->state = presence_offline;
    const bool is_saved = save_user_of_slave(*user);
    // A newcomer who was refused has no record to hang presence on. A known user whose new record
    // was refused still gets his new state below.
    if (!is_saved && !uinfo_find(hid, uid)) return;
    if (has_presence) {
        // He has been heard of, so the end of the first user_states must not expire him.
        users_of_slaves[hid].unnamed.erase(uid);
        user_state_set3(hid, uid, state, seconds_ago, uinfo_gets(*user, user_text::status_message));
    }
    if (!is_saved) return;  // unconfirmed, he is sent again
    if (uinfo_gone(*user)) loggedin_tell_friend_deleted(hid, uid);
    // The update number goes back so that the slave can tell whether this is still its latest
    // version of the record.
    slave_send_data(link, "user_details_confirm",
                    str_format("%d %d %d\n", hid, uid, uinfo_geti(*user, user_int::update_num)));
}

void tomaster_user_updates(chan& link, const link_message& message) {
    int hid = 0, uid = 0, want = 0, asker = 0;
    if (!parse_line4(message.data, hid, uid, want, asker))
        return imsg("Could not parse user update request - ignoring\n");
    // The asker's id must be that of the link, otherwise one slave could change another's watches.
    if (asker != link.peer_hid) return;

    auto& watched = users_of_slaves[asker].watched;
    if (want) {
        if (const Uinf* user = uinfo_find(hid, uid)) send_name(link, *user);
        // The present state is sent at once, even for a user we do not know, since online_tellthem
        // will report no more than later changes.
        user_state_send(link, hid, uid, user_state_get(hid, uid), user_state_get_online_ago(hid, uid),
                        user_state_get_status_message(hid, uid, false));
        // At the limit a stranger is answered but not watched. Known users are still added, so the
        // set may grow beyond 100,000.
        if (watched.size() >= most_watched_strangers && !uinfo_find(hid, uid)) return;
        watched.emplace(hid, uid);
    } else {
        watched.erase({hid, uid});
    }
    online_tellme(asker, hid, uid, want);
}

void tomaster_user_search(chan& link, const link_message& message) {
    imsg("tomaster_user_search\n");
    std::optional<user_search> search = user_search_parse(message.data, true);
    if (!search) return imsg("could not parse user_search data\n");
    search->hid = search->uid = -1;  // who may reach whom, only the searcher's own server knows
    // The request id is copied because the search goes on in later turns, after this function has
    // returned.
    const auto answer = [&link, id = message.request_id](const user_search& result) {
        const bool newer_form = link_peer_is_at_least(link, newer_search_since);
        slave_send_dataid(link, "user_search_results", id, user_search_tobf(result, newer_form));
    };
    link_work_in_turns(link, user_search_local(std::move(*search), answer));
}

void tomaster_user_list(chan& link, const link_message& message) {
    int hid = 0, uid = 0, day = 0, hour = 0, minute = 0, second = 0, clock_ahead_s = 0;
    if (parse_line6(message.data, hid, uid, day, hour, minute, second)) {
        clock_ahead_s = lib_time_diff(day, hour, minute, second);
    } else {
        imsg("Could not parse user_list data {%s}\n", for_log(message.data).c_str());
        // An unreadable request is still answered, with "No such user (0:0)" unless such a user
        // exists, so the asker is not left waiting.
        hid = uid = 0;
    }
    // The value is widened first because abs of the lowest int would overflow. The limit is
    // 432,000 seconds: an hour's difference is used, while six days, 518,400, count as none.
    if (std::abs(int64_t{clock_ahead_s}) > largest_clock_difference_s) clock_ahead_s = 0;

    // The leading 0 or 1 is part of the protocol: toslave_lost_user takes "1 " as the sign that
    // the user is known.
    std::string answer = str_format("0 No such user (%d:%d)", hid, uid);
    // What one of our own users hides from other servers must not come out this way either.
    if (const Uinf* user = uinfo_find(hid, uid); user && !uinfo_getf(user, user_flag::local_visible)) {
        const bool open = uinfo_geti(user, user_int::details_visible) == int(user_audience::everyone);
        const user_line_form form{
            .public_only = true, .all_fields = open, .online_ago = true, .time_adjust = clock_ahead_s};
        answer = str_format("1 %d %s", user->state, uinfo_to_file2(*user, form).c_str());
    } else {
        imsg("No such user in remote user_list\n");
    }
    slave_send_dataid(link, "reply_user_list", message.request_id, answer);
}

// ---- On a slave

void toslave_user_name(chan&, const link_message& message) {
    std::string_view rest = message.data;
    const text_piece hid = token_next(rest, " "), uid = token_next(rest, " "), name = token_next(rest, "\r\n");
    if (!name) return;
    const std::string display = lib_string_decode(*name);
    // Line ends are cut after the decoding, which may have brought them in; the length limit comes
    // last.
    user_state_set_name(str_to_int(*hid), str_to_int(*uid), stringwidth(str_until(display, "\r\n"), name_max_bytes));
}

void toslave_user_states(chan& link, const link_message& message) {
    // Presence is taken for watched users alone. Nothing follows the last line, because the
    // master's silence about a user says nothing about him here.
    apply_states(link, message.data, user_state_is_watched, [] {});
}

void toslave_user_details_confirm(chan&, const link_message& message) {
    int hid = 0, uid = 0, update_num = 0;
    if (!parse_line3(message.data, hid, uid, update_num))
        return imsg("Could not parse {%s}\n", for_log(message.data).c_str());
    std::optional<Uinf> user = uinfo_find_dup(hid, uid, true);
    // The confirmation must be for the current version. If update 7 is confirmed when the record
    // is already at 8, it stays unmarked, and the confirmation of 8 will mark it.
    if (!user || hid != host_id() || uinfo_geti(*user, user_int::update_num) != update_num) return;
    uinfo_setf(*user, user_flag::master_ok, true);
    if (!uinfo_save(*user, false)) imsg("User %d will be sent to the master again\n", uid);
}

void slave_ask_for_lost_users(chan& link) {
    asked_up_to = vars.last_uid;
    ask_for_lost_users(link);
}

void toslave_lost_user(chan& link, const link_message& message) {
    // Undoes the sum made in ask_for_lost_users: the id no_request_id - 550 gives user 550.
    const int uid = no_request_id - message.request_id, last_uid = vars.last_uid;
    // Answers can come for numbers that a higher find has already passed. With last_uid raised to
    // 550, a late answer for 520 changes nothing.
    if (!message.data.starts_with("1 ") || uid <= last_uid || uid > asked_up_to) return;
    wmsg("The master knows user %d, who is not in users.dat. Nobody else will get his number.\n", uid);
    vars.last_uid = uid;
    // If it cannot be saved, the old number is restored. The window then has not moved, and the
    // call below asks nothing new.
    if (!vars_save()) vars.last_uid = last_uid;
    ask_for_lost_users(link);
}

void toslave_resend_users(chan& link, const link_message&) {
    link_work_in_turns(link, [&link, next_uid = 1](const turn& time) mutable {
        // next_uid carries the place from batch to batch and from turn to turn; 0 means that the
        // last user has been done.
        do {
            const std::optional<int> next = users_register_some(next_uid);
            if (!next) return false;  // unanswered, the master asks again at our next login
            next_uid = *next;
        } while (next_uid != 0 && !time.is_over());
        if (next_uid != 0) return true;
        // Sent when all users have been registered, since the master drops its resend mark on this
        // reply.
        slave_send_data(link, "reply_resend_users", "1");
        user_register_all_begin();
        return false;
    });
}

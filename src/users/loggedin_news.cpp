/*
 * Passes news to logged-in users, pushed at once to a desktop client or left on the session entry
 * for later. Presence comes in through loggedin_tellthose_who_have_friend, which compares it with
 * the set `present`; tell() then chooses for each watcher between a push, a reload flag and a
 * popup line. When a state is merely found out, loggedin_learn_presence must correct the set
 * first. Client updates and requests for a talk are queues with a limit on the same entry.
 */
#include "users/loggedin_news.h"

#include <algorithm>
#include <set>

#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/ini.h"
#include "messages/sendmsg.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/user_prefs.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/turns.h"

namespace {

constexpr size_t max_popup_bytes = 999;
// With 50 waiting one more is accepted, which makes 51; the next is refused.
constexpr size_t max_waiting_updates = 51;

// Who was online or idle when his friends were last told. Only coming and going is worth a notice.
std::set<std::pair<int, int>> present;

// Holds views, not copies, so it must not outlive the call that made it.
struct friend_news {
    int hid, uid;
    std::string_view address;
    int state, online_ago;
    std::string_view message;
    bool worth_a_notice;
};

// The flag on the friend's entry can only switch a notice on. Without it the user's general choice
// decides, so clearing the flag does not silence a friend while that choice is on.
bool wants_notice(int uid, const friend_entry& about, bool has_come) {
    if (about.flags & (has_come ? friend_tell_online : friend_tell_offline)) return true;
    const friend_prefs wanted = user_get_friend_prefs(uid);
    return has_come ? wanted.online : wanted.offline;
}

void add_notice(loggedin_entry& session, const friend_entry& about, bool has_come) {
    const lang_scope his(uinfo_gets(uinfo_inf(session), user_text::language));
    const std::string name = friend_shown_name(session.uid, about);
    const std::string line =
        has_come ? lang_stringf("%s is online", name.c_str()) : lang_stringf("%s has gone offline", name.c_str());
    // The sum may be 998 at most, and the line end makes it 999. A line that does not fit is
    // dropped whole.
    if (session.popup.size() + line.size() < max_popup_bytes) session.popup += line + '\n';
}

// A desktop client that does not listen gets the whole list with its next poll.
void tell(int uid, const friend_news& news) {
    loggedin_entry* session = user_find_online(uid);
    const friend_entry* about = session ? user_list_find(session->friends, news.hid, news.uid, news.address) : nullptr;
    if (!about) return;
    if (session->client_version > 0) {
        sendmsg_push(uid,
                     str_format("TYPE friend %d:%d:%d:%d:%s:%s\r\n", news.hid, news.uid, news.state, news.online_ago,
                                lib_string_encode(about->address).c_str(), lib_string_encode(news.message).c_str()));
        return;
    }
    // Set for all news, even a step from online to idle; only the popup line needs a real coming
    // or going.
    session->friends_reload = true;
    const bool is_himself = news.hid == session->hid && news.uid == uid, has_come = presence_is_there(news.state);
    if (news.worth_a_notice && !is_himself && wants_notice(uid, *about, has_come))
        add_notice(*session, *about, has_come);
}

// The order of the numbers differs by kind: "talk 7:42:9:Ann" gives hid 7 and id 42, "chat
// 42:7:3:Tea:Ann:Bob" gives id 42 and hid 7. Any first word but "chat" is read as a talk.
user_request parse_request(std::string_view text) {
    const text_halves kind = str_cut(text, ' ');
    std::string_view rest = kind.after;
    const auto number = [&] { return str_to_int(strtok_alt2(rest, ':').value_or("")); };
    const auto words = [&] { return strtok_alt_and_decode(rest, ':').value_or(""); };
    const int first = number(), second = number(), uid = number();
    // The rest is taken undivided, so a colon in the name stays part of it.
    if (kind.before != "chat") return {.id = second, .hid = first, .uid = uid, .display = std::string(rest)};
    // Braces guarantee that the calls run from left to right: title, inviter, invitee.
    return {true, first, second, uid, words(), words(), words()};
}

}  // namespace

// ---- The browser's frame

void user_tell_qmenu_reload(int uid) {
    if (loggedin_entry* session = user_find_online(uid)) session->qmenu_reload = true;
}

void user_tell_friends_reload(int uid) {
    if (loggedin_entry* session = user_find_online(uid)) session->friends_reload = true;
}

void user_clear_popup_messages(loggedin_entry& entry) {
    entry.popup.clear();
}

// ---- Friends

void loggedin_tellthose_who_have_friend(int hid, int uid, int state, int online_ago, std::string_view message) {
    // Both operations report whether the set changed, so online to idle gives false, and so does
    // offline for someone who was not in it.
    const bool changed = presence_is_there(state) ? present.emplace(hid, uid).second : present.erase({hid, uid}) > 0;
    // Losing sight of someone takes him out of `present`, but is not announced as his going
    // offline.
    const friend_news news{hid, uid, "", state, online_ago, message, changed && state != presence_unknown};
    for (const int watcher : local_online_get_interested(hid, uid)) tell(watcher, news);
}

void loggedin_learn_presence(int hid, int uid, int state) {
    if (presence_is_there(state))
        present.emplace(hid, uid);
    else
        present.erase({hid, uid});
}

// Neither reads nor changes `present`. The caller decides through online_ago: -2 updates the list
// quietly, any other value allows a notice.
void loggedin_tell_one_who_has_friend(int uid, int friend_hid, int friend_uid, std::string_view address, int state,
                                      int online_ago, std::string_view message) {
    tell(uid, {friend_hid, friend_uid, address, state, online_ago, message, online_ago != online_ago_quiet});
}

void loggedin_tell_friend_deleted(int hid, int uid) {
    if (!ini_true(setting::remove_deleted_friends)) return;
    // The list of watchers is taken once and shrinks from turn to turn. One may log out in
    // between, so each is looked up again when his moment comes.
    turns_begin([hid, uid, watchers = local_online_get_interested(hid, uid)](const turn& time) mutable {
        while (!watchers.empty()) {
            const int watcher = watchers.back();
            watchers.pop_back();
            if (user_find_online(watcher) && user_friends_del(watcher, hid, uid))
                user_xmsg_add(host_id(), watcher, "del_friend", str_format("%d:%d", hid, uid));
            // Tested after the work, so that each turn deals with at least one watcher.
            if (time.is_over()) break;
        }
        return !watchers.empty();
    });
}

// ---- Updates for the desktop client

bool user_xmsg_add(int hid, int uid, std::string_view key, std::string_view data) {
    return user_xmsg_add2(hid, uid, 0, key, data, false);
}

bool user_xmsg_add2(int hid, int uid, int min_version, std::string_view key, std::string_view data, bool replace) {
    loggedin_entry* session = loggedin_user_find(hid, uid);
    if (!session || session->client_version == 0 || session->client_version < min_version) return false;
    client_update update{std::string(key), std::string(data)};
    if (sendmsg_push(uid, "TYPE xmsg " + update.key + " " + update.data + "\r\n")) return true;

    std::deque<client_update>& waiting = session->updates;
    // A replacement keeps the old one's place in the queue, and is accepted even when the queue is
    // full.
    const auto same = replace ? std::ranges::find(waiting, key, &client_update::key) : waiting.end();
    if (same != waiting.end())
        *same = std::move(update);
    else if (waiting.size() < max_waiting_updates)
        waiting.push_back(std::move(update));
    else
        return false;
    return true;
}

// ---- Requests for a talk, and invitations to a chat room

user_result user_add_request(int uid, std::string_view text) {
    loggedin_entry* session = user_find_online(uid);
    if (!session) return {.text = lang_get("Recipient is not online")};
    if (session->requests.size() >= max_user_requests)
        return {.text = lang_get("Recipient already has a request waiting\n")};
    session->requests.emplace_back(text);
    return {.ok = true};
}

std::optional<user_request> user_getrequest(const loggedin_entry& entry) {
    if (entry.requests.empty()) return {};
    return parse_request(entry.requests.front());
}

void user_request_free(int hid, int uid, int from_hid, int id) {
    loggedin_entry* session = loggedin_user_find(hid, uid);
    if (!session) return;
    // One comparison serves both kinds, as parse_request has sorted out their different orders.
    std::erase_if(session->requests, [&](const std::string& text) {
        const user_request request = parse_request(text);
        return request.hid == from_hid && request.id == id;
    });
}

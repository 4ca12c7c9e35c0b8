// The requests for a talk, and the invitations to a chat room, that wait on a session.
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/ini.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/upcalls.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

constexpr size_t max_requests = 5;

user_result refused(std::string reason) {
    return {.text = std::move(reason)};
}

user_request parse_request(std::string_view text) {
    const text_halves kind = str_cut(text, ' ');
    std::string_view rest = kind.after;
    const auto number = [&] { return str_to_int(strtok_alt2(rest, ':').value_or("")); };
    const auto words = [&] { return strtok_alt_and_decode(rest, ':').value_or(""); };
    const int first = number(), second = number(), uid = number();
    if (kind.before != "chat") return {.id = second, .hid = first, .uid = uid, .display = std::string(rest)};
    return {true, first, second, uid, words(), words(), words()};
}

bool takes_talks_from(const Uinf& user, const talk_requester& from) {
    const bool local = from.hid == host_id();
    return user_can_use_instant_messages(user) && (!local || user_can_communicate_with(from.uid, user.uid)) &&
           !user_is_not_accepting(user.uid, from.hid, from.uid, from.display, local) &&
           !user_is_ignoring(user.uid, from.hid, from.uid, from.display);
}

}  // namespace

user_result user_add_request(int uid, std::string_view text) {
    loggedin_entry* session = user_find_online(uid);
    if (!session) return refused(lang_get("Recipient is not online"));
    if (session->requests.size() >= max_requests) return refused(lang_get("Recipient already has a request waiting\n"));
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
    std::erase_if(session->requests, [&](const std::string& text) {
        const user_request request = parse_request(text);
        return request.hid == from_hid && request.id == id;
    });
}

user_result user_can_accept_request_talk(const talk_requester& from, int hid, int uid, bool later) {
    if (hid != host_id()) return refused(lang_stringf("Wrong host %d (we are %d)", hid, host_id()));
    const Uinf* user = uinfo_find(hid, uid);
    if (!user) return refused(lang_get("No such user"));
    const char* name = uinfo_display(user).c_str();
    const loggedin_entry* session = user_find_online(uid);
    if (!session || user_state_get(hid, uid) == presence_offline)
        return refused(later ? lang_stringf("%s is no longer online", name) : lang_stringf("%s is not online", name));
    if (session->requests.size() >= max_requests || !takes_talks_from(*user, from))
        return refused(later ? lang_stringf("%s is no longer available", name)
                             : lang_stringf("%s is not available", name));
    return {.ok = true};
}

user_result user_request_talk(talk_requester from, int talk_id, int hid, int uid) {
    const Uinf* asker = uinfo_find(from.hid, from.uid);
    if (uinfo_is_local(asker) && uinfo_is_guest(asker) && ini_true(setting::show_online_support_ip_addresses))
        from.display += " @ " + uinfo_gets(asker, user_text::last_ip);
    const bool later = from.hid == host_id() && talk_request_style(talk_id) != 0;
    user_result result = user_can_accept_request_talk(from, hid, uid, later);
    if (result.ok)
        result =
            user_add_request(uid, str_format("talk %d:%d:%d:%s", from.hid, talk_id, from.uid, from.display.c_str()));
    if (!result.ok) return result;
    user_friend_contacted(uid, from.hid, from.uid, "", time_now());
    cmd_send_talk_request(from.hid, from.uid, from.display, talk_id, hid, uid);
    return result;
}

#include "conversation/talk_request.h"

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "conversation/talk.h"
#include "core/ini.h"
#include "hosts/hosts.h"
#include "messages/sendmsg.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

constexpr size_t remote_display_max_bytes = 200;

user_result refused(std::string reason) {
    return {.text = std::move(reason)};
}

bool takes_talks_from(const Uinf& user, const talk_requester& from) {
    const bool local = from.hid == host_id();
    return user_can_use_instant_messages(user) && (!local || user_can_communicate_with(from.uid, user.uid)) &&
           !user_is_not_accepting(user.uid, from.hid, from.uid, from.display, local) &&
           !user_is_ignoring(user.uid, from.hid, from.uid, from.display);
}

// Pushes a request that has been queued to the recipient's desktop client. A browser finds it at its next poll.
bool cmd_send_talk_request(int from_hid, int from_uid, std::string_view from_display, int talk_id, int hid, int uid) {
    std::string lines =
        str_format("TYPE talk %d:%d:%d:%s\r\n", from_hid, from_uid, talk_id, std::string(from_display).c_str());
    if (from_hid != host_id()) lines += "HOST_DATA " + hosts_get_data(from_hid) + "\r\n";
    return hid == host_id() && sendmsg_push(uid, lines);
}

}  // namespace

std::string one_line(std::string_view display) {
    return stringwidth(str_until(display, "\r\n"), remote_display_max_bytes);
}

user_result user_can_accept_request_talk(const talk_requester& from, int hid, int uid, bool later) {
    if (hid != host_id()) return refused(lang_stringf("Wrong host %d (we are %d)", hid, host_id()));
    const Uinf* user = uinfo_find(hid, uid);
    if (!user) return refused(lang_get("No such user"));
    const char* name = uinfo_display(user).c_str();
    const loggedin_entry* session = user_find_online(uid);
    if (!session || user_state_get(hid, uid) == presence_offline)
        return refused(later ? lang_stringf("%s is no longer online", name) : lang_stringf("%s is not online", name));
    if (session->requests.size() >= max_user_requests || !takes_talks_from(*user, from))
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

#include "gateways/gateway_delivery.h"

#include <algorithm>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "users/friends.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

constexpr int settling_s = 5;

// Replies and the ignore list go by the address in it, so no name may hide that: not with a bracket or a quote, nor by
// being so long that the address is cut off.
std::string sender_text(const gateway_message& message) {
    std::string name = outside_header_value(message.name);
    for (const auto& [from, to] : {std::pair{'<', '('}, {'>', ')'}, {'"', '\''}}) std::ranges::replace(name, from, to);
    const std::string address = " <" + message.address + ">";
    const size_t room = umessage_max_sender_display_bytes - std::min(umessage_max_sender_display_bytes, address.size());
    return stringwidth(name, room) + address;
}

}  // namespace

std::string gateway_failure_notice(const std::string& address, const std::string& why, const std::string& original) {
    std::string notice = lang_stringf("Your message to %s could not be delivered.", address.c_str()) + " " + why;
    if (!original.empty()) notice.append("\n\n").append(lang_get("Original message:")).append("\n\n").append(original);
    return stringwidth(notice, umessage_max_text_bytes);
}

umessage_result gateway_deliver(int uid, const gateway_message& message) {
    umessage_parameters request;
    request.from_hid = request.to_hid = host_id();
    request.from_uid = outside_uid;
    request.from_display = sender_text(message);
    request.to_uid = uid;
    request.subject = message.subject;
    request.text = message.text;
    request.send_time = message.time;
    return umessage_addf5(request);
}

std::string gateway_friend_name(int uid, std::string_view address) {
    const friend_list friends = user_friends_current(uid);
    const friend_entry* known = user_list_find(friends, host_id(), outside_uid, address);
    return known ? known->display : "";
}

bool gateway_is_news(time_t connected_at) {
    return time_now() > connected_at + settling_s;
}

void gateway_tell_contact_state(int uid, const std::string& address, int state, bool is_news) {
    imsg("tell user %d that [%s] is now in state %d\n", uid, address.c_str(), state);
    loggedin_tell_one_who_has_friend(uid, host_id(), outside_uid, address, state,
                                     is_news ? online_ago_loud : online_ago_quiet, "");
}

const std::string& gateway_language_of(int uid) {
    return uinfo_gets(uinfo_find(host_id(), uid), user_text::language);
}

#include "messages/msg_host.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "hosts/hosts.h"
#include "hosts/must_tell.h"
#include "messages/msg_form.h"
#include "users/friends.h"
#include "users/user_table.h"
#include "web/cmd.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"

namespace {

// The fields of the host command, in their order: what is told, and what is read there.
template <class record, class visitor>
void each_host_field(record& request, visitor visit) {
    visit("fromhid", request.from_hid);
    visit("fromuid", request.from_uid);
    visit("from_display", request.from_display);
    visit("from_username", request.from_username);
    visit("touid", request.to_uid);
    visit("is_ugroup", request.is_ugroup);
    visit("to_filter", request.to_filter);
    visit("to_display", request.to_display);
    visit("real_to_hid", request.real_to_hid);
    visit("real_to_uid", request.real_to_uid);
    visit("real_to_group", request.real_to_group);
    visit("subject", request.subject);
    visit("message", request.text);
    visit("priority", request.priority);
    visit("signature", request.signature);
    visit("is_encrypted", request.is_encrypted);
    visit("msg_mode", request.msg_mode);
    visit("sender_not_in_recipients", request.sender_not_in_recipients);
    visit("send_time", request.send_time);
    visit("is_read", request.is_read);
    visit("email_count", request.email_count);
    visit("transcript_type", request.transcript_type);
    visit("request_moderate", request.set_request_moderate);
}

struct host_field {
    std::string_view name;
    std::string value;
};

std::string host_value(const std::string& text) {
    return text;
}

template <class number>
std::string host_value(number value) {
    return std::to_string(int64_t(value));
}

std::vector<host_field> host_fields(const umessage_parameters& request) {
    std::vector<host_field> fields;
    each_host_field(request, [&](std::string_view name, const auto& value) {
        // The other server takes the sender to be one of ours. So a stranger whose message we pass on goes by name.
        const bool is_strangers_id = name == "fromuid" && request.from_hid != host_id();
        fields.push_back({name, is_strangers_id ? host_value(outside_uid) : host_value(value)});
    });
    if (request.from_hid != host_id() && request.from_uid > 0)
        fields.push_back({"member_uid", host_value(request.from_uid)});
    return fields;
}

void read_host_field(std::string_view name, std::string& text) {
    text = form_find(name);
}

void read_host_field(std::string_view name, bool& flag) {
    flag = form_find_int(name) != 0;
}

template <class number>
void read_host_field(std::string_view name, number& value) {
    value = number(form_find_int(name));
}

std::string host_query(const umessage_parameters& request) {
    std::vector<std::string> pairs;
    for (const host_field& each : host_fields(request))
        pairs.push_back(std::string(each.name) + "=" + lib_encode(each.value));
    return str_join(pairs, "&");
}

// Whether a user group of the asking server brings it to one who has that group.
bool comes_through_his_group(const umessage_parameters& request, int group_hid) {
    const auto listed = cmd_parse_msg_recipients(request.real_to_hid, request.real_to_uid, request.real_to_group, "");
    return listed && !request.is_ugroup && std::ranges::any_of(*listed, [&](const umsg_recipient& each) {
               return each.group > 0 && each.hid == group_hid && user_ugroup_find(request.to_uid, group_hid, each.uid);
           });
}

}  // namespace

// ---- To another server

void msg_host_ask(const umessage_parameters& request, int request_id, int arg, const web_result_callback& on_result) {
    if (request.attachments.empty())
        return hosts_request(request_id, arg, request.to_hid, msg_host_command, host_query(request), on_result);

    const std::vector<host_field> fields = host_fields(request);
    std::vector<std::string_view> blocks;
    for (const host_field& each : fields) blocks.push_back(each.value);
    for (const umessage_attachment& each : request.attachments) blocks.push_back(each.data);
    const std::string boundary = cgi_create_mime_boundary(blocks);

    std::string parts;
    for (const host_field& each : fields) parts += cgi_mime_parameter(each.name, each.value, boundary);
    for (int k = 0; const umessage_attachment& each : request.attachments)
        parts.append(cgi_mime_file_parameter(cmd_attach_var(k++), each.name, each.content_type, boundary))
            .append(each.data)
            .append("\r\n");
    hosts_mime_request(request_id, arg, request.to_hid, msg_host_command, boundary, parts, on_result);
}

umessage_result msg_host_result(const wait_answer& answer) {
    if (!answer.ok) return {.text = answer.text};
    const numbered_reply reply = ok_split(str_trim(answer.text));
    const bool known = reply.number > 0 && reply.number <= int(delivery::phoned);
    return {.code = known ? delivery(reply.number) : delivery::failed, .text = reply.rest};
}

bool remote_send_messagef_background(const umessage_parameters& request) {
    if (request.attachments.empty()) return hosts_must_tell(request.to_hid, msg_host_command, host_query(request));
    if (hosts_get(request.to_hid).empty()) return false;
    msg_host_ask(request, -1, request.to_hid, [](const web_result& result) {
        if (result.ok && str_to_int(result.text) > 0) return;
        wmsg("A message with attachments did not reach host %d: %s\n", result.arg, std::string(result.text).c_str());
    });
    return true;
}

// ---- From another server

// The sender's server is the one that cmd_host has checked, whatever "fromhid" says. Only a user group's may say that a
// member of yet another server has written.
umessage_parameters msg_host_request() {
    umessage_parameters request;
    each_host_field(request, [](std::string_view name, auto& value) { read_host_field(name, value); });
    cmd_tidy_message_parameters(request);
    const int member_hid = request.from_hid, member_uid = form_find_int("member_uid");
    request.from_hid = form_find_int("host_id");
    request.remote = true;
    const bool exists =
        member_hid == host_id() ? uinfo_find(member_hid, member_uid) != nullptr : hosts_exists(member_hid);
    if (member_uid > 0 && exists && comes_through_his_group(request, request.from_hid)) {
        request.from_hid = member_hid;
        request.from_uid = member_uid;
    }
    return request;
}

refusal msg_host_check(const umessage_parameters& request, const umsg_recipient& to) {
    if (form_find_int("host_id") == host_id()) return lang_stringf("Wrong host-id %d", host_id());
    const auto listed = cmd_parse_msg_recipients(request.real_to_hid, request.real_to_uid, request.real_to_group, "");
    if (!listed || listed->empty()) return lang_get("Invalid real recipient list");
    if (to.group > 0) return ugroup_send_check(to.uid, request.from_hid, request.from_uid);
    if (to.uid <= 0) return lang_stringf("No such user (%d:%d)", to.hid, to.uid);
    return {};
}

void msg_host_answer(delivery code, std::string_view text) {
    hprintf("%d %s\r\n", int(code), str_replace(str_trim(text), "\n", "; ").c_str());
}

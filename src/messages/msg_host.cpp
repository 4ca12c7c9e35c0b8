#include "messages/msg_host.h"

#include <algorithm>

#include "base/before_main.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "hosts/hosts.h"
#include "hosts/must_tell.h"
#include "messages/msg_form.h"
#include "messages/msg_written.h"
#include "users/friends.h"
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

std::string to_query(const std::vector<host_field>& fields) {
    std::vector<std::string> pairs;
    for (const host_field& each : fields) pairs.push_back(std::string(each.name) + "=" + lib_encode(each.value));
    return str_join(pairs, "&");
}

std::string host_query(const umessage_parameters& request) {
    return to_query(host_fields(request));
}

// ---- With files, as a multipart form

constexpr size_t part_head_bytes = 300;  // roughly: more for a long name costs time, and nothing else

void ask_with_files(int request_id, int arg, int hid, const std::vector<host_field>& fields,
                    const std::vector<told_file>& files, const web_result_callback& on_result, int more_time_s = 0) {
    std::vector<std::string_view> blocks;
    for (const host_field& each : fields) blocks.push_back(each.value);
    for (const told_file& each : files) blocks.push_back(each.data);
    const std::string boundary = cgi_create_mime_boundary(blocks);

    std::string parts;
    size_t bytes = 0;
    for (const std::string_view each : blocks) bytes += each.size() + part_head_bytes;
    parts.reserve(bytes);
    for (const host_field& each : fields) parts += cgi_mime_parameter(each.name, each.value, boundary);
    for (int k = 0; const told_file& each : files)
        parts.append(cgi_mime_file_parameter(cmd_attach_var(k++), each.name, each.content_type, boundary))
            .append(each.data)
            .append("\r\n");
    hosts_mime_request(request_id, arg, hid, msg_host_command, boundary, parts, on_result, more_time_s);
}

std::vector<told_file> files_of(const umessage_parameters& request) {
    std::vector<told_file> files;
    for (const umessage_attachment& each : request.attachments)
        files.push_back({each.name, each.content_type, each.data});
    return files;
}

// ---- A queued message with files

constexpr int slowest_bytes_per_s = 50'000;  // of a line between two servers

// The other way of host_query. The names lie in the query.
std::vector<host_field> query_fields(std::string_view query) {
    std::vector<host_field> fields;
    while (const text_piece pair = token_next(query, "&")) {
        const text_halves halves = str_cut(*pair, '=');
        host_field& field = fields.emplace_back(halves.before, std::string(halves.after));
        plustospace(field.value);
        unescape_url(field.value);
    }
    return fields;
}

void send_queued(int request_id, int hid, std::string_view data, const std::vector<told_file>& files,
                 const web_result_callback& on_result) {
    int64_t bytes = 0;
    for (const told_file& each : files) bytes += std::ssize(each.data);
    ask_with_files(request_id, hid, hid, query_fields(data), files, on_result, int(bytes / slowest_bytes_per_s));
}

// The receiver is told which files he lacks. An encrypted text cannot say it, but its subject can.
std::string without_files(std::string_view data, const std::vector<std::string>& names) {
    const lang_scope site_language(0);
    const std::string note = lang_stringf("These files could not be delivered: %s", str_join(names, ", ").c_str());
    std::vector<host_field> fields = query_fields(data);
    const auto value_of = [&](std::string_view name) -> std::string& {
        return std::ranges::find(fields, name, &host_field::name)->value;
    };
    if (value_of("is_encrypted") == "0") {
        std::string& text = value_of("message");
        text = std::string(utf8_cut(text, umessage_max_text_bytes - note.size() - 2)) + "\n\n" + note;
    } else {
        value_of("subject") += " (" + note + ")";
    }
    return to_query(fields);
}

const before_main queued_files{[] { must_tell_upper = {send_queued, without_files}; }};

// ---- To whom it is addressed

void cut_list(std::string& list, size_t most) {
    size_t end = list.find(',');
    for (size_t n = 1; n < most && end != list.npos; n++) end = list.find(',', end + 1);
    if (end != list.npos) list.resize(end);
}

// He who gets it is told of as many others as a form may name. Each of them is looked up whenever he answers.
void cut_recipients(umessage_parameters& request) {
    for (std::string* list : {&request.real_to_hid, &request.real_to_uid, &request.real_to_group, &request.to_display})
        cut_list(*list, ugroup_max_recipients);
}

// Whoever is asked for his verdict gives it with a button below the words of the asking server. So it can only be about
// an article of that server's own, never of ours.
bool may_ask_for_verdict(const umessage_parameters& request) {
    const auto listed = cmd_parse_msg_recipients(request.real_to_hid, request.real_to_uid, request.real_to_group, "");
    return listed && std::ranges::all_of(
                         *listed, [&](int hid) { return hid == request.from_hid; }, &umsg_recipient::hid);
}

// ---- Who has written

// Whether a user group of the asking server may have brought it from that member of yet another one, or from one of
// ours. The latter we must know ourselves: the group's server fills the list of groups of those who receive it.
bool comes_through_group(const umessage_parameters& request, int member_hid, int member_uid) {
    const auto listed = cmd_parse_msg_recipients(request.real_to_hid, request.real_to_uid, request.real_to_group, "");
    if (!listed || request.is_ugroup || member_uid <= 0 || !hosts_exists(member_hid)) return false;
    const int group_hid = request.from_hid;
    const bool is_ours = member_hid == host_id();
    const std::string digest = is_ours ? msg_written_digest(request) : "";
    const friend_list his_groups = is_ours ? friend_list() : user_ugroups_read(request.to_uid);
    return std::ranges::any_of(*listed, [&](const umsg_recipient& each) {
        if (each.group <= 0 || each.hid != group_hid) return false;
        return is_ours ? msg_written_by(member_uid, group_hid, each.uid, digest)
                       : user_list_find(his_groups, group_hid, each.uid) != nullptr;
    });
}

}  // namespace

// ---- To another server

void msg_host_ask(const umessage_parameters& request, int request_id, int arg, const web_result_callback& on_result) {
    msg_written_note(request);
    if (request.attachments.empty())
        hosts_request(request_id, arg, request.to_hid, msg_host_command, host_query(request), on_result);
    else
        ask_with_files(request_id, arg, request.to_hid, host_fields(request), files_of(request), on_result);
}

umessage_result msg_host_result(const wait_answer& answer) {
    if (!answer.ok) return {.text = answer.text};
    if (!hosts_is_answer(answer.text))
        return {.text = lang_get("The other server is too busy, or the message is too large for it.")};
    const numbered_reply reply = ok_split(str_trim(answer.text));
    const bool known = reply.number > 0 && reply.number <= int(delivery::phoned);
    return {.code = known ? delivery(reply.number) : delivery::failed, .text = reply.rest};
}

bool remote_send_messagef_background(const umessage_parameters& request) {
    msg_written_note(request);
    return hosts_must_tell(request.to_hid, msg_host_command, host_query(request), files_of(request));
}

// ---- From another server

// The sender's server is the one that cmd_host has checked, whatever "fromhid" says.
umessage_parameters msg_host_request() {
    umessage_parameters request;
    each_host_field(request, [](std::string_view name, auto& value) { read_host_field(name, value); });
    cut_recipients(request);
    cmd_tidy_message_parameters(request);
    request.from_hid = form_find_int("host_id");
    request.remote = true;
    request.set_request_moderate &= may_ask_for_verdict(request);
    return request;
}

void msg_host_name_member(umessage_parameters& request) {
    const int member_hid = form_find_int("fromhid"), member_uid = form_find_int("member_uid");
    if (!comes_through_group(request, member_hid, member_uid)) return;
    request.from_hid = member_hid;
    request.from_uid = member_uid;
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

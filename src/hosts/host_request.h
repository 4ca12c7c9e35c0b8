// host_request.h: a host command to another server: one POST on a connection of its own, answered "1 text" or
// "0 reason" (ok_split). Its handler there is a row of a host_command_table (web/chains.h).
//
//     hosts_tell(hid, "chat_leave", sform_fields({{"gid", gid}, {"uid", uid}}));
//
// A page that needs the answer uses host_wait_command (web/cmd.h); what must arrive goes through must_tell.h.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

#include "core/chan.h"

void sform_encode(std::string& form, std::string_view name, std::string_view value);  // appends "name=value&"

struct sform_field {
    sform_field(std::string_view field_name, std::string_view text) : name(field_name), value(text) {}
    sform_field(std::string_view field_name, long long number) : name(field_name), value(std::to_string(number)) {}

    std::string_view name;
    std::string value;
};
std::string sform_fields(std::initializer_list<sform_field> fields);  // "a=1&b=two+words"

// The fields are URL-encoded already and have any length. The callback, which may be empty, is called exactly once,
// within 10 seconds, and before this returns when the server is unknown or no connection can be begun.
void hosts_request(int request_id, int arg, int hid, std::string_view command, std::string_view fields,
                   const web_result_callback& on_result);
// The same with parts of a multipart form (cgi_mime_parameter), which may be files. The closing boundary is added.
void hosts_mime_request(int request_id, int arg, int hid, std::string_view command, std::string_view boundary,
                        std::string_view parts, const web_result_callback& on_result, int more_time_s = 0);
// Whether that is the answer of the command. Else it is a page, which says that the server is too busy, or the request
// too large for it.
bool hosts_is_answer(std::string_view reply);
void hosts_tell(int hid, std::string_view command, std::string_view fields);  // one try; the answer is ignored

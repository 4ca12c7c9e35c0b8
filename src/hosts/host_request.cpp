#include "hosts/host_request.h"

#include <array>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/web_out.h"
#include "hosts/hosts.h"

namespace {

constexpr size_t spare_bytes = 2000;  // for the leading fields and the boundaries

// What every host command begins with.
std::array<sform_field, 3> leading_fields(std::string_view command) {
    return {{{"cmd", "host_cmd"}, {"host_id", host_id()}, {"host_cmd", command}}};
}

// Null when the server is unknown; the request has then been ended.
const hosts* receiver(int request_id, int arg, int hid, std::string_view command,
                      const web_result_callback& on_result) {
    // The fields stay out of the log: they hold private messages and the tokens of sessions.
    imsg("hosts_request(%d,%s)\n", hid, std::string(command).c_str());
    const hosts* entry = hosts_find(hid);
    if (entry) return entry;
    imsg("no such host\n");
    if (on_result) on_result({.request_id = request_id, .arg = arg, .text = str_format("No such host %d", hid)});
    return nullptr;
}

}  // namespace

void sform_encode(std::string& form, std::string_view name, std::string_view value) {
    form.append(name).append("=").append(lib_encode(value)).append("&");
}

std::string sform_fields(std::initializer_list<sform_field> fields) {
    std::string form;
    for (const sform_field& field : fields) sform_encode(form, field.name, field.value);
    if (!form.empty()) form.pop_back();
    return form;
}

void hosts_request(int request_id, int arg, int hid, std::string_view command, std::string_view fields,
                   const web_result_callback& on_result) {
    const hosts* to = receiver(request_id, arg, hid, command, on_result);
    if (!to) return;
    std::string body;
    for (const sform_field& field : leading_fields(command)) sform_encode(body, field.name, field.value);
    web_request(request_id, arg, {to->ip, to->port, false, most_line_reply_bytes}, body.append(fields), on_result,
                true);
}

void hosts_mime_request(int request_id, int arg, int hid, std::string_view command, std::string_view boundary,
                        std::string_view parts, const web_result_callback& on_result, int more_time_s) {
    const hosts* to = receiver(request_id, arg, hid, command, on_result);
    if (!to) return;
    std::string body;
    body.reserve(parts.size() + spare_bytes);  // may be large, and to grow is to copy it
    for (const sform_field& field : leading_fields(command))
        str_appendf(body, "--%s\r\nContent-Disposition: form-data; name=\"%s\"\r\n\r\n%s\r\n",
                    std::string(boundary).c_str(), std::string(field.name).c_str(), field.value.c_str());
    body.append(parts).append("--").append(boundary).append("--\r\n");
    web_request2(request_id, arg, {to->ip, to->port, false, most_line_reply_bytes}, body, on_result, false, boundary,
                 more_time_s);
}

bool hosts_is_answer(std::string_view reply) {
    return !str_trim(reply).starts_with('<');
}

void hosts_tell(int hid, std::string_view command, std::string_view fields) {
    hosts_request(-1, 0, hid, command, fields, nullptr);
}

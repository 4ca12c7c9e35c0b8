/*
 * Turns the fields of a request into a umessage_parameters, and a stored message back into one.
 * The sender and small fields are read first and brought into range. Files of a forwarded message
 * are then entered as if they were further uploads, so that one later pass checks and reads both
 * kinds alike. That pass must therefore come last. The form's fields are shared state throughout:
 * the forwarding step writes to them, and the upload step reads them.
 */
#include "messages/msg_form.h"

#include <algorithm>

#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "core/chan.h"
#include "user_groups/ugroup_rights.h"
#include "users/current_user.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"

namespace {

constexpr int8_t max_msg_mode = 2;

// A browser sends a file field in which nothing was chosen as an empty file without a name.
bool holds_upload(const std::string& field) {
    const std::string& path = form_find_attachment(field);
    return !path.empty() && (!attach_name(field).empty() || lib_file_size(path) > 0);
}

// Looks at one field more than the number of files allowed, so that a surplus file is noticed, and
// goes on while further fields are named. Gaps do no harm: with "attach2" left empty, "attach" and
// "attach3" are still found.
std::vector<std::string> upload_fields() {
    std::vector<std::string> fields;
    for (int k = 0; k <= int(umsg_max_attachments) || form_value_specified(cmd_attach_var(k)); k++)
        if (std::string field = cmd_attach_var(k); holds_upload(field)) fields.push_back(std::move(field));
    return fields;
}

// A short request can name many large files. All that is sent at once must fit into one upload, whoever brings it.
refusal uploads_size_check() {
    // Summed in 64 bits from the file sizes alone, before any file is read into memory.
    int64_t bytes = 0;
    for (const std::string& field : upload_fields()) bytes += lib_file_size(form_find_attachment(field));
    const int64_t most = int64_t(chan_max_in_bytes());
    if (bytes <= most) return {};
    return lang_stringf("These files are too large together. The most that can be sent at once is %s.",
                        lib_bytes_string(most).c_str());
}

}  // namespace

std::string cmd_attach_var(int k) {
    return k == 0 ? "attach" : "attach" + std::to_string(k + 1);
}

// The sender is taken from the current user and never from a field. Tidying comes last, since it
// works on the values just read.
void cmd_parse_incoming_message_parameters(umessage_parameters& request) {
    request.from_hid = cmd_cur_hid();
    request.from_uid = cmd_cur_uid();
    request.from_display = cur.user.display;
    request.from_username = cmd_cur_full_user_name();
    request.subject = form_find("subject");
    request.priority = form_find_int("priority");
    request.signature = form_find("signature");
    request.is_encrypted = form_ticked("is_encrypted");
    request.msg_mode = int8_t(form_find_int("msg_mode"));
    request.sender_not_in_recipients = form_ticked("sender_not_in_recipients");
    cmd_tidy_message_parameters(request);
}

// Also applied to what another server sends, which is why it covers fields that the form above
// does not fill, such as to_filter and send_time. Values out of range are moved to the nearest
// limit and not refused: priority 5 becomes 1, and -3 becomes -1.
void cmd_tidy_message_parameters(umessage_parameters& request) {
    request.subject = str_trim(outside_header_value(request.subject));
    request.priority = std::clamp(request.priority, -1, 1);
    request.msg_mode = std::clamp(request.msg_mode, int8_t{0}, max_msg_mode);
    request.to_filter = std::clamp(request.to_filter, 0, ugroup_max_filter);
    request.send_time = std::max(request.send_time, time_t{0});
    request.transcript_type = std::clamp(request.transcript_type, transcript_kind::none, transcript_kind::chat_room);
}

refusal cmd_parse_incoming_forwarded_attachments() {
    const int uid = cmd_cur_local_uid();
    if (!uid || !form_def("attachf")) return {};
    // A browser sends nothing for an unticked box. The extra field says that the form had such a
    // box, so its absence here means that the files are not wanted.
    if (form_def("attachf_check_must_exist") && !form_def("attachf_check")) return {};
    const std::optional<umsg> original = umsg_read(uid, form_find_int("attachf"));
    if (!original) return lang_get("Invalid original message attachment");

    int k = 0;
    // n counts the original's files, dropped ones included, and so stays in step with their paths.
    // k counts the upload fields.
    for (int n = 0; n < std::ssize(original->attachments); n++) {
        if (!form_findi("attachf_drop", n).empty()) continue;
        const std::string path = umsg_attachment_path(*original, n);
        if (!lib_exists(path)) return lang_get("Original message attachment has been deleted");
        while (holds_upload(cmd_attach_var(k))) k++;
        // Fields that already hold an upload were passed over: if the user chose a file in
        // "attach", the first forwarded one goes into "attach2".
        const std::string field = cmd_attach_var(k++);
        attach_set_fname(field, path);
        attach_set_name(field, original->attachments[n].name);
        attach_set_type(field, original->attachments[n].content_type);
    }
    // Checked once all files are entered, so the user's own uploads count along with the forwarded
    // ones.
    return uploads_size_check();
}

refusal cmd_parse_incoming_attachments(umessage_parameters& request) {
    constexpr int most = umsg_max_attachments;
    for (const std::string& field : upload_fields()) {
        // Tested before a file is added: exactly the maximum passes, and the next one refuses the
        // whole message.
        if (std::ssize(request.attachments) == most)
            return lang_stringf("Too many attachments. Maximum allowed is %d", most);

        // The name comes from outside, so it is reduced to its last part and tidied. If nothing is
        // left, the field's name serves, "attach2" for example.
        std::string name = lib_tidy_attach_name(outside_header_value(lib_file_name(attach_name(field))));
        if (name.empty()) name = field;
        const std::string& path = form_find_attachment(field);
        if (std::string reason; !cmd_file_size_ok(path, reason)) return name + ": " + std::string(str_trim(reason));
        std::optional<std::string> data = lib_file_read(path);
        if (!data) return lang_stringf("The attachment %s could not be read", name.c_str());
        request.attachments.push_back({std::move(name), attach_type(field), std::move(*data)});
        // A forwarded file already lies in the store, and its place is noted beside its data.
        if (attachment_is_stored(path)) *request.attachments.back().stored_at = stored_file(path);
    }
    return {};
}

std::string umsg_attachment_path(const umsg& message, int n) {
    return message.bid > 0 ? file_user_attachment_name(broadcast_store_uid, message.bid, n)
                           : file_user_attachment_name(message.owner_uid, message.mid, n);
}

// Only the contents shared by both types are copied; the mark for moderation is fetched
// separately. A file that cannot be read is left out without an error, but n still moves on, so
// the later files keep their right paths.
umessage_parameters umsg_as_request(const umsg& message) {
    umessage_parameters request;
    static_cast<umsg_contents&>(request) = message;
    request.set_request_moderate = umsg_get_request_moderate(message);
    for (int n = 0; const umsg_attachment& each : message.attachments) {
        const std::string path = umsg_attachment_path(message, n++);
        if (std::optional<std::string> data = lib_file_read(path))
            request.attachments.push_back(
                {each.name, each.content_type, std::move(*data), std::make_shared<stored_file>(path)});
    }
    return request;
}

#include "shell/kalto_notice.h"

#include "base/before_main.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "core/lib_crash.h"
#include "core/vars.h"
#include "messages/umsg_deliver.h"
#include "outbox/email.h"
#include "users/user_login.h"
#include "users/user_table.h"
#include "web/content_type.h"
#include "web/lang.h"

namespace {

std::string alert_body(const std::string& subject, const std::string& text) {
    return subject + " at " + kalto_ref() + "\n\n" + text;
}

std::string kalto_stop_msg(const char* name) {
    return str_format("This could be either due to a bug in %s, or could be caused by another process running on the "
                      "same machine that used all the CPU or memory, preventing %s from getting a chance to run.",
                      name, name);
}

std::string kalto_stop_msg2(const char* name) {
    return str_format("This could be either due to a bug in %s, or could be caused by another process running on the "
                      "same machine that used all the memory, preventing %s from using some.",
                      name, name);
}

struct way_to_end {
    const char* marker;
    const char* what_happened;
    std::string (*outside_cause)(const char* name);  // null when the fault can only be ours
};

// The first whose marker exists is the cause: each of the others ends in a crash too.
constexpr way_to_end ways_to_end[] = {
    {end_marker::malloc_fail, "failed to allocate memory when some was required.", kalto_stop_msg2},
    {end_marker::terminate, "stopped responding so it was stopped and has now been restarted.", kalto_stop_msg},
    {end_marker::hang, "stopped responding and has now been restarted.", kalto_stop_msg},
    {end_marker::crash, "stopped due to an error and has now been restarted.", nullptr},
};

std::string crash_alert_text(const way_to_end& end, const std::string& attachment) {
    const std::string name = kalto_program_name();
    const std::string event = str_format("Your %s server %s", name.c_str(), end.what_happened);
    const std::string request =
        str_format("please forward this message with the attachment (%s on the server) to %s so that we can fix the "
                   "problem. If the log file contains sufficient information for us to fix the problem, we will "
                   "usually supply you with a fixed version within 2 working days.\n\n",
                   attachment.c_str(), kalto_support_email().c_str());
    const char* caution = "may contain parts of messages you want kept confidential. If you are concerned, check the "
                          "contents of the file before forwarding it to us.\n";
    if (end.outside_cause)
        return event + " " + end.outside_cause(name.c_str()) +
               "\n\nIf you don't think this problem was caused by another process on your server machine, then " +
               request + "This log file " + caution;
    return event + "\n\nTo prevent this happening again, " + request +
           "Even if this is the first time this has happened for you, please still send us the log file.\n\n"
           "This log file is not automatically forwarded to us since it is possible it " +
           caution;
}

const before_main alerts{[] {
    kalto_alert_manager = [](alert_kind kind, const std::string& text) {
        kind == alert_kind::error ? kalto_manager_error_message(text) : kalto_manager_warning_message(text);
    };
}};

}  // namespace

void kalto_manager_error_message(const std::string& text, const std::string& file) {
    const std::string subject = "Error on your " + kalto_program_name() + " server";
    const std::string body = alert_body(subject, text);
    kalto_im_manager(body, true, file);
    email_manager_with_file(subject, body, file);
}

void kalto_manager_warning_message(const std::string& text) {
    const std::string subject = "Warning for your " + kalto_program_name() + " server";
    const std::string body = alert_body(subject, text);
    kalto_im_manager(body, false);
    email_manager(subject, body);
}

bool kalto_im_manager(const std::string& text, bool is_error, const std::string& file) {
    const std::string& name = ini_get(setting::manager_instant_message_to);
    dmsg("kalto_im_manager(%s,%s)\n", name.c_str(), text.c_str());
    if (equal_nocase(name, "no")) return false;
    const Uinf* manager = name.empty() ? uinfo_find(host_id(), vars.first_uid) : user_find_login(name);
    if (!manager) return false;

    umessage_parameters message;
    message.from_hid = host_id();
    message.from_display = lang_stringf("%s System", kalto_program_name().c_str());
    message.to_hid = manager->hid;
    message.to_uid = manager->uid;
    message.to_display = uinfo_display(*manager);
    message.text = text;
    message.priority = is_error ? 1 : 0;
    if (auto data = file.empty() ? std::nullopt : lib_file_read(file))
        message.attachments.push_back({lib_file_name_only(file), lib_content_type(file), std::move(*data)});

    kalto_lift_disk_guard(true);
    umessage_addf5(message);
    kalto_lift_disk_guard(false);
    return true;
}

void kalto_check_crash_message() {
    const way_to_end* cause = nullptr;
    for (const way_to_end& end : ways_to_end)
        if (mem_remove(file_root(end.marker)) && !cause) cause = &end;
    if (!cause) return;

    const bool has_report = mem_remove(crash_log_name(".valid"));
    const std::string attachment = has_report ? crash_log_name() : file_root("log/crash/info.log");
    const std::string text = crash_alert_text(*cause, attachment);
    emsg("%s", text.c_str());
    kalto_manager_error_message(text, attachment);
}

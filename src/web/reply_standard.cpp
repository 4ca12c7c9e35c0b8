// What most handlers end in or put on their pages: the standard answers, the guards that give them, and links.
#include <cstdarg>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/xlate.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "hosts/hosts.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/visit_pass.h"

// Declares `text` as the variable arguments after `last`, formatted; va_start works only in the function itself.
#define FORMAT_ARGUMENTS(text, format, last)                                                                           \
    va_list arguments;                                                                                                 \
    va_start(arguments, last);                                                                                         \
    const std::string text = format_cut(format, arguments);                                                            \
    va_end(arguments)

namespace {

constexpr int64_t request_spare_bytes = 100'000;  // of a request with files, for all its other fields

[[gnu::format(printf, 1, 0)]] std::string format_cut(const char* format, va_list arguments) {
    return stringwidth(str_vformat(format, arguments), reply_max_text);
}

std::string link(std::string base, std::string_view command, std::string_view extra) {
    base.append("?tok=").append(cur.user.token).append("&cmd=").append(command).append(extra);
    return stringwidth(base, reply_max_text);
}

std::string link_to(int hid, std::string_view command, const std::string& extra) {
    return link(hosts_get(hid), command, extra + visit_pass_field('&', hid));
}

// The console has no token; its pages link back to it.
std::string page_link(std::string_view command, std::string_view extra) {
    if (cur.is_admin_cmd) return std::string("admin?cmd=").append(command).append(extra);
    return link(hosts_get_local(), command, extra);
}

const command_table commands{
    {chain::any_user, 54, "cmd_close", match::either, cmd_close},
    {chain::local_user, 12, "login_check", match::either, [](chan&) { cmd_ok(true, "YES"); }},
};

}  // namespace

// ---- Answers

void cmd_ok2(bool success, std::string_view message) {
    if (cur.is_admin_cmd) {
        hprint(std::string(success ? "+OK " : "-ERROR ").append(message).append("\n"));
        return;
    }
    imsg("cmd_ok(%d,%s)\n", success, std::string(message).c_str());
    tpl_set("is_validated_message", "true");
    tpl_set_on("is_failure", !success);
    tpl_set_no_script("message", message);
    if (cur.is_zelvik_client && !success)
        tpl_show("not_ok.htm");
    else
        tpl_show2("ok.htm");
}

void cmd_ok(bool success, std::string_view message) {
    cmd_ok2(success, message);
}

void cmd_okf(bool success, const char* format, ...) {
    FORMAT_ARGUMENTS(message, format, format);
    cmd_ok2(success, message);
}

void cmd_ok_lang(bool success, const char* phrase) {
    cmd_ok2(success, lang_get(phrase));
}

void cmd_ok_langf(bool success, const char* format, ...) {
    FORMAT_ARGUMENTS(message, lang_ogetf(format), format);
    cmd_ok2(success, message);
}

void cmd_ok_close(bool success, const char* format, ...) {
    FORMAT_ARGUMENTS(message, format, format);
    imsg("cmd_ok_close(%s)\n", message.c_str());
    tpl_set_no_script("message", message);
    tpl_set_no_script("title", message);
    tpl_set("is_validated_message", "true");
    if (cur.is_zelvik_client)
        tpl_show(success ? "ok.htm" : "not_ok.htm");
    else
        tpl_show2("okclose.htm");
}

void cmd_error(const char* format, ...) {
    FORMAT_ARGUMENTS(message, format, format);
    imsg("cmd_error(%s)\n", message.c_str());
    tpl_set("message", message);
    tpl_show("error.htm");
}

void cmd_close(chan&) {
    tpl_show2("close.htm");
}

void cmd_file_failed(std::string_view message) {
    if (cur.is_zelvik_client) cur.reply.failed_file_download = true;
    cmd_ok2(false, message);
}

void cmd_hprint_success() {
    if (!cur.is_zelvik_client) cur.reply.content = "text/plain";  // the lines that follow are not encoded for a page
    hprint("result success\r\n");
}

std::string cmd_echo(std::string_view text) {
    const std::string plain = lib_script_fix(text);
    return cur.is_zelvik_client ? plain : lib_html_encode(plain);
}

// ---- Guards

bool local_check() {
    if (cur.user.hid == host_id()) return true;
    cmd_ok_langf(false, "You must be a %s user to do that", kalto_local_name().c_str());
    return false;
}

bool cmd_file_size_ok(const std::string& path, std::string& message) {
    if (path.empty()) return true;
    const int64_t size = lib_file_size(path), limit = ini_get_bytes64(setting::max_file_size);
    if (size <= limit) return true;
    pmsg("att=[%s] sz=%lld max_file_size=%lld\n", path.c_str(), static_cast<long long>(size),
         static_cast<long long>(limit));
    message = lang_stringf("Attachment (%s bytes) is too large. Maximum allowed is %s bytes\n",
                           lib_number(size).c_str(), lib_number(limit).c_str());
    return false;
}

int64_t cmd_max_file_bytes() {
    return std::min(ini_get_bytes64(setting::max_file_size), cmd_max_files_bytes());
}

int64_t cmd_max_files_bytes() {
    return std::max<int64_t>(int64_t(chan_max_in_bytes()) - request_spare_bytes, 0);
}

bool cmd_attach_ok(const std::string& path) {
    std::string message;
    if (cmd_file_size_ok(path, message)) return true;
    cmd_ok(false, message);
    return false;
}

// ---- Links

void tpl_set_cmd(std::string_view variable, std::string_view command) {
    tpl_set(variable, page_link(command, ""));
}

void tpl_set_cmd(std::string_view variable, std::string_view command, const char* format, ...) {
    FORMAT_ARGUMENTS(extra, format, format);
    tpl_set(variable, page_link(command, extra));
}

bool tpl_set_cmd2(int hid, std::string_view variable, std::string_view command, const char* format, ...) {
    FORMAT_ARGUMENTS(extra, format, format);
    tpl_set(variable, link_to(hid, command, extra));
    return hosts_exists(hid);
}

void tpl_set_cmd_fname(std::string_view variable, std::string_view file_name, std::string_view command,
                       const char* format, ...) {
    FORMAT_ARGUMENTS(extra, format, format);
    // The name is a sender's: it must end neither the path nor the attribute that the link stands in.
    std::string path = hosts_get_local() + "/";
    for (const char c : lib_tidy_attach_name(file_name))
        path += ascii_isalnum(c) || c == '.' || c == '_' || c == '-' ? std::string(1, c) : c2x(c);
    tpl_set(variable, link(path, command, extra));
}

std::string cmd_ref(std::string_view command) {
    return link(hosts_get_local(), command, "");
}

std::string cmd_ref(std::string_view command, const char* format, ...) {
    FORMAT_ARGUMENTS(extra, format, format);
    return link(hosts_get_local(), command, extra);
}

std::string cmd_ref2(int hid, std::string_view command, const char* format, ...) {
    FORMAT_ARGUMENTS(extra, format, format);
    return link_to(hid, command, extra);
}

std::string user_href(int hid, int uid, std::string_view display) {
    const std::string page = cmd_ref("user_list", "&hid=%d&uid=%d&display=%s", hid, uid, ref_encode(display).c_str());
    return "<a href=\"" + page + "\">" + lib_html_encode(display) + "</a>";
}

std::string cmd_url_encrypt_password(std::string_view key, std::string_view password) {
    return ref_encode(xlate_encrypt_password(key, password, false));
}

std::string cmd_url_decrypt_password(std::string_view key, std::string_view scrambled) {
    std::string text(scrambled);
    plustospace(text);
    unescape_url(text);
    return xlate_decrypt_password(key, text, false);
}

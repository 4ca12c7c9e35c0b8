// The downloads of the desktop client under the path "files/": those that lie ready, and those built for one request.
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/mfile.h"
#include "client/winclient.h"
#include "core/chan.h"
#include "core/lib_active.h"
#include "web/cmd.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/routes.h"

namespace {

constexpr std::string_view files_prefix = "files/";
constexpr std::string_view user_build_prefix = "u_", silent_build_prefix = "client/";
constexpr int build_wait_s = 60;

// A name as a log or an answer may show it: that of a user's own build goes on with his password.
std::string_view without_password(std::string_view name) {
    return name.starts_with(user_build_prefix) ? str_until(name, "/") : name;
}

std::optional<std::string> stored_download(std::string_view name) {
    std::optional<std::string> package = winclient_match(name);
    if (!package) package = winclient_match(winclient_name_translate(name));
    if (package) return file_client(*package);
    if (name == "im.exe" || name.starts_with("im_")) return file_root(name);
    return std::nullopt;
}

std::optional<std::string> build_silent_install() {
    const lang_scope in_default_language(0);
    return winclient_create_silent_install(form_find("user"), form_find("pass"),
                                           form_def("path") ? form_find("path") : "x",
                                           !form_def("start_after_install"));
}

// From <user>[/<scrambled password>]/<file>, still URL-encoded.
std::optional<std::string> build_for_user(std::string_view link) {
    const text_halves first = str_cut(link, '/');
    if (!first.found) return std::nullopt;
    std::string user(first.before);
    unescape_url(user);
    std::string password;
    if (const text_halves second = str_cut(first.after, '/'); second.found)
        password = cmd_url_decrypt_password(user, second.before);
    const lang_scope in_default_language(0);
    return winclient_create_for_user(user, password);
}

void answer_no_such_file(std::string_view name) {
    cmd_plain(lang_stringf("There is no such file (%s)\n", lib_script_fix(without_password(name)).c_str()));
}

// While builds have had their share of the server's time, the request waits, and asks again every second.
void serve_build(chan& c, const std::string& name, int waited_s) {
    if (winclient_is_resting()) {
        const auto again = [&c, name, waited_s](const wait_answer&) { serve_build(c, name, waited_s + 1); };
        if (waited_s < build_wait_s) return wait_park(c, 1, 0, "", again);
        cur.reply.not_found = true;  // or a script would run this text
        return cmd_plain(lang_get("Too many downloads are being prepared. Please try again in a few minutes.\n"));
    }
    const int64_t start_ms = lib_milli_time();
    const std::optional<std::string> built = name.starts_with(user_build_prefix)
                                                 ? build_for_user(name.substr(user_build_prefix.size()))
                                                 : build_silent_install();
    if (built) {
        cmd_web_file(c, *built, download_type);
        mem_remove(*built);
    } else {
        answer_no_such_file(name);
    }
    winclient_count_work(start_ms);
}

void serve_download(chan& c) {
    const std::string name = c.head->path.substr(files_prefix.size());
    imsg("request of file (files/%s)\n", std::string(without_password(name)).c_str());
    if (const auto stored = stored_download(name)) return cmd_web_file(c, *stored, download_type);
    if (name.starts_with(silent_build_prefix) || name.starts_with(user_build_prefix)) return serve_build(c, name, 0);
    answer_no_such_file(name);
}

const route_table routes{{files_prefix, serve_download}};

}  // namespace

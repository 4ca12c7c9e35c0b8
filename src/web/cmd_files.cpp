// What is served from files: the static paths, attachments of groups, the desktop client's downloads, and the
// commands that show a template or its text.
#include "base/emsg.h"
#include "base/lib_active.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/sounds.h"
#include "web/tpl.h"
#include "web/upcalls.h"

namespace {

constexpr std::string_view files_prefix = "files/";
constexpr std::string_view user_build_prefix = "u_", silent_build_prefix = "client/";
constexpr int build_wait_s = 60;

void answer_plain(std::string_view text) {
    cur.reply.content = "text/plain";
    hprint(text);
}

void answer_invalid(std::string_view what) {
    answer_plain(str_format("%s (%s)\n", lang_get("Invalid request"), lib_script_fix(what).c_str()));
}

void allow_caching() {
    h_set_cache(true);
    h_set_cache_expires(true);
}

// ---- Attachments of groups

void send_group_file(chan& c, int gid, int fid, const ifile_rec& file) {
    cmd_web_file(c, file_ifile_n(gid, fid), cmd_harmless_type(file.content_type).value_or(download_type));
}

// files/<group>/<file>[/name], for visitors.
void serve_group_file(chan& c, std::string_view path) {
    if (!ini_true(setting::direct_discussion_group_access) && !ini_true(setting::direct_discussion_group_file_access))
        return answer_plain(
            "Unauthenticated access to discussion group files is not available unless the administrator turns on the direct_discussion_group_file_access setting\r\n");
    const text_halves ids = str_cut(path.substr(files_prefix.size()), '/');
    if (!ids.found) return answer_invalid(path);
    const int gid = str_to_int(ids.before), fid = str_to_int(ids.after);
    const std::optional<ifile_rec> file = ifile_get(gid, fid);
    if (!file)
        return answer_plain(str_format(
            "%s\n",
            lang_get("That attachment is has been deleted - either intentionally, or because it was too old.")));
    if (!user_can_read_ifile(gid, *file, -1, -1))
        return answer_plain(lang_get("That attachment is not available to unauthenticated users\n"));
    dmsg("Found files entry %d %d\n", gid, fid);
    send_group_file(c, gid, fid, *file);
}

void cmd_read_file(chan& c) {
    const int gid = form_find_int("gid"), fid = form_find_int("fid");
    const std::optional<ifile_rec> file = ifile_get(gid, fid);
    if (!file)
        answer_plain(
            lang_get("That attachment is has been deleted - either intentionally, or because it was too old.\n"));
    else if (!cur.user.isroot && !user_can_read_ifile(gid, *file, cur.user.hid, cur.user.uid))
        answer_plain(lang_get("You don't have permission to view that attachment\n"));
    else
        send_group_file(c, gid, fid, *file);
}

// ---- The desktop client's downloads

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
    answer_plain(lang_stringf("There is no such file (%s)\n", lib_script_fix(without_password(name)).c_str()));
}

// While builds have had their share of the server's time, the request waits, and asks again every second.
void serve_build(chan& c, const std::string& name, int waited_s) {
    if (winclient_is_resting()) {
        const auto again = [&c, name, waited_s](const wait_answer&) { serve_build(c, name, waited_s + 1); };
        if (waited_s < build_wait_s) return wait_park(c, 1, 0, "", again);
        cur.reply.not_found = true;  // or a script would run this text
        return answer_plain(lang_get("Too many downloads are being prepared. Please try again in a few minutes.\n"));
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

void serve_download(chan& c, const std::string& name) {
    if (const auto stored = stored_download(name)) return cmd_web_file(c, *stored, download_type);
    if (name.starts_with(silent_build_prefix) || name.starts_with(user_build_prefix)) return serve_build(c, name, 0);
    answer_no_such_file(name);
}

// ---- Static files

std::string logged_mapping(const char* kind, std::string_view path, std::string file) {
    dmsg("%s was=[%s]\n", kind, std::string(path).c_str());
    dmsg("%s is=[%s]\n", kind, file.c_str());
    return file;
}

std::string image_file(std::string_view path) {
    if (path.starts_with("img/itest") && ini_true(setting::testing)) path = "img/plus.gif";
    return logged_mapping("img", path, cmd_real_image_name(path));
}

std::string sound_file(std::string_view path) {
    return logged_mapping("sound", path, sound_real_name(path));
}

std::string template_source(std::string_view path) {
    return file_root("tpl/" + lib_file_name_only(path));
}

struct static_tree {
    std::string_view prefix;
    std::string (*file)(std::string_view path);
    bool cacheable;
};

// Nothing else of the data directory is ever served.
constexpr static_tree static_trees[] = {
    {"img/", image_file, true}, {"sounds/", sound_file, true}, {"include/", file_root, true},
    {"js/", file_root, true},   {"css/", file_root, true},     {"tplsource/", template_source, false},
};

// ---- Commands that name a template in the field of their own name

// Null, and answered, when it is not a plain file name.
const std::string* named_file(std::string_view field) {
    const std::string& name = form_find(field);
    if (name.empty() || outside_name_ok(name)) return &name;
    cmd_ok_langf(false, "Invalid name (%s)", cmd_echo(name).c_str());
    return nullptr;
}

void show_source(std::string_view field, const std::string& directory) {
    const std::string* name = named_file(field);
    if (!name) return;
    const std::string path = file_root(directory + *name);
    answer_plain("Contents of " + path + ":\r\n");
    hprint(lib_file_read(path).value_or(""));
}

void cmd_get_tpl_cache(chan&) {
    const std::string* name = named_file("cmd_get_tpl_cache");
    if (!name) return;
    answer_plain("Contents of " + *name + ":\r\n");
    tpl_cache_show_to(*name, hprint);
}

void cmd_show(chan&) {
    if (const std::string* name = named_file("cmd_show")) tpl_show(*name);
}

void cmd_get_js(chan&) {
    std::string name = form_find(form_def("cmd_get_js") ? "cmd_get_js" : "cmd_get_js2");
    if (name.empty()) {
        name = form_find("cmd_get_js3");
        tpl_set("no_main_window", "true");
    }
    allow_caching();
    if (str_contains(name, "..")) return cmd_okf(false, "Invalid file name (%s)\b", cmd_echo(name).c_str());
    kalto_set_cmd(name);
    tpl_show(name);
}

const command_table commands{
    {chain::no_user, 17, "cmd_get_tpl", match::either, [](chan&) { show_source("cmd_get_tpl", "tpl/"); }},
    {chain::no_user, 18, "cmd_get_tpl_cache", match::either, cmd_get_tpl_cache},
    {chain::no_user, 20, "cmd_get_tplzk", match::either, [](chan&) { show_source("cmd_get_tplzk", "tplzk/"); }},
    {chain::no_user, 23, "cmd_get_help", match::either, [](chan&) { show_source("cmd_get_help", "help/"); }},
    {chain::no_user, 24, "cmd_show", match::without_token, cmd_show},
    {chain::no_user, 31, "cmd_get_js2", match::either, cmd_get_js},
    {chain::no_user, 32, "cmd_get_js3", match::either, cmd_get_js},
    {chain::any_user, 15, "cmd_show", match::either, cmd_show},
    {chain::any_user, 17, "cmd_get_js", match::either, cmd_get_js},
    {chain::any_user, 81, "cmd_read_file", match::either, cmd_read_file},
};

}  // namespace

std::string cmd_real_image_name(std::string_view path) {
    std::string_view name = str_cut(path, '/').after, language, set;
    if (str_contains(name, "/")) language = getword(name, '/');
    if (str_contains(name, "/")) set = getword(name, '/');
    return file_tpl3(file_root("img"), name, language, set);
}

void cmd_web_tpl(chan& c) {
    const std::string& path = c.head->path;
    if (path.starts_with(files_prefix)) {
        const std::string name = path.substr(files_prefix.size());
        imsg("request of file (files/%s)\n", std::string(without_password(name)).c_str());
        return !name.empty() && ascii_isdigit(name[0]) ? serve_group_file(c, path) : serve_download(c, name);
    }
    imsg("request of file (%s)\n", path.c_str());
    for (const static_tree& tree : static_trees) {
        if (!path.starts_with(tree.prefix)) continue;
        if (tree.cacheable) allow_caching();
        const std::string file = tree.file(path);
        return cmd_web_file(c, file, lib_content_type(lib_file_name(file)));
    }
    cur.reply.not_found = true;
    answer_invalid(path);
}

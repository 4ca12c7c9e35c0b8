#include "account/auto_login.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "account/cmd_login.h"
#include "base/dir.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/tollmere.h"
#include "users/ex_auth.h"
#include "users/popauth.h"
#include "users/uinfo.h"
#include "users/user_login.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr int file_life_s = 900;
constexpr size_t max_file_bytes = 1000;
constexpr int key_letters = 64;
constexpr int default_webmail_port = 7080;

std::vector<std::string> files_left;  // in other applications' directories, since the last sweep

std::string shifted(std::string_view text, std::string_view key, int direction) {
    std::string result(key.empty() ? "" : text);
    for (size_t i = 0; i < result.size(); i++) result[i] = char(result[i] + direction * key[i % key.size()]);
    return result;
}

bool is_fresh(const std::string& path) {
    struct stat about;
    return lstat(path.c_str(), &about) == 0 && S_ISREG(about.st_mode) &&
           time_for_expiry() - about.st_mtime < file_life_s;
}

std::optional<std::string> read_pass_file(const std::string& path, std::string_view key) {
    const disk_file file(path, open_for::reading);
    const std::optional<std::string> bytes = file ? file.read_up_to(0, max_file_bytes) : std::nullopt;
    if (!bytes) return {};
    return decrypt_pass(*bytes, key);
}

// ---- Coming in

// The prefixes keep the request from naming any other file of work/, such as one that it has uploaded itself.
std::optional<std::string> requested_file() {
    const bool by_user = !form_def("pass_file");
    const std::string& name = form_find(by_user ? "user" : "pass_file");
    const auto is_plain = [](char c) { return ascii_isalnum(c) || c == '_' || c == '-'; };
    if (name.empty() || !std::ranges::all_of(name, is_plain) || (!by_user && !name.starts_with("pf_"))) return {};
    return file_work((by_user ? "p_" : "") + name + ".tmp");
}

// The file proves nothing by being there: the password in it is checked like a typed one.
void cmd_auto_login(chan& c) {
    if (cmd_login_moves_on(c)) return;
    const std::optional<std::string> path = requested_file();
    const std::optional<std::string> text =
        path && is_fresh(*path) ? read_pass_file(*path, form_find("pass_key")) : std::nullopt;
    const bool spent = path && std::remove(path->c_str()) == 0;
    const std::vector<std::string> lines = line_split(text.value_or(""));
    if (!spent || lines.size() != 2 || lines[1].empty())
        return cmd_login_refused(c, lang_get("That link does not work any more. Please log in."));
    cmd_login_do(c, lines[0], lines[1]);
}

// ---- Going out

std::string expand(std::string_view text) {
    std::string expanded = str_replace(text, "$(server)", kalto_domain());
    expanded = str_replace(expanded, "$(parlevo_path)", kalto_path());
    return str_replace(expanded, "$(workarea)", file_root("work"));
}

// The application runs under another account, and only a server that runs as root can give a file away.
void hand_over(const std::string& path) {
    const int owner = lib_unix_uid(ini_get(setting::auto_login_user));
    if (owner >= 0 && geteuid() == 0 && lchown(path.c_str(), owner, -1) != 0)
        wmsg("Cannot give %s to the account of auto_login_user: %s", path.c_str(), strerror(errno));
}

// Its name without the ending; nothing when it cannot be written.
std::optional<std::string> leave_pass_file(const std::string& directory, std::string_view bytes) {
    std::optional<temp_file> made = lib_mktemp(directory + "/pf_%d.tmp", "wb");
    if (!made) return {};
    files_left.push_back(made->path);
    const bool written = mem_fwrite(bytes.data(), 1, bytes.size(), made->file) == bytes.size();
    if (!mem_fclose(made->file) || !written) return {};
    hand_over(made->path);
    return std::string(str_until(lib_file_name(made->path), "."));
}

void send_current_user(chan& c, std::string_view url, std::string_view work_dir, std::string_view extra = "") {
    const Uinf* user = cmd_cur_inf();
    if (!user || user_get_pass(*user).empty())
        return cmd_ok_lang(false, "Your password is not known here at the moment. Log out, log in again, and retry.");
    const std::string& name = uinfo_user(user);
    cmd_send_auto_login_do(c, url, work_dir, extra, auth_using() ? ext_auth_translate_name(name, true) : name,
                           user_get_pass(*user));
}

void no_such_application() {
    cmd_ok_lang(false, "That application is not set up here");
}

void cmd_send_auto_login(chan& c) {
    for (const std::string& line : ini_multi(setting::auto_login))
        if (get_word(line, 0) == form_find("n") && !get_word(line, 2).empty())
            return send_current_user(c, get_word(line, 1), get_word(line, 2), get_word(line, 3));
    no_such_application();
}

// `directory_setting` is the mail server's name for where that application works, if it has a place of its own.
void send_to_mail_server(chan& c, const char* page, const char* directory_setting) {
    std::string directory = tollmere_get_setting(directory_setting);
    if (directory.empty()) directory = tollmere_get_setting("g_work");
    if (!authent_is_tollmere() || directory.empty()) return no_such_application();
    const int port = str_to_int(tollmere_get_setting("g_webmail_port"));
    send_current_user(c, str_format("http://$(server):%d/%s", port > 0 ? port : default_webmail_port, page), directory);
}

const command_table commands{
    {chain::no_user, 10, "auto_login", match::either, cmd_auto_login},
    {chain::local_user, 33, "send_auto_login", match::either, cmd_send_auto_login},
    {chain::local_user, 34, "to_webmail", match::either,
     [](chan& c) { send_to_mail_server(c, "webmail", "g_webmail_workarea"); }},
    {chain::local_user, 35, "to_brindle", match::either, [](chan& c) { send_to_mail_server(c, "brindle", "g_work"); }},
};

}  // namespace

void cmd_auto_login_links_cb() {
    if (!ini_true(setting::auto_login_links) || uinfo_is_guest(cmd_cur_inf())) return;
    for (const std::string& line : ini_multi(setting::auto_login)) {
        const std::string url = expand(get_word(line, 1));
        const std::string_view page = str_trim_right(str_until(url, "?"), "/");
        tpl_set("application_name", str_until(lib_file_name(page), "."));
        tpl_set_cmd("application_ref", "send_auto_login", "&n=%s", ref_encode(get_word(line, 0)).c_str());
        tpl_show_cb();
    }
}

void cmd_send_auto_login_do(chan& c, std::string_view url, std::string_view work_dir, std::string_view extra,
                            std::string_view name, std::string_view password) {
    const std::string key = lib_pass_new2(key_letters), directory = expand(work_dir);
    const std::optional<std::string> file =
        leave_pass_file(directory, encrypt_pass(std::string(name).append("\n").append(password).append("\n"), key));
    if (!file) {
        emsg("Cannot leave a login file in %s: %s\n", directory.c_str(), strerror(errno));
        return cmd_ok_lang(false, "You cannot be passed on to that application at the moment");
    }
    std::string address = expand(url) + (str_contains(url, "?") ? "&" : "?");
    str_appendf(address, "cmd=auto_login&pass_file=%s&pass_key=%s", file->c_str(), key.c_str());
    if (!extra.empty()) address.append("&").append(extra);
    if (c.client)
        cmd_ok(true, address);  // for the browser that it opens
    else
        cur.reply.location = address;
}

void cmd_del_old_auto_logins() {
    const auto is_gone = [](const std::string& path) {
        if (is_fresh(path)) return false;
        std::remove(path.c_str());
        return true;
    };
    std::erase_if(files_left, is_gone);
    for (const char* pattern : {"pf_*.tmp", "p_*.tmp"})
        std::ranges::for_each(wild_find(file_work(pattern)).names, is_gone);
}

bool auto_login_test(const std::string& path, const std::string& key) {
    const std::vector<std::string> lines = line_split(read_pass_file(path, key).value_or(""));
    if (lines.size() != 2) {
        std::printf("%s is no login file for that key\n", path.c_str());
        return false;
    }
    std::printf("user=%s\npassword=%s\n", lines[0].c_str(), std::string(lines[1].size(), '*').c_str());
    return true;
}

std::string encrypt_pass(std::string_view text, std::string_view key) {
    return shifted(text, key, 1);
}

std::string decrypt_pass(std::string_view text, std::string_view key) {
    return shifted(text, key, -1);
}

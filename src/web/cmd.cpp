// The road of a request. It starts at cmd_web, at the end of this file.
#include "web/cmd.h"

#include <algorithm>

#include "base/before_main.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/upcalls.h"

namespace {

constexpr size_t max_command_bytes = 4999;
constexpr size_t max_page_name_bytes = 100;
constexpr std::string_view console_prefix = "admin";  // no slash: administration.htm belongs to the console too

constexpr std::string_view polls[] = {"r_popup_sub",      "cmd_update_data", "cmd_talk_refresh",
                                      "cmd_chat_refresh", "listen_check",    "s_info"};

struct route {
    std::string_view prefix;
    void (*serve)(chan&);
};

// The first that fits; every other path is a command's.
constexpr route routes[] = {
    {console_prefix, cmd_web_admin},
    {"tplsource/", cmd_web_tpl},
    {"img/", cmd_web_tpl},
    {"ads/", cmd_ad_file},
    {"sounds/", cmd_web_tpl},
    {"include/", cmd_web_tpl},
    {"js/", cmd_web_tpl},
    {"css/", cmd_web_tpl},
    {"help/", cmd_help},
    {"files/", cmd_web_tpl},
};

struct {
    int server = 0;
    int local_client = 0, remote_client = 0;  // the oldest desktop client that such a user may have
} versions;

const command_table commands{
    {chain::no_user, 2, "web_login", match::either, cmd_login},
};

std::string_view request_path(const chan& c) {
    return c.head ? std::string_view(c.head->path) : "";
}

// ---- The desktop client's version

void refuse_old_client(const chan& c, int needed) {
    const std::string program = kalto_win_program_name();
    imsg("Connection attempt with %s version %d (%s)\n", program.c_str(), c.client_version,
         lib_int_to_version(c.client_version).c_str());
    cmd_tpl_set_new_version();
    cmd_ok_langf(false, "You need %s Version %s or later", program.c_str(), lib_int_to_version(needed).c_str());
}

void refuse_new_client(const chan& c, int server_needed) {
    const std::string program = kalto_win_program_name();
    imsg("%s Connection attempt requiring version %d (%s)\n", program.c_str(), server_needed,
         lib_int_to_version(server_needed).c_str());
    cmd_ok_langf(false, "This %s server (version %s) is too old to handle your version (%s) of %s",
                 kalto_program_name().c_str(), kalto_program_version(), lib_int_to_version(c.client_version).c_str(),
                 program.c_str());
}

// Answers when they do not.
bool versions_fit(const chan& c) {
    const bool remote = form_def("tok") && form_find_int("tok") != host_id();
    const int client_needed = remote ? versions.remote_client : versions.local_client;
    const int server_needed = remote ? c.remote_server_version_required : c.server_version_required;
    if (c.client_version < client_needed)
        refuse_old_client(c, client_needed);
    else if (server_needed > versions.server)
        refuse_new_client(c, server_needed);
    else
        return true;
    return false;
}

// ---- Commands and pages, by session

// The page is shown only when it lies in that directory itself, not merely in that of a language or template set.
void show_named_page(std::string_view directory, std::string_view name) {
    if (str_contains(name, "..")) return cmd_okf(false, "Invalid page (%s)", cmd_echo(name).c_str());
    const std::string page(name.substr(0, max_page_name_bytes));
    if (!lib_exists(file_root(std::string(directory) + "/" + page)))
        return cmd_ok_langf(false, "Page does not exist (%s)", cmd_echo(page).c_str());
    file_set_is_pages(directory == "pages");
    tpl_show(page);
    file_set_is_pages(false);
}

bool serve_named_page(chan& c) {
    const text_halves path = str_cut(request_path(c), '/');
    if (path.found && path.before == "pages")
        cmd_web_pages(c, path.after);
    else if (path.found && path.before == "tpl")
        cmd_web_pages_tpl(c, path.after);
    else
        return false;
    return true;
}

// A slave's login to its master answers on the connection itself, in the link's own form.
bool serve_link_login(chan& c, std::string_view cmd) {
    if (cmd == "tomaster_login_request")
        tomaster_login_request(c);
    else if (cmd == "tomaster_login_now")
        tomaster_login_now(c);
    else
        return false;
    cur.reply.sent = true;
    return true;
}

void serve_remote_user(chan& c, std::string_view cmd) {
    if (!process_any_user_commands(c, cmd) && !process_no_or_any_user_commands(c, cmd)) process_no_cmd(c);
}

void serve_local_user(chan& c, std::string_view cmd) {
    const bool served = process_update_commands(c, cmd) || process_any_user_commands(c, cmd) ||
                        process_local_user_commands(c, cmd) || process_no_or_any_user_commands(c, cmd) ||
                        serve_named_page(c);
    if (!served) process_no_cmd(c);
}

void serve_stranger(chan& c, std::string_view cmd) {
    if (cmd_check_cookie_login(c) || serve_named_page(c)) return;
    if (request_path(c).starts_with("blank.htm")) {
        hprint("<html></html>");
        return;
    }
    if (process_no_or_any_user_commands(c, cmd)) return;
    if (!form_def("tok") || form_def("cmd_logout") || cmd == "cmd_logout") return cmd_request_error(c);
    tpl_set("tok", form_find("tok"));
    if (cur.bad_hid > 0 && loggedin_user_find(cur.bad_hid, cur.bad_uid)) tpl_set("bad_token", "true");
    tpl_show("relogin.htm");
}

void serve_command(chan& c, std::string_view cmd) {
    if (cmd == "listen_check") return cmd_listen_check(c);
    if (!c.update_request && (process_no_user_commands(c, cmd) || serve_link_login(c, cmd))) return;

    if (const session_check remote = cmd_remote_isloggedin(c); remote != session_check::none) {
        imsg("cmd_remote_isloggedin returned %d\n", int(remote));
        if (remote == session_check::logged_in) serve_remote_user(c, cmd);
        return;
    }
    const session_check local = cmd_isloggedin(c);
    if (local == session_check::logged_in)
        serve_local_user(c, cmd);
    else if (local == session_check::none && !c.waiting)
        serve_stranger(c, cmd);
}

// Whether a request that no chain took only asks for the front page, perhaps in another language or template set.
bool wants_login_page(const chan& c) {
    if (form_def("cmd_logout")) return true;
    if (query_num() == 0) return ini_true(setting::show_login_on_empty_request) || request_path(c).empty();
    return query_num() == size_t(form_def("lang") + form_def("template"));
}

void refuse_excess(chan& c) {
    set_global_vars(c);
    if (form_found_excess() == form_excess::uploads)
        cmd_ok_langf(false, "The request has too many files. Maximum allowed is %d", int(form_max_uploads));
    else
        cmd_ok_langf(false, "The request has too many fields. Maximum allowed is %d", int(form_max_fields));
}

// A proxy may send the requests of many people over one connection. One that news are pushed on has one owner.
void forget_session(chan& c) {
    if (c.update_listener || !c.changes.empty()) return;
    c.user = nullptr;
    c.loggedin = nullptr;
    c.token_num = 0;
}

const before_main requests{[] { chan_upper.on_request = cmd_web; }};

}  // namespace

void cmd_ini_loaded() {
    const std::string& configured = ini_get(setting::win_version_required);
    versions.server = lib_version_to_int(kalto_program_version());
    versions.local_client =
        lib_version_to_int(configured.empty() ? kalto_win_program_version_required_local() : configured);
    versions.remote_client = lib_version_to_int(kalto_win_program_version_required_any_user());
}

int cmd_client_version_required() {
    return versions.local_client;
}

bool cmd_is_update_request() {
    return std::ranges::find(polls, form_find("cmd")) != std::end(polls);
}

void cmd_web_pages(chan&, std::string_view name) {
    show_named_page("pages", name);
}

void cmd_web_pages_tpl(chan&, std::string_view name) {
    show_named_page("tpl", name);
}

void process_no_cmd(chan& c) {
    if ((c.head && c.head->post) || request_path(c).size() > 1)
        cmd_nocmd(c);
    else
        cmd_login_cached(c);
}

void cmd_request_error(chan& c) {
    if (wants_login_page(c)) return cmd_login(c);
    if (c.client) return cmd_ok_lang(false, "Invalid Request");
    cmd_tpl_standard_set();
    tpl_set_callback([&c] {
        tpl_set("name", "Request File");
        tpl_set("value", request_path(c));
        if (c.head) tpl_show_cb();
        cgi_show();
    });
    tpl_show("request_error.htm");
}

void cmd_web_cgi(chan& c) {
    form_show();
    set_global_vars(c);
    if (c.client) {
        cur.reply.content = "text";
        cmd_count_win_request(c.client_version);
        if (!versions_fit(c)) return;
    } else {
        cmd_count_web_cgi_request();
    }
    const std::string cmd = form_find("cmd").substr(0, max_command_bytes);
    kalto_set_cmd(cmd);
    serve_command(c, cmd);
}

void cmd_clear_and_decode(chan& c) {
    cur.chan = &c;
    hclear();
    query_decode(c.head ? std::string_view(c.head->query) : "");
    form_decode(c);

    c.update_request = cmd_is_update_request();
    c.client = form_def("v1") || form_def("zelvik_client_version");
    cur.is_admin_cmd = request_path(c).starts_with(console_prefix) && cmd_web_admin_check(c, false);
    if (cur.is_admin_cmd) cmd_set_cur_user(host_id(), console_uid, lang_get("Administrator"));
    cur.user.isroot = cur.is_admin_cmd;
    tpl_clear_override();
    if (!c.update_request) tpl_set_override(form_find("tpl_page"));
    cmd_lang_check();
}

void cmd_request_done() {
    cmd_request_reset();
    wait_deliver_held_answers();
}

void cmd_web(chan& c) {
    cmd_begin_request(request_kind::http);
    cmd_request_reset();
    forget_session(c);
    if (request_path(c).starts_with('/')) c.head->path.erase(0, 1);
    cmd_clear_and_decode(c);

    const std::string_view path = request_path(c);
    const auto other = std::ranges::find_if(routes, [&](const route& each) { return path.starts_with(each.prefix); });
    if (form_found_excess() != form_excess::none) {
        refuse_excess(c);
    } else if (other == std::end(routes)) {
        cmd_web_cgi(c);
    } else {
        cmd_count_other_request();
        other->serve(c);
    }

    if (c.waiting)
        imsg("Waiting for another channel process to complete before continuing\n");
    else
        hsend(c);
    cmd_end_web_request();
    cmd_request_done();
}

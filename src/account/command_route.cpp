/*
 * Takes a web request, works out who is asking, and offers the command to the chains in an order
 * that depends on that. cmd_web_cgi prepares the request, turns away desktop clients whose version
 * does not fit, and hands the command to serve_command. That tries the chains that need no
 * session, then a session from another server, then a local one, and last treats the caller as a
 * stranger. The first chain to take a command ends the search. What nobody takes ends at
 * process_no_cmd or cmd_request_error, which choose between the login page and an error.
 */
#include "account/command_route.h"

#include "account/cmd_login.h"
#include "account/session_vars.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "client/cmd_client.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/cmd_files.h"
#include "web/form.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/routes.h"
#include "web/tpl.h"

namespace {

// A longer command is cut to this length, not refused.
constexpr size_t max_command_bytes = 4999;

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
    // A token from another server marks a remote user, for whom different minimum versions apply
    // on both sides. Without the field "tok" the caller counts as local.
    const bool remote = form_def("tok") && form_find_int("tok") != host_id();
    const int client_needed =
        remote ? lib_version_to_int(kalto_win_program_version_required_any_user()) : cmd_client_version_required();
    const int server_needed = remote ? c.remote_server_version_required : c.server_version_required;
    // The client's age is tested first, so if both sides are too old it is the client that is told
    // to update.
    if (c.client_version < client_needed)
        refuse_old_client(c, client_needed);
    else if (server_needed > lib_version_to_int(kalto_program_version()))
        refuse_new_client(c, server_needed);
    else
        return true;
    return false;
}

// ---- Commands and pages, by session

bool serve_named_page(chan& c) {
    // "pages/help.htm" is split into "pages" and "help.htm". A path without a slash is never a
    // named page.
    const text_halves path = str_cut(request_path(c), '/');
    if (path.found && path.before == "pages")
        cmd_web_pages(c, path.after);
    else if (path.found && path.before == "tpl")
        cmd_web_pages_tpl(c, path.after);
    else
        return false;
    return true;
}

// The update and local chains and the named pages are left out here: this user has a session, but
// no account on this server.
void serve_remote_user(chan& c, std::string_view cmd) {
    if (!process_any_user_commands(c, cmd) && !process_no_or_any_user_commands(c, cmd)) process_no_cmd(c);
}

void serve_local_user(chan& c, std::string_view cmd) {
    // The order decides when several could answer: evaluation stops at the first that does, so a
    // named page is reached only when no chain wanted the command.
    const bool served = process_update_commands(c, cmd) || process_any_user_commands(c, cmd) ||
                        process_local_user_commands(c, cmd) || process_no_or_any_user_commands(c, cmd) ||
                        serve_named_page(c);
    if (!served) process_no_cmd(c);
}

void serve_stranger(chan& c, std::string_view cmd) {
    // Comes before the cookie login and everything else, so a request for which a second address
    // is reported gets only the login form.
    if (const std::string address = session_second_address(c); !address.empty()) {
        tpl_set("second_address", address);
        return tpl_show("relogin.htm");
    }
    if (cmd_check_cookie_login(c) || serve_named_page(c)) return;
    if (request_path(c).starts_with("blank.htm")) {
        hprint("<html></html>");
        return;
    }
    if (process_no_or_any_user_commands(c, cmd)) return;
    // The form below is for someone whose token no longer works. A caller who sent no token, or
    // who is logging out, has no session to resume.
    if (!form_def("tok") || form_def("cmd_logout") || cmd == "cmd_logout") return cmd_request_error(c);
    tpl_set("tok", form_find("tok"));
    // The page speaks of a bad token only when the token named a user and that user is logged in
    // elsewhere.
    if (cur.bad_hid > 0 && cmd_is_logged_in_elsewhere(cur.bad_hid, cur.bad_uid)) tpl_set("bad_token", "true");
    tpl_set("after_login_page", cmd_login_asked_page());
    tpl_show("relogin.htm");
}

void serve_command(chan& c, std::string_view cmd) {
    // These chains run before any session is looked up. An update request skips the second one and
    // goes on to the session check.
    if (process_first_commands(c, cmd) || (!c.update_request && process_no_user_commands(c, cmd))) return;

    // Any result but none settles the request here, even when the user is not logged in, so the
    // local check never sees a remote session.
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
    // With no fields at all, the setting or an empty path is enough.
    if (query_num() == 0) return ini_true(setting::show_login_on_empty_request) || request_path(c).empty();
    // Each bool counts as 1, so the sum equals the number of fields only when no others were sent.
    // With just "lang" and "template" it is 2 == 2; one unknown field more makes it 3 against 2.
    return query_num() == size_t(form_def("lang") + form_def("template") + form_def("after_login_page"));
}

const command_table commands{
    {chain::no_user, 2, "web_login", match::either, cmd_login},
};

const route_table routes{{"", cmd_web_cgi}};

}  // namespace

// A posted form or a path of two or more characters asked for something in particular. Anything
// less is treated as a visit to the front page.
void process_no_cmd(chan& c) {
    if ((c.head && c.head->post) || request_path(c).size() > 1)
        cmd_nocmd(c);
    else
        cmd_login_cached(c);
}

// The login page is tried first, then a line of text for the desktop client; only a browser gets
// the error page with the details of its request.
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
        // Set before the versions are compared, so that a refusal goes out as text as well.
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

// Whose request this is. A token is in every link, and so in histories and logs: by itself it admits nobody. With it
// must come the cookie that only the browser of the login has. Until it has shown that it keeps cookies, the address
// that the session had last will do instead, but for one from which a proxy calls, which is many people's. The desktop
// client keeps none: for it the proxy must name the same address as at the login.
#include <utility>

#include "account/cmd_login.h"
#include "account/command_route.h"
#include "account/last_contact.h"
#include "account/session_cookie.h"
#include "account/session_vars.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/tcplib.h"
#include "hosts/hosts.h"
#include "users/current_user.h"
#include "users/loggedin.h"
#include "users/user_login.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/own_page.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"

namespace {

// A field of the address that is asked for again: 1, at another name of ours; 2, by a page of that name.
constexpr const char* second_try = "second_try";

bool proxy_names_another(const loggedin_entry& session, const chan& c) {
    const std::string named = c.head ? c.head->forwarded_for : "";
    return !named.empty() && !session.forwarded_for.empty() && named != session.forwarded_for;
}

// It is the session that says whether a cookie is due: anybody can claim to be the desktop client.
bool may_use(const loggedin_entry& session, chan& c) {
    const bool same_address = session.client_ip == lib_ip_to_int(chan_remote_ip(c));
    const bool needs_cookie = session.cookie_shown || !session.forwarded_for.empty() || session_needs_cookie(c);
    const bool address_is_enough = session.cookie_token != 0 ? !needs_cookie && !session_is_anothers_browser(session, c)
                                                             : !proxy_names_another(session, c);
    if (same_address && address_is_enough) return true;
    if (session_cookie_fits(session, c) && (same_address || cmd_may_log_in_from(c))) return true;
    imsg("The token of user %d came from %s without its cookie\n", session.uid, chan_remote_ip(c).c_str());
    return false;
}

// By the name and port that he has opened us with.
std::string site_of(const chan& c) {
    const bool https = c.ssl || (c.head->through_proxy && ini_true(setting::using_https));
    const int port = c.head->host_port > 0 ? c.head->host_port : https ? 443 : 80;
    return hosts_ref(https, c.head->host_name, port);
}

void note_cookie(loggedin_entry& session, const chan& c) {
    session_cookie_give(session, c);
    // A proxy may have replaced the name, but not that of the page that led here.
    const address_parts page = parts_of(c.head->referer);
    const bool is_same = equal_nocase(page.host, c.head->host_name) && page.port == c.head->host_port;
    if (page.host.empty() || is_same) session.cookie_site = site_of(c);
}

void note_contact(loggedin_entry& session, chan& c) {
    const bool cookie_fits = session_cookie_fits(session, c);
    if (cookie_fits) note_cookie(session, c);
    const uint32_t address = lib_ip_to_int(chan_remote_ip(c));
    session.ssl = c.ssl;
    const bool has_moved = std::exchange(session.client_ip, address) != address;
    if (has_moved) session.forwarded_for = c.head ? c.head->forwarded_for : "";
    const bool shows_cookie = !session.cookie_shown && cookie_fits;
    if (shows_cookie) session.cookie_shown = true;
    if (has_moved || shows_cookie) session.last_written = 0;  // the image must know it at once
    loggedin_contacted_now(session);
}

// The request gets no token to pass on.
void serve_one_request(chan& c, const login_result& checked) {
    if (!checked.user) return cmd_ok(false, cmd_echo(checked.message));
    session_enter(c, *checked.user, user_find_online(checked.user->uid), 0);
    const std::string cmd = form_find("cmd");
    if (!process_local_user_commands(c, cmd) && !process_any_user_commands(c, cmd) &&
        !process_no_or_any_user_commands(c, cmd))
        process_no_cmd(c);
}

void cmd_token_user(chan& c) {
    const session_token token = cmd_request_token();
    const bool valid =
        lib_ip_from_match(c.fd, ini_get(setting::admin_from)) && user_check_token(token.hid, token.uid, token.number);
    cur.reply.content = "text/plain";
    if (valid)
        hprintf("1 %s\r\n", user_find_online(token.uid)->user.c_str());
    else
        hprint("0 Invalid Token\r\n");
}

const command_table commands{
    {chain::no_user, 6, "cmd_token_user", match::either, cmd_token_user},
};

}  // namespace

session_token cmd_request_token() {
    std::string_view rest = form_find("tok");
    const auto number = [&] { return str_to_int(strtok_alt2(rest, '_').value_or("")); };
    return {number(), number(), number()};
}

bool session_needs_cookie(const chan& c) {
    return cmd_require_cookies() || (c.head && c.head->through_proxy);
}

std::string session_second_address(const chan& c) {
    const session_token token = cmd_request_token();
    const bool from_elsewhere = c.head && c.head->browser_major > 0 && !c.client &&
                                (c.head->referer.empty() || !request_is_from_own_page(*c.head));
    if (!from_elsewhere || c.head->content_length > 0 || '/' + c.head->path != hosts_get_local()) return "";
    const int tried = form_find_int(second_try);
    if (token.hid != host_id() || tried == 2) return "";

    const auto address_at = [&c](const std::string& site, int next) {
        return str_format("%s%s?%s&%s=%d", site.c_str(), hosts_get_local().c_str(), c.head->query.c_str(), second_try,
                          next);
    };
    const loggedin_entry* session = user_find_online(token.uid);
    const std::string cookie_site = session && session->token == token.number ? session->cookie_site : "";
    const bool is_there = cookie_site == site_of(c);
    // Other servers lead to our domain, and he may have opened us by a number or a short name.
    if (tried == 0 && !cookie_site.empty() && !is_there) return address_at(cookie_site, 1);
    if (session_cookie_shown_as_ours(token.uid, c)) return "";
    std::string site;
    if (!c.ssl && session && session->ssl)
        site = hosts_self_ref(true);
    else if (!c.ssl && !is_there && ini_true(setting::using_https))
        site = kalto_ref();  // through the proxy
    return address_at(site, 2);
}

void session_enter(chan& c, Uinf& user, loggedin_entry* session, int token_num) {
    if (c.user != &user) user_clear_chan(c);
    if (session) loggedin_attach(*session, c);
    cmd_set_chan_user(c, user, token_num);
    cmd_set_cur_chan(c);
    cmd_tpl_standard_set();
}

bool cmd_may_log_in_from(const chan& c) {
    return !ini_def(setting::local_users_from) || lib_ip_from_match(c.fd, ini_get(setting::local_users_from));
}

bool cmd_login_address_ok(chan& c) {
    if (cmd_may_log_in_from(c)) return true;
    cmd_login_refused(c, lang_stringf("You cannot log in from your ip address (%s)", chan_remote_ip(c).c_str()));
    return false;
}

session_check cmd_isloggedin(chan& c) {
    if (form_def("auth_user") && form_def("auth_pass")) {
        if (cmd_login_address_ok(c))
            user_password_check(form_find("auth_user"), form_find("auth_pass"), c, true,
                                [&c](const login_result& checked) { serve_one_request(c, checked); });
        return session_check::answered;
    }
    const session_token token = cmd_request_token();
    cur.bad_hid = token.hid;
    cur.bad_uid = token.uid;
    loggedin_entry* session = user_find_loggedin(token.hid, token.uid, token.number,
                                                 [&c](const loggedin_entry& found) { return may_use(found, c); });
    if (!session) return session_check::none;
    Uinf* user = uinfo_find(token.hid, token.uid);
    if (!user || user_is_banned(*user)) {
        user_logout2(token.hid, token.uid);
        return session_check::none;
    }
    note_contact(*session, c);
    session_enter(c, *user, session, token.number);
    if (!c.update_request) cmd_save_client_type_and_ip(c, true);
    return session_check::logged_in;
}

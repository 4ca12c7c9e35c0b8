// Whose request this is. A token is in every link, and so in histories and logs: by itself it admits nobody. With it
// must come the cookie that only the browser of the login has. Until it has shown that it keeps cookies, the address
// that the session had last will do instead, but for one from which a proxy calls, which is many people's. The desktop
// client keeps none: for it the proxy must name the same address as at the login.
#include <utility>

#include "account/cmd_login.h"
#include "account/command_route.h"
#include "account/last_contact.h"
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

constexpr std::string_view session_cookie = "TOKEN_";  // and the user id
constexpr int max_sessions_tried = 5;                  // by one request
constexpr const char* second_try = "second_try";       // a field of the address that is asked for again

bool proxy_names_another(const loggedin_entry& session, const chan& c) {
    const std::string named = c.head ? c.head->forwarded_for : "";
    return !named.empty() && !session.forwarded_for.empty() && named != session.forwarded_for;
}

// The sessions that the browser's cookies name, from its address. Whether they fit is not asked.
std::vector<loggedin_entry*> sessions_named(chan& c) {
    std::vector<loggedin_entry*> sessions;
    std::string_view rest = c.head ? std::string_view(c.head->cookie) : "";
    while (const text_piece cookie = token_next(rest, " ;,")) {
        if (!cookie->starts_with(session_cookie)) continue;
        loggedin_entry* session = user_find_online(str_to_int(cookie->substr(session_cookie.size())));
        if (session && session->cookie_token != 0 && session->client_ip == lib_ip_to_int(chan_remote_ip(c)))
            sessions.push_back(session);
    }
    return sessions;
}

// Somebody else is logged in there, and a link has led him into this session, to write in it what is not for its user.
bool is_anothers_browser(const loggedin_entry& session, chan& c) {
    return session.cookie_token != 0 && cookie_find(&c, session_cookie_name(session.uid)).empty() &&
           !sessions_named(c).empty();
}

// It is the session that says whether a cookie is due: anybody can claim to be the desktop client.
bool may_use(const loggedin_entry& session, chan& c) {
    const bool same_address = session.client_ip == lib_ip_to_int(chan_remote_ip(c));
    const bool needs_cookie = session.cookie_shown || !session.forwarded_for.empty() || session_needs_cookie(c);
    const bool address_is_enough = session.cookie_token != 0 ? !needs_cookie && !is_anothers_browser(session, c)
                                                             : !proxy_names_another(session, c);
    if (same_address && address_is_enough) return true;
    if (session_cookie_fits(session, c) && (same_address || cmd_may_log_in_from(c))) return true;
    imsg("The token of user %d came from %s without its cookie\n", session.uid, chan_remote_ip(c).c_str());
    return false;
}

void note_contact(loggedin_entry& session, chan& c) {
    const uint32_t address = lib_ip_to_int(chan_remote_ip(c));
    session.ssl = c.ssl;
    const bool has_moved = std::exchange(session.client_ip, address) != address;
    if (has_moved) session.forwarded_for = c.head ? c.head->forwarded_for : "";
    const bool shows_cookie = !session.cookie_shown && session_cookie_fits(session, c);
    if (shows_cookie) session.cookie_shown = true;
    if (!has_moved && !shows_cookie) return loggedin_contacted_now(session);
    loggedin_write(session);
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

std::string session_cookie_name(int uid) {
    return std::string(session_cookie) + std::to_string(uid);
}

std::string session_cookie_value(const loggedin_entry& session) {
    return std::to_string(int64_t{session.cookie_token_high} << 31 | session.cookie_token);
}

bool session_cookie_fits(const loggedin_entry& session, const chan& c) {
    return session.cookie_token != 0 &&
           secret_equal(cookie_find(&c, session_cookie_name(session.uid)), session_cookie_value(session));
}

bool session_needs_cookie(const chan& c) {
    return cmd_require_cookies() || (c.head && c.head->through_proxy);
}

std::string session_second_address(const chan& c) {
    const session_token token = cmd_request_token();
    const bool from_elsewhere = c.head && c.head->browser_major > 0 && !c.client &&
                                (c.head->referer.empty() || !request_is_from_own_page(*c.head));
    if (!from_elsewhere || c.head->content_length > 0 || '/' + c.head->path != hosts_get_local()) return "";
    if (token.hid != host_id() || !cookie_find(&c, session_cookie_name(token.uid)).empty() || form_def(second_try))
        return "";

    const loggedin_entry* session = user_find_online(token.uid);
    std::string site;
    if (!c.ssl && session && session->ssl)
        site = hosts_self_ref(true);
    else if (!c.ssl && ini_true(setting::using_https))
        site = kalto_ref();  // through the proxy
    return site + str_format("%s?%s&%s=1", hosts_get_local().c_str(), c.head->query.c_str(), second_try);
}

// No token comes with it, so here a cookie can be guessed like a password, and counts like one. The browser forgets one
// that is out of date, which would count each time.
loggedin_entry* session_of_browser(chan& c) {
    const std::string origin = pass_fail_origin(c);
    int tried = 0;
    for (loggedin_entry* session : sessions_named(c)) {
        if (tried++ == max_sessions_tried) break;
        if (pass_fail_recent(origin, session->user)) continue;
        if (session_cookie_fits(*session, c)) return session;
        pass_fail_add(origin, session->user);
        cmd_drop_cookie(session_cookie_name(session->uid));
    }
    return nullptr;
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

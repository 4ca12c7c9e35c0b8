/*
 * Guards the administrator's console: it decides whether a request may enter, answers those that
 * may not, and passes the rest to the tables of commands. login_of reaches a verdict without
 * answering, and refuse turns the verdict into a page. The route uses the check silently, and
 * cmd_web_admin_do uses it again with an answer when the request did not enter administrator mode.
 * While the console is unclaimed, requests get a form for choosing its first password, which
 * cmd_admin_set_password takes.
 */
#include "admin/console.h"

#include "account/session_vars.h"
#include "admin/cmd_config.h"
#include "admin/console_origin.h"
#include "admin/console_password.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "users/user_login.h"
#include "users/user_table.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/mime64.h"
#include "web/own_page.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/routes.h"
#include "web/tpl.h"

namespace {

constexpr std::string_view basic_scheme = "Basic";
constexpr size_t basic_min_length = 8, basic_max_length = 200;  // with the scheme

enum class console_login { accepted, first_use, blocked, wrong_address, no_credentials, wrong_credentials };

console_login login_of(chan& c) {
    // The order decides the answer. An unclaimed console has no password to compare, so that comes
    // first. The block comes before the credentials are read, so even the right password is
    // refused while it lasts.
    if (console_is_unclaimed()) return console_login::first_use;
    if (pass_fail_recent(pass_fail_origin(c), console_user)) return console_login::blocked;
    // The rule about addresses applies only once the server has a local user.
    if (users_num_total_local() > 0 && !lib_ip_from_match(c.fd, ini_get(setting::admin_from)))
        return console_login::wrong_address;
    // Without a parsed head the request counts as one without credentials.
    const auto given = cmd_web_admin_decode_basic(c.head ? c.head->authorization : "");
    if (!given) return console_login::no_credentials;
    return console_credentials_fit(given->user, given->password) ? console_login::accepted
                                                                 : console_login::wrong_credentials;
}

void ask_for_credentials() {
    // With no password of its own, the console asks for the login of a tollmere administrator if
    // there is one, and the page is told which of the two is wanted.
    const bool is_tollmeres = !console_has_password() && tollmere_admin_exists();
    is_tollmeres ? cmd_set_tollmere_admin_authenticate() : cmd_set_admin_authenticate();
    tpl_set_on("tollmere_admin_exists", is_tollmeres);
    tpl_show("admin_fail.htm");
}

void refuse(chan& c, console_login login) {
    switch (login) {
    case console_login::accepted: break;
    case console_login::first_use: return tpl_show("admin.htm");
    case console_login::blocked:
        return cmd_ok_lang(false, "Too many recent failed logins. Try again in 10 minutes or restart the server.");
    case console_login::wrong_address: return cmd_refuse_admin_address(c);
    // Only wrong credentials are counted as a failure. A browser usually sends its first request
    // without any, and that must not bring the visitor nearer to a block.
    case console_login::wrong_credentials: pass_fail_add(pass_fail_origin(c), console_user); [[fallthrough]];
    case console_login::no_credentials: return ask_for_credentials();
    }
}

// The decoding of the request has checked the password, and entered administrator-command mode if it is right.
void cmd_web_admin_do(chan& c) {
    if (!cur.is_admin_cmd) return void(cmd_web_admin_check(c, true));
    // A browser adds stored Basic credentials to requests by itself, also to those that a page of
    // another site has started. A right password therefore does not show that the administrator
    // wanted the command, and this is tested before any command runs.
    if (!console_request_is_wanted(*c.head)) {
        log_foreign_page(*c.head, "a console request from " + chan_remote_ip(c));
        return tpl_show("admin_foreign.htm");
    }
    cmd_tpl_standard_set();
    // The tables are tried from left to right, and the first that takes the command ends the
    // search. A command that none of them takes leads to the quick settings page.
    const std::string cmd = form_find("cmd");
    if (process_no_user_commands(c, cmd) || process_any_user_commands(c, cmd) || process_local_user_commands(c, cmd))
        return;
    cmd_quick_config();
}

void show_password_form(const char* problem) {
    tpl_set("message", problem);
    tpl_show("admin.htm");
}

void cmd_admin_set_password(chan&) {
    // This command can be reached without a login, so it works only while the console is
    // unclaimed. After that a password cannot be replaced in this way.
    if (!console_is_unclaimed()) {
        tpl_set_on("tollmere_admin_exists", tollmere_admin_exists());
        return tpl_show("admin_fail.htm");
    }
    const std::string& password = form_find("password");
    if (password != form_find("password2"))
        return show_password_form(lang_get("Password confirmation did not match password"));
    if (password.empty()) return show_password_form(lang_get("Enter a password"));
    // A password of exactly console_max_password bytes is still accepted.
    if (password.size() > console_max_password) return show_password_form(lang_get("That password is too long"));
    if (!cmd_admin_save_password(password))
        return cmd_okf(false, "Failed to save password to file %s\n", cmd_echo(admin_password_file()).c_str());
    tpl_show("admin2.htm");
}

const command_table commands{
    {chain::no_user, 19, "admin_set_password", match::either, cmd_admin_set_password},
};

// No slash: administration.htm belongs to the console too.
const route_table routes{{"admin", cmd_web_admin, [](chan& c) { return cmd_web_admin_check(c, false); }}};

}  // namespace

void cmd_web_admin(chan& c) {
    kalto_set_cmd("web_admin");
    set_global_vars(c);
    cmd_web_admin_do(c);
}

bool cmd_web_admin_check(chan& c, bool show) {
    const console_login login = login_of(c);
    tmsg("admin auth_ok=%d\n", login == console_login::accepted);
    // Failures are counted in refuse, so a silent check adds none, and checking the same request
    // twice does not count it twice.
    if (show) refuse(c, login);
    return login == console_login::accepted;
}

std::optional<basic_credentials> cmd_web_admin_decode_basic(std::string_view header) {
    // In "Basic YWI6Y2Q=" the encoded part starts at position 6, after the scheme and one blank.
    // It decodes to "ab:cd", which gives the user "ab" and the password "cd".
    const size_t start = header.find(basic_scheme);
    const std::string_view text = start == header.npos ? "" : header.substr(start);
    // The lower limit also protects the substr below, which would throw if the text ended before
    // position 6. A header without the scheme gives an empty text and is turned away here too.
    if (text.size() < basic_min_length || text.size() > basic_max_length) return {};
    const std::optional<std::string> decoded = decode_base64(text.substr(basic_scheme.size() + 1));
    if (!decoded || decoded->empty()) return {};
    const text_halves parts = str_cut(*decoded, ':');
    return basic_credentials{std::string(parts.before), std::string(parts.after)};
}

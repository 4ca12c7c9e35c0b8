// Logging in and out.
#include "account/cmd_login.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "account/last_contact.h"
#include "account/session_cookie.h"
#include "account/todo.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/refusal.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "mail_news/check_email.h"
#include "messages/umsg_summary.h"
#include "users/cmd_prefs.h"
#include "users/current_user.h"
#include "users/loggedin.h"
#include "users/popauth.h"
#include "users/remembered_login.h"
#include "users/user_login.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr const char* name_cookie = "qz_user";  // with site_cookie_name; in earlier versions without, like the key's
constexpr int most_keys_tried = 10;             // of those under other names
constexpr int clock_tolerance_s = 60;

constinit std::array<void (*)(chan&), 3> login_parts{};  // by login_place

// ---- Remembered logins

struct remembered {
    std::string name, key;
    bool is_named_ours;
};

std::string name_in(const chan& c, const std::string& cookie) {
    std::string name = cookie_find(&c, cookie);
    unescape_url(name);
    return name;
}

// Those under another name may be another site's on this machine, or from before a logout.
remembered remembered_here(const chan& c) {
    if (const std::string key = cookie_find(&c, site_cookie_name(remembered_cookie)); !key.empty())
        return {cmd_remembered_name(c), key, true};
    std::string_view rest = c.head ? std::string_view(c.head->cookie) : "";
    int tried = 0;
    while (const text_piece token = token_next(rest, " ;,")) {
        if (!token->starts_with(remembered_cookie)) continue;
        if (tried++ == most_keys_tried) break;
        const text_halves cookie = str_cut(*token, '=');
        const std::string name = name_in(c, name_cookie + std::string(cookie.before.substr(remembered_cookie.size())));
        const Uinf* user = user_find_login(name);
        if (user && remembered_login_password(user->uid, cookie.after)) return {name, std::string(cookie.after), false};
    }
    return {};
}

void give_name(std::string_view name) {
    cmd_set_cookie(site_cookie_name(name_cookie), ref_encode(name));
}

void give_remembered(std::string_view name, std::string_view key) {
    give_name(name);
    cmd_set_secret_cookie(site_cookie_name(remembered_cookie), key, cookie_life::year);
}

void forget_this_browser(const chan& c) {
    const remembered login = remembered_here(c);
    if (login.key.empty()) return;
    if (const Uinf* user = user_find_login(login.name)) remembered_login_forget(user->uid, login.key);
    cmd_drop_cookie(site_cookie_name(remembered_cookie));
}

// A key that the browser refuses would only take the place of another browser's.
void remember_this_browser(const chan& c, std::string_view name, const login_result& login) {
    if (!site_cookie_is_kept(c)) return give_name(name);
    if (const std::string key = remembered_login_add(login.user->uid, login.password); !key.empty())
        give_remembered(name, key);
}

// Perhaps with the page that is to come after it.
bool is_front_page(const chan& c) {
    const bool asks_nothing = query_num() == (cmd_login_next_page().empty() ? 0 : 1);
    return c.head && asks_nothing && (c.head->path.size() <= 1 || "/" + c.head->path == kalto_iprogram());
}

// ---- The session begins

refusal why_not_now(const Uinf& user, const chan& c, const login_origin& origin) {
    if (form_def("reject_if_online") && user_find_online(user.uid))
        return lang_get("You are already logged in somewhere else");
    if (!c.client && !ini_true(setting::use_web_browser_interface) && !uinfo_isroot(user) && !uinfo_is_guest(user))
        return lang_stringf("Please use the %s program to log in", kalto_win_program_name().c_str());
    if (uinfo_isroot(user) || user_find_online(user.uid) || loggedin_make_room(origin)) return {};
    return lang_stringf("Only %d users are allowed online at a time and that many are already online",
                        ini_get_int(setting::max_online_users));
}

// The language and template set that he chose on the login page, and the time by his own clock.
void keep_choices(const Uinf& user) {
    Uinf changed = user;
    bool differs = false;
    if (form_def("lang")) differs |= uinfo_sets(changed, user_text::language, lang_current());
    if (form_def("template")) differs |= uinfo_seti(changed, user_int::template_set, lang_cur_tpl_num());
    if (const int ahead = form_get_time_diff();
        form_def("u_day") && std::abs(int64_t{ahead} - uinfo_geti(user, user_int::time_diff)) >= clock_tolerance_s)
        differs |= uinfo_seti(changed, user_int::time_diff, ahead);
    if (differs && !uinfo_save(changed, true)) imsg("The choices of user %d at his login are not kept\n", user.uid);
}

// The desktop client shows the number that the message feed gave out last.
bool is_repeat_login(int uid) {
    const int shown = form_find_int("login_id");
    return shown != 0 && shown == umsg_get_summary(uid).last_login_id;
}

// False when it has answered a refusal.
bool cmd_login_finish(chan& c, const login_result& login) {
    const login_origin origin{lib_ip_to_int(chan_remote_ip(c)), c.ssl, c.client ? c.client_version : 0,
                              c.head ? c.head->forwarded_for : ""};
    const refusal why = login.user ? why_not_now(*login.user, c, origin) : login.message;
    if (why) {
        cmd_login_refused(c, *why);
        return false;
    }
    Uinf& user = *login.user;
    keep_choices(user);
    loggedin_entry& session = user_login_complete(user, login.password, form_find_int("set_state"), origin);
    session.repeat_login = is_repeat_login(user.uid);
    user_set_show_features(user.hid, user.uid);
    check_email_apply_default(user.uid, uinfo_user(user), login.password, uinfo_email(user));

    session_enter(c, user, &session, session.token);
    cmd_save_client_type_and_ip(c, false);
    if (c.client) {
        login_show(login_place::client_data, c);
    } else {
        session_cookies_drop_oldest(user.uid, c);
        session_cookie_give(session, c);
        todo_remind(session);
        login_show(login_place::main_frame, c);
    }
    return true;
}

// For a second window of the browser that is logged in: a new login would end the first.
bool join_own_session(chan& c, Uinf& user) {
    loggedin_entry* session = user_find_online(user.uid);
    if (!session || !session_cookie_fits(*session, c)) return false;
    session_enter(c, user, session, session->token);
    login_show(login_place::main_frame, c);
    return true;
}

// ---- Commands

void r_login(chan& c) {
    if (!form_def("pass") && cmd_login_moves_on(c)) return;  // a link for guests, and no script that can log in there
    const std::string name(str_trim(form_find("user")));
    tpl_set("user", name);
    if (!cmd_login_address_ok(c)) return;
    user_login(name, form_find("pass"), c, [&c, name](const login_result& login) {
        tpl_set("user", name);
        if (!cmd_login_finish(c, login) || c.client) return;
        forget_this_browser(c);
        if (form_def("remember") && !login.password.empty())
            remember_this_browser(c, name, login);
        else if (!cmd_remembered_name(c).empty())
            give_name("");  // dropped, it would let an earlier version's count again
    });
}

// Any site can send a visitor here, and his browser brings the cookie by itself. So of the link's fields, which could
// set his preferences or name a command to run, only those about the frame are left.
void keep_harmless_fields(chan& c) {
    std::vector<std::pair<const char*, std::string>> kept{{"after_login_page", cmd_login_next_page()}};
    for (const char* field : {"after_logout_page", "hide_menu_and_friends", "new_window", "window_title"})
        kept.emplace_back(field, form_find(field));
    form_and_query_clear();
    tpl_clear_override();
    for (const auto& [field, value] : kept) form_add(field, value);
    cmd_read_client(c);
}

void cmd_cookie_login(chan& c) {
    const std::string& name = ini_get(setting::auth_check_cookie);
    const std::string cookie = name.empty() ? "" : cookie_find(&c, name);
    if (!auth_is_external() || cookie.empty()) return cmd_login(c);
    if (cmd_login_moves_on(c) || !cmd_login_address_ok(c)) return;
    user_cookie_login(cookie, c, [&c](const login_result& login) {
        keep_harmless_fields(c);
        cmd_login_finish(c, login);
    });
}

// Not "javascript:" and its kind.
bool is_web_address(std::string_view page) {
    return page.starts_with('/') || lib_stri_begins_with(page, "http://") || lib_stri_begins_with(page, "https://");
}

const command_table commands{
    {chain::no_user, 1, "r_login", match::button, r_login},
    {chain::no_user, 7, "cmd_cookie_login", match::either, cmd_cookie_login},
    {chain::local_user, 101, "cmd_logout", match::either, cmd_logout},
};

}  // namespace

login_part::login_part(login_place place, void (*show)(chan& c)) {
    login_parts[size_t(place)] = show;
}

void login_show(login_place place, chan& c) {
    login_parts[size_t(place)](c);
}

void cmd_login_do(chan& c, std::string_view name, std::string_view password) {
    if (cmd_login_address_ok(c))
        user_login(name, password, c, [&c](const login_result& login) { cmd_login_finish(c, login); });
}

// The name stays after a logout, when no key tells any more whose it is. So an earlier version's counts until this site
// has given one; and it is not dropped, since it may be another site's.
std::string cmd_remembered_name(const chan& c) {
    std::string cookie = site_cookie_name(name_cookie);
    while (c.head && cookie != name_cookie && !str_contains(c.head->cookie, cookie + "="))
        cookie.resize(cookie.rfind('_'));
    return name_in(c, cookie);
}

bool cmd_is_remembered(const chan& c) {
    return form_def("remember") || !remembered_here(c).key.empty();
}

bool cmd_check_cookie_login(chan& c) {
    // Who logs out of a session that is over means it all the same.
    if (iseither(form_find("cmd"), "cmd_logout")) forget_this_browser(c);
    const remembered kept = remembered_here(c);
    if (kept.name.empty() || kept.key.empty() || !is_front_page(c)) return false;
    if (cmd_login_moves_on(c)) return true;
    Uinf* user = user_find_login(kept.name);
    const std::optional<std::string> password = user ? remembered_login_password(user->uid, kept.key) : std::nullopt;
    if (!password) {
        cmd_drop_cookie(site_cookie_name(remembered_cookie));
        cmd_login(c);
    } else if (cmd_login_address_ok(c)) {
        const auto rename_cookies = [kept] {
            if (!kept.is_named_ours) give_remembered(kept.name, kept.key);
        };
        if (join_own_session(c, *user))
            rename_cookies();
        else
            user_login(kept.name, *password, c, [&c, rename_cookies](const login_result& login) {
                if (cmd_login_finish(c, login)) rename_cookies();
            });
    }
    return true;
}

void cmd_logout(chan& c) {
    const int uid = cmd_cur_local_uid();
    if (uid == 0) return cmd_login(c);
    const std::string page = c.loggedin ? c.loggedin->after_logout_page : "";
    const bool is_guest = cmd_cur_inf() && uinfo_is_guest(cmd_cur_inf());
    gmsg({log_id::users, log_id::actions}, "User %s (%s) logged out\n", cur.user.display.c_str(),
         cmd_cur_full_user_name().c_str());
    user_logout2(host_id(), uid);
    if (c.client) return cmd_ok_lang(true, "You have logged out");
    session_cookie_drop(uid, c);
    forget_this_browser(c);
    if (is_web_address(page))
        cur.reply.location = page;
    else {
        tpl_set_on("was_guest", is_guest);
        tpl_show("logged_out.htm");
    }
}

void cmd_call_logout() {
    tpl_show("call_logout.htm");
}

int form_get_time_diff() {
    if (!form_def("u_day")) return 0;
    const auto field = [](const char* name, int most) { return std::clamp(form_find_int(name), 0, most); };
    return lib_time_diff(field("u_day", 31), field("u_hour", 23), field("u_min", 59), field("u_sec", 59));
}

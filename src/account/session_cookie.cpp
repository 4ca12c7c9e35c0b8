#include "account/session_cookie.h"

#include <algorithm>
#include <ctime>
#include <functional>
#include <utility>
#include <vector>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/vars.h"
#include "users/loggedin.h"
#include "users/user_login.h"
#include "web/form.h"
#include "web/request.h"

namespace {

constexpr std::string_view session_cookie = "TOKEN_";  // and the user id
constexpr std::string_view encrypted_mark = "_s";      // ends the names of those that no plain connection brings
constexpr size_t most_cookies_read = 200;              // browsers keep fewer for a host
constexpr size_t most_other_users = 20;                // who are logged in with one browser

struct shown_cookie {
    int uid;
    std::string_view name, value;
    bool is_named_ours, is_marked;
};

std::string session_cookie_name(int uid) {
    return site_cookie_name(std::string(session_cookie) + std::to_string(uid));
}

std::vector<shown_cookie> cookies_shown(const chan& c) {
    std::vector<shown_cookie> shown;
    std::string_view rest = c.head ? std::string_view(c.head->cookie) : "";
    while (const text_piece token = token_next(rest, " ;,")) {
        if (!token->starts_with(session_cookie)) continue;
        if (shown.size() == most_cookies_read) break;
        const text_halves cookie = str_cut(*token, '=');
        const int uid = str_to_int(cookie.before.substr(session_cookie.size()));
        std::string_view unmarked = cookie.before;
        const bool is_marked = unmarked.ends_with(encrypted_mark);
        if (is_marked) unmarked.remove_suffix(encrypted_mark.size());
        shown.push_back({uid, cookie.before, cookie.after, unmarked == session_cookie_name(uid), is_marked});
    }
    return shown;
}

std::string session_cookie_value(const loggedin_entry& session) {
    return std::to_string(int64_t{session.cookie_token_high} << 31 | session.cookie_token);
}

// A proxy that encrypts may let people in without, too, and does not tell which it was. What their browsers say does:
// without, they bring none of this. Programs may say nothing, and get a cookie that is good for both.
bool came_encrypted(const chan& c) {
    if (c.ssl || !c.head || !ini_true(setting::using_https)) return c.ssl;
    const head& request = *c.head;
    return !request.fetch_site.empty() || lib_stri_begins_with(request.origin, "https:") ||
           lib_stri_begins_with(request.referer, "https:") ||
           !cookie_find(&c, site_cookie_name(remembered_cookie)).empty() ||
           std::ranges::any_of(cookies_shown(c), [](const auto& each) { return each.is_named_ours && each.is_marked; });
}

bool is_from_its_address(const loggedin_entry& session, chan& c) {
    return session.client_ip == lib_ip_to_int(chan_remote_ip(c));
}

// Sessions from before an upgrade have a cookie of 31 bits, which can be guessed.
bool is_short(const loggedin_entry& session) {
    return session.cookie_token_high == 0;
}

struct named_session {
    loggedin_entry* session;
    std::string_view cookie_name;
    bool fits;
};

// Those that our cookies in the browser name.
std::vector<named_session> sessions_named(const chan& c) {
    std::vector<named_session> sessions;
    for (const shown_cookie& cookie : cookies_shown(c)) {
        loggedin_entry* session = user_find_online(cookie.uid);
        if (!session || session->cookie_token == 0) continue;
        const bool fits = secret_equal(cookie.value, session_cookie_value(*session));
        if (cookie.is_named_ours || (fits && !is_short(*session))) sessions.push_back({session, cookie.name, fits});
    }
    return sessions;
}

}  // namespace

// Two sites may listen on the same port, each in a container of its own, or be told as the same one, by a proxy. And a
// copy of a site, to try something out, has its number.
std::string site_cookie_name(std::string_view name) {
    const auto either = [](int port, int ssl_port) { return std::to_string(port > 0 ? port : ssl_port); };
    const std::string own = either(ini_get_int(setting::port), ini_get_int(setting::ssl_port));
    const std::string told = either(kalto_port(), kalto_ssl_port());
    return std::string(name) + "_" + own + (told == own ? "" : "_" + told) + "_" + std::to_string(vars.site_number);
}

bool site_cookie_is_kept(const chan& c) {
    return !ini_true(setting::using_https) || came_encrypted(c);
}

bool session_cookie_fits(const loggedin_entry& session, const chan& c) {
    if (session.cookie_token == 0) return false;
    const std::string value = session_cookie_value(session);
    const std::string earlier_name = std::string(session_cookie) + std::to_string(session.uid);
    return std::ranges::any_of(cookies_shown(c), [&](const shown_cookie& cookie) {
        const bool may_be_ours = cookie.is_named_ours || cookie.name == earlier_name || !is_short(session);
        return may_be_ours && cookie.uid == session.uid && secret_equal(cookie.value, value);
    });
}

void session_cookie_give(const loggedin_entry& session, const chan& c) {
    const std::string value = session_cookie_value(session);
    const bool is_shown = std::ranges::any_of(cookies_shown(c), [&](const shown_cookie& cookie) {
        return cookie.is_named_ours && cookie.uid == session.uid && cookie.value == value;
    });
    if (is_shown) return;
    const bool is_encrypted = came_encrypted(c);
    cmd_set_secret_cookie(session_cookie_name(session.uid).append(is_encrypted ? encrypted_mark : ""), value,
                          cookie_life::visit, is_encrypted);
}

void session_cookie_drop(int uid, const chan& c) {
    for (const shown_cookie& cookie : cookies_shown(c))
        if (cookie.is_named_ours && cookie.uid == uid) cmd_drop_cookie(cookie.name);
}

bool session_cookie_shown(int uid, const chan& c) {
    return std::ranges::count(cookies_shown(c), uid, &shown_cookie::uid) > 0;
}

bool session_cookie_shown_as_ours(int uid, const chan& c) {
    return std::ranges::any_of(cookies_shown(c),
                               [&](const auto& each) { return each.uid == uid && each.is_named_ours; });
}

bool session_is_anothers_browser(const loggedin_entry& session, chan& c) {
    return session.cookie_token != 0 && !session_cookie_shown_as_ours(session.uid, c) &&
           std::ranges::any_of(sessions_named(c), [&](const named_session& each) {
               return each.session != &session && is_from_its_address(*each.session, c);
           });
}

// No token comes with it. So a short cookie can be guessed here like a password, and counts like one. The browser
// forgets one that is out of date.
loggedin_entry* session_of_browser(chan& c) {
    const std::string origin = pass_fail_origin(c);
    loggedin_entry* found = nullptr;
    for (const auto& [session, cookie_name, fits] : sessions_named(c)) {
        if (is_short(*session) && pass_fail_recent(origin, session->user)) continue;
        if (!fits) {
            if (is_short(*session)) pass_fail_add(origin, session->user);
            cmd_drop_cookie(cookie_name);
        } else if (!found && is_from_its_address(*session, c)) {
            found = session;
        }
    }
    return found;
}

void session_cookies_drop_oldest(int uid, const chan& c) {
    std::vector<std::pair<time_t, std::string_view>> others;  // when each was last heard of
    for (const shown_cookie& cookie : cookies_shown(c)) {
        const loggedin_entry* session = user_find_online(cookie.uid);
        if (cookie.is_named_ours && cookie.uid != uid)
            others.emplace_back(session ? session->last_contact : 0, cookie.name);
    }
    std::ranges::sort(others, std::greater());
    for (size_t i = most_other_users; i < others.size(); i++) cmd_drop_cookie(others[i].second);
}

// request.h: the request being served: its connection, its user and what the head of its reply will say.
//
// One request runs from start to reply before the next begins, so all of that is one record, `cur`, with one reset,
// cmd_request_reset, which runs before and after every request. Between requests the record is empty: a timer that
// acts for a user names him with cmd_set_cur_user, and finds no connection and no rights.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/reserved_ids.h"

struct chan;
struct Uinf;

struct request_user {
    Uinf* inf = nullptr;  // stays the user table's; null without a session
    int hid = 0, uid = 0;
    std::string display;
    bool local = false;       // his account is on this server
    std::string token;        // as links carry it: hid_uid_number, and for a browser _time
    std::string short_token;  // hid_uid_number; empty when the number is 0
    bool isroot = false;      // an administrator, at an address of the setting admin_from
    bool isroot2 = false;     // an administrator, wherever he is
};

enum class cookie_life { year, visit, over };  // a visit lasts until the browser is closed

struct reply_cookie {
    std::string name, value;
    cookie_life life = cookie_life::year;
    bool secret = false;
    bool encrypted = true;  // a secret one, where the site uses HTTPS
};

// What hsend makes the head of the reply from. Texts may come from outside: they are made safe when they are sent.
struct reply_head {
    std::string content = "text/html";
    std::string location;                // not empty: a redirect
    std::string filename;                // proposed to the desktop client
    std::vector<reply_cookie> cookies;   // oldest first
    bool can_cache = false;              // no lines against caching
    bool can_cache_expires = false;      // cached as the setting image_cache_control says
    bool no_cache = false;               // the lines against caching also for a POST
    bool admin_authenticate = false;     // 401, for this server's console
    bool tollmere_authenticate = false;  // 401, for the administrator of the companion mail server
    bool not_found = false;              // 404
    bool failed_file_download = false;   // X-Not-Found, for the desktop client
    bool sent = false;                   // the request has had its reply
};

struct request_state {
    ::chan* chan = nullptr;         // null between requests, and for a command from the command file
    bool is_admin_cmd = false;      // the console or the command file: all rights, and answers in one line
    bool only_shows = false;        // the command, by its row's mark (chains.h), which any page may lead to
    bool is_zelvik_client = false;  // the desktop client
    int zelvik_client_version = 0;
    int bad_hid = 0, bad_uid = 0;  // whom the token names, as the session check notes it
    int64_t name_search_ms = 0;    // spent on finding whom the names mean that it holds
    request_user user;
    reply_head reply;
};

extern request_state cur;

// Forgets all of a request: `cur`, the reply's text, fields and uploads, template variables and modes, the language.
void cmd_request_reset();
void cmd_free();                      // forgets only the user, with his rights, language and time offset
void cmd_forget_chan(const chan& c);  // the record is about to be freed

// ---- Who asks

inline chan* cmd_cur_chan() {
    return cur.chan;
}
inline Uinf* cmd_cur_inf() {
    return cur.user.inf;
}
inline int cmd_cur_hid() {
    return cur.user.hid;
}
inline int cmd_cur_uid() {
    return cur.user.uid;
}
int cmd_cur_local_uid();  // 0 unless a user of this server is logged in
bool cmd_require_cookies();

// For acting on somebody's behalf outside a session. They give no record and no rights.
void cmd_set_cur_uid(int uid);
void cmd_set_cur_user(int hid, int uid, std::string_view display);

// ---- Sessions. Whoever makes a connection current outside cmd_web ends with cmd_request_done (cmd.h).

// Makes the connection current and reads from the request's fields whether the desktop client sent it, which version
// that is and which it needs of us. Selects the client's or the browser's templates.
void cmd_read_client(chan& c);
void cmd_set_client_mode(bool is_client);  // is_zelvik_client, and the templates that go with it

void cmd_make_toks(int hid, int uid, int token_num);

// ---- Language, template set and cookies

void cmd_lang_check();      // from the field "lang", else the cookie, else the default; then cmd_template_check
void cmd_template_check();  // the same from the field "template"; for browsers only
// The user's own choice. A browser remembers it.
void cmd_lang_choose(const std::string& language);
void cmd_template_choose(const std::string& set);

void cmd_set_cookie(std::string_view name, std::string_view value);  // for a year; replaces one queued under that name
// One that no script reads, no other site's form brings along and, when it is given over SSL, no plain connection. The
// same goes for a site behind a proxy that encrypts, unless it is told that this visitor came without.
void cmd_set_secret_cookie(std::string_view name, std::string_view value, cookie_life life, bool encrypted = true);
void cmd_drop_cookie(std::string_view name);  // the browser is to forget it
void cmd_clear_cookies();

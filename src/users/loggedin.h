// loggedin.h: the sessions of this server's users: one entry for each who is logged in, its beginning and its end.
//
// Owns the entries. A pointer to one is good until its user is logged out, so none is kept beyond a request or a
// timer's call. A session that ends for silence, or with the server, leaves its image u_login.dat, from which its
// token brings it back. Whether somebody may log in is user_login.h; what a session is told, loggedin_news.h.
//
// The entry of a request is chan::loggedin. Handlers of the local chain find it null when the console asks, or a
// caller who gave auth_user and auth_pass in place of a token and is not logged in.
#pragma once

#include <cstdint>
#include <ctime>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "users/folders.h"
#include "users/friends.h"

struct chan;
struct sub_rec;
struct Uinf;

// What listen_port says when it is no port.
constexpr int listen_none = 0;
constexpr int listen_failed = -1;  // the last push did not get through
constexpr int listen_expired = -2;
constexpr int listen_restarted = -3;

// The presence asked for at login, as the form's field "set_state" gives it. Any other number is online too.
constexpr int login_state_online = 0;
constexpr int login_state_idle = 2;
constexpr int login_state_offline = 3;

struct client_update {
    std::string key, data;
};

// What a browser's last command has done, for the page that it sent him to.
struct page_note {
    std::string text;
    bool is_bad = false;
};

struct loggedin_entry {
    loggedin_entry();
    ~loggedin_entry();

    int hid = 0, uid = 0;
    std::string user, display;  // follow the user's record

    // Who may use it
    int token = 0;
    int cookie_token = 0;       // what the browser's cookie must say; 0 for the desktop client, which keeps none
    int cookie_token_high = 0;  // its upper half; 0 in sessions that an earlier version began
    bool cookie_shown = false;  // the browser has brought it once, and so always will
    std::string cookie_site;    // "http://name:port", where it did so last; not in the image
    uint32_t client_ip = 0;     // of the last request
    std::string forwarded_for;  // of the request's head, when it first came from there
    bool ssl = false;           // the last request came over SSL
    time_t last_contact = 0, last_written = 0;
    time_t last_command = 0;  // his last request that was no poll
    int login_state = login_state_online;

    // The user's lists, read at login. Whoever changes their files changes these too.
    // The summary of his messages is not among them: see umsg_get_summary.
    friend_list friends, ignore;
    std::vector<sub_rec> subs;
    user_folder_names folder_names;

    // What waits for him
    std::vector<std::string> requests;  // for talks and chat rooms, oldest first
    std::deque<client_update> updates;  // for a desktop client that does not listen, oldest first
    std::string popup;                  // for a browser: lines of plain text about his friends
    page_note note;
    struct {
        std::string query;
        std::vector<int> mids;
        bool has_older = false;
    } found_page;  // of his last search among his messages, which stands beside those that he opens
    bool qmenu_reload = false, friends_reload = false;
    uint64_t groups_checked_at = 0, groups_digest = 0;  // by which his poll notices new articles
    uint64_t talks_digest = 0;                          // of his talks, as his menu shows them or is told to

    // The desktop client
    int client_version = 0;         // 0: a browser
    bool repeat_login = false;      // the same client had the last login, so the messages that it keeps are good
    chan* listen_chan = nullptr;    // the connection that it holds open for pushes
    int listen_port = listen_none;  // or where we call it
    std::string listen_address;
    int listen_token = 0;  // begins every such call
    bool listen_ssl = false;

    // How the browser's frame was opened. The image keeps 199, 49, 49 and 149 bytes of the texts.
    bool hide_menu = false, new_window = false;
    std::string after_logout_page, override_dot_top, override_main_name, override_check_main_window;

    std::vector<int> chan_ids;  // the connections that loggedin_attach gave it; some may have gone to others since
};

// ---- Finding. Null when he is not logged in here.

loggedin_entry* loggedin_user_find(int hid, int uid);
loggedin_entry* user_find_online(int uid);
std::vector<int> loggedin_uids();  // of all sessions: for a walk, which finds each anew
int users_num_online();
Uinf* uinfo_inf(const loggedin_entry& entry);     // also when he has been deleted
void user_showinfo(const loggedin_entry& entry);  // his fields, as variables of the request

// ---- Beginning

int user_make_tok();                            // positive, and not to be guessed
int user_set_state_translate(int login_state);  // the presence that it asks for

struct login_origin {
    uint32_t client_ip = 0;
    bool ssl = false;
    int client_version = 0;          // 0: a browser, which gets a cookie_token
    std::string forwarded_for = {};  // of the request's head
};

// Logs in a user who has been accepted. One who was logged in keeps his entry, but the old token and connections are
// gone. A password that is not empty is kept with him, for the next check that would have to ask elsewhere.
loggedin_entry& user_login_complete(const Uinf& user, std::string_view password, int login_state,
                                    const login_origin& origin = {});

// Whether one more may log in from there, if need be in the place of another (setting max_online_users).
bool loggedin_make_room(const login_origin& origin);
// Who loses his place to somebody from that address, when these hold all places; null when the newcomer has to wait.
// Whoever has been silent for minutes goes first. Else the address with most gives one up, unless it would then have
// fewer than the newcomer's. Somebody at work there goes last, and only while that address has more than half of all.
loggedin_entry* loggedin_who_gives_way(const std::vector<loggedin_entry*>& holders, const std::string& newcomer,
                                       bool (*is_at_work)(const loggedin_entry&));
void loggedin_put_out(loggedin_entry& entry);  // to come back he has to log in

std::string loggedin_address(const loggedin_entry& entry);  // visitor_address (core/visitor.h) of his last request

bool user_check_token(int hid, int uid, int token);  // of a session in memory
// The session of that token, brought back from its image if need be. One for which `admits` is false is neither
// given nor brought back.
loggedin_entry* user_find_loggedin(int hid, int uid, int token,
                                   const std::function<bool(const loggedin_entry&)>& admits);

// ---- While it lasts

void loggedin_attach(loggedin_entry& entry, chan& c);  // it becomes c.loggedin
void loggedin_contacted_now(loggedin_entry& entry);
bool loggedin_contacted_now2(int hid, int uid);  // false when he is not logged in

// The image: written after a change that is to outlast a restart, and read by user_find_loggedin.
bool loggedin_write(loggedin_entry& entry);
// Without names and lists. Null when there is none with that token, or it is older than the setting relogin_expire.
std::unique_ptr<loggedin_entry> loggedin_read(int uid, int token);

// Closes the connection on which he was listening, unless that is `c` or `keep`. `c` may be null.
void user_assign_update_chan(loggedin_entry& entry, chan* c, const chan* keep = nullptr);
void friend_updates(int uid, bool on);  // begins or ends his interest in the presence of all his friends
void user_update_last_online_real(int uid);

// For uinfo_save, before and after it saves a record of ours. A ban or a new password locks out: it ends his session,
// unless the request is that session's own, and all ways back in that need no password.
bool loggedin_change_locks_out(const Uinf& stored, const Uinf& changed);
void loggedin_user_changed(const Uinf& user, bool locked_out);

// ---- Ending

void user_logout(loggedin_entry* entry);  // the entry is freed, but its image stays
void user_logout2(int hid, int uid);      // for good, logged in or not: also the image and remembered logins go
void loggedin_expire();                   // those who have been silent for the setting online_expire
void user_exit();                         // at shutdown

// ---- Connections

void user_clear_chan(chan& c);  // it loses its user, who leaves the rooms and talks that it was listening to
void user_clear_chans(int hid, int uid, bool close);  // all of that session; the current request's is never closed
// All that point to this record, also requests that wait without a session. It looks at every connection.
void user_clear_chan_inf(const Uinf& user);

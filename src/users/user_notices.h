// user_notices.h: what the folders above hear of users. The code here calls each notice at its place; the ordered lists
// of who is told stand in shell/user_notices.cpp, which fills the record before main().
#pragma once

#include <string>
#include <string_view>

#include "web/turns.h"

struct chan;
struct online_entry;
struct Uinf;

struct user_notice_lists {
    // ---- His session. His presence is known and his friends are on it before he comes.
    void (*came)(int uid);
    void (*came_back)(int uid);  // with a session that was taken up again from its image
    void (*left)(int uid);
    // A connection on which he listened to a talk is lost, or no longer his.
    void (*talk_connection_lost)(int talk_id, int hid, int uid, const chan& c);
    bool (*is_in_talk)(int hid, int uid);  // asked before he loses his place to another

    // ---- His presence
    void (*state_changed)(int uid, int old_state, int new_state);  // of a user of ours
    // His logged-in friends have been told; the others who are to hear of it are not. Not during the shutdown.
    void (*state_told)(int hid, int uid, int state, int seconds_ago, std::string_view message);
    // Whether somebody here watches that user of another server; only on a slave.
    void (*watched)(int hid, int uid, bool on);

    // ---- His account
    void (*created)(int uid);
    void (*changed)(const Uinf& user);  // here, and it is saved
    void (*renamed)(const Uinf& user);  // or new; on the master also one of another server
    void (*friends_changed)(int uid);
    void (*prefs_changed)(int uid);
    void (*locked_out)(int hid, int uid);  // his password has changed, or he is banned
    void (*deleting)(int hid, int uid);    // his record still stands
    // His directory stands until this work is done. If the server is killed before, the next one calls it anew.
    turn_work (*deleted)(int uid);
    void (*guest_replaced)(int uid);  // the account stays, and goes to another guest

    // ---- Chat rooms
    void (*room_presence)(int gid, int hid, int uid, const std::string& display, const std::string& full_name,
                          bool present, int idle_seconds);
    int (*left_room)(int gid, const online_entry& member);  // the message id of his transcript; 0 for none
};

extern user_notice_lists user_notices;

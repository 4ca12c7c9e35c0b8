// loggedin_news.h: what is told to those who are logged in: news of their friends, updates for the desktop client,
// and requests for a talk. A client that listens hears at once; everything else waits on the entry for the next poll.
// Nothing happens, and the result is false, for a user who is not logged in.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "users/user_check.h"

struct loggedin_entry;

// ---- The browser's frame

void user_tell_qmenu_reload(int uid);
void user_tell_friends_reload(int uid);
void user_clear_popup_messages(loggedin_entry& entry);

// ---- Friends

// In place of the seconds since a contact on another network was online: whether the user should notice the change.
constexpr int online_ago_loud = -1, online_ago_quiet = -2;

void loggedin_tellthose_who_have_friend(int hid, int uid, int state, int online_ago, std::string_view message);
void loggedin_learn_presence(int hid, int uid, int state);  // before that call: it is no coming or going
// A friend who has no account is found by his address.
void loggedin_tell_one_who_has_friend(int uid, int friend_hid, int friend_uid, std::string_view address, int state,
                                      int online_ago, std::string_view message);
void loggedin_tell_friend_deleted(int hid, int uid);  // with the setting remove_deleted_friends, he leaves their lists

// ---- Updates for the desktop client. False also when more than 50 are waiting, for an older client and for a browser.

bool user_xmsg_add(int hid, int uid, std::string_view key, std::string_view data);
// With `replace` it takes the place of one that waits under the same key.
bool user_xmsg_add2(int hid, int uid, int min_version, std::string_view key, std::string_view data, bool replace);

// ---- Requests for a talk, and invitations to a chat room

constexpr size_t max_user_requests = 5;  // that wait for a user

struct user_request {
    bool is_chat = false;
    int id = 0;            // of the talk or the invitation
    int hid = 0, uid = 0;  // who asks; for an invitation, the room
    std::string display;   // his name; the room's title
    std::string inviter, invitee;
};

// The text is "talk hid:id:uid:display" or "chat id:hid:room:title:inviter:invitee".
user_result user_add_request(int uid, std::string_view text);
std::optional<user_request> user_getrequest(const loggedin_entry& entry);  // the oldest; it stays
void user_request_free(int hid, int uid, int from_hid, int id);

// cmd_chat.h: going into a chat room and out of it, its page, and who is there.
//
// A room is a group of the discussion store, and its lines are that group's items (cmd_chat_lines.h). Who is present is
// kept by users/rooms.h. A browser stays present by polling, a desktop client by listening (cmd_chat_push.h).
// All is about the current user and rooms of this server. A check that says no has answered the request.
#pragma once

#include <string>

#include "base/refusal.h"

struct chan;

// ---- Checks

[[nodiscard]] bool chat_check(int gid);       // he may enter
[[nodiscard]] bool chat_kind_check(int gid);  // it is a chat room, and no discussion: for whatever changes it

// Whether the user of that connection can read an encrypted room. Answers nothing.
refusal chat_encryption_refusal(const chan& c);
[[nodiscard]] bool cmd_encrypted_chat_check(chan& c);  // may also park the request, to ask for his certificate

// ---- Being there

// Makes him present, or keeps him so. False when the room is full or encrypted. `listening` may be null.
[[nodiscard]] bool online_enter_cur_user(int gid, chan* listening);

bool chat_show_users_do(int gid, bool is_client, int hid, int uid);  // whether he is shown who is there
bool chat_show_users(const chan& c);                                 // the same, for the room "gid"

// ---- Pages of the room "gid"

void cmd_chat_menu(chan& c);   // the box for writing
void cmd_chat_users(chan& c);  // who is there, and whom he could invite
void cmd_users_cb();           // a row callback: who is there

std::string chat_user_ref(int gid, int hid, int uid, const std::string& display);  // to that user's page

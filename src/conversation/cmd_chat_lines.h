// cmd_chat_lines.h: the lines of a chat room as each reader gets them. A line is an item whose subject is its text;
// only one that is encrypted or signed has a body. Saying and moderating are in cmd_chat_say.cpp.
#pragma once

#include <string>
#include <string_view>

#include "base/refusal.h"

struct chan;
struct idx_item;

// What the current user says at once becomes at most that many lines, of that many bytes.
constexpr int chat_max_lines = 5;
int chat_line_width();
constexpr size_t chat_body_max_bytes = 4999;  // of an encrypted or signed line

// The text of a line for the user of that connection: the body, if it is encrypted or signed and he can read such.
std::string cmd_chat_get_subject(const chan& c, int gid, const idx_item& line);
std::string give_chat_msg(const chan& c, int gid, const idx_item& line);  // for a desktop client from 2.4c on
std::string chat_line_time(const idx_item& line);                         // of day, for the current reader

// A row callback: the last lines of the room "gid" from "chat_from" on, oldest first. Sets next_ref, no_items and
// has_gap. For a desktop client from 2.4c on it writes them itself.
void cmd_chat_items_cb();
void chat_set_refresh_ref(std::string_view variable, int gid, int from);

// The current user accepts or deletes a line. An accepted one comes again at the end, under a new number.
[[nodiscard]] refusal cmd_chat_moderate_mid(int gid, int n, bool accept);

// item_moderation.h: items that wait for a moderator: accepting them, the group's mark of the first one, and the
// lines with which a moderator answers by mail. Who may moderate is for the caller to ask.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

// Accepts a waiting item; the members and the news server then get an article. False, with item_err, when it is
// deleted or accepted already, or cannot be written.
[[nodiscard]] bool item_set_accepted(int gid, int n);

// When n is the group's first waiting item, moves the mark on to the next. The mark after that; -1: no such group.
int item_fix_first_accepted(int gid, int n);

// Up to 18 digits that only this installation can work out: whoever reaches the mail port may try many. Each moderator
// has his own, which ends with his right.
int64_t item_make_code(int gid, int n, time_t date, int hid, int uid);
std::string item_accept_msg(int gid, int n,
                            int64_t code);  // "accept 12-345-678901234567890123", in the current language
std::string item_reject_msg(int gid, int n, int64_t code);  // "delete ..."
// For the first body line of every mail that comes in. True when it has that form, so that the mail is no article;
// the item is accepted or deleted only when the code is right, and never deleted where nothing waits for a moderator.
bool item_check_mod_line(std::string_view line, const std::string& sender);

// group_texts.h: the texts around a group: its introduction, the names of the categories, its news: link, and the
// lines of a chat room as a transcript has them.
#pragma once

#include <array>
#include <ctime>
#include <string>
#include <string_view>

#include "discussions/group_record.h"

// ---- intro.dat of one of our groups: up to 9,999 bytes

[[nodiscard]] bool group_set_intro(int gid, std::string_view text);  // what is longer is cut
std::string group_get_intro(int gid);                                // "" when there is none

// ---- Categories: the flags issports to issocial, named in group_categories.dat

constexpr int group_category_count = 6;

void group_categories_read();
const std::array<std::string, group_category_count>& group_category_list();  // as they are written
std::string group_category_text(int key);  // translated, by the flag's number, 6 to 11; "" for any other

// ---- Links for news readers

std::string nntp_base_ref();                    // "news://example.org:1119"
std::string group_nntp_ref(const gdat& group);  // "" unless a news reader can get it

// ---- Chat rooms

// The lines first..last that this user may see, but none before `since` (0: no limit). Those that wait for a moderator
// are for their author and the moderators, and with hide_waiting for nobody. It ends soon after 1,000,000 bytes.
std::string chat_history(int gid, int hid, int uid, int first, int last, time_t since, bool hide_waiting);

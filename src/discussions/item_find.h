// item_find.h: message ids, and finding the items of a local group by message id, subject and thread.
// Owns a small table in memory for each group. All are read between the first requests, or else by the first search.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "discussions/item_record.h"

std::string item_make_mid(int hid, int gid, int n);        // "<hid_gid_n@domain>"
std::string item_get_mid2(const idx_item& item, int gid);  // the id that it came with, else ours
std::string item_get_mid(int gid, int n);                  // the same; ours for an item that is gone

struct item_place {
    int gid, number;
};
std::optional<item_place> item_parse_mid(std::string_view mid);  // of an id that this server made

// The newest live item that fits; -1 when there is none.
// An id that this server made for the group gives its number, whether or not there is such an item.
int item_find_mid(int gid, std::string_view mid);          // in any case
int item_find_subject(int gid, std::string_view subject);  // exactly, but for a leading "Re:" on either side

int item_original(int gid, int n);             // the first item of its thread, perhaps itself; -1 when n is not live
int item_find_last_in_thread(int gid, int n);  // the live item behind which a reply to n is linked; -1 for none
std::vector<int> item_get_replies_to(int gid, int n, size_t max);  // the live direct replies, oldest first

void item_find_prepare();  // at the start

// ---- For the index
void item_find_note(int gid, const idx_item& written);
void item_find_forget_all();

// group_find.h: what groups are called, searching among them, and walking those that a user may read.
// All of it is answered from memory. Pointers are the index's own (group_index.h).
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "discussions/group_record.h"

// ---- Names. "" for an unknown group.

std::string group_title(int hid, int gid);  // the whole field, news name and all
std::string group_title_local(int gid);
std::string group_just_title(int hid, int gid);
std::string group_nntp_name(int hid, int gid);
std::string group_nicely_formatted_name_with_nttp_name(int hid, int gid);  // "Title (news.name)", or the title alone
std::string group_nntp_name_or_num(int gid);
std::string group_email_address(int gid);  // where mail becomes an article

int group_get_local_gid(std::string_view full_title);  // -1 when there is none
bool group_nntp_title_exists(std::string_view name);   // as group_nntp_name_is_taken

// ---- Searching

struct group_query {
    std::string words;       // parts of the title, between blanks and dots; none finds all
    bool match_all = false;  // every word, not just one
    group_flags flags;       // all of these must be on; see bmp_fromlist
    bool include_private = false, include_remote = false;  // who may read a private one is the caller's question
    bool no_discussions = false, no_chats = false;
};
std::vector<const gdat*> group_search(const group_query& query);  // oldest first
// The question alone, for a search that goes in turns (group_scan_next).
std::function<bool(const gdat&)> group_matcher(const group_query& query);

std::string group_trim(std::string_view text);  // as a search compares it: lower case, no blanks, tabs or dots

// ---- Our groups, newest first, without the private ones that the user may not read. Each gives how many it found.

using group_visitor = std::function<void(const gdat&)>;
int group_for_each_local_accessable(int hid, int uid, bool just_discussions, const group_visitor& visit);
int gindex_for_each_local_nntp_accessable(int hid, int uid, const group_visitor& visit);  // discussions with isnntp

// ---- Counts

int group_num_local_groups(bool chat_rooms, bool discussions);
int group_num_local_items();             // in the discussions
bool kalto_show_group_search_options();  // there are enough groups to make the options useful

void cmd_print_group_tables();  // of the administrator's report: our groups, and those of other servers

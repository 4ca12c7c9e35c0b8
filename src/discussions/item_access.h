// item_access.h: who may see an item. Lists, views, search, the public pages, news, chat and notices all ask here,
// and nobody else decides it. A road may show less than this allows, never more.
//
//     const item_viewer viewer = item_viewer_of(gid, hid, uid);  // once for a page
//     if (auto item = idx_read_item(gid, n); item && item_can_see(viewer, *item)) ...
#pragma once

#include <ctime>

#include "discussions/item_record.h"

struct ifile_rec;

// A person's standing in one local group, as it is now. Do not keep it from one request to the next.
struct item_viewer {
    int hid = 0, uid = 0;    // 0 or less: somebody who is not logged in
    bool reads = false;      // member_can_read
    bool moderates = false;  // member_can_moderate
    time_t hide_before = 0;  // articles dated before this are too old for him; 0: none is
};
item_viewer item_viewer_of(int gid, int hid, int uid);

enum class item_sight {
    visible,
    no_access,  // he may not read the group
    hidden,     // deleted; or for another recipient; or waiting, and he is neither its author nor a moderator
    too_old,    // the setting hide_old_articles, which leaves chat lines alone
};
// A line with a recipient is seen by its author and that recipient only, not even by an administrator.
item_sight item_sight_of(const item_viewer& viewer, const idx_item& item);

inline bool item_can_see(const item_viewer& viewer, const idx_item& item) {
    return item_sight_of(viewer, item) == item_sight::visible;
}

// Not of what an earlier visitor on the same guest account wrote.
bool item_is_author(const idx_item& item, int hid, int uid);

// The seconds after which articles are hidden from this user, except in groups that he may change; 0: never.
int item_hide_age(int hid, int uid);

// ---- Files

bool user_can_read_ifile(int gid, const ifile_rec& file, int hid, int uid);  // -1, -1: a visitor
bool user_can_read_file(int gid, int fid, int hid, int uid);
bool user_can_delete_ifile(int gid, const ifile_rec& file, int hid, int uid);
bool user_can_delete_file(int gid, int fid, int hid, int uid);

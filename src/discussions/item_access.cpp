/*
 * Decides what one user may see of a group's items and what he may do with attached files.
 * item_viewer_of gathers his rights and the age limit once, and item_sight_of judges a record
 * against them. The file checks build on both, but give those for whom member_can_mod holds, and
 * uploaders, ways of their own. Nothing is kept between calls.
 */
#include "discussions/item_access.h"

#include <algorithm>

#include "base/lib_time.h"
#include "core/ini.h"
#include "discussions/group_index.h"
#include "discussions/ifile.h"
#include "discussions/item_index.h"
#include "discussions/member_rights.h"
#include "users/guest.h"
#include "users/user_rights.h"

namespace {

// What came by mail or news has the ids of a visitor.
bool is_uploader(const ifile_rec& file, int hid, int uid) {
    // The account must have existed when the file came, so that a later holder of the same ids
    // does not inherit it.
    return uid > 0 && file.from_hid == hid && file.from_uid == uid && user_had_account(hid, uid, file.time);
}

bool is_addressee(const ifile_rec& file, int hid, int uid) {
    return uid > 0 && file.to_hid == hid && file.to_uid == uid && user_had_account(hid, uid, file.time);
}

}  // namespace

item_viewer item_viewer_of(int gid, int hid, int uid) {
    item_viewer viewer{hid, uid, member_can_read(gid, hid, uid), member_can_moderate(gid, hid, uid)};
    const gdat* group = group_local(gid);
    const bool has_articles = group && !group_ischat(*group);
    // A missing group, a chat or no age limit leaves hide_before at 0. With a limit of 100 seconds
    // at time 1000 it becomes 900: an item dated 899 is too old, one of 900 is not.
    if (const int age_s = item_hide_age(hid, uid); age_s > 0 && has_articles && !member_can_mod(gid, hid, uid))
        viewer.hide_before = time_for_expiry() - age_s;
    return viewer;
}

item_sight item_sight_of(const item_viewer& viewer, const idx_item& item) {
    if (!viewer.reads) return item_sight::no_access;
    if (!item_is_live(item)) return item_sight::hidden;

    const bool is_author = item_is_author(item, viewer.hid, viewer.uid);
    const bool is_recipient =
        item.to_hid == viewer.hid && item.to_uid == viewer.uid && user_had_account(viewer.hid, viewer.uid, item.date);
    if (item_has_recipient(item) && !is_author && !is_recipient) return item_sight::hidden;
    if (!item_is_accepted(item) && !is_author && !viewer.moderates) return item_sight::hidden;
    // Age is tested last, so too_old is said only of an item that is otherwise visible. Its author
    // gets no exception.
    return viewer.hide_before > 0 && item.date < viewer.hide_before ? item_sight::too_old : item_sight::visible;
}

bool item_is_author(const idx_item& item, int hid, int uid) {
    return item_is_from(item, hid, uid) && user_had_account(hid, uid, item.date);
}

int item_hide_age(int hid, int uid) {
    const int age_s = std::max(ini_get_time(setting::hide_old_articles), 0);
    return age_s > 0 && (user_isroot(hid, uid) || user_can_modify_every_group2(hid, uid)) ? 0 : age_s;
}

bool user_can_read_ifile(int gid, const ifile_rec& file, int hid, int uid) {
    if (!ifile_has_recipient(file) && member_can_mod(gid, hid, uid)) return true;
    const std::optional<idx_item> item = idx_read_item(gid, file.item);
    if (!item) return false;
    const item_viewer viewer = item_viewer_of(gid, hid, uid);
    if (item->date < viewer.hide_before) return false;
    // The age test above binds the uploader too. Beyond that, for an item without a recipient, he
    // needs no right to read the group.
    if (is_uploader(file, hid, uid)) return !item_has_recipient(*item) || item_can_see(viewer, *item);
    return item_can_see(viewer, *item) && (!ifile_has_recipient(file) || is_addressee(file, hid, uid));
}

bool user_can_read_file(int gid, int fid, int hid, int uid) {
    const std::optional<ifile_rec> file = ifile_get(gid, fid);
    return file && user_can_read_ifile(gid, *file, hid, uid);
}

bool user_can_delete_ifile(int gid, const ifile_rec& file, int hid, int uid) {
    // No item is read here, so its age or deletion does not matter.
    if (!ifile_has_recipient(file) && member_can_mod(gid, hid, uid)) return true;
    return is_uploader(file, hid, uid) || is_addressee(file, hid, uid);
}

bool user_can_delete_file(int gid, int fid, int hid, int uid) {
    const std::optional<ifile_rec> file = ifile_get(gid, fid);
    return file && user_can_delete_ifile(gid, *file, hid, uid);
}

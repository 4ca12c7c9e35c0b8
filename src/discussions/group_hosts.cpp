// What concerns all groups of one server: a new host id, a lost link, a slave who has too many or is gone.
#include "discussions/group.h"
#include "discussions/ifile.h"
#include "discussions/item_delete.h"
#include "discussions/member.h"
#include "discussions/sub.h"

namespace {

// Newest first. Ids, because telling the other servers may lose a link, and so come back here.
std::vector<int> remote_gids_of(int hid) {
    std::vector<int> gids;
    for (const gdat* group : gindex_get(false))
        if (group->hid == hid) gids.push_back(group->gid);
    return gids;
}

bool store_uptodate(int hid, int gid, bool on, bool tell) {
    std::optional<gdat> group = group_getrec(hid, gid);
    if (!group) return true;
    group_set_uptodate(*group, on);
    return group_setrec2(*group, tell);
}

}  // namespace

// groups.dat changes last, and every step may be taken twice, so a change that fails is simply made again.
bool group_change_hid(int old_hid, int new_hid) {
    pmsg("Updating group data and item files to use hid=%d intead of %d\n", new_hid, old_hid);
    const bool done =
        autosub_change_hid(old_hid, new_hid) && group_file_rewrite([=](gdat& group) {
            if (group.hid != old_hid) return true;
            imsg("Doing group %d\n", group.gid);
            group.hid = new_hid;
            return group_isdeleted(group) || (member_change_hid(group.gid, old_hid, new_hid) &&
                                              item_change_hid(group.gid, group.min, group.max, old_hid, new_hid) &&
                                              ifile_change_hid(group.gid, old_hid, new_hid));
        });
    if (done) pmsg("Finished updating group data and item files\n");
    return done;
}

void host_clear_up_to_date(int hid) {
    imsg("host_clear_up_to_date(%d)\n", hid);
    for (const int gid : remote_gids_of(hid))
        if (!store_uptodate(hid, gid, false, true)) return;
}

void group_remote_clear_up_to_date() {
    imsg("group_remote_clear_up_to_date()\n");
    for (const bool local : {true, false})
        for (const gdat* group : gindex_get(local))
            if (group_isuptodate(*group) != local && !store_uptodate(group->hid, group->gid, local, false)) return;
}

void group_delete_last_groups_of_host(int hid, int count) {
    imsg("group_delete_last_groups_of_host(%d,%d)\n", hid, count);
    for (const int gid : remote_gids_of(hid)) {
        if (count-- <= 0) return;
        group_tell_rejected(hid, gid);
        group_delete(hid, gid);
    }
}

void group_delete_all_groups_of_host(int hid) {
    imsg("group_delete_all_groups_of_host(%d)\n", hid);
    for (const int gid : remote_gids_of(hid)) group_delete(hid, gid);
}

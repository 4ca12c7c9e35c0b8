// item_delete.h: how items leave a local group: one by one, by thread, by author, and by whole buckets when they
// expire. Keeps the thread links, the group's count and waiting mark, the authors' counts and the search index in step.
// Who may delete is for the caller to ask; the log names the current user.
#pragma once

#include <optional>
#include <string>
#include <vector>

struct turn;

// False when the item is not live, or its record cannot be written.
bool item_del(int gid, int n);  // its attached files stay
bool item_del_with_files(int gid, int n);
int item_del_attachments(int gid, int n);  // only those of a live item; how many it lists

// At most `max` items of n's thread with their files: those before it, those after it, and n itself last, so it may
// survive. The numbers deleted, n first when it is among them.
std::vector<int> item_del_thread_for(int gid, int n, int max);

// Deleting all that one author wrote walks the whole group, so it goes in turns (web/turns.h):
//     auto purge = item_del_user_for(gid, n, 100);
//     while (item_del_all_from(*purge, time)) ...
struct item_purge {
    int gid = 0;
    int hid = 0, uid = 0;  // the author; or 0 or less, and
    std::string name;      // his name as the items have it
    int max = 0;
    int next = 0;              // the number to look at
    std::string deleted_by;    // for the log
    std::vector<int> deleted;  // so far, oldest first
};
// For the author of item n, which may be deleted already. Deletes nothing yet. Nothing, with item_err, when there is
// no such item or its author cannot be told.
std::optional<item_purge> item_del_user_for(int gid, int n, int max);
bool item_del_all_from(item_purge& purge, const turn& time);  // with their files; false when it has come to its end

std::string item_numbers_text(const std::vector<int>& numbers);  // "12 10 15"

// ---- Upkeep

// Deletes the group's oldest buckets while all in them is older than expire_get_expire_time(days, percent), and raises
// its first item. True when the turn was over before the work.
bool item_expire(int gid, int percent, const turn& time);
// With all its items (item_index.h: item_bucket_of). The group's record may be gone already.
void item_delete_bucket(int gid, int bucket);
bool item_expire_testing();  // a switch for tests, off in a release

// Renumbers authors and recipients of the items from..to. Needs no group record, and is done at once.
[[nodiscard]] bool item_change_hid(int gid, int from, int to, int old_hid, int new_hid);

// After a run that did not stop cleanly: counts the items of every local group anew, in turns.
void item_recount_begin();

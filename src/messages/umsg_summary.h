// umsg_summary.h: what is known of a message store without opening it: its counters, where each kind of message
// begins, the last id, the bytes used. Owns the summaries in memory, of logged-in users and others alike.
//
// The buckets are the truth and msg.sum only follows them, within about a second. A store is noted in
// work/msg_unsaved.dat before it changes, so after a crash its summary is counted anew; so is one that is damaged.
#pragma once

#include <cstdint>
#include <ctime>
#include <vector>

#include "base/emsg.h"

// Ids are 0 for none. Only num_tot and the three about the trash take in what is in the trash.
struct umsg_counters {
    int num_tot = 0, num_unread = 0, num_trash = 0, num_marked = 0, num_reminders = 0, num_drafts = 0;
    int first_unread_id = 0, first_read_id = 0, first_sent_id = 0, first_trash_id = 0;
    int first_other_id = 0;  // of the drafts and reminders
    time_t first_read_time = 0, first_sent_time = 0, first_trash_time = 0;
    int last_mid = 0;
    int64_t quota_used = 0;  // the bytes of the buckets, and the disk_use of the attachment files

    int num_unread_online = 0;       // the unread among those that came since the last login
    int num_unread_online_from = 0;  // the first id since that login
    int num_unread_seen_yet = 0;     // 1 once he has been shown his new messages since that login
    int last_bid = 0;                // the last broadcast that he has been considered for

    int last_login_id = 0;             // the desktop client's
    time_t account_creation_time = 0;  // by which that client learns that the store was made anew

    bool operator==(const umsg_counters&) const = default;
};

struct umsg_summary : umsg_counters {
    std::vector<time_t> bucket_times;  // when each bucket last changed
    time_t last_change = 0;            // the latest of them
    bool unreadable = false;           // the disk failed us: the counters mean nothing, and the store takes no change
};

// Both references are good until the next pass of the main loop. A user without messages has an empty summary.
const umsg_summary& umsg_get_summary(int uid);
umsg_summary& umsg_change_summary(int uid);  // to be called before anything is changed; it is saved by itself
bool umsg_save_summary(int uid);             // now, if it has changed

void umsg_summary_logged_in(int uid);  // from now on the online counters count for a new session

int64_t user_get_quota_used(int uid);
double user_quota_percent_used(int uid);                   // -1 without a limit
void user_file_quota_add(int uid, int64_t bytes);          // or takes them off
time_t umsg_last_valid_at_time(int uid);                   // when the store last changed
int umsg_summary_first_mid(const umsg_counters& summary);  // no message has a lower id

void umsg_show_summary(const umsg_counters& summary, print_fn print);
// Counts the user's messages anew and saves the result; prints old and new into the reply when they differ.
[[nodiscard]] bool umsg_repair(int uid);

// An empty file of the time before the buckets, unless he has one.
[[nodiscard]] bool umsg_create_file_if_not_there(int uid);

void umsg_idle();           // every second: saves what has changed, and lets go of what nobody uses
void umsg_forget(int uid);  // before the user's directory is removed
void umsg_free_all();       // saves everything

// umsg_change.h: everything that happens to a message after it was stored: flags, folder, trash and deletion, by the
// owner's hand or by age. Keeps the summary and the reminder list in step. Ids that name no message are passed over.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <span>

struct turn;

// What is not named stays:  umsg_modify_one(uid, mid, {.read = true})
struct umsg_change {
    bool remove = false;  // for good, with its attachments
    std::optional<bool> trash = {}, read = {}, marked = {}, replied = {};
    std::optional<int> folder = {};
    time_t time = 0;  // a new index time, as the next due time of a reminder
};

struct umsg_outcome {
    bool ok = true;   // false when the disk refused; some of the messages may have changed
    int count = 0;    // of the messages that were there
    time_t time = 0;  // the index time of the last of them: after reading, the time of reading

    explicit operator bool() const { return ok; }
};

umsg_outcome umsg_modify_list(int uid, std::span<const int> mids, const umsg_change& change);
umsg_outcome umsg_modify_one(int uid, int mid, const umsg_change& change);

umsg_outcome umsg_set_read(int uid, int mid, bool read);
umsg_outcome umsg_set_read_between(int uid, int first_mid, int last_mid);  // any bounds may be passed
umsg_outcome umsg_set_read_time(int uid, int mid, time_t time);
umsg_outcome umsg_update_marked(int uid, int mid, bool marked);
umsg_outcome umsg_update_replied(int uid, int mid, bool replied);
umsg_outcome umsg_restore(int uid, int mid);

// With notify, the user's desktop clients are told at once.
umsg_outcome umsg_trash2(int uid, int mid, bool notify);
umsg_outcome umsg_delete2(int uid, int mid, bool notify);

// The bytes that were freed. The message goes on listing its attachments.
int64_t umsg_del_attachment(int uid, int mid, int n);  // n counts from 0

// ---- Through a whole store, in turns (web/turns.h). Each is false when it has come to its end, or the disk refuses.

struct umsg_sweep {
    explicit umsg_sweep(int owner);

    int uid;
    int next_mid, last_mid;  // what arrives after its beginning is left alone
    umsg_outcome outcome;
    int64_t freed = 0;  // by umsg_del_all_attachments
};

bool umsg_empty_trash(umsg_sweep& sweep, const turn& time);
bool umsg_empty_folder(umsg_sweep& sweep, int folder, const turn& time);  // into the default folder
bool umsg_del_all_attachments(umsg_sweep& sweep, const turn& time);

// ---- By age. Each kind is walked by id, up to the first that is too new or, outside the trash, marked.

struct umsg_age_limits {
    time_t sent = 0, read = 0;  // what is older goes into the trash; 0 is no limit
    time_t trash = 0;           // what has lain there since before is deleted
};

bool umsg_del_old(umsg_sweep& sweep, const umsg_age_limits& limits, const turn& time);
void umsg_del_old_now(int uid, bool notify);  // by the user's preferences; much of it goes on in the background

void user_loggedin_del_old_messages_begin();
bool user_loggedin_del_old_messages_continue();  // one user; false when there was none left
bool user_auto_del_testing();                    // a switch for tests, off in a release

// ---- At once, while nobody is served

// Writes every bucket anew, without the records of deleted messages and with that host's users renumbered.
// A bucket that cannot be replaced stays as it is.
[[nodiscard]] bool umsg_change_hid(int uid, int old_hid, int new_hid);
[[nodiscard]] bool umsg_clear_deleted(int uid);

// mail_room.h: how much of the disk may be taken by mails that wait for the relay. Every copy is written whole, so one
// file for a long list of addresses would fill it, and a relay may be away for days.
//
// All of them together take no more than what stays free above the minimum, and each sender has a quarter of what the
// others leave: however many there are, the next one finds room. Accounts cost nothing, so those of one address
// (chan_payer) have no more than half of it together; it may be that of a whole school. What a start finds in the queue
// counts for all, but for no sender.
//
// Senders also take turns at the relay, or one who writes to addresses that it refuses slowly would hold up everybody's
// mail. So a new mail goes before the second one of each other sender.
#pragma once

#include <cstdint>

#include "base/refusal.h"

// Whose room a mail takes: a user's id, or a group's with a minus, for what strangers post there. The system's own
// mails, such as passwords and alerts, always find room; its answers to mails from outside are strangers' too.
constexpr int system_pays = 0, strangers_pay = INT32_MIN;

// Ask it for all copies before the first is queued. It tells whether they find room when nothing else waits.
refusal mail_room_check(int payer, int64_t bytes);
int64_t mail_room_bytes(int64_t text, int64_t files = 0);  // what a mail will take; the files as they are
int64_t mail_room_left(int64_t waiting);  // for all, in any queue on disk that holds so much; below 0: too much

// ---- For the queue, which names a record by its offset

void mail_room_take(int payer, int64_t record, int64_t bytes);
void mail_room_step_back(int64_t record, int64_t later_record);  // into the file of those that are tried again later
void mail_room_take_up_later();                                  // that file becomes the queue
void mail_room_free(int64_t upto, int64_t from = 0);             // the records between have gone
void mail_room_free_all();                                       // the queue begins anew
// The record whose turn it is. `first` is the first that waits: what a start has found there goes in order, as if one
// sender had written it.
int64_t mail_room_next(int64_t first);

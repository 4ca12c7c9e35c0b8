// email_queue.h: the queue of outgoing mail as its sender sees it. The files are described in docs/formats.md.
// Producers use email.h. Only one record is ever in hand, and appending does not disturb it.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include "base/safe_file.h"
#include "outbox/email.h"

struct queued_mail {
    int64_t offset = 0;                           // of its record
    std::string sender = "<>", recipient = "<>";  // the envelope
    bool give_bounces = true;
    std::optional<int> sender_uid = {};  // as in email_options
    email_forwarded forwarded = email_forwarded::no;
    bool secret = false;
    time_t queued = 0;         // 0 for one that an older version has queued
    time_t refused_since = 0;  // its first temporary refusal, once it has stepped back
};

enum class mail_order { in_turn, oldest_first };  // in turn: of the senders (mail_room.h)

// The next record that has not been handled is in hand from then on. When there is none, the queue's files are removed.
std::optional<queued_mail> email_getone(mail_order order = mail_order::in_turn);

// The lines of a record as the relay gets them: with doubled dots, without the private lines and the final ".".
class record_reader {
public:
    explicit record_reader(const queued_mail& mail);

    std::optional<std::string_view> next();        // without its line end; valid until the next call
    bool in_header() const { return in_header_; }  // of the line given last; the empty line is not
    std::optional<int64_t> end() const;            // behind the record; nothing unless it was read to its "."

private:
    line_reader lines_;
    bool in_header_ = true;
    bool ended_ = false;
};

std::optional<int64_t> email_eat_message(const queued_mail& mail);  // where its record ends
void email_write_upto(int64_t end);  // the record in hand, which ends there, has been handled, and is not seen again
int64_t email_queue_bytes();         // of the mails that wait, with those that are tried again later

// Moves the record in hand behind all others, to be tried again when they have gone and it has rested. False when it
// has to stay.
bool email_step_back(const queued_mail& mail, time_t refused_since);
void email_take_up_later_records_now();  // they need not rest

// A server that was killed while it appended has left a record without an end, which would swallow the next one.
// Also for the queue of articles, whose records end in the same way.
[[nodiscard]] bool queue_cut_unfinished_record(disk_file& file);

// The time before which no conversation begins. Every new mail clears it.
void email_wait(int seconds);
void email_clear_wait();
int email_wait_left();  // seconds

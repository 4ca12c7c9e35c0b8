// transcripts.h: the lines of a chat room as an instant message: for a member who leaves it and, with the setting
// chat_send_transcripts, at intervals for all users. Owns work/chat_save_history.upto.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>

struct online_entry;
struct Uinf;

// A stretch of a room's lines.
struct transcript_range {
    int gid = 0;
    int first_item = 0, last_item = 0;
    time_t start = 0;
    bool automated = false;  // sent at an interval; such a one is not refused by the preference chat_transcripts
    bool mark_read = false;
};

struct transcript_recipient {
    int hid = 0, uid = 0;
    std::string display;
    const Uinf* record = nullptr;  // for his language
};

// These give the id of the message; 0 when there are no lines for him, or it was not stored here.
int online_save_history(int gid, const online_entry& left);  // all while he was there, unless the room is encrypted
int online_save_history_do(const transcript_range& range, const transcript_recipient& to);
int transcript_deliver(const transcript_range& range, const transcript_recipient& to, const std::string& room_title,
                       std::string_view lines);

// ---- At intervals

struct transcript_schedule {
    int gid;
    bool mark_read;
    int interval_s;
};

// "3 1 1 day". Nothing when a part is missing, or the interval is not above a minute.
std::optional<transcript_schedule> transcript_schedule_parse(std::string_view text);
bool transcript_run_due(const transcript_schedule& schedule, time_t now);
// Notes a run up to that item as done, and gives what it is to send. Nothing when the room has no new item, or the
// note cannot be written.
std::optional<transcript_range> transcript_begin_run(const transcript_schedule& schedule, int last_item, time_t now);
void online_save_history_all_check();  // all three, and the run, which goes on in turns: for the timer

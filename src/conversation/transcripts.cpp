#include "conversation/transcripts.h"

#include <utility>

#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "conversation/talk.h"
#include "core/ini.h"
#include "discussions/group.h"
#include "discussions/group_find.h"
#include "discussions/group_index.h"
#include "discussions/group_record.h"
#include "discussions/group_texts.h"
#include "messages/umsg_deliver.h"
#include "users/remote_users.h"
#include "users/rooms.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/turns.h"

namespace {

constexpr size_t subject_max_bytes = 200;
constexpr int shortest_interval_s = 61;
constexpr int max_users_per_run = 10'000;

std::string subject_line(const transcript_range& range, const std::string& title) {
    const std::string from = lib_datetime_string(range.start), to = lib_datetime_string(time_now());
    if (range.automated)
        return lang_stringf("Automated transcript of chat room session for %s between\n%s and %s", title.c_str(),
                            from.c_str(), to.c_str());
    if (from == to) return lang_stringf("Transcript of chat room session for %s at %s", title.c_str(), from.c_str());
    return lang_stringf("Transcript of chat room session for %s between\n%s and %s", title.c_str(), from.c_str(),
                        to.c_str());
}

// Those who leave a room together mostly get the same text, which then has one place on the disk.
umessage_attachment transcript_file(std::string text) {
    static umessage_attachment last;
    if (text != last.data) last = {.data = std::move(text)};
    last.name = lang_get("Transcript.txt");
    last.content_type = "text/plain";
    return last;
}

void write_text(umessage_parameters& message, const transcript_range& range, const Uinf* reader,
                const std::string& title, std::string_view lines) {
    const lang_scope restore;
    if (reader) lang_set(uinfo_gets(reader, user_text::language));
    const std::string subject = stringwidth(subject_line(range, title), subject_max_bytes);
    message.text = subject + "\n\n";
    message.text += lines;
    if (message.text.size() > talk_max_before_split)
        message.attachments.push_back(transcript_file(std::exchange(message.text, subject + "\n")));
}

struct run_progress {
    int last_item = 0;  // that a run has covered
    int last_run = 0;
    int next_start = 0;  // of the next transcript: the time of the last run that had lines
};

std::string progress_path() {
    return file_work("chat_save_history.upto");
}

run_progress& progress() {
    static run_progress known = [] {
        line_reader lines(progress_path());
        const std::optional<std::string_view> line = lines.next();
        run_progress read;
        return line && parse_line3(*line, read.last_item, read.last_run, read.next_start) ? read : run_progress();
    }();
    return known;
}

void online_save_history_one(const transcript_range& range, const Uinf& user) {
    tmsg("Saving online history for user %d (%s)\n", user.uid, uinfo_display(user).c_str());
    online_save_history_do(range, {user.hid, user.uid, uinfo_display(user), &user});
}

struct transcript_run {
    transcript_range range;
    int next_uid = 1;  // 0: all have had theirs
    int users_left = max_users_per_run;
};

bool send_some(transcript_run& run, const turn& time) {
    const auto send = [&run](const Uinf& user) {
        online_save_history_one(run.range, user);
        return true;
    };
    do {
        run.next_uid = user_for_each_local(send, false, run.next_uid, 1);
        if (run.next_uid == 0 || --run.users_left == 0) return false;
    } while (!time.is_over());
    return true;
}

}  // namespace

int transcript_deliver(const transcript_range& range, const transcript_recipient& to, const std::string& room_title,
                       std::string_view lines) {
    umessage_parameters message;
    message.from_hid = host_id();
    message.from_display = room_title;
    message.to_hid = to.hid;
    message.to_uid = to.uid;
    message.to_display = to.display.empty() ? room_title : to.display;
    message.real_to_hid = std::to_string(to.hid);
    message.real_to_uid = std::to_string(to.uid);
    message.is_read = range.mark_read;
    message.transcript_type = range.automated ? transcript_kind::automated : transcript_kind::chat_room;
    write_text(message, range, to.record, room_title, lines);

    const umessage_result result = umessage_add_local_or_remote(message);
    if (!result)
        gmsg(log_id::actions, "Failed to deliver chat transcript to user %d:%s - [%s]\n", to.uid,
             message.to_display.c_str(), result.text.c_str());
    return result.mid;
}

int online_save_history_do(const transcript_range& range, const transcript_recipient& to) {
    tmsg("online_save_history(%d,%d,%d,%d,%d-%d)\n", range.gid, to.hid, to.uid, range.automated, range.first_item,
         range.last_item);
    if (range.last_item < range.first_item) return 0;
    const std::string lines =
        chat_history(range.gid, to.hid, to.uid, range.first_item, range.last_item, range.start, range.automated);
    return lines.empty() ? 0 : transcript_deliver(range, to, group_just_title(host_id(), range.gid), lines);
}

int online_save_history(int gid, const online_entry& left) {
    const std::optional<gdat> room = group_getrec(host_id(), gid);
    if (!room || gdat_is_encrypted(*room)) return 0;
    const Uinf* record = uinfo_find(left.hid, left.uid);
    if (!record && left.hid == host_id()) return 0;  // he has deleted his account
    if (!record) record = remote_user_get2(left.hid, left.uid);
    return online_save_history_do({gid, left.enter_point + 1, left.leave_point, left.entered, false, true},
                                  {left.hid, left.uid, record ? uinfo_display(record) : " ", record});
}

// ---- At intervals

std::optional<transcript_schedule> transcript_schedule_parse(std::string_view text) {
    const text_halves room = str_cut(text, ' '), rest = str_cut(room.after, ' ');
    if (!rest.found) return {};
    const transcript_schedule schedule{str_to_int(room.before), str_to_int(rest.before) != 0,
                                       lib_time_parse(rest.after)};
    if (schedule.gid <= 0 || schedule.interval_s < shortest_interval_s) return {};
    return schedule;
}

bool transcript_run_due(const transcript_schedule& schedule, time_t now) {
    return now - progress().last_run >= schedule.interval_s;
}

std::optional<transcript_range> transcript_begin_run(const transcript_schedule& schedule, int last_item, time_t now) {
    run_progress& done = progress();
    const time_t start = done.next_start ? done.next_start : now - schedule.interval_s;
    const transcript_range range{schedule.gid, done.last_item + 1, last_item, start, true, schedule.mark_read};
    const bool has_lines = range.first_item <= range.last_item;

    done.last_item = last_item;
    done.last_run = static_cast<int>(now);
    if (has_lines) done.next_start = done.last_run;
    const bool noted =
        file_replace(progress_path(), str_format("%d %d %d\n", done.last_item, done.last_run, done.next_start));
    return noted && has_lines ? std::optional(range) : std::nullopt;
}

void online_save_history_all_check() {
    const time_t now = time_now();
    const std::optional<transcript_schedule> schedule =
        transcript_schedule_parse(ini_get(setting::chat_send_transcripts));
    if (!schedule || !transcript_run_due(*schedule, now)) return;

    const std::optional<gdat> room = group_getrec(host_id(), schedule->gid);
    if (!room) {
        emsg("CHAT_SEND_TRANSCRIPTS setting group does not exist (gid=%d)\n", schedule->gid);
        return;
    }
    if (gdat_is_encrypted(*room)) {
        emsg("CHAT_SEND_TRANSCRIPTS setting group must not be encrypted\n");
        return;
    }
    const std::optional<transcript_range> range =
        transcript_begin_run(*schedule, group_get_upto(host_id(), schedule->gid), now);
    if (!range) return;

    tmsg("online_save_history_all_do(from %d to %d. for gid=%d set_read=%d from_time=%d (%d seconds ago)\n",
         range->first_item, range->last_item, range->gid, range->mark_read, static_cast<int>(range->start),
         static_cast<int>(now - range->start));
    turns_begin([run = transcript_run{*range}](const turn& time) mutable { return send_some(run, time); });
}

#include "messages/umsg_summary_file.h"

#include <algorithm>
#include <cerrno>
#include <utility>
#include <variant>

#include "base/disk_use.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "messages/umsg_count.h"
#include "users/user_prefs.h"

namespace {

constexpr size_t times_per_line = 100;
constexpr int old_format_version = 100;

struct summary_field {
    const char* name;
    std::variant<int umsg_counters::*, int64_t umsg_counters::*> member;
};

#define FIELD(name)                                                                                                    \
    summary_field {                                                                                                    \
#name, &umsg_counters::name                                                                                    \
    }
constexpr summary_field summary_fields[] = {
    FIELD(num_tot),
    FIELD(num_unread),
    FIELD(first_sent_id),
    FIELD(first_read_id),
    FIELD(first_unread_id),
    FIELD(last_mid),
    FIELD(quota_used),
    FIELD(first_sent_time),
    FIELD(first_read_time),
    FIELD(num_unread_online),
    FIELD(num_unread_online_from),
    FIELD(last_bid),
    FIELD(num_unread_seen_yet),
    FIELD(first_trash_id),
    FIELD(first_other_id),
    FIELD(first_trash_time),
    FIELD(num_trash),
    FIELD(num_marked),
    FIELD(num_reminders),
    FIELD(num_drafts),
    FIELD(last_login_id),
    FIELD(account_creation_time),
};
#undef FIELD
constexpr size_t fields_of_oldest_files = 12;

int64_t get(const umsg_counters& summary, const summary_field& field) {
    return std::visit([&](auto member) -> int64_t { return summary.*member; }, field.member);
}

void set(umsg_counters& summary, const summary_field& field, std::string_view text) {
    if (const auto* narrow = std::get_if<0>(&field.member))
        summary.** narrow = std::max(str_to_int(text), 0);
    else
        summary.*std::get<1>(field.member) = std::max<int64_t>(str_to_int64(text), 0);
}

// How many it took. Only a number with its "|" behind it is known to be whole.
size_t read_counters(std::string_view line, umsg_counters& summary) {
    line = line.substr(0, line.rfind('|') + 1);
    const std::vector<std::string> numbers = token_split(line, "|", std::size(summary_fields) + 2);
    for (size_t i = 1; i < numbers.size(); i++) set(summary, summary_fields[i - 1], numbers[i]);
    return std::max<size_t>(numbers.size(), 1) - 1;
}

void read_bucket_times(std::string_view lines, umsg_summary& summary) {
    for (text_piece line; (line = get_line_lf(lines)) && line->starts_with("b ");)
        while (const text_piece word = token_next(*line, "b "))
            if (const time_t time = str_to_int64(*word)) summary.bucket_times.push_back(time);
    summary.bucket_times.resize(std::min<size_t>(summary.last_mid / bucket_slots + 1, max_bucket_times), time_now());
    summary.last_change = std::ranges::max(summary.bucket_times);
}

std::string summary_path(int uid) {
    return file_user_file(uid, "msg.sum");
}

std::string old_format_path(int uid) {
    return file_user_file(uid, "msg.dat");
}

// ---- The single file of the time before the buckets

bool is_same_message(const umsg& a, const umsg& b) {
    return a.from_hid == b.from_hid && a.from_uid == b.from_uid && a.text == b.text && a.to_display == b.to_display;
}

bool convert_message(int uid, umsg& message, int old_mid) {
    if (message.attachments.empty()) return umsg_write_to_file(message, uid);
    const std::string from = file_user_file(uid, str_format("msg%d.dat", old_mid));
    const std::string to = file_user_attachment_name(uid, message.mid, 0);
    lib_mkdir(to);
    if (lib_exists(from) && !mem_rename(from, to)) return false;
    const int64_t size = lib_disk_file_size(to);
    if (size > 0) message.attachments[0].size = size;
    user_file_quota_add(uid, disk_use(to));
    return umsg_write_to_file(message, uid);
}

std::optional<int> convert_messages(int uid) {
    line_reader lines(old_format_path(uid));
    lines.next();                // the version
    std::vector<umsg> homeless;  // whose ids other messages have
    int count = 0;
    while (const auto line = lines.next()) {
        std::optional<umsg> message = umsg_decode(*line);
        if (!message) continue;
        count++;
        const std::optional<umsg> holder = umsg_read(uid, message->mid);
        if (holder && is_same_message(*holder, *message)) continue;
        if (holder || message->mid <= 0)
            homeless.push_back(std::move(*message));
        else if (!convert_message(uid, *message, message->mid))
            return std::nullopt;
    }
    if (lines.failed()) return std::nullopt;
    for (umsg& message : homeless) {
        const int old_mid = std::exchange(message.mid, umsg_nextid(uid));
        if (!convert_message(uid, message, old_mid)) return std::nullopt;
    }
    return count;
}

}  // namespace

summary_file umsg_read_summary(int uid, umsg_summary& summary) {
    summary.account_creation_time = time_now();
    const std::string path = summary_path(uid);
    disk_file file(path, open_for::reading);
    if (!file && errno == ENOENT) {
        if (!lib_exists(path + ".tmp")) return summary_file::missing;
        if (mem_rename(path + ".tmp", path)) file = disk_file(path, open_for::reading);
    }
    const std::optional<std::string> text = file.read_up_to(0);
    if (!text) return summary_file::unreadable;

    const text_halves lines = str_cut(*text, '\n');
    const size_t count = read_counters(lines.before, summary);
    if (count < fields_of_oldest_files && uid != broadcast_store_uid)
        summary.last_bid = umsg_get_summary(broadcast_store_uid).last_mid;  // or every old one would come again
    if (count < fields_of_oldest_files || !lines.found) return summary_file::damaged;
    read_bucket_times(lines.after, summary);
    return summary_file::whole;
}

bool umsg_write_summary(int uid, const umsg_summary& summary) {
    std::string text = "1|";
    for (const summary_field& field : summary_fields) text += std::to_string(get(summary, field)) + "|";
    text += "\r\n";
    for (size_t i = 0, count = summary.bucket_times.size(); i < count; i++) {
        if (i % times_per_line == 0) text += 'b';
        text += " " + std::to_string(summary.bucket_times[i]);
        if ((i + 1) % times_per_line == 0 || i + 1 == count) text += '\n';
    }
    for (const summary_field& field : summary_fields) str_appendf(text, "# %s %ld\n", field.name, get(summary, field));

    const std::string path = summary_path(uid);
    if (!lib_is_dir(file_user_dir(uid))) lib_mkdir(path);
    return file_replace(path, text);
}

void umsg_cut_summary(int uid) {
    disk_file file(summary_path(uid), open_for::updating);
    if (const std::optional<std::string> text = file.read_up_to(0))
        (void)file.truncate(std::ssize(str_cut(*text, '\n').before));  // a failure is in the log; nothing else helps
}

void umsg_show_summary(const umsg_counters& summary, print_fn print) {
    for (const summary_field& field : summary_fields) {
        const bool is_last = &field == std::end(summary_fields) - 1;
        print("# %s %ld\n", is_last ? "account creation time" : field.name, get(summary, field));
    }
}

void umsg_summary_catch_up(int uid, umsg_summary& summary) {
    const int known_mid = summary.last_mid;
    static_cast<umsg_counters&>(summary) = umsg_recount(uid, summary);
    summary.bucket_times.clear();  // any of them may have changed
    umsg_bucket_changed(summary, summary.last_mid);

    if (uid == broadcast_store_uid || summary.last_bid >= umsg_get_summary(broadcast_store_uid).last_mid) return;
    for (int mid = summary.last_mid; mid > known_mid; mid--)
        if (const std::optional<umsg> message = umsg_read(uid, mid); message && message->bid > 0) {
            summary.last_bid = std::max(summary.last_bid, message->bid);
            return;
        }
}

bool umsg_has_old_format(int uid) {
    return lib_exists(old_format_path(uid));
}

bool umsg_convert_format(int uid) {
    imsg("Converting to new instant message format for user %d\n", uid);
    umsg_summary& summary = umsg_change_summary(uid);
    summary.last_mid = std::max(summary.last_mid, user_value_int(uid, "last_msgid"));
    summary.last_bid = user_value_int(uid, "last_bid");
    const std::optional<int> count = convert_messages(uid);
    if (!count || !umsg_save_summary(uid)) return false;
    if (!mem_rename(old_format_path(uid), file_user_file(uid, "msg.old")))
        wmsg("Could not rename {%s}, whose messages have been converted\n", old_format_path(uid).c_str());
    pmsg("Converted %d messages to new format\n", *count);
    return true;
}

bool umsg_create_file_if_not_there(int uid) {
    lib_mkdir(old_format_path(uid));
    return lib_version_text_add_if_not_there(old_format_path(uid), old_format_version);
}

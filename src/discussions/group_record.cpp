/*
 * Converts a group between its fixed-size record in the file, the gdat in memory and lists of
 * named options, and answers questions about its flags, title and counts. gdat_encode and
 * gdat_decode work from the same offsets, and the option functions from the same table, g_info, so
 * both directions agree. Nothing is kept between calls; apart from the clock that the last-post
 * functions read, results depend on the arguments alone.
 */
#include "discussions/group_record.h"

#include <algorithm>
#include <climits>

#include "base/lib_time.h"
#include "base/safe.h"
#include "discussions/record_file.h"
#include "users/user_check.h"

namespace {

struct number_field {
    size_t offset;
    int32_t gdat::*value;
};

// These offsets are the file format: moving one would misread every stored group. A new int32_t
// field needs just a row here, as encoding and decoding both walk this table.
constexpr number_field number_fields[] = {
    {0, &gdat::hid},          {4, &gdat::gid},
    {8, &gdat::min},          {12, &gdat::max},
    {16, &gdat::tot},         {20, &gdat::fmin},
    {24, &gdat::fmax},        {28, &gdat::days},
    {32, &gdat::fdays},       {52, &gdat::upto},
    {56, &gdat::users},       {60, &gdat::thread_upto},
    {64, &gdat::nntp_offset}, {72, &gdat::first_not_accepted},
    {80, &gdat::ugroup},
};
// The flags have room from 36 to 51, since upto begins at 52, and the reserved bytes from 84 to
// the title, 212 - 84 = 128 of them.
constexpr size_t flags_at = 36, created_at = 68, last_post_at = 76, reserved_at = 84, title_at = 212;

constexpr int default_days = 10, chat_room_days = 1;

// The name is the key in a group_options list. uptodate and deleted have no row, so no option can
// set or clear them.
constexpr group_info_row g_info[] = {
    {"name", false},
    {"title", false},
    {"keywords", false},
    {"days", false},
    {"brief", false},
    {"isprivate", true, group_flag::isprivate},
    {"isnntp", true, group_flag::isnntp},
    {"ispull", true, group_flag::ispull},
    {"ispersistent", true, group_flag::ispersistent},
    {"isworld", true, group_flag::isworld},
    {"isadult", true, group_flag::isadult},
    {"isgroup", true, group_flag::isgroup},
    {"issports", true, group_flag::issports},
    {"ismusic", true, group_flag::ismusic},
    {"iscomputers", true, group_flag::iscomputers},
    {"isscience", true, group_flag::isscience},
    {"isfilm", true, group_flag::isfilm},
    {"issocial", true, group_flag::issocial},
    {"defaultpost", true, group_flag::defaultpost},
    {"ismoderated", true, group_flag::ismoderated},
    {"ispullonly", true, group_flag::ispullonly},
    {"isnntpname", true, group_flag::isnntpname},
    {"isratings", true, group_flag::isratings},
    {"isencrypted", true, group_flag::isencrypted},
};

}  // namespace

void group_flags::set(group_flag flag, bool on) {
    // Eight flags to a byte: flag number 10 is in byte 1 with bit 1 << 2, which is 4. The other
    // bits of the byte stay.
    uint8_t& byte = bytes[size_t(flag) / 8];
    const int bit = 1 << size_t(flag) % 8;
    byte = uint8_t(on ? byte | bit : byte & ~bit);
}

std::string gdat_encode(const gdat& group) {
    // The length is the same for every group, which lets group_setrec2 overwrite a record in
    // place.
    std::string record(gdat_size, '\0');
    for (const number_field& field : number_fields) record_put_int(record, field.offset, group.*field.value);
    record_put_int(record, created_at, group.created);
    record_put_int(record, last_post_at, group.last_post);
    std::ranges::copy(group.flags.bytes, &record[flags_at]);
    // Carried along unread, so that rewriting a group does not wipe them.
    std::ranges::copy(group.reserved, &record[reserved_at]);
    record_put_text(record, title_at, gdat_title_max, group.title);
    return record;
}

gdat gdat_decode(std::string_view bytes) {
    // Brought to full size first, because the reads below are at fixed offsets.
    const std::string record = record_of_size(bytes, gdat_size);
    gdat group;
    for (const number_field& field : number_fields) group.*field.value = record_get_int(record, field.offset);
    group.created = record_get_int(record, created_at);
    group.last_post = record_get_int(record, last_post_at);
    std::copy_n(&record[flags_at], group.flags.bytes.size(), group.flags.bytes.begin());
    std::copy_n(&record[reserved_at], group.reserved.size(), group.reserved.begin());
    group.title = record_get_text(record, title_at, gdat_title_max);
    return group;
}

// ---- What it is

bool group_ischat(const gdat& group) {
    // There is no flag for a chat room: a record without isgroup is one, and so is a gdat with no
    // flags set.
    return !group.flags.has(group_flag::isgroup);
}
bool group_isprivate(const gdat& group) {
    // Belonging to a ugroup makes it private even with the flag off.
    return group.flags.has(group_flag::isprivate) || group.ugroup > 0;
}
bool group_ispersistent(const gdat& group) {
    return group.flags.has(group_flag::ispersistent);
}
bool group_isworldwide(const gdat& group) {
    return group.flags.has(group_flag::isworld);
}
bool group_isuptodate(const gdat& group) {
    return group.flags.has(group_flag::uptodate);
}
bool group_isdeleted(const gdat& group) {
    return group.flags.has(group_flag::deleted);
}
bool group_isnntp(const gdat& group) {
    return group.flags.has(group_flag::isnntp);
}
bool group_ispull(const gdat& group) {
    return group.flags.has(group_flag::ispull);
}
bool group_ispullonly(const gdat& group) {
    return group.flags.has(group_flag::ispullonly);
}
bool group_isnews(const gdat& group) {
    return group_isnntp(group) || group_ispull(group) || group_ispullonly(group);
}
bool group_isnntp_name(const gdat& group) {
    // Decides how the title is split. A news group has its news name in front of the title; the
    // flag isnntpname gives one to a group that carries no news.
    return group_isnews(group) || group.flags.has(group_flag::isnntpname);
}
bool gdat_is_moderated(const gdat& group) {
    return group.flags.has(group_flag::ismoderated);
}
bool gdat_is_encrypted(const gdat& group) {
    return group.flags.has(group_flag::isencrypted);
}
void group_set_uptodate(gdat& group, bool on) {
    group.flags.set(group_flag::uptodate, on);
}

std::string gdat_just_title(const gdat& group) {
    // With a news name, "comp.misc Computers" gives "Computers" here and "comp.misc" from
    // gdat_nntp_name. Without one, the title is returned whole, blanks and all.
    return group_isnntp_name(group) ? std::string(str_cut(group.title, ' ').after) : group.title;
}

std::string gdat_nntp_name(const gdat& group) {
    return group_isnntp_name(group) ? std::string(str_cut(group.title, ' ').before) : "";
}

// ---- Its counts

std::string group_val(const gdat& group, int n) {
    // A count that may be out of date gets a question mark: 12 becomes "12?", and -3 in an
    // up-to-date group "0".
    return std::to_string(std::max(n, 0)) + (group_isuptodate(group) ? "" : "?");
}

int group_get_num_items_int(const gdat& group) {
    return std::max(group.tot, 0);
}

std::string group_get_num_users(const gdat& group) {
    return group_val(group, group.users);
}

int group_get_num_new_int(const gdat& group, int last_seen) {
    // Numbers may have gaps, so the difference is capped by the items there are: max 120, last
    // seen 100 and tot 15 give 15. A last_seen beyond max gives 0. The subtraction is in 64 bits,
    // so extreme values cannot overflow.
    return int(std::clamp<int64_t>(int64_t{group.max} - last_seen, 0, group_get_num_items_int(group)));
}

int slave_encode_last_post(const gdat& group) {
    // Gives an age in seconds, so the two servers' clocks need not agree. 0 is kept for "no post",
    // hence at least 1 for a post of this very second or one dated in the future.
    return group.last_post < 1 ? 0 : int(std::clamp<time_t>(time_now() - group.last_post, 1, INT_MAX));
}

time_t slave_decode_last_post(int age_s) {
    // The receiver takes the age from its own clock: 90 becomes the time 90 seconds ago. At least
    // 1, since a last_post below 1 reads as no post.
    return age_s <= 0 ? 0 : std::max<time_t>(time_now() - age_s, 1);
}

// ---- Options

const std::string& group_option(const group_options& options, std::string_view name) {
    // Static, because a reference is returned. A found value lives as long as the caller's list.
    // Absent and empty look the same to callers.
    static const std::string absent;
    const auto found = options.find(name);
    return found == options.end() ? absent : found->second;
}

std::span<const group_info_row> group_info() {
    return g_info;
}

group_flags bmp_fromlist(const group_options& options) {
    group_flags flags;
    // Any text turns the flag on, even "0"; only an absent or empty option leaves it off.
    for (const group_info_row& row : g_info)
        if (row.is_flag && !group_option(options, row.name).empty()) flags.set(row.flag);
    return flags;
}

void gdat_fromlist(gdat& group, const group_options& options) {
    // Flags in the table are also cleared when their option is missing, as a browser does not send
    // an unticked checkbox. The rest of the flags stay as they were.
    for (const group_info_row& row : g_info)
        if (row.is_flag) group.flags.set(row.flag, !group_option(options, row.name).empty());
    const int days = str_to_int(group_option(options, "days"));
    // Needs the flags set above, because group_ischat reads one of them. A chat room gets 1 day
    // whatever was asked; a discussion gets 30 for "30" and 10 for "0".
    group.days = group.fdays = group_ischat(group) ? chat_room_days : days > 0 ? days : default_days;
    group.ugroup = str_to_int(group_option(options, "ugroup"));
}

group_options list_from_bmp(const group_flags& flags) {
    group_options options;
    // An option is listed only for a flag that is on, so bmp_fromlist turns the list back into the
    // same flags, except those without a row.
    for (const group_info_row& row : g_info)
        if (row.is_flag && flags.has(row.flag)) options[row.name] = "checked";
    return options;
}

group_options group_tolist(const gdat& group) {
    using std::to_string;
    return {{"hid", to_string(group.hid)},        {"gid", to_string(group.gid)},   {"min", to_string(group.min)},
            {"max", to_string(group.max)},        {"tot", to_string(group.tot)},   {"fmin", to_string(group.fmin)},
            {"fmax", to_string(group.fmax)},      {"days", to_string(group.days)}, {"fdays", to_string(group.fdays)},
            {"flags", flags_to_str(group.flags)}, {"title", group.title}};
}

std::string flags_to_str(const group_flags& flags) {
    std::string text;
    for (const uint8_t byte : flags.bytes) text += std::to_string(byte) + ' ';
    // Drops the blank after the last number; the bytes are in decimal, as in "5 0 16".
    text.pop_back();
    return text;
}

std::string flags_show(const group_flags& flags) {
    std::string text;
    for (const unsigned byte : flags.bytes) text += str_format("%x ", byte);
    return text;
}

std::string group_info_clean(std::string_view text) {
    // The two strings go in pairs by position and must stay equally long. "a=b|c" becomes "a:b!c",
    // a tab becomes a blank, and a line break a tab. Tabs in the result therefore stand for line
    // breaks alone.
    constexpr std::string_view unfit = "=|\t\r\n", instead = ":! \t\t";
    if (text.empty()) return "(none)";
    std::string clean(text);
    for (char& c : clean)
        if (const size_t which = unfit.find(c); which != unfit.npos) c = instead[which];
    return clean;
}

bool group_title_valid(std::string_view title) {
    // The length is in bytes, and a title of exactly group_title_max still fits.
    return title.size() <= group_title_max && user_field_isvalid(title, "\\\"'<>;");
}

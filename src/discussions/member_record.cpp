#include "discussions/member_record.h"

#include <algorithm>

#include "discussions/record_file.h"

namespace {

constexpr int64_t window_marks = 1024;
constexpr int64_t highest_top = INT32_MAX / 8 * 8;
constexpr int bits_per_rating = 3;

struct flag_field {
    size_t offset;
    bool member_struct::*value;
};
constexpr flag_field flag_fields[] = {
    {20, &member_struct::send_im},      {22, &member_struct::auto_open},  {23, &member_struct::declined},
    {28, &member_struct::can_post},     {29, &member_struct::can_add},    {30, &member_struct::can_mod},
    {31, &member_struct::banned},       {32, &member_struct::sendmail},   {33, &member_struct::is_explicit},
    {34, &member_struct::delete_it},    {35, &member_struct::subscribed}, {36, &member_struct::temporary},
    {37, &member_struct::read_default}, {38, &member_struct::moderator},
};

struct window_field {
    size_t offset;
    mark_window member_struct::*value;
};
constexpr window_field window_fields[] = {
    {200, &member_struct::read},
    {332, &member_struct::rating},
    {464, &member_struct::watch},
    {596, &member_struct::ignore},
};

constexpr size_t hid_at = 4, uid_at = 8, min_rating_at = 21, mark_time_at = 24, display_at = 39, email_at = 99;

int32_t top_for(int64_t n) {
    return int32_t(std::clamp<int64_t>((n + 7) / 8 * 8, 0, highest_top));
}

void slide_up(mark_window& window, int32_t new_top) {
    const int64_t shift = std::min<int64_t>((int64_t{new_top} - window.top) / 8, int64_t(window.bits.size()));
    std::shift_right(window.bits.begin(), window.bits.end(), shift);
    std::fill_n(window.bits.begin(), shift, 0);
    window.top = new_top;
}

}  // namespace

bool mark_window_set(mark_window& window, int64_t n, bool on) {
    if (n < 0 || n > highest_top) return false;
    if (n > window.top) slide_up(window, top_for(n));
    const int64_t depth = window.top - n;
    if (depth >= window_marks) return false;
    uint8_t& byte = window.bits[size_t(depth / 8)];
    byte = uint8_t(on ? byte | 1 << depth % 8 : byte & ~(1 << depth % 8));
    return true;
}

bool mark_window_get(const mark_window& window, int64_t n, bool if_below) {
    const int64_t depth = window.top - n;
    if (depth < 0) return false;
    return depth >= window_marks ? if_below : window.bits[size_t(depth / 8)] >> depth % 8 & 1;
}

std::string member_encode(const member_struct& member) {
    std::string record(member_size, '\0');
    record_put_int(record, hid_at, member.hid);
    record_put_int(record, uid_at, member.uid);
    record[min_rating_at] = char(member.min_rating);
    record_put_int(record, mark_time_at, member.mark_time);
    record_put_text(record, display_at, member_display_max, member.display);
    record_put_text(record, email_at, member_email_max, member.email);
    for (const flag_field& field : flag_fields) record[field.offset] = member.*field.value;
    for (const window_field& field : window_fields) {
        record_put_int(record, field.offset, (member.*field.value).top);
        std::ranges::copy((member.*field.value).bits, &record[field.offset + 4]);
    }
    return record;
}

member_struct member_decode(std::string_view bytes) {
    const std::string record = record_of_size(bytes, member_size);
    member_struct member;
    member.hid = record_get_int(record, hid_at);
    member.uid = record_get_int(record, uid_at);
    member.min_rating = int8_t(record[min_rating_at]);
    member.mark_time = record_get_int(record, mark_time_at);
    member.display = record_get_text(record, display_at, member_display_max);
    member.email = record_get_text(record, email_at, member_email_max);
    for (const flag_field& field : flag_fields) member.*field.value = record[field.offset] != 0;
    for (const window_field& field : window_fields) {
        mark_window& window = member.*field.value;
        window.top = record_get_int(record, field.offset);
        std::copy_n(&record[field.offset + 4], window.bits.size(), window.bits.begin());
    }
    return member;
}

bool member_struct_get_read(const member_struct& member, int n) {
    return mark_window_get(member.read, n, member.read_default);
}

bool member_struct_set_read(member_struct& member, int n, bool read) {
    return mark_window_set(member.read, n, read);
}

void member_struct_set_read_all(member_struct& member, int n, bool read) {
    member.read_default = read;
    member.read.top = top_for(n);
    member.read.bits.fill(read ? 0xFF : 0);
    member.read.bits[0] &= uint8_t(0xFF << std::clamp<int64_t>(int64_t{member.read.top} - n, 0, 8));
}

// The highest bit of the stars comes first.
int member_struct_get_rating(const member_struct& member, int n) {
    int stars = 0;
    for (int bit = 0; bit < bits_per_rating; bit++)
        stars = stars * 2 + mark_window_get(member.rating, int64_t{n} * bits_per_rating + bit);
    return stars;
}

bool member_struct_set_rating(member_struct& member, int n, int stars) {
    mark_window changed = member.rating;
    for (int bit = 0; bit < bits_per_rating; bit++)
        if (!mark_window_set(changed, int64_t{n} * bits_per_rating + bit, stars >> (bits_per_rating - 1 - bit) & 1))
            return false;
    member.rating = changed;
    return true;
}

bool member_struct_get_watching(const member_struct& member, int thread_id) {
    return mark_window_get(member.watch, thread_id);
}

bool member_struct_get_ignoring(const member_struct& member, int thread_id) {
    return mark_window_get(member.ignore, thread_id);
}

group_choices member_choices(const member_struct& member) {
    return {member.sendmail, member.send_im, member.auto_open, member.delete_it};
}

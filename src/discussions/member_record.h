// member_record.h: what a group knows of one user: his rights, his choices and his marks; its 728 bytes in
// members.dat (docs/formats.md). Only values are handled here; the records themselves are in member.h.
#pragma once

#include <array>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

// One bit for each of the 1,024 numbers up to `top`. Marking a higher one moves the window, and the lowest fall out.
struct mark_window {
    int32_t top = 0;                     // a multiple of 8
    std::array<uint8_t, 128> bits = {};  // bit 0 of byte 0 is `top` itself

    bool operator==(const mark_window&) const = default;
};

bool mark_window_set(mark_window& window, int64_t n, bool on);  // false: n lies below it, or cannot be a number
bool mark_window_get(const mark_window& window, int64_t n, bool if_below = false);

constexpr size_t member_size = 728;
constexpr size_t member_display_max = 59, member_email_max = 99;

struct member_struct {
    int32_t hid = 0, uid = 0;
    std::string display, email;

    bool can_post = false;
    bool can_add = false;  // members
    bool can_mod = false;  // change the group; he moderates too
    bool moderator = false;
    bool banned = false;

    bool subscribed = false;
    bool sendmail = false, send_im = false, auto_open = false;
    bool declined = false;  // a user of ours who has left or switched notices off: only he switches them on again
    int8_t min_rating = 0;  // his lists leave out what is rated lower

    bool is_explicit = false;  // his rights were set, and are not just the group's defaults
    bool delete_it = false;    // he has left; the record waits for the daily clean-up
    bool temporary = false;    // he never joined: the record only holds his marks, and gives him no right

    time_t mark_time = 0;       // of his last mark
    bool read_default = false;  // for the items below the window `read`
    mark_window read;
    mark_window rating;         // three bits for each item
    mark_window watch, ignore;  // by the number of a thread's first item

    bool operator==(const member_struct&) const = default;
};

std::string member_encode(const member_struct& member);  // member_size bytes
member_struct member_decode(std::string_view bytes);     // takes any bytes; those that are missing count as zero

// ---- His marks. A setter is false when the number lies below the window.

bool member_struct_get_read(const member_struct& member, int n);
bool member_struct_set_read(member_struct& member, int n, bool read);
void member_struct_set_read_all(member_struct& member, int n, bool read);  // up to n; all later ones are unread
int member_struct_get_rating(const member_struct& member, int n);          // stars; 0: he has not rated it
bool member_struct_set_rating(member_struct& member, int n, int stars);
bool member_struct_get_watching(const member_struct& member, int thread_id);
bool member_struct_get_ignoring(const member_struct& member, int thread_id);

// ---- What a user chooses for a group. It is kept in his member record and in his subscription (sub.h).

struct group_choices {
    bool sendmail = false;   // new articles come by mail
    bool send_im = false;    // and as instant messages
    bool auto_open = false;  // it opens when he logs in
    bool delete_it = false;  // he leaves it
};
group_choices member_choices(const member_struct& member);

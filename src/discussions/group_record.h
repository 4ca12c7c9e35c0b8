// group_record.h: the record of a discussion group or chat room, its options, and its 312 bytes in groups.dat and on
// the server link (docs/formats.md). Only values are handled here; the records themselves are in group_index.h.
#pragma once

#include <array>
#include <cstdint>
#include <ctime>
#include <span>
#include <string>
#include <string_view>

#include "base/lib_text.h"

enum class group_flag {
    isprivate = 0,
    isnntp = 1,   // offered by our news server
    ispull = 2,   // exchanged with the upstream news server
    isworld = 3,  // shared with the other servers
    isadult = 4,
    isgroup = 5,   // a discussion; without it, a chat room
    issports = 6,  // the six categories
    ismusic = 7,
    iscomputers = 8,
    isscience = 9,
    isfilm = 10,
    issocial = 11,
    ispersistent = 12,  // a chat room that stays when it is empty
    uptodate = 13,      // the counters are current: always for ours, for another's while its server is heard
    deleted = 14,
    defaultpost = 15,  // new members, and strangers in a public group, may post
    ismoderated = 16,
    ispullonly = 17,  // pulled from upstream, but our posts stay here
    isnntpname = 18,  // the title begins with a news name
    isratings = 19,
    isencrypted = 20,
    named_by_admin = 21,  // an administrator gave it its news name
};

struct group_flags {
    std::array<uint8_t, 16> bytes = {};  // bit n is bit n % 8 of byte n / 8

    bool has(group_flag flag) const { return bytes[size_t(flag) / 8] >> size_t(flag) % 8 & 1; }
    void set(group_flag flag, bool on = true);
    bool operator==(const group_flags&) const = default;
};

constexpr size_t gdat_size = 312;
constexpr size_t gdat_title_max = 99;   // bytes, for both parts together
constexpr size_t group_title_max = 80;  // for the plain title

struct gdat {
    int32_t hid = 0, gid = 0;           // the server that owns it, and its id there, which is never used again
    int32_t min = 0, max = 0, tot = 0;  // first item kept (0: there never was one), last given out, and how many
    int32_t fmin = 0, fmax = 0;         // the ids of its files, likewise
    int32_t days = 0, fdays = 0;        // until items and files expire
    group_flags flags;
    int32_t upto = 0;         // the upstream article number at which the news pull goes on
    int32_t users = 0;        // present now
    int32_t thread_upto = 0;  // the item up to which the news pull has threaded
    int32_t nntp_offset = 0;  // by how much the news server's article numbers run ahead of the item numbers
    time_t created = 0;
    int32_t first_not_accepted = 0;  // the first item that waits for a moderator, or 0
    time_t last_post = 0;
    int32_t ugroup = 0;                   // the user group to which it is restricted, or 0
    std::array<char, 128> reserved = {};  // written back as it was read
    std::string title;                    // "news.name Plain title": see gdat_just_title and gdat_nntp_name

    bool operator==(const gdat&) const = default;
};

std::string gdat_encode(const gdat& group);  // gdat_size bytes
gdat gdat_decode(std::string_view bytes);    // takes any bytes; those that are missing count as zero

// ---- What it is

bool group_ischat(const gdat& group);
bool group_isprivate(const gdat& group);  // by its option, or by being restricted to a user group
bool group_ispersistent(const gdat& group);
bool group_isworldwide(const gdat& group);
bool group_isuptodate(const gdat& group);
bool group_isdeleted(const gdat& group);
bool group_isnntp(const gdat& group);
bool group_ispull(const gdat& group);
bool group_ispullonly(const gdat& group);
bool group_isnews(const gdat& group);       // any of the last three
bool group_isnntp_name(const gdat& group);  // its title has both parts
bool gdat_is_moderated(const gdat& group);
bool gdat_is_encrypted(const gdat& group);
void group_set_uptodate(gdat& group, bool on);

std::string gdat_just_title(const gdat& group);
std::string gdat_nntp_name(const gdat& group);  // "" when it has none

// ---- Its counts, as pages show them

std::string group_val(const gdat& group, int n);  // "12"; "12?" while the record is not up to date
int group_get_num_items_int(const gdat& group);
std::string group_get_num_users(const gdat& group);
int group_get_num_new_int(const gdat& group, int last_seen);

// The last post travels to other servers and to desktop clients as an age, so that the clocks need not agree.
int slave_encode_last_post(const gdat& group);  // 0 without a post, else at least 1
time_t slave_decode_last_post(int age_s);

// ---- Options, as a form has them: by name, and a flag is on when its value is not empty.

using group_options = text_map<std::string>;

const std::string& group_option(const group_options& options, std::string_view name);  // "" when it is absent

struct group_info_row {
    const char* name;  // of the form's field and the template's variable
    bool is_flag;
    group_flag flag;
};
std::span<const group_info_row> group_info();  // the fields that the form of a group may have

group_flags bmp_fromlist(const group_options& options);
// Sets the flags of group_info, days, fdays and ugroup. Any other flag stays as it is.
void gdat_fromlist(gdat& group, const group_options& options);
group_options list_from_bmp(const group_flags& flags);  // "checked" for each that is on
group_options group_tolist(const gdat& group);       // hid, gid, min, max, tot, fmin, fmax, days, fdays, flags, title
std::string flags_to_str(const group_flags& flags);  // "33 0 1 0 ..."
std::string flags_show(const group_flags& flags);    // in hexadecimal, for logs

std::string group_info_clean(std::string_view text);  // fit for storing; "(none)" for the empty text
bool group_title_valid(std::string_view title);

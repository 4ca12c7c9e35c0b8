// uinfo.h: the record of one user, of this server or another, and of one permission group.
//
// A Uinf is a plain value. The records that user_table.h finds are the table's; to change a user, save a copy:
//
//     Uinf changed = *user;
//     uinfo_sets(changed, user_text::email, address);
//     if (!uinfo_save(changed, true)) ...
//
// The numbers of the fields are stored in users.dat. What each field is called, how long it may be and who may see
// or change it stands in user_fields.h.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

#include "base/emsg.h"

enum class user_text {
    user = 0,  // the login name, in lower case
    pass = 1,  // in the clear in memory, scrambled on disk
    email = 2,
    name = 3,  // the person's full name
    display = 4,
    hello = 5,
    country = 6,
    city = 7,
    quota = 8,
    phone = 9,
    fax = 10,
    address = 11,
    state = 12,
    zip_code = 13,
    email_home = 14,
    phone_home = 15,
    fax_home = 16,
    custom0 = 17,  // and so on to
    custom9 = 26,
    language = 27,
    last_ip = 28,
    status_message = 29,
    certificate = 30,
    communicate_with = 31,  // the user groups to which he is restricted
};

enum class user_int {
    birthday = 0,    // a packed mydate
    update_num = 1,  // counts the saved changes
    gender = 2,      // 0 not specified, 1 male, 2 female
    last_online = 3,
    details_visible = 4,  // a user_audience
    messages_from = 5,    // a user_audience
    permissions = 6,      // the id of his permission group
    file_quota_used = 7,
    last_used = 8,
    template_set = 9,
    ads_seen = 10,
    ads_clicked = 11,
    last_ad_clicked_at = 12,
    time_diff = 13,  // the seconds that his clock is ahead of ours
    last_online_real = 14,
    show_features = 15,
    total_posts = 16,
    total_posts_rated = 17,
    total_rating_value = 18,
    total_rating_count = 19,
};

// Files and forms write "f_" before these names. Flags 0 to 6 are kept but mean nothing.
enum class user_flag {
    create_chats = 7,
    create_groups = 8,
    root = 9,
    master_ok = 10,  // the master server has confirmed this update_num
    deleted = 11,
    broadcast = 12,
    create_global_groups = 13,
    create_global_chats = 14,
    can_modify_account = 15,
    local_visible = 16,  // other servers are told that he is deleted
    done_setup = 17,
    banned = 18,
    is_default = 19,  // "f_default", of a permission group
    create_ugroups = 20,
    ugroups_others_find = 21,
    ugroups_all_others_find = 22,
    ugroups_others_see = 23,
    is_guest = 24,
    is_exempt = 25,
    delete_articles = 26,
    prevent_posting = 27,
    modify_every_group = 28,
    modify_every_group_users = 29,
};

enum class user_flag2 {
    internal_auth_user = 0,  // his password is ours to check; of a permission group: it is for invited users
    invite_create_accounts = 1,
    is_cached = 2,  // a copy of a user of another server who works through this one
    is_never_logged_in = 3,
    disable_jabber = 4,
    disable_chat_rooms = 5,
    disable_discussions = 6,
    disable_user_groups = 7,
    disable_instant_messages = 8,
    disable_todo_feature = 9,
    move_articles = 10,
};

constexpr int user_text_count = 32;
constexpr int user_int_count = 20;
constexpr int user_flag_count = 30;
constexpr int user_flag2_count = 11;

// These stand in flags2 too, but are no fields.
constexpr uint32_t email_was_taken = 1u << 30;     // another account of ours had his e-mail address when he entered it
constexpr uint32_t full_name_is_given = 1u << 28;  // though it equals the display name, with which it goes otherwise
// Bit 29 is spent: records may have it, and it means nothing.

enum class user_audience { everyone = 0, local_users_and_friends = 1, friends = 2, local_users = 3, nobody = 4 };

constexpr int uinfo_version = 4;
constexpr int uinfo_state_offline = 1;
constexpr std::string_view external_password = "extauthed";  // stands in for a password that is held elsewhere

// The texts of one record. Most users have the same seven and hardly any other, so only those seven take room when
// they are empty. A text never moves: a reference to it lasts as long as the record.
class user_texts {
public:
    const std::string& operator[](int n) const { return common_slot(n) >= 0 ? common_[common_slot(n)] : rare(n); }
    void set(int n, std::string_view text);

private:
    static constexpr int common_slot(int n) {  // negative for a rare text
        if (n == int(user_text::language)) return 5;
        if (n == int(user_text::last_ip)) return 6;
        return n <= int(user_text::display) ? n : -1;
    }
    const std::string& rare(int n) const;

    std::array<std::string, 7> common_;
    std::map<int, std::string> rare_;
};

struct Uinf {
    int32_t version = uinfo_version;
    int32_t hid = 0, uid = 0;  // for a permission group, uid is the group's id
    uint32_t flags = 0, flags2 = 0;
    int32_t state = uinfo_state_offline;  // his presence
    user_texts strs;
    std::array<int32_t, user_int_count> ints{};
    uint32_t hide_strs = 0, hide_ints = 0, hide_flags = 0, hide_flags2 = 0;  // bit n: others are not sent field n
    static_assert(user_text_count <= 32 && user_int_count <= 32 && user_flag_count <= 32 && user_flag2_count <= 32,
                  "a field without a bit here could not be hidden");

    bool pass_changed = false;  // set by a form, until the external authentication program has been told
    int32_t line_size = 0;      // of his line in users.dat, with its LF; 0: he has none
    int64_t file_pos = 0;
};

// The argument of whatever only reads a record: pass the record, a pointer to it, or null. Nobody reads as "", 0 and
// false, and has no rights.
class maybe_user {
public:
    maybe_user(const Uinf* user) : user_(user) {}
    maybe_user(const Uinf& user) : user_(&user) {}

    explicit operator bool() const { return user_ != nullptr; }
    const Uinf& operator*() const { return *user_; }
    const Uinf* operator->() const { return user_; }

private:
    const Uinf* user_;
};

// ---- By number, for loops over the field tables. A number out of range reads as empty and cannot be set.

const std::string& uinfo_get_num(maybe_user u, int n);
int uinfo_geti_num(maybe_user u, int n);
bool uinfo_getf_num(maybe_user u, int n);
bool uinfo_getf2_num(maybe_user u, int n);

// The same, but a field that comes from the permission group is read there.
const std::string& uinfo_get_num_pgroup(maybe_user u, int n);
int uinfo_geti_num_pgroup(maybe_user u, int n);
bool uinfo_getf_num_pgroup(maybe_user u, int n);
bool uinfo_getf2_num_pgroup(maybe_user u, int n);

// Every setter is true when the value has changed. A text is cut to one byte less than its field's max_len.
bool uinfo_set_num(Uinf& u, int n, std::string_view text);
bool uinfo_seti_num(Uinf& u, int n, int value);
bool uinfo_setf_num(Uinf& u, int n, bool on);
bool uinfo_setf2_num(Uinf& u, int n, bool on);

// ---- By constant

const std::string& uinfo_gets(maybe_user u, user_text field);
int uinfo_geti(maybe_user u, user_int field);
bool uinfo_getf(maybe_user u, user_flag flag);
bool uinfo_getf2(maybe_user u, user_flag2 flag);

bool uinfo_sets(Uinf& u, user_text field, std::string_view text);
bool uinfo_seti(Uinf& u, user_int field, int64_t value);  // takes a time_t too; 32 bits are kept
bool uinfo_setf(Uinf& u, user_flag flag, bool on);
bool uinfo_setf2(Uinf& u, user_flag2 flag, bool on);
void uinfo_inc_int_by(Uinf& u, user_int field, int by);  // stops at the ends of the range
void uinfo_inc_int(Uinf& u, user_int field);

// ---- By the name that files and forms use

// Which texts switch a flag on.
enum class flag_truth {
    any_text,  // all, also "0": a form sends a box only when it is ticked
    letters,   // those that begin with 1, t or T
    external,  // those that begin with 1, and the external authentication program's word for true
};

// Also "hid" and "uid", but no flag2. True when something has changed.
bool uinfo_set2(Uinf& u, std::string_view name, std::string_view text, flag_truth truth);
bool uinfo_set(Uinf& u, std::string_view name, std::string_view text);  // with flag_truth::any_text

// ---- What is asked most

const std::string& uinfo_user(maybe_user u);
const std::string& uinfo_email(maybe_user u);
const std::string& uinfo_name(maybe_user u);
const std::string& uinfo_display(maybe_user u);
std::string uinfo_display_guest_translate(maybe_user u);  // a guest is "Guest 12" in the current language
int uinfo_gender(maybe_user u);
int uinfo_age(maybe_user u);  // whole years; -1 without a birthday
bool uinfo_deleted(maybe_user u);
bool uinfo_gone(maybe_user u);  // deleted indeed: other servers also say so of those who only hide from us
bool uinfo_is_guest(maybe_user u);
bool uinfo_is_local(maybe_user u);  // his account is on this server

// ---- Whole records

// Fills in what a new account of this server starts with, in the current language and template set. Without `all`,
// user name, display name, birthday and details_visible stay.
void uinfo_defaults2(Uinf& u, bool all);
void uinfo_defaults(Uinf& u);
Uinf uinfo_new_user();  // the defaults and the next user id, which is spent whether or not he is saved

// A copy that has no line in users.dat. Without `full`, its only fields are user name, display name, update_num and
// last_online.
Uinf uinfo_dup2(const Uinf& u, bool full);
Uinf uinfo_dup(const Uinf& u);

// Gives a record of the table the ids, fields and masks of another. Its presence and its place in the file stay.
void uinfo_zdup_changed(Uinf& stored, const Uinf& changed);

void uinfo_showf(const Uinf& u, print_fn print);  // one line for each field; never the password
void uinfo_show(const Uinf& u);                   // into the debug log

/*
 * Reads and changes the fields of a user record, and builds, copies and prints whole records.
 * Access by constant or by name ends in the functions that take a number; these check the range or
 * fall back to an empty value, so the other layers need no check of their own. Setters alter only
 * the record they are given and answer whether its value differs from before, so a refused number
 * looks the same as an unchanged value. A new record gets its defaults first and its user id
 * afterwards.
 */
#include "users/uinfo.h"

#include <algorithm>
#include <utility>

#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/ini.h"
#include "users/ex_auth.h"
#include "users/pgroups.h"
#include "users/user_create.h"
#include "users/user_fields.h"
#include "web/lang.h"

namespace {

// Getters return references, so a missing text needs an object that outlives the call.
const std::string no_text;

// The rights that a setting gives to every new user.
constexpr struct {
    setting given;
    user_flag right;
} site_rights[] = {
    {setting::user_discussions, user_flag::create_groups},
    {setting::user_chats, user_flag::create_chats},
    {setting::user_global_discussions, user_flag::create_global_groups},
    {setting::user_modify_account, user_flag::can_modify_account},
    {setting::user_global_chats, user_flag::create_global_chats},
    {setting::user_broadcasts, user_flag::broadcast},
};

constexpr bool within(int n, int count) {
    return n >= 0 && n < count;
}

// The exchange stores the value and hands back the old one for the comparison: 5 over 3 gives
// true, 5 over 5 gives false.
bool set_number(int32_t& field, int value) {
    return std::exchange(field, value) != value;
}

bool set_bit(uint32_t& word, int n, bool on) {
    // The XOR below flips the bit whatever it is, so it may be reached only when the bit differs
    // from what is wanted.
    if (uflag_is_set(word, n) == on) return false;
    word ^= flag_bit(n);
    return true;
}

// The record in which field n of a table is to be read.
maybe_user holder(maybe_user u, std::span<const user_field_def> table, int n) {
    // A number outside the table must not index it. The record is then returned as it came, and
    // the getter that follows answers with an empty value.
    return u && within(n, table.size()) && table[n].pgroup ? user_get_pgroup(u) : u;
}

// The external word has to match as a whole, whereas a leading 1 is enough for every kind: "1x" is
// true, and so is "10". With any_text even an empty text is true.
bool is_true(std::string_view text, flag_truth truth) {
    if (truth == flag_truth::any_text || text.starts_with('1')) return true;
    return truth == flag_truth::external ? text == uinfo_ext_auth_true_word() : lib_stri_begins_with(text, "t");
}

}  // namespace

// An empty rare text gets no entry of its own. If there is an entry already, it is emptied and not
// erased, because references to it may still be held.
void user_texts::set(int n, std::string_view text) {
    if (common_slot(n) >= 0)
        common_[common_slot(n)] = text;
    else if (!text.empty() || rare_.contains(n))
        rare_[n] = text;
}

const std::string& user_texts::rare(int n) const {
    // A lookup with find adds nothing to the map, so reading a rare text costs no room.
    const auto found = rare_.find(n);
    return found == rare_.end() ? no_text : found->second;
}

// ---- By number

const std::string& uinfo_get_num(maybe_user u, int n) {
    // No range check is needed: a number outside the table has no common slot and goes to the rare
    // texts, where uinfo_set_num never puts one, so the answer is empty.
    return u ? u->strs[n] : no_text;
}
int uinfo_geti_num(maybe_user u, int n) {
    // Unlike the texts, the integers are a plain array without a fallback, so the range has to be
    // checked before the index.
    return u && within(n, user_int_count) ? u->ints[n] : 0;
}
bool uinfo_getf_num(maybe_user u, int n) {
    return u && within(n, user_flag_count) && uflag_is_set(u->flags, n);
}
bool uinfo_getf2_num(maybe_user u, int n) {
    return u && within(n, user_flag2_count) && uflag_is_set(u->flags2, n);
}

const std::string& uinfo_get_num_pgroup(maybe_user u, int n) {
    return uinfo_get_num(holder(u, u_info_str, n), n);
}
int uinfo_geti_num_pgroup(maybe_user u, int n) {
    return uinfo_geti_num(holder(u, u_info_int, n), n);
}
bool uinfo_getf_num_pgroup(maybe_user u, int n) {
    return uinfo_getf_num(holder(u, u_info_flags, n), n);
}
bool uinfo_getf2_num_pgroup(maybe_user u, int n) {
    return uinfo_getf2_num(holder(u, u_info_flags2, n), n);
}

bool uinfo_set_num(Uinf& u, int n, std::string_view text) {
    if (!within(n, user_text_count)) return false;
    text = utf8_cut(text, u_info_str[n].max_len - 1);
    // The comparison comes after the cut. With a max_len of 5 and "abcd" stored, "abcdef" is cut
    // to "abcd" and counts as no change.
    if (text == u.strs[n]) return false;
    u.strs.set(n, text);
    return true;
}
bool uinfo_seti_num(Uinf& u, int n, int value) {
    return within(n, user_int_count) && set_number(u.ints[n], value);
}
bool uinfo_setf_num(Uinf& u, int n, bool on) {
    return within(n, user_flag_count) && set_bit(u.flags, n, on);
}
bool uinfo_setf2_num(Uinf& u, int n, bool on) {
    return within(n, user_flag2_count) && set_bit(u.flags2, n, on);
}

// ---- By constant

const std::string& uinfo_gets(maybe_user u, user_text field) {
    return uinfo_get_num(u, int(field));
}
int uinfo_geti(maybe_user u, user_int field) {
    return uinfo_geti_num(u, int(field));
}
bool uinfo_getf(maybe_user u, user_flag flag) {
    return uinfo_getf_num(u, int(flag));
}
bool uinfo_getf2(maybe_user u, user_flag2 flag) {
    return uinfo_getf2_num(u, int(flag));
}

bool uinfo_sets(Uinf& u, user_text field, std::string_view text) {
    return uinfo_set_num(u, int(field), text);
}
bool uinfo_seti(Uinf& u, user_int field, int64_t value) {
    // A value beyond 32 bits wraps and is not clamped: 2147483648 is stored as -2147483648.
    return uinfo_seti_num(u, int(field), static_cast<int32_t>(value));
}
bool uinfo_setf(Uinf& u, user_flag flag, bool on) {
    return uinfo_setf_num(u, int(flag), on);
}
bool uinfo_setf2(Uinf& u, user_flag2 flag, bool on) {
    return uinfo_setf2_num(u, int(flag), on);
}
void uinfo_inc_int_by(Uinf& u, user_int field, int by) {
    // The sum is made in 64 bits, so it can't overflow before it is clamped. 2147483647 plus 1
    // stays 2147483647, where the cast in uinfo_seti alone would make it negative.
    uinfo_seti(u, field, std::clamp<int64_t>(int64_t{uinfo_geti(u, field)} + by, INT32_MIN, INT32_MAX));
}
void uinfo_inc_int(Uinf& u, user_int field) {
    uinfo_inc_int_by(u, field, 1);
}

// ---- By name

bool uinfo_set2(Uinf& u, std::string_view name, std::string_view text, flag_truth truth) {
    // The two ids are members of the record and not entries of its field arrays, so they are
    // handled before the name is looked up.
    if (name == "hid") return set_number(u.hid, str_to_int(text));
    if (name == "uid") return set_number(u.uid, str_to_int(text));
    const user_field* field = user_field_find(name);
    // An unknown name is no error: the caller gets the same false as for a value that has not
    // changed.
    if (!field || field->kind == field_kind::flag2) return false;
    if (field->kind == field_kind::flag) return uinfo_setf_num(u, field->number, is_true(text, truth));
    return uinfo_field_set(u, *field, text);
}

bool uinfo_set(Uinf& u, std::string_view name, std::string_view text) {
    // Any text switches a flag on, so a flag can't be switched off this way, not even with "0".
    // Whoever reads stored values needs uinfo_set2 with another flag_truth.
    return uinfo_set2(u, name, text, flag_truth::any_text);
}

// ---- What is asked most

const std::string& uinfo_user(maybe_user u) {
    return uinfo_gets(u, user_text::user);
}
const std::string& uinfo_email(maybe_user u) {
    return uinfo_gets(u, user_text::email);
}
const std::string& uinfo_name(maybe_user u) {
    return uinfo_gets(u, user_text::name);
}
const std::string& uinfo_display(maybe_user u) {
    return uinfo_gets(u, user_text::display);
}
int uinfo_gender(maybe_user u) {
    return uinfo_geti(u, user_int::gender);
}
bool uinfo_deleted(maybe_user u) {
    return uinfo_getf(u, user_flag::deleted);
}
bool uinfo_gone(maybe_user u) {
    // Null reads as not deleted and leaves here, so the record may be used directly below. For a
    // local user the deleted flag alone decides.
    if (!uinfo_deleted(u) || uinfo_is_local(u)) return uinfo_deleted(u);
    const int hides = int(user_flag::local_visible);
    // A remote user marked deleted counts as gone only if neither the local_visible flag nor its
    // hide bit is set. Either one means that his server may merely be hiding him.
    return !uflag_is_set(u->flags, hides) && !uflag_is_set(u->hide_flags, hides);
}
bool uinfo_is_guest(maybe_user u) {
    return uinfo_getf(u, user_flag::is_guest);
}
bool uinfo_is_local(maybe_user u) {
    return u && u->hid == host_id();
}

std::string uinfo_display_guest_translate(maybe_user u) {
    if (!uinfo_is_guest(u)) return uinfo_display(u);
    const std::string_view name = uinfo_user(u);
    const size_t digits = name.find_first_of("0123456789");
    // This has to come before the substr below, which throws when it starts at npos.
    if (digits == name.npos) return lang_get("Guest");  // the template of the others
    // The number is read from the first digit on, so "guest12" yields 12 behind the translated
    // word.
    return str_format("%s %d", lang_get("Guest"), str_to_int(name.substr(digits)));
}

int uinfo_age(maybe_user u) {
    const int birthday = uinfo_geti(u, user_int::birthday);
    // Zero stands for no birthday, and nobody reads as zero too, so null also gives -1.
    return birthday == 0 ? -1 : lib_myage(lib_int_to_mydate(birthday), lib_mydate_now());
}

// ---- Whole records

void uinfo_defaults2(Uinf& u, bool all) {
    // The table's defaults go in first. Run later, this loop could overwrite the language,
    // template set, times and rights that are worked out below.
    for (const user_field& field : user_fields()) {
        const std::string_view name = field.def->name;
        const bool stays = name == "user" || name == "display" || name == "birthday" || name == "details_visible";
        if (all || !stays) uinfo_field_set(u, field, field.def->default_value);
    }
    uinfo_sets(u, user_text::language, lang_current());
    uinfo_seti(u, user_int::template_set, lang_cur_tpl_num());
    uinfo_setf2(u, user_flag2::is_never_logged_in, true);
    uinfo_seti(u, user_int::last_online, time_now());
    uinfo_seti(u, user_int::last_online_real, time_now());
    // For uinfo_new_user this shows the id 0, as the real one is drawn only after the defaults.
    tmsg("Setting defaults for user %d (%s)\n", u.uid, uinfo_user(u).c_str());
    u.hid = host_id();
    // Rights are only added here. A setting that is off leaves the right as the table's default
    // made it.
    for (const auto& [given, right] : site_rights)
        if (ini_true(given)) uinfo_setf(u, right, true);
    uinfo_seti(u, user_int::permissions, default_pgroup());
}

void uinfo_defaults(Uinf& u) {
    uinfo_defaults2(u, true);
}

Uinf uinfo_new_user() {
    Uinf user;
    uinfo_defaults(user);
    user.uid = user_next_uid();
    return user;
}

Uinf uinfo_dup2(const Uinf& u, bool full) {
    Uinf copy = u;
    copy.pass_changed = false;
    // These belong to the original's line in users.dat, and a size of 0 says that the copy has
    // none.
    copy.file_pos = copy.line_size = 0;
    if (full) return copy;

    // Emptying both arrays at once means that a field added later is left out of the short copy
    // unless it is named in one of the two loops.
    copy.strs = {};
    copy.ints = {};
    for (const user_text field : {user_text::user, user_text::display}) uinfo_sets(copy, field, uinfo_gets(u, field));
    for (const user_int field : {user_int::update_num, user_int::last_online})
        uinfo_seti(copy, field, uinfo_geti(u, field));
    return copy;
}

Uinf uinfo_dup(const Uinf& u) {
    return uinfo_dup2(u, true);
}

// Members are copied one by one because presence, file_pos and line_size must stay those of the
// stored record. A member added to Uinf that a change should carry over has to be added here too.
void uinfo_zdup_changed(Uinf& stored, const Uinf& changed) {
    stored.hid = changed.hid;
    stored.uid = changed.uid;
    stored.flags = changed.flags;
    stored.flags2 = changed.flags2;
    stored.hide_strs = changed.hide_strs;
    stored.hide_ints = changed.hide_ints;
    stored.hide_flags = changed.hide_flags;
    stored.hide_flags2 = changed.hide_flags2;
    stored.ints = changed.ints;
    // Texts are assigned in place, so references into the stored record stay valid. Assigning strs
    // as a whole would replace the rare entries under them.
    for (int n = 0; n < user_text_count; n++)
        if (stored.strs[n] != changed.strs[n]) stored.strs.set(n, changed.strs[n]);
}

void uinfo_showf(const Uinf& u, print_fn print) {
    print("hid=%d uid=%d\n", u.hid, u.uid);
    for (const user_field& field : user_fields()) {
        std::string value = uinfo_field_text(field.def->pgroup ? *user_get_pgroup(u) : u, field);
        // Empty values are dropped before the password is masked, so a "***" line also tells that
        // a password is set. The three stars do not give away its length.
        if (value.empty()) continue;
        if (field.def->name == "pass") value = "***";
        if (field.def->is_options == field_input::flag) value = value == "1" ? "true" : "false";
        print("user (%s)=(%s)\n", std::string(field.def->name).c_str(), value.c_str());
    }
}

void uinfo_show(const Uinf& u) {
    // The test comes first to spare the loop and its texts when the debug log is off.
    if (log_debug()) uinfo_showf(u, dmsg2);
}

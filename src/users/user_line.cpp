#include "users/user_line.h"

#include <algorithm>

#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/xlate.h"
#include "core/ini.h"
#include "users/popauth.h"
#include "users/user_fields.h"
#include "users/user_login.h"
#include "users/user_rights.h"

namespace {

constexpr size_t max_length_with_texts = 32400;  // a text that would end beyond this is left out, with all after it
constexpr size_t max_length_with_ints = 32900;
constexpr size_t max_parsed_length = 33399;
constexpr int max_parsed_tokens = 99;
constexpr size_t max_scrambled_length = 4999;
constexpr int first_scrambled_version = 3;  // and the only one scrambled with the full-size generator

constexpr uint32_t short_form_texts =
    flag_bit(int(user_text::user)) | flag_bit(int(user_text::display)) | flag_bit(int(user_text::status_message));
constexpr uint32_t short_form_ints = flag_bit(int(user_int::update_num)) | flag_bit(int(user_int::last_online));

constexpr struct {
    char key;
    uint32_t Uinf::*word;
} hide_masks[] = {
    {'p', &Uinf::hide_strs}, {'q', &Uinf::hide_ints}, {'r', &Uinf::hide_flags}, {'t', &Uinf::hide_flags2}};

std::string_view scrambling_key(const Uinf& u) {
    return uinfo_user(u).empty() ? std::string_view("x") : uinfo_user(u);
}

// ---- Writing

// Bit n is set when field n of the table goes into the line.
uint32_t included(std::span<const user_field_def> table, uint32_t hidden, const user_line_form& form) {
    if (!form.public_only) return UINT32_MAX;
    uint32_t bits = 0;
    for (size_t n = 0; n < table.size(); n++)
        if (table[n].is_public) uflag_set(bits, n);
    return bits & ~hidden;
}

std::string stored_password(const Uinf& u) {
    const bool held_outside = user_checked_elsewhere(u) && (auth_is_external() || !ini_true(setting::pass_disk_cache));
    return xlate_encrypt_password(scrambling_key(u), held_outside ? external_password : uinfo_gets(u, user_text::pass),
                                  true);
}

void put_number(std::string& line, char key, int32_t number) {
    line.append({key, ':'}).append(std::to_string(number)) += '|';
}

void put_unless_zero(std::string& line, char key, int32_t number) {
    if (number != 0) put_number(line, key, number);
}

void put_texts(std::string& line, const Uinf& u, uint32_t fields) {
    for (int n = 0; n < user_text_count; n++) {
        if (!uflag_is_set(fields, n) || u.strs[n].empty()) continue;
        const std::string value = lib_string_encode(n == int(user_text::pass) ? stored_password(u) : u.strs[n]);
        if (line.size() + value.size() > max_length_with_texts) return;
        line.append(std::to_string(n)).append(":").append(value) += '|';
    }
}

int64_t written_int(const Uinf& u, int n, const user_line_form& form) {
    const int64_t value = u.ints[n];
    if (n == int(user_int::time_diff)) return value - form.time_adjust;
    if (n != int(user_int::last_online) || !form.online_ago) return value;
    return value == 0 ? -1 : std::max<int64_t>(time_now() - value, 0);
}

void put_ints(std::string& line, const Uinf& u, uint32_t fields, const user_line_form& form) {
    for (int n = 0; n < user_int_count; n++) {
        const int64_t value = uflag_is_set(fields, n) ? written_int(u, n, form) : 0;
        if (value == 0) continue;
        const std::string digits = std::to_string(value);
        if (line.size() + digits.size() > max_length_with_ints) return;
        line.append(std::to_string(n)).append("=").append(digits) += '|';
    }
}

// ---- Parsing

// Not through uinfo_set_num: what is stored or sent is taken at whatever length it has.
void take_text(Uinf& u, int n, std::string_view escaped) {
    std::string text = lib_string_decode(escaped);
    if (n == int(user_text::pass) && u.version >= first_scrambled_version)
        text = xlate_decrypt_password(scrambling_key(u), std::string_view(text).substr(0, max_scrambled_length),
                                      u.version > first_scrambled_version);
    u.strs.set(n, text);
}

void take_field(Uinf& u, std::string_view token) {
    const std::string_view rest = str_trim_left(token, "0123456789");
    const int n = str_to_int(token);
    if (rest.starts_with(':') && n < user_text_count) take_text(u, n, rest.substr(1));
    if (rest.starts_with('=')) uinfo_seti_num(u, n, str_to_int(rest.substr(1)));
}

void take_head(Uinf& u, char key, int32_t value) {
    switch (key) {
    case 'v': u.version = value; break;
    case 'h': u.hid = value; break;
    case 'u': u.uid = value; break;
    case 'f': u.flags = value; break;
    case 'g': u.flags2 = value; break;
    case 's': u.state = value; break;
    default:
        for (const auto& mask : hide_masks)
            if (mask.key == key) u.*mask.word = value;
    }
}

}  // namespace

std::string uinfo_to_file2(const Uinf& u, const user_line_form& form) {
    dmsg("uinfo_to_file2(%d,%d,%d,%d,%d)\n", u.uid, form.public_only, form.detailed, form.all_fields, form.as_deleted);
    std::string line;
    put_number(line, 'v', uinfo_version);
    put_number(line, 'h', u.hid);
    put_number(line, 'u', u.uid);
    put_texts(line, u, included(u_info_str, u.hide_strs, form) & (form.all_fields ? UINT32_MAX : short_form_texts));
    put_ints(line, u, included(u_info_int, u.hide_ints, form) & (form.all_fields ? UINT32_MAX : short_form_ints), form);

    const uint32_t deleted = form.as_deleted ? flag_bit(int(user_flag::deleted)) : 0;
    put_unless_zero(line, 'f', (u.flags & included(u_info_flags, u.hide_flags, form)) | deleted);
    put_unless_zero(line, 'g', u.flags2 & included(u_info_flags2, u.hide_flags2, form));
    for (const auto& mask : hide_masks)
        put_unless_zero(line, mask.key, u.*mask.word | (mask.word == &Uinf::hide_strs ? form.marked : 0));
    if (form.detailed && form.all_fields) {
        put_unless_zero(line, 's', u.state);
        put_unless_zero(line, 'a', std::max(uinfo_age(u), 0));
    }
    put_number(line, 's', u.state);
    return line;
}

std::string uinfo_to_file(const Uinf& u, bool public_only) {
    return uinfo_to_file2(u, {.public_only = public_only});
}

std::string uinfo_to_file_for(const Uinf& u, int viewer_hid, int viewer_uid, bool online_ago, int time_adjust) {
    const bool details = uinfo_can_view_details(u, viewer_hid, viewer_uid);
    return uinfo_to_file2(u, {.public_only = true,
                              .detailed = details,
                              .all_fields = details,
                              .online_ago = online_ago,
                              .time_adjust = time_adjust});
}

std::optional<Uinf> uinfo_parse(std::string_view line) {
    std::optional<Uinf> user = Uinf{.version = 0};
    line = line.substr(0, max_parsed_length);
    int tokens = 0;
    while (!line.empty() && tokens < max_parsed_tokens) {
        const text_halves cut = str_cut(line, '|');
        const std::string_view token = cut.before;
        line = cut.after;
        if (token.empty()) continue;
        tokens++;
        if (ascii_isdigit(token[0]))
            take_field(*user, token);
        else
            take_head(*user, token[0], token.size() > 2 ? str_to_int(token.substr(2)) : 0);
    }
    if (tokens < 2) user.reset();
    return user;
}

std::optional<Uinf> uinfo_parse_from_peer(std::string_view text) {
    std::optional<Uinf> user = uinfo_parse(str_until(text, "\r\n"));
    if (!user) return user;
    for (int n = 0; n < user_text_count; n++) uinfo_set_num(*user, n, std::string(user->strs[n]));
    for (const user_text field : {user_text::user, user_text::display, user_text::email, user_text::status_message})
        uinfo_sets(*user, field, std::string(str_until(uinfo_gets(*user, field), "\r\n")));
    return user;
}

int uinfo_online_ago_restore(Uinf& u) {
    const int ago = uinfo_geti(u, user_int::last_online);
    uinfo_seti(u, user_int::last_online, ago == -1 ? 0 : time_now() - ago);
    return ago;
}

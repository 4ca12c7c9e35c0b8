/*
 * Translates user names, field names and values between our form and that of an external
 * authentication program, and tells the program of accounts saved here. The settings are read into
 * one shared table, `current`, which the translating functions consult; until that is done, names
 * of fields stay as they are. A save is turned into one "set" line with the name, the password and
 * the chosen fields, together with a masked twin for the log, and both go to auth_ex_cmd. A shared
 * counter can hold such saves back.
 */
#include "users/ex_auth.h"

#include <algorithm>
#include <vector>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tollmere.h"
#include "users/ex_pool.h"
#include "users/popauth.h"
#include "users/user_fields.h"
#include "users/user_login.h"

namespace {

// A count and not a flag, so that when one silence ends inside another, the outer one still holds.
int silences = 0;

constexpr size_t max_name_chars = 4900, max_suffix_chars = 98;
// Stands in the line where the password would be. ex_auth_remove_password leaves exactly this word
// unmasked, so the two must stay the same.
constexpr std::string_view no_password = "(NULL)";

struct field_names {
    std::string own, their;
};

struct translations {
    std::vector<field_names> fields;   // the last of the setting first, so that it wins
    std::vector<field_names> written;  // in that order too
    char at = '@', dash = '-';         // what we have where the program has an at sign, and a hyphen
    std::string true_word = "true", false_word = "false";
} current;

// The member pointer chooses the side to search, so one function serves both directions. The
// result points into current.fields and is lost when the table is loaded again.
const field_names* find_field(std::string field_names::*side, std::string_view name) {
    const auto found = std::ranges::find(current.fields, name, side);
    return found == current.fields.end() ? nullptr : &*found;
}

// The words count by position, and missing ones leave their defaults: "% _ yes" sets the at sign,
// the hyphen and the true word, while the false word stays "false". Only the first character of
// the first two is used.
void read_values(std::string_view text) {
    if (const text_piece word = token_next(text, " ")) current.at = word->front();
    if (const text_piece word = token_next(text, " ")) current.dash = word->front();
    if (const text_piece word = token_next(text, " ")) current.true_word = *word;
    if (const text_piece word = token_next(text, " ")) current.false_word = *word;
}

std::string name_outward(std::string name, std::string_view suffix) {
    if (ini_authent_uses_full_email_address())
        name = user_hyphen_to_at(name);
    else
        std::ranges::replace(name, current.at, '@');
    std::ranges::replace(name, current.dash, '-');
    return name.append(suffix.substr(0, max_suffix_chars));
}

std::string name_inward(std::string name, std::string_view suffix) {
    const size_t kept = name.size() - std::min(name.size(), suffix.size());
    if (equal_nocase(std::string_view(name).substr(kept), suffix)) name.resize(kept);
    std::ranges::replace(name, '@', ini_authent_uses_full_email_address() ? '-' : current.at);
    std::ranges::replace(name, '-', current.dash);
    return name;
}

// As the program gets it: nothing in it can end the value, or the line.
std::string field_value(const Uinf& user, std::string_view own_name) {
    const user_field* field = user_field_find(own_name);
    // A configured field that we do not know is thus sent as an empty value, and never counts as
    // changed.
    if (!field) return "";
    const std::string text = uinfo_field_text(user, *field);
    if (field->kind == field_kind::flag || field->kind == field_kind::flag2)
        return text == "1" ? current.true_word : current.false_word;
    return str_replace(str_replace(outside_header_value(text), "\t", " "), "\"", "'");
}

// Compares the values as they would be sent, so a change that the program could not see causes no
// request.
bool written_field_differs(const Uinf& old, const Uinf& changed) {
    return std::ranges::any_of(current.written, [&](const field_names& field) {
        return field_value(old, field.own) != field_value(changed, field.own);
    });
}

// "" when it is not to be sent.
std::string_view new_password(const Uinf* old, const Uinf& changed) {
    const std::string& password = uinfo_gets(changed, user_text::pass);
    // This setting matters for existing accounts only; a new account's password goes on to the
    // checks below.
    if (old && !ini_true(setting::external_authent_write_password)) return "";
    if (!changed.pass_changed || equal_nocase(password, external_password)) return "";
    if (auth_word_ok(password)) return password;
    // Only the password is held back: a new account or a changed field is still sent, with
    // "(NULL)" in its place.
    wmsg("The new password of %s has a blank in it, and was not sent to the authentication process\n",
         uinfo_user(changed).c_str());
    return "";
}

}  // namespace

void uinfo_ext_auth_fields_init() {
    // Without this, loading the settings again would add to the old lists, and words now missing
    // from them would keep their old values.
    uinfo_ext_auth_fields_free();
    read_values(ini_get(setting::authent_translate_values));
    for (const std::string& word : token_split(ini_get(setting::authent_translate_fields), " ,")) {
        const text_halves names = str_cut(word, '=');
        if (!names.found) continue;
        const field_names field{std::string(names.before), std::string(names.after)};
        imsg("adding [%s]=[%s]\n", field.own.c_str(), field.their.c_str());
        // With "name=cn name=title", our "name" becomes "title", while both "cn" and "title" are
        // still understood as "name".
        current.fields.insert(current.fields.begin(), field);
    }
    for (const std::string& own : token_split(ini_get(setting::authent_write_fields), " ,")) {
        // Looks the name up in the fields read above, so this loop has to come second.
        const field_names field{own, uinfo_ext_auth_translate_parlevo_name(own)};
        imsg("adding write [%s]=[%s]\n", field.own.c_str(), field.their.c_str());
        current.written.insert(current.written.begin(), field);
    }
}

void uinfo_ext_auth_fields_free() {
    current = {};
}

std::string uinfo_ext_auth_translate_ext_name(std::string_view their_name) {
    const field_names* field = find_field(&field_names::their, their_name);
    return field ? field->own : std::string(their_name);
}

std::string uinfo_ext_auth_translate_parlevo_name(std::string_view own_name) {
    const field_names* field = find_field(&field_names::own, own_name);
    return field ? field->their : std::string(own_name);
}

// The view points into the table and must not be kept across a new load of the settings.
std::string_view uinfo_ext_auth_true_word() {
    return current.true_word;
}

std::string ext_auth_translate_name(std::string_view name, bool outward) {
    const auto translate = outward ? name_outward : name_inward;
    // The name is cut first, and translating keeps its length, so an outward result has at most
    // 4900 + 98 = 4998 characters.
    return translate(std::string(name.substr(0, max_name_chars)), ini_get(setting::auth_append));
}

std::string user_hyphen_to_at(std::string_view name) {
    std::string address(name);
    const size_t last = name.rfind('-');
    if (last == name.npos || str_contains(name, "@")) return address;
    // Takes the first hyphen with a valid domain behind it, so "ann-my-site.com" becomes
    // "ann@my-site.com" if "my-site.com" is valid. The last hyphen is taken without a test, which
    // also ends the loop.
    size_t at = name.find('-');
    while (at != last && !kalto_is_valid_domain(name.substr(at + 1))) at = name.find('-', at + 1);
    address[at] = '@';
    return address;
}

user_and_domain user_domain_split(std::string_view name) {
    if (!ini_authent_uses_full_email_address()) return {std::string(name), ""};
    const std::string address = user_hyphen_to_at(name);
    const text_halves halves = str_cut(address, '@');
    // The halves are views of the local address, so they are copied before it goes.
    return {std::string(halves.before), std::string(halves.after)};
}

// Where names are not addresses both domains are empty, and so everybody shares one.
bool users_in_same_domain(const Uinf& a, const Uinf& b) {
    return user_domain_split(uinfo_user(a)).domain == user_domain_split(uinfo_user(b)).domain;
}

bool uinfo_save_to_external_process(const Uinf* old, Uinf& changed) {
    if (silences > 0) return false;
    // A namesake on another server is not the program's user.
    if (!auth_is_external() || main_is_exiting() || !uinfo_is_local(changed) || !user_checked_elsewhere(changed))
        return false;
    if (!old && !ini_true(setting::external_authent_create_accounts)) return false;
    const std::string& name = uinfo_user(changed);
    if (old) imsg("*** uinfo_save_to_external_process(%d-%s)\n", old->uid, uinfo_user(old).c_str());

    const std::string_view password = new_password(old, changed);
    // An existing account is sent only for a new password or a changed field; a new one is sent in
    // any case.
    if (old && password.empty() && !written_field_differs(*old, changed)) return false;
    // The line is split at blanks, so a blank in the name would shift the password into another
    // word.
    if (name.empty() || !auth_word_ok(name)) {
        wmsg("User %d has a name that cannot be sent to the authentication process\n", changed.uid);
        return false;
    }

    std::string line = "set " + ext_auth_translate_name(name, true) + " ";
    line += password.empty() ? no_password : password;
    // Masked while the line holds just its three words. From here both texts grow side by side, as
    // in: set ann (NULL) cn="Ann Lee", with "***" for a secret value in the logged one.
    std::string shown = ex_auth_remove_password(line);
    for (const field_names& field : current.written) {
        const std::string value = field_value(changed, field.own);
        line += " " + field.their + "=\"" + value + "\"";
        shown += " " + field.their + "=\"" + (secret_field_name(field.own) ? "***" : value) + "\"";
    }
    if (!auth_ex_cmd(std::move(line), std::move(shown), name)) return false;
    // Cleared only once the command has been accepted; otherwise the mark stays, and a later save
    // can try the password again.
    changed.pass_changed = false;
    return true;
}

ext_auth_silence::ext_auth_silence() {
    silences++;
}

ext_auth_silence::~ext_auth_silence() {
    silences--;
}

// user_prefs.h: each user's preferences, and the site's defaults, which are kept as those of a pseudo-user.
//
// Owns the files info.dat and a cache of those used last; a save goes to the disk at once. A user without a file has
// the built-in defaults. Which preferences there are stands in pref_table.h. To change several with one write:
//
//     pref_set prefs = user_prefs_get(uid);
//     user_pref_set(prefs, "page_size", "50");
//     if (!user_prefs_save(prefs)) ...
//
// A user id is that of a user of this server. A name that is no preference reads as "" and cannot be set.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/reserved_ids.h"

// ---- One value

std::string user_value_get(int uid, std::string_view name);
bool user_value_true(int uid, std::string_view name);  // it begins with "1" or is "true", in any case
int user_value_int(int uid, std::string_view name);
// Saves it, unless he has that value already. False when the disk refuses; an unknown name is no failure.
bool user_value_set(int uid, std::string_view name, std::string_view value);
std::string user_value_get_default(std::string_view name);  // the site's

bool user_wants_smileys();            // the current user, or a visitor
int user_message_page_size(int uid);  // 2 to 999

struct friend_prefs {
    bool online, offline;  // he wants to be told when a friend comes, or goes
};
friend_prefs user_get_friend_prefs(int uid);
[[nodiscard]] bool user_set_friend_prefs(int uid, friend_prefs wanted);

// ---- All values of one user

// A copy: it sees no later save, and saving it undoes those.
struct pref_set {
    int uid = site_defaults_uid;
    std::map<int, std::string> values;  // by position in the table; only those that differ from the built-in default
    bool unreadable = false;            // his file could not be read: these are the site's defaults, and are not saved
};

pref_set user_prefs_get(int uid);
const std::string& user_pref_get(const pref_set& prefs, std::string_view name);
const std::string& user_pref_get_num(const pref_set& prefs, int position);
bool user_pref_true(const pref_set& prefs, std::string_view name);

// True when the value has changed. It is cut to the preference's limit.
bool user_pref_set(pref_set& prefs, std::string_view name, std::string_view value);
bool user_pref_set_num(pref_set& prefs, int position, std::string_view value);
void user_prefs_restore_defaults(pref_set& prefs);  // the site's; what the server counts for him stays

[[nodiscard]] bool user_prefs_save(const pref_set& prefs);  // and tells the gateways

// For a new account, or a guest's that is handed out again: he keeps the site's defaults of today.
bool user_prefs_copy_defaults(int uid);

// ---- For templates and the desktop client

std::string user_get_pref_value(std::string_view name);          // the current local user's; a flag is "true" or ""
std::string user_get_default_pref_value(std::string_view name);  // the site's; a flag is "checked" or ""
// A field of the current user's record, or of his permission group's; a flag is "checked" or "". Nothing without a
// user, or when no field has that name.
std::optional<std::string> user_get_user_value(std::string_view field);
// A variable for each preference, named like it. A flag is "checked" or ""; play_sound_name is a list of <option>s;
// a password is "".
void user_tpl_set_prefs2(int uid);
// A row callback with the site's defaults, those for both first, then the browser's and the desktop client's:
// its variables are listed in default_prefs.htm. Passwords have no row.
void user_default_prefs_cb();
void user_hprintf_prefs(int uid, int client_version);

// ---- Life cycle

void user_pref_cache_clear_one(int uid);  // due when his file has been changed or removed by other means
void user_pref_cache_clear();
// Forgets all that is held; it is built anew when it is needed. Some built-in defaults follow settings.
void user_prefs_init_defaults();
inline constexpr auto& user_ini_loaded = user_prefs_init_defaults;
inline constexpr auto& user_prefs_free_full = user_prefs_init_defaults;

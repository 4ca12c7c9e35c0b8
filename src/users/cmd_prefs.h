// cmd_prefs.h: the preference pages and the desktop client's preference commands, as far as other handlers use them;
// and the user's choice among the main features, which the login form carries too.
#pragma once

#include <string_view>

#include "base/lang_get.h"

struct chan;

constexpr const char* prefs_not_saved = lang_mark("The preferences could not be saved. Please try again later.");

void cmd_prefs(chan& c);
void cmd_prefs_outcome(bool saved, std::string_view message);  // sets a page's message and is_failure

void cmd_save_default_prefs_old(chan& c);  // the site's defaults, from the form of the users' own page
// Saves the site's defaults from the fields that are named like the preferences, with the prefix in front.
[[nodiscard]] bool cmd_save_default_prefs_with_prefix(std::string_view prefix);
bool user_prefs_push_continue();  // one step of giving all users a new default; false when there was none to do

// ---- Features. A choice has a number, for the field "show_features" and the cookie SHOW_FEATURES:
//
//     0 all   1 messages   2 discussions   3 chat rooms   4 all but messages   5 but discussions   6 but chat rooms

// The number of a wish, less what he may not use; 0 when that has none. site_defaults_uid is asked as a guest.
int user_tpl_set_show_features_get(int uid, bool messages, bool discussions, bool chat_rooms);
void user_tpl_set_show_features(int uid);  // show_features_N is "selected" for the number of his choice
// Takes the form's choice, if it has one: sets the cookie and, for a user of ours, saves his preferences.
bool user_set_show_features(int hid, int uid);

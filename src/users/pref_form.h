// pref_form.h: how the fields of a form become preferences.
//
// A browser sends nothing for a box that is not ticked. So a form marks each preference that it shows with a field
// "is_" + name, and one without its marker stays as it is.
#pragma once

#include <string_view>

struct pref_set;

void cmd_get_prefs_from_form(pref_set& prefs);  // those of the user's own page
void cmd_get_pref_from_form(pref_set& prefs, std::string_view name);
void cmd_get_all_prefs_from_form(pref_set& prefs, std::string_view prefix);  // any, from fields named prefix + name
void cmd_get_prefs_from_client(pref_set& prefs);  // c_name_N and c_value_N for each c_i_N; p_N by position

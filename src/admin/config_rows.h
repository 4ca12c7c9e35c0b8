// config_rows.h: settings as rows of a page: all of them, or the few that one of the option pages offers.
//
// A row has name, value, description, example, display_default, type and one of the marks xini_no_change, xini_sep,
// xini_text, xini_pass and xini_flag (tpl/setting_row.htm). A repeatable setting has one for each value, and an empty
// one. Rows line5 within a row: the names that a setting of numbers can take (value_name, named_value).
#pragma once

#include <span>

#include "core/setting.h"

struct config_option {
    setting which;      // none: a heading
    const char* title;  // a phrase
};

// Row callbacks.
void config_cb();                                                // every setting and heading
void config_cb_ignore();                                         // the headings: name, name2, num
void config_answerers_cb();                                      // the user groups that can answer guests
void config_options_cb(std::span<const config_option> options);  // with title, name2 and default

// What each option page offers.
extern const std::span<const config_option> quick_options, login_options, web_options, web_colors, client_options,
    support_options, other_options;

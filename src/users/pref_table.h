// pref_table.h: which preferences there are: their names, types, built-in defaults and descriptions.
//
// The desktop client knows a preference by its position, so a row never moves and a position is never used again.
// To add one, give it a free position; the preference form reads those from first_open_position on by itself.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "core/setting.h"

enum class pref_type {
    flag = 0,
    number = 1,
    text = 2,
    password = 3,  // a text that is or holds one: scrambled on disk, and never logged
};

enum class pref_scope { both = 0, client = 1, web = 2 };

constexpr size_t pref_max_bytes = 80;

struct pref_row {
    int position;
    const char* name;
    pref_type type;
    pref_scope scope;
    const char* built_in;
    const char* title = "";  // none: the server keeps this value for itself
    const char* help = "";
    size_t max_bytes = pref_max_bytes;
    std::optional<setting> follows = {};  // that setting is the built-in default
    const char* client_title = nullptr;   // the desktop client's, where it has other words than the pages
};

constexpr int user_prefs_count = 320;     // positions; many are free
constexpr int first_open_position = 210;  // from here on there are only flags, and numbers without bounds

std::span<const pref_row> pref_table();  // by position
// Null when there is none.
const pref_row* pref_find(std::string_view name);
const pref_row* pref_at(int position);

// The rows that have a title, for the manual of template variables.
void user_for_each_pref(const std::function<void(std::string_view name, std::string_view title, bool is_flag,
                                                 std::string_view built_in)>& visit);
// A row callback of the help pages: pref_name, pref_title and, as pref_value, the help of all that apply there.
void user_prefs_help_tpl_cb(pref_scope scope);
// Writes cl/pref_nums.c below the working directory: the positions, for building the desktop client.
[[nodiscard]] bool user_prefs_build_client_file();

// lang_table.h: the loaded languages, for the files that make up the language module. Everybody else uses lang.h.
#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "base/lib_text.h"
#include "web/tpl_list.h"

// Where a phrase is used: server, desktop client, help pages, web templates, client templates.
constexpr std::string_view lang_usage_letters = "SCHWD";

struct lang_phrase {
    std::string translation;
    bool safe_as_format = false;  // given the arguments of the English phrase, printf reads no others
};

// A language as it is when its files say nothing.
struct language {
    std::string name = "English";
    text_map<lang_phrase> phrases;  // by the English text; only those that differ from it
    std::string tag;                // as HTML names the language; empty when nobody has said
    int client_version = 0;

    std::string date_format = "w, m d y", date_format_no_wday = "m d y";
    std::array<std::string, 7> weekdays = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    std::array<std::string, 12> months = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                          "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    bool time_24 = false;
    std::string time_sep = ":", time_am = "am", time_pm = "pm";

    std::vector<std::string> tpl_sets = {"Standard"};   // never empty
    std::vector<tpl_list> std_tpl_vars = {tpl_list()};  // one for each set
};

// Replaces all languages by empty ones of these names, at least one; the first is current.
void lang_table_reset(const std::vector<std::string>& names);
language& lang_table_at(int index);  // clamped
language& lang_table_current();

// The texts of a phrase file know five escapes: \\ \r \n \t \". Any other backslash stands for itself.
std::string slash_decode(std::string_view text);
std::string slash_encode(std::string_view text);  // leaves the double quote, which needs no escape

// The check made while loading: the same character follows each "%". The setting lang_errors switches it off.
bool lang_translation_valid(std::string_view english, std::string_view translation);

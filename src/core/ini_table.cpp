#include <algorithm>
#include <array>

#include "base/lang_get.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "core/ini.h"
#include "core/ini_rows.h"

namespace {

constexpr int first_setting = 3;
constexpr int last_of_first_release = 341;
constexpr std::string_view first_release = "2.9e";
constexpr std::string_view digits = "0123456789";

constexpr auto rows_by_setting = [] {
    std::array<const ini_row*, ini_rows::last_setting + 1> rows = {};
    for (const ini_row& row : ini_rows::all)
        if (row.type != ini_type::heading) rows.at(static_cast<size_t>(row.index)) = &row;
    return rows;
}();

constexpr bool every_number_has_one_row() {
    std::array<int, ini_rows::last_setting + 1> uses = {};
    for (const ini_row& row : ini_rows::all) uses.at(static_cast<size_t>(row.index))++;
    return std::all_of(uses.begin() + first_setting, uses.end(), [](int count) { return count == 1; });
}

constexpr bool later_rows_name_their_version() {
    return std::ranges::all_of(ini_rows::all, [](const ini_row& row) {
        return static_cast<int>(row.index) <= last_of_first_release || row.version != first_release;
    });
}

// A number, whose characters are those, and perhaps a word behind it that begins with one of the units.
bool is_amount(std::string_view text, std::string_view number_chars, std::string_view units) {
    const std::string_view unit = str_trim_left(str_trim_left(text, number_chars));
    return !text.empty() && ascii_isdigit(text[0]) &&
           (unit.empty() ||
            (units.find(ascii_lower(unit[0])) != units.npos && std::ranges::all_of(unit, ascii_isalpha)));
}

// What stands behind a number and makes more of it.
constexpr std::string_view multiples[] = {"k",    "m",   "thousand", "million", "min",
                                          "hour", "day", "week",     "month",   "year"};

bool is_multiple(std::string_view unit) {
    return std::ranges::any_of(multiples, [unit](std::string_view word) {
        if (!lib_stri_begins_with(unit, word)) return false;
        return word.size() > 1 || unit.size() == 1 || !ascii_isalpha(unit[1]);  // "minutes", but no "messages"
    });
}

// Only the digits are read, so what follows may not change their meaning: "60 seconds" and "10%" are fine.
bool is_whole_number(std::string_view text) {
    if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
    const std::string_view rest = str_trim_left(text, digits);
    return rest.size() < text.size() && std::ranges::none_of(rest, ascii_isdigit) && !is_multiple(str_trim_left(rest));
}

bool lacks_unit(const ini_row& row, std::string_view text) {
    const int64_t bytes = lib_bytes_parse64(text);
    return std::ranges::none_of(text, ascii_isalpha) && bytes > 0 && bytes < row.meant_in;
}

static_assert(later_rows_name_their_version(), "a new row of core/ini_rows.h must end with the release that brings it");
static_assert(every_number_has_one_row(), "a number of core/setting.h has no row in core/ini_rows.h, or two");

}  // namespace

std::span<const ini_row> ini_table() {
    return ini_rows::all;
}

const ini_row& ini_row_of(setting which) {
    return *rows_by_setting[static_cast<size_t>(which)];
}

// Templates ask by name, several times for each page.
const ini_row* ini_find(std::string_view name) {
    static const auto rows_by_name = [] {
        text_map_nocase<const ini_row*> rows;
        for (const ini_row& row : ini_table())
            if (row.type != ini_type::heading) rows.emplace(row.name, &row);
        return rows;
    }();
    const auto found = rows_by_name.find(name);
    return found == rows_by_name.end() ? nullptr : found->second;
}

bool ini_is_secret(std::string_view name) {
    const ini_row* row = ini_find(name);
    if (!row) return secret_field_name(name);
    // zelvik_value is a number, but whoever knows it can make the codes that accept articles.
    return row->type == ini_type::password || row->index == setting::zelvik_value;
}

const char* ini_type_name(ini_type type) {
    switch (type) {
    case ini_type::fixed_text:
    case ini_type::text:
    case ini_type::password: break;
    case ini_type::boolean: return "Boolean";
    case ini_type::bytes: return "Byte Count";
    case ini_type::time: return "Time Interval";
    case ini_type::integer: return "Integer";
    case ini_type::heading: return "Separator";
    case ini_type::repeatable: return "Multiple Values";
    }
    return "Text";
}

const char* ini_mistake_in(const ini_row& row, std::string_view text) {
    const bool is_space = row.index == setting::itemspace || row.index == setting::filespace;
    if (text.empty() && (row.type == ini_type::boolean || !*row.default_value)) return nullptr;
    if (is_space) return is_amount(text, "0123456789.", "mg") ? nullptr : lang_mark("a number and MB or GB");
    switch (row.type) {
    case ini_type::boolean:
        return text.find_first_of("tT1fFnN0") == 0 || equal_nocase(text, "off") ? nullptr : lang_mark("true or false");
    case ini_type::integer: return is_whole_number(text) ? nullptr : lang_mark("a whole number");
    case ini_type::bytes:
        return is_amount(text, "0123456789, ", "bkmg") && !lacks_unit(row, text)
                   ? nullptr
                   : lang_mark("a whole number and KB, MB or GB");
    case ini_type::time:
        return is_amount(text, "0123456789.", "smhdwy") ? nullptr : lang_mark("a number and a unit, such as 5 minutes");
    default: return nullptr;
    }
}

bool ini_is_time(setting which) {
    return ini_row_of(which).type == ini_type::time;
}

const char* ini_get_default(setting which) {
    return ini_row_of(which).default_value;
}

int ini_index_to_iname(int row) {
    const ini_row& found = ini_table()[row];
    return found.type == ini_type::heading ? -1 : static_cast<int>(found.index);
}

int ini_last_index() {
    return static_cast<int>(ini_table().size()) - 1;
}

const char* ini_get_help_by_name(std::string_view name) {
    const ini_row* row = ini_find(name);
    return row ? row->help : "";
}

const char* ini_get_default_by_name(std::string_view name) {
    const ini_row* row = ini_find(name);
    return row ? row->default_value : "";
}

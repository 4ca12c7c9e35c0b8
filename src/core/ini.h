// ini.h: the settings: their table, the settings file, and the values in force.
//
// A value comes from the command line ("-set"), else from the first line of that name in the file, else from the
// table. It is converted once for each load, so reading a setting is an array access. A reference to a value lasts
// until the next load.
//
// To add a setting: give it the next number in core/setting.h and a row in ini_rows.h, with its version.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "core/setting.h"

enum class ini_type {
    fixed_text = 0,  // keeps its start-up value until the server restarts
    text = 1,
    password = 2,  // never logged
    boolean = 3,   // true when it begins with t, T or 1
    bytes = 4,     // "5 MB"
    time = 5,      // "5 minutes"
    integer = 6,
    heading = 7,     // no setting: the name is the title of a section
    repeatable = 9,  // one value for each line
};

struct ini_row {
    setting index;  // 0 in a heading
    const char* name;
    ini_type type;
    const char* default_value = "";
    const char* example = "";
    const char* help = "";         // one line: it becomes a comment in the settings file
    const char* version = "2.9e";  // the release that brought the setting; a later one's rows must name it
    int meant_in = 0;              // bytes: whoever writes less and no unit means this one, such as 100 for 100 MB
};

constexpr int ini_max_multi_values = 100;

// The table, in the order in which it is shown.
std::span<const ini_row> ini_table();
const ini_row& ini_row_of(setting which);
const ini_row* ini_find(std::string_view name);  // in any case; null when no setting has that name
bool ini_is_secret(std::string_view name);       // a password setting, or what looks like a mistyped one
const char* ini_type_name(ini_type type);        // for the documentation
// What to write (a phrase) instead of a text that the setting would take for something else; null when it fits.
const char* ini_mistake_in(const ini_row& row, std::string_view text);

// Reading. Before the first load and after ini_free every value is empty.
const std::string& ini_get(setting which);
bool ini_def(setting which);   // not empty
bool ini_true(setting which);  // for a setting of any type
// Asked of a setting of another type, these log an error and make what they can of its text.
int ini_get_int(setting which);
int ini_get_time(setting which);   // seconds
int ini_get_bytes(setting which);  // at most 2,147,483,647
int64_t ini_get_bytes64(setting which);
int ini_getd(setting which, int if_empty);  // the number at the start of any value
bool ini_is_time(setting which);
const char* ini_get_default(setting which);
int ini_test_value();

// Repeatable settings. Asking these of another setting is a bug and ends the program.
std::span<const std::string> ini_multi(setting which);
int ini_multi_count(setting which);
const std::string& ini_get_multi(setting which, int position);  // "" when there is none
void ini_clear_multi(setting which);
void ini_add_multi(setting which, std::string_view value);

// By position in ini_table(); a heading has the value "", false and the number -1.
const std::string& ini_get_by_index(int row);
bool ini_true_by_index(int row);
int ini_index_to_iname(int row);
int ini_last_index();

// By name, in any case, for templates and commands. An unknown name gives "" or 0.
const std::string& ini_get_by_name(std::string_view name);  // a boolean is "checked" or ""
const char* ini_get_help_by_name(std::string_view name);
const char* ini_get_default_by_name(std::string_view name);
int ini_get_int_by_name(std::string_view name);  // the integer, bytes or seconds
// In memory only, until the next load. False for an unknown name and for a repeatable setting.
bool ini_set_by_name(std::string_view name, std::string_view value);

std::string ini_fts_lookup(int option);  // the value of a numbered option on the indexer's command line

// What the command line says, before the first load.
void set_arg0(std::string_view argument);
const std::string& get_arg0();
const std::string& get_exe_path();  // the program's directory, ending in "/"
void ini_set_ini_default(
    std::string_view name);  // unless a file is chosen: beside the program if it is there, else /etc
void ini_setini(std::string_view path);
const std::string& ini_file();
void ini_set_generate(bool on);  // no file: path and domain are the working directory and this machine's name
void ini_set_debug(bool on);
void ini_set_test_value(int value);
void ini_set_override(std::string_view name, std::string_view value);  // wins over the file at every load
bool ini_is_overridden(setting which);

// Reads the file and puts the values in force, also for the logs and the allocator. False when the file cannot be
// read: the first load then gives the defaults, a later one changes nothing.
bool ini_load();
constexpr bool ini_save() {
    return false;
}  // the file is written by admin/ini_writer.h and the installer
bool ini_should_restart();  // the last load met a change that only a restart brings into force
void ini_log_values(const std::function<void(const std::string& line)>& write);  // each line with its line end
void ini_log_errors();  // the unknown names of the last load, once the logs are open
void ini_free();        // forgets all values; the next load is a first one

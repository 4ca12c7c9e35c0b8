#include "core/ini.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <optional>
#include <vector>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "containers/dmalloc.h"
#include "core/ini_rows.h"
#include "core/tcplib.h"
#include "fts/fts_options.h"

namespace {

constexpr size_t most_unknown_names = 10;
constexpr size_t longest_unknown_name = 99;
constexpr std::string_view generate_marker = "#zelvik_auto_ini_values";

// Old files may still have them; they are passed over without a word.
constexpr std::string_view obsolete_names[] = {
    "tcp_logging",       "tcp_info_log_size", "tcp_info_num_logs",  "tcp_info_log_flush",
    "tcp_data_log_size", "tcp_data_num_logs", "tcp_data_log_flush", "log_level",
    "log_flush",         "debug_log_flush",   "max_log_size",       "num_logs",
};

struct value {
    std::string text;
    bool truth = false;
    int64_t number = 0;              // the integer, bytes or seconds
    std::vector<std::string> lines;  // of a repeatable setting
};

// What the file and the command line ask for. A setting that neither names is not in it.
struct wishes {
    std::map<setting, std::string> single;
    std::map<setting, std::vector<std::string>> repeated;
    std::vector<std::string> unknown_names;
    bool generate = false;
};

struct command_line {
    std::string arg0, exe_path, file;
    bool generate = false;
    bool debug = false;
    std::optional<int> test_value;
    std::map<setting, std::string> overrides;
};

std::array<value, ini_rows::last_setting + 1> values;  // a heading finds the empty one at 0
command_line given;
bool loaded = false;
bool should_restart = false;
std::vector<std::string> unknown_names;

const std::string no_text;
const std::string checked = "checked";

value& value_of(setting which) {
    return values[static_cast<size_t>(which)];
}

int at_most_int(int64_t number) {
    return static_cast<int>(std::min<int64_t>(number, INT32_MAX));
}

const char* loggable(const ini_row& row, const std::string& text) {
    return ini_is_secret(row.name) ? "********" : text.c_str();
}

int64_t number_of(ini_type type, std::string_view text) {
    switch (type) {
    case ini_type::integer: return str_to_int(text);
    case ini_type::bytes: return lib_bytes_parse64(text);
    case ini_type::time: return lib_time_parse(text);
    default: return 0;
    }
}

void assign(const ini_row& row, std::string_view text) {
    value& held = value_of(row.index);
    held.text = text;
    held.truth = held.text.find_first_of("tT1") == 0;
    held.number = number_of(row.type, held.text);
}

int64_t typed_number(setting which, ini_type type, const char* accessor, const char* kind) {
    if (ini_row_of(which).type == type) return value_of(which).number;
    emsg("Tried %s(%d) on non-%s value\n", accessor, static_cast<int>(which), kind);
    return number_of(type, ini_get(which));
}

std::vector<std::string>& lines_of(setting which, const char* accessor, std::optional<int> position = {}) {
    if (ini_row_of(which).type != ini_type::repeatable) {
        const std::string second_argument = position ? "," + std::to_string(*position) : "";
        emsg("tried %s(%d%s) on a non-multi value\n", accessor, static_cast<int>(which), second_argument.c_str());
        exit(EXIT_FAILURE);
    }
    return value_of(which).lines;
}

// What the base follows, which sees no settings.
void tell_base() {
    file_set_root(ini_get(setting::path));
    lib_set_timezone(ini_get(setting::timezone_post));
}

constexpr std::pair<log_id, setting> log_rows[] = {
    {log_id::error, setting::log_error},
    {log_id::info, setting::log_info},
    {log_id::debug, setting::log_debug},
    {log_id::tcp_info, setting::log_tcp_info},
    {log_id::tcp_data, setting::log_tcp_data},
    {log_id::stats, setting::log_stats},
    {log_id::users, setting::log_users},
    {log_id::actions, setting::log_actions},
    {log_id::email_in, setting::log_email_in},
    {log_id::email_out, setting::log_email_out},
    {log_id::ex_process, setting::log_ex_process},
    {log_id::discussion, setting::log_discussion},
    {log_id::chat, setting::log_chat},
    {log_id::talk, setting::log_talk},
    {log_id::messages, setting::log_messages},
    {log_id::warning, setting::log_warning},
};
static_assert(std::size(log_rows) == log_count);

void configure_logs() {
    log_settings settings = {.debug = ini_true(setting::debug), .testing = ini_true(setting::testing)};
    for (const auto& [log, configured_by] : log_rows) settings.logs[static_cast<size_t>(log)] = ini_get(configured_by);
    imsg_ini_reload(settings);
}

// ---- Loading

void note_unknown(wishes& wanted, std::string_view word) {
    if (std::ranges::find(obsolete_names, word) != std::end(obsolete_names)) return;
    const std::string name(utf8_cut(word, longest_unknown_name));
    imsg("Unknown setting in %s (%s) \n", given.file.c_str(), name.c_str());
    if (wanted.unknown_names.size() < most_unknown_names) wanted.unknown_names.push_back(name);
}

void take_line(wishes& wanted, std::string_view line) {
    line = str_trim(line);
    const std::string_view name = str_until(line, white_space);
    const std::string_view text = str_trim(str_until(line.substr(name.size()), "\r"));
    if (name == generate_marker) wanted.generate = true;
    if (name.empty() || name.starts_with('#')) return;

    const ini_row* row = ini_find(name);
    if (!row || name != row->name) return note_unknown(wanted, name);  // in the file, case matters

    if (row->type == ini_type::repeatable) {
        std::vector<std::string>& lines = wanted.repeated[row->index];
        if (lines.size() < ini_max_multi_values)
            lines.emplace_back(text);
        else
            emsg("Too many occurrences (%d) of multiple ini setting (%s)\n", ini_max_multi_values + 1, row->name);
    } else if (const auto [first, is_new] = wanted.single.emplace(row->index, text); !is_new) {
        emsg("Ini Symbol [%s] defined twice - ignoring and using value [%s]\n", row->name,
             loggable(*row, first->second));
    }
}

// On failure errno tells why.
std::optional<wishes> read_settings_file() {
    wishes wanted;
    line_reader lines(given.file);
    if (!lines.is_open()) return std::nullopt;
    while (const auto line = lines.next()) take_line(wanted, *line);
    if (lines.failed()) return std::nullopt;
    return wanted;
}

std::string working_directory() {
    std::error_code ignored;
    return std::filesystem::current_path(ignored);
}

void generate_values(wishes& wanted) {
    printf("Auto Generating Ini Values\n");
    const std::string path = working_directory();
    if (path.empty()) {
        printf("Can't get path\n");
        return;
    }
    wanted.single[setting::path] = path;
    printf("path=[%s]\n", path.c_str());

    const std::string host = tcp_hostname();
    if (host.empty()) {
        printf("Can't get host\n");
        return;
    }
    wanted.single[setting::domain] = host;
    wanted.single[setting::languages] = "English,UPPERCASE";
    printf("host=[%s]\n", host.c_str());
}

void add_command_line(wishes& wanted) {
    if (given.generate || wanted.generate) generate_values(wanted);
    if (given.debug) wanted.single[setting::debug] = "true";
    if (given.test_value) wanted.single[setting::test_value] = std::to_string(*given.test_value);
    for (const ini_row& row : ini_table()) {
        const auto found = given.overrides.find(row.index);
        if (found == given.overrides.end()) continue;
        if (row.type == ini_type::repeatable)
            wanted.repeated[row.index] = {found->second};
        else
            wanted.single[row.index] = found->second;
        pmsg("overriding setting [%s] = [%s]\n", row.name, loggable(row, found->second));
    }
}

void put_in_force(const ini_row& row, wishes& wanted) {
    const auto found = wanted.single.find(row.index);
    const std::string* text = found == wanted.single.end() ? nullptr : &found->second;
    if (const char* instead = text && !text->empty() && !ini_is_secret(row.name) ? ini_mistake_in(row, *text) : nullptr)
        emsg("%s is \"%s\" in the settings, which is misread. Write %s\n", row.name, text->c_str(), instead);
    if (row.type != ini_type::fixed_text || !loaded) {
        assign(row, text ? std::string_view(*text) : row.default_value);
        if (row.type == ini_type::repeatable) value_of(row.index).lines = std::move(wanted.repeated[row.index]);
    } else if (text && *text != ini_get(row.index)) {
        emsg("ini value [%s] changed from [%s] to [%s] - Must restart server for changes to take effect\n", row.name,
             ini_get(row.index).c_str(), text->c_str());
        should_restart = true;
    }
}

// How a value was understood, for the log.
std::string interpretation(const ini_row& row) {
    if (ini_is_secret(row.name)) return "";
    const value& held = value_of(row.index);
    switch (row.type) {
    case ini_type::boolean: return held.truth ? "=[true]" : "=[false]";
    case ini_type::integer: return "=[" + lib_comma(held.number) + "]";
    case ini_type::bytes: return "=[" + lib_comma(held.number) + " bytes]";
    case ini_type::time: return "=[" + lib_comma(held.number) + " seconds]";
    default: return "";
    }
}

}  // namespace

const std::string& ini_get(setting which) {
    return value_of(which).text;
}

bool ini_def(setting which) {
    return !ini_get(which).empty();
}

bool ini_true(setting which) {
    return value_of(which).truth;
}

int ini_get_int(setting which) {
    return at_most_int(typed_number(which, ini_type::integer, "ini_get_int", "int"));
}

int ini_get_time(setting which) {
    return at_most_int(typed_number(which, ini_type::time, "ini_get_time", "time"));
}

int ini_get_bytes(setting which) {
    return at_most_int(ini_get_bytes64(which));
}

int64_t ini_get_bytes64(setting which) {
    return typed_number(which, ini_type::bytes, "ini_get_bytes", "byte");
}

int ini_getd(setting which, int if_empty) {
    return ini_def(which) ? str_to_int(ini_get(which)) : if_empty;
}

int ini_test_value() {
    return ini_get_int(setting::test_value);
}

std::span<const std::string> ini_multi(setting which) {
    return lines_of(which, "ini_multi");
}

int ini_multi_count(setting which) {
    return static_cast<int>(lines_of(which, "ini_multi_count").size());
}

const std::string& ini_get_multi(setting which, int position) {
    const std::vector<std::string>& lines = lines_of(which, "ini_get_multi", position);
    return position >= 0 && position < std::ssize(lines) ? lines[position] : no_text;
}

void ini_clear_multi(setting which) {
    lines_of(which, "ini_clear_multi").clear();
}

void ini_add_multi(setting which, std::string_view text) {
    std::vector<std::string>& lines = lines_of(which, "ini_add_multi");
    if (lines.size() < ini_max_multi_values)
        lines.emplace_back(text);
    else
        emsg("too many ini multi values for %d=%d", static_cast<int>(which), ini_max_multi_values);
}

const std::string& ini_get_by_index(int row) {
    return ini_get(ini_table()[row].index);
}

bool ini_true_by_index(int row) {
    return ini_true(ini_table()[row].index);
}

const std::string& ini_get_by_name(std::string_view name) {
    const ini_row* row = ini_find(name);
    if (!row) return no_text;
    if (row->type == ini_type::boolean) return ini_true(row->index) ? checked : no_text;
    return ini_get(row->index);
}

int ini_get_int_by_name(std::string_view name) {
    const ini_row* row = ini_find(name);
    return row ? at_most_int(value_of(row->index).number) : 0;
}

bool ini_set_by_name(std::string_view name, std::string_view text) {
    const ini_row* row = ini_find(name);
    if (!row || row->type == ini_type::repeatable) return false;
    assign(*row, text);
    tell_base();
    return true;
}

std::string ini_fts_lookup(int option) {
    switch (fts_option(option)) {
    case fts_option::headers: return ini_get(setting::fts_index_headers);
    case fts_option::item_words: return ini_get(setting::fts_item_words);
    case fts_option::word_max: return ini_get(setting::fts_word_max);
    case fts_option::index_time: return "true";
    case fts_option::index_numbers: return ini_get(setting::fts_index_numbers);
    case fts_option::index_asian: return ini_get(setting::fts_index_high_bytes);
    case fts_option::index_all: return "false";
    case fts_option::log_level: return log_debug() ? "2" : log_info() ? "1" : "0";
    case fts_option::min_substring_lengths: return ini_get(setting::fts_min_substring_length);
    default: return "";
    }
}

void set_arg0(std::string_view argument) {
    given.arg0 = argument;
    const std::string directory(argument.substr(0, argument.find_last_of("/\\") + 1));
    const bool absolute = directory.find_first_of("/\\") == 0 || directory.find(':') == 1;
    given.exe_path = absolute ? directory : lib_remove_trailing_chars(working_directory(), "/") + "/" + directory;
}

const std::string& get_arg0() {
    return given.arg0;
}

const std::string& get_exe_path() {
    return given.exe_path;
}

void ini_set_ini_default(std::string_view name) {
    if (!given.file.empty()) return;
    const std::string beside_program = given.exe_path + std::string(name);
    given.file = lib_exists(beside_program) ? beside_program : "/etc/" + std::string(name);
}

void ini_setini(std::string_view path) {
    given.file = path;
}

const std::string& ini_file() {
    return given.file;
}

void ini_set_generate(bool on) {
    given.generate = on;
}

void ini_set_debug(bool on) {
    given.debug = on;
}

void ini_set_test_value(int number) {
    given.test_value = number;
}

void ini_set_override(std::string_view name, std::string_view text) {
    const ini_row* row = ini_find(name);
    if (!row || name != row->name) {
        pmsg("Invalid setting [%s]\n", std::string(name).c_str());
        return;
    }
    const std::string& kept = given.overrides[row->index] = text;
    pmsg("Overriding setting [%s]=[%s]\n", row->name, loggable(*row, kept));
}

bool ini_is_overridden(setting which) {
    return given.overrides.contains(which);
}

bool ini_load() {
    std::optional<wishes> read = given.generate ? wishes{} : read_settings_file();
    const bool readable = read.has_value();
    if (!readable && loaded) {
        // The defaults would take the address filters and the ports away from a running server.
        emsg("Couldn't find %s %s - the settings stay as they are\n", given.file.c_str(), strerror(errno));
        return false;
    }
    if (!readable) printf("Couldn't find %s %s\n", given.file.c_str(), strerror(errno));

    wishes wanted = std::move(read).value_or(wishes{});
    add_command_line(wanted);
    should_restart = false;
    for (const ini_row& row : ini_table())
        if (row.type != ini_type::heading) put_in_force(row, wanted);
    unknown_names = std::move(wanted.unknown_names);
    loaded = true;

    set_host_id(str_to_int(ini_get(setting::hid)));
    tell_base();
    configure_logs();
    dmalloc_use_list(ini_true(setting::malloc_listing));
    dmalloc_log_calls(ini_true(setting::malloc_logging));
    return readable;
}

bool ini_should_restart() {
    return should_restart;
}

void ini_log_values(const std::function<void(const std::string& line)>& write) {
    write("Ini values:[index][index2][name]=[value]=[value_interpretation]\n");
    for (int position = 0; position <= ini_last_index(); position++) {
        const ini_row& row = ini_table()[position];
        const auto write_value = [&](const std::string& text) {
            write(str_format("[%d][%d][%s]=[%s]%s\n", position, static_cast<int>(row.index), row.name,
                             loggable(row, text), interpretation(row).c_str()));
        };
        if (row.type == ini_type::heading)
            write(str_format("%s:\n", row.name));
        else if (row.type == ini_type::repeatable)
            std::ranges::for_each(ini_multi(row.index), write_value);
        else
            write_value(ini_get(row.index));
    }
}

void ini_log_errors() {
    for (const std::string& name : unknown_names)
        emsg("Unknown setting in %s (%s) \n", given.file.c_str(), name.c_str());
    unknown_names.clear();
}

void ini_free() {
    values.fill({});
    unknown_names.clear();
    loaded = should_restart = false;
}

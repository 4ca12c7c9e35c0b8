#include "admin/ini_writer.h"

#include <algorithm>
#include <filesystem>
#include <set>

#include "admin/cmd_help.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/chan_listen.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcp_ssl.h"
#include "core/tcplib.h"
#include "shell/shell.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_words.h"
#include "web/request.h"

namespace {

constexpr const char* backup_file = "parlevosvr.ini.backup";
constexpr int highest_port = 65535;
constexpr int browser_chans = 6;                    // as many as one opens at a time
constexpr int64_t settings_page_bytes = 64 * 1024;  // what it sends back, with long lists too

// The first that fits a word wins, so the compounds that stand for themselves are spared by the last two.
constexpr std::pair<const char*, const char*> default_replace_words[] = {
    {"friend", "contact"},
    {"friends", "contacts"},
    {"discussion group", "forum"},
    {"discussion groups", "forums"},
    {"discussion", "forum"},
    {"discussions", "forums"},
    {"user group", "user group"},
    {"user groups", "user groups"},
    {"news group", "news group"},
    {"news groups", "news groups"},
    {"permission group", "permission group"},
    {"permission groups", "permission groups"},
    {"group of", "group of"},
    {"groups.htm", "groups.htm"},
    {"group", "discussion"},
    {"groups", "discussions"},
};

enum class saved_by { command, form };

bool is_repeatable(const ini_row& row) {
    return row.type == ini_type::repeatable;
}

// The setting that the line begins with, or null.
const ini_row* setting_named(std::string_view line) {
    const std::string_view name = str_until(line, white_space);
    const ini_row* row = ini_find(name);
    return row && name == row->name ? row : nullptr;
}

// The reader takes an indented line too.
const ini_row* setting_of_line(std::string_view line) {
    return setting_named(str_trim_left(line));
}

std::string help_comment(const ini_row& row) {
    return str_format("\n#%s\n", row.help);
}

// Makes the new text of the file from its lines.
class ini_rewriter {
public:
    ini_rewriter(const ini_changes& changes, saved_by origin) : changes_(changes), origin_(origin) {}

    std::string rewrite(const std::vector<std::string>& lines) {
        for (const std::string& line : lines)
            if (const ini_row* row = setting_of_line(line)) old_lines_[row->index].push_back(line);
        for (const std::string& line : lines) {
            if (const ini_row* row = setting_of_line(line))
                is_repeatable(*row) ? take_repeated(*row, line) : take_single(*row, line);
            else
                take_other(line);
        }
        for (const ini_row& row : ini_table())
            if (row.type != ini_type::heading && !written_.contains(row.index)) append(row);
        return text_;
    }

private:
    bool is_changed(const ini_row& row) const { return changes_.contains(row.index); }
    void copy(std::string_view line) { text_.append(line).append("\n"); }

    void set_value(const ini_row& row, std::string_view value) {
        const std::string one_line = outside_header_value(value);
        str_appendf(text_, "%s %s\n", row.name, one_line.c_str());
        if (!ini_is_secret(row.name)) imsg("Set ini-value %s to [%s]\n", row.name, one_line.c_str());
    }

    void write(const ini_row& row) {
        written_.insert(row.index);
        if (is_changed(row))
            for (const std::string& value : changes_.at(row.index)) set_value(row, value);
        else if (is_repeatable(row))
            for (const std::string& line : old_lines_[row.index]) copy(line);
        else
            set_value(row, row.default_value);
    }

    void take_single(const ini_row& row, const std::string& line) {
        if (!written_.insert(row.index).second)
            copy("#" + line);
        else
            is_changed(row) ? write(row) : copy(line);
    }

    // A form changes the values where they stand. A command gathers them at the end of the file.
    void take_repeated(const ini_row& row, const std::string& line) {
        if (origin_ == saved_by::command) return;
        if (!is_changed(row))
            copy(line);
        else if (!written_.contains(row.index))
            write(row);
    }

    void take_other(const std::string& line) {
        const ini_row* row = line.starts_with('#') ? setting_named(std::string_view(line).substr(1)) : nullptr;
        if (row && takes_place_of_comment(*row)) return write(*row);
        copy(line);
        if (origin_ == saved_by::command) drop_help_of_repeatable();
    }

    bool takes_place_of_comment(const ini_row& row) const {
        if (is_repeatable(row) || written_.contains(row.index) || old_lines_.contains(row.index)) return false;
        return is_changed(row) || (origin_ == saved_by::command && !ini_is_overridden(row.index));
    }

    // It moves to the end with the values; else every save would add another.
    void drop_help_of_repeatable() {
        for (const ini_row& row : ini_table())
            if (is_repeatable(row) && text_.ends_with(help_comment(row)))
                text_.resize(text_.size() - help_comment(row).size());
    }

    void append(const ini_row& row) {
        const bool has_new_values = is_changed(row) && !changes_.at(row.index).empty();
        const bool is_due = is_repeatable(row) ? origin_ == saved_by::command : !ini_is_overridden(row.index);
        if (!has_new_values && !is_due) return;
        text_ += help_comment(row);
        write(row);
    }

    const ini_changes& changes_;
    const saved_by origin_;
    std::map<setting, std::vector<std::string>> old_lines_;
    std::set<setting> written_;
    std::string text_;
};

std::optional<std::vector<std::string>> read_lines(const std::string& path) {
    std::vector<std::string> lines;
    line_reader reader(path);
    while (const auto line = reader.next()) lines.emplace_back(*line);
    if (!reader.is_open() || reader.failed()) return std::nullopt;
    return lines;
}

// Without one of these no server starts. An empty one in the file, as a slip of the hand leaves it, is filled in too.
constexpr setting required[] = {setting::path, setting::domain};

bool is_address_of_ours(const std::string& address) {
    int any_port = 0;
    const int fd = tcp_listen(any_port, address);
    return fd >= 0 && socket_close(fd);
}

constexpr setting port_settings[] = {
    setting::port,      setting::extra_ports,      setting::ssl_port,  setting::extra_ssl_ports,
    setting::nntp_port, setting::nntp_extra_ports, setting::smtp_port, setting::jabber_server_port,
    setting::port_tell, setting::ssl_port_tell};

bool are_ports(const ini_row& row, const std::string& value) {
    if (row.type == ini_type::integer) return str_to_int(value) >= 0 && str_to_int(value) <= highest_port;
    return std::ranges::all_of(token_split(value, ", \t"), [](const std::string& word) {
        return lib_is_number(word) && str_to_int(word) <= highest_port;
    });
}

// The ports of the web interface, with these changes or without any.
std::vector<int> web_ports(const ini_changes& changes) {
    const auto value_of = [&](setting which) {
        const auto found = changes.find(which);
        return found == changes.end() ? ini_get(which) : found->second.at(0);
    };
    std::vector<int> ports;
    for (const auto& [main, extra] :
         {std::pair{setting::port, setting::extra_ports}, {setting::ssl_port, setting::extra_ssl_ports}})
        for (const int port : chan_parse_ports(str_to_int(value_of(main)), value_of(extra)))
            if (port > 0) ports.push_back(port);
    return ports;
}

// Of those that are new the first on which nobody could reach us: another program has it, or only root may.
std::optional<int> unusable_port(const ini_changes& changes) {
    const std::vector<int> open = web_ports({});
    for (int port : web_ports(changes)) {
        if (std::ranges::count(open, port) > 0) continue;
        const int fd = tcp_listen(port, ini_get(setting::bind_address));
        if (fd < 0) return port;
        socket_close(fd);
    }
    return std::nullopt;
}

// Our own connections take their places before any visitor's.
bool leaves_room_for_a_browser(int max_chans) {
    return max_chans >= browser_chans + std::ranges::count(chan_getlist(), false, &chan::accepted);
}

// Empty, connections_from admits all and admin_from nobody. From the command line any list can be changed again.
bool admits_administrator(setting which, const std::string& addresses) {
    if (addresses.empty()) return which == setting::connections_from;
    return !cur.chan || lib_ip_from_match(cur.chan->fd, addresses);
}

// A wrong value of some of these shows only at the next start.
bool keeps_server_reachable(setting which, const std::string& value, const ini_changes& changes) {
    switch (which) {
    case setting::port:
    case setting::extra_ports:
    case setting::ssl_port:
    case setting::extra_ssl_ports: return !web_ports(changes).empty();
    case setting::max_online_users: return str_to_int(value) > 0;
    case setting::max_chans: return leaves_room_for_a_browser(str_to_int(value));
    case setting::max_tcp_data_size: return lib_bytes_parse64(value) >= settings_page_bytes;
    case setting::path: return lib_exists(value + "/user_fields.dat");
    case setting::hid: return str_to_int(value) > 0;
    case setting::bind_address: return value.empty() || is_address_of_ours(value);
    case setting::connections_from:
    case setting::admin_from: return admits_administrator(which, value);
    default: return true;
    }
}

std::string why_unreachable(setting which, const std::string& value) {
    const char* name = ini_row_of(which).name;
    if (which != setting::connections_from && which != setting::admin_from)
        return lang_stringf("The setting %s can't be \"%s\": after a restart nobody could reach the server", name,
                            value.c_str());
    return lang_stringf("The setting %s can't be \"%s\": it would shut you out. Your address is %s", name,
                        value.c_str(), cur.chan ? chan_remote_ip(*cur.chan).c_str() : "127.0.0.1");
}

refusal why_unusable(const ini_changes& changes) {
    for (const auto& [which, values] : changes) {
        const ini_row& row = ini_row_of(which);
        const char* name = row.name;
        const std::string value(values.empty() ? "" : str_trim(values[0]));
        if (value.empty() && std::ranges::count(required, which) > 0)
            return lang_stringf("The setting %s can't be empty: the server would not start again", name);
        if (value == ini_get(which)) continue;  // a page sends back what it has shown
        const std::string shown = ini_is_secret(name) ? "********" : value;
        if (const char* instead = ini_mistake_in(row, value))
            return lang_stringf("The setting %s can't be \"%s\": write %s", name, shown.c_str(), lang_get(instead)) +
                   ". " + site_words(row.help);
        if (std::ranges::count(port_settings, which) > 0 && !are_ports(row, value))
            return lang_stringf("The setting %s can't be \"%s\": a port is a number up to 65535", name, value.c_str());
        if (which == setting::ssl_cipher_suite && !tcp_ssl_has_ciphers(value))
            return lang_stringf("The setting %s can't be \"%s\": OpenSSL knows no such cipher", name, value.c_str());
        if (which == setting::domain && !is_host_alone(value))
            return lang_stringf("The setting %s can't be \"%s\": write the name alone, such as chat.example.org", name,
                                value.c_str());
        if (!keeps_server_reachable(which, value, changes)) return why_unreachable(which, value);
    }
    if (const std::optional<int> port = unusable_port(changes))
        return lang_stringf(
            "The server can't listen on port %d. Another program may have it, or it needs the rights of root", *port);
    return std::nullopt;
}

ini_changes with_requirements(ini_changes changes, const std::vector<std::string>& lines) {
    for (const setting which : required) {
        const std::string_view name = ini_row_of(which).name;
        const auto line = std::ranges::find_if(lines, [&](const std::string& each) {
            const ini_row* row = setting_of_line(each);
            return row && row->index == which;
        });
        const bool has_value = line != lines.end() && str_trim(*line).size() > name.size();
        if (!has_value && !ini_is_overridden(which) && ini_def(which)) changes.insert({which, {ini_get(which)}});
    }
    return changes;
}

refusal save(const ini_changes& wanted, saved_by origin) {
    if (refusal why = why_unusable(wanted)) return why;
    std::error_code missing;
    const std::string path = std::filesystem::canonical(ini_file(), missing);  // it may be a link to another disk
    const auto lines = read_lines(path);
    if (!lines) return "Could not open ini file " + ini_file();

    const std::string temp_path = path + "tmp";
    file_replacement replacement(path, {.temp_path = temp_path, .sync = true});
    if (!replacement) return "Could not create temp ini file " + temp_path;
    const ini_changes changes = with_requirements(wanted, *lines);
    const std::string text = ini_rewriter(changes, origin).rewrite(*lines);
    replacement.write(text);
    imsg("renaming %s to %s\n", temp_path.c_str(), path.c_str());
    if (!replacement.commit()) return "Can't save ini file settings - failed to write to new config file";

    cmd_reload_settings();
    cmd_generate_help_files();  // two saves within one second leave the file's time as it was
    // The copy is what helps when nobody can reach the server any more, so it must be of a file with which one could.
    // The settings are saved by now: its failure is only for the error log.
    if (chan_is_listening())
        (void)file_replace(file_root(backup_file), text, {.mode = 0600});  // it holds the passwords
    return std::nullopt;
}

// ---- The request's form

// One that has everything else, as the page of all settings does, has the boxes too: a browser sends no empty box.
bool form_has_all_but_boxes() {
    return std::ranges::all_of(ini_table(), [](const ini_row& row) {
        return row.type == ini_type::heading || row.type == ini_type::boolean ||
               form_value_specified(is_repeatable(row) ? str_format("%s_1", row.name) : row.name);
    });
}

class settings_form {
public:
    ini_changes changes() const {
        ini_changes changes;
        for (const ini_row& row : ini_table()) {
            if (row.type == ini_type::heading || !has(row)) continue;
            std::vector<std::string> values = values_of(row);
            if (!is_only_sent_back(row, values)) changes[row.index] = std::move(values);
        }
        return changes;
    }

private:
    bool has_field(const std::string& name) const {
        return form_value_specified("is_" + name) || (!must_be_marked_ && form_value_specified(name));
    }

    bool has(const ini_row& row) const {
        if (row.type == ini_type::boolean && has_all_boxes_) return true;
        if (!is_repeatable(row)) return has_field(row.name);
        for (int k = 1; k <= (must_be_marked_ ? 1 : most_fields); k++)
            if (has_field(str_format("%s_%d", row.name, k))) return true;
        return false;
    }

    std::vector<std::string> values_of(const ini_row& row) const {
        if (is_repeatable(row)) return repeated_values(row);
        if (row.type == ini_type::boolean) return {form_def(row.name) ? "true" : "false"};
        return {form_find(row.name)};
    }

    // Of the values that the form leaves out, those behind the last mark go. Without marks they stay.
    std::vector<std::string> repeated_values(const ini_row& row) const {
        std::vector<std::string> values;
        for (int k = 1; k <= most_fields && values.size() < ini_max_multi_values; k++) {
            const std::string name = str_format("%s_%d", row.name, k);
            const bool is_there = has_field(name);
            if (must_be_marked_ && !is_there) break;
            const std::string& value = is_there ? form_find(name) : ini_get_multi(row.index, k - 1);
            if (!value.empty()) values.push_back(value);
        }
        return values;
    }

    // A page shows the values in force, also those that only the command line gives.
    static bool is_only_sent_back(const ini_row& row, const std::vector<std::string>& values) {
        if (row.type == ini_type::password && values[0] == ini_unchanged_password) return true;
        if (!ini_is_overridden(row.index)) return false;
        if (is_repeatable(row)) return std::ranges::equal(values, ini_multi(row.index));
        return row.type == ini_type::boolean ? (values[0] == "true") == ini_true(row.index)
                                             : values[0] == ini_get(row.index);
    }

    static constexpr int most_fields = ini_max_multi_values + 1;  // the page has one more for a new value
    const bool must_be_marked_ = form_value_specified("is_must_exist");
    const bool has_all_boxes_ = !must_be_marked_ && form_has_all_but_boxes();
};

}  // namespace

refusal cmd_ini_save(const ini_changes& changes) {
    return save(changes, saved_by::command);
}

refusal cmd_ini_save_form() {
    return save(settings_form().changes(), saved_by::form);
}

// What is built from the settings is built from the browser's templates, whoever asks.
void cmd_reload_settings() {
    const bool is_client = cur.is_zelvik_client;
    cmd_set_client_mode(false);
    kalto_ini_reload();
    cmd_set_client_mode(is_client);
    cmd_lang_check();
}

ini_changes install_default_english_replace_words() {
    std::vector<std::string> values;
    for (const auto& [from, to] : default_replace_words) values.push_back(str_format("\"%s\"->\"%s\"", from, to));
    return {{setting::english_replace_words, values}};
}

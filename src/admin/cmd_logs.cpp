// The administrator's view of a running server: the end of any log, searched in turns, and the page of its status.
#include <cerrno>
#include <cstring>
#include <deque>
#include <memory>

#include "admin/cmd_reports.h"
#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

constexpr const char* default_log = "error.log";
constexpr int default_tail_kb = 10;
constexpr size_t longest_line = 4999;
constexpr size_t most_shown_bytes = 2'000'000;
constexpr int lines_between_clock_checks = 256;

// ---- The end of a file

// Logs hold what strangers have sent.
std::string for_reader(std::string_view text, bool as_html) {
    return as_html ? lib_textarea_encode(text) : std::string(text);
}

struct file_tail {
    std::string path, search;
    bool as_html = false;
    int64_t end = 0;  // the file's size when it was asked for: it may grow as fast as it is read
    std::optional<line_reader> reader;

    std::string heading;
    std::deque<std::string> lines;  // the newest that fit
    size_t line_bytes = 0;
    int64_t left_out = 0;
};

std::shared_ptr<file_tail> tail_open(const std::string& path, int64_t bytes, const std::string& search) {
    auto tail = std::make_shared<file_tail>(file_tail{path, search, !cur.is_zelvik_client});
    imsg_flush();
    if (!lib_is_file(path)) {
        tail->heading = str_format("That file (%s) does not exist\r\n", path.c_str());
        return tail;
    }
    imsg_close();
    tail->end = lib_disk_file_size(path);
    tail->heading = str_format("Showing last %s bytes of %s matching search \"%s\"\r\n"
                               "Contents of [%s]. File Size = %s bytes. Last modified on %s:\r\n",
                               lib_comma(bytes).c_str(), path.c_str(), search.c_str(), path.c_str(),
                               lib_comma(tail->end).c_str(), get_time(lib_file_time(path)).c_str());
    const int64_t start = std::max<int64_t>(tail->end - bytes, 0);
    if (!tail->reader.emplace(path, start).is_open()) {
        str_appendf(tail->heading, "Can't read [%s] (%s)\r\n", path.c_str(), strerror(errno));
        tail->reader.reset();
    } else if (start > 0) {
        tail->reader->next();  // what is left of a line
    }
    return tail;
}

void tail_keep(file_tail& tail, std::string_view line) {
    tail.lines.push_back(for_reader(utf8_cut(lib_chop_eol(line), longest_line), tail.as_html) + "\r\n");
    tail.line_bytes += tail.lines.back().size();
    for (; tail.line_bytes > most_shown_bytes; tail.left_out++) {
        tail.line_bytes -= tail.lines.front().size();
        tail.lines.pop_front();
    }
}

bool tail_read(file_tail& tail, const turn& now) {
    if (!tail.reader) return false;
    for (int count = 1; const auto line = tail.reader->next(); count++) {
        if (tail.reader->line_start() >= tail.end) break;
        if (strstrnc(*line, tail.search)) tail_keep(tail, *line);
        if (count % lines_between_clock_checks == 0 && now.is_over()) return true;
    }
    return false;
}

void cmd_show_file_search(const file_tail& tail) {
    hprint(for_reader(tail.heading, tail.as_html));
    if (!tail.reader) return;
    if (tail.left_out > 0) hprintf("[%s earlier lines are left out]\r\n", lib_comma(tail.left_out).c_str());
    for (const std::string& line : tail.lines) hprint(line);
    const char* ending = tail.reader->failed() ? "Failed to read the rest of" : "End of file";
    hprint(for_reader(str_format("[%s (%s)]\r\n", ending, tail.path.c_str()), tail.as_html));
}

// ---- The log page

std::string chosen_log() {
    const std::string& name = form_find(form_def("log_name2") ? "log_name2" : "log_name");
    return outside_name_ok(name) ? name : default_log;
}

int chosen_size_kb() {
    const int size = form_find_int("log_size");
    return size > 0 ? size : default_tail_kb;
}

// The chosen one too, which may not have been written yet.
void show_log_names() {
    std::vector<std::string> names{chosen_log(), default_log};
    if (lib_is_dir(file_root("log")))
        for (const std::string& path : wild_find(file_root("log/*.log*")).names)
            names.emplace_back(lib_file_name(path));
    std::ranges::sort(names);
    names.erase(std::unique(names.begin(), names.end()), names.end());
    for (const std::string& name : names) {
        tpl_set("file_name", name);
        tpl_set_on("is_chosen", name == chosen_log());
        tpl_show_cb();
    }
}

void show_log_page(const file_tail& tail) {
    if (cur.is_zelvik_client) {
        cmd_hprint_success();
        return cmd_show_file_search(tail);
    }
    tpl_reset("log_name2");
    tpl_reset("log_search");
    tpl_set2("name_selected_", chosen_log(), "selected");
    tpl_set2("size_selected_", std::to_string(chosen_size_kb()), "selected");
    tpl_set_on("is_admin_logs", true);
    tpl_set_callback([&] { cmd_show_file_search(tail); });
    tpl_set_callback1(show_log_names);
    tpl_show("admin_logs.htm");
}

void cmd_admin_logs(chan& c) {
    if (!cmd_root_check()) return;
    const auto tail =
        tail_open(file_root("log/" + chosen_log()), int64_t(chosen_size_kb()) * 1024, form_find("log_search"));
    cmd_search_in_turns(
        c, [tail](const turn& now) { return tail_read(*tail, now); }, [tail] { show_log_page(*tail); });
}

void cmd_show_log(chan&) {
    if (cmd_root_check()) cmd_show_file(imsg_getfile());
}

void cmd_show_error_log(chan&) {
    if (cmd_root_check()) cmd_show_file(emsg_getfile());
}

// ---- The status page

// The report names users, and wants to be a text file.
std::string status_as_html() {
    const reply_head page_head = cur.reply;
    std::string report;
    set_hprint_buffer(report, most_shown_bytes);
    cmd_status();
    set_hprint_buffer_standard();
    cur.reply = page_head;
    return lib_textarea_encode(report);
}

void cmd_admin_status(chan&) {
    if (!cmd_root_check()) return;
    if (cur.is_zelvik_client) return cmd_status();
    tpl_set_callback([report = status_as_html()] { hprint(report); });
    tpl_set_on("is_status_page", true);
    tpl_show("config_status.htm");
}

const command_table commands{
    {chain::local_user, 32, "cmd_admin_status", match::either, cmd_admin_status, sent_from::any_page},
    {chain::admin_user, 12, "cmd_admin_logs", match::either, cmd_admin_logs, sent_from::any_page},
    {chain::admin_user, 14, "cmd_show_log", match::either, cmd_show_log, sent_from::any_page},
    {chain::admin_user, 15, "cmd_show_error_log", match::either, cmd_show_error_log, sent_from::any_page},
};

}  // namespace

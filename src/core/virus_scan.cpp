#include "core/virus_scan.h"

#include <sys/types.h>

#include <algorithm>
#include <deque>
#include <vector>

#include "base/disk_use.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_path.h"
#include "base/lib_spawn.h"
#include "base/lib_text.h"
#include "base/mfile.h"
#include "base/phrases.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/lib_active.h"

namespace {

constexpr std::string_view path_mark = "$FILE$";
constexpr int max_scanners = 4;
constexpr int64_t hung_after_ms = 600'000;  // such a scanner goes on, but keeps nobody waiting any more
constexpr size_t spare_lines = 1000;

struct unscanned_file {
    std::string path;
    int uid;
};

struct running_scan {
    unscanned_file file;
    int64_t counted;  // its disk use when the scan began
    pid_t scanner;
    int64_t started_ms;
};

std::deque<unscanned_file> waiting;
std::vector<running_scan> running;
size_t listed = 0;  // lines of the file

// ---- The list on disk. It has each file before its scan begins, and may still have some whose scan has ended.

std::string list_path() {
    return file_root("work/unscanned.dat");
}

std::string list_line(const unscanned_file& file) {
    return std::to_string(file.uid) + " " + file.path + "\n";
}

void list_write() {
    std::string lines;
    for (const running_scan& each : running) lines += list_line(each.file);
    for (const unscanned_file& each : waiting) lines += list_line(each);
    listed = running.size() + waiting.size();
    if (lines.empty())
        mem_remove(list_path());
    else
        (void)file_replace(list_path(), lines);
}

void list_shorten() {
    const size_t left = running.size() + waiting.size();
    if (listed > 0 && (left == 0 || listed > 2 * left + spare_lines)) list_write();
}

// ---- Scanners

// The command is split before the path goes in, so that the path stays within its word whatever it holds.
pid_t start_scanner(const std::string& path) {
    const std::string& configured = ini_get(setting::external_viruschecker);
    if (configured.empty()) return 0;
    std::vector<std::string> words = split_with_phrases(configured, "\"", spawn_max_words, true);
    const auto marked =
        std::ranges::find_if(words, [](const std::string& word) { return str_contains(word, path_mark); });
    if (marked == words.end()) {
        emsg("No $FILE$ found in virus scan process (%s)\n", configured.c_str());
        return 0;
    }
    marked->replace(marked->find(path_mark), path_mark.size(), path);

    const std::string command = str_join(words, " ");
    pmsg("Spawning virus scan process [%s]\n", command.c_str());
    const spawned scanner = lib_spawn_unheard(words);
    pmsg("robot_start(%s)=%d\n", command.c_str(), scanner.pid);
    if (!scanner) emsg("Could not spawn [%s] %.500s\n", command.c_str(), scanner.error.c_str());
    return scanner.pid;
}

void tell_change(const running_scan& scan) {
    const int64_t change = disk_use(scan.file.path) - scan.counted;
    if (scan.file.uid != 0 && change != 0) virus_scan_resized(scan.file.uid, change);
}

bool take_end(const running_scan& scan) {
    if (spawn_isalive(scan.scanner)) return false;
    tell_change(scan);
    return true;
}

// A file that has gone while it waited needs none.
void start_next() {
    const unscanned_file file = std::move(waiting.front());
    waiting.pop_front();
    if (!lib_exists(file.path)) return;
    const int64_t size = disk_use(file.path);
    if (const pid_t scanner = start_scanner(file.path); scanner > 0)
        running.push_back({file, size, scanner, lib_milli_time()});
}

// Each free place is tried once: scanners that cannot be started must not hold up the loop.
void start_some() {
    if (waiting.empty()) return;
    const int64_t hung_since_ms = lib_milli_time() - hung_after_ms;
    const auto has_place = [&](const running_scan& each) { return each.started_ms > hung_since_ms; };
    for (auto n = std::ranges::count_if(running, has_place); n < max_scanners && !waiting.empty(); n++) start_next();
}

}  // namespace

void robot_virus_scan(const std::string& path, int uid) {
    dmsg("robot_virus_scan(%s)\n", path.c_str());
    if (!ini_def(setting::external_viruschecker)) return;
    waiting.push_back({path, uid});
    listed += file_append(list_path(), list_line(waiting.back()));
    start_some();
}

void virus_scan_settle(const std::string& path) {
    for (running_scan& each : running) {
        if (each.file.path != path) continue;
        tell_change(each);
        each.file.uid = 0;
    }
}

void virus_scan_forget(int uid) {
    for (running_scan& each : running)
        if (each.file.uid == uid) each.file.uid = 0;
}

void virus_scan_load() {
    line_reader lines(list_path());
    while (const auto line = lines.next()) {
        const text_halves fields = str_cut(*line, ' ');
        if (lines.line_complete()) waiting.push_back({std::string(fields.after), str_to_int(fields.before)});
        listed++;
    }
}

void virus_scan_continue() {
    std::erase_if(running, take_end);
    start_some();
    list_shorten();
}

bool virus_scan_is_waiting() {
    return !waiting.empty();
}

void virus_scan_free() {
    std::erase_if(running, take_end);
    if (listed > 0) list_write();
    waiting.clear();
    running.clear();
    listed = 0;
}

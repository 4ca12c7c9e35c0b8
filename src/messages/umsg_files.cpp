#include "messages/umsg_files.h"

#include <unordered_map>

#include "base/dlib.h"
#include "base/lib_file.h"
#include "base/lib_spawn.h"
#include "core/virus_scan.h"
#include "messages/umsg.h"
#include "messages/umsg_summary.h"

namespace {

struct scan {
    pid_t scanner;
    int uid;
    int64_t counted;  // the file's size before it
};

std::unordered_map<std::string, scan> scans;  // by path

void count_what_is_left(const std::string& path, const scan& of_file) {
    if (const int64_t change = lib_disk_file_size(path) - of_file.counted) user_file_quota_add(of_file.uid, change);
}

}  // namespace

umsg_new_files::~umsg_new_files() {
    for (const std::string& path : paths_) mem_remove(path);
}

bool umsg_new_files::add(std::string_view data) {
    const std::string path = file_user_attachment_name(uid_, mid_, static_cast<int>(paths_.size()));
    umsg_change_summary(uid_);  // before the files, so that a crash cannot leave them uncounted
    lib_mkdir(path);
    if (!lib_file_write(path, data)) return false;
    paths_.push_back(path);
    return true;
}

void umsg_new_files::keep() {
    for (const std::string& path : paths_) {
        const int64_t size = lib_disk_file_size(path);
        user_file_quota_add(uid_, size);
        if (const pid_t scanner = robot_virus_scan(path)) scans[path] = {scanner, uid_, size};
    }
    paths_.clear();
}

int64_t umsg_remove_file(int uid, int mid, int n) {
    const std::string path = file_user_attachment_name(uid, mid, n);
    if (const auto running = scans.extract(path)) count_what_is_left(path, running.mapped());
    const int64_t size = lib_disk_file_size(path);
    if (!mem_remove(path)) return 0;
    user_file_quota_add(uid, -size);
    return size;
}

void umsg_count_scanned_files() {
    std::erase_if(scans, [](const auto& entry) {
        if (spawn_isalive(entry.second.scanner)) return false;
        count_what_is_left(entry.first, entry.second);
        return true;
    });
}

void umsg_forget_scans(int uid) {
    std::erase_if(scans, [&](const auto& entry) { return entry.second.uid == uid; });
}

#include "messages/umsg_files.h"

#include "base/before_main.h"
#include "base/disk_use.h"
#include "base/dlib.h"
#include "base/lib_file.h"
#include "core/ini.h"
#include "core/virus_scan.h"
#include "messages/umsg.h"
#include "messages/umsg_summary.h"

namespace {

const before_main quota{[] { virus_scan_resized = user_file_quota_add; }};

}  // namespace

umsg_new_files::~umsg_new_files() {
    for (const new_file& file : files_) mem_remove(file.path);
}

bool umsg_new_files::add(std::string_view data, const std::shared_ptr<stored_file>& stored_at) {
    const std::string path = file_user_attachment_name(uid_, mid_, static_cast<int>(files_.size()));
    umsg_change_summary(uid_);  // before the files, so that a crash cannot leave them uncounted
    lib_mkdir(path);
    const bool is_shared = umsg_files_are_shared() && stored_at->link_to(path);
    if (!is_shared && !lib_file_write(path, data)) return false;
    files_.push_back({path, is_shared ? nullptr : stored_at});
    return true;
}

void umsg_new_files::keep() {
    for (const auto& [path, written_for] : files_) {
        if (written_for) *written_for = stored_file(path);
        user_file_quota_add(uid_, disk_use(path));
        robot_virus_scan(path, uid_);
    }
    files_.clear();
}

// We only ever remove or replace a file, which leaves the others theirs. A scanner may mend it where it lies.
bool umsg_files_are_shared() {
    return !ini_def(setting::external_viruschecker);
}

int64_t umsg_remove_file(int uid, int mid, int n) {
    const std::string path = file_user_attachment_name(uid, mid, n);
    virus_scan_settle(path);
    const int64_t size = lib_disk_file_size(path), use = disk_use(path);
    if (!mem_remove(path)) return 0;
    user_file_quota_add(uid, -use);
    return size;
}

/*
 * Copies files into an installation, moves the directories they replace into numbered backups, and
 * hands what root has made to the installation's owner. State travels in the install_run: steps
 * add what failed to its list and carry on, and the first backup settles a number that later
 * backups share or raise. The report on changes reads that number, so it has to follow the backup
 * of its set. Ownership is read from the disk on each call, and changing to the owner cannot be
 * undone, so work that needs root comes before it.
 */
#include "admin/install_files.h"

#include <dirent.h>
#include <fcntl.h>
#include <grp.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>

#include "admin/install_changes.h"
#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"

namespace {

constexpr size_t copy_block_bytes = 1 << 20;

bool copy_whole(const std::string& source, const std::string& path, std::optional<mode_t> mode) {
    const disk_file from(source, open_for::reading);
    if (!from) {
        perror(source.c_str());
        return false;
    }
    // Until commit() the old file stays at path, so each early return below leaves it as it was.
    file_replacement to(path, {.mode = mode});
    for (;;) {
        // The size written so far is also the place to read from. A file of 2.5 MiB comes as
        // blocks of 1, 1 and 0.5 MiB, then an empty one that marks the end; no value at all means
        // that reading failed.
        const std::optional<std::string> block = from.read_up_to(to.size(), copy_block_bytes);
        if (!block || !to) return false;
        // Bytes that an ordinary user writes clear the set-user-id bit.
        if (block->empty()) return to.commit() && (!mode || chmod(path.c_str(), *mode) == 0);
        to.write(*block);
    }
}

// Nothing when we are not root, or it is root's own.
std::optional<struct stat> other_owner(const install_run& run) {
    struct stat status;
    // The directory's owner counts only when users.dat cannot be examined, as in an installation
    // that has none yet.
    if (geteuid() != 0 || (stat(run.in("users.dat").c_str(), &status) != 0 && stat(run.dest.c_str(), &status) != 0))
        return {};
    return status.st_uid == 0 ? std::nullopt : std::optional(status);
}

// It goes by descriptors and leaves out links, so that the owner can have nothing given to him that lies elsewhere.
// Takes the descriptor over.
void give_roots_files(int directory_fd, uid_t uid, gid_t gid) {
    DIR* directory = fdopendir(directory_fd);
    if (!directory) {
        // A failed fdopendir leaves the descriptor with us; after a successful one, closedir
        // closes it.
        close(directory_fd);
        return;
    }
    while (const dirent* entry = readdir(directory)) {
        if (equal(entry->d_name, ".") || equal(entry->d_name, "..")) continue;
        // O_NOFOLLOW makes the opening of a link fail, and O_NONBLOCK keeps a named pipe without a
        // writer from hanging the walk.
        const int fd = openat(directory_fd, entry->d_name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
        struct stat status;
        const bool known = fd >= 0 && fstat(fd, &status) == 0, is_directory = known && S_ISDIR(status.st_mode);
        // A file with a second hard link may also be known by a name outside the installation, so
        // it keeps its owner.
        const bool is_file = known && S_ISREG(status.st_mode) && status.st_nlink == 1;
        // A change of the owner clears the set-user-id bit.
        if ((is_directory || is_file) && status.st_uid == 0 &&
            (fchown(fd, uid, gid) != 0 || fchmod(fd, status.st_mode & 07777) != 0))
            emsg("Could not give [%s] to the owner of the installation - %s\n", entry->d_name, strerror(errno));
        // The call below closes the descriptor of a directory; any other is closed here.
        if (is_directory)
            give_roots_files(fd, uid, gid);
        else if (fd >= 0)
            close(fd);
    }
    closedir(directory);
}

}  // namespace

// The list only grows, so a caller can compare its size before and after some steps to learn
// whether one of them failed.
bool install_run::check(bool went_well, const std::string& what) {
    if (!went_well) failed.push_back(what);
    return went_well;
}

// Compares device and inode, so two spellings of a path or a link to the file count as the same.
// False when either is missing.
bool install_same_file(const std::string& a, const std::string& b) {
    struct stat one, other;
    return stat(a.c_str(), &one) == 0 && stat(b.c_str(), &other) == 0 && one.st_dev == other.st_dev &&
           one.st_ino == other.st_ino;
}

void do_copy2(install_run& run, const std::string& source, const std::string& name, existing old,
              std::optional<mode_t> mode) {
    const std::string path = run.in(name);
    if ((old == existing::kept && lib_exists(path)) || install_same_file(source, path)) {
        imsg("Not copying [%s] to [%s] since [%s] already exists\n", source.c_str(), path.c_str(), path.c_str());
        // A file that is kept still gets the mode asked for.
        if (mode) run.check(chmod(path.c_str(), *mode) == 0, "setting the mode of " + name);
        return;
    }
    imsg("Copying [%s] to [%s]\n", source.c_str(), path.c_str());
    lib_mkdir(path);
    run.check(copy_whole(source, path, mode), "copying " + name);
}

void do_copy(install_run& run, const std::string& source, const std::string& directory, existing old) {
    do_copy2(run, source, directory + "/" + std::string(lib_file_name(source)), old);
}

void do_xcopy2(install_run& run, const std::string& pattern, const std::string& directory, bool report_missing,
               existing old) {
    imsg("do_xcopy(%s,%s,%d\n", pattern.c_str(), directory.c_str(), report_missing);
    const std::vector<std::string> sources = wild_find(pattern).names;
    if (report_missing && !run.check(!sources.empty(), "finding " + pattern))
        pmsg("Installation files missing {%s} \n", pattern.c_str());
    for (const std::string& source : sources) do_copy(run, source, directory, old);
}

void install_give_to_owner(const install_run& run) {
    const std::optional<struct stat> owner = other_owner(run);
    if (!owner) return;
    const int fd = open(run.dest.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (fd >= 0) give_roots_files(fd, owner->st_uid, owner->st_gid);
}

void install_become_owner(const install_run& run) {
    const std::optional<struct stat> owner = other_owner(run);
    if (!owner) return;
    // The groups go first, since after setuid the process no longer has the right to change them.
    if (setgroups(0, nullptr) != 0 || setgid(owner->st_gid) != 0 || setuid(owner->st_uid) != 0) {
        emsg("Could not become the owner of [%s] - %s\n", run.dest.c_str(), strerror(errno));
        _exit(1);
    }
}

std::string install_backup_name(int number, const std::string& name) {
    return str_format("old/%d/%s", number, name.c_str());
}

// With first_backup_num 3 and old/3 present, the answer is 4, even if old/0 to old/2 are gone.
int install_next_backup_num(const install_run& run) {
    // Where older backups were deleted to make room, what makes up for a run still comes after that run's.
    int number = std::max(run.first_backup_num, 0);
    while (lib_exists(run.in(install_backup_name(number, "")))) number++;
    return number;
}

bool install_backup_dir(install_run& run, const std::string& name) {
    const std::string path = run.in(name);
    imsg("backup_dir(%s)\n", path.c_str());
    if (lib_exists(path)) {
        // A reference, so the run remembers each increase. If old/1/tpl is taken when tpl is
        // backed up again, the number becomes 2, and later sets go to old/2 as well.
        int& number = run.last_backup_num;
        if (number < 0) number = install_next_backup_num(run);
        if (run.first_backup_num < 0) run.first_backup_num = number;
        while (lib_exists(run.in(install_backup_name(number, name)))) number++;
        const std::string backup = install_backup_name(number, name);
        lib_mkdir(run.in(backup));
        if (!run.check(rename(path.c_str(), run.in(backup).c_str()) == 0, "backing up " + name)) {
            emsg("Failed to backup [%s] - will not replace with new copies\n", path.c_str());
            emsg("Make sure there are no files open in [%s] and restart the upgrade\n", path.c_str());
            return false;
        }
        pmsg("Backed up [%s] to [%s] and replaced with new files\n", path.c_str(), backup.c_str());
    }
    // Reached also when there was nothing to back up, so a new installation gets its directory
    // here.
    lib_mkdir(path + "/");
    return true;
}

void install_log_changes(install_run& run, const std::string& set) {
    // The path is the same whether the whole set or only its Original was moved: both end in
    // old/1/tpl/Original. Without a backup the number is still -1, and no such directory is found.
    const std::string before = run.in(install_backup_name(run.last_backup_num, set + "/Original")),
                      report = set + "/changes.txt";
    if (lib_is_dir(before))
        run.check(check_dir_changes(before, run.in(set + "/Original"), run.in(report)), "writing " + report);
}

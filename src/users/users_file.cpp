#include "users/users_file.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <tuple>
#include <vector>

#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "core/kalto.h"
#include "core/vars.h"
#include "users/user_line.h"
#include "users/user_table.h"

namespace {

constexpr std::string_view version_line = "100\n";
constexpr mode_t owner_only = 0600;  // the passwords in it can be unscrambled
constexpr size_t padding = 10;       // by which a line can grow before it has to move
// A longer one by an eighth: with each move it leaves more behind.
constexpr size_t long_line_bytes = 1000, long_line_padding_share = 8;
constexpr size_t max_padded_length = 33395;
constexpr int64_t short_line_bytes = 128;  // for guessing the number of users from the size of the file
constexpr int64_t memory_page_bytes = 4096;
constexpr size_t users_per_clean_step = 500;
constexpr int64_t max_void_bytes = 64 << 20;   // in old lines, when users.dat need not wait for the daily compaction
constexpr int64_t clean_sync_bytes = 4 << 20;  // so that the wait for the disk at the end is a short one

disk_file users_dat;
int64_t void_bytes = 0;    // in it, as far as we have left them there
bool load_failed = false;  // the table does not know what the file holds

// While the compaction runs, the places of the users that it has passed are in users.tmp.
struct {
    disk_file users_tmp;  // closed when none runs
    user_walk walk;
    int64_t synced_bytes = 0;
    int64_t users_dat_bytes = 0;  // when it began
} compaction;

std::string users_path() {
    return file_root("users.dat");
}

bool open_users_dat() {
    if (!users_dat && !load_failed && uinfo_create_users_if_not_there(users_path()))
        users_dat = disk_file(users_path(), open_for::updating);
    return bool(users_dat);
}

std::string padded(std::string line) {
    const size_t wished = line.size() > long_line_bytes ? line.size() / long_line_padding_share : padding;
    line.append(std::min(wished, max_padded_length - std::min(line.size(), max_padded_length)), ' ');
    return line += '\n';
}

// ---- Writing one line

// The old line is voided only when the new one is there. Should that fail, or never happen, the later line wins.
bool append_line(disk_file& file, Uinf& u, const std::string& line) {
    dmsg("appending user details\n");
    const std::string start(file.size() == 0 ? version_line : "");
    const std::optional<int64_t> position = file.append(start + line);
    if (!position) return false;
    if (u.line_size > 0) {
        dmsg("voiding old user details entry\n");
        void_bytes += u.line_size;
        std::ignore = file.write_at(u.file_pos, "#");
    }
    u.file_pos = *position + std::ssize(start);
    u.line_size = line.size();
    return true;
}

// A process that is killed can leave a write half done, though only between two pages of the file. While a line
// across such a border is rewritten, a copy therefore stands at the end of the file, if the disk has room for one.
bool overwrite_line(disk_file& file, Uinf& u, std::string line) {
    dmsg("overwriting user details\n");
    line.resize(u.line_size - 1, ' ');
    line += '\n';
    const bool can_tear = u.file_pos % memory_page_bytes + u.line_size > memory_page_bytes;
    const int64_t copy_at = can_tear ? file.append(line).value_or(0) : 0;
    const bool written = file.overwrite(u.file_pos, line);
    if (copy_at == 0) return written;
    if (!written || !file.truncate(copy_at)) u.file_pos = copy_at;
    return true;
}

bool write_line(disk_file& file, Uinf& u, const std::string& line) {
    const bool fits = std::ssize(line) < u.line_size;
    const bool written = fits ? overwrite_line(file, u, line) : append_line(file, u, padded(line));
    dmsg("after save time. size=%d\n", u.line_size);
    return written;
}

// ---- Compacting

void drop_users_tmp() {
    if (!compaction.users_tmp) return;
    std::remove(compaction.users_tmp.path().c_str());
    compaction = {};
    // Whatever place a user remembers, a later line of his may stand in users.dat now: his next one must follow it.
    for (user_walk walk; Uinf* user = user_walk_next(walk);) user->line_size = 0;
}

void give_up_compaction() {
    emsg("Could not compact %s, which stays as it is\n", users_path().c_str());
    drop_users_tmp();
}

// users.dat gets every change too, in case the compaction never ends. While other work holds it up, each change of a
// user whom it has passed makes users.dat longer: before that fills the disk, the next night has to try again.
bool write_while_compacting(Uinf& u, const std::string& line) {
    tmsg("uinfo_write(%d) while in cleaning mode\n", u.uid);
    if (std::tie(u.hid, u.uid) >= std::tie(compaction.walk.hid, compaction.walk.uid))
        return write_line(users_dat, u, line);
    if (!users_dat.append(padded(line))) return false;
    tmsg("already cleaned, so update to cleaning file\n");
    const bool has_doubled = users_dat.size() > 2 * compaction.users_dat_bytes;
    if (has_doubled || !write_line(compaction.users_tmp, u, line)) {
        give_up_compaction();
        u.line_size = 0;
    }
    return true;
}

enum class copy_result { failed, more, done };

copy_result copy_some_users() {
    disk_file& file = compaction.users_tmp;
    const int64_t start = file.size();
    std::string lines;
    size_t copied = 0;
    for (Uinf* user; copied < users_per_clean_step && (user = user_walk_next(compaction.walk)); copied++) {
        const std::string line = padded(uinfo_to_file(*user, false));
        user->file_pos = start + lines.size();
        user->line_size = line.size();
        lines += line;
    }
    if (start < 0 || !file.append(lines)) return copy_result::failed;

    const bool done = copied < users_per_clean_step;
    if (done || start - compaction.synced_bytes > clean_sync_bytes) {
        if (!file.sync()) return copy_result::failed;
        compaction.synced_bytes = start;
    }
    return done ? copy_result::done : copy_result::more;
}

bool replace_users_dat() {
    if (std::rename(compaction.users_tmp.path().c_str(), users_path().c_str()) != 0) {
        emsg("Failed to rename %s - %s\n", compaction.users_tmp.path().c_str(), strerror(errno));
        return false;
    }
    compaction = {};
    users_dat = {};
    imsg("Finished cleaning %s\n", users_path().c_str());
    return true;
}

// ---- Loading

bool is_void(std::string_view line) {
    return line.starts_with('#') || line.starts_with('~') || str_trim_left(line).empty();
}

// Every line ends with the token "s:N|".
bool is_whole(std::string_view line) {
    line = str_trim_right(line);
    if (!line.ends_with('|')) return false;
    line.remove_suffix(1);
    return str_trim_right(line, "0123456789").ends_with("|s:");
}

bool load_line(std::string_view line, int64_t start, int64_t end) {
    std::optional<Uinf> user = users_file_record(line);
    if (!user) return false;
    user->state = uinfo_state_offline;
    user->file_pos = start;
    user->line_size = end - start;
    uinfo_hash_set(std::move(*user));
    return true;
}

// A last line without its end would swallow the next one that is written.
bool mend_last_line(std::string_view line, int64_t start, int64_t end) {
    if (start == 0 || is_void(line) || (is_whole(line) && load_line(line, start, end + 1)))
        return users_dat.append("\n").has_value();
    std::ignore = users_file_discard(line);  // nobody was told that it is saved: a full disk must not stop the start
    return users_dat.truncate(start);
}

bool load_lines() {
    uinfo_hash_reserve(users_dat.size() / short_line_bytes);
    line_reader lines(users_path());
    while (const auto line = lines.next()) {
        const int64_t start = lines.line_start(), end = lines.line_end();
        if (!lines.line_complete()) return !lines.failed() && mend_last_line(*line, start, end);
        const bool is_version = start == 0 && lib_is_number(str_trim(*line));
        if (is_version || is_void(*line)) continue;
        if (!load_line(*line, start, end) && users_file_discard(*line)) std::ignore = users_dat.write_at(start, "#");
    }
    return lines.is_open() && !lines.failed();
}

}  // namespace

// One that the administrator has left empty stays so until the first user comes: it says that nobody is missing.
bool uinfo_create_users_if_not_there(const std::string& path) {
    return lib_file_size(path) > 0 || file_replace(path, lib_exists(path) ? "" : version_line, {.mode = owner_only});
}

std::optional<Uinf> users_file_record(std::string_view line) {
    std::optional<Uinf> user = is_void(line) ? std::nullopt : uinfo_parse(line);
    if (user && !uinfo_ids_valid(*user)) user.reset();
    return user;
}

bool users_file_discard(std::string_view line) {
    const std::string path = file_root("users.discard");
    wmsg("Moving a line of %s that cannot be used to %s\n", users_path().c_str(), path.c_str());
    return file_append(path, std::string(line) + '\n', owner_only);
}

bool users_file_is_damaged() {
    line_reader lines(users_path());
    const std::optional<std::string_view> line = lines.next();
    return line && !is_void(*line) && !lib_is_number(str_trim(*line)) && !users_file_record(*line);
}

bool users_file_has_lost_all() {
    line_reader lines(users_path());
    while (const auto line = lines.next())
        if (users_file_record(*line)) return false;
    return lines.is_open() && lines.line_end() > 0;
}

bool uinfo_hash_load() {
    pmsg("Loading and hashing users...\n");
    users_file_close();
    uinfo_hash_free();
    load_failed = false;
    load_failed = !open_users_dat() || !load_lines();
    if (load_failed) {
        emsg("Failed to load users\n");
        users_file_close();
        uinfo_hash_free();
        return false;
    }
    if (const int highest = get_max_host_uid(host_id()); highest > vars.last_uid) {
        vars.last_uid = highest;
        vars_save();
    }
    user_refind_first_user();
    pmsg("Loaded %d users\n", users_num_total());
    return true;
}

void users_file_close() {
    drop_users_tmp();
    users_dat = {};
}

bool uinfo_write_to_disk(Uinf& u) {
    if (!open_users_dat()) {
        imsg("Cannot %s to (%s)\n", u.line_size > 0 ? "write" : "append", users_path().c_str());
        return false;
    }
    if (void_bytes > max_void_bytes && void_bytes > users_dat.size() / 2) users_clean_begin();
    const std::string line = uinfo_to_file(u, false);
    if (compaction.users_tmp ? write_while_compacting(u, line) : write_line(users_dat, u, line)) return true;
    emsg("Failed to save user details for user %d to %s - %s\n", u.uid, "users.dat", strerror(errno));
    return false;
}

void users_clean_begin() {
    if (compaction.users_tmp || users_num_total() == 0 || !open_users_dat()) return;
    imsg("Cleaning %s\n", users_path().c_str());
    void_bytes = 0;
    compaction.users_tmp = disk_file(file_root("users.tmp"), open_for::starting, owner_only);
    compaction.users_dat_bytes = users_dat.size();
    if (!compaction.users_tmp || !compaction.users_tmp.append(version_line)) return give_up_compaction();
    kalto_continue_begin();
}

bool users_clean_continue() {
    if (!compaction.users_tmp) return false;
    const copy_result result = copy_some_users();
    if (result == copy_result::failed || (result == copy_result::done && !replace_users_dat())) give_up_compaction();
    return true;
}

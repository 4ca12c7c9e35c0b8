#include "users/user_jobs.h"

#include <algorithm>
#include <chrono>
#include <set>

#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/mfile.h"
#include "base/safe_file.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/vars.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/user_line.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "users/users_file.h"

// ---- Unused accounts

namespace {

constexpr bool aged_testing = false;
constexpr time_t day_s = 24 * 60 * 60;
constexpr time_t least_not_used_s = 30 * day_s, least_never_used_s = day_s;
constexpr time_t longest_gap_s = 7 * day_s;
constexpr int aged_step_effort = 5000, deletion_effort = 1000;  // looking at one user is 1

struct {
    time_t down_s = 0;
    time_t clock_lead_at_start = 0;
    time_t not_used_s = 0, never_used_s = 0;  // 0: such accounts stay
    int next_uid = 0;                         // 0: the job is not running
} aged;

// Grows when the clock is set forward, and while the machine sleeps.
time_t clock_lead() {
    const auto steady = std::chrono::steady_clock::now().time_since_epoch();
    return time_for_expiry() - std::chrono::duration_cast<std::chrono::seconds>(steady).count();
}

time_t age_limit(setting which, time_t least_s) {
    const time_t limit_s = ini_get_time(which);
    if (limit_s <= 0 || limit_s >= least_s || aged_testing) return std::max<time_t>(limit_s, 0);
    wmsg("The setting %s is too short, using %s\n", ini_row_of(which).name, lib_time_approx2(least_s).c_str());
    return least_s;
}

bool is_aged(const Uinf& user) {
    // Until his first login, these are the time at which the account was made.
    const time_t used = std::max(uinfo_geti(user, user_int::last_online), uinfo_geti(user, user_int::last_online_real));
    const auto older_than = [used](time_t limit_s) {
        return used > 0 && limit_s > 0 && time_for_expiry() - used > limit_s;
    };
    const bool never_used = uinfo_getf2(user, user_flag2::is_never_logged_in);
    return (older_than(aged.not_used_s) || (never_used && older_than(aged.never_used_s))) && !uinfo_isroot(user) &&
           !uinfo_is_guest(user) && !loggedin_user_find(user.hid, user.uid);
}

}  // namespace

bool user_del_aged_testing() {
    return aged_testing;
}

void users_delete_aged_init() {
    aged = {.down_s = vars.last_time > 0 ? time_for_expiry() - vars.last_time : 0, .clock_lead_at_start = clock_lead()};
}

void users_delete_aged_begin() {
    aged.not_used_s = age_limit(setting::delete_accounts_not_used, least_not_used_s);
    aged.never_used_s = age_limit(setting::delete_accounts_never_used, least_never_used_s);
    if (aged.not_used_s == 0 && aged.never_used_s == 0) return;
    const time_t gap_s = std::max(aged.down_s, clock_lead() - aged.clock_lead_at_start);
    if (gap_s > longest_gap_s && !ini_true(setting::delete_accounts_force)) {
        wmsg("Not deleting unused accounts, as the server was down, or its clock jumped, for %s. Restart the server or "
             "set delete_accounts_force to have them deleted\n",
             lib_time_approx2(gap_s).c_str());
        return;
    }
    aged.next_uid = 1;
    kalto_continue_begin();
}

bool users_delete_aged_continue() {
    if (aged.next_uid == 0) return false;
    int effort = 0;
    const auto step_is_full = [&effort](Uinf& user) {
        if (is_aged(user)) {
            imsg("Deleting unused account %d (%s)\n", user.uid, uinfo_user(user).c_str());
            if (!user_del(user.hid, user.uid)) emsg("Could not delete unused account %d\n", user.uid);
            effort += deletion_effort;
        }
        return ++effort >= aged_step_effort;
    };
    aged.next_uid = user_for_each_local(step_is_full, false, aged.next_uid, 1);
    return true;
}

// ---- A new host id

namespace {

// The ids of that server's users in users.dat.
std::optional<std::set<int>> stored_uids(int hid) {
    std::set<int> uids;
    line_reader lines(file_root("users.dat"));
    while (const auto line = lines.next())
        if (const std::optional<Uinf> user = users_file_record(*line); user && user->hid == hid) uids.insert(user->uid);
    return lines.failed() ? std::nullopt : std::optional(std::move(uids));
}

bool change_hid_in_files_of(int uid, int old_hid, int new_hid) {
    mem_remove(file_loggedin(uid));  // its token names the old id
    return user_friends_change_hid(uid, old_hid, new_hid) && user_ugroups_change_hid(uid, old_hid, new_hid);
}

// The users of a server that had our new id before us would be taken for ours: they are discarded.
bool change_hid_in_users_dat(int old_hid, int new_hid) {
    file_replacement changed(file_root("users.dat"), {.temp_path = file_root("users.tmp"), .sync = true});
    line_reader lines(file_root("users.dat"));
    while (const auto line = lines.next()) {
        std::optional<Uinf> user = users_file_record(*line);
        if (user && user->hid == new_hid) {
            if (!users_file_discard(*line)) return false;
        } else if (user && user->hid == old_hid) {
            user->hid = new_hid;
            uinfo_setf(*user, user_flag::master_ok, !ini_def(setting::master));
            changed.write(uinfo_to_file(*user, false) + '\n');
        } else {
            changed.write(std::string(*line) + (lines.line_complete() ? "\n" : ""));
        }
    }
    return !lines.failed() && changed.commit();
}

}  // namespace

// users.dat comes last: as long as it has the old id, there is work left.
bool user_change_hid(int old_hid, int new_hid, const std::function<bool(int uid)>& change_stores) {
    const std::optional<std::set<int>> uids = stored_uids(old_hid);
    if (!uids) return false;
    for (const int uid : *uids)
        if (!change_hid_in_files_of(uid, old_hid, new_hid) || !change_stores(uid)) return false;
    return uids->empty() || change_hid_in_users_dat(old_hid, new_hid);
}

// Saving and deleting users; declared in user_table.h.
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/vars.h"
#include "users/ex_auth.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/pgroups.h"
#include "users/user_dir.h"
#include "users/user_notices.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "users/users_file.h"

namespace {

// The group's flag alone, without the rule for the first user that uinfo_isroot adds. For a user
// not yet stored it has to be false, as uinfo_save passes null then.
bool group_is_root(maybe_user u) {
    return uinfo_getf(user_get_pgroup(u), user_flag::root);
}

// The number alone is not enough: a slave and another server may both have counted up to it.
// master_ok tells them apart, since uinfo_save clears it for changes made on a slave.
bool same_version(const Uinf& a, const Uinf& b) {
    return uinfo_geti(a, user_int::update_num) == uinfo_geti(b, user_int::update_num) &&
           uinfo_getf(a, user_flag::master_ok) == uinfo_getf(b, user_flag::master_ok);
}

// A negative id means that no first user is known. The first one himself is included, because his
// deletion makes another the first.
bool may_change_who_is_first(const Uinf& u) {
    return user_first_local_uid() < 0 || u.uid <= user_first_local_uid() || u.uid == vars.first_uid;
}

bool is_taken(std::string_view address) {
    bool found = false;
    // The assignment yields true and its negation false, which ends the walk at the first account
    // found.
    user_for_each_mailed_at(address, [&](const Uinf&) { return !(found = true); });
    return found;
}

}  // namespace

bool uinfo_save(Uinf& changed, bool local_change) {
    dmsg(" **** uinfo_save(%d,%d,%d)\n", changed.hid, changed.uid, local_change);
    if (!uinfo_ids_valid(changed)) {
        emsg("Cannot save a user with the id %d:%d\n", changed.hid, changed.uid);
        return false;
    }
    // All comparisons with the stored record are made before uinfo_hash_set, after which it may
    // already show the new values.
    const Uinf* stored = uinfo_find(changed.hid, changed.uid, true);
    const bool local = uinfo_is_local(changed), was_root = local && group_is_root(stored);
    // The first account on an empty server becomes its administrator; a guest or a deleted record
    // does not.
    if (local && users_num_total() == 0 && !uinfo_is_guest(changed) && !uinfo_deleted(changed))
        uinfo_setf(changed, user_flag::root, true);

    // A local change raises the number, say from 7 to 8, by which others can tell it is new. One
    // from elsewhere keeps its number and is dropped when that version is stored already, which
    // counts as success.
    if (local_change) {
        uinfo_inc_int(changed, user_int::update_num);
        uinfo_setf(changed, user_flag::master_ok, !kalto_isslave());
    } else if (stored && same_version(*stored, changed)) {
        tmsg("Ignoring uinfo_save() on identical version number\n");
        return true;
    }
    // Renewed only when the address changes, so a later account with the same one does not cost
    // him his rank in is_his_address. It is asked before the new record is in the table, where he
    // would find himself.
    if (local && !equal_nocase(uinfo_email(stored), uinfo_email(changed)))
        changed.flags2 = (changed.flags2 & ~email_was_taken) | (is_taken(uinfo_email(changed)) ? email_was_taken : 0);
    const bool renamed = uinfo_display(stored) != uinfo_display(changed);
    const bool locks_out = local && stored && loggedin_change_locks_out(*stored, changed);
    uinfo_save_to_external_process(stored, changed);  // clears pass_changed

    dmsg("uinfo_save(%d)\n", changed.uid);
    // The place in the file comes from the stored record, as a copy may remember an older one. A
    // new user starts with 0.
    changed.file_pos = stored ? stored->file_pos : 0;
    changed.line_size = stored ? stored->line_size : 0;
    // The disk comes first: when it refuses, the table stays as it was and nobody is told of a
    // change.
    if (!uinfo_write_to_disk(changed)) return false;
    uinfo_hash_set(changed);

    // Only after the table has the new record can the search for the first user take it into
    // account.
    if (local && may_change_who_is_first(changed)) user_refind_first_user();
    if (local_change) user_notices.changed(changed);
    if (renamed) user_notices.renamed(changed);
    if (local && group_is_root(changed) != was_root) user_admin_changed(changed);
    if (local) loggedin_user_changed(changed, locks_out);
    return true;
}

// The short way for counters: it takes the stored record itself and writes it without the
// comparisons and notices of uinfo_save.
bool uinfo_save2(Uinf& stored) {
    dmsg("uinfo_save2(%d)\n", stored.uid);
    // Any other record may remember a place in the file that is no longer his.
    if (uinfo_find(stored.hid, stored.uid, true) != &stored) return false;
    uinfo_inc_int(stored, user_int::update_num);
    return uinfo_write_to_disk(stored);
}

void user_admin_changed(const Uinf& u) {
    wmsg("Local user '%d:%s:%s' is %s an administrator\n", u.uid, uinfo_user(u).c_str(), uinfo_display(u).c_str(),
         uinfo_isroot(u) ? "now" : "no longer");
    user_state_get_and_tell(u.hid, u.uid);
}

bool user_set_done_setup(int hid, int uid, bool done) {
    std::optional<Uinf> user = uinfo_find_dup(hid, uid);
    if (!user || !uinfo_is_local(*user)) return false;
    dmsg("set %d:%d to %d\n", hid, uid, done);
    uinfo_setf(*user, user_flag::done_setup, done);
    return uinfo_save(*user, true);
}

// ---- Counters

bool uinfo_inc_int_and_save(int uid, user_int field) {
    // The stored record is changed in place, because uinfo_save2 refuses a copy.
    Uinf* user = uinfo_find(host_id(), uid);
    if (!user) return false;
    uinfo_inc_int(*user, field);
    return uinfo_save2(*user);
}

bool uinfo_ad_clicked(int uid) {
    // The time is set in memory only; the write that follows for the counter saves both. An
    // unknown user is left to that call, which returns false.
    if (Uinf* user = uinfo_find(host_id(), uid)) uinfo_seti(*user, user_int::last_ad_clicked_at, time_now());
    return uinfo_inc_int_and_save(uid, user_int::ads_clicked);
}

bool uinfo_ad_clicked_recently(maybe_user u) {
    // With an interval of 60, a click at 1000 is recent up to 1059; at 1060 the two sides are
    // equal and it no longer is.
    return uinfo_is_local(u) &&
           time_now() - ini_get_time(setting::ad_click_recent_interval) < uinfo_geti(u, user_int::last_ad_clicked_at);
}

bool user_ad_clicked_recently(int uid) {
    return uinfo_ad_clicked_recently(uinfo_find(host_id(), uid));
}

double user_get_rating(maybe_user u) {
    const int value = uinfo_geti(u, user_int::total_rating_value), count = uinfo_geti(u, user_int::total_rating_count);
    // A total of 9 from 2 ratings gives 4.5; the cast keeps the fraction. No ratings give 0 and no
    // division by zero.
    return count >= 1 && value > 0 ? double(value) / count : 0;
}

// ---- Deleting

bool uinfo_del(int hid, int uid) {
    std::optional<Uinf> user = uinfo_find_dup(hid, uid, true);
    if (!user) return false;
    // The record stays and is only marked. The deletion is thereby saved as a local change with a
    // new version number.
    uinfo_setf(*user, user_flag::deleted, true);
    return uinfo_save(*user, true);
}

bool user_del(int hid, int uid) {
    const Uinf* user = uinfo_find(hid, uid, true);
    if (!uinfo_is_local(user)) return false;
    gmsg(log_id::users, "Deleting user %d (%s)\n", uid, uinfo_display(user).c_str());
    // Sessions are ended and the notice goes out while the record is not yet marked as deleted.
    user_logout2(hid, uid);
    user_clear_chan_inf(*user);
    user_notices.deleting(hid, uid);
    // His messages go last, so that an account that could not be deleted still has them.
    const std::string mark = user_dir_doom(uid);
    if (!uinfo_del(hid, uid)) {
        user_dir_spare(mark);
        return false;
    }
    // His preferences would otherwise stay in the cache after their file is gone.
    user_pref_cache_clear_one(uid);
    user_dir_delete_last(uid, mark);
    loggedin_tell_friend_deleted(hid, uid);
    return true;
}

bool user_delete_with_hid(int hid) {
    user_walk walk{.hid = hid};
    // Stops at the first record of another host, so it needs the walk to keep the users of one
    // host together. A failure ends it with the earlier deletions in place; a new call skips those
    // and goes on. Unlike user_del, it logs nobody out and removes no directories.
    for (const Uinf* user; (user = user_walk_next(walk)) && user->hid == hid;)
        if (!uinfo_deleted(user) && !uinfo_del(hid, user->uid)) return false;
    return true;
}

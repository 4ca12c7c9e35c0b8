#include "discussions/group.h"

#include <algorithm>

#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "base/refusal.h"
#include "base/safe.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/vars.h"
#include "discussions/item_delete.h"
#include "discussions/item_index.h"
#include "discussions/item_moderation.h"
#include "discussions/member.h"
#include "users/rooms.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/turns.h"

namespace {

constexpr size_t form_text_max = 100;

// Changes one record and stores it.
template <class action>
bool group_change(int hid, int gid, bool tell, const action& change) {
    std::optional<gdat> group = group_getrec(hid, gid);
    if (!group) return false;
    change(*group);
    return group_setrec2(*group, tell);
}

int group_field(int hid, int gid, int32_t gdat::*field) {
    const gdat* group = group_getrec_fast(hid, gid);
    return group ? group->*field : 0;
}

// ---- Making and changing

refusal check_allowance() {
    if (!kalto_isslave()) return {};
    const std::optional<int> granted = group_allowance(host_id());
    if (!granted) return lang_get("Can't create global group - can't contact master server");
    const int used = get_groups_used_by(host_id());
    if (used < *granted) return {};
    return str_format("Too many locally hosted global groups (%d used of %d maximum)", used, *granted);
}

// Lengths are counted in bytes, of which a letter of another alphabet takes two or more.
refusal check_title(const std::string& title, std::string_view news_name) {
    const bool fits = news_name.size() + 1 + title.size() <= gdat_title_max;
    if (fits && group_title_valid(title)) return {};
    if (cur.is_zelvik_client) return lang_get("Invalid group title");
    if (title.size() > group_title_max)
        return lang_get("That name is too long. 80 letters fit, or 40 of alphabets such as Greek or Russian.");
    if (!fits) return lang_get("The name and the news name are too long together. Please shorten one of them.");
    if (title.size() < 2) return lang_get("A name needs at least two letters.");
    return lang_get("A name cannot hold quotation marks, apostrophes, semicolons, backslashes, < or >.");
}

// Earlier releases have let groups without newsreaders share a news name, and others have names that are alike. Both
// may keep them.
refusal check_names(int gid, const std::string& title, std::string_view news_name, bool is_renamed, bool has_readers) {
    if (refusal why = check_title(title, news_name)) return why;
    if (group_find_just_title(title, false, gid)) return lang_get("Sorry, that group name already exists");
    if (is_renamed ? group_nntp_name_is_taken(news_name, gid)
                   : has_readers && group_find_nntp_title(news_name, false, gid))
        return lang_get("Sorry, that NNTP news group name already exists");
    if (!news_name.empty() && (is_renamed ? user_name_is_taken(news_name) : !!uinfo_find_name(host_id(), news_name)))
        return lang_get("Sorry, that NNTP news group name is the name of an existing user");
    if (title == group_info_clean(""))
        return cur.is_zelvik_client ? lang_get("Missing data, title required")
                                    : lang_get("A name needs at least two letters.");
    return {};
}

int group_next_gid() {
    if (vars.last_gid == INT32_MAX) return -1;
    vars.last_gid++;
    return vars_save() ? vars.last_gid : -1;
}

// ---- Deleting

void remove_contents(const gdat& group) {
    member_del_all(group.gid);
    turns_begin([gid = group.gid, bucket = item_bucket_of(std::max(group.min, 0)),
                 last = item_bucket_of(group.max)](const turn& time) mutable {
        while (bucket <= last) {
            imsg("Delete bucket hid=%d gid=%d fn=%d\n", host_id(), gid, bucket);
            item_delete_bucket(gid, bucket++);
            if (bucket <= last && time.is_over()) return true;
        }
        gindex_removal_done(gid);
        return false;
    });
}

void trim_if_empty(int gid) {
    const gdat* group = group_local(gid);
    if (!group || !group_ischat(*group) || group_ispersistent(*group) || online_is_in_use(gid)) return;
    imsg("Trimming empty chat room %d (%s)\n", gid, group->title.c_str());
    group_delete(host_id(), gid);
}

}  // namespace

group_add_result group_add(const group_options& options, int gid) {
    const bool is_new = gid < 0;
    if (!is_new && !group_local(gid)) return {.error = lang_get("No such group")};
    gdat group = is_new ? gdat{.hid = host_id(), .created = time_now()} : *group_local(gid);
    const std::string name_before = gdat_nntp_name(group);
    gdat_fromlist(group, options);
    const std::string_view news_name = utf8_cut(group_option(options, "usenet"), form_text_max);
    const std::string title = group_info_clean(str_trim(utf8_cut(group_option(options, "title"), form_text_max)));

    refusal why = is_new ? kalto_disk_refusal() : std::nullopt;
    if (!why && is_new && group_isworldwide(group)) why = check_allowance();
    const bool is_renamed = !equal_nocase(news_name, name_before);
    if (!why) why = check_names(gid, title, news_name, is_renamed, group_isnntp(group));
    const bool is_by_admin = cur.user.isroot2 || cur.is_admin_cmd;
    if (!why && is_renamed && !is_by_admin && mail_name_is_reserved(news_name))
        why = lang_get("Only an administrator can give a group that news name.");
    if (why) return {.error = std::move(*why)};

    if (is_new) group.gid = group_next_gid();
    group.flags.set(group_flag::isnntpname);
    // An administrator who saves the name that he sees stands by it.
    if (is_renamed || is_by_admin) group.flags.set(group_flag::named_by_admin, is_by_admin);
    group_set_uptodate(group, true);
    group.title = std::string(news_name) + " " + title;
    if (group.gid < 0 || !group_addrec(group))
        return {.error = lang_get("The server could not save the group. Please try again later.")};
    return {.gid = group.gid};
}

// The first member who may change a group has founded it. He cannot be told later: whoever may change it can add
// others, and leave.
void group_mark_named_by_admin() {
    for (const int gid : group_local_gids()) {
        gdat group = *group_local(gid);
        if (!mail_name_is_official(gdat_nntp_name(group))) continue;
        const std::vector<member_struct> keepers = member_list(gid, [](const auto& each) { return each.can_mod; });
        if (keepers.empty() || !user_isroot(keepers[0].hid, keepers[0].uid)) continue;
        group.flags.set(group_flag::named_by_admin);
        (void)group_setrec(group);  // else he saves its form
    }
}

int group_last_gid() {
    return vars.last_gid;
}

// ---- Numbers

int group_get_next_id(int gid) {
    const gdat* group = group_local(gid);
    if (!group) return -1;
    if (group->min <= 0) return 1;
    return group->max == INT32_MAX ? -1 : std::max(group->max + 1, group->min);
}

int group_fadditem(int gid) {
    const gdat* known = group_local(gid);
    if (!known || known->fmax == INT32_MAX) return -1;
    const int fid = known->fmin == 0 ? 1 : known->fmax + 1;
    const bool stored = group_change(host_id(), gid, true, [fid](gdat& group) {
        if (group.fmin == 0) group.fmin = 1;
        group.fmax = fid;
    });
    return stored ? fid : -1;
}

bool group_setmin(int gid, int n) {
    if (n < group_field(host_id(), gid, &gdat::min)) return false;
    return group_change(host_id(), gid, true, [n](gdat& group) {
        group.min = std::max(group.min, int(std::min<int64_t>(n, int64_t{group.max} + 1)));
    });
}

bool group_lower_tot(int gid, int num_items) {
    return group_change(host_id(), gid, true, [num_items](gdat& group) {
        group.tot = std::max(group_get_num_items_int(group) - num_items, 0);
    });
}

// ---- Reading

std::optional<item_range> group_getrange(int hid, int gid) {
    const gdat* group = group_getrec_fast(hid, gid);
    if (!group) return std::nullopt;
    return item_range{group->min, group->max, group->tot};
}

int group_get_upto(int hid, int gid) {
    return group_field(hid, gid, &gdat::max);
}

int group_getdays(int hid, int gid) {
    return group_field(hid, gid, &gdat::days);
}

int group_first_not_accepted(int hid, int gid) {
    const int stored = group_field(hid, gid, &gdat::first_not_accepted);
    if (stored == 0 || hid != host_id()) return stored;
    // A crash between an acceptance and the moving of the mark leaves it on an item that no longer waits.
    if (const std::optional<idx_item> item = idx_read_item(gid, stored); item && !item_is_accepted(*item))
        return stored;
    const int right = item_fix_first_accepted(gid, stored);
    wmsg("Correcting first not accepted article for group %d from %d to %d\n", gid, stored, right);
    return right;
}

bool group_show_ratings(int gid) {
    const int use = ini_get_int(setting::use_group_ratings);
    const gdat* group = group_local(gid);
    return use != 0 && group && !group_ischat(*group) && (use == 1 || group->flags.has(group_flag::isratings));
}

void group_debug_scan(int gid, print_fn print) {
    const std::optional<item_range> range = group_getrange(host_id(), gid);
    if (!range) return;
    print("group %d from %d to %d tot %d\n", gid, range->min, range->max, range->tot);
    for (int64_t n = range->min; n <= range->max; n++) {
        if (const std::optional<idx_item> item = idx_read_item(gid, int(n)))
            print("item %d has thread_id=%d orig=%d reply=%d prev_in_thread=%d next_in_thread=%d\n", int(n),
                  item->thread_id, item->original, item->reply_to, item->prev, item->next);
        else
            print("item %d is not there\n", int(n));
    }
}

// ---- What others keep in the record

bool group_set_users(int gid, int count) {
    return group_change(host_id(), gid, true, [count](gdat& group) { group.users = count; });
}

bool group_setupto(int hid, int gid, int n) {
    return group_change(hid, gid, false, [n](gdat& group) {
        imsg("group setupto %d was %d\n", n, group.upto);
        group.upto = n;
    });
}

bool group_set_thread_upto(int hid, int gid, int n) {
    return group_change(hid, gid, false, [n](gdat& group) {
        imsg("group setupto %d was %d\n", n, group.thread_upto);
        group.thread_upto = n;
    });
}

int group_get_thread_upto(int hid, int gid) {
    return group_field(hid, gid, &gdat::thread_upto);
}

bool group_set_nntp_offset(int gid, int n) {
    tmsg("group_set_nntp_offset(%d,%d,%d)\n", host_id(), gid, n);
    const int last = std::max(group_get_upto(host_id(), gid), 0);
    return n > last && group_change(host_id(), gid, true, [&](gdat& group) { group.nntp_offset = n - last; });
}

// ---- Deleting

bool group_delete(int hid, int gid) {
    imsg("group_delete(%d,%d)\n", hid, gid);
    const std::optional<gdat> group = group_getrec(hid, gid);
    if (!group_change(hid, gid, true, [](gdat& dead) { dead.flags.set(group_flag::deleted); })) return false;
    gindex_remove_one(hid, gid);
    if (hid == host_id()) remove_contents(*group);
    return true;
}

void group_resume_deletions() {
    for (const gdat& group : gindex_being_removed()) remove_contents(group);
}

void group_trim_empty() {
    imsg("group_trim_empty()\n");
    turns_begin([gids = group_local_gids(), next = size_t{0}](const turn& time) mutable {
        while (next < gids.size()) {
            trim_if_empty(gids[next++]);
            if (time.is_over()) return true;
        }
        group_deleted_remove();
        return false;
    });
}

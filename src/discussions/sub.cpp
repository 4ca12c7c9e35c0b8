#include "discussions/sub.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <set>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/kalto_alert.h"
#include "discussions/group_index.h"
#include "discussions/member.h"
#include "discussions/record_file.h"
#include "discussions/sub_request.h"
#include "hosts/host_request.h"
#include "hosts/must_tell.h"
#include "users/loggedin.h"
#include "users/user_create.h"
#include "users/user_import.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"

namespace {

constexpr int32_t file_version = 100;
constexpr size_t head_size = 4, sub_rec_size = 36;
constexpr size_t hid_at = 4, gid_at = 8, last_item_at = 12, sendmail_at = 28, in_use_at = 29, delete_it_at = 30,
                 send_im_at = 31, auto_open_at = 32;
constexpr size_t join_list_max = 1000;
constexpr ptrdiff_t max_subs_to_host = 1000;  // that another server may name; nobody here can tell whether they are his

using sub_list = std::vector<sub_rec>;

std::string sub_encode(const sub_rec& sub) {
    std::string record(sub_rec_size, '\0');
    record_put_int(record, hid_at, sub.hid);
    record_put_int(record, gid_at, sub.gid);
    record_put_int(record, last_item_at, sub.last_item);
    record[sendmail_at] = sub.sendmail;
    record[in_use_at] = 1;
    record[delete_it_at] = sub.delete_it;
    record[send_im_at] = sub.send_im;
    record[auto_open_at] = sub.auto_open;
    return record;
}

sub_rec sub_decode(std::string_view record) {
    return {.hid = record_get_int(record, hid_at),
            .gid = record_get_int(record, gid_at),
            .last_item = record_get_int(record, last_item_at),
            .sendmail = record[sendmail_at] != 0,
            .send_im = record[send_im_at] != 0,
            .auto_open = record[auto_open_at] != 0,
            .delete_it = record[delete_it_at] != 0};
}

// Nothing when there is a file that cannot be read: a change must not replace it then.
std::optional<sub_list> sub_load(int uid) {
    const std::string path = file_sub(uid);
    const disk_file file(path, open_for::reading);
    if (!file) return errno == ENOENT ? std::optional(sub_list{}) : std::nullopt;
    sub_list list;
    const bool whole = records_read(file, head_size, sub_rec_size, [&](std::string_view record, int64_t) {
        if (const sub_rec sub = sub_decode(record); !sub.delete_it) list.push_back(sub);
    });
    return whole ? std::optional(list) : std::nullopt;
}

bool sub_write(int uid, sub_list list) {
    const std::string path = file_sub(uid);
    if (list.empty()) {
        if (unlink(path.c_str()) != 0 && errno != ENOENT) {
            emsg("Could not delete (%s) %s\n", path.c_str(), strerror(errno));
            return false;
        }
    } else {
        std::string bytes = record_head({file_version});
        for (const sub_rec& sub : list) bytes += sub_encode(sub);
        if (!kalto_disk_takes_file(path, std::ssize(bytes)) ||
            !file_replace(path, bytes, {.temp_path = file_sub_new(uid)}))
            return false;
    }
    std::erase_if(list, [](const sub_rec& sub) { return sub.delete_it; });
    if (loggedin_entry* session = user_find_online(uid)) session->subs = std::move(list);
    return true;
}

template <class list_type>
auto find_in(list_type& list, int hid, int gid) {
    return std::ranges::find_if(list, [&](const sub_rec& sub) { return sub.hid == hid && sub.gid == gid; });
}

// False when nothing had to change.
bool sub_apply(sub_list& list, sub_rec change) {
    const auto stored = find_in(list, change.hid, change.gid);
    const bool is_new = stored == list.end();
    if (change.last_item == keep_last_item) change.last_item = is_new ? 0 : stored->last_item;
    if (is_new ? change.delete_it : change == *stored) return false;
    (is_new ? list.emplace_back() : *stored) = change;
    return true;
}

// His session knows most answers. What it lacks may still be in the file, if that could not be read at his login.
bool session_has(int uid, sub_rec sub) {
    const loggedin_entry* session = user_find_online(uid);
    if (!session) return false;
    const auto known = find_in(session->subs, sub.hid, sub.gid);
    if (known == session->subs.end()) return false;
    if (sub.last_item == keep_last_item) sub.last_item = known->last_item;
    return sub == *known;
}

bool sub_remote(int user_hid, int uid, int group_hid, int gid, const group_choices& choices, int last_item) {
    if (group_hid != host_id()) {
        emsg("sub_remote() should be for a local group\n");
        return false;
    }
    return hosts_must_tell(
        user_hid, "remote_subscribe2",
        str_format("gid=%d&uid=%d&%s&last_item=%d", gid, uid, sub_request_fields(choices).c_str(), last_item));
}

bool has_room_for(int uid, int hid, int gid) {
    const sub_list list = sub_get(uid);
    if (find_in(list, hid, gid) != list.end()) return true;
    if (std::ranges::count(list, hid, &sub_rec::hid) < max_subs_to_host) return !kalto_disk_refusal();
    static std::set<int> told;
    if (told.insert(hid).second) wmsg("Server %d subscribes user %d to more than can be kept\n", hid, uid);
    return false;
}

void cmd_remote_subscribe(bool acknowledge) {
    const int uid = form_find_int("uid"), hid = form_find_int("host_id"), gid = form_find_int("gid");
    const group_choices choices = sub_request_choices();
    imsg("cmd_remote_subscribe(%d,%d,%d)\n", uid, hid, gid);
    // For a user who is gone there is nothing to store, and nothing that the sender could do about it.
    const bool done =
        !uinfo_find(host_id(), uid) || ((choices.delete_it || has_room_for(uid, hid, gid)) &&
                                        sub_do(host_id(), uid, hid, gid, choices, form_find_int("last_item")));
    loggedin_contacted_now2(host_id(), uid);
    if (done && !acknowledge) hosts_tell(hid, "remote_subscribe_ok", sform_fields({{"uid", uid}, {"gid", gid}}));
    if (acknowledge) sub_request_answer(done);
}

void cmd_remote_subscribe_ok(chan&) {
    imsg("cmd_remote_subscribe_ok(%d,%d,%d)\n", form_find_int("uid"), form_find_int("host_id"), form_find_int("gid"));
}

const host_command_table host_commands{
    {"remote_subscribe", [](chan&) { cmd_remote_subscribe(false); }},
    {"remote_subscribe2", [](chan&) { cmd_remote_subscribe(true); }},
    {"remote_subscribe_ok", cmd_remote_subscribe_ok},
};

const user_membership_value groups("groups", groups_join_list);

}  // namespace

std::vector<sub_rec> sub_get(int uid) {
    const loggedin_entry* session = user_find_online(uid);
    return session ? session->subs : sub_read(uid);
}

std::vector<sub_rec> sub_read(int uid) {
    return uid > 0 ? sub_load(uid).value_or(sub_list{}) : sub_list{};
}

std::optional<sub_rec> sub_find(int uid, int hid, int gid) {
    const sub_list list = sub_get(uid);
    const auto found = find_in(list, hid, gid);
    return found == list.end() ? std::nullopt : std::optional(*found);
}

int sub_last_seen(int uid, int hid, int gid) {
    return sub_find(uid, hid, gid).value_or(sub_rec{}).last_item;
}

bool sub_get_auto_open(int uid, int hid, int gid) {
    return sub_find(uid, hid, gid).value_or(sub_rec{}).auto_open;
}

bool sub_do(int user_hid, int uid, int group_hid, int gid, const group_choices& choices, int last_item) {
    imsg("sub_do(%d,%d,%d,%d,%d,%d,%d)\n", user_hid, uid, group_hid, gid, choices.sendmail, choices.delete_it,
         last_item);
    if (user_hid != host_id()) return sub_remote(user_hid, uid, group_hid, gid, choices, last_item);
    const sub_rec change{group_hid,        gid, last_item, choices.sendmail, choices.send_im, choices.auto_open,
                         choices.delete_it};
    return sub_do_all(uid, {&change, 1});
}

bool sub_do_all(int uid, std::span<const sub_rec> changes) {
    if (!uinfo_find(host_id(), uid)) return false;
    if (std::ranges::all_of(changes, [uid](const sub_rec& each) { return session_has(uid, each); })) return true;
    std::optional<sub_list> list = sub_load(uid);
    if (!list) return false;
    if (list->empty()) lib_mkdir(file_sub(uid));
    bool changed = false;
    for (const sub_rec& each : changes) changed |= sub_apply(*list, each);
    return !changed || sub_write(uid, std::move(*list));
}

bool sub_set_email(int uid, int hid, int gid, bool on) {
    std::optional<sub_rec> sub = sub_find(uid, hid, gid);
    if (!sub) return false;
    sub->sendmail = on;
    return sub_do_all(uid, {&*sub, 1});
}

void groups_join_list(const Uinf& user, std::string_view gids) {
    tmsg("groups_join_list(%s)\n", std::string(gids).c_str());
    const member_user joiner{host_id(), user.uid, uinfo_display(user), uinfo_email(user)};
    for (const std::string& entry : token_split(gids, ",", join_list_max + 1)) {
        const text_halves halves = str_cut(entry, '-');  // of "5-9" only the 9 counts
        const int gid = str_to_int(halves.found ? halves.after : halves.before);
        if (!group_local(gid)) continue;
        const member_struct* member = member_joined(gid, joiner.hid, joiner.uid);
        const group_choices choices = member && !member->banned ? member_choices(*member) : group_choices{};
        if (member_local_default(gid, joiner, choices, true)) sub_do(joiner.hid, joiner.uid, host_id(), gid, choices);
    }
}

turn_work sub_leave_all(int uid) {
    const Uinf* user = uinfo_find(host_id(), uid, true);
    const std::string display = uinfo_display(user), email = uinfo_email(user);
    const turn_work leave = turns_for_each(sub_read(uid), [=](const sub_rec& sub) {
        member_do_default(sub.hid, sub.gid, {host_id(), uid, display, email}, {.delete_it = true}, true);
    });
    return [=](const turn& now) {
        if (leave(now)) return true;
        sub_write(uid, {});
        return false;
    };
}

void sub_del_all(int uid) {
    sub_leave_all(uid)(turn());
}

bool sub_change_hid(int uid, int old_hid, int new_hid) {
    std::optional<sub_list> list = sub_load(uid);
    if (!list) return false;
    for (sub_rec& sub : *list)
        if (sub.hid == old_hid) sub.hid = new_hid;
    return sub_write(uid, std::move(*list));
}

#include "federation/link_groups.h"

#include <algorithm>
#include <array>
#include <climits>
#include <set>
#include <utility>
#include <vector>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/kalto.h"
#include "discussions/group.h"
#include "federation/master.h"
#include "federation/slave.h"
#include "federation/slaves.h"

namespace {

constexpr std::string_view text_form_since = "1.5r";
constexpr int unlimited_groups = 999'999;

int max_global_groups = 0;  // on a slave: what the master allows us

// ---- Sending

// A message of groups in the form that the peer reads: the name of the text form ends in "2".
void send_groups(chan& link, std::string name, const std::vector<const gdat*>& groups) {
    const bool as_text = link_peer_is_at_least(link, text_form_since);
    std::string data;
    for (const gdat* each : groups) {
        gdat group = *each;
        if (group.hid == host_id()) group_set_uptodate(group, true);
        data += as_text ? slave_encode_group(group) : gdat_encode(group);
    }
    slave_send_data(link, as_text ? name + "2" : name, data);
}

void send_group_updatec(chan& link, const gdat& group) {
    slave_send_data(link, "group_update",
                    str_format("%d %d %d %d %d %d\n%d %d %d\r\n", group.hid, group.gid, group.min, group.max, group.tot,
                               slave_encode_last_post(group), group.users,
                               group.hid == host_id() || group_isuptodate(group), group_isdeleted(group)));
}

// A slave tells the master of its own groups; a master tells all slaves but the group's home.
void for_each_receiver(const gdat& group, const std::function<void(chan&)>& send) {
    if (!group_isworldwide(group)) return;
    if (chan* master = get_master_chan(); master && group.hid == host_id()) send(*master);
    master_for_each_link([&](chan& link) {
        if (link.peer_hid != group.hid) send(link);
    });
}

// Ours first; each kind oldest first, so that the newest are the ones beyond an allowance.
std::vector<const gdat*> worldwide_groups(bool with_others, int without_hid) {
    std::vector<const gdat*> groups = with_others ? gindex_get(false) : std::vector<const gdat*>();
    std::ranges::copy(gindex_get(true), std::back_inserter(groups));
    std::ranges::reverse(groups);
    std::erase_if(groups, [&](const gdat* group) { return !group_isworldwide(*group) || group->hid == without_hid; });
    return groups;
}

void master_send_groups(chan& link) {
    imsg("master_send_groups(%d)\n", link.peer_hid);
    send_groups(link, "full_group_details", worldwide_groups(true, link.peer_hid));
}

// ---- Receiving

bool speaks_for(const chan& link, int hid) {
    return hid > 0 && hid != host_id() && (!link.server_link || hid == link.peer_hid);
}

bool is_text_form(const link_message& message) {
    return message.name.ends_with('2');
}

bool has_whole_records(const link_message& message) {
    if (is_text_form(message) || message.data.size() % gdat_size == 0) return true;
    imsg("size of group_details should be a multiple of %d, but we got %d\n", int(gdat_size), int(message.data.size()));
    return false;
}

// Takes the first group off the data, which must not be empty. Nothing when it is none that this peer may send.
std::optional<gdat> take_group(const chan& link, std::string_view& data, bool as_text) {
    std::optional<gdat> group;
    if (!as_text) {
        group = gdat_decode(data.substr(0, gdat_size));
        data.remove_prefix(gdat_size);
    } else if (const text_piece line = get_line_lf(data)) {
        group = slave_decode_group(*line);
    } else {
        data = {};
    }
    if (!group || !speaks_for(link, group->hid) || group->gid <= 0 || group->title.empty()) return std::nullopt;
    std::ranges::replace_if(
        group->title, [](unsigned char byte) { return byte < ' '; }, ' ');
    return group;
}

// A copy that is only marked as deleted would go on counting against its server's allowance.
void store_group(const gdat& group) {
    if (group_isdeleted(group))
        group_delete(group.hid, group.gid);
    else if (!group_addrec(group))
        imsg("Group %d:%d:%s was not stored\n", group.hid, group.gid, group.title.c_str());
}

// These three are true while some of their work is left.

bool store_groups(const chan& link, std::string_view& data, bool as_text, const turn& time) {
    while (!data.empty()) {
        if (const std::optional<gdat> group = take_group(link, data, as_text)) {
            imsg(link.server_link ? "Received group from slave %d:%d:%s\n" : "Slave recieved group %d:%d:%s\n",
                 group->hid, group->gid, group->title.c_str());
            store_group(*group);
        }
        if (time.is_over()) break;
    }
    return !data.empty();
}

using group_ids = std::set<std::pair<int, int>>;

bool strike_listed(const chan& link, std::string_view& data, bool as_text, const turn& time, group_ids& ids) {
    while (!data.empty()) {
        if (const std::optional<gdat> group = take_group(link, data, as_text)) ids.erase({group->hid, group->gid});
        if (time.is_over()) break;
    }
    return !data.empty();
}

bool delete_groups(group_ids& ids, const turn& time) {
    while (!ids.empty()) {
        const auto [hid, gid] = ids.extract(ids.begin()).value();
        imsg("Deleting remote group %d:%d\n", hid, gid);
        group_delete(hid, gid);
        if (time.is_over()) break;
    }
    return !ids.empty();
}

std::optional<int> allowance(int hid) {
    if (hid == host_id() && kalto_isslave() && !slave_isloggedin()) return std::nullopt;
    return get_max_groups_for(hid);
}

const group_link_is link_of_the_store({
    .send = send_group,
    .send_update = send_group_update,
    .tell_rejected = [](int hid, int gid) { master_tellslave(hid, "group_rejected", std::to_string(gid)); },
    .allowance = allowance,
});

}  // namespace

// ---- For the group store

void send_group(const gdat& group) {
    imsg("Send_group(%d:%d:%s)\n", group.hid, group.gid, group.title.c_str());
    for_each_receiver(group, [&group](chan& link) { send_groups(link, "group_details", {&group}); });
}

void send_group_update(const gdat& group) {
    imsg("Send_group_update(%d:%d:%s)\n", group.hid, group.gid, group.title.c_str());
    for_each_receiver(group, [&group](chan& link) { send_group_updatec(link, group); });
}

int get_max_groups_for(int hid) {
    if (hid == host_id()) return kalto_isslave() ? max_global_groups : unlimited_groups;
    const slaves* slave = slaves_find(hid);
    return slave ? slave->max_groups : 0;
}

void slaves_check_max_groups() {
    for (const slaves& slave : slaves_list()) {
        master_tellslave(slave.hid, "max_groups", std::to_string(slave.max_groups));
        if (const int surplus = get_groups_used_by(slave.hid) - std::max(slave.max_groups, 0); surplus > 0)
            group_delete_last_groups_of_host(slave.hid, surplus);
    }
}

// ---- The text form

std::string slave_encode_group(const gdat& group) {
    std::string line;
    const auto put = [&line](std::initializer_list<int64_t> numbers) {
        for (const int64_t number : numbers) line += std::to_string(number) + ':';
    };
    put({group.hid, group.gid, group.min, group.max, group.tot, group.hid, group.fmin, group.fmax, group.fdays});
    for (const uint8_t byte : group.flags.bytes) put({byte});
    put({group.upto, group.users, group.thread_upto, group.nntp_offset, group.created, group.first_not_accepted});
    line += lib_string_encode(group.title) + ':';
    put({slave_encode_last_post(group)});
    return line + "\r\n";
}

std::optional<gdat> slave_decode_group(std::string_view line) {
    const auto next_text = [&line] {
        const text_halves field = str_cut(line, ':');
        line = field.after;
        return field.found ? field.before : "";
    };
    const auto next_number = [&] { return str_to_int(next_text()); };

    gdat group;
    int32_t hid_again = 0;
    for (int32_t* field : {&group.hid, &group.gid, &group.min, &group.max, &group.tot, &hid_again, &group.fmin,
                           &group.fmax, &group.fdays})
        *field = next_number();
    for (uint8_t& byte : group.flags.bytes) byte = uint8_t(next_number());
    for (int32_t* field : {&group.upto, &group.users, &group.thread_upto, &group.nntp_offset}) *field = next_number();
    group.created = next_number();
    group.first_not_accepted = next_number();
    group.title = stringwidth(lib_line_decode(next_text()), gdat_title_max);
    group.last_post = slave_decode_last_post(next_number());
    if (group.hid == 0 || group.gid == 0 || group.title.empty()) return std::nullopt;
    return group;
}

// ---- The messages

void slave_send_groups() {
    imsg("slave_send_groups()\n");
    if (chan* link = get_master_chan()) send_groups(*link, "full_group_details", worldwide_groups(false, 0));
}

void toboth_group_details(chan& link, const link_message& message) {
    if (link.server_link && !is_text_form(message) && message.data.size() != gdat_size)
        return imsg("size of group_details should be %d, but we got %d\n", int(gdat_size), int(message.data.size()));
    if (!has_whole_records(message)) return;
    link_work_in_turns(link, [&link, data = message.data, as_text = is_text_form(message)](const turn& time) mutable {
        return store_groups(link, data, as_text, time);
    });
}

// Our copies that are not in the list go first, so that they do not count against their server's allowance.
void toboth_full_group_details(chan& link, const link_message& message) {
    if (!has_whole_records(message)) return;
    group_ids unlisted;
    for (const gdat* group : gindex_get(false))
        if (speaks_for(link, group->hid)) unlisted.emplace(group->hid, group->gid);

    link_work_in_turns(link, [&link, unlisted, to_strike = message.data, to_store = message.data,
                              as_text = is_text_form(message)](const turn& time) mutable {
        if (strike_listed(link, to_strike, as_text, time, unlisted) || delete_groups(unlisted, time) ||
            store_groups(link, to_store, as_text, time))
            return true;
        if (link.server_link) master_send_groups(link);
        return false;
    });
}

void toboth_group_update(chan& link, const link_message& message) {
    std::string_view rest = message.data;
    const text_piece counts = line_split_old(rest), state = line_split_old(rest);
    int hid = 0, gid = 0, min = 0, max = 0, tot = 0, age_s = 0, users = 0, uptodate = 0, deleted = 0;
    if (!state || !parse_line6(*counts, hid, gid, min, max, tot, age_s) ||
        !parse_line3(*state, users, uptodate, deleted) || !speaks_for(link, hid))
        return;
    std::optional<gdat> group = group_getrec(hid, gid);
    if (!group) return imsg("Failed to get grouprec(%d,%d)\n", hid, gid);

    group->min = min;
    group->max = max;
    group->tot = tot;
    group->users = users;
    group->last_post = slave_decode_last_post(age_s);
    group->flags.set(group_flag::uptodate, uptodate);
    group->flags.set(group_flag::deleted, deleted);
    store_group(*group);
}

void toslave_group_rejected(chan&, const link_message& message) {
    const int gid = str_to_int(message.data);
    imsg("toslave_group_rejected(%d)\n", gid);
    std::optional<gdat> group = group_getrec(host_id(), gid);
    if (!group || !group_isworldwide(*group)) return;
    emsg("Global group (%d:%s) rejected by master - too many global groups , changing group to local\n", gid,
         group->title.c_str());
    group->flags.set(group_flag::isworld, false);
    if (!group_setrec(*group)) emsg("Group %d could not be made local\n", gid);
}

void toslave_max_groups(chan&, const link_message& message) {
    max_global_groups = str_to_int(message.data);
}

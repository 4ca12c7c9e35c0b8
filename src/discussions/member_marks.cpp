#include "discussions/member_marks.h"

#include <algorithm>
#include <set>

#include "discussions/group_index.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"

namespace {

// A mark far above the last item would push all others out of the window.
bool is_given_out(int gid, int n, int lowest = 1) {
    const gdat* group = group_local(gid);
    return group && n >= lowest && n <= group->max;
}

// His record, or a temporary one that is not stored yet.
std::optional<member_struct> record_for_marks(int gid, int hid, int uid) {
    if (std::optional<member_struct> member = member_find(gid, hid, uid)) return member;
    if (uid <= 0 || !member_can_read(gid, hid, uid)) return std::nullopt;
    return member_struct{.hid = hid,
                         .uid = uid,
                         .can_post = group_local(gid)->flags.has(group_flag::defaultpost),
                         .subscribed = true,
                         .temporary = true};
}

template <class action>
bool member_mark(int gid, int hid, int uid, const action& mark) {
    std::optional<member_struct> member = record_for_marks(gid, hid, uid);
    return member && mark(*member) && member_add(gid, *member, true);
}

bool member_set_generic(int gid, int hid, int uid, int n, bool on, mark_window member_struct::*window) {
    return is_given_out(gid, n) &&
           member_mark(gid, hid, uid, [&](member_struct& member) { return mark_window_set(member.*window, n, on); });
}

// What `read` finds in his record; without one, 0 or false.
template <class result>
result member_get(int gid, int hid, int uid, int n, result (*read)(const member_struct&, int)) {
    const member_struct* member = uid == 0 ? nullptr : member_peek(gid, hid, uid);
    return member ? read(*member, n) : result{};
}

}  // namespace

bool member_get_read(int gid, int hid, int uid, int n) {
    return member_get(gid, hid, uid, n, member_struct_get_read);
}

bool member_set_read(int gid, int hid, int uid, int n, bool read) {
    return member_set_generic(gid, hid, uid, n, read, &member_struct::read);
}

bool member_set_read_all(int gid, int hid, int uid, int n, bool read) {
    return is_given_out(gid, n, 0) && member_mark(gid, hid, uid, [&](member_struct& member) {
               member_struct_set_read_all(member, n, read);
               return true;
           });
}

int member_get_rating(int gid, int hid, int uid, int n) {
    return member_get(gid, hid, uid, n, member_struct_get_rating);
}

bool member_set_rating(int gid, int hid, int uid, int n, int stars) {
    return is_given_out(gid, n) && member_mark(gid, hid, uid, [&](member_struct& member) {
               return member_struct_set_rating(member, n, stars);
           });
}

bool member_get_watching(int gid, int hid, int uid, int thread_id) {
    return member_get(gid, hid, uid, thread_id, member_struct_get_watching);
}

bool member_set_watching(int gid, int hid, int uid, int thread_id, bool on) {
    return member_set_generic(gid, hid, uid, thread_id, on, &member_struct::watch);
}

bool member_get_ignoring(int gid, int hid, int uid, int thread_id) {
    return member_get(gid, hid, uid, thread_id, member_struct_get_ignoring);
}

bool member_set_ignoring(int gid, int hid, int uid, int thread_id, bool on) {
    return member_set_generic(gid, hid, uid, thread_id, on, &member_struct::ignore);
}

int member_get_min_rating(int gid, int hid, int uid) {
    const member_struct* member = member_peek(gid, hid, uid);
    return member ? member->min_rating : 0;
}

bool member_set_min_rating(int gid, int hid, int uid, int stars) {
    const bool is_new = !member_peek(gid, hid, uid);
    return member_mark(gid, hid, uid, [&](member_struct& member) {
        // The clean-up drops a temporary record whose read marks lie below the group's items.
        if (is_new) member_struct_set_read_all(member, group_local(gid)->max, false);
        member.min_rating = int8_t(std::clamp(stars, INT8_MIN, INT8_MAX));
        return true;
    });
}

bool member_all_set_unread(int gid, int n) {
    return is_given_out(gid, n) && member_change_all(gid, [n](member_struct& member) {
               if (member_struct_get_read(member, n)) member_struct_set_read(member, n, false);
           });
}

bool member_all_copy_read_status_from(int to_gid, int to_n, int from_gid, int from_n) {
    if (!is_given_out(to_gid, to_n)) return false;
    std::set<std::pair<int, int>> readers;
    member_each(from_gid, [&](const member_struct& each) {
        if (member_struct_get_read(each, from_n)) readers.emplace(each.hid, each.uid);
    });
    return member_change_all(to_gid, [&](member_struct& member) {
        if (readers.contains({member.hid, member.uid})) member_struct_set_read(member, to_n, true);
    });
}

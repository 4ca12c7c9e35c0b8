#include "messages/umsg_broadcast.h"

#include <algorithm>
#include <deque>

#include "base/lang_get.h"
#include "base/lib_misc.h"
#include "messages/umsg_deliver.h"
#include "messages/umsg_list.h"
#include "messages/umsg_summary.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/turns.h"

namespace {

constexpr const char* kind_names[] = {
    lang_mark("All logged in users"),
    lang_mark("All existing users"),
    lang_mark("All existing and future users"),
    lang_mark("All new users that will be created"),
};

struct handout {
    umsg broadcast;
    std::vector<int> uids;  // who were logged in when it was sent, and are still to get it
};

std::deque<handout> handouts;  // oldest first, as last_bid must only grow

umsg copy_for(int uid, const umsg& broadcast) {
    umsg copy = broadcast;
    copy.owner_uid = uid;
    copy.mid = umsg_nextid(uid);
    copy.bid = broadcast.mid;
    copy.type = umsg_type::received;
    copy.folder_num = copy.read = 0;
    copy.replied = copy.marked = copy.trash = false;
    copy.arrival_time = 0;
    return copy;
}

// False when his store failed; that he does not take it is no failure.
bool umsg_give_broadcast(const umsg& broadcast, int uid) {
    if (user_is_not_accepting(uid, broadcast.from_hid, broadcast.from_uid, broadcast.from_display, true)) {
        imsg("user %d does not accept broadcast message from %d:%d", uid, broadcast.from_hid, broadcast.from_uid);
        return true;
    }
    if (user_is_ignoring(uid, broadcast.from_hid, broadcast.from_uid, broadcast.from_display)) {
        imsg("user %d ignoring broadcast from %d:%d\n", uid, broadcast.from_hid, broadcast.from_uid);
        return true;
    }
    tmsg("umsg_give_broadcast(%d,%d)\n", broadcast.mid, uid);
    umsg copy = copy_for(uid, broadcast);
    return umsg_has_disk_room(copy, std::ssize(copy.text)) && umsg_add(copy, uid) != delivery::failed;
}

void hand_out(const umsg& broadcast, int uid) {
    if (uinfo_find(host_id(), uid) && umsg_give_broadcast(broadcast, uid))
        umsg_change_summary(uid).last_bid = broadcast.mid;
}

// One that his store could not take is offered again the next time.
void give_those_since_last(int uid, broadcast_kind wanted, broadcast_kind also_wanted) {
    const int considered = umsg_get_summary(uid).last_bid, last = umsg_get_summary(broadcast_store_uid).last_mid;
    if (considered == last) return;
    const umsg_query since = {.trash = umsg_place::anywhere, .start_mid = std::min(considered, last) + 1};
    for (const umsg& broadcast : umsg_get_list(broadcast_store_uid, since).messages) {
        const auto kind = static_cast<broadcast_kind>(broadcast.read);
        if ((kind == wanted || kind == also_wanted) && !umsg_give_broadcast(broadcast, uid)) return;
        umsg_change_summary(uid).last_bid = broadcast.mid;
    }
    umsg_change_summary(uid).last_bid = last;
}

}  // namespace

std::string user_broadcast_type_name(int kind) {
    return lang_get(kind_names[std::clamp<int>(kind, 1, std::size(kind_names)) - 1]);
}

int umsg_give_broadcast_to_loggedin_users(const umsg& broadcast) {
    handouts.push_back({broadcast, loggedin_uids()});
    const int count = static_cast<int>(handouts.back().uids.size());
    turns_begin(umsg_broadcast_turn);
    return count;
}

bool umsg_broadcast_turn(const turn& time) {
    while (!handouts.empty()) {
        for (auto& [broadcast, uids] = handouts.front(); !uids.empty();) {
            const int uid = uids.back();
            uids.pop_back();
            hand_out(broadcast, uid);
            if (time.is_over()) return true;
        }
        handouts.pop_front();
    }
    return false;
}

void user_loggedin_now_give_broadcasts(int uid) {
    // One who logs in again while he waits for a copy would get it twice, or not at all.
    for (handout& each : handouts)
        if (std::erase(each.uids, uid) > 0) hand_out(each.broadcast, uid);
    give_those_since_last(uid, broadcast_kind::existing, broadcast_kind::existing_and_future);
}

void user_created_now_give_broadcasts(int uid) {
    give_those_since_last(uid, broadcast_kind::existing_and_future, broadcast_kind::future);
    umsg_change_summary(uid);  // saving it fixes the time at which his store was made
}

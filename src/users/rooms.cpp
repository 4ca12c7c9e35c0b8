#include "users/rooms.h"

#include <algorithm>
#include <chrono>
#include <deque>
#include <list>
#include <unordered_map>
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "core/ini.h"
#include "discussions/group.h"
#include "users/friends.h"
#include "users/user_notices.h"
#include "web/turns.h"

using namespace std::chrono_literals;

namespace {

constexpr int not_about_idling = -1;  // in the announcement of an arrival or a departure

struct online_room {
    std::list<online_entry> members;  // newest first
    std::map<member_id, std::list<online_entry>::iterator> by_id;
};

std::unordered_map<int, online_room> rooms;  // by group id; a room goes with its last member

online_entry* find_member(int gid, member_id id) {
    const auto room = rooms.find(gid);
    if (room == rooms.end()) return nullptr;
    const auto member = room->second.by_id.find(id);
    return member == room->second.by_id.end() ? nullptr : &*member->second;
}

int count_in(int gid) {
    const auto room = rooms.find(gid);
    return room == rooms.end() ? 0 : static_cast<int>(room->second.members.size());
}

online_entry take_out(int gid, member_id id) {
    online_room& room = rooms.at(gid);
    const auto place = room.by_id.extract(id).mapped();
    online_entry member = std::move(*place);
    room.members.erase(place);
    if (room.members.empty()) rooms.erase(gid);
    return member;
}

void announce(int gid, const online_entry& member, bool present, int idle_seconds) {
    user_notices.room_presence(gid, member.hid, member.uid, member.display, member.full_name, present, idle_seconds);
}

// ---- Leaving

struct departure {
    int gid;
    online_entry member;
    std::function<void(int transcript)> then;
    bool is_announced = false;
};

std::deque<departure> departures;          // that are still to be announced, and their transcripts written
const departure* being_written = nullptr;  // he still ignores there whom he ignored in the room

void announce_once(departure& left) {
    if (!std::exchange(left.is_announced, true)) announce(left.gid, left.member, false, not_about_idling);
}

void write_transcript(const departure& left) {
    const departure* outer = std::exchange(being_written, &left);  // writing it may make somebody else leave
    const int transcript = user_notices.left_room(left.gid, left.member);
    being_written = outer;
    if (left.then) left.then(transcript);
}

void finish(departure left) {
    announce_once(left);
    write_transcript(left);
}

void finish_next() {
    departure next = std::move(departures.front());
    departures.pop_front();
    finish(std::move(next));
}

void finish_in_turns() {
    turns_begin([is_first = true](const turn& time) mutable {
        if (std::exchange(is_first, false)) return true;  // it is at once
        while (!departures.empty()) {
            finish_next();
            if (time.is_over()) return true;
        }
        return false;
    });
}

// Whoever leaves alone finds his transcript there, but not all of hundreds who leave together: at once is done what
// takes a tenth of the time, and 10 ms more. The others need not be told of each other any more.
void finish_or_put_off(departure left) {
    using std::chrono::steady_clock;
    constexpr int tenth = 10;
    static steady_clock::time_point balanced_at;
    const steady_clock::time_point start = steady_clock::now();
    if (!departures.empty() || balanced_at > start + 10ms * tenth) {
        departures.push_back(std::move(left));
        if (departures.size() == 1) finish_in_turns();
        return;
    }
    finish(std::move(left));
    balanced_at = std::max(balanced_at, start) + (steady_clock::now() - start) * tenth;
}

void depart(int gid, member_id id, std::function<void(int transcript)> then) {
    if (!find_member(gid, id)) {
        if (then) then(0);
        return;
    }
    departure left{gid, take_out(gid, id), std::move(then)};
    left.member.push_chan = nullptr;
    left.member.leave_point = group_get_upto(host_id(), gid);
    group_set_users(gid, count_in(gid));
    finish_or_put_off(std::move(left));
}

// Before he is announced again, or the others would take him for gone.
void announce_departure_of(int gid, member_id id) {
    for (departure& left : departures)
        if (left.gid == gid && member_id{left.member.hid, left.member.uid} == id) announce_once(left);
}

struct room_member {
    int gid;
    member_id id;
};

template <typename Test>
std::vector<room_member> members_who(Test test) {
    std::vector<room_member> found;
    for (const auto& [gid, room] : rooms)
        for (const online_entry& member : room.members)
            if (test(gid, member)) found.push_back({gid, {member.hid, member.uid}});
    return found;
}

void make_leave(const std::vector<room_member>& members) {
    for (const auto& [gid, id] : members) {
        imsg("Silent or shut out user leaving group %d %d\n", id.hid, id.uid);
        depart(gid, id, {});
    }
}

bool is_asking = false;  // who may still be there

void make_outsiders_leave(int gid, bool (*may_enter)(int gid, int hid, int uid)) {
    const auto room = rooms.find(gid);
    if (room == rooms.end()) return;
    std::vector<room_member> outsiders;
    for (const auto& [id, place] : room->second.by_id)
        if (!may_enter(gid, id.hid, id.uid)) outsiders.push_back({gid, id});
    make_leave(outsiders);
}

// Each room may take a file of members, so a turn can end after each.
turn_work shut_out(bool (*may_enter)(int gid, int hid, int uid)) {
    std::vector<int> gids;
    for (const auto& [gid, room] : rooms) gids.push_back(gid);
    const turn_work ask = turns_for_each(std::move(gids), [=](int gid) { make_outsiders_leave(gid, may_enter); });
    return [ask](const turn& time) { return is_asking = ask(time); };
}

}  // namespace

std::optional<int> online_enter(int gid, int hid, int uid, std::string_view display, std::string_view full_name,
                                chan* push_chan, bool shows_users) {
    if (online_entry* member = find_member(gid, {hid, uid})) {
        member->last_heard = time_now();
        if (push_chan) member->push_chan = push_chan;
        return count_in(gid);
    }
    if (count_in(gid) >= ini_get_int(setting::max_users_per_chat_room)) return {};

    announce_departure_of(gid, {hid, uid});
    online_room& room = rooms[gid];
    online_entry& member = room.members.emplace_front();
    room.by_id[{hid, uid}] = room.members.begin();
    member.hid = hid;
    member.uid = uid;
    member.display = display;
    member.full_name = full_name;
    member.push_chan = push_chan;
    member.shows_users = shows_users;
    member.entered = member.last_heard = time_now();
    member.enter_point = group_get_upto(host_id(), gid);

    imsg("online_enter(%d %d %d)\n", gid, hid, uid);
    announce(gid, member, true, not_about_idling);
    group_set_users(gid, count_in(gid));
    return count_in(gid);
}

void online_leave(int gid, int hid, int uid, std::function<void(int transcript)> then) {
    tmsg("online_leave(%d,%d,%d)\n", gid, hid, uid);
    depart(gid, {hid, uid}, std::move(then));
}

void online_leave_everywhere(int hid, int uid) {
    std::vector<int> gids;
    for (const auto& [gid, room] : rooms)
        if (room.by_id.contains({hid, uid})) gids.push_back(gid);
    for (const int gid : gids) depart(gid, {hid, uid}, {});
}

void online_write_transcripts(int hid, int uid) {
    const auto others = std::ranges::stable_partition(
        departures, [=](const departure& left) { return left.member.hid == hid && left.member.uid == uid; });
    for (auto his = others.begin() - departures.begin(); his > 0; his--) finish_next();
}

void online_trim(bool (*may_enter)(int gid, int hid, int uid)) {
    const time_t heard_since = time_now() - ini_get_time(setting::chat_timeout);
    const auto is_silent = [=](int, const online_entry& member) {
        return !member.push_chan && member.last_heard < heard_since;
    };
    make_leave(members_who(is_silent));
    if (may_enter && !std::exchange(is_asking, true)) turns_begin(shut_out(may_enter));
}

void online_leaveall() {
    for (departure& left : departures) left.is_announced = true;
    while (!departures.empty()) finish_next();
    for (const auto& [gid, room] : std::exchange(rooms, {})) {
        for (online_entry member : room.members) {
            member.leave_point = group_get_upto(host_id(), gid);
            write_transcript(departure{gid, std::move(member), {}});
        }
        group_set_users(gid, 0);
    }
}

bool online_is_in_use(int gid) {
    return rooms.contains(gid) || std::ranges::count(departures, gid, &departure::gid) > 0;
}

std::vector<member_id> online_start(int gid) {
    std::vector<member_id> ids;
    const auto room = rooms.find(gid);
    if (room == rooms.end()) return ids;
    imsg("Online start %d users\n", count_in(gid));
    for (const online_entry& member : room->second.members) ids.push_back({member.hid, member.uid});
    return ids;
}

const online_entry* online_find(int gid, int hid, int uid) {
    return find_member(gid, {hid, uid});
}

std::string online_display(int gid, int hid, int uid) {
    const online_entry* member = online_find(gid, hid, uid);
    return member ? member->display : "";
}

int online_get_enter_point(int gid, int hid, int uid) {
    const online_entry* member = online_find(gid, hid, uid);
    return member ? member->enter_point : 0;
}

bool online_set_idle_time(int gid, int hid, int uid, int seconds) {
    tmsg("online_set_idle_time(%d,%d,%d,%d)\n", gid, hid, uid, seconds);
    online_entry* member = find_member(gid, {hid, uid});
    if (!member) return false;
    member->idle_since = seconds > 0 ? time_now() - seconds : 0;
    announce(gid, *member, true, std::max(seconds, 0));
    return true;
}

bool online_ignore(int gid, int hid, int uid, int other_hid, int other_uid, bool ignoring) {
    imsg("online_ignore(%d,%d,%d,%d,%d)\n", gid, hid, uid, other_hid, other_uid);
    online_entry* member = find_member(gid, {hid, uid});
    if (!member) {
        imsg("online_ignore failed(%d,%d,%d,%d,%d)\n", gid, hid, uid, other_hid, other_uid);
        return false;
    }
    member->ignores[{other_hid, other_uid}] = ignoring;
    return true;
}

room_ignoring online_is_ignoring(int gid, int hid, int uid, int other_hid, int other_uid) {
    imsg("online_is_ignore(%d,%d,%d,%d,%d)\n", gid, hid, uid, other_hid, other_uid);
    const bool has_left = being_written && being_written->gid == gid && being_written->member.hid == hid &&
                          being_written->member.uid == uid;
    const online_entry* member = has_left ? &being_written->member : online_find(gid, hid, uid);
    if (!member) return room_ignoring::not_said;
    const auto said = member->ignores.find({other_hid, other_uid});
    if (said == member->ignores.end()) return room_ignoring::not_said;
    imsg("online_is_ignore(%d,%d,%d,%d,%d)=%d\n", gid, hid, uid, other_hid, other_uid, said->second);
    return said->second ? room_ignoring::yes : room_ignoring::no;
}

bool cmd_is_ignoring_user(int gid, int hid, int uid, int other_hid, int other_uid) {
    const room_ignoring mark = online_is_ignoring(gid, hid, uid, other_hid, other_uid);
    if (mark != room_ignoring::not_said) return mark == room_ignoring::yes;
    return hid == host_id() && user_is_ignoring(uid, other_hid, other_uid, "");
}

// presence_tables.h: what online.cpp and online_servers.cpp share. Nobody else includes it.
#pragma once

#include <cstdint>
#include <ctime>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "users/online.h"

constexpr uint64_t presence_key(int hid, int uid) {
    return uint64_t{static_cast<uint32_t>(hid)} << 32 | static_cast<uint32_t>(uid);
}

// What a server that is not the master has heard of a user of another server.
struct user_state {
    int hid = 0, uid = 0;
    int state = presence_unknown;
    int interest = 0;         // how many lists here hold him
    time_t online_since = 0;  // when he was last online; 0: not known
    std::string status_message;
    std::string display;  // "" until the master has told it
};

extern std::unordered_map<uint64_t, user_state> remote_states;

user_state& user_state_find(int hid, int uid);  // made when there is none

// Who wants to hear of each user: local users, or servers. Adding twice is adding once.
class interest_table {
public:
    void add(int watcher, int hid, int uid) { watchers_[presence_key(hid, uid)].insert(watcher); }

    void remove(int watcher, int hid, int uid) {
        const auto found = watchers_.find(presence_key(hid, uid));
        if (found != watchers_.end() && found->second.erase(watcher) && found->second.empty()) watchers_.erase(found);
    }

    std::vector<int> watchers_of(int hid, int uid) const {
        const auto found = watchers_.find(presence_key(hid, uid));
        return found == watchers_.end() ? std::vector<int>() : std::vector(found->second.begin(), found->second.end());
    }

    void clear() { watchers_.clear(); }

private:
    std::unordered_map<uint64_t, std::set<int>> watchers_;
};

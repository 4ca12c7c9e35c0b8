#include "users/remote_users.h"

#include <algorithm>
#include <list>
#include <map>
#include <utility>
#include <vector>

#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "hosts/host_request.h"
#include "users/loggedin.h"
#include "users/uinfo.h"

namespace {

constexpr int confirmed_for_s = 120;
constexpr size_t max_asked_at_once = 50;  // each over a connection of its own
constexpr size_t max_of_server = 10'000;  // nobody here can tell whether they exist

struct remote_user {
    Uinf user;
    int token = 0;
    uint32_t address = 0;  // as lib_ip_to_int gives it
    std::string forwarded_for = {};
    time_t last_used = 0, confirmed = 0;
    page_note note = {};
    std::list<int>::iterator place = {};  // in uids_by_use
    time_t asked = 0;                     // about him as a listener
};

std::map<std::pair<int, int>, remote_user> visitors;  // by host id and user id
std::map<int, std::list<int>> uids_by_use;            // of each server: who has been unused for longest comes first

remote_user* find_visitor(int hid, int uid) {
    const auto found = visitors.find({hid, uid});
    return found == visitors.end() ? nullptr : &found->second;
}

remote_user& add_visitor(int hid, int uid) {
    std::list<int>& uids = uids_by_use[hid];
    if (uids.size() >= max_of_server) remote_user_forget(hid, uids.front());
    remote_user& added = visitors[{hid, uid}];
    added.place = uids.insert(uids.end(), uid);
    return added;
}

void note_use(remote_user& kept) {
    kept.last_used = time_now();
    std::list<int>& uids = uids_by_use[kept.user.hid];
    uids.splice(uids.end(), uids, kept.place);
}

void ask_about(remote_user& kept) {
    const int hid = kept.user.hid, uid = kept.user.uid, token = kept.token;
    kept.asked = time_now();  // while his server is away he may go on
    hosts_request(-1, 0, hid, "user_lookup", str_format("uid=%d&tok=%d&ask_uid=%d", uid, token, uid),
                  [=](const web_result& answer) {
                      const remote_user* now = find_visitor(hid, uid);
                      if (answer.ok && answer.text.starts_with("0 ") && now && now->token == token)
                          remote_user_forget(hid, uid);
                  });
}

// Who only listens to a room or a talk sends no request with which his server would be asked about him.
void ask_about_listeners() {
    std::vector<remote_user*> due;
    for (const chan* c : chan_getlist()) {
        if (!c->user || c->changes.empty()) continue;
        remote_user* kept = find_visitor(c->user->hid, c->user->uid);
        if (kept && time_now() >= std::max(kept->confirmed, kept->asked) + confirmed_for_s) due.push_back(kept);
    }
    std::ranges::sort(due, {}, [](const remote_user* kept) { return std::pair(kept->asked, kept); });
    due.erase(std::unique(due.begin(), due.end()), due.end());  // he may listen on several connections
    due.resize(std::min(due.size(), max_asked_at_once));
    for (remote_user* kept : due) ask_about(*kept);
}

}  // namespace

Uinf& remote_user_set(const Uinf& user, int token, uint32_t address, std::string_view forwarded_for) {
    remote_user* known = find_visitor(user.hid, user.uid);
    remote_user& kept = known ? *known : add_visitor(user.hid, user.uid);
    if (kept.token != 0 && kept.token != token) user_clear_chan_inf(kept.user);
    const time_t now = time_now();
    page_note note = kept.token == token ? std::move(kept.note) : page_note{};
    kept = {user, token, address, std::string(forwarded_for), now, now, std::move(note), kept.place};
    note_use(kept);
    return kept.user;
}

Uinf* remote_user_get(int hid, int uid, int token) {
    remote_user* kept = find_visitor(hid, uid);
    if (!kept || kept->token != token) return nullptr;
    note_use(*kept);
    return &kept->user;
}

bool remote_user_is_from(int hid, int uid, uint32_t address, std::string_view forwarded_for) {
    const remote_user* kept = find_visitor(hid, uid);
    return kept && kept->address == address && kept->forwarded_for == forwarded_for;
}

bool remote_user_is_due(int hid, int uid) {
    const remote_user* kept = find_visitor(hid, uid);
    return !kept || time_now() >= kept->confirmed + confirmed_for_s;
}

void remote_user_forget(int hid, int uid) {
    const auto found = visitors.find({hid, uid});
    if (found == visitors.end()) return;
    user_clear_chan_inf(found->second.user);
    uids_by_use[hid].erase(found->second.place);
    visitors.erase(found);
}

Uinf* remote_user_get2(int hid, int uid) {
    remote_user* kept = find_visitor(hid, uid);
    return kept ? &kept->user : nullptr;
}

page_note* remote_user_note(int hid, int uid) {
    remote_user* kept = find_visitor(hid, uid);
    return kept ? &kept->note : nullptr;
}

void remote_users_expire() {
    imsg("remote_users_expire()\n");
    const time_t oldest = time_now() - ini_get_time(setting::relogin_expire) / 2;
    for (const auto& [hid, uids] : uids_by_use)
        while (!uids.empty()) {
            const remote_user& kept = *find_visitor(hid, uids.front());
            if (kept.last_used >= oldest) break;
            imsg("expiring user %d:%d:%s\n", hid, kept.user.uid, uinfo_display(kept.user).c_str());
            remote_user_forget(hid, kept.user.uid);
        }
    ask_about_listeners();
    imsg("remote_users_expire() done\n");
}

void remote_user_free() {
    for (const auto& [id, kept] : visitors) user_clear_chan_inf(kept.user);
    visitors.clear();
    uids_by_use.clear();
}

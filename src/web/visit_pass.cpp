#include "web/visit_pass.h"

#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "hosts/hosts.h"
#include "web/request.h"

namespace {

constexpr int life_s = 600;

struct visit_pass {
    int number = 0, token = 0;
    time_t expiry = 0;
};
std::map<std::pair<int, int>, std::vector<visit_pass>> passes;  // by user and server; the newest last
time_t next_cleaning = 0;
std::set<std::pair<int, int>> visits;  // by user and server

void drop_old(time_t now) {
    if (now < next_cleaning) return;
    next_cleaning = now + life_s;
    std::erase_if(passes, [now](const auto& each) { return each.second.back().expiry < now; });
}

}  // namespace

// The links of one page share a pass, and so do pages that follow each other closely.
int visit_pass_give(int uid, int token, int hid) {
    const time_t now = time_now();
    drop_old(now);
    std::vector<visit_pass>& given = passes[{uid, hid}];
    std::erase_if(given, [&](const visit_pass& each) { return each.expiry < now || each.token != token; });
    if (given.empty() || given.back().expiry < now + life_s / 2)
        given.push_back({std::max(lib_rand(), 1), token, now + life_s});
    return given.back().number;
}

bool visit_pass_take(int uid, int token, int hid, int number) {
    const auto found = passes.find({uid, hid});
    if (found == passes.end()) return false;
    const auto is_it = [&](const visit_pass& each) { return each.number == number; };
    const auto pass = std::ranges::find_if(found->second, is_it);
    if (pass == found->second.end()) return false;
    const bool good = pass->token == token && time_now() <= pass->expiry;
    found->second.erase(pass);
    if (found->second.empty()) passes.erase(found);
    return good;
}

void visit_note(int uid, int hid) {
    visits.emplace(uid, hid);
}

bool visit_is_noted(int uid, int hid) {
    return visits.contains({uid, hid});
}

std::string visit_pass_field(char before, int hid) {
    const chan* c = cur.chan;
    const bool is_behind_proxy = c && c->head && c->head->through_proxy;
    if (!is_behind_proxy || !cur.user.local || hid == host_id() || !hosts_find(hid)) return "";
    return before + ("link_pass=" + std::to_string(visit_pass_give(cur.user.uid, c->token_num, hid)));
}

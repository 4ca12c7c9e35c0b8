// The count of failed logins, by address and name. It is in memory only, and bounded in such a way that nothing which
// comes from an address makes that address's own counts be forgotten.
#include <algorithm>
#include <vector>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/visitor.h"
#include "users/user_login.h"
#include "web/lang.h"
#include "web/request.h"

namespace {

constexpr size_t max_pairs = 50'000;
constexpr size_t max_names = 1000;  // an address that has failed with so many is refused for all other names too
constexpr size_t max_pair_bytes = 100;
constexpr int blocking_failures = 10;
constexpr int block_s = 600;
constexpr int proxy_share = 20;  // as many visitors' failures a proxy on another machine may have

struct failures {
    int count = 0;
    time_t last = 0;
};

struct address_failures {
    text_map_nocase<failures> by_name;
    time_t last = 0;
};

text_map<address_failures> by_address;
size_t pairs = 0;

bool is_over(const failures& seen) {
    return time_now() - seen.last >= block_s;
}

bool has_room(address_failures& from, int share) {
    if (from.by_name.size() >= max_names * share)
        pairs -= std::erase_if(from.by_name, [](const auto& each) { return is_over(each.second); });
    return from.by_name.size() < max_names * share;
}

// A tenth of the table at a time, so that it is seldom sorted.
void forget_quietest_addresses(std::string_view but) {
    std::vector<std::pair<time_t, std::string>> others;
    for (const auto& [address, from] : by_address)
        if (address != but) others.emplace_back(from.last, address);
    std::ranges::sort(others);
    for (const auto& [last, address] : others) {
        if (pairs <= max_pairs - max_pairs / 10) break;
        pairs -= by_address.extract(address).mapped().by_name.size();
    }
}

bool is_blocked(std::string_view address, std::string_view name, int share) {
    const auto from = by_address.find(address);
    if (from == by_address.end()) return false;
    const auto found = from->second.by_name.find(name);
    if (found == from->second.by_name.end()) return !has_room(from->second, share);
    failures& seen = found->second;
    if (seen.count < blocking_failures * share || is_over(seen)) return false;
    from->second.last = seen.last = time_now();
    return true;
}

void count_failure(std::string_view address, std::string_view name, int share) {
    const std::string key = std::string(address) + ' ' + str_lower(name);
    imsg("pass_fail_add(%s)\n", key.c_str());
    address_failures& from = by_address[std::string(address)];
    if (!from.by_name.contains(name)) {
        if (!has_room(from, share)) return;
        pairs++;
    }
    failures& seen = from.by_name[std::string(name)];
    if (time_now() - seen.last > block_s) seen.count = 0;
    from.last = seen.last = time_now();
    if (++seen.count == blocking_failures * share)
        wmsg("login: %d failed logins from (%s) in the last 10 minutes\n", seen.count, key.c_str());
    if (pairs > max_pairs) forget_quietest_addresses(address);
}

std::string named_by_proxy(const chan& c) {
    return c.head ? c.head->forwarded_for : "";
}

}  // namespace

bool pass_fail_recent(std::string_view origin, std::string_view name) {
    dmsg("pass_fail_recent(%s %s)\n", std::string(origin).c_str(), std::string(name).c_str());
    const text_halves proxy = str_cut(origin, ' ');
    return is_blocked(origin, name, 1) || (proxy.found && is_blocked(proxy.before, name, proxy_share));
}

bool pass_fail_add(std::string_view origin, std::string_view name) {
    if (origin.size() + name.size() > max_pair_bytes) return false;
    const text_halves proxy = str_cut(origin, ' ');
    count_failure(origin, name, 1);
    if (proxy.found) count_failure(proxy.before, name, proxy_share);
    return true;
}

std::string pass_fail_address(chan& c) {
    return visitor_address(chan_remote_ip(c), named_by_proxy(c));
}

// Else one of a proxy's visitors could have all others refused. Where a site says that people share addresses, a proxy
// elsewhere is asked too, and bounded as a whole, since a guesser could be one.
std::string pass_fail_origin(chan& c) {
    const std::string address = pass_fail_address(c), named = named_network(named_by_proxy(c));
    return address != named && !named.empty() && cmd_require_cookies() ? address + ' ' + named : address;
}

refusal user_pass_failed_recently(chan& c, std::string_view name) {
    if (!pass_fail_recent(pass_fail_origin(c), name)) return {};
    tmsg("fail check\n");
    return lang_get("Too many recent failed logins. Try again in 10 minutes");
}

void user_login_failed(chan& waiting) {
    pass_fail_add(pass_fail_origin(waiting), user_login_name(waiting.wait_request));
}

void pass_fail_free() {
    by_address.clear();
    pairs = 0;
}

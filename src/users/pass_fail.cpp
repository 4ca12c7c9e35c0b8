// The count of failed logins. It is in memory only, and forgets the oldest pair when it is full.
#include <deque>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "users/user_login.h"
#include "web/lang.h"

namespace {

constexpr size_t max_pairs = 1000;
constexpr size_t max_pair_bytes = 100;
constexpr int blocking_failures = 10;
constexpr int block_s = 600;

struct failures {
    int count = 0;
    time_t last = 0;
};

text_map<failures> failures_by_key;
std::deque<std::string> keys;  // oldest first

// Empty for a pair that is too long.
std::string key_of(std::string_view address, std::string_view name) {
    return address.size() + name.size() > max_pair_bytes ? "" : std::string(address) + ' ' + str_lower(name);
}

}  // namespace

bool pass_fail_recent(std::string_view address, std::string_view name) {
    const std::string key = key_of(address, name);
    dmsg("pass_fail_recent(%s)\n", key.c_str());
    const auto found = failures_by_key.find(key);
    if (found == failures_by_key.end()) return false;
    failures& seen = found->second;
    if (seen.count < blocking_failures || time_now() - seen.last >= block_s) return false;
    seen.last = time_now();
    return true;
}

bool pass_fail_add(std::string_view address, std::string_view name) {
    const std::string key = key_of(address, name);
    if (key.empty()) return false;
    imsg("pass_fail_add(%s)\n", key.c_str());
    const auto [place, is_new] = failures_by_key.try_emplace(key);
    failures& seen = place->second;
    if (time_now() - seen.last > block_s) seen.count = 0;
    seen.last = time_now();
    if (++seen.count == blocking_failures)
        wmsg("login: %d failed logins from (%s) in the last 10 minutes\n", seen.count, key.c_str());

    if (is_new) keys.push_back(key);
    if (keys.size() > max_pairs) {
        failures_by_key.erase(keys.front());
        keys.pop_front();
    }
    return true;
}

std::optional<std::string> user_pass_failed_recently(chan& c, std::string_view name) {
    if (!pass_fail_recent(chan_remote_ip(c), name)) return {};
    tmsg("fail check\n");
    return lang_get("Too many recent failed logins. Try again in 10 minutes");
}

void user_login_failed(chan& waiting) {
    pass_fail_add(chan_remote_ip(waiting), user_login_name(waiting.wait_request));
}

void pass_fail_free() {
    failures_by_key.clear();
    keys.clear();
}

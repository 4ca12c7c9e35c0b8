// Groups and members: what finding one costs among few and among many.
// Aim: at most 1.5 times the cost among 50,000 as among 50.
#include <algorithm>
#include <chrono>
#include <cstdio>

#include "base/lib_misc.h"
#include "discussions/group_find.h"
#include "discussions/group_index.h"
#include "discussions/member.h"
#include "discussions/member_rights.h"
#include "support/data_dir.h"
#include "support/group_fixture.h"

namespace {

constexpr int few = 50, many = 50'000, rounds = 9, steps = 100'000;

std::string name_of(int n) {
    return "comp.topic" + std::to_string(100'000 + n);
}

struct lookup {
    const char* what;
    bool (*finds)(int n);
};

const lookup lookups[] = {
    {"a group by id", [](int n) { return group_getrec(1, n).has_value(); }},
    {"a group by news name", [](int n) { return group_find_nntp_title(name_of(n), false).has_value(); }},
    {"a member's right", [](int n) { return member_can_read(1, 2, n); }},
};

// Nanoseconds, in the best round: others use the machine too. `spread` different ones are asked for, evenly placed.
double cost(const lookup& each, int count, int spread) {
    double best = 1e9;
    for (int round = 0; round < rounds; round++) {
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < steps; i++)
            if (!each.finds(1 + int(int64_t{i} * 7'919 % spread) * (count / spread))) exit(1);
        best =
            std::min(best, std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count());
    }
    return best / steps;
}

void load(const data_dir& dir, int count) {
    std::vector<gdat> groups;
    std::vector<member_struct> members;
    for (int n = 1; n <= count; n++) {
        groups.push_back(
            test_group(n, name_of(n) + " Topic " + std::to_string(n), {group_flag::isgroup, group_flag::isprivate}));
        members.push_back({.hid = 2, .uid = n});
    }
    write_groups(dir.path(), groups);
    write_members(dir.path(), 1, members);
    member_cache_free();
    const auto start = std::chrono::steady_clock::now();
    group_init();
    printf("reading %d groups at the start: %.1f ms\n", count,
           std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
}

}  // namespace

int main() {
    const data_dir dir;
    set_host_id(1);
    imsg_console_gone();
    load(dir, few);
    std::vector<double> among_few;
    for (const lookup& each : lookups) among_few.push_back(cost(each, few, few));
    load(dir, many);
    printf("%-22s %10s %28s %28s\n", "ns to find", "among 50", "50 of 50,000 (ratio)", "any of 50,000 (ratio)");
    for (size_t i = 0; i < std::size(lookups); i++) {
        const double same = cost(lookups[i], many, few), any = cost(lookups[i], many, many);
        printf("%-22s %10.0f %21.0f (%.2f) %21.0f (%.2f)\n", lookups[i].what, among_few[i], same, same / among_few[i],
               any, any / among_few[i]);
    }
}

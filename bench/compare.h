// compare.h: timing two ways of doing the same thing, inside the benchmark's own process.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <functional>
#include <string>
#include <utility>

inline void require(bool done, const std::string& what) {
    if (done) return;
    printf("FAILED: %s\n", what.c_str());
    exit(1);
}

inline double seconds_for(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

using step = std::function<void(int)>;

// Microseconds for one step of each. They take turns, and the best round counts: others use the machine too.
// `every_second` is what the server would do meanwhile; it is called at the end of a round too, and is timed.
inline std::pair<double, double> side_by_side(
    int steps, const step& a, const step& b, void (*every_second)() = [] {}) {
    constexpr int rounds = 7;
    const auto time_of = [&](const step& once, int round) {
        return 1e6 / steps * seconds_for([&] {
                   time_t second = time(nullptr);
                   for (int i = 0; i < steps; i++) {
                       once(round * steps + i);
                       if (i % 100 == 0 && std::exchange(second, time(nullptr)) != time(nullptr)) every_second();
                   }
                   every_second();
               });
    };
    std::pair best{1e9, 1e9};
    for (int round = 0; round < rounds; round++)
        best = {std::min(best.first, time_of(a, round)), std::min(best.second, time_of(b, round))};
    return best;
}

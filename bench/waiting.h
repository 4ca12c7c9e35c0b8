// waiting.h: how long one slow request takes, and how long it makes the others wait.
#pragma once

#include <functional>
#include <future>

#include "load.h"
#include "support/test_server.h"

inline double milliseconds_of(const std::function<void()>& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

inline double median(std::vector<double> values) {
    std::ranges::sort(values);
    return values[values.size() / 2];
}

struct waiting_times {
    double answer_ms, server_ms, slowest_other_ms;  // each the middle one of the rounds
};

inline waiting_times measure_waiting(const test_server& server, int rounds, const std::function<void()>& request) {
    std::vector<double> answer, processor, slowest_other;
    for (int round = 0; round < rounds; round++) {
        const double before = processor_seconds(server.pid());
        answer.push_back(milliseconds_of(request));
        processor.push_back((processor_seconds(server.pid()) - before) * 1000);

        const std::future<void> running = std::async(std::launch::async, request);
        double slowest = 0;
        do slowest = std::max(slowest, milliseconds_of([&] { server.get("/blank.htm"); }));
        while (running.wait_for(0s) != std::future_status::ready);
        slowest_other.push_back(slowest);
    }
    return {median(answer), median(processor), median(slowest_other)};
}

// load.h: clients that ask a server the same thing over and over, each time on a new connection, and what that cost.
#pragma once

#include <sys/types.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "support/net.h"

struct load {
    pid_t server;
    int port;
    bool tls = false;
    std::string request;
    std::string expected;  // a reply without this text ends the benchmark
    int clients = 4;       // threads; enough to keep one server thread busy
    std::chrono::milliseconds time = 1s;
};

struct load_result {
    double per_second = 0;
    double server_us = 0;  // processor time for one request; other work on the machine disturbs this less
};

inline double processor_seconds(pid_t pid) {
    return std::atof(read_file("/proc/" + std::to_string(pid) + "/schedstat").c_str()) / 1e9;
}

inline load_result run_load(const load& what) {
    std::atomic<long> answered = 0, wrong = 0;
    double processor_before = processor_seconds(what.server);
    auto start = std::chrono::steady_clock::now();
    auto ask_until_the_end = [&] {
        while (std::chrono::steady_clock::now() < start + what.time) {
            connection server = what.tls ? connection::tls_to(what.port) : connection::to(what.port);
            server.send(what.request);
            ++(contains(server.read_all(), what.expected) ? answered : wrong);
        }
    };
    std::vector<std::jthread> clients;
    for (int i = 0; i < what.clients; i++) clients.emplace_back(ask_until_the_end);
    clients.clear();

    std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    if (wrong > 0)
        throw std::runtime_error(std::to_string(wrong) + " wrong replies on port " + std::to_string(what.port));
    return {answered / took.count(), (processor_seconds(what.server) - processor_before) * 1e6 / answered};
}

// Each figure's middle value. Take turns between the things compared, so that a busy spell hits them alike.
inline load_result median_of(std::vector<load_result> rounds) {
    auto middle = [&](double load_result::*figure) {
        std::ranges::sort(rounds, {}, figure);
        return rounds[rounds.size() / 2].*figure;
    };
    return {middle(&load_result::per_second), middle(&load_result::server_us)};
}

// Connections that have been served once and then say nothing. The request must ask to keep them.
inline std::vector<connection> idle_connections(int port, int count, std::string_view request) {
    std::vector<connection> idle;
    for (int i = 0; i < count; i++) {
        idle.push_back(connection::to(port));
        idle.back().send(request);
        if (read_reply(idle.back()).header("Connection") != "keep-alive")
            throw std::runtime_error("port " + std::to_string(port) + " does not keep connection " + std::to_string(i));
    }
    return idle;
}

// ex_pool.h: the external authentication programs as processes. Each takes one request line and gives one reply line;
// docs/formats.md has the protocol. One that dies or stays silent is started again. Only popauth.cpp asks them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

constexpr int ex_max_processes = 19;
constexpr const char* ex_failure_reply = "-ERR External process failed";

void ex_init(int count, std::string_view command);
int ex_n();
void ex_shutdown();  // asks them to exit and ends those that do not; open requests get no reply
void ex_kill_all();  // for the crash path

// Gives the line to an idle process; false when there is none. Exactly one reply with this number will come from
// ex_poll. `shown` is the line as it may be logged.
bool ex_cmd2(int number, std::string_view line, std::string_view shown);

struct ex_reply {
    int number;
    std::string line;  // without its line end; ours when the process has failed
};

std::vector<ex_reply> ex_poll();  // never waits
bool ex_busy();                   // a poll may have something to do

// Lines fit for a log.
std::string ex_auth_remove_password(std::string_view request);  // its third word masked, unless that is "(NULL)"
std::string ex_auth_mask_reply(std::string_view reply);         // only its first words

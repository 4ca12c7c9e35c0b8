// slaves.h: the slave table of a master: which servers may log in, with which password, where they are and how many
// world-wide groups each may own. Owns slaves.dat and slaves_resend.dat (docs/formats.md).
//
// The administration changes it so:
//
//     slave_set({.hid = 2, .host = "b.example", .password = "pw"});
//     if (!slaves_save()) ...
//     slaves_apply();
#pragma once

#include <ctime>
#include <span>
#include <string>
#include <string_view>
#include <vector>

constexpr int slave_max_hid = 10000;
constexpr int slave_default_port = 8132;  // of a master too
constexpr const char* slave_default_program = "/parlevo";

struct slaves {
    int hid = 0;
    std::string host;
    std::string password;
    int port = slave_default_port;
    std::string program = slave_default_program;
    int max_groups = 0;
    std::string match_ip;  // further addresses that it may come from, as patterns of lib_match

    bool connected = false;
    bool resend = false;      // it is to send all its users again
    time_t last_contact = 0;  // of its login, or of the loss of its link; 0 once its users have been expired
};

// ---- The table. References to it are good until it is loaded or changed.

void slaves_load();
std::vector<slaves> slaves_load2();  // what the files hold, also while the table is ignored
void slaves_free();

bool slaves_is_ignoring();  // it has entries, but we are a slave ourselves: the next four then find none
bool slaves_exist();
std::span<slaves> slaves_list();  // in the order of the file
slaves* slaves_find(int hid);
bool slaves_valid(int hid, std::string_view password);

// ---- Changing it

// Changes or adds an entry in memory. Each text ends at its first blank or control character, and after 200 bytes.
// False for a host id that is ours, below 1 or above slave_max_hid, for an empty host, for a password that would be
// cut, and for an empty one unless the entry has had none so far.
bool slave_set(slaves entry);
[[nodiscard]] bool slaves_save();
// After a change or a load: our role, the slaves' allowances of groups and the hosts table follow.
void slaves_apply();

// These two save and apply by themselves. False: the table is as it was.
bool slave_delete(int hid);  // with its users and groups
// Gives the entry its host id and a new password.
bool slave_register(slaves& entry);

int slave_next_unused_hid();
bool slave_setresend(int hid, bool resend);  // false when the disk refuses

// virus_scan.h: hands each file that has just been stored to the program of the setting external_viruschecker, which
// itself removes or repairs an infected one. Nobody waits for it, or reads what it says. Only a few of them run at
// once. Owns the list of files that are still to be scanned, which outlasts the server (docs/formats.md).
#pragma once

#include <cstdint>
#include <string>

// With a user id, the file counts in his quota, and virus_scan_resized is told what the scanner has made of its size.
void robot_virus_scan(const std::string& path, int uid = 0);
inline void (*virus_scan_resized)(int uid, int64_t change) = nullptr;

void virus_scan_settle(const std::string& path);  // before the file is removed: what happened to it so far is told now
void virus_scan_forget(int uid);                  // nothing more is told of his files

void virus_scan_load();        // at the start: what the last run has left goes on
void virus_scan_continue();    // in every pass of the loop
bool virus_scan_is_waiting();  // files wait for a scanner to end, which wakes nobody
void virus_scan_free();

// kalto_alert.h: how the server describes itself, and the two kinds of trouble that it watches for: a disk that runs
// full, and a run that crashes or hangs.
#pragma once

#include <cstdint>
#include <string>

#include "base/refusal.h"

// How the manager is told of trouble; shell/kalto_notice.cpp sets it.
enum class alert_kind { error, warning };
using alert_sender = void (*)(alert_kind kind, const std::string& text);
inline constinit alert_sender kalto_alert_manager = [](alert_kind, const std::string&) {};

std::string kalto_build_info();   // "Parlevo Linux x86_64 Version 2.9e (Built on ... at ...)"
std::string kalto_server_info();  // the shorter line for users, in the current language

// ---- Disk guard: ask before storing a message or an item. Few free inodes are little free space ----

bool kalto_disk_space_ok();
// Before an account or a group is made, or grows by so many bytes, which must leave 5 MB above the minimum too.
refusal kalto_disk_refusal(int64_t growth = 0);
// More than 10,000 bytes must leave 5 MB above the minimum. Files count as in disk_use.h.
bool kalto_disk_space_ok_to_add(int64_t bytes);
// Whether a file that a user keeps may be replaced by so many bytes: always if it does not grow. Small ones may take
// half of the minimum, so that people can go on working.
bool kalto_disk_takes_file(const std::string& path, int64_t bytes);
// Measures the disk and alerts the manager. Unless forced, only when somebody has asked since the last time.
void kalto_check_disk_space(bool forced);
void kalto_lift_disk_guard(bool lifted);  // around an alert, which may be about the disk

// ---- Markers that tell the next run how this one ended ----

namespace end_marker {
constexpr const char* crash = "work/did.crash";
constexpr const char* malloc_fail = "work/did.mallocfail";
constexpr const char* hang = "work/did.hang";  // the watchdog creates it
constexpr const char* terminate = "work/did.terminate";
}  // namespace end_marker

void kalto_did_crash();
void kalto_did_malloc_fail();
void kalto_did_hang();
void kalto_did_hang_and_term();
bool kalto_is_hanging();  // the watchdog has declared this server hung

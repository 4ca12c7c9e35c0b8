// kalto_alert.h: how the server describes itself, and how it tells its manager about trouble: by instant message
// and by mail. Two kinds of trouble are watched here: a disk that runs full, and a previous run that crashed or hung.
#pragma once

#include <cstdint>
#include <string>

std::string kalto_build_info();   // "Parlevo Linux x86_64 Version 2.9e (Built on ... at ...)"
std::string kalto_server_info();  // the shorter line for users, in the current language

// ---- Alerts. "file" is the path of an attachment; one that cannot be read is left out. ----

void kalto_manager_error_message(const std::string& text, const std::string& file = "");
void kalto_manager_warning_message(const std::string& text);
// The instant message alone; false when there is nobody to send it to. The disk guard lets it through.
bool kalto_im_manager(const std::string& text, bool is_error, const std::string& file = "");

// ---- Disk guard: ask before storing a message or an item ----

bool kalto_disk_space_ok();
bool kalto_disk_space_ok_to_add(int64_t bytes);  // more than 10,000 bytes must leave 5 MB above the minimum
// Measures the disk and alerts the manager. Unless forced, only when somebody has asked since the last time.
void kalto_check_disk_space(bool forced);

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
bool kalto_is_hanging();           // the watchdog has declared this server hung
void kalto_check_crash_message();  // after an unclean stop: alerts the manager as the markers say, and removes them

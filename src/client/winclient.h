// winclient.h: the desktop client's downloads: which there are, and how they are built.
//
// The administrator puts the client's package, Parlevo<version>.zip, into client/. With the site's pictures it becomes
// the base archive, and that with a language's files and our address a self-extracting program (sfx.h).
// Owns what the last look at that directory found. winclient.cpp looks and names; winclient_build.cpp builds.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/lib_active.h"

// ---- What there is

void winclient_scan();
// Scans. True when the package is newer than the one that the last check saw; the very first one is no news.
bool winclient_newversion_check();
bool winclient_is_unbuilt();  // there is a package, and a language that should have a download has none
void winclient_free();

int winclient_latest_version();  // of the newest package; 0 when there is none

// Of the current language's download.
std::string winclient_latest_short_name2();  // its name under the site's program name; "" when there is none
int64_t winclient_size();
std::string winclient_download_time();  // in words, over a modem

// ---- Names

int winclient_filename_to_version(std::string_view path);  // Parlevo21a.zip is 2101; 0 or less when it has none
std::string winclient_stem();                              // "Parlevo21a"
std::string winclient_exe_name(std::string_view language);

// The file in client/ that a request means by this name; three letters of the language are enough.
std::optional<std::string> winclient_match(std::string_view name);
// With "Parlevo" for the site's program name; "" when it does not begin with that.
std::string winclient_name_translate(std::string_view name);

// ---- Building. It holds up the loop.

bool winclient_create();  // for every language. False when that is switched off, or the base archive failed.

// For one request, in the current language. Each gives the path of a file that the caller sends and removes.
std::optional<std::string> winclient_create_for_user(std::string_view user, std::string_view password);
std::optional<std::string> winclient_create_silent_install(std::string_view user, std::string_view password,
                                                           std::string_view install_path, bool stop_after_install);
// Anybody may ask for those two, so they get only a share of the server's time. True while that is used up.
bool winclient_is_resting();
void winclient_count_work(int64_t start_ms);  // from then (lib_milli_time) until now: building, sending and removing
void winclient_remove_leftovers();            // of a build that a crash has cut short: they may hold a password

// dns2.h: host names looked up without blocking, by the program parlevodns. Owns what runs of it, the open
// requests and a cache of its answers.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

// The address is dotted, or empty when the name is unknown or no answer came in time.
using lookup_callback = std::function<void(int id, const std::string& name, const std::string& address)>;

void gethostbyname_init();          // starts the program
void gethostbyname_free();          // forgets the open requests and ends the program
void gethostbyname_kill_process();  // also for the crash path

// True when the request is on its way: the callback then follows exactly once, from gethostbyname_poll, within 10
// seconds. False when 40 are open, or half of what others leave of them is chan_payer's, when no program runs, or the
// name is none.
bool gethostbyname_non_blocking(int id, std::string_view name, lookup_callback callback);

// Delivers answers and time-outs; costs nothing while no request is open. The call of each second also starts the
// program again when it has gone.
void gethostbyname_poll(bool each_second);

std::optional<std::string> gethostbyname_non_blocking_cache_lookup(std::string_view name);  // "": a recent failure
void gethostbyname_cache_result(const std::string& name, const std::string& address);
void gethostbyname_cache_free_expired();
void gethostbyname_cache_free_all();

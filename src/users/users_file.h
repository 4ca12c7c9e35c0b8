// users_file.h: users.dat, one line for each user (docs/formats.md): loading it, writing one line, compacting it.
// At whatever moment the process is killed, the file holds every change whose write had succeeded.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "users/uinfo.h"

// Fills the table anew; everybody is offline. Raises vars.last_uid to the highest of our ids. False when the file
// cannot be read: nothing is written to it then.
bool uinfo_hash_load();
// Before it is loaded: whether it begins with something else than users, as with the zeros that a power cut can leave.
bool users_file_is_damaged();
bool users_file_has_lost_all();  // likewise: it is not empty, but names nobody
[[nodiscard]] bool uinfo_create_users_if_not_there(const std::string& path);
void users_file_close();  // gives up a compaction; the next write opens the file again
std::optional<Uinf> users_file_record(std::string_view line);  // nothing for a line that is void or no user's
// Keeps a line that is taken out of users.dat in users.discard, for the administrator to look at.
[[nodiscard]] bool users_file_discard(std::string_view line);

// Over the line that `u` names if it fits, else at the end of the file; `u` is told its new place.
[[nodiscard]] bool uinfo_write_to_disk(Uinf& u);

// The compaction, a background job: copies the table into users.tmp, which then replaces users.dat.
void users_clean_begin();
bool users_clean_continue();  // one step; false when there was none to do

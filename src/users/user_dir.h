// user_dir.h: taking away the directory of a user, in which there may be a hundred thousand files. It moves to
// users/deleted/ at once, and from there is deleted in turns; by the next server, if this one is stopped.
#pragma once

#include <string>

// Marks it, and gives the mark. From now on it goes with its user, even if the server is killed: when the next one
// finds the mark, and no such user, it deletes both.
std::string user_dir_doom(int uid);
void user_dir_spare(const std::string& mark);  // he stays after all
// False when something of it may still be in its place.
[[nodiscard]] bool user_dir_delete(int uid, const std::string& mark);
// Of a user whose account is gone: in turns, when those have been told who need his files for it.
void user_dir_delete_last(int uid, const std::string& mark);

void user_dirs_init();  // once users, groups and hosts are loaded: goes on with what the last server left

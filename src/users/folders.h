// folders.h: the names of a user's own message folders, kept in folder_names.txt and, while he is logged in, on his
// entry. Messages know their folder by its position, so a deleted folder leaves an empty name in its place.
#pragma once

#include <ctime>
#include <string>
#include <string_view>
#include <vector>

constexpr size_t max_folders = 99;
constexpr size_t max_folder_name_bytes = 99;

struct user_folder_names {
    time_t changed = 0;
    std::vector<std::string> names;
};

user_folder_names user_folder_names_read(int uid);  // none when there is no file
[[nodiscard]] bool user_folder_names_write(int uid, const user_folder_names& folders);

// These need him logged in. When the file cannot be read or written, nothing changes.
const user_folder_names* user_folder_names_get(int uid);
// The position of that folder, which is made if need be; -1 when it cannot be. A new one takes the first empty
// place: whoever deletes a folder moves its messages out first.
int user_folder_names_add(int uid, std::string_view name);
[[nodiscard]] bool user_folder_name_delete(int uid, int position);

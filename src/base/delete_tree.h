// delete_tree.h: removal of directories, for deleted users and for the uninstaller.
// As a guard against a wrong path, one of four characters or fewer, or with "winnt" in it, is left alone.
#pragma once

#include <cstddef>
#include <functional>
#include <string>

// The directory with all below it; true when it is gone. A symbolic link is removed, never followed.
bool delete_tree(const std::string& directory);
// Some of it, and at last itself; `is_over` is asked after each entry. How many have gone: 0 when nothing is left, or
// nothing can be deleted.
size_t delete_tree_some(const std::string& path, const std::function<bool()>& is_over);
// Only the entries of the directory itself, and none with "uninstall.bat" in its name.
void delete_dir(const std::string& directory);

// delete_tree.h: removal of directories, for deleted users and for the uninstaller.
// As a guard against a wrong path, one of four characters or fewer, or with "winnt" in it, is left alone.
#pragma once

#include <string>

// The directory with all below it; true when it is gone. A symbolic link is removed, never followed.
bool delete_tree(const std::string& directory);
// Only the entries of the directory itself, and none with "uninstall.bat" in its name.
void delete_dir(const std::string& directory);

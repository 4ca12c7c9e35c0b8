// umsg_files.h: the attachment files of a store, and their share of its quota. For the store's own files only.
// What the virus scanner leaves of a file is what counts.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// The files of a message that is on its way: unless it is stored, they go again.
class umsg_new_files {
public:
    umsg_new_files(int uid, int mid) : uid_(uid), mid_(mid) {}
    umsg_new_files(const umsg_new_files&) = delete;
    ~umsg_new_files();

    [[nodiscard]] bool add(std::string_view data);
    void keep();  // counts them, and has them scanned

private:
    int uid_, mid_;
    std::vector<std::string> paths_;
};

int64_t umsg_remove_file(int uid, int mid, int n);  // its size

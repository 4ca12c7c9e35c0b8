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

    // Shares the file at `stored_at`, which has the same data, or writes one and puts its path there.
    [[nodiscard]] bool add(std::string_view data, std::string& stored_at);
    void keep();  // counts them, and has them scanned

private:
    int uid_, mid_;
    std::vector<std::string> paths_;
};

// Whether those who get the same file share its place on the disk. Each is charged for it all the same.
bool umsg_files_are_shared();

int64_t umsg_remove_file(int uid, int mid, int n);  // its size

// umsg_files.h: the attachment files of a store, and their share of its quota. For the store's own files only.
// What the virus scanner leaves of a file is what counts.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/stored_file.h"

// The files of a message that is on its way: unless it is stored, they go again.
class umsg_new_files {
public:
    umsg_new_files(int uid, int mid) : uid_(uid), mid_(mid) {}
    umsg_new_files(const umsg_new_files&) = delete;
    ~umsg_new_files();

    // Shares the file at `stored_at`, which has the same data, or writes one.
    [[nodiscard]] bool add(std::string_view data, const std::shared_ptr<stored_file>& stored_at);
    void keep();  // counts them, has them scanned, and puts those that were written into their `stored_at`

private:
    struct new_file {
        std::string path;
        std::shared_ptr<stored_file> written_for;  // null for a shared one
    };

    int uid_, mid_;
    std::vector<new_file> files_;
};

// Whether those who get the same file share its place on the disk. Each is charged for it all the same.
bool umsg_files_are_shared();

int64_t umsg_remove_file(int uid, int mid, int n);  // its size

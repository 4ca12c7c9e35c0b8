// stored_file.h: a file on the disk that can be given more names for as long as it is the one that was seen. By its
// path alone it would not be known: that may have gone to somebody else's.
#pragma once

#include <sys/stat.h>

#include <string>

class stored_file {
public:
    stored_file() = default;  // none
    explicit stored_file(std::string path);

    [[nodiscard]] bool link_to(const std::string& path) const;  // false too when the disk takes no more names

private:
    std::string path_;
    struct stat seen_ = {};
};

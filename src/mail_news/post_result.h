// post_result.h: what has become of a mail or an article from outside, as its sender is to hear it.
#pragma once

#include <string>

struct post_result {
    bool ok = true;          // it is stored, or was a command that has been carried out
    bool try_later = false;  // nothing is wrong with it, but the disk did not take it
    std::string error = {};

    explicit operator bool() const { return ok; }
};

inline post_result post_refused(std::string reason) {
    return {.ok = false, .error = std::move(reason)};
}
inline post_result post_not_saved(std::string reason) {
    return {.ok = false, .try_later = true, .error = std::move(reason)};
}

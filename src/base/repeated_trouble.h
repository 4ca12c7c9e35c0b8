// repeated_trouble.h: a failure that comes back with every try to reach another server, or a refusal with every request
// of somebody. It is logged once an hour, or it would push everything else out of the logs.
#pragma once

#include <string_view>

#include "base/lib_time.h"

struct repeated_trouble {
    std::string_view kind = {};  // a literal; empty while all is well
    time_t logged = 0;
};

// Whether to log it: a trouble of another kind, or the same after a long while.
inline bool is_new_trouble(repeated_trouble& trouble, std::string_view kind) {
    constexpr int same_trouble_s = 3600;
    const time_t now = time_now();
    if (kind == trouble.kind && now - trouble.logged < same_trouble_s) return false;
    trouble = {kind, now};
    return true;
}

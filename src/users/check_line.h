// check_line.h: whose password is checked next where many wait. Whoever asks for many at a time holds up only himself:
// the address with fewest in the line comes first, and in a full one the address with most loses a place.
#pragma once

#include <string>

#include "base/lib_text.h"
#include "users/user_login.h"
#include "web/cmd.h"

using line_shares = text_map<int>;  // how many each address has

template <typename Checks>
line_shares line_shares_of(Checks&& checks) {
    line_shares shares;
    for (const auto& check : checks) shares[check.address]++;
    return shares;
}

// Whether a newcomer takes the place of somebody with that share. He is not to have more than is left to him.
inline bool line_gives_way(const line_shares& shares, const std::string& to, int most) {
    const auto his = shares.find(to);
    return most > (his == shares.end() ? 0 : his->second) + 1;
}

inline std::string line_address(chan* asker) {
    return asker ? pass_fail_address(*asker) : "";
}

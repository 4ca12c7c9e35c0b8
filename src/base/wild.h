// wild.h: wildcard patterns. "*" is any run of characters, "?" any one, "[a-c]" one of a set, "[^a-c]" one outside
// it, and "\" makes the next character literal. Case counts, and the whole text must match.
#pragma once

#include <string_view>

bool match_wild(std::string_view pattern, std::string_view text);

enum class wild_result { text_too_short = -1, mismatch = 0, match = 1 };

// The matcher itself; mind the order of the arguments. After text_too_short no later start in the text can match.
wild_result domatch(std::string_view text, std::string_view pattern);

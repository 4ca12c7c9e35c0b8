// refusal.h: what a check answers: why something may not be done, in the language of who reads it. Nothing when it may.
//
//     if (refusal why = check_move(article, group)) return cmd_ok(false, *why);
//
// An empty reason refuses too, without a word.
#pragma once

#include <optional>
#include <string>

using refusal = std::optional<std::string>;

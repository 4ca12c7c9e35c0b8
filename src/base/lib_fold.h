// lib_fold.h: texts that differ in the case of letters only, in any alphabet. str_lower and equal_nocase know no
// letters but a to z, and what is stored or sent in lower case is so by their rule.
#pragma once

#include <string>
#include <string_view>

std::string str_fold(std::string_view text);  // two texts are alike if these are equal; of ASCII the same as str_lower

// charset.h: texts in the character sets that mail and news declare, as UTF-8.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Text in the named character set, with U+FFFD for what is not valid in it. Empty for a set that we do not know.
std::optional<std::string> mime_to_utf8(std::string_view text, std::string_view charset);

// Text that names no character set. What is not UTF-8 comes most likely from a Western Windows.
std::string mime_guess_utf8(std::string_view text);

std::string utf8_of(uint32_t code_point);  // U+FFFD for what is none

// xml_chars.h: text as it stands between tags and quotes, and back. For xml.cpp and xml_reader.cpp.
#pragma once

#include <string>
#include <string_view>

void xml_append_escaped(std::string& out, std::string_view text);  // with U+FFFD for what XML cannot hold
std::string xml_unescape(std::string_view text);                   // an unknown entity stays as it is

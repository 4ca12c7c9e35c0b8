// decode.h: small encoders that fit a value to one place in a link or a page, and two decoders of mail-style text.
#pragma once

#include <string>
#include <string_view>

// For any value in a link: "+" for a blank, %XX for all but letters and digits. At most 4,999 characters.
std::string ref_encode(std::string_view text);

// Protects only what would break a query: white space, "+" and "&". Quotes and "<" pass, so it is not for outside text.
std::string towww(std::string_view text);

std::string value_encode(std::string_view text);    // for an attribute in double quotes
std::string text_encode(std::string_view text);     // for the text between tags; quotes stay
std::string lib_encode_old(std::string_view text);  // "+" for every white-space character

// "=3D" gives "=", an "=" at the very end a line feed; any other "=" stays. At most 1,999 bytes.
std::string decode_quote(std::string_view text);

// "Ann Lee" of "ann@example.com (Ann Lee)"; without parentheses, what stands before the first "@" or blank.
std::string email_name(std::string_view address_line);

// html_text.h: what a reader sees of an HTML page, as plain text. For mails that hold nothing else.
#pragma once

#include <string>
#include <string_view>

// Both are UTF-8. Lines end in CR LF; those that the page quotes begin with ">", and a link is followed by its address.
std::string html_to_text(std::string_view page);

// ft_search.h: the page on which articles are searched by their words.
#pragma once

#include <string>

struct chan;

// The form, and a page of what its fields find. Deleting from that page ends here too, with a message.
void ft_search_show(chan& c, const std::string& message);

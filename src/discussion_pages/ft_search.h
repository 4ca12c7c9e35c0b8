// ft_search.h: the page on which articles are searched by their words.
#pragma once

struct chan;

// The form, and a page of what its fields find. Deleting from that page ends here too, with `message` set.
void cmd_ft_search(chan& c);

// web.h: stand-ins for the standard template variables and the pages of the main frame.
// Until they are built, a page has only the variables that its handler sets.
#pragma once

struct chan;

void cmd_set_fixed_vars();
void set_language_vars();
void set_global_vars(chan& c);  // the browser's variables, and cmd_read_client
void cmd_tpl_standard_set();
void cmd_free_popup_sub_cache();

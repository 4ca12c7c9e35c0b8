// web.h: stand-ins for the standard template variables and the pages of the main frame.
// Until they are built, a page has only the variables that its handler sets.
#pragma once

void cmd_set_fixed_vars();
void set_language_vars();

#include "pending/web.h"

void cmd_set_fixed_vars() {}
void set_language_vars() {}

// cmd_config.h: the configuration pages, the commands that save their forms through ini_writer.h, and those that
// reload the settings. The rows of the pages are in config_rows.h.
#pragma once

void cmd_quick_config();  // the console's first page; checks the right

// A few settings that a site's own administration pages may show anywhere: auth_is_pop, user_accounts and others.
void cmd_set_config_short_variables();
// The start of every page of the administration area: cmd_root_check, and then those variables.
[[nodiscard]] bool cmd_admin_page_check();

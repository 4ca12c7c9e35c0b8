// session_vars.h: the variables that every page of a session has: its token and links, the date, the user's rights.
// Those of the browser are in web/page_vars.h, those of the installation in shell/site_vars.h.
#pragma once

void cmd_tpl_standard_set();  // once the session is accepted. A poll gets only the token.
void cmd_set_state_vars();    // is_online, is_idle, is_offline

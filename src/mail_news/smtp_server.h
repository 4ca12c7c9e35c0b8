// smtp_server.h: our mail server. It takes mail for this server's users, user groups and discussion groups, and never
// passes any on. Owns the listener and the conversations; what becomes of a mail is smtp_route.h.
#pragma once

void smtp_idle();              // every second: opens the listener, once for each port that is set
void smtp_recheck_ini_vals();  // after every load of the settings: closes it when it is switched off or has moved

// web.h: stand-ins for the pages of the main frame, and for what the standard variables ask of accounts and messages.
#pragma once

bool cmd_users_can_create_accounts();
bool user_phone_gateways_exist();

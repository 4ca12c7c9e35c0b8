// cmd_permissions.h: the page on which the permission groups (users/pgroups.h) are edited, the same as lines for the
// desktop client, and the default group's quota on the configuration pages.
#pragma once

#include "base/refusal.h"

void cmd_tpl_set_default_permissions();  // default_permission_quota and has_default_pgroup
// Takes that quota from the form, if it is there. The caller has checked the right and, before he saved anything, the
// quota. False when it cannot be saved.
[[nodiscard]] bool cmd_set_default_permissions();
[[nodiscard]] refusal cmd_check_default_permissions();

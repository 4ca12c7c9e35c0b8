// cmd_permissions.h: the page on which the permission groups (users/pgroups.h) are edited, the same as lines for the
// desktop client, and the default group's quota on the configuration pages.
#pragma once

void cmd_tpl_set_default_permissions();  // default_permission_quota and has_default_pgroup
// Takes that quota from the form, if it is there. The caller has checked the right. False when it cannot be saved.
[[nodiscard]] bool cmd_set_default_permissions();

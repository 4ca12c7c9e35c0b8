// invite.h: a user makes an account for somebody who has none, and the server mails him its password.
// Owns the codes that the invitation page hands out: each is good for one mail, so a form sent twice invites once.
#pragma once

bool cmd_can_invite_users();          // the current user
void invite_code_free_old(bool all);  // every minute, and at shutdown

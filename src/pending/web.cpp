// What the frame asks of the account and message pages. These give way to the real ones by themselves.
#include "account/cmd_friends.h"
#include "account/cmd_user.h"
#include "messages/cmd_msg.h"
#include "messages/umsg_forward.h"
#include "pending/not_built.h"

[[gnu::weak]] bool cmd_users_can_create_accounts() {
    return false;
}
[[gnu::weak]] void r_friends_cb() {}
[[gnu::weak]] void r_ignore_cb() {}
[[gnu::weak]] void cmd_user_setup(const Uinf&, bool, bool) {
    command_not_built("the account pages");
}
[[gnu::weak]] void cmd_read_old_messages2(chan& c, msg_page) {
    cmd_not_built(c);
}
[[gnu::weak]] void cmd_readmsg(chan& c, int) {
    cmd_not_built(c);
}

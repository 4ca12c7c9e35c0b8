// What the frame asks of the message pages. These give way to the real ones by themselves.
#include "messages/cmd_msg.h"
#include "messages/umsg_forward.h"
#include "pending/not_built.h"

[[gnu::weak]] void cmd_read_old_messages2(chan& c, msg_page) {
    cmd_not_built(c);
}
[[gnu::weak]] void cmd_readmsg(chan& c, int) {
    cmd_not_built(c);
}

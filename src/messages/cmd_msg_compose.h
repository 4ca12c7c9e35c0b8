// cmd_msg_compose.h: the composer, for the commands that lead to it or come back to it.
#pragma once

#include "messages/msg_recipients.h"

constexpr size_t msg_max_subject_bytes = 1000;

// The composer as it was sent, with the reason why it comes back. With `rest`, only those are still to be written to.
void msg_compose_again(std::string_view problem, const recipient_list* rest = nullptr);
void cmd_show_draft(const umsg& draft);  // also a message that waits for its time

// ---- For the reply form below a message

std::string msg_reply_subject(const umsg& original);
std::string msg_signature();  // what follows the current user's own words; "" when he has none
void msg_set_limit_vars();    // what msg_attach.htm checks before it sends

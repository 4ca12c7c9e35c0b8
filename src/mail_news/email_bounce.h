// email_bounce.h: telling a local user, by instant message, that the relay has refused his mail for good.
#pragma once

#include <string_view>

struct queued_mail;

// While the record is still in the queue. Nothing happens when it asks for no bounces, or is from no user of ours.
void email_bounce_message(const queued_mail& mail, std::string_view reply);

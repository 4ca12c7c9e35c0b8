// smtp_route.h: whom an address of this server means, and what becomes of a mail to it: an instant message for a user
// or the members of a user group; for a discussion group an article, or the end of the sender's copies by mail.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/refusal.h"
#include "mail_news/post_result.h"

struct chan;

enum class recipient_kind { user, user_group, discussion };

struct smtp_recipient {
    recipient_kind kind = recipient_kind::user;
    int id = 0;
    std::string local_part = {};
    refusal why_not = {};  // of an address that means nobody
};
smtp_recipient smtp_find_recipient(std::string_view address);  // what follows the "<" of RCPT; any domain will do

struct smtp_envelope {
    std::string sender;
    std::vector<smtp_recipient> recipients;
};
// The result is ok only when every recipient has it. One who fails does not keep it from the others. A large user group
// takes turns, during which the conversation waits; `done` is then called later, and only if that has not ended.
void smtp_post(chan& from, const smtp_envelope& envelope, std::string_view text,
               std::function<void(const post_result&)> done);

// mail_to_user.h: a received mail as an instant message, for one user or the members of a user group.
#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "mail_news/post_result.h"
#include "outbox/mail_text.h"

struct umessage_parameters;

// `passes` is how often it has been through this kind of server already.
constexpr int never_mail_again = 99;

umessage_parameters smtp_message_of(const received_mail& mail, std::string_view to_display, int passes);
// With `force` he gets it even if he does not accept mail.
post_result smtp_post_to_user(const received_mail& mail, int uid, std::string_view to_display, int passes, bool force);
// Each call brings it to one more member, until there is a result: ok when every member has it.
using delivery_steps = std::function<std::optional<post_result>()>;
delivery_steps smtp_post_to_user_group(const received_mail& mail, int ugid, int passes);

bool smtp_message_use_subject(std::string_view subject);  // not when it only says that this is a reply to us

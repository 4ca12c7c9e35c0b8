// unsubscribe.h: how the members of a discussion group end their copies by mail, as each copy's footer tells them: with
// a word of the setting unsubscribe_words as the subject, or alone in the text above what mail programs add to it,
// unless it answers an article that has the word: "Keep or remove?"
#pragma once

#include <string>

#include "mail_news/post_result.h"
#include "outbox/mail_text.h"

bool mail_asks_to_unsubscribe(int gid, const mail_text& mail);
// For all members with that address, which a couple may share. It is told what has become of it.
post_result mail_unsubscribe(int gid, const std::string& address);

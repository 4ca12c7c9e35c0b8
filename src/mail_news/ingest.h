// ingest.h: the one way by which a mail, a newsreader's post or an article from upstream becomes an article of a local
// group. It asks about duplicates, age and the daily limits; whether the sender may post there is the caller's
// question.
#pragma once

#include <string>

#include "mail_news/post_result.h"
#include "outbox/mail_text.h"

struct chan;
struct Uinf;

enum class article_source { mail, nntp, pull };

struct article_sender {
    article_source source;
    chan* from = nullptr;        // his connection; none for the upstream server
    const Uinf* user = nullptr;  // when he has logged in
    std::string cancel = {};     // not empty: nothing is stored, and the article with this id is deleted if he may
};

post_result smtp_check_file_size(std::string_view file);  // a refusal when the site takes none of that size

// After a failure the group is as it was.
post_result smtp_post_file2(const received_mail& mail, int gid, const article_sender& sender);

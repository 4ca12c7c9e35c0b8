// Until the news writer is built, an article is mailed as it is, without its files, and none goes upstream.
#include "mail_news/nntp_article.h"
#include "mail_news/pull_queue.h"

std::string nntp_add_mime_attachment(int, const idx_item&, std::string_view text, const article_options&) {
    return std::string(text);
}

bool pull_article(int, const idx_item&, std::string_view) {
    return false;
}

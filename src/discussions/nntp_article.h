// nntp_article.h: a stored item as it leaves the server, for a newsreader, a member's mailbox or the upstream news
// server: with the news headers that its text lacks, in a declared character set, and with its files as MIME parts or
// as links. Owns the texts that the site adds for newsreaders (items/nntp*.add).
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <string_view>

struct gdat;
struct idx_item;
struct mail_text;

// ---- Names and numbers

std::string nntp_name(std::string_view title);  // its first word
int nntp_max(const gdat& group);                // the last item before the first that waits for a moderator

// Readers on the main port see the item numbers shifted by the group's nntp_offset; the others have offset 0.
int64_t nntp_real_to_fake(int item, int offset);
int nntp_fake_to_real(int64_t shown, int offset);

// ---- Headers and added texts

enum class reader_class { none, user, anonymous, ad_clicked, exempt };

void nntp_add_init();  // after every load of the settings
void nntp_add_free();
int nntp_add_lines(reader_class reader);  // by how many lines his articles grow

std::string nntp_references(int gid, const idx_item& item);  // the ids of its thread's first item and of its parent

// The text with Message-ID, Lines, References, Newsgroups and Xref, as far as it lacks them and the group has a news
// name, and with the reader's added text. Of the item only number, original and reply_to count.
mail_text nntp_complete(std::string_view text, int gid, const idx_item& item, reader_class reader = reader_class::none,
                        int offset = 0);
std::string nntp_add_headers(std::string_view text, int gid, const idx_item& item,
                             reader_class reader = reader_class::none, int offset = 0);  // the same, joined

// ---- The article

// Files up to this size together are included. It is raised where a link to them would not work.
int64_t nntp_include_mime_size(bool is_private);

struct article_options {
    int64_t limit = 0;  // larger files become links
    bool dot_stuff = false;
    bool with_head = true, with_body = true;
    bool reader_is_admin = false;
    bool for_sending = false;  // without the headers that trace its way here
};

// Names have no colon.
bool nntp_is_tracing_header(std::string_view name);
bool nntp_header_is_dropped(std::string_view name, const article_options& options);

std::string nntp_encode_header(std::string header);  // a whole header in UTF-8, as ASCII; folded with LF

// An article with CR LF line ends, piece by piece: its files are read only as they are needed.
// Headers of the text may be in UTF-8 or encoded already.
class article_writer {
public:
    article_writer(int gid, const idx_item& item, std::string_view text, const article_options& options);

    bool write_next(std::string& out);  // appends a piece; false when it was the last

private:
    struct part {
        std::string text;
        std::string path;  // of a file that follows the text, in base64
    };

    std::deque<part> parts_;
    int64_t file_at_ = 0;
};

// All of it at once.
std::string nntp_add_mime_attachment(int gid, const idx_item& item, std::string_view text,
                                     const article_options& options);

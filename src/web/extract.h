// extract.h: splits a received mail into its text and its attachments, before it becomes a message or an article.
// The mail and the attachments are files of the file layer (base/mfile.h), so they may exist in memory only.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/lib_text.h"
#include "base/stored_file.h"

struct mail_attachment {
    std::string type;  // "unknown" when the mail does not say
    std::string name;  // as the sender gave it, so not fit for a path; made up when he gave none
    std::string data;
    std::shared_ptr<stored_file> stored_at = std::make_shared<stored_file>();  // for its recipients (umsg_deliver.h)
};

// What is longer is a file, not a text to be read, and is not converted.
constexpr size_t mail_max_text_bytes = 1'000'000;

struct split_mail {
    // The header lines, an empty line and the text, in UTF-8 where its character set is known and it is not too long.
    std::string text;
    bool is_html = false;
    std::vector<mail_attachment> attachments;
};

// The empty line after the headers, or the first line of a part when a mailer has left that out.
bool mime_ends_head(std::string_view line);
// The header lines of a mail or a part, and its body. Some programs end the head with a line of blanks. In a header
// that is only a fold, so it ends the head where something other than headers follows, or no other end.
text_halves mime_cut_head(std::string_view text);
// By its Content-Type and Content-Disposition: whether a part is to be read, and is no file. It is when they say
// nothing.
bool mime_is_text(std::string_view type, std::string_view disposition);
// By its Content-Transfer-Encoding. Lines that are not encoded, whatever that says, get CR LF.
std::string mime_decode_body(std::string_view body, std::string_view coding);

// The first MIME part becomes the text, unless it is a file, with any later plain text that has no name and does not
// make it too long. The others become attachments. A blank text with a page behind it is left out. A plain mail gives
// up its uuencoded blocks. MIME parts beyond max_attachments are dropped, uuencoded blocks beyond it stay in the text.
split_mail mail_split(std::string_view mail, size_t max_attachments);

struct extracted_file {
    std::string path;  // work/part_<n>.tmp: the caller moves or removes it before the next extraction
    std::string type, name;
};

// mail_split for a file, which is replaced by its text. When a file cannot be read or written, the mail stays whole
// and nothing is detached.
std::vector<extracted_file> lib_extract(const std::string& path, size_t max_attachments);

bool lib_remove_mime(const std::string& path);  // keeps only the text/plain parts of a MIME mail, with LF line ends
void extract_test(const std::string& path);     // extracts, and writes all that goes in and comes out to the test log

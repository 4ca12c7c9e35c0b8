#include "discussions/nntp_article.h"

#include <algorithm>
#include <climits>
#include <optional>
#include <utility>
#include <vector>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussions/group_find.h"
#include "discussions/ifile.h"
#include "discussions/item_find.h"
#include "outbox/mail_text.h"
#include "outbox/mime_writer.h"
#include "web/lang.h"
#include "web/mime64.h"

namespace {

constexpr size_t max_name_bytes = 100;
constexpr int64_t unlinked_files_limit = 10'000'000;
constexpr size_t file_piece_bytes = 1000 * base64_line_width / 4 * 3;  // whole lines
constexpr std::string_view address_headers[] = {"From", "Reply-To", "To", "Cc", "Sender"};
constexpr std::string_view coding_headers[] = {"MIME-Version", "Content-Transfer-Encoding"};

struct added_texts {
    bool as_footer = false;
    std::string user, anonymous, ad_clicked;
} added;

std::optional<std::string> read_added_text(const char* name) {
    const std::string path = file_root(name);
    std::optional<std::string> text = lib_exists(path) ? lib_file_read(path) : std::nullopt;
    if (!text) return {};
    if (!text->empty() && !text->ends_with('\n')) *text += '\n';
    tmsg("Using %d lines of text from [%s]\n", lib_count_lines(*text), path.c_str());
    return text;
}

std::string_view added_text(reader_class reader) {
    switch (reader) {
    case reader_class::user: return added.user;
    case reader_class::anonymous: return added.anonymous;
    case reader_class::ad_clicked: return added.ad_clicked;
    default: return "";
    }
}

// ---- The article's text

// Whatever the text said when it came, it is stored in UTF-8, and footers and edits may have been added since.
void declare_charset(mail_text& mail) {
    if (mime_is_ascii(mail.body)) return;
    const std::string declared = mail_header(mail, "Content-Type");
    std::vector<std::string> type = token_split(lib_stri_begins_with(declared, "text/") ? declared : "text/plain", ";");
    std::erase_if(type, [](const std::string& each) { return lib_stri_begins_with(str_trim(each), "charset"); });
    mail_drop_headers(mail, coding_headers);
    mail_set_header(mail, "MIME-Version", "1.0");
    mail_set_header(mail, "Content-Type", str_join(type, ";") + "; charset=utf-8");
    mail_set_header(mail, "Content-Transfer-Encoding", "8bit");
}

// A reader may ask for head and body one after the other, so the same article must always have the same boundary.
std::string boundary_for(std::string_view text) {
    size_t number = std::hash<std::string_view>()(text);
    while (str_contains(text, std::to_string(number))) number++;
    return "----------" + std::to_string(number);
}

struct attached_file {
    ifile_rec record;
    std::string path;
};

// Those that are included. The others are named at the end of the body.
std::vector<attached_file> files_or_links(int gid, const idx_item& item, int64_t limit, std::string& body) {
    std::vector<attached_file> files;
    if (item.files_withheld) return files;
    int64_t bytes = 0;
    for (const int fid : item.fids) {
        const std::optional<ifile_rec> record = ifile_get(gid, fid);
        if (!record || !lib_exists(file_ifile_n(gid, fid))) continue;
        files.push_back({*record, file_ifile_n(gid, fid)});
        bytes += ifile_size(gid, fid);
    }
    if (bytes <= limit) return files;
    if (!body.empty() && !body.ends_with('\n')) body += '\n';
    for (const attached_file& file : files)
        str_appendf(body, "\n\n%s: %s%s\n", lang_get("Attachment"), kalto_ref().c_str(),
                    ifile_ref(gid, file.record.fid).c_str());
    return {};
}

}  // namespace

std::string nntp_name(std::string_view title) {
    return stringwidth(str_until(title, " \t"), max_name_bytes);
}

int nntp_max(const gdat& group) {
    const int waiting = group.first_not_accepted;
    return gdat_is_moderated(group) && waiting > 0 && waiting <= group.max ? waiting - 1 : group.max;
}

int64_t nntp_real_to_fake(int item, int offset) {
    return int64_t{item} + offset;
}

int nntp_fake_to_real(int64_t shown, int offset) {
    return static_cast<int>(std::clamp<int64_t>(std::clamp<int64_t>(shown, 0, UINT_MAX) - offset, 0, INT_MAX - 1));
}

void nntp_add_init() {
    nntp_add_free();
    const int place = ini_get_int(setting::nntp_add_footers);
    if (place <= 0) return;
    added.as_footer = place == 1;
    added.user = read_added_text("items/nntp.add").value_or("");
    added.anonymous = read_added_text("items/nntp_anonymous.add").value_or(added.user);
    added.ad_clicked = read_added_text("items/nntp_ad_clicked.add").value_or(added.user);
}

void nntp_add_free() {
    added = {};
}

int nntp_add_lines(reader_class reader) {
    return lib_count_lines(added_text(reader));
}

std::string nntp_references(int gid, const idx_item& item) {
    std::string ids = item.original > 0 ? item_get_mid(gid, item.original) : "";
    if (item.reply_to > 0 && item.reply_to != item.original)
        ids += (ids.empty() ? "" : " ") + item_get_mid(gid, item.reply_to);
    return ids;
}

mail_text nntp_complete(std::string_view text, int gid, const idx_item& item, reader_class reader, int offset) {
    mail_text mail = mail_parse(text);
    if (!mail.body.empty() && !mail.body.ends_with('\n')) mail.body += '\n';
    mail.body.insert(added.as_footer ? mail.body.size() : 0, added_text(reader));

    // A stored one has the number under which the article came in, on whichever port and before any renumbering.
    mail_drop_header(mail, "Xref");
    const std::string name = group_nntp_name(host_id(), gid);
    std::vector<std::string> head;
    const auto add = [&](const std::string& header, const std::string& value) {
        if (!value.empty()) head.push_back(header + ": " + value);
    };
    if (!mail_has_header(mail, "Message-ID")) add("Message-ID", item_get_mid(gid, item.number));
    if (!name.empty() && !mail_has_header(mail, "Lines")) add("Lines", std::to_string(lib_count_lines(mail.body)));
    if (!mail_has_header(mail, "References")) add("References", nntp_references(gid, item));
    if (!mail_has_header(mail, "Newsgroups")) add("Newsgroups", name);
    if (!name.empty())
        add("Xref", kalto_domain() + " " + name + ":" + std::to_string(nntp_real_to_fake(item.number, offset)));
    mail.headers.insert(mail.headers.begin(), head.begin(), head.end());
    return mail;
}

std::string nntp_add_headers(std::string_view text, int gid, const idx_item& item, reader_class reader, int offset) {
    return mail_join(nntp_complete(text, gid, item, reader, offset));
}

int64_t nntp_include_mime_size(bool is_private) {
    const int64_t limit = ini_get_bytes(setting::nntp_include_attachments);
    const bool links_work = !is_private && ini_true(setting::direct_discussion_group_file_access);
    return links_work ? limit : std::max(limit, unlinked_files_limit);
}

bool nntp_header_is_dropped(std::string_view name, const article_options& options) {
    if (!equal_nocase(name, "NNTP-Posting-Host")) return options.for_sending && nntp_is_tracing_header(name);
    const int shown_to = ini_get_int(setting::show_posting_ip);
    return options.for_sending || shown_to == 0 || (shown_to == 1 && !options.reader_is_admin);
}

bool nntp_is_tracing_header(std::string_view name) {
    constexpr std::string_view names[] = {"Xref",          "Posted",          "X-Trace",         "Received",
                                          "Relay-Version", "X-Complaints-To", "Posting-Version", "NNTP-Posting-Date"};
    return std::ranges::any_of(names, [&](std::string_view each) { return equal_nocase(name, each); });
}

std::string nntp_encode_header(std::string header) {
    const std::string_view name = header_name(header);
    if (name.empty() || mime_is_ascii(header)) return header;
    const std::string value = header_value(header);
    if (equal_nocase(name, "From") || equal_nocase(name, "Reply-To"))
        return mime_address_header(name, mail_quote_name(value));
    return (header_is_one_of(header, address_headers) ? mime_address_header : mime_text_header)(name, value);
}

article_writer::article_writer(int gid, const idx_item& item, std::string_view text, const article_options& options)
    : parts_(1) {
    mail_text mail = mail_parse(text);
    const std::vector<attached_file> files = files_or_links(gid, item, options.limit, mail.body);
    std::erase_if(mail.headers,
                  [&](const std::string& header) { return nntp_header_is_dropped(header_name(header), options); });
    for (std::string& header : mail.headers) header = nntp_encode_header(std::move(header));
    declare_charset(mail);

    const auto write = [this](std::string_view piece) { parts_.back().text += piece; };
    if (files.empty()) {
        if (options.with_head)
            for (const std::string& header : mail.headers) mime_write_lines(write, header, options.dot_stuff);
        if (options.with_head && options.with_body) write("\r\n");
        if (options.with_body) mime_write_lines(write, mail.body, options.dot_stuff);
        return;
    }

    std::vector<email_attachment> names;
    for (const attached_file& file : files) names.push_back({file.record.name, file.record.content_type, ""});
    const auto leave_for_later = [&](size_t n) {
        parts_.back().path = files[n].path;
        parts_.emplace_back();
    };
    nntp_to_mime(write, mail_join(mail), names,
                 {.dot_stuff = options.dot_stuff,
                  .with_head = options.with_head,
                  .with_body = options.with_body,
                  .boundary = boundary_for(mail.body),
                  .write_data = leave_for_later});
}

bool article_writer::write_next(std::string& out) {
    part& first = parts_.front();
    out += std::exchange(first.text, "");
    if (!first.path.empty()) {
        const std::string bytes =
            disk_file(first.path, open_for::reading).read_up_to(file_at_, file_piece_bytes).value_or("");
        base64_encode3(bytes, [&](std::string_view line) { out += line; });
        file_at_ += std::ssize(bytes);
        if (bytes.size() == file_piece_bytes) return true;
    }
    file_at_ = 0;
    parts_.pop_front();
    return !parts_.empty();
}

std::string nntp_add_mime_attachment(int gid, const idx_item& item, std::string_view text,
                                     const article_options& options) {
    std::string article;
    for (article_writer writer(gid, item, text, options); writer.write_next(article);) continue;
    return article;
}

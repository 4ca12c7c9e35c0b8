/*
 * Takes a mail apart into header lines and a body, edits and rejoins it, and turns one from
 * outside into UTF-8 text with a list of files. The header helpers compare names in any case, and
 * work on the list that mail_parse builds. mail_decode runs the whole path: it undoes the coding
 * of a one-part mail, joins it again for mail_split, decodes the headers, then shortens a long
 * text or replaces a page by its words. Its order matters, as charset and coding are read before
 * the headers that tell them are rewritten or dropped.
 */
#include "outbox/mail_text.h"

#include <algorithm>

#include "base/lib_mail.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "web/charset.h"
#include "web/html_text.h"
#include "web/lang.h"
#include "web/mime64.h"
#include "web/mime_parameter.h"

namespace {

constexpr std::string_view name_headers[] = {"From", "Reply-To", "To", "Cc"};
constexpr std::string_view coding_header = "Content-Transfer-Encoding";

// The result holds a view of the name, so it must be used while that name lives, as its callers do
// within one expression.
auto is_named(std::string_view name) {
    return [name](const std::string& header) { return equal_nocase(header_name(header), name); };
}

// Some mailers write their headers as they are, in the character set of the text.
void decode_header(std::string& header, std::string_view charset) {
    const std::string guess = mime_guess_utf8(header);
    // A header that the guess leaves unchanged is kept, whatever the mail declares. Otherwise the
    // declared set is tried first, and the guess is the fallback.
    header = guess == header ? guess : mime_to_utf8(header, charset).value_or(guess);
    const std::string_view name = header_name(header);
    const bool has_names = header_is_one_of(header, name_headers);
    if (!has_names && !equal_nocase(name, "Subject")) return;
    const std::string value = header_value(header), decoded = decode_iso(value);
    // Without a comma in the coded value there is one mailbox, so a comma that appears in decoding
    // belongs to the name. An encoded "Sales, North <address>" would be read as two addresses if
    // it were not quoted.
    const bool is_one_new_name = has_names && decoded != value && !str_contains(value, ",");
    header = std::string(name) + ": " + outside_header_value(is_one_new_name ? mail_quote_name(decoded) : decoded);
}

// A mail of one part has its coding in its own header, where mail_split does not look. One that is too long keeps it.
void remove_transfer_coding(mail_text& mail) {
    const std::string coding = str_lower(mail_header(mail, coding_header));
    // With another coding, such as 7bit, the body stays, and mail_decode drops the header later.
    if (coding != "base64" && coding != "quoted-printable") return;
    const bool has_parts = lib_stri_begins_with(mail_header(mail, "Content-Type"), "multipart/");
    if (mail.body.size() > mail_max_text_bytes && !has_parts) return;
    if (!mime_is_text(mail_header(mail, "Content-Type"), mail_header(mail, "Content-Disposition"))) return;
    mail.body = mime_decode_body(mail.body, coding);
    mail_drop_header(mail, coding_header);

    // A text of 16-bit letters has no lines before it is converted.
    std::string type = mail_header(mail, "Content-Type");
    const std::string charset = mime_parameter(type, "charset");
    const size_t at = type.find(charset);
    auto converted = mime_to_utf8(mail.body, charset);
    // Body and declared set change together or not at all. If the set is not found in the header
    // as it was read, converting the body alone would leave a header that is wrong about it.
    if (!converted || at == type.npos) return;
    mail.body = std::move(*converted);
    mail_set_header(mail, "Content-Type", type.replace(at, charset.size(), "utf-8"));
}

std::string page_file_name() {
    return lang_get("message") + std::string(".htm");
}

// A mail that is only a page. Its reader gets the words, and the page as a file, as when a mail brings both.
void show_words_of_page(received_mail& mail) {
    constexpr std::string_view utf8_mark = "\xEF\xBB\xBF";  // whatever the page itself says
    // The file is made first, because the next line replaces the page by its words.
    mail.attachments.push_back({"text/html", page_file_name(), std::string(utf8_mark) + mail.text.body});
    mail.text.body = html_to_text(mail.text.body);
    mail_drop_header(mail.text, "Content-Type");
}

// Its reader gets the first lines, and the whole as it came. Of a page they are no words.
void keep_long_text_as_file(received_mail& mail, bool is_html, std::string_view coding) {
    constexpr size_t shown_bytes = 5000;
    const std::string charset = mime_parameter(mail_header(mail.text, "Content-Type"), "charset");
    std::string whole = mime_decode_body(mail.text.body, coding);
    const std::string_view beginning = is_html ? "" : utf8_cut(whole, shown_bytes);
    // The beginning alone is converted; the file keeps the bytes of its own character set.
    mail.text.body = mime_to_utf8(beginning, charset).value_or(mime_guess_utf8(beginning)).append(mail_truncated_note);
    // In front, so that the cut to mail_max_attachments in mail_decode drops others before this
    // one.
    mail.attachments.insert(
        mail.attachments.begin(),
        {is_html ? "text/html" : "text/plain", is_html ? page_file_name() : mail_body_file_name(), std::move(whole)});
    mail_drop_header(mail.text, "Content-Type");
}

}  // namespace

mail_text mail_parse(std::string_view text) {
    const text_halves halves = mime_cut_head(text);
    mail_text mail{{}, std::string(halves.after)};
    for (std::string_view rest = halves.before; const text_piece line = line_next(rest);) {
        // "Subject: a" followed by " b" becomes one entry, "Subject: a\n b". A first line that
        // begins with a blank has nothing to continue, and gets its own entry.
        if (lib_isspace(line->front()) && !mail.headers.empty())
            mail.headers.back().append("\n").append(*line);
        else
            mail.headers.emplace_back(*line);
    }
    return mail;
}

std::string mail_join(const mail_text& mail) {
    std::string text;
    for (const std::string& header : mail.headers) text.append(header).append("\n");
    return text.append("\n").append(mail.body);
}

std::string_view header_name(std::string_view header) {
    const text_halves halves = str_cut(header, ':');
    return halves.found ? str_trim_right(halves.before) : "";
}

std::string header_value(std::string_view header) {
    // The blank that begins a continuation line stays, so "a\n b" gives "a b".
    return str_without(str_trim(str_cut(header, ':').after), "\n");
}

bool header_is_one_of(std::string_view header, std::span<const std::string_view> names) {
    const std::string_view name = header_name(header);
    return std::ranges::any_of(names, [&](std::string_view each) { return equal_nocase(name, each); });
}

bool mail_has_header(const mail_text& mail, std::string_view name) {
    return std::ranges::any_of(mail.headers, is_named(name));
}

std::string mail_header(const mail_text& mail, std::string_view name) {
    const auto found = std::ranges::find_if(mail.headers, is_named(name));
    return found == mail.headers.end() ? "" : header_value(*found);
}

void mail_drop_headers(mail_text& mail, std::span<const std::string_view> names) {
    std::erase_if(mail.headers, [&](const std::string& header) { return header_is_one_of(header, names); });
}

void mail_drop_header(mail_text& mail, std::string_view name) {
    std::erase_if(mail.headers, is_named(name));
}

void mail_set_header(mail_text& mail, std::string_view name, std::string_view value) {
    std::string header = std::string(name) + ": " + outside_header_value(value);
    // An index outlives the erasing, where an iterator would not, and nothing before the first
    // match is erased. With A, To, B, To it is 1, and the new To lands between A and B. Without a
    // match it is the end.
    const auto place = std::ranges::find_if(mail.headers, is_named(name)) - mail.headers.begin();
    mail_drop_header(mail, name);
    mail.headers.insert(mail.headers.begin() + place, std::move(header));
}

std::string mail_quote_name(std::string_view mailbox) {
    // The last one, since the name may contain "<" itself.
    const size_t address_at = mailbox.rfind('<');
    if (address_at == mailbox.npos || mailbox.starts_with('"')) return std::string(mailbox);
    const std::string_view name = str_trim(mailbox.substr(0, address_at));
    if (name.find_first_of(",;:<>@") == name.npos) return std::string(mailbox);
    return lib_format_email(name, str_until(mailbox.substr(address_at + 1), ">"));
}

received_mail mail_decode(std::string_view raw) {
    mail_text coded = mail_parse(raw);
    // Read before remove_transfer_coding, which may change it to utf-8 while the headers are still
    // in the old set.
    const std::string charset = mime_parameter(mail_header(coded, "Content-Type"), "charset");
    remove_transfer_coding(coded);
    // One more than is kept, so that a mail with exactly ten files can be told from one with too
    // many.
    split_mail split = mail_split(mail_join(coded), mail_max_attachments + 1);
    received_mail mail{mail_parse(split.text), std::move(split.attachments)};

    // It told of the text as it came.
    const std::string coding = mail_header(mail.text, coding_header);
    mail_drop_header(mail.text, coding_header);
    for (std::string& header : mail.text.headers) {
        std::ranges::replace(header, '\r', ' ');
        decode_header(header, charset);
    }
    // A long text of one part is still coded here. Base64 makes four bytes of three, so it counts
    // as long from about three quarters of the limit.
    const bool is_too_long = mail.text.body.size() > mail_max_text_bytes;
    if (is_too_long) keep_long_text_as_file(mail, split.is_html, coding);
    // Not before the conversions, as UTF-16 text is full of zero bytes that belong to its letters.
    std::erase(mail.text.body, '\0');
    mail.text.body = mime_guess_utf8(mail.text.body);
    if (split.is_html && !is_too_long && !str_trim(mail.text.body).empty()) show_words_of_page(mail);
    for (mail_attachment& file : mail.attachments) {
        file.name = mime_guess_utf8(file.name);
        file.type = mime_guess_utf8(file.type);
    }
    // Counted after a long text or a page has added its file: ten files and a page make eleven,
    // and the note appears.
    if (mail.attachments.size() > mail_max_attachments) {
        mail.attachments.resize(mail_max_attachments);
        mail.text.body +=
            "\r\n[" + lang_stringf("Only the first %d attachments were kept", int{mail_max_attachments}) + "]\r\n";
    }
    return mail;
}

std::string mail_body_file_name() {
    return lang_get("message") + std::string(".txt");
}

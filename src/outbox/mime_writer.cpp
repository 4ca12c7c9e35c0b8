/*
 * Builds header lines for plain mail, and turns a text with its files into one multipart message.
 * For the latter, nntp_to_mime settles the boundary while the text is still whole, lets
 * sort_header take the header off and divide it between the message and its first part, then
 * passes body and files piece by piece to the caller's write function. The header builders return
 * strings instead, cleaning a value before they encode it. Both ways use mime_is_ascii to decide
 * whether anything has to be encoded or declared.
 */
#include "outbox/mime_writer.h"

#include <algorithm>
#include <vector>

#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/mime64.h"

namespace {

// 39 bytes give 52 base64 characters without padding, and the 12 of the frame make 64, which
// leaves 12 of the 76 for a name such as "Subject: ".
constexpr size_t encoded_word_bytes = 39;  // so that a word and its header's name fit into a line of 76
constexpr size_t file_piece_bytes = 1000 * base64_line_width / 4 * 3;  // whole lines
constexpr const char* utf8_text_headers[] = {"Content-Type: text/plain; charset=utf-8",
                                             "Content-Transfer-Encoding: 8bit"};

using writer = std::function<void(std::string_view)>;

// Cuts the text into pieces of at most 39 bytes, each a word of its own: 100 ASCII bytes give
// words of 39, 39 and 22. Empty text gives an empty string.
std::string encoded_words(std::string_view text, std::string_view between = "\n ") {
    std::string words;
    while (!text.empty()) {
        const std::string_view piece = utf8_cut(text, encoded_word_bytes);
        if (!words.empty()) words += between;
        words += "=?UTF-8?B?" + encode_base64(piece) + "?=";
        text.remove_prefix(piece.size());
    }
    return words;
}

// Where the character first stands outside double quotes; the text's size when it does not.
size_t find_unquoted(std::string_view text, char wanted) {
    bool quoted = false;
    for (size_t at = 0; at < text.size(); at++) {
        if (text[at] == '"') quoted = !quoted;
        if (text[at] == wanted && !quoted) return at;
    }
    return text.size();
}

// Only the part for human readers may be encoded, as mail servers have to read the address. "Zoë
// <...>" keeps what is in the angle brackets and "z@host (Zoë)" keeps all but the comment. With
// neither brackets nor a comment to tell a name from the address, the mailbox is returned
// unchanged.
std::string encoded_mailbox(std::string_view mailbox) {
    const size_t address_at = find_unquoted(mailbox, '<');
    const std::string_view name = mailbox.substr(0, address_at), address = mailbox.substr(address_at);
    if (mime_is_ascii(name)) return std::string(mailbox);
    if (address.empty() && str_contains(name, "@")) {
        const auto [bare, comment, has_comment] = str_cut(name, '(');
        if (!has_comment) return std::string(mailbox);
        return std::string(bare) + "(" + encoded_words(str_trim_right(comment, ")")) + ")";
    }
    return encoded_words(lib_remove_quotes(str_trim(name))) + (address.empty() ? "" : " ") + std::string(address);
}

// Mail programs do not agree on a way to write a file name that is not ASCII, but all of them read this one.
std::string quoted_file_name(std::string_view name) {
    // A quote or backslash within the name would end or alter the quoted string that is put around
    // it.
    const std::string clean = str_without(outside_header_value(name), "\"\\");
    return "\"" + (mime_is_ascii(clean) ? clean : encoded_words(clean, " ")) + "\"";
}

std::string choose_boundary(std::string_view text, std::span<const email_attachment> files) {
    std::vector<std::string_view> blocks{text};
    for (const email_attachment& file : files) blocks.insert(blocks.end(), {file.name, file.content_type, file.data});
    return cgi_create_mime_boundary(blocks);
}

struct sorted_header {
    std::string of_message;
    std::string of_text;  // these go to the first part
    bool has_type = false;
    bool ended = false;
};

// Takes the header block off the text. A continuation line goes where its header went.
sorted_header sort_header(std::string_view& text, std::span<const std::string_view> drop) {
    sorted_header header;
    // Where lines go at the moment; null drops them. It keeps its value from line to line, so a
    // line with a leading tab after "Content-Type:" also lands in of_text, and the continuation of
    // a dropped header is dropped too.
    std::string* place = &header.of_message;
    while (const text_piece line = get_line(text)) {
        const auto is = [&](std::string_view name) { return lib_stri_begins_with(*line, name); };
        // The empty line is consumed, which leaves the text at the start of the body. A text that
        // runs out first leaves ended false.
        if ((header.ended = line->empty())) break;
        header.has_type |= is("content-type:");
        if (is("content-type:") || is("content-transfer-encoding:"))
            place = &header.of_text;
        else if (is("mime-version:") || std::ranges::any_of(drop, is))
            place = nullptr;
        else if (!is(" ") && !is("\t"))
            place = &header.of_message;
        if (place) place->append(*line).append("\r\n");
    }
    return header;
}

// When the text brought neither content header, the body decides: UTF-8 with 8bit if it has a byte
// above 127, us-ascii otherwise.
void write_text_headers(const writer& write, const sorted_header& header, std::string_view body) {
    if (header.of_text.empty() && !mime_is_ascii(body))
        for (const char* line : utf8_text_headers) mime_write_lines(write, line, false);
    else if (!header.has_type)
        mime_write_lines(write, lang_get("Content-Type: text/plain; charset=us-ascii"), false);
    write(header.of_text + "\r\n");
}

// Needs no dot stuffing, because neither these header lines nor base64 can begin with a dot. Empty
// data leaves just the headers.
void write_file_part(const writer& write, const email_attachment& file) {
    const std::string name = quoted_file_name(file.name);
    write("Content-Type: " + outside_header_value(file.content_type) + ";\r\n name=" + name + "\r\n" +
          "Content-Transfer-Encoding: base64\r\nContent-Disposition: inline;\r\n filename=" + name + "\r\n\r\n");
    for (size_t at = 0; at < file.data.size(); at += file_piece_bytes)
        base64_encode3(file.data.substr(at, file_piece_bytes), write);
}

}  // namespace

bool mime_is_ascii(std::string_view text) {
    unsigned char bits = 0;
    for (const char c : text) bits |= c;
    return bits < 0x80;
}

std::string mime_text_header(std::string_view name, std::string_view value) {
    // Cleaning comes before encoding; the other way round it would turn the line feeds of the
    // folding into blanks.
    const std::string clean = outside_header_value(value);
    return std::string(name) + ": " + (mime_is_ascii(clean) ? clean : encoded_words(clean));
}

std::string mime_address_header(std::string_view name, std::string_view address) {
    const std::string clean = outside_header_value(address);
    if (mime_is_ascii(clean)) return std::string(name) + ": " + clean;

    std::vector<std::string> mailboxes;
    for (std::string_view rest = clean; !rest.empty();) {
        // A comma in a quoted name, as in "Sales, Köln" <...>, does not split the list.
        const size_t comma_at = find_unquoted(rest, ',');
        mailboxes.push_back(encoded_mailbox(str_trim(rest.substr(0, comma_at))));
        rest.remove_prefix(std::min(comma_at + 1, rest.size()));
    }
    return std::string(name) + ": " + str_join(mailboxes, ", ");
}

std::string mime_charset_headers(std::string_view body) {
    if (mime_is_ascii(body)) return "";
    std::string lines = "MIME-Version: 1.0\n";
    for (const char* line : utf8_text_headers) lines.append(line).append("\n");
    return lines;
}

void mime_write_lines(const writer& write, std::string_view text, bool dot_stuff) {
    while (const text_piece line = get_line(text)) {
        // In SMTP and NNTP a lone dot on a line ends the message, and the receiver takes one
        // leading dot off again.
        if (dot_stuff && line->starts_with('.')) write(".");
        write(*line);
        write("\r\n");
    }
}

bool nntp_to_mime(const writer& write, std::string_view text, std::span<const email_attachment> files,
                  const mime_options& options) {
    files = files.first(std::min(files.size(), mime_max_files));
    // Has to come before sort_header, which shortens the text to its body, so that the header
    // lines count too.
    const std::string boundary = options.boundary.empty() ? choose_boundary(text, files) : options.boundary;
    const std::string delimiter = "--" + boundary;

    const sorted_header header = sort_header(text, options.drop);
    if (options.with_head) mime_write_lines(write, header.of_message, options.dot_stuff);
    if (!header.ended) return false;
    if (options.with_head)
        write("MIME-Version: 1.0\r\nContent-Type: multipart/mixed;\r\n boundary=\"" + boundary + "\"\r\n");
    if (!options.with_body) return false;
    if (options.with_head) write("\r\n");

    write(lang_get("This is a multi-part message in MIME format."));
    write("\r\n" + delimiter + "\r\n");
    write_text_headers(write, header, text);
    mime_write_lines(write, text, options.dot_stuff);
    for (size_t n = 0; n < files.size(); n++) {
        write(delimiter + "\r\n");
        write_file_part(write, files[n]);
        if (options.write_data) options.write_data(n);
    }
    write(delimiter + "--\r\n\r\n");
    return true;
}

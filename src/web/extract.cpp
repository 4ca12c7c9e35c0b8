// The mail is read once and taken apart in memory: every std::string_view here is a piece of it.
#include "web/extract.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "base/safe.h"
#include "web/charset.h"
#include "web/content_type.h"
#include "web/mime64.h"
#include "web/mime_parameter.h"

namespace {

constexpr size_t max_boundaries = 100, max_parts = 1000;
constexpr size_t max_part_headers = 100;
constexpr size_t max_name_length = 100;           // of an attachment, and of its type
constexpr size_t max_encoded_name_length = 1000;  // more than the longest such name takes as encoded words
constexpr int uu_blank_lines = 2;                 // that mailers put before and after a uuencoded block

std::string_view before(std::string_view text, std::string_view rest) {
    return text.substr(0, text.size() - rest.size());
}

std::string with_line_ends(std::string_view text, std::string_view line_end) {
    std::string lines;
    lines.reserve(text.size());
    while (const auto line = line_next(text)) lines.append(*line).append(line_end);
    return lines;
}

// ---- Headers

// A mail, or one of its MIME parts.
struct entity {
    std::vector<std::string_view> headers;  // each with its continuation lines and line ends
    std::string_view body;
};

entity read_entity(std::string_view text, size_t max_headers = SIZE_MAX) {
    const text_halves halves = mime_cut_head(text);
    entity read{{}, halves.after};
    text = halves.before;
    for (std::string_view rest = text; const auto line = line_next(rest); text = rest) {
        if (read.headers.size() == max_headers) continue;
        if (lib_isspace(line->front()) && !read.headers.empty())
            read.headers.back() = {read.headers.back().data(), text.data() + before(text, rest).size()};
        else
            read.headers.push_back(before(text, rest));
    }
    return read;
}

bool is_header(std::string_view line) {
    const text_halves halves = str_cut(line, ':');
    const std::string_view name = str_trim_right(halves.before);
    return halves.found && !name.empty() && std::ranges::all_of(name, [](char c) { return c > ' ' && c <= '~'; }) &&
           !halves.after.starts_with("//");  // a link
}

// `name` has its colon. Empty when there is no such header.
std::string_view header_value(const entity& of, std::string_view name) {
    for (const std::string_view header : of.headers)
        if (lib_stri_begins_with(header, name)) return str_trim(header.substr(name.size()));
    return {};
}

std::string content_parameter(const entity& of, std::string_view name) {
    return mime_parameter(header_value(of, "Content-Type:"), name);
}

bool is_text(const entity& part) {
    return mime_is_text(header_value(part, "Content-Type:"), header_value(part, "Content-Disposition:"));
}

bool is_encoded_as(const entity& part, std::string_view coding) {
    return equal_nocase(header_value(part, "Content-Transfer-Encoding:"), coding);
}

// The headers and the empty line of a mail that has been reduced to one text.
std::string headers_without_mime(const entity& mail, std::string_view line_end) {
    std::string lines;
    for (const std::string_view header : mail.headers)
        if (!lib_stri_begins_with(header, "Content-Type:") && !header.starts_with("Mime-Version:"))
            lines += with_line_ends(header, line_end);
    return lines.append(line_end);
}

// ---- MIME parts

using boundary_list = std::vector<std::string>;  // of all depths: any of them ends a part

// False when the entity declares none, or the list is full.
bool boundary_add(boundary_list& list, const entity& declaring) {
    std::string boundary = content_parameter(declaring, "boundary");
    if (boundary.empty() || list.size() == max_boundaries) return false;
    imsg("Found boundary (%s) \n", boundary.c_str());
    list.push_back(std::move(boundary));
    return true;
}

enum class delimiter { none, opening, closing };

delimiter boundary_match(const boundary_list& list, std::string_view line) {
    if (!line.starts_with("--")) return delimiter::none;
    line.remove_prefix(2);
    size_t longest = 0;  // some mailers make an inner boundary by adding to the outer one
    for (const std::string& boundary : list)
        if (line.starts_with(boundary)) longest = std::max(longest, boundary.size());
    if (longest == 0) return delimiter::none;
    return line.substr(longest).starts_with("--") ? delimiter::closing : delimiter::opening;
}

// The parts that have content, in the order of the mail, at most that many. The end of the mail ends a part too.
std::vector<entity> find_parts(const entity& mail, size_t max) {
    boundary_list list;
    std::vector<entity> parts;
    if (!boundary_add(list, mail)) return parts;
    std::string_view open_part;  // from its first header to the end of the mail; empty between parts
    bool in_headers = false, has_boundary = false;
    for (std::string_view rest = mail.body; parts.size() < max;) {
        const std::string_view so_far = open_part.empty() ? open_part : before(open_part, rest);
        const auto line = line_next(rest);
        const delimiter found = line ? boundary_match(list, *line) : delimiter::closing;
        if (found != delimiter::none) {
            const bool only_holds_parts = has_boundary && line && line->substr(2).starts_with(list.back());
            if (!so_far.empty() && !only_holds_parts) parts.push_back(read_entity(so_far, max_part_headers));
            has_boundary = false;
            in_headers = found == delimiter::opening;
            open_part = in_headers ? rest : std::string_view();
        } else if (in_headers && line->empty()) {
            in_headers = false;
            has_boundary = boundary_add(list, read_entity(so_far, max_part_headers));
        }
        if (!line) break;
    }
    return parts;
}

// Of base64. A table, since a mail may have millions.
constexpr auto digits_of_base64 = [] {
    std::array<bool, 256> is_digit{};
    for (int c = 0; c < 128; c++) is_digit[c] = ascii_isalnum(char(c)) || c == '+' || c == '/' || c == '=';
    return is_digit;
}();

// A line that is not base64 adds nothing. A group of four digits may run on into the next line.
std::string decode_base64_lines(std::string_view text) {
    const auto is_digit = [](char c) { return digits_of_base64[uint8_t(c)]; };
    std::string bytes, digits;
    bytes.reserve(text.size() / 4 * 3);
    while (const auto line = line_next(text)) {
        if (!std::ranges::all_of(str_trim(*line), is_digit)) continue;
        digits += str_trim(*line);
        const size_t whole_groups = digits.size() / 4 * 4;
        bytes += decode_base64(std::string_view(digits).substr(0, whole_groups)).value_or("");
        digits.erase(0, whole_groups);
    }
    return bytes += decode_base64(digits).value_or("");
}

std::string decoded_body(const entity& part) {
    return mime_decode_body(part.body, header_value(part, "Content-Transfer-Encoding:"));
}

std::string decoded_text(const entity& part) {
    std::string text = decoded_body(part);
    if (text.size() > mail_max_text_bytes) return text;
    return mime_to_utf8(text, content_parameter(part, "charset")).value_or(std::move(text));
}

std::string given_name(const entity& part) {
    std::string name = mime_parameter(header_value(part, "Content-Disposition:"), "filename");
    if (name.empty()) name = mime_parameter(header_value(part, "Content-Type:"), "name");
    return lib_shorten_file_name(decode_iso(outside_header_value(utf8_cut(name, max_encoded_name_length))),
                                 max_name_length);
}

// Some mailers cut their text where a picture stands in it.
bool is_more_text(const entity& part) {
    return lib_stri_begins_with(header_value(part, "Content-Type:"), "text/plain") && is_text(part) &&
           given_name(part).empty();
}

// Some mailers write all their words into the page, and a blank text beside it.
bool has_blank_text_beside_page(const std::vector<entity>& parts) {
    return parts.size() > 1 && lib_stri_begins_with(header_value(parts[1], "Content-Type:"), "text/html") &&
           is_text(parts[1]) && given_name(parts[1]).empty() &&
           str_trim(str_replace(decoded_text(parts[0]), "\u00A0", " ")).empty();
}

mail_attachment part_detach(const entity& part, int number) {
    const std::string_view type = str_trim(str_until(header_value(part, "Content-Type:"), ";\r\n"));
    mail_attachment attachment = {stringwidth(type.empty() ? "unknown" : type, max_name_length), given_name(part),
                                  decoded_body(part)};
    if (!attachment.name.empty()) return attachment;
    // An invitation is often one of the forms of the text, and so has no name. It is of no use without the right end.
    attachment.name = str_contains(type, "html") ? str_format("html%d.htm", number) : str_format("part%d", number);
    if (equal_nocase(type, "text/calendar")) attachment.name += ".ics";
    return attachment;
}

// ---- Uuencoded blocks

// The file's name in a line such as "begin 644 name"; empty for any other line.
std::string_view uu_begin_name(std::string_view line) {
    constexpr std::string_view begin = "begin ";
    if (!lib_stri_begins_with(line, begin)) return {};
    const text_halves mode = str_cut(line.substr(begin.size()), ' ');
    const bool is_mode =
        (mode.before.size() == 3 || mode.before.size() == 4) && std::ranges::all_of(mode.before, ascii_isdigit);
    return is_mode ? str_until(mode.after, "\r") : std::string_view();
}

// Takes the lines after a begin line up to "end" and gives their bytes. An empty line, or the end of the text, before
// that shows that it was no attachment; `rest` then stands at that place.
std::optional<std::string> take_uu_block(std::string_view& rest, const std::string& name) {
    std::string bytes;
    bool data_ended = false;
    for (std::string_view next = rest; const auto line = line_next(next); rest = next) {
        if (line->empty()) {
            tmsg("invalid uu-encoded attachment - cancelling extract (%s)\n", name.c_str());
            return std::nullopt;
        }
        if (equal_nocase(*line, "end")) {
            rest = next;
            return bytes;
        }
        data_ended = data_ended || line->starts_with('`');
        if (!data_ended) bytes += decode_uu(*line).value_or("");
    }
    tmsg("unterminated uu-encoded attachment - cancelling extract\n");
    return std::nullopt;
}

bool ends_in_blank_line(std::string_view lines) {
    return lines == "\r\n" || lines.ends_with("\n\r\n");
}

// Moves the uuencoded blocks of a text with CR LF line ends to the attachments, and gives what is left of it.
std::string lib_detach_begin_666(std::string_view body, std::vector<mail_attachment>& attachments, size_t max) {
    std::string text;
    text.reserve(body.size());
    for (std::string_view rest = body; const auto line = line_next(rest); body = rest) {
        const std::string name =
            lib_shorten_file_name(attachments.size() < max ? uu_begin_name(*line) : "", max_name_length);
        auto bytes = name.empty() ? std::nullopt : take_uu_block(rest, name);
        if (!bytes) {
            text += before(body, rest);
            continue;
        }
        attachments.push_back({lib_content_type(name), name, std::move(*bytes)});
        for (int i = 0; i < uu_blank_lines; i++) {
            if (ends_in_blank_line(text)) text.resize(text.size() - 2);
            if (rest.starts_with("\r\n")) rest.remove_prefix(2);
        }
    }
    if (!attachments.empty() && !ends_in_blank_line(text)) text += "\r\n";
    return text;
}

// A mail without parts keeps its headers, so its Content-Type must follow when its text is converted.
split_mail split_plain_mail(std::string_view crlf_mail, size_t max_attachments) {
    const entity mail = read_entity(crlf_mail);
    split_mail split{std::string(before(crlf_mail, mail.body))};
    std::string text = lib_detach_begin_666(mail.body, split.attachments, max_attachments);
    const std::string charset = content_parameter(mail, "charset");
    const bool is_encoded = is_encoded_as(mail, "base64") || is_encoded_as(mail, "quoted-printable");
    if (!is_encoded && text.size() <= mail_max_text_bytes) {
        if (auto converted = mime_to_utf8(text, charset); converted && *converted != text) {
            text = std::move(*converted);
            const std::string_view type = header_value(mail, "Content-Type:");
            if (const size_t at = type.find(charset); at != type.npos)
                split.text.replace(type.data() + at - crlf_mail.data(), charset.size(), "UTF-8");
        }
    }
    split.text += text;
    return split;
}

// ---- Files

bool write_work_file(const std::string& path, std::string_view bytes) {
    mfile file = mem_fopen(path, "wbm");
    const bool written = file && mem_fputs(bytes, file);
    if (mem_fclose(file) && written) return true;
    emsg("Failed to open [%s] for writing\n", path.c_str());
    mem_remove(path);
    return false;
}

// In memory too, if that is where the mail is.
bool replace_mail(const std::string& path, std::string_view text) {
    if (!mem_file_size(path)) return lib_file_write(path, text);
    const std::string beside = path + "2";
    if (!write_work_file(beside, text)) return false;
    if (mem_rename(beside, path, true)) return true;
    mem_remove(beside);
    return false;
}

std::vector<extracted_file> lib_extract2(const std::string& path, size_t max_attachments) {
    const auto mail = lib_file_read(path);
    if (!mail) return {};
    split_mail split = mail_split(*mail, max_attachments);
    std::vector<extracted_file> files;
    for (mail_attachment& attachment : split.attachments) {
        const std::string part_path = file_partn(static_cast<int>(files.size()));
        if (!write_work_file(part_path, attachment.data)) break;
        dmsg("part_detached %d (%s) (%s) \n", static_cast<int>(files.size()), part_path.c_str(),
             attachment.type.c_str());
        files.push_back({part_path, std::move(attachment.type), std::move(attachment.name)});
    }
    if (files.size() == split.attachments.size() && (split.text == *mail || replace_mail(path, split.text)))
        return files;
    for (const extracted_file& file : files) mem_remove(file.path);
    return {};
}

void log_file(const std::string& path) {
    tmsg("---- %s\n", path.c_str());
    lib_show_file_text(path, tmsg2);
}

}  // namespace

bool mime_ends_head(std::string_view line) {
    return line.empty() || line.starts_with("--");
}

text_halves mime_cut_head(std::string_view text) {
    std::optional<text_halves> at_blanks;
    std::string_view from_line = text;
    for (std::string_view rest = text; const auto line = line_next(rest); from_line = rest) {
        if (mime_ends_head(*line)) return {before(text, from_line), line->empty() ? rest : from_line, true};
        if (!lib_isspace(line->front())) {
            if (at_blanks && !is_header(*line)) return *at_blanks;
        } else if (!at_blanks && str_trim(*line).empty()) {
            at_blanks = {before(text, from_line), rest, true};
        }
    }
    return at_blanks.value_or(text_halves{text, {}, false});
}

bool mime_is_text(std::string_view type, std::string_view disposition) {
    constexpr std::string_view kinds_of_files[] = {"application/", "image/", "audio/", "video/"};
    return !lib_stri_begins_with(disposition, "attachment") &&
           std::ranges::none_of(kinds_of_files, [&](auto kind) { return lib_stri_begins_with(type, kind); });
}

std::string mime_decode_body(std::string_view body, std::string_view coding) {
    std::string decoded = equal_nocase(coding, "base64") ? decode_base64_lines(body) : "";
    if (!decoded.empty()) return decoded;
    if (!equal_nocase(coding, "quoted-printable")) return with_line_ends(body, "\r\n");
    std::string bytes;
    while (const auto line = line_next(body)) bytes += decode_quoted_printable(*line);
    return bytes;
}

split_mail mail_split(std::string_view text, size_t max_attachments) {
    const entity mail = read_entity(text);
    std::vector<entity> parts = find_parts(mail, max_parts);
    if (!is_text(parts.empty() ? mail : parts[0])) {
        if (parts.empty()) parts.push_back(mail);
        parts.insert(parts.begin(), entity());  // the text that it does not have
    }
    if (has_blank_text_beside_page(parts)) parts.erase(parts.begin());
    const bool is_html =
        lib_stri_begins_with(header_value(parts.empty() ? mail : parts[0], "Content-Type:"), "text/html");
    split_mail split = parts.empty() ? split_plain_mail(with_line_ends(text, "\r\n"), max_attachments)
                                     : split_mail{headers_without_mime(mail, "\r\n") + decoded_text(parts[0])};
    split.is_html = is_html;
    for (int number = 1; number < std::ssize(parts); number++) {
        const bool has_room = split.text.size() + parts[number].body.size() <= mail_max_text_bytes;
        if (!is_html && has_room && is_more_text(parts[number])) {
            if (!split.text.ends_with('\n')) split.text += "\r\n";
            split.text += decoded_text(parts[number]);
        } else if (split.attachments.size() < max_attachments) {
            split.attachments.push_back(part_detach(parts[number], number));
        }
    }
    return split;
}

std::vector<extracted_file> lib_extract(const std::string& path, size_t max_attachments) {
    dmsg("lib_extract(%s)\n", path.c_str());
    lib_timer timer;
    lib_timer_start(timer);
    std::vector<extracted_file> files = lib_extract2(path, max_attachments);
    lib_timer_tmsg(timer, "lib_extract");
    return files;
}

bool lib_remove_mime(const std::string& path) {
    imsg("LIB_EXTRACT_mime\n");
    const auto text = lib_file_read(path);
    if (!text) return false;
    const entity mail = read_entity(*text);
    const std::vector<entity> parts = find_parts(mail, SIZE_MAX);
    if (parts.empty()) {
        imsg("No mime parts found\n");
        return true;
    }
    std::string kept = headers_without_mime(mail, "\n");
    for (const entity& part : parts)
        if (strstri(header_value(part, "Content-Type:"), "text/plain")) kept += with_line_ends(part.body, "\n");
    return replace_mail(path, kept);
}

void extract_test(const std::string& path) {
    constexpr size_t max_attachments = 20;
    log_file(path);
    const std::vector<extracted_file> files = lib_extract(path, max_attachments);
    log_file(path);
    for (const extracted_file& file : files) {
        tmsg("Found attachment [%s,%s,%s]\n", file.path.c_str(), file.name.c_str(), file.type.c_str());
        log_file(file.path);
        mem_remove(file.path);
    }
}

#include "web/html_text.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "base/lib_text.h"
#include "web/charset.h"

namespace {

// ---- Characters

constexpr size_t longest_entity = 12;
constexpr std::string_view no_break_space = "\u00A0";

// Of the characters from 160 on.
constexpr std::string_view latin_names[] = {
    "nbsp",   "iexcl",  "cent",   "pound",  "curren", "yen",    "brvbar", "sect",   "uml",    "copy",   "ordf",
    "laquo",  "not",    "shy",    "reg",    "macr",   "deg",    "plusmn", "sup2",   "sup3",   "acute",  "micro",
    "para",   "middot", "cedil",  "sup1",   "ordm",   "raquo",  "frac14", "frac12", "frac34", "iquest", "Agrave",
    "Aacute", "Acirc",  "Atilde", "Auml",   "Aring",  "AElig",  "Ccedil", "Egrave", "Eacute", "Ecirc",  "Euml",
    "Igrave", "Iacute", "Icirc",  "Iuml",   "ETH",    "Ntilde", "Ograve", "Oacute", "Ocirc",  "Otilde", "Ouml",
    "times",  "Oslash", "Ugrave", "Uacute", "Ucirc",  "Uuml",   "Yacute", "THORN",  "szlig",  "agrave", "aacute",
    "acirc",  "atilde", "auml",   "aring",  "aelig",  "ccedil", "egrave", "eacute", "ecirc",  "euml",   "igrave",
    "iacute", "icirc",  "iuml",   "eth",    "ntilde", "ograve", "oacute", "ocirc",  "otilde", "ouml",   "divide",
    "oslash", "ugrave", "uacute", "ucirc",  "uuml",   "yacute", "thorn",  "yuml"};
constexpr uint32_t first_latin = 160;

struct named_character {
    std::string_view name;
    uint32_t code;
};

constexpr named_character other_names[] = {
    {"amp", '&'},       {"lt", '<'},        {"gt", '>'},       {"quot", '"'},      {"apos", '\''},
    {"ndash", 0x2013},  {"mdash", 0x2014},  {"lsquo", 0x2018}, {"rsquo", 0x2019},  {"sbquo", 0x201A},
    {"ldquo", 0x201C},  {"rdquo", 0x201D},  {"bdquo", 0x201E}, {"bull", 0x2022},   {"hellip", 0x2026},
    {"lsaquo", 0x2039}, {"rsaquo", 0x203A}, {"euro", 0x20AC},  {"trade", 0x2122},  {"rarr", 0x2192},
    {"zwnj", 0x200C},   {"ensp", 0x2002},   {"emsp", 0x2003},  {"thinsp", 0x2009},
};

// Many write the numbers of Windows-1252.
std::string numbered_character(std::string_view digits) {
    const bool is_hex = digits.starts_with('x') || digits.starts_with('X');
    const long code = std::strtol(std::string(digits.substr(is_hex)).c_str(), nullptr, is_hex ? 16 : 10);
    if (code >= 0x80 && code < first_latin)
        return mime_to_utf8(std::string(1, char(code)), "windows-1252").value_or("");
    return code < ' ' ? " " : utf8_of(uint32_t(std::min<long>(code, UINT32_MAX)));
}

// What "&...;" stands for; "" when it is unknown.
std::string entity_value(std::string_view name) {
    if (name.starts_with('#')) return numbered_character(name.substr(1));
    if (const auto* latin = std::ranges::find(latin_names, name); latin != std::end(latin_names))
        return utf8_of(first_latin + (latin - latin_names));
    const auto* other = std::ranges::find(other_names, name, &named_character::name);
    return other == std::end(other_names) ? "" : utf8_of(other->code);
}

std::string decoded(std::string_view text) {
    std::string plain;
    for (size_t at; (at = text.find('&')) != text.npos;) {
        plain += text.substr(0, at);
        text.remove_prefix(at + 1);
        const size_t end = text.substr(0, longest_entity).find(';');
        const std::string value = end == text.npos ? "" : entity_value(text.substr(0, end));
        plain += value.empty() ? "&" : value;
        if (!value.empty()) text.remove_prefix(end + 1);
    }
    return str_replace(plain.append(text), no_break_space, " ");
}

// ---- Tags

// Elements that begin a line and end one. With 2 an empty line stands around them.
struct block {
    std::string_view name;
    int line_ends;
};

constexpr block blocks[] = {
    {"p", 2},      {"h1", 2},     {"h2", 2},      {"h3", 2},         {"h4", 2},     {"h5", 2},      {"h6", 2},
    {"ul", 1},     {"ol", 1},     {"li", 1},      {"div", 1},        {"pre", 1},    {"table", 1},   {"tr", 1},
    {"hr", 1},     {"dl", 1},     {"dt", 1},      {"dd", 1},         {"center", 1}, {"section", 1}, {"article", 1},
    {"header", 1}, {"footer", 1}, {"address", 1}, {"blockquote", 1},
};

struct unseen {
    std::string_view begin, end;
};

constexpr unseen unseen_pieces[] = {
    {"!--", "-->"}, {"head", "</head"}, {"style", "</style"}, {"script", "</script"}, {"title", "</title"},
};

// A ">" in a quoted value does not end the tag.
size_t tag_length(std::string_view page) {
    size_t at = 0;
    while ((at = page.find_first_of("=>", at)) < page.size() && page[at] == '=') {
        const std::string_view quote = page.substr(++at, 1);
        const size_t close = quote == "\"" || quote == "'" ? page.find(quote, at + 1) : page.npos;
        if (close != page.npos) at = close + 1;
    }
    return std::min(at, page.size());
}

// A link is sought in the text that it is on, and two long ones that differ late would take minutes.
constexpr size_t longest_link = 2000;

std::string link_of(std::string_view tag) {
    const auto at = strstri(tag, "href=");
    if (!at) return "";
    std::string_view value = tag.substr(*at + 5);
    const bool is_quoted = value.starts_with('"') || value.starts_with('\'');
    value = is_quoted ? str_until(value.substr(1), value.substr(0, 1)) : str_until(value, white_space);
    const bool leads_out = lib_stri_begins_with(value, "http") || lib_stri_begins_with(value, "mailto:");
    return leads_out && value.size() <= longest_link ? decoded(str_trim(value)) : "";
}

// ---- The page

class page_reader {
public:
    std::string read(std::string_view page) && {
        most_ = 2 * page.size() + 1000;
        while (!page.empty()) {
            const size_t at = std::min(page.find('<'), page.size());
            write(decoded(page.substr(0, at)));
            page.remove_prefix(at);
            if (page.empty()) break;
            page.remove_prefix(1);
            if (page.empty() || (!ascii_isalpha(page[0]) && !str_contains("/!?", page.substr(0, 1)))) {
                write("<");
            } else if (!skip_unseen(page)) {
                const size_t length = tag_length(page);
                obey(page.substr(0, length));
                page.remove_prefix(std::min(length + 1, page.size()));
            }
        }
        return text_.empty() ? "" : text_ + "\r\n";
    }

private:
    bool skip_unseen(std::string_view& page) {
        for (size_t n = 0; n < std::size(unseen_pieces); n++) {
            const auto& [begin, end] = unseen_pieces[n];
            if (endless_[n] || !lib_stri_begins_with(page, begin)) continue;
            const bool is_longer_name =
                begin != "!--" && page.size() > begin.size() && ascii_isalpha(page[begin.size()]);
            if (is_longer_name) continue;
            const auto at = strstri(page, end);
            endless_[n] = !at;  // nor will a later one have its end
            if (!at) return false;
            page = str_cut(page.substr(*at), '>').after;
            return true;
        }
        return false;
    }

    void obey(std::string_view tag) {
        const bool closes = tag.starts_with('/');
        const std::string name = str_lower(str_until(tag.substr(closes), " \t\r\n/"));
        if (name == "a") closes ? end_link() : begin_link(tag);
        if (name == "br") break_line();
        if (name == "td" || name == "th") blank_ = true;
        if (name == "pre") in_pre_ = !closes;
        if (name == "blockquote") depth_ = std::clamp(depth_ + (closes ? -1 : 1), 0, most_quotes);
        if (name == "li") is_item_ = !closes;
        if (const auto* found = std::ranges::find(blocks, name, &block::name); found != std::end(blocks))
            line_ends_ = std::max(line_ends_, found->line_ends);
    }

    void break_line() { line_ends_ = std::min(line_ends_ + 1, most_line_ends); }

    void begin_link(std::string_view tag) {
        link_ = link_of(tag);
        link_at_ = text_.size();
    }

    // Not behind a picture, nor where the address is what is shown.
    void end_link() {
        const std::string link = std::exchange(link_, "");
        const std::string_view shown = std::string_view(text_).substr(link_at_);
        if (!link.empty() && !shown.empty() && !str_contains(shown, str_trim(str_cut(link, ':').after, "/")))
            text_ += " <" + link + ">";
    }

    void write(std::string_view text) {
        while (!text.empty() && text_.size() < most_) {
            const std::string_view word = str_until(text, white_space);
            if (!word.empty()) {
                begin_word();
                text_ += word;
                text.remove_prefix(word.size());
            } else {
                blank_ = true;
                if (in_pre_ && text[0] == '\n') break_line();
                text.remove_prefix(1);
            }
        }
    }

    void begin_word() {
        const bool begins_line = text_.empty() || line_ends_ > 0;
        if (!begins_line && blank_) text_ += ' ';
        if (!text_.empty())
            for (int n = line_ends_; n > 0; n--)
                text_ += "\r\n" + std::string(n > 1 ? std::min(depth_, last_depth_) : 0, '>');
        if (begins_line && depth_ > 0) text_ += std::string(depth_, '>') + " ";
        if (std::exchange(is_item_, false)) text_ += "- ";
        last_depth_ = depth_;
        line_ends_ = 0;
        blank_ = false;
    }

    static constexpr int most_line_ends = 3, most_quotes = 9;

    size_t most_ = 0;  // bytes: the marks before each line of a quotation could grow to many times the page
    std::string text_, link_;
    size_t link_at_ = 0;
    int line_ends_ = 0, depth_ = 0, last_depth_ = 0;
    bool blank_ = false, is_item_ = false, in_pre_ = false;
    bool endless_[std::size(unseen_pieces)] = {};
};

}  // namespace

std::string html_to_text(std::string_view page) {
    return page_reader().read(page);
}

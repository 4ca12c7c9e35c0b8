// The encodings for pages, with their links and smileys (declared in lib_encode.h).
#include <bitset>

#include "base/escapes.h"
#include "base/lib_encode.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "core/ini.h"

namespace {

constexpr escape_table quote_escapes = {{'"', "&quot;"}};
constexpr escape_table textarea_escapes = quote_escapes.with({{'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"}});
constexpr escape_table html_escapes = textarea_escapes.with({{'\r', ""}, {'\n', "<br>"}, {'\\', "&#92;"}});
constexpr escape_table html_nbsp_escapes = html_escapes.with({{' ', "&nbsp;"}});
constexpr escape_table line_end_escapes = {{'\r', ""}, {'\n', "<br>"}};

// A page that is opened by a link gets no hold of ours. A link is written unencoded. That is safe because it ends
// before all that could leave its attribute or open a tag.
constexpr std::string_view link_ends = " \t\r\n;<>\"'";

struct link_kind {
    std::string_view prefix;
    std::string_view opening;  // of the anchor, up to the link itself
    bool is_mail = false;      // needs an "@", and is shown without the prefix
};

constexpr link_kind http_link = {"http:", "<a class='href_encode_class' target='notkalto' rel='noopener' href='"};
constexpr link_kind https_link = {"https:", http_link.opening};
constexpr link_kind mail_link = {"mailto:", "<a href='", true};
constexpr link_kind www_link = {"www.", "<a target='notkalto' rel='noopener' href='http://"};
constexpr const link_kind* link_kinds[] = {&http_link, &https_link, &mail_link, &www_link};

constexpr size_t most_smileys = 100;
constexpr size_t most_drawn = 500;  // of one text's smileys, since the HTML of one is up to ninety times as long
std::vector<replacement> smileys;
bool (*smiley_reader_wants)() = nullptr;

size_t link_length(std::string_view text, const link_kind& kind) {
    if (!text.starts_with(kind.prefix)) return 0;
    std::string_view link = str_until(text, link_ends);
    return kind.is_mail && !str_contains(link, "@") ? 0 : link.size();
}

const replacement* replacement_at(std::string_view text, std::span<const replacement> table) {
    for (const replacement& row : table)
        if (!row.from.empty() && text.starts_with(row.from)) return &row;
    return nullptr;
}

bool smileys_wanted() {
    return !smileys.empty() && ini_true(setting::smileys_enabled) && (!smiley_reader_wants || smiley_reader_wants());
}

// One pass that writes links as anchors, smileys as their HTML and all between them through the escapes.
class page_encoder {
public:
    page_encoder(std::string_view text, const escape_table& escapes) : text_(text), escapes_(escapes) {
        if (smileys_wanted()) smileys_ = smileys;
        for (const link_kind* kind : link_kinds) may_begin_[static_cast<unsigned char>(kind->prefix[0])] = true;
        for (const replacement& row : smileys_) may_begin_[static_cast<unsigned char>(row.from[0])] = true;
    }

    std::string run() && {
        while (at_ < text_.size()) {
            bool replaced = may_begin_[static_cast<unsigned char>(text_[at_])] && (write_link() || write_smiley());
            if (!replaced) at_++;
        }
        pass(0);
        return std::move(out_);
    }

private:
    // Writes the plain text that has gathered, and moves on past `length` bytes that the caller writes himself.
    void pass(size_t length) {
        escapes_.append(out_, text_.substr(plain_from_, at_ - plain_from_));
        plain_from_ = at_ += length;
    }

    bool write_link() {
        std::string_view rest = text_.substr(at_);
        for (const link_kind* kind : link_kinds) {
            if (!rest.starts_with(kind->prefix) || (kind->is_mail && at_ < no_mail_before_)) continue;
            std::string_view link = rest.substr(0, link_length(rest, *kind));
            if (link.empty()) {
                no_mail_before_ = at_ + lib_first_pos_in(rest, link_ends);
                return false;
            }
            pass(link.size());
            std::string_view shown = kind->is_mail ? link.substr(kind->prefix.size()) : link;
            out_.append(kind->opening).append(link).append("'>").append(shown).append("</a>");
            return true;
        }
        return false;
    }

    bool write_smiley() {
        const replacement* smiley = drawn_ < most_drawn ? replacement_at(text_.substr(at_), smileys_) : nullptr;
        if (!smiley) return false;
        drawn_++;
        pass(smiley->from.size());
        out_ += smiley->to;
        return true;
    }

    std::string_view text_;
    const escape_table& escapes_;
    std::span<const replacement> smileys_;
    std::bitset<256> may_begin_;
    std::string out_;
    size_t at_ = 0;
    size_t plain_from_ = 0;
    size_t drawn_ = 0;
    size_t no_mail_before_ = 0;  // or a long word of "mailto:mailto:..." would be searched for its "@" over and over
};

}  // namespace

std::string lib_quote_replace(std::string_view text) {
    return quote_escapes.apply(text);
}

std::string lib_textarea_encode(std::string_view text) {
    return textarea_escapes.apply(text);
}

std::string lib_html_encode(std::string_view text) {
    return html_escapes.apply(text);
}

std::string lib_html_encode2(std::string_view text) {
    return html_nbsp_escapes.apply(text);
}

std::string lib_lf_to_br(std::string_view text) {
    return line_end_escapes.apply(text);
}

std::string lib_html_replace(std::string_view text) {
    return page_encoder(text, html_escapes).run();
}

std::string lib_html_replace2(std::string_view text) {
    return page_encoder(text, html_nbsp_escapes).run();
}

size_t lib_get_link(std::string_view text) {
    return link_length(text, http_link) + link_length(text, https_link);
}

size_t lib_get_www_link(std::string_view text) {
    return link_length(text, www_link);
}

size_t lib_get_mail_link(std::string_view text) {
    return link_length(text, mail_link);
}

std::string lib_script_fix(std::string_view text) {
    return std::string(strstri(text, "<script") ? "script tag not allowed" : text);
}

std::string lib_general_replace2(std::string_view text, std::span<const replacement> table, size_t most) {
    std::string result;
    while (!text.empty()) {
        const replacement* row = most > 0 ? replacement_at(text, table) : nullptr;
        most -= row != nullptr;
        result += row ? row->to : text.substr(0, 1);
        text.remove_prefix(row ? row->from.size() : 1);
    }
    return result;
}

void lib_smiley_init(bool (*reader_wants)()) {
    lib_smiley_free();
    smiley_reader_wants = reader_wants;
    std::string html;  // of the current group; empty between groups
    for (line_reader lines(file_root("smileys.txt")); text_piece whole = lines.next();) {
        if (whole->starts_with('#')) continue;
        std::string_view line = str_until(*whole, "\r");
        if (line.empty() || lib_isspace(line[0]))
            html.clear();
        else if (html.empty())
            html = line;
        else
            lib_smiley_add(line, html);
    }
}

void lib_smiley_add(std::string_view smiley, std::string_view html) {
    if (smileys.size() < most_smileys) smileys.push_back({std::string(smiley), std::string(html)});
}

void lib_smiley_free() {
    smileys.clear();
}

int lib_smiley_count() {
    return int(smileys.size());
}

const std::string& lib_smiley_from(int i) {
    return smileys[i].from;
}

const std::string& lib_smiley_to(int i) {
    return smileys[i].to;
}

std::string lib_smiley_replace(std::string_view text) {
    return ini_true(setting::smileys_enabled) ? lib_general_replace2(text, smileys, most_drawn) : std::string(text);
}

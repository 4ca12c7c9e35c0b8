/*
 * Turns phrases into numbered HTML pages for a translator, and turns the translated paragraphs
 * back into one text per phrase. On the way out each phrase passes through lang_to_html_encode,
 * and on the way back lang_recording_from_repair undoes the encoding with the original phrase at
 * hand. Nothing in a page says which phrase a paragraph belongs to: the match rests on position
 * alone. Both runs therefore need the same phrase list, the same loaded languages and the same
 * tests for skipping a phrase.
 */
#include "web/lang_machine.h"

#include <algorithm>
#include <cstdio>
#include <deque>

#include "base/dir.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "web/charset.h"
#include "web/lang.h"
#include "web/lang_tools.h"

namespace {

constexpr size_t paragraph_overhead = 20;  // bytes that a page keeps free beside its next phrase
constexpr size_t max_html_codes = 100;
constexpr std::string_view variable_start = "XXXXX", variable_end = "VVVVV";

// One table serves both directions: the encoder turns `text` into `word` plus `after_word`, and
// the repair turns `word` alone back into `text`.
struct stand_in {
    std::string_view text, word;
    std::string_view after_word;  // makes the page readable; does not come back
};

constexpr stand_in stand_ins[] = {
    {"%s", "XXXsXXX"}, {"%d", "XXXdXXX"}, {"%1.1f", "XXXfXXX"}, {"\\r", "<brr>", "\r\n"}, {"\\n", "<brx>", "\r\n"},
};

// Both runs must ask this, since a phrase skipped in one but not the other would shift the
// paragraphs of all later phrases.
bool lang_recording_ignore(std::string_view phrase) {
    return phrase.size() < 2;
}

bool lang_recording_done_in_previous_version(std::string_view phrase) {
    return xxlang_get_if_exists(0, phrase) != nullptr;
}

// The piece from `start` through `end` with which the text begins; empty when there is none.
std::string_view leading_piece(std::string_view text, std::string_view start, std::string_view end) {
    // The search for the end starts behind the opening mark, or the "||" that opens a variable
    // would also close it.
    const size_t at = text.starts_with(start) ? text.find(end, start.size()) : text.npos;
    return text.substr(0, at == text.npos ? 0 : at + end.size());
}

// Steps over a whole piece at once, so a closing "||" is not taken for the next opening: "||a|| or
// ||b||" gives "||a||" and "||b||".
std::deque<std::string_view> pieces_of(std::string_view text, std::string_view start, std::string_view end) {
    std::deque<std::string_view> pieces;
    while (!text.empty()) {
        const std::string_view piece = leading_piece(text, start, end);
        if (!piece.empty()) pieces.push_back(piece);
        text.remove_prefix(std::max<size_t>(piece.size(), 1));
    }
    return pieces;
}

// The first `length` bytes of a text become `by`.
struct rewrite {
    size_t length;
    std::string by;
};

// Offers the rule the rest of the text at each position, never an empty one, so rules may read
// text[0]. Where the rule gives nothing, one byte is copied. A rule must return a length of at
// least 1, or the loop would not end.
template <typename Rule>
std::string rewritten(std::string_view text, Rule rule) {
    std::string result;
    while (!text.empty()) {
        const rewrite next = rule(text).value_or(rewrite{1, {text[0]}});
        result += next.by;
        text.remove_prefix(next.length);
    }
    return result;
}

// The codes from the file are tried before the built-in ones, so they win for the same entity.
// `quote` is the form in which the phrase itself writes quotation marks.
std::optional<rewrite> entity_at(std::string_view text, std::span<const html_code> codes, const std::string& quote) {
    constexpr int last_code_point = 0x10FFFF;
    if (text[0] != '&') return std::nullopt;
    const html_code built_in[] = {{"&quot;", quote}, {"&gt;", ">"}, {"&lt;", "<"}};
    // subspan(0) turns the fixed-size span into one of dynamic extent, as both elements of the
    // braced list must have the same type.
    for (const std::span<const html_code> table : {codes, std::span(built_in).subspan(0)})
        for (const html_code& code : table)
            if (text.starts_with(code.entity)) return rewrite{code.entity.size(), code.character};
    // For example, "&#228;" gives code point 228, "ä". A number out of range leaves the text as it
    // stands.
    const std::string_view numbered = leading_piece(text, "&#", ";");
    const int code_point = numbered.empty() ? 0 : str_to_int(numbered.substr(2));
    if (code_point <= 0 || code_point > last_code_point) return std::nullopt;
    return rewrite{numbered.size(), utf8_of(code_point)};
}

// html_codes.txt has lines such as "&auml; ä".
std::vector<html_code> lang_html_codes_init() {
    std::vector<html_code> codes;
    for (line_reader lines("html_codes.txt"); const auto line = lines.next();) {
        const std::string_view entity = leading_piece(*line, "&", ";");
        // Skips lines without an entity or with nothing after it, so the substr below starts
        // within the line or at its end. Once the table is full, further lines are ignored.
        if (entity.empty() || entity.size() == line->size() || codes.size() == max_html_codes) continue;
        const std::string_view rest = str_trim_left(line->substr(entity.size() + 1), " ");
        // Grows the length until it covers one whole UTF-8 character; whatever follows that on the
        // line is dropped.
        size_t length = 1;
        while (length < rest.size() && utf8_cut(rest, length).empty()) length++;
        if (!rest.empty()) codes.push_back({std::string(entity), std::string(rest.substr(0, length))});
    }
    return codes;
}

// Of all the translator's files for a language: what stands between two "<p>" lines, its lines joined.
std::deque<std::string> translated_paragraphs(std::string_view language) {
    std::deque<std::string> paragraphs;
    // Files count up from 1, and the first number that cannot be opened ends the reading, so a gap
    // hides all files behind it.
    for (int number = 1;; number++) {
        line_reader lines(str_format("lang_temp/%s%d.out", std::string(language).c_str(), number));
        if (!lines.is_open()) return paragraphs;
        // Unset until the file's first "<p>", which leaves out the page's head. A paragraph is
        // stored when the next "<p>" arrives, so what follows the last one, such as the closing
        // tags, is dropped too. Two "<p>" in a row store an empty paragraph, which still counts as
        // a phrase's place.
        std::optional<std::string> open;
        while (const auto line = lines.next()) {
            if (equal_nocase(*line, "<p>")) {
                if (open) paragraphs.push_back(*open);
                open = "";
            } else if (open) {
                *open += str_trim_left(*line, " ");
            }
        }
    }
}

// English, as index 0, and phrases that the language lacks come back as the phrase itself.
std::string previous_translation(const std::string& phrase, std::string_view language) {
    const int index = lang_get_num(language);
    const std::string* translation = index > 0 ? xxlang_get_if_exists(index, phrase) : nullptr;
    if (!translation) return phrase;
    return translation->empty() ? "!" : *translation;  // how a phrase file says "nothing"
}

}  // namespace

// The order of the tests matters where a backslash begins several of them. Variables are numbered
// so that the translator may reorder them: "||user|| in ||domain||" becomes "XXXXX1VVVVV in
// XXXXX2VVVVV".
std::string lang_to_html_encode(std::string_view phrase) {
    int variables = 0;
    return rewritten(phrase, [&](std::string_view text) -> std::optional<rewrite> {
        // An "&" before a letter would read as the start of an HTML entity. It is dropped, and the
        // repair does not restore it.
        if (text.size() > 1 && text[0] == '&' && ascii_isalpha(text[1])) return rewrite{1, ""};
        if (text.starts_with("\\\"")) return rewrite{2, "\""};
        if (text.starts_with("\\\\")) return rewrite{2, "\\\\"};  // or the letter after it could pass for a line end
        if (const std::string_view variable = leading_piece(text, "||", "||"); !variable.empty())
            return rewrite{variable.size(), std::string(variable_start) + std::to_string(++variables) += variable_end};
        if (const std::string_view link = leading_piece(text, "<a", ">"); !link.empty())
            return rewrite{link.size(), "<a>"};
        for (const stand_in& each : stand_ins)
            if (text.starts_with(each.text))
                return rewrite{each.text.size(), std::string(each.word) += each.after_word};
        return std::nullopt;
    });
}

std::string lang_recording_from_repair(std::string_view phrase, std::string_view translated,
                                       std::span<const html_code> codes) {
    // The encoded words carry no more than a number or a place, so the real variables and link
    // tags are taken from the phrase again.
    const std::deque<std::string_view> variables = pieces_of(phrase, "||", "||");
    const std::deque<std::string_view> links = pieces_of(phrase, "<a", ">");
    const std::string quote = str_contains(phrase, "\\\"") ? "\\\"" : "\"";
    size_t links_used = 0;
    const std::string repaired = rewritten(translated, [&](std::string_view text) -> std::optional<rewrite> {
        if (const std::string_view word = leading_piece(text, variable_start, variable_end); !word.empty()) {
            const int number = str_to_int(word.substr(variable_start.size()));
            // A number that fits no variable of this phrase falls through to the rules below,
            // which avoids reading outside the list.
            if (number >= 1 && number <= std::ssize(variables))
                return rewrite{word.size(), std::string(variables[number - 1])};
        }
        // Compared without regard to case, as a translator may change the capitals of a word.
        for (const stand_in& each : stand_ins)
            if (lib_stri_begins_with(text, each.word)) return rewrite{each.word.size(), std::string(each.text)};
        if (text[0] == '"') return rewrite{1, quote};
        // Links have no number and are given back in order of appearance; an "<a>" beyond the
        // phrase's own links stays as it is.
        if (lib_stri_begins_with(text, "<a>") && links_used < links.size())
            return rewrite{3, std::string(links[links_used++])};
        return entity_at(text, codes, quote);
    });
    // The spaces at the end follow the phrase, not the translator: "Name: " translated as "Nom:"
    // becomes "Nom: ".
    return std::string(str_trim_right(repaired, " ")) += phrase.substr(str_trim_right(phrase, " ").size());
}

bool lang_recording_write_pages(const phrase_list& list, size_t page_size) {
    const std::string directory = file_root("lang_out/pages/");
    lib_mkdir(directory);
    // Otherwise a run with fewer pages would leave higher-numbered ones of an earlier run among
    // the new.
    for (const std::string& old_page : wild_find(directory + "page*.htm").names) mem_remove(old_page);
    std::vector<std::string> pages;
    for (const build_phrase& phrase : list.phrases) {
        if (lang_recording_ignore(phrase.text) || lang_recording_done_in_previous_version(phrase.text)) continue;
        const std::string paragraph = lang_to_html_encode(phrase.text);
        // A phrase too long for any page still gets one, and the next phrase then starts another.
        if (pages.empty() || pages.back().size() + paragraph.size() + paragraph_overhead > page_size)
            pages.emplace_back("<html><body>\r\n<p>\r\n");
        // The "<p>" ends this paragraph and opens the next. The last phrase of a page needs it as
        // well, because translated_paragraphs stores a paragraph at the following "<p>".
        pages.back() += paragraph + "\r\n<p>\r\n";
    }
    for (size_t i = 0; i < pages.size(); i++)
        if (!file_replace(directory + "page" + std::to_string(i + 1) + ".htm", pages[i] + "</body></html>\r\n"))
            return false;
    return true;
}

// Phrases that write_pages left out must not take a paragraph here, hence the two `continue`
// before the queue is touched.
machine_translation lang_recording_from(const phrase_list& list, int variant) {
    const std::string language(mod_function_fname(variant));
    const std::vector<html_code> codes = lang_html_codes_init();
    std::deque<std::string> paragraphs = translated_paragraphs(language);
    machine_translation result;
    for (const build_phrase& phrase : list.phrases) {
        // Starts as the phrase itself, which remains wherever nothing replaces it. The reference
        // holds because the vector does not grow again in this round.
        std::string& text = result.texts.emplace_back(phrase.text);
        if (lang_recording_ignore(phrase.text)) continue;
        if (lang_recording_done_in_previous_version(phrase.text)) {
            text = previous_translation(phrase.text, language);
            continue;
        }
        // With three new phrases and two paragraphs, the third keeps its own text and sets
        // too_few. The message is printed for the first such phrase and not repeated.
        if (!paragraphs.empty()) {
            text = lang_recording_from_repair(phrase.text, paragraphs.front(), codes);
            paragraphs.pop_front();
        } else if (!result.too_few) {
            printf("no translation for [%s] [%.100s]\n", language.c_str(), phrase.text.c_str());
            result.too_few = true;
        }
        // This phrase names an encoding, so the variant's charset replaces the translator's text;
        // its paragraph has already been taken from the queue, which keeps later phrases in step.
        if (phrase.text == "charset=ISO-8859-1") text = "charset=" + std::string(lang_variant_charset(variant));
    }
    result.too_many = !paragraphs.empty();
    return result;
}

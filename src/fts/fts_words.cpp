/*
 * Cuts texts into tokens at separators and turns each token, through a byte table, into a word of
 * fixed size. A document gives its chosen header lines first, then its body, both from one view
 * that shrinks as it is read. Unquoted query terms are parted by the same separator test as
 * documents, while group patterns and titles have separators of their own. Nothing is kept between
 * calls: the collector appends to the caller's document.
 */
#include "fts/fts_words.h"

#include <algorithm>

#include "base/lib_text.h"
#include "base/parsedate.h"
#include "base/wild.h"

namespace {

constexpr std::string_view fts_white_space = " \n\t\r,:\\/;!|$%*()@[]\"<>";
constexpr std::string_view title_separators = ",. \t\r\n";

constexpr size_t max_word_characters = 25;
constexpr size_t header_line_max_bytes = 200;

constexpr int header_weight = 15;
constexpr int body_weight(int token) {  // counted from 1
    return token <= 21 ? 5 : token <= 201 ? 3 : 1;
}

// ---- Characters

constexpr unsigned char latin1_marks_lead = 0xC2, latin1_letters_lead = 0xC3, punctuation_lead = 0xE2;

enum class byte_kind : char { in_token, separator, may_begin_separator };

constexpr std::array<byte_kind, 256> byte_kinds = [] {
    std::array<byte_kind, 256> kinds = {};
    for (const unsigned char c : fts_white_space) kinds[c] = byte_kind::separator;
    // Set by itself, since a view made from a literal ends before a zero byte.
    kinds[0] = byte_kind::separator;
    kinds[latin1_marks_lead] = kinds[punctuation_lead] = byte_kind::may_begin_separator;
    return kinds;
}();

// U+2000 to U+203F, and of Latin-1 the hard space, the inverted marks and the angle quotes.
size_t wide_separator_bytes(std::string_view text) {
    // The third byte is not looked at, as any continuation byte there is in the range. A sequence
    // cut off by the end of the text counts as no separator and stays in the token.
    if (text.starts_with("\xE2\x80")) return text.size() >= 3 ? 3 : 0;
    return text.size() >= 2 && text[0] == char(latin1_marks_lead) &&
                   str_contains("\xA0\xA1\xAB\xBB\xBF", text.substr(1, 1))
               ? 2
               : 0;
}

// Of the separator that stands there; 0 when none does.
inline size_t separator_bytes(std::string_view text, size_t at) {
    const byte_kind kind = byte_kinds[static_cast<unsigned char>(text[at])];
    return kind == byte_kind::may_begin_separator ? wide_separator_bytes(text.substr(at))
                                                  : kind == byte_kind::separator;
}

size_t title_separator_bytes(std::string_view text, size_t at) {
    return title_separators.find(text[at]) != text.npos;
}

// Empty at the end.
std::string_view next_token(std::string_view& rest) {
    size_t begin = 0;
    while (begin < rest.size())
        if (const size_t bytes = separator_bytes(rest, begin))
            begin += bytes;
        else
            break;
    size_t end = begin;
    while (end < rest.size() && separator_bytes(rest, end) == 0) end++;
    const std::string_view token = rest.substr(begin, end - begin);
    // The separator that ended the token stays in the rest, and the next call skips it.
    rest.remove_prefix(end);
    return token;
}

// The second byte of a letter of Latin-1, in lower case.
char fold_latin1(char second) {
    const auto byte = static_cast<unsigned char>(second);
    constexpr unsigned char multiplication_sign = 0x97;
    // C3 80, a capital A with grave, becomes C3 A0. The multiplication sign stands among the
    // capitals and would turn into the division sign; 9F is the sharp s, already a small letter.
    return byte >= 0x80 && byte <= 0x9E && byte != multiplication_sign ? char(byte + 0x20) : second;
}

bool continues_character(char c) {
    return (c & 0xC0) == 0x80;
}

// ---- Documents

class word_collector {
public:
    // Parts start at every second byte when all lengths are even, and at every byte once one is
    // odd. The options, the table and the document are held by reference and must outlive the
    // collector.
    word_collector(const fts_options& options, const fts_xtable& table, fts_document& document)
        : lengths_(options.substring_lengths), table_(table), words_(document.words),
          step_(std::ranges::any_of(lengths_, [](size_t length) { return length % 2 == 1; }) ? 1 : 2) {}

    void add(std::string_view token, int weight) {
        const fts_fixed_word fixed = fts_fix_word(table_, token);
        if (!fixed.accepted) return;
        words_.push_back({fixed.word, weight});
        for (const size_t length : lengths_) {
            const std::string_view word = fts_word_text(fixed.word);
            // For the length 4, "abcdef" gives "abcd" and "cdef" in steps of 2. A length equal to
            // the word's own is passed over, as the whole word has been added already.
            for (size_t at = 0; length != word.size() && at + length <= word.size(); at += step_)
                words_.push_back({fts_word_of(word.substr(at, length)), weight});
        }
    }

private:
    const std::vector<size_t>& lengths_;
    const fts_xtable& table_;
    std::vector<fts_weighted_word>& words_;
    size_t step_;
};

bool fts_find_head(const fts_options& options, std::string_view line) {
    return std::ranges::any_of(options.headers,
                               [&](const std::string& name) { return lib_stri_begins_with(line, name); });
}

// Quotes switch between two states, and separators count only outside them: a "b c" d gives the
// terms a, b c and d. An empty pair of quotes gives an empty term, while blanks in a row give
// none. A quote left open takes the text up to its end.
std::vector<std::string> split_with_phrases(std::string_view text, size_t (*separator_at)(std::string_view, size_t)) {
    std::vector<std::string> terms;
    std::string term;
    bool quoted = false;
    for (size_t at = 0; at < text.size() && terms.size() < fts_max_terms; at++) {
        if (text[at] == '"') {
            if (quoted) terms.push_back(term);
            quoted = !quoted;
        } else if (const size_t bytes = quoted ? 0 : separator_at(text, at)) {
            if (!term.empty()) terms.push_back(term);
            at += bytes - 1;
        } else {
            term += text[at];
            continue;
        }
        term.clear();
    }
    // When the limit ended the loop, the term has just been cleared, so this cannot add one too
    // many.
    if (!term.empty()) terms.push_back(term);
    return terms;
}

}  // namespace

fts_xtable fts_table_init(const fts_options& options) {
    fts_xtable table = {};
    for (int byte = 1; byte < 255; byte++) {
        const char c = char(byte);
        const bool in_word = options.index_asian ? !str_contains(" [],:?()/;'\"", {&c, 1})
                                                 : ascii_isalpha(c) || (options.index_numbers && ascii_isdigit(c));
        if (in_word) table[byte] = ascii_lower(c);
    }
    // Set after the loop, so it holds whatever the options say: "e-mail", "e.mail" and "e_mail"
    // are one word.
    table['.'] = table['_'] = table['-'] = '_';
    return table;
}

// Bytes beyond the size of a word are not stored but still counted, so long tokens are refused by
// their full length, and those accepted may share a word when only their ends differ.
fts_fixed_word fts_fix_word(const fts_xtable& table, std::string_view token) {
    fts_word word = {};
    size_t length = 0, characters = 0;
    char last = 0;
    for (; length < token.size(); length++) {
        char c = table[static_cast<unsigned char>(token[length])];
        if (c == 0) break;
        if (last == char(latin1_letters_lead)) c = fold_latin1(c);
        if (length < word.size()) word[length] = c;
        characters += !continues_character(c);
        last = c;
    }
    // A character that ends the word counts with it, and keeps a "_" before it from being taken for a full stop.
    const bool was_ended = length < token.size();
    // "cat." is stored as "cat", but "cat.?" as "cat_", since the question mark ended it. Only one
    // "_" is taken off, and "a." keeps its own.
    if (!was_ended && length > 2 && last == '_' && length <= word.size()) word[length - 1] = 0;
    // "a" is too short, but "a?" passes as 1 + 1. Likewise 25 letters pass, and 25 letters with a
    // question mark do not.
    return {word, length + was_ended > 1 && characters + was_ended <= max_word_characters};
}

std::string fts_fold(std::string_view text) {
    std::string folded = str_lower(text);
    // The same folding as in fts_fix_word, but nothing is cut and stops and hyphens stay as they
    // are.
    for (size_t i = 1; i < folded.size(); i++)
        if (folded[i - 1] == char(latin1_letters_lead)) folded[i] = fold_latin1(folded[i]);
    return folded;
}

void fts_read_document(const fts_options& options, const fts_xtable& table, std::string_view text,
                       fts_document& document) {
    document.date = 0;
    document.words.clear();
    word_collector words(options, table, document);

    while (const text_piece whole_line = line_next(text)) {
        const std::string_view line = str_trim_left(*whole_line, "\r");
        if (line.empty()) break;
        // The date is read even when Date is not among the headers to index; a later Date line
        // replaces an earlier one.
        if (line.starts_with("Date: ")) document.date = parsedate(line.substr(6));
        if (!fts_find_head(options, line)) continue;
        std::string_view rest = utf8_cut(line, header_line_max_bytes);
        next_token(rest);  // the header's name
        for (std::string_view token; !(token = next_token(rest)).empty();) words.add(token, header_weight);
    }
    // The first token is read even if `item_words` is 0; with 100, up to 101 are read. Tokens that
    // are refused as words count too, both for this limit and for the weight.
    for (int count = 1; count == 1 || count - 1 <= options.item_words; count++) {
        const std::string_view token = next_token(text);
        if (token.empty()) break;
        words.add(token, body_weight(count));
    }
}

std::vector<std::string> split_terms(std::string_view text) {
    return split_with_phrases(text, separator_bytes);
}

std::vector<std::string> fts_split_terms(std::string_view text) {
    return split_with_phrases(text, title_separator_bytes);
}

bool fts_title_matches(const std::vector<std::string>& patterns, std::string_view title) {
    return patterns.empty() || std::ranges::any_of(patterns, [&](const std::string& pattern) {
               for (std::string_view rest = title; const text_piece word = token_next(rest, title_separators);)
                   if (match_wild(pattern, *word)) return true;
               // A pattern with a blank or stop in it, as quotes allow, can fit no single word, so
               // the whole title is tried as well.
               return match_wild(pattern, title);
           });
}

/*
 * Cuts texts into lines and pieces by taking views off the front of a shrinking view. The mail
 * functions and lib_word_split rest on next_piece, which hands out every byte, so their results
 * can be joined again. Wrapping and quoting both end in lib_split_to_lines2, where a line that is
 * too long is refilled word by word. lib_split_to_lines goes another way: it counts bytes, drops
 * line ends and sets its own blanks.
 */
#include "base/lib_wrap.h"

#include <algorithm>

#include "base/lib_text.h"

namespace {

constexpr std::string_view line_ends = "\r\n";
constexpr std::string_view mail_quote_chars = "> \t";
// The slack is both the number of quote marks not counted and the excess allowed: 80 + 10 makes
// 90, so a line of 85 stays whole while one of 95 is refilled to 80.
constexpr int mail_width = 80, mail_slack = 10, mail_keep_width = 90;
constexpr size_t max_line_bytes = 900;  // mail servers refuse lines of more than 998

using line_list = std::vector<std::string>;

// Takes the next piece, as lib_word_split knows them, off the front of `rest`.
text_piece next_piece(std::string_view& rest, std::string_view separators, bool attach, size_t max_len = SIZE_MAX) {
    if (rest.empty()) return std::nullopt;
    // A piece of at least one byte makes `rest` shrink on each call; with a max_len of 0 the
    // callers' loops would never end.
    std::string_view piece = rest.substr(0, std::max<size_t>(max_len, 1));
    size_t word_length = lib_first_pos_in(piece, separators);
    // "ab  cd" split at blanks gives "ab  " and "cd" with attach, else "ab", "  " and "cd".
    // Separators at the very front form a piece of their own either way. With line ends as
    // separators, empty lines thus stay with the line before them.
    piece =
        piece.substr(0, attach || word_length == 0 ? piece.find_first_not_of(separators, word_length) : word_length);
    rest.remove_prefix(piece.size());
    return piece;
}

void refill_keeping_blanks(std::string_view line, int width, line_list& lines) {
    lines.emplace_back();
    for (int used = 0; text_piece word = next_piece(line, white_space, true);) {
        const int length = int(utf8_length(*word));
        // The blanks after a word count too: at width 10, "aaaa " and "bbbb " fill a line and
        // "cccc" starts the next. Testing `used` keeps a word wider than the line from leaving an
        // empty line before it.
        if (used > 0 && used + length > width) {
            lines.back() += "\r\n";
            lines.emplace_back();
            used = 0;
        }
        lines.back() += *word;
        used += length;
    }
}

void refill_with_single_blanks(std::string_view line, size_t width, line_list& lines) {
    const size_t lines_before = lines.size();
    while (text_piece word = token_next(line, " \t")) {
        while (!word->empty()) {
            std::string_view piece = utf8_cut(*word, width);
            if (piece.empty()) piece = word->substr(0, width);  // narrower than one character
            word->remove_prefix(piece.size());
            // Comparing with lines_before keeps the first word from being joined to the previous
            // line of the text.
            if (lines.size() > lines_before && lines.back().size() + 1 + piece.size() <= width)
                lines.back().append(" ").append(piece);
            else
                lines.emplace_back(piece);
        }
    }
}

bool fits(std::string_view text, int keep_width) {
    return keep_width > 0 && lib_max_line_len(text) <= keep_width;
}

line_list first_lines(line_list lines, size_t max) {
    // The callers check max before each line of the text, but refilling one long line can add
    // several at once.
    if (lines.size() > max) lines.resize(max);
    return lines;
}

}  // namespace

std::string lib_wrap_message(std::string_view text) {
    return lib_quote_message("", text);
}

std::string lib_quote_message(std::string_view prefix, std::string_view text) {
    return lib_split_to_lines3(text, mail_width, mail_quote_chars, mail_slack, mail_keep_width, prefix);
}

std::string lib_break_long_lines(std::string_view text) {
    std::string result;
    while (const text_piece line = next_piece(text, line_ends, true)) {
        if (line->size() <= max_line_bytes) {
            result += *line;
            continue;
        }
        // The marks are looked for in the first 10 bytes only, taken off before the split and put
        // back before each part.
        const std::string_view start = line->substr(0, mail_slack),
                               marks = start.substr(0, start.find_first_not_of(mail_quote_chars));
        for (const std::string& part : lib_split_to_lines2(line->substr(marks.size()), mail_width, "", 0, -1)) {
            std::string_view rest = part;
            // A part can still be too long, since refilling never breaks a word. Cut here, a line
            // has at most 10 + 900 + 2 = 912 bytes with marks and CR LF. The last part keeps the
            // line end it already has.
            while (str_trim_right(rest, line_ends).size() > max_line_bytes) {
                const std::string_view piece = utf8_cut(rest, max_line_bytes);
                result.append(marks).append(piece).append("\r\n");
                rest.remove_prefix(piece.size());
            }
            result.append(marks).append(rest);
        }
    }
    return result;
}

line_list lib_split_to_lines2(std::string_view text, int width, std::string_view quote_chars, int slack, int keep_width,
                              size_t max) {
    // Raising the width, rather than returning the text, still divides it into lines but leaves
    // each of them whole.
    if (fits(text, keep_width)) width = keep_width;
    line_list lines;
    for (text_piece line; lines.size() < max && (line = next_piece(text, line_ends, true));) {
        if (lib_line_len(*line, quote_chars, slack) <= width + slack)
            lines.emplace_back(*line);
        else
            refill_keeping_blanks(*line, width, lines);
    }
    return first_lines(std::move(lines), max);
}

std::string lib_split_to_lines3(std::string_view text, int width, std::string_view quote_chars, int slack,
                                int keep_width, std::string_view prefix) {
    if (prefix.empty() && fits(text, keep_width)) return std::string(text);
    std::string result;
    // The -1 turns the keep_width test off: it was decided above, and must not apply when there is
    // a prefix.
    for (const std::string& line : lib_split_to_lines2(text, width, quote_chars, slack, -1))
        result.append(prefix).append(line);
    return result;
}

line_list lib_split_to_lines(std::string_view text, int width, size_t max) {
    line_list lines;
    for (text_piece line; lines.size() < max && (line = token_next(text, line_ends));) {
        // The signed size lets a negative width compare correctly. The refill needs a width of at
        // least 1, or it would cut empty pieces for ever.
        if (std::ssize(*line) <= width)
            lines.emplace_back(*line);
        else
            refill_with_single_blanks(*line, std::max(width, 1), lines);
    }
    return first_lines(std::move(lines), max);
}

std::vector<std::string> lib_word_split(std::string_view text, std::string_view separators, bool attach, size_t max_len,
                                        size_t max) {
    std::vector<std::string> pieces;
    for (text_piece piece; pieces.size() < max && (piece = next_piece(text, separators, attach, max_len));)
        pieces.emplace_back(*piece);
    return pieces;
}

int lib_line_len(std::string_view line, std::string_view skip_chars, int n) {
    // Takes off the smallest of three: the leading skip_chars, the whole line if it has nothing
    // else, and n. "> > hello" with n = 10 loses 4 and counts 5.
    line.remove_prefix(std::min({line.find_first_not_of(skip_chars), line.size(), size_t(std::max(n, 0))}));
    return int(utf8_length(str_trim_right(line, line_ends)));
}

int lib_max_line_len(std::string_view text) {
    size_t longest = 0;
    while (text_piece line = strtok_alt(text, line_ends)) longest = std::max(longest, utf8_length(*line));
    return int(longest);
}

// lib_wrap.h: laying texts out in lines of a fixed width, for mail, quoted replies and the console.
// Widths are characters, but for lib_split_to_lines. Nothing is lost, however long a text, line or word is, unless the
// caller sets a `max`.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// For mail. A line stays as it is when it has at most 90 characters after its quote marks; a longer one is broken
// after blanks into lines of at most 80, with CR LF. Quoting puts the prefix before every line but the empty ones.
std::string lib_wrap_message(std::string_view text);
std::string lib_quote_message(std::string_view prefix, std::string_view text);

// Only the lines that are too long for mail are broken, after blanks where there are any (Chinese has none), and each
// piece keeps the quote marks.
std::string lib_break_long_lines(std::string_view text);

// The rule behind them; every character of the text is kept, and each line has its line end.
// A line is left alone when it is at most width + slack long after up to `slack` leading quote_chars. With a
// keep_width above 0, a text without a line longer than that is left alone. A word is never broken.
std::vector<std::string> lib_split_to_lines2(std::string_view text, int width, std::string_view quote_chars, int slack,
                                             int keep_width, size_t max = SIZE_MAX);
// The same lines, joined, each behind the prefix. keep_width counts only when there is no prefix.
std::string lib_split_to_lines3(std::string_view text, int width, std::string_view quote_chars, int slack,
                                int keep_width, std::string_view prefix);

// Lines without line ends, none empty and none of more than `width` bytes. Long lines are refilled with single blanks
// between the words, and a long word is broken between two characters.
std::vector<std::string> lib_split_to_lines(std::string_view text, int width, size_t max = SIZE_MAX);

// Pieces that together are the text again: words, and runs of separators, which with `attach` stay with the word
// before them. No piece is longer than max_len.
std::vector<std::string> lib_word_split(std::string_view text, std::string_view separators, bool attach,
                                        size_t max_len = SIZE_MAX, size_t max = SIZE_MAX);

int lib_line_len(std::string_view line, std::string_view skip_chars, int n);  // less n of those, and the line end
int lib_max_line_len(std::string_view text);

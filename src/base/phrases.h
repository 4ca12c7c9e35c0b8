// phrases.h: the one splitter behind command lines (lib_spawn.h) and typed search words (dlib.h). It stands in a
// header because the watchdog links only the first and the indexer only the second.
#pragma once

#include <string>
#include <string_view>
#include <vector>

// Any of the quotes opens a phrase and any closes it. What is joined to the front of an opening quote is dropped.
inline std::vector<std::string> split_with_phrases(std::string_view text, std::string_view quotes, size_t max_words,
                                                   bool keep_empty) {
    constexpr std::string_view blanks = " \t\r\n";
    std::vector<std::string> words;
    bool in_phrase = false;
    size_t start = 0;
    for (size_t i = 0; i < text.size() && words.size() < max_words; i++) {
        if (quotes.find(text[i]) != quotes.npos) {
            if (in_phrase && (i > start || keep_empty)) words.emplace_back(text.substr(start, i - start));
            in_phrase = !in_phrase;
            start = i + 1;
        } else if (!in_phrase && blanks.find(text[i]) != blanks.npos) {
            if (i > start) words.emplace_back(text.substr(start, i - start));
            start = i + 1;
        }
    }
    if (start < text.size() && words.size() < max_words) words.emplace_back(text.substr(start));
    return words;
}

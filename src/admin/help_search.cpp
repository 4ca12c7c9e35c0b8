/*
 * Walks through a page's HTML from left to right, stepping over tags and entities whole and trying
 * the search words at each other place. Counting and highlighting share this walk and differ only
 * in what they do with a hit, and in that highlighting starts behind the title's text.
 */
#include "admin/help_search.h"

#include <algorithm>

#include "base/dlib.h"
#include "base/lib_text.h"

namespace {

constexpr size_t max_words = 10;
constexpr size_t longest_entity = 10;

// The length of the tag or the character entity that the text begins with; 0 when it begins with neither.
size_t markup_length(std::string_view text) {
    // "<b>cat" gives 3. A tag that is never closed takes the whole rest of the text.
    if (text.starts_with('<')) return std::min(text.find('>'), text.size() - 1) + 1;
    if (!text.starts_with('&')) return 0;
    // "&amp; x" gives 5, but in "AT&T now" the space comes before any semicolon, so that "&" is
    // ordinary text.
    const size_t end = text.substr(0, longest_entity).find_first_of("; <");
    return end != text.npos && text[end] == ';' ? end + 1 : 0;
}

// Visits each hit as a view into html.
template <typename Visit>
void for_each_hit(std::string_view html, std::span<const std::string> words, Visit visit) {
    while (!html.empty()) {
        const auto hits = [html](const std::string& word) {
            return lib_stri_begins_with(html, word) && !str_contains(word, "<");
        };
        size_t length = markup_length(html);
        if (const auto word = length > 0 ? words.end() : std::ranges::find_if(words, hits); word != words.end()) {
            length = word->size();
            visit(html.substr(0, length));
        }
        // A hit is skipped whole, so hits never overlap: "aa" is found once in "aaa". The minimum
        // of 1 keeps the loop moving, even for an empty word.
        html.remove_prefix(std::max<size_t>(length, 1));
    }
}

}  // namespace

std::vector<std::string> help_search_words(std::string_view search) {
    return lib_word_split_with_phrases(search, max_words);
}

int cmd_html_file_search(std::string_view html, std::span<const std::string> words) {
    int hits = 0;
    for_each_hit(html, words, [&](std::string_view) { hits++; });
    return hits;
}

std::string cmd_highlight(std::string_view html, std::span<const std::string> words, std::string_view start,
                          std::string_view end) {
    const size_t title_end = html.find("</title>");
    const char* copied = html.data();
    std::string marked;
    for_each_hit(html.substr(title_end == html.npos ? 0 : title_end), words, [&](std::string_view hit) {
        // The hit points into the page itself, so the text since the last hit can be copied
        // unchanged: "a cat" with the marks [ and ] becomes "a [cat]".
        marked.append(copied, hit.data()).append(start).append(hit).append(end);
        copied = hit.data() + hit.size();
    });
    return marked.append(copied, html.data() + html.size());
}

std::string_view help_page_title(std::string_view html) {
    constexpr std::string_view opening = "<title>";
    // Without an opening tag the second search starts at npos and fails too, so one test covers
    // both.
    const size_t start = html.find(opening), end = html.find("</title>", start);
    return end == html.npos ? "" : html.substr(start + opening.size(), end - start - opening.size());
}

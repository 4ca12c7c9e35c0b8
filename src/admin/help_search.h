// help_search.h: finding words in a rendered help page. Only what stands outside tags counts. A word hits wherever
// the text begins with it, in any case, also inside a longer word; at each place the first word that fits wins.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

std::vector<std::string> help_search_words(std::string_view search);  // at most 10; a phrase in quotes is one

int cmd_html_file_search(std::string_view html, std::span<const std::string> words);  // the number of hits
// The page with each hit between the two marks, except in its title, where they would be shown as they are.
std::string cmd_highlight(std::string_view html, std::span<const std::string> words, std::string_view start,
                          std::string_view end);

std::string_view help_page_title(std::string_view html);  // a view into html; empty when it has none

// lang_phrases.h: what the language tools share: the phrases as the build collects them, and the variants in which
// it writes them. Texts here are in the form that a phrase file holds, with their backslash escapes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/lib_text.h"

// Where a phrase is used, by its letter in the phrase files.
enum class phrase_use : char { server = 'S', client = 'C', help = 'H', web = 'W', client_template = 'D' };

// The usage letters that occur anywhere in the text, once each and in the order in which they are written.
std::string lang_usage_of(std::string_view letters);
// Two lines of a phrase file and the empty line after them.
std::string lang_entry_text(std::string_view letters, std::string_view phrase, std::string_view translation);

// ---- Collecting (lang_scan.cpp, lang_collect.cpp)

struct build_phrase {
    std::string text;
    std::string letters;
};

struct phrase_list {
    std::vector<build_phrase> phrases;  // in the order in which they were first found
    text_map<size_t> positions;         // by the text without its escapes, as the loader will see it
};

// A phrase that is known only gains the use.
void lang_phrase_add(phrase_list& list, const std::string& phrase, phrase_use use);

// Each adds what it finds and warns of what looks wrong, naming `file`. C++ source: the literals of the calls that
// translate. Template, help page or mail: what stands between $$ marks.
void lang_scan_source(phrase_list& list, const std::string& file, std::string_view code, phrase_use use);
void lang_scan_template(phrase_list& list, const std::string& file, std::string_view text, phrase_use use);

// Every phrase of the sources under the working directory and of the installation's templates and data.
phrase_list lang_collect();

// Variants (lang_variants.cpp). Those that the code names; mod_function_fname knows them all.

namespace lang_variant {
constexpr int original = -1, english = 0, uppercase = 1, rot13 = 2, doubled = 3, blank = 4;
constexpr int first_machine = 5, last_machine = 15;
constexpr int xxx = 16;
}  // namespace lang_variant

// A phrase in one of the test languages, with its variables, tags, escapes and directives intact. Empty for the
// blank variant, and the phrase itself for every other.
std::string lang_translate(std::string_view phrase, int variant);
std::string_view lang_variant_charset(int variant);  // for templates that are not written in UTF-8

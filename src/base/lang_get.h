// lang_get.h: how a text that a user reads is written in the code, in any folder.
//
//     constexpr const char* priorities[] = {lang_mark("Low"), lang_mark("Normal"), lang_mark("High")};
//     ... lang_get(priorities[i])
//
// The languages themselves are in web/lang.h, which hands its lookup over when it loads them. Until then every
// phrase stands for itself. The language build (web/lang_tools.h) collects the literals of these calls.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

constexpr size_t lang_max_text = 4999;

// The mark for a phrase that is written down in one place and translated in another. It does nothing at run time.
constexpr const char* lang_mark(const char* phrase) {
    return phrase;
}

// Each gives the current language's translation, or the phrase itself when there is none. What is returned by pointer
// is the caller's own phrase or lasts until the next settings reload.
const char* lang_get(const char* phrase);  // a phrase without "%"
// A printf format. A translation is used only when it has the format's own directives, or none.
[[gnu::format_arg(1)]] const char* lang_getf(const char* format);
// Translates the format as lang_getf does and fills it in; at most lang_max_text bytes.
[[gnu::format(printf, 1, 2)]] std::string lang_stringf(const char* format, ...);
// For texts that are no literal of ours (a setting, a stored name) and that the language build is not to collect.
std::string lang_oget(std::string_view phrase);

// The translation into the current language. Its end is the end of a C string, as the phrase's is.
using lang_lookup = std::string_view (*)(std::string_view phrase, bool is_format);
void lang_set_lookup(lang_lookup lookup);

/*
 * Passes each phrase through one replaceable lookup, which returns the phrase itself until
 * lang_set_lookup installs another.
 */
#include "base/lang_get.h"

#include <cstdarg>

#include "base/lib_text.h"
#include "base/safe.h"

namespace {

lang_lookup translate = [](std::string_view phrase, bool) { return phrase; };

}  // namespace

void lang_set_lookup(lang_lookup lookup) {
    translate = lookup;
}

const char* lang_get(const char* phrase) {
    return translate(phrase, false).data();
}

const char* lang_getf(const char* format) {
    return translate(format, true).data();
}

std::string lang_stringf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::string text = str_vformat(lang_getf(format), arguments);
    va_end(arguments);
    // Cut by utf8_cut, so that a text over the limit does not end in the middle of a character.
    text.resize(utf8_cut(text, lang_max_text).size());
    return text;
}

std::string lang_oget(std::string_view phrase) {
    return std::string(translate(phrase, false));
}

// lang_mark.h: the mark for a phrase that is written down in one place and translated in another.
//
//     constexpr const char* priorities[] = {lang_mark("Low"), lang_mark("Normal"), lang_mark("High")};
//     ... lang_get(priorities[i])
//
// It does nothing at run time. The language build (web/lang_tools.h) collects the literal as it does that of a
// lang_get call. It stands in the base so that every folder's tables can use it.
#pragma once

constexpr const char* lang_mark(const char* phrase) {
    return phrase;
}

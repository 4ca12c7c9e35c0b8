// lang.h: every text in its reader's language: phrases, dates and times, and the template sets of each language.
//
// Owns the loaded languages (lang/<Language>.txt and .dat) and the one current language and template set of the
// process. The request layer selects them for each request; code that writes for another user holds a lang_scope.
// There is always a language: until lang_init and after lang_free it is English without translations.
// What is returned by pointer, view or reference is the caller's own phrase or lasts until the next settings reload.
#pragma once

#include <ctime>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/lang_get.h"
#include "web/tpl_list.h"

constexpr int lang_max_languages = 15;
constexpr int lang_max_tpl_sets = 10;  // in each language

// ---- Loading

void lang_init();                          // loads the languages of the setting "languages"; language 0 is current
void lang_init_do(std::string_view list);  // the same for a comma-separated list of names
void lang_free();

// Phrases. lang_get, lang_getf, lang_stringf and lang_oget, which every folder may call, are in base/lang_get.h.

// As lang_stringf, into a buffer of size + 1 bytes, as nsprintf does; 0 for a null buffer.
[[gnu::format(printf, 3, 4)]] int lang_nsprintf(char* buffer, int size, const char* format, ...);

[[gnu::format_arg(1)]] const char* lang_ogetf(const char* format);

// For the $$phrases$$ of web templates, client templates and help pages, which share one table.
std::string_view lang_get_tpl(std::string_view phrase);
inline std::string_view lang_get_tplzk(std::string_view phrase) {
    return lang_get_tpl(phrase);
}
std::string_view lang_get_help(std::string_view phrase);

std::string_view xxlang_get(int language, std::string_view phrase);              // the lookup in another language
const std::string* xxlang_get_if_exists(int language, std::string_view phrase);  // null: none; ignores lang_set_english
bool lang_match_any(std::string_view text, std::string_view phrase);  // is the text that phrase, in any language?

// The current language. Languages are numbered from 0, the default; a number out of range is clamped.
// A name matches ignoring case: as a whole or, failing that, by its first three letters.

void lang_set_num(int language);       // also selects template set 0
bool lang_set(std::string_view name);  // false, and language 0, when nothing matches
void lang_set_default();
void lang_revert();              // undoes the last of these three, one level only; a lang_scope nests
void lang_set_english(bool on);  // while on, no phrase is translated (for clients too old to take translations)
bool lang_is_english();

// Makes a language current, with its first template set, until the object goes. Then the language and set from
// before are back, whatever was selected in between.
class lang_scope {
public:
    lang_scope();  // switches nothing, only restores
    explicit lang_scope(int language);
    explicit lang_scope(std::string_view name);  // as lang_set
    ~lang_scope();
    lang_scope(const lang_scope&) = delete;
    lang_scope& operator=(const lang_scope&) = delete;

private:
    int language_, tpl_set_;
};

const std::string& lang_current();
const std::string& lang_current_tag();  // "de", as HTML names it; "" when nobody has said
int lang_current_num();
int lang_num_languages();
const std::string& lang_name(int language);
std::vector<std::string> lang_language_list();
int lang_get_num(std::string_view name);  // by the whole name only; 0 when there is none
// The name as given when it matches as a whole, else the configured name that begins like it.
std::optional<std::string> lang_match(std::string_view name);

// Calls visit(language) for every language, with that language current.
template <typename Visit>
void lang_for_each(Visit visit) {
    for (int language = 0; language < lang_num_languages(); language++) {
        const lang_scope scope(language);
        visit(language);
    }
}

// The same; true when any of the calls, which are all made, returned true.
template <typename Visit>
bool lang_for_each2(Visit visit) {
    bool any = false;
    lang_for_each([&](int language) { any |= static_cast<bool>(visit(language)); });
    return any;
}

// Template sets of the current language, numbered from 0. Names match ignoring case; numbers are clamped.

bool lang_set_tpl_name(std::string_view name);  // false, and set 0, when there is none of that name
void lang_tpl_set_num(int set);
const std::string& lang_get_tpl_name();
int lang_cur_tpl_num();
int lang_num_templates();
const std::vector<std::string>& lang_tpl_list();
int lang_get_tpl_name_number(std::string_view name);  // 0 when there is none
const std::string& lang_get_tpl_name_num(int set);
std::string lang_get_tpl_display_num(int set);  // the name translated, for choice lists

// The standard variables of the current language and set: its define files and what lang_tpl_set added.
tpl_list& lang_tpl_std_vars();
void lang_tpl_set(std::string_view name, std::string_view value);
// Has `set_vars` give every language and set its variables while these are current; then 0 and 0 are.
void lang_set_tpl_vars(void (*set_vars)(const tpl_setter& set));

// ---- The desktop client's files for the current language

int lang_current_client_version();  // grows whenever the client's phrases change; 0: there is no such file
std::string lang_current_cl_file();
std::string lang_current_cl_license_file();  // an empty file when show_client_license_agreement is off

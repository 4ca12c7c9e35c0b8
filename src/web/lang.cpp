// The current language and template set, and the lookup of phrases.
#include "web/lang.h"

#include <algorithm>
#include <cstdarg>

#include "base/emsg.h"
#include "base/safe.h"
#include "web/lang_table.h"

namespace {

constexpr size_t short_name_length = 3;

struct selection {
    int language = 0, tpl_set = 0;
};

selection current, before_last_set;
bool is_set_english = false;

// Made at its first use and never destroyed: phrases are looked up before main() and while the process ends.
std::vector<language>& languages() {
    static auto& all = *new std::vector<language>(1);
    return all;
}

template <typename List>
int clamped(int index, const List& list) {
    return std::clamp(index, 0, static_cast<int>(list.size()) - 1);
}

// What was noted before a reload may name a language or set that is gone, so every change of `current` comes here.
void select(selection wanted) {
    current.language = clamped(wanted.language, languages());
    current.tpl_set = clamped(wanted.tpl_set, lang_tpl_list());
}

template <typename List, typename Test>
std::optional<int> index_where(const List& list, Test test) {
    const auto found = std::find_if(list.begin(), list.end(), test);
    if (found == list.end()) return std::nullopt;
    return static_cast<int>(found - list.begin());
}

std::optional<int> language_beginning_like(std::string_view name, size_t length) {
    return index_where(languages(), [&](const language& each) {
        return equal_nocase(std::string_view(each.name).substr(0, length), name.substr(0, length));
    });
}

std::optional<int> language_named(std::string_view name) {
    return language_beginning_like(name, name.npos);
}

std::optional<int> language_matching(std::string_view name) {
    const auto exact = language_named(name);
    return exact ? exact : language_beginning_like(name, short_name_length);
}

std::optional<int> tpl_set_named(std::string_view name) {
    return index_where(lang_tpl_list(), [&](const std::string& set) { return equal_nocase(set, name); });
}

const lang_phrase* find_phrase(int index, std::string_view phrase) {
    const auto& phrases = lang_table_at(index).phrases;
    if (phrases.empty()) return nullptr;
    const auto found = phrases.find(phrase);
    return found == phrases.end() ? nullptr : &found->second;
}

// The result ends where the phrase or a std::string ends, so that of a C string is a C string.
std::string_view lookup(int index, bool is_help, bool is_format, std::string_view phrase) {
    if (log_debug()) dmsg("xxlang_get(%d,%d,%d,%s)\n", index, is_help, is_format, std::string(phrase).c_str());
    if (is_set_english || phrase.empty()) return phrase;
    const lang_phrase* entry = find_phrase(index, phrase);
    return entry && (!is_format || entry->safe_as_format) ? entry->translation : phrase;
}

}  // namespace

void lang_table_reset(const std::vector<std::string>& names) {
    languages().assign(names.size(), language());
    for (size_t i = 0; i < names.size(); i++) languages()[i].name = names[i];
    current = before_last_set = {};
    lang_set_lookup(
        [](std::string_view phrase, bool is_format) { return lookup(current.language, false, is_format, phrase); });
}

language& lang_table_at(int index) {
    return languages()[clamped(index, languages())];
}

language& lang_table_current() {
    return languages()[current.language];
}

// ---- Phrases

const char* lang_ogetf(const char* format) {
    return lang_getf(format);
}

std::string_view lang_get_tpl(std::string_view phrase) {
    return lookup(current.language, false, false, phrase);
}

std::string_view lang_get_help(std::string_view phrase) {
    return lookup(current.language, true, false, phrase);
}

std::string_view xxlang_get(int language, std::string_view phrase) {
    return lookup(language, false, false, phrase);
}

const std::string* xxlang_get_if_exists(int language, std::string_view phrase) {
    const lang_phrase* entry = find_phrase(language, phrase);
    return entry ? &entry->translation : nullptr;
}

bool lang_match_any(std::string_view text, std::string_view phrase) {
    for (int language = 0; language < lang_num_languages(); language++)
        if (text == xxlang_get(language, phrase)) return true;
    return false;
}

int lang_nsprintf(char* buffer, int size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = nvsprintf(buffer, size, lang_getf(format), arguments);
    va_end(arguments);
    return length;
}

// ---- The current language

void lang_set_num(int language) {
    before_last_set = current;
    select({language, 0});
    if (!log_debug()) return;
    const bool is_same = current.language == before_last_set.language;
    dmsg(is_same ? "Cur language is already %d (%s)\n" : "Set language to %d (%s)\n", current.language,
         lang_current().c_str());
}

bool lang_set(std::string_view name) {
    const auto found = language_matching(name);
    lang_set_num(found.value_or(0));
    return found.has_value();
}

void lang_set_default() {
    lang_set_num(0);
}

void lang_revert() {
    select(before_last_set);
}

void lang_set_english(bool on) {
    is_set_english = on;
}

bool lang_is_english() {
    return is_set_english;
}

lang_scope::lang_scope() : language_(current.language), tpl_set_(current.tpl_set) {}

lang_scope::lang_scope(int language) : lang_scope() {
    select({language, 0});
}

lang_scope::lang_scope(std::string_view name) : lang_scope(language_matching(name).value_or(0)) {}

lang_scope::~lang_scope() {
    select({language_, tpl_set_});
}

const std::string& lang_current() {
    return lang_table_current().name;
}

const std::string& lang_current_tag() {
    return lang_table_current().tag;
}

int lang_current_num() {
    return current.language;
}

int lang_num_languages() {
    return static_cast<int>(languages().size());
}

const std::string& lang_name(int language) {
    return lang_table_at(language).name;
}

std::vector<std::string> lang_language_list() {
    std::vector<std::string> names;
    for (const language& each : languages()) names.push_back(each.name);
    return names;
}

int lang_get_num(std::string_view name) {
    return language_named(name).value_or(0);
}

std::optional<std::string> lang_match(std::string_view name) {
    if (language_named(name)) return std::string(name);
    if (const auto similar = language_beginning_like(name, short_name_length)) return lang_name(*similar);
    return std::nullopt;
}

// ---- Template sets

bool lang_set_tpl_name(std::string_view name) {
    const auto found = tpl_set_named(name);
    current.tpl_set = found.value_or(0);
    return found.has_value();
}

void lang_tpl_set_num(int set) {
    select({current.language, set});
}

const std::string& lang_get_tpl_name() {
    return lang_tpl_list()[current.tpl_set];
}

int lang_cur_tpl_num() {
    return current.tpl_set;
}

int lang_num_templates() {
    return static_cast<int>(lang_tpl_list().size());
}

const std::vector<std::string>& lang_tpl_list() {
    return lang_table_current().tpl_sets;
}

int lang_get_tpl_name_number(std::string_view name) {
    return tpl_set_named(name).value_or(0);
}

const std::string& lang_get_tpl_name_num(int set) {
    return lang_tpl_list()[clamped(set, lang_tpl_list())];
}

std::string lang_get_tpl_display_num(int set) {
    return lang_oget(lang_get_tpl_name_num(set));
}

tpl_list& lang_tpl_std_vars() {
    return lang_table_current().std_tpl_vars[current.tpl_set];
}

void lang_tpl_set(std::string_view name, std::string_view value) {
    tpl_list_set(lang_tpl_std_vars(), name, value);
}

void lang_set_tpl_vars(void (*set_vars)(const tpl_setter& set)) {
    lang_for_each([=](int language) {
        for (int set = 0; set < lang_num_templates(); set++) {
            lang_tpl_set_num(set);
            dmsg("lang_tpl_set_vars(%d,%d)\n", language, set);
            set_vars(lang_tpl_set);
        }
    });
    select({0, 0});
}

// The languages that the build knows by number, and the test languages among them, which are computed from the
// English text and make a phrase that nobody translates stand out on a page.
#include <algorithm>

#include "web/lang_phrases.h"
#include "web/lang_table.h"
#include "web/lang_tools.h"

namespace {

struct variant_row {
    std::string_view name;
    std::string_view tag;  // as HTML names the language
    std::string_view charset = "ISO-8859-1";
};

constexpr variant_row variants[] = {
    {"English", "en"},
    {"UPPERCASE"},
    {"Rot13"},
    {"Double"},
    {"Blank"},
    {"Español(Spanish)", "es"},
    {"Japanese", "ja", "Shift_JIS"},
    {"Korean", "ko", "EUC-KR"},
    {"Chinese", "zh-Hans", "gb2312"},
    {"Chinese(Traditional)", "zh-Hant", "Big5"},
    {"Dutch", "nl"},
    {"Russian", "ru", "windows-1251"},
    {"Français(French)", "fr"},
    {"Deutsch(German)", "de"},
    {"Italiano(Italian)", "it"},
    {"Portuguese", "pt"},
    {"XXX"},
    {"Dansk(Danish)", "da"},
};
constexpr int last_variant = std::size(variants) - 1;

variant_row variant_at(int variant) {
    return variant >= 0 && variant <= last_variant ? variants[variant] : variant_row{"original/English"};
}

std::string char_translate(char c, int variant) {
    if (!ascii_isalpha(c)) return {c};
    switch (variant) {
    case lang_variant::uppercase: return {ascii_upper(c)};
    case lang_variant::rot13: return {static_cast<char>(ascii_lower(c) <= 'm' ? c + 13 : c - 13)};
    case lang_variant::doubled: return {c, c};
    case lang_variant::xxx: return "X";
    default: return {c};
    }
}

size_t through(std::string_view text, std::string_view end, size_t from) {
    const size_t at = text.find(end, from);
    return at == text.npos ? text.size() : at + end.size();
}

// The length of the variable, tag, escape or directive with which the text begins; 0 for ordinary text.
size_t protected_length(std::string_view text) {
    if (text.starts_with("||")) return through(text, "||", 2);
    if (text.starts_with('<')) return through(text, ">", 1);
    if (text.starts_with('\\')) return std::min<size_t>(2, text.size());
    if (!text.starts_with('%')) return 0;
    const auto last =
        std::find_if(text.begin() + 1, text.end(), [](char c) { return ascii_isalpha(c) || c == '%' || c == ' '; });
    return std::min<size_t>(last - text.begin() + 1, text.size());
}

}  // namespace

std::string lang_usage_of(std::string_view letters) {
    std::string usage;
    for (const char letter : lang_usage_letters)
        if (letters.find(letter) != letters.npos) usage += letter;
    return usage;
}

std::string lang_entry_text(std::string_view letters, std::string_view phrase, std::string_view translation) {
    return lang_usage_of(letters).append(":").append(phrase).append("\n:").append(translation).append("\n\n");
}

std::string lang_translate(std::string_view phrase, int variant) {
    std::string translation;
    if (variant == lang_variant::blank) return translation;
    while (!phrase.empty()) {
        const size_t kept = protected_length(phrase);
        translation += kept > 0 ? std::string(phrase.substr(0, kept)) : char_translate(phrase[0], variant);
        phrase.remove_prefix(std::max<size_t>(kept, 1));
    }
    return translation;
}

std::string_view lang_variant_charset(int variant) {
    return variant_at(variant).charset;
}

std::string_view mod_function_fname(int variant) {
    return variant_at(variant).name;
}

std::string_view lang_known_tag(std::string_view name) {
    const auto* known = std::ranges::find(variants, name, &variant_row::name);
    return known == std::end(variants) ? "" : known->tag;
}

int lang_mod_first() {
    return lang_variant::first_machine;
}

int lang_mod_last() {
    return last_variant;
}

int lang_is_mod(std::string_view file_name) {
    for (int variant = lang_variant::first_machine; variant <= lang_variant::last_machine; variant++)
        if (file_name.substr(0, file_name.find(".txt")) == variants[variant].name) return variant;
    return 0;
}

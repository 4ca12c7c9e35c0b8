// Bringing a site's phrase files up to a new release without touching a translation. Texts are compared as they
// stand in the files, escapes and all.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/kalto.h"
#include "web/lang_phrases.h"
#include "web/lang_tools.h"

namespace {

struct new_phrase {
    std::string_view letters, text;
    std::string_view translation;  // the text itself when the new file gives none
    bool found = false;            // in the file being upgraded
};

// The new English file; its views are pieces of that file's content.
struct release {
    std::vector<new_phrase> phrases;
    std::unordered_map<std::string_view, std::vector<size_t>> positions;  // a phrase may be there twice
};

struct upgraded_file {
    std::string text;
    int appended = 0, replaced = 0, untranslated = 0;
};

// Letters and phrase; not `found` for a line of another kind.
text_halves split_phrase_line(std::string_view line) {
    return line.starts_with('#') || line.starts_with(':') ? text_halves{} : str_cut(line, ':');
}

release read_release(std::string_view text) {
    release read;
    bool after_phrase = false;
    while (const auto line = line_next(text)) {
        if (after_phrase && line->starts_with(':')) read.phrases.back().translation = line->substr(1);
        const auto [letters, phrase, is_phrase] = split_phrase_line(*line);
        after_phrase = is_phrase;
        if (!is_phrase) continue;
        read.positions[phrase].push_back(read.phrases.size());
        read.phrases.push_back({letters, phrase, phrase});
    }
    return read;
}

const new_phrase* mark_found(release& news, std::string_view text) {
    const auto same = news.positions.find(text);
    if (same == news.positions.end()) return nullptr;
    for (const size_t position : same->second)
        if (!std::exchange(news.phrases[position].found, true)) return &news.phrases[position];
    return nullptr;
}

std::string merged_phrase_line(std::string_view old_letters, const new_phrase& phrase) {
    const std::string letters = lang_usage_of(std::string(old_letters).append(phrase.letters));
    if (letters != lang_usage_of(old_letters)) dmsg("Changed type of [%s]\n", std::string(phrase.text).c_str());
    return letters + ":" + std::string(phrase.text);
}

std::string_view merged_translation(upgraded_file& file, std::string_view old, const new_phrase& phrase, bool replace) {
    if (!old.empty() && old != phrase.text) return old;
    replace = replace && phrase.translation != phrase.text;
    (replace ? file.replaced : file.untranslated)++;
    return replace ? phrase.translation : old;
}

upgraded_file upgrade_text(std::string_view old_text, release& news, int variant, bool replace_untranslated) {
    upgraded_file file;
    for (new_phrase& phrase : news.phrases) phrase.found = false;
    const new_phrase* previous = nullptr;  // the phrase of the line before, when the release has it
    while (const auto line = line_next(old_text)) {
        const auto [letters, text, is_phrase] = split_phrase_line(*line);
        const new_phrase* known = is_phrase ? mark_found(news, text) : nullptr;
        if (known)
            file.text += merged_phrase_line(letters, *known);
        else if (previous && line->starts_with(':'))
            (file.text += ':') += merged_translation(file, line->substr(1), *previous, replace_untranslated);
        else
            file.text += *line;
        file.text += '\n';
        previous = known;
    }
    for (const new_phrase& phrase : news.phrases) {
        if (phrase.found) continue;
        if (file.appended++ == 0)
            str_appendf(file.text, "# The following phrases are new to %s %s\n\n", kalto_program_name().c_str(),
                        kalto_program_version());
        file.text += lang_entry_text(phrase.letters, phrase.text, lang_translate(phrase.translation, variant));
    }
    return file;
}

// The variant whose placeholders a file of this name gets.
int variant_of(std::string_view file_name) {
    using namespace lang_variant;
    for (const int variant : {blank, uppercase, rot13, doubled, xxx})
        if (file_name == std::string(mod_function_fname(variant)) + ".txt") return variant;
    return english;
}

bool lang_upgrade_do(const std::string& path, release& news, bool replace_untranslated) {
    const auto old_text = lib_file_read(path);
    if (!old_text) {
        emsg("Can't open [%s] (%s)\n", path.c_str(), strerror(errno));
        return false;
    }
    const std::string_view name = lib_file_name(path);
    const upgraded_file file = upgrade_text(*old_text, news, variant_of(name), replace_untranslated);
    // The former text is copied rather than renamed, so that there is no moment without the file.
    const std::string old_path = path + ".old", new_path = path + ".new";
    const bool copied = file_replace(old_path, *old_text);
    if (!copied || !file_replace(path, file.text, {.temp_path = new_path})) {
        emsg("Can't upgrade %s (can't write to %s)\n", path.c_str(), (copied ? new_path : old_path).c_str());
        return false;
    }
    pmsg("Appended %d new entries to %s\n", file.appended, path.c_str());
    if (name != "English.txt") {
        if (file.replaced > 0) pmsg("Replaced %d un-translated entries in %s\n", file.replaced, path.c_str());
        if (file.untranslated > 0)
            pmsg("There are still %d un-translated entries in %s\n", file.untranslated, path.c_str());
    }
    pmsg("\n");
    return true;
}

}  // namespace

bool lang_upgrade(const std::string& new_file, const std::string& pattern, bool replace_untranslated) {
    const auto new_text = lib_file_read(new_file);
    if (!new_text) {
        emsg("Can't open [%s] (%s)\n", new_file.c_str(), strerror(errno));
        return false;
    }
    release news = read_release(*new_text);
    std::vector<std::string> paths = wild_find(pattern).names;
    std::ranges::sort(paths);
    bool all_done = true;
    for (const std::string& path : paths) {
        pmsg("Upgrading language file %s using new language file %s\n", path.c_str(), new_file.c_str());
        if (!lang_upgrade_do(path, news, replace_untranslated)) all_done = false;
    }
    return all_done;
}

void lang_upgrade_test() {
    lang_upgrade(file_lang("original/English.txt"), file_lang("*.txt"), false);
}

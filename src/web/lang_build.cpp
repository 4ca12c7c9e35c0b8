// The course of the language build, and the files that it writes.
#include <algorithm>
#include <cstdio>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "containers/dmalloc.h"
#include "core/ini.h"
#include "web/lang.h"
#include "web/lang_machine.h"
#include "web/lang_phrases.h"
#include "web/lang_tools.h"

namespace {

// Runs the language build from end to end: it loads the languages of the previous release,
// collects the phrases, writes a phrase file for each chosen variant and then copies the client
// licence for them. One list of phrases passes through these steps, and the translated texts
// travel beside it in a second list matched by position. The variant's number decides whether its
// texts are computed phrase by phrase or taken from a machine translation. A flag is up while the
// old languages load and the new files are written, because the loader treats texts differently
// during a build. Failures are counted and returned, and one bad variant does not stop the rest.
constexpr int default_page_size = 10000;

constexpr std::string_view previous_english = "EnglishPrevious";
// lang_init_do cuts this list at commas, and each name is the stem of a .dat and a .txt file, so
// the spelling and the brackets must match the file names. The first name is the current language
// once loading ends.
constexpr std::string_view previous_languages =
    "EnglishPrevious,Español(Spanish),Deutsch(German),Chinese,Chinese(Traditional),Dutch,Italiano(Italian),"
    "Français(French),Japanese,Portuguese,Korean,Russian,Dansk(Danish)";

// file_head appends this text without formatting it, so the percent signs stand as written; passed
// through str_format, "%%" would shrink to "%". Each line must be blank or start with "#", or the
// loader would take it for an entry.
constexpr std::string_view instructions =
    R"(# Brief instructions are below. For further/more up to date details see docs/formats.md
# After making any changes reload them using "parlevosvr -reload"
# Any line starting with "#" is a comment line
# Format is a one or more of "SCHWD" followed by ":"
# followed by English phrase, followed by a line
# with translation, beginning with ":"
# Any line starting with S is a phrase used by server.
# Any line starting with C is a phrase used by windows client.
# Any line starting with H is a phrase used by help files.
# Any line starting with W is a phrase used by web interface.
# Any line starting with D is a phrase used by client template files.
# Make sure you don't change the number or order of % signs within a
# phrase or change digits and the character following a percent sign.
# Also characters after a backslash (\) have special meaning.
# To use a backlash, use \\. To use a % sign, use %%.
# Also, web and help phrases sometimes have embedded template
# variables, which start and end with || . Don't change the text within these.
# Windows client phrases sometimes have & in them. This is usually to indicate that the
# following character is the shortcut key for the button/menu that the caption appears on

)";

struct counted_use {
    phrase_use use;
    const char* name;
};

// The name is set before the word "phrases" in the head of the file, so "web template" gives
// "There are 12 web template phrases."
constexpr counted_use counted_uses[] = {
    {phrase_use::server, "server"},
    {phrase_use::client, "client"},
    {phrase_use::web, "web template"},
    {phrase_use::help, "help"},
    {phrase_use::client_template, "client template"},
};

// Read by the loader through lang_is_building(). While it is true, texts keep their backslash
// escapes, translations equal to their phrase are kept, and no client file is written.
bool lang_building = false;

std::string file_head(const phrase_list& list, int variant) {
    std::string head = variant == lang_variant::blank
                           ? "# Copy this file to the name of the language you want to create\n"
                             "# and fill in every entry before using it.\n"
                           : str_format("# Modify this file for translating any %s phrases\n",
                                        std::string(mod_function_fname(variant)).c_str());
    head += instructions;
    str_appendf(head, "# There are %d phrases in total.\n", static_cast<int>(list.phrases.size()));
    for (const counted_use& counted : counted_uses) {
        const int count = std::ranges::count_if(list.phrases, [&](const build_phrase& phrase) {
            // A phrase counts once for each use whose letter it carries, so one that serves both
            // server and client adds to both lines. The counts by use can therefore add up to more
            // than the total above them. The cast needs the values of phrase_use to be the letters
            // themselves.
            return phrase.letters.find(static_cast<char>(counted.use)) != phrase.letters.npos;
        });
        str_appendf(head, "# There are %d %s phrases.\n", count, counted.name);
    }
    return head + "# Some phrases are used in multiple situations and only listed once.\n\n\n\n";
}

// `translations` has one text for each phrase.
bool lang_build_write(const phrase_list& list, int variant, std::span<const std::string> translations) {
    const std::string name = std::string(mod_function_fname(variant)) + ".txt";
    pmsg("Generating Language File [%s]...\n", name.c_str());
    std::string text = file_head(list, variant);
    // Phrase and translation are paired by index alone, so a list shorter than the phrases would
    // be read past its end.
    for (size_t i = 0; i < list.phrases.size(); i++)
        text += lang_entry_text(list.phrases[i].letters, list.phrases[i].text, translations[i]);
    const std::string path = file_root("lang_out/" + name);
    lib_mkdir(path);
    return file_replace(path, text);
}

bool write_computed(const phrase_list& list, int variant) {
    std::vector<std::string> translations;
    // One text is pushed for each phrase, in the order of the list, which is the pairing
    // lang_build_write relies on.
    for (const build_phrase& phrase : list.phrases) translations.push_back(lang_translate(phrase.text, variant));
    return lang_build_write(list, variant, translations);
}

// False also when the translator's paragraphs do not fit the phrases; the file is written all the same.
bool write_machine_translated(const phrase_list& list, int variant) {
    const machine_translation translation = lang_recording_from(list, variant);
    // If the file cannot be written the result is false at once, and nothing is printed about how
    // complete the translation was.
    if (!lang_build_write(list, variant, translation.texts)) return false;
    const std::string name(mod_function_fname(variant));
    if (translation.too_few)
        printf("ERROR: Failed to find complete machine translation for [%.50s]\n", name.c_str());
    else if (translation.too_many)
        printf("ERROR: Got too many machine translations for [%s]\n", name.c_str());
    else
        printf("OK: Did a complete machine translation for [%s]\n", name.c_str());
    return !translation.too_few && !translation.too_many;
}

// The number of variants that failed.
int lang_build_write_mods(const phrase_list& list, std::span<const int> variants, size_t page_size) {
    int failures = 0;
    for (const int variant : variants) {
        // These variants are passed over without counting as failures, even when one of them was
        // asked for by number.
        if (variant > lang_variant::english && variant < lang_variant::blank) continue;  // only upgrades make these
        bool done = variant < lang_variant::first_machine ? write_computed(list, variant)
                                                          : write_machine_translated(list, variant);
        // The blank variant also produces the pages for the translator. The call stands before "&&
        // done" so that the pages are written even when the phrase file failed; either failure
        // makes the variant count once.
        if (variant == lang_variant::blank) done = lang_recording_write_pages(list, page_size) && done;
        if (!done) failures++;
    }
    pmsg("Found %d unique phrase(s).\n", static_cast<int>(list.phrases.size()));
    return failures;
}

// The number of files that could not be written.
int lang_build_client_licenses(std::span<const int> variants) {
    const std::string source = file_root("client_license.txt");
    const auto text = lib_file_read(source);
    if (!text) {
        emsg("Can't find [%s]\n", source.c_str());
        // A missing source is reported but adds nothing to the count, so the build can still end
        // with 0 failures.
        return 0;
    }
    // Counts the copies that failed: file_replace gives false on failure, and the negation turns
    // that into a hit. The original variant gets no copy.
    return std::ranges::count_if(variants, [&](int variant) {
        return variant != lang_variant::original &&
               !file_replace(file_lang(std::string(mod_function_fname(variant)) + ".license"), *text);
    });
}

}  // namespace

int lang_build(int page_size, bool english_only, int one_only) {
    lang_building = true;
    imsg_set_install(true);
    dmalloc_use_list(false);
    ini_load();  // it names the installation, where the previous languages are
    pmsg("Initialising Languages...\n");
    // The flag must be up before this call, since the loader asks for it at each line of a phrase
    // file.
    lang_init_do(english_only ? previous_english : previous_languages);

    std::vector<int> variants;
    // An English-only build stops at the blank variant, so the machine translations that follow it
    // are not made.
    const int last = english_only ? lang_variant::blank : lang_variant::last_machine;
    for (int variant = lang_variant::original; variant <= last; variant++)
        if (one_only == 0 || variant == one_only) variants.push_back(variant);
    // The phrases are collected once and shared by all variants, so their files agree in content
    // and order. A page size of 0 or less selects the default.
    const int failures = lang_build_write_mods(lang_collect(), variants, page_size > 0 ? page_size : default_page_size);
    // Lowered only after the files are written, so that a later load decodes escapes and writes
    // client files again.
    lang_building = false;
    return failures + lang_build_client_licenses(variants);
}

void lang_build_test() {
    printf("lang_build_test()\nlang_build_test() done\n");
}

bool lang_is_building() {
    return lang_building;
}

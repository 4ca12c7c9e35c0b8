// Loading a language: its data file, its phrase file and its template sets; and the desktop client's share of the
// phrases, which is written anew from them. The files are described in docs/formats.md.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "web/lang.h"
#include "web/lang_table.h"
#include "web/lang_tools.h"
#include "web/lang_words.h"
#include "web/tpl.h"
#include "web/tpl_path.h"

namespace {

// Fills the language table from files: for each configured name it reads a data file, then a
// phrase file, then the define files of the template sets. The order matters, since the phrase
// file may replace day names from the data file, and the define files may need phrases that are
// already stored. While the phrase file is read, the entries meant for the desktop client are
// gathered and written to a file of their own, whose version rises only when its lines change. The
// same reader serves the language build, which keeps the escapes, and the tests, which write no
// client file. Bad entries are reported and skipped, so a faulty language stays loaded with what
// could be read.
constexpr std::string_view name_separators = ",\r\n";
constexpr size_t max_blank_line = 12;  // a longer run of blanks is reported
// Two parallel lists: the letter after a backslash and, at the same index, the character it stands
// for. Both slash functions look up in one and take from the other, so an addition must go into
// both at the same place.
constexpr std::string_view escape_letters = "\\rnt\"", escaped_characters = "\\\r\n\t\"";

// ---- The data file

// Missing words leave the names that were there.
void set_names(std::span<std::string> names, std::string_view value) {
    std::ranges::move(token_split(value, white_space, names.size() + 1), names.begin());
}

// The number of words picks the clock: ":" alone means 24 hours, while ": am pm" means 12 hours
// with these two marks. With ": am" the earlier mark for the afternoon stays, and an empty value
// changes nothing.
void set_time_format(language& lang, std::string_view value) {
    const std::vector<std::string> words = token_split(value, white_space);
    if (words.empty()) return;
    lang.time_sep = words[0];
    lang.time_24 = words.size() == 1;
    if (words.size() > 1) lang.time_am = words[1];
    if (words.size() > 2) lang.time_pm = words[2];
}

// Names of files, which may hold blanks, but none at their ends.
std::vector<std::string> names_of(std::string_view list, size_t most) {
    std::vector<std::string> names = token_split(list, name_separators, most + 1);
    // Trimming comes before the removal, so that an entry of blanks alone goes too: "English,
    // ,Dutch" gives two names.
    for (std::string& name : names) name = str_trim(name);
    std::erase(names, "");
    return names;
}

std::vector<std::string> tpl_set_names(std::string_view list) {
    return names_of(list, lang_max_tpl_sets);
}

// Ties the first word of a line in the data file to the function that stores the rest of it. The
// functions capture nothing, which lets them be plain pointers in a constant table.
struct data_line {
    std::string_view name;
    void (*apply)(language& lang, std::string_view value);
};

constexpr data_line data_lines[] = {
    {"tag", [](language& lang, std::string_view value) { lang.tag = str_trim(value); }},
    {"date_format", [](language& lang, std::string_view value) { lang.date_format = value; }},
    {"date_format2", [](language& lang, std::string_view value) { lang.date_format_no_wday = value; }},
    {"weekdays", [](language& lang, std::string_view value) { set_names(lang.weekdays, value); }},
    {"months", [](language& lang, std::string_view value) { set_names(lang.months, value); }},
    {"time_format", set_time_format},
    {"tpl_sets", [](language& lang, std::string_view value) { lang.tpl_sets = tpl_set_names(value); }},
};

void lang_init_file(language& lang, const std::string& path) {
    // The tag and the template sets get their defaults before the file is read, so that a line in
    // the file wins over them. A missing file thus leaves a usable language and only a warning.
    lang.tag = lang_known_tag(lang.name);
    lang.tpl_sets = tpl_set_names(ini_get(setting::tpl_sets));
    line_reader lines(path);
    if (!lines.is_open()) wmsg("Can't find language data file [%s]\n", path.c_str());
    while (auto value = lines.next()) {
        const text_piece name = token_next(*value, white_space);
        // A name without a value is skipped, so a bare "tag" does not wipe the default.
        if (!name || value->empty()) continue;
        dmsg("name=[%s] value=[%s]\n", std::string(*name).c_str(), std::string(*value).c_str());
        for (const data_line& known : data_lines)
            if (known.name == *name) known.apply(lang, *value);
    }
    if (lang.tpl_sets.empty()) {
        imsg("No specified tpl_sets for language %s - defaulting to standard\n", lang.name.c_str());
        lang.tpl_sets = {"Standard"};
    }
    // One set of variables for each template set, at the same index; lang_init_tpl_sets relies on
    // this size.
    lang.std_tpl_vars.resize(lang.tpl_sets.size());
}

void lang_init_tpl_sets(language& lang) {
    for (size_t set = 0; set < lang.tpl_sets.size(); set++)
        for (const char* file : {"std_define.txt", "define.txt"})
            tpl_init_file(file_tpl3(file_root("tpl"), file, lang.name, lang.tpl_sets[set]), lang.std_tpl_vars[set]);
}

// ---- The client's phrase file

std::string client_line(std::string_view name, std::string_view value) {
    return "xlt " + lib_string_encode(name) + ":" + lib_string_encode(value) + "\n";
}

// These lines open the client's list, so a change of separator or clock leads to a new version
// just as a changed phrase does. The marks for morning and afternoon are sent only with a 12-hour
// clock.
std::string client_time_lines(const language& lang) {
    return client_line("time_sep", lang.time_sep) +
           (lang.time_24 ? client_line("time_24", "true")
                         : client_line("time_am", lang.time_am) + client_line("time_pm", lang.time_pm));
}

// Gives the file these lines, under the next version unless it has them already. The version; 0 on failure.
int update_client_file(const std::string& name, const std::string& lines) {
    constexpr std::string_view version_mark = "xlt_version ";
    const std::string path = file_lang(name + ".cl");
    const std::string old_file = lib_file_read(path).value_or("");
    int version = 0;
    for (std::string_view rest = old_file; const auto line = line_next(rest);) {
        if (!line->starts_with(version_mark)) continue;
        // The upper bound leaves room for the increment below, and a number that is negative
        // counts as 0.
        version = std::clamp(str_to_int(line->substr(version_mark.size())), 0, INT32_MAX - 1);
        // line_next has moved rest past the version line, so it now holds the whole body of the
        // old file. For that reason xlt_version must stay the last line of the head.
        if (rest == lines) return version;
        if (rest.starts_with(lines)) tmsg("Found excess lines in old version\n");
        break;
    }
    version++;
    const std::string head =
        str_format("# This file is automatically generated by %s - don't modify it\n"
                   "# If you want to modify phrases in here, modify \"%s\" instead\n"
                   "xlt_name %s\nxlt_version %d\n",
                   kalto_program_name().c_str(), file_lang(name + ".txt").c_str(), name.c_str(), version);
    const std::string new_path = path + "new";
    if (!file_replace(path, head + lines, {.temp_path = new_path})) {
        emsg("Can't write to %s\n", new_path.c_str());
        return 0;
    }
    tmsg("Created new version of [%s]\n", path.c_str());
    return version;
}

// ---- The phrase file

// Every printf directive of a text as it is written, such as "%5d"; "%%" is none.
std::vector<std::string_view> directives_of(std::string_view text) {
    std::vector<std::string_view> directives;
    for (size_t start = text.find('%'); start != text.npos; start = text.find('%')) {
        // Skips flags, width, precision and length, so the first other character ends the
        // directive: "%5d" is taken whole, and "50% off" yields "% o". A percent sign with no such
        // character after it runs to the end of the text.
        const size_t last = text.find_first_not_of("-+ #0123456789.*hl", start + 1);
        const std::string_view directive = text.substr(start, last == text.npos ? last : last + 1 - start);
        if (directive != "%%") directives.push_back(directive);
        // The whole directive is dropped, including both signs of "%%"; otherwise the second sign
        // would start a directive of its own. The views in the result point into the caller's text
        // and must not outlive it.
        text.remove_prefix(start + directive.size());
    }
    return directives;
}

// True when the translation has no directives, or has the same ones as the English, spelled alike
// and in the same order. "%d" for "%5d" gives false. Leaving all of them out is accepted, since
// printf ignores surplus arguments. The answer is stored with the phrase.
bool safe_as_format(std::string_view english, std::string_view translation) {
    const auto directives = directives_of(translation);
    return directives.empty() || directives == directives_of(english);
}

// One pass over a phrase file.
struct phrase_reading {
    int index;  // of the language
    std::string path;
    // Grows as rule lines are met and is applied to each translation when that is read, so a rule
    // affects only the translations below it.
    word_rules rules;
    int line_number = 0;
    int errors = 0;
    std::string phrase;  // waits for its translation; empty: none does
    // Set by the phrase line and used when its translation arrives, one or more lines later.
    bool for_client = false;
    // The body of the client's file, in the order of the phrase file. update_client_file compares
    // it as a whole, so moving entries about also makes a new version.
    std::string client_lines;
};

// Warns without counting, for things that leave the file valid; report_error also makes
// read_phrase_file return false.
void report(const phrase_reading& file, const char* what, std::string_view text) {
    wmsg("In %s, line %d, %s [%s]\n", file.path.c_str(), file.line_number, what, std::string(text).c_str());
}

void report_error(phrase_reading& file, const char* what, std::string_view text) {
    report(file, what, text);
    file.errors++;
}

// A translation of "Sun" or "Jan" wins over the name that the data file gives.
void rename_if_listed(std::span<const char* const> english, std::span<std::string> names, const std::string& phrase,
                      const std::string& translation) {
    const auto found = std::ranges::find(english, phrase);
    // The English names and the language's names share their order, so the position in one serves
    // for the other. The match is exact: a phrase "Sunday" does not rename "Sun".
    if (found != english.end()) names[found - english.begin()] = translation;
}

void store_translation(phrase_reading& file, const std::string& phrase, const std::string& translation) {
    language& lang = lang_table_at(file.index);
    // The first translation of a phrase stays. A repeat counts as an error and leaves before it
    // can change a day name or add a second line for the client.
    if (!lang.phrases.try_emplace(phrase, lang_phrase{translation, safe_as_format(phrase, translation)}).second)
        return report_error(file, "translation text encountered a second time - ignoring", phrase);
    dmsg("Lang Adding %d [%s]=[%s]\n", file.index, phrase.c_str(), translation.c_str());
    rename_if_listed(short_day_names, lang.weekdays, phrase, translation);
    rename_if_listed(short_month_names, lang.months, phrase, translation);
    // lang_translation_valid accepts a translation without any percent sign, so the loss is
    // pointed out here. It is only a warning: the translation is already stored and the error
    // count does not change.
    if (str_contains(phrase, "%") && !str_contains(translation, "%") && ini_true(setting::lang_errors) &&
        ini_true(setting::lang_warnings))
        wmsg("In %s, line %d, translation of \"%s\" to \"%s\" removes all %% signs.\n", file.path.c_str(),
             file.line_number, phrase.c_str(), translation.c_str());
    if (file.for_client) file.client_lines += client_line(phrase, translation);
}

void read_translation(phrase_reading& file, std::string_view text) {
    // The phrase is used up whatever becomes of this line, so a second translation line under it
    // finds none and is reported.
    const std::string phrase = std::exchange(file.phrase, "");
    std::string translation = replace_word_check(file.rules, text);
    if (phrase.empty())
        return report_error(file, "translation text has no text to translate from - ignoring", translation);
    // The language build must know every phrase of the previous release, translated or not.
    if (translation.empty() || (translation == phrase && !lang_is_building())) return;
    // A lone "!" asks for an empty translation. It is handled after the test for emptiness,
    // because a bare ":" means that the phrase is not translated yet.
    if (translation == "!") translation.clear();
    if (lang_translation_valid(phrase, translation)) return store_translation(file, phrase, translation);
    // With lang_warnings off, a rejected translation is dropped without a message and without
    // counting as an error.
    if (!ini_true(setting::lang_warnings)) return;
    emsg("In %s, line %d, translation of \"%s\" to \"%s\" changes the number or characters following %% signs - "
         "ignoring\n",
         file.path.c_str(), file.line_number, phrase.c_str(), translation.c_str());
    file.errors++;
}

void read_phrase_line(phrase_reading& file, std::string_view line) {
    constexpr std::string_view rule_with_case = "replace_word_match_case ", rule = "replace_word ";
    // Of "##" one sign is removed and the line is then read as an entry, while a single "#" makes
    // a comment. A line of up to 12 blanks is skipped as well; a longer one goes on and is
    // reported as invalid.
    if (line.starts_with("##"))
        line.remove_prefix(1);
    else if (line.starts_with('#') || (line.size() <= max_blank_line && str_trim(line, " ").empty()))
        return;
    if (line.starts_with(rule_with_case)) return replace_word_add(file.rules, line.substr(rule_with_case.size()), true);
    if (line.starts_with(rule)) return replace_word_add(file.rules, line.substr(rule.size()), false);

    // Strips the usage letters up to the colon. "SC:Hello" leaves ":Hello" and the letters "SC",
    // so it is a phrase; ":Hallo" has no letters and is the translation of the phrase before it.
    const std::string_view rest = str_trim_left(line, lang_usage_letters);
    if (!rest.starts_with(':')) return report_error(file, "invalid line (ignoring)", rest);
    const std::string_view letters = line.substr(0, line.size() - rest.size());
    // The language build compares phrases in the form in which the files hold them.
    std::string text = lang_is_building() ? std::string(rest.substr(1)) : slash_decode(rest.substr(1));
    if (letters.empty()) return read_translation(file, text);
    // A new phrase while one still waits means that the earlier one had no translation line. This
    // is a warning and no error.
    if (!file.phrase.empty()) report(file, "no translation found for", file.phrase);
    file.phrase = std::move(text);
    file.for_client = str_contains(letters, "C");
}

// False when the file cannot be read or has errors. A test reads the working directory and writes nothing.
bool read_phrase_file(int index, const std::string& path, bool is_test) {
    language& lang = lang_table_at(index);
    line_reader lines(path);
    if (!lines.is_open()) {
        wmsg("Can't open [%s] (%s)\n", path.c_str(), strerror(errno));
        return false;
    }
    // Takes the separator and the clock from the language, so the data file must have been read by
    // now.
    phrase_reading file = {.index = index, .path = path, .client_lines = client_time_lines(lang)};
    // Added before the first line is read, so these rules reach all translations of the file,
    // unlike rules written inside it.
    if (equal_nocase(lang.name, "English"))
        for (const std::string& value : ini_multi(setting::english_replace_words))
            replace_word_add_setting(file.rules, value);
    while (const auto line = lines.next()) {
        file.line_number++;
        read_phrase_line(file, str_trim_right(*line, "\r"));
    }
    // A read that breaks off leaves here, before the client's file is touched, so that a partial
    // list cannot replace a full one. Errors in single entries do not prevent the update.
    if (lines.failed()) return false;
    // The build holds its texts with their escapes, which no client may get.
    if (!is_test && !lang_is_building()) lang.client_version = update_client_file(lang.name, file.client_lines);
    if (file.errors > 0)
        wmsg("%d errors found in %s\n", file.errors, path.c_str());
    else if (is_test)
        pmsg("No errors found in %s\n", path.c_str());
    return file.errors == 0;
}

bool lang_do_init(int index, bool is_test) {
    const lang_scope scope(index);  // the define files may ask for the program's name, which is a phrase
    language& lang = lang_table_at(index);
    // A test takes both files from the lang directory below the working directory, whereas a
    // normal load takes them from where file_lang points.
    const std::string stem = is_test ? "lang/" + lang.name : file_lang(lang.name);
    lang_init_file(lang, stem + ".dat");
    // The result is kept rather than acted on at once, so the template sets are loaded even when
    // the phrase file has errors.
    const bool faultless = read_phrase_file(index, stem + ".txt", is_test);
    lang_init_tpl_sets(lang);
    return faultless;
}

}  // namespace

std::string slash_decode(std::string_view text) {
    std::string decoded;
    for (size_t i = 0; i < text.size(); i++) {
        // A backslash followed by an unknown letter, or one at the very end, is no escape and is
        // copied as it stands. After a known escape both characters are passed over, so the text
        // \\n becomes a backslash and an n and not a line break.
        const size_t escape = text[i] == '\\' && i + 1 < text.size() ? escape_letters.find(text[i + 1]) : text.npos;
        decoded += escape == text.npos ? text[i] : escaped_characters[escape];
        if (escape != text.npos) i++;
    }
    return decoded;
}

std::string slash_encode(std::string_view text) {
    std::string encoded;
    for (const char c : text) {
        // A quotation mark is left bare although slash_decode accepts it with a backslash.
        // Decoding an encoded text gives back the original, but encoding a decoded one may lose
        // the backslash before a quote.
        const size_t escape = c == '"' ? text.npos : escaped_characters.find(c);
        if (escape == text.npos)
            encoded += c;
        else
            encoded += {'\\', escape_letters[escape]};
    }
    return encoded;
}

// Compares only the character after each percent sign, and the number of signs. "%s of %d" for "%d
// of %s" fails at the first sign, as s is not d. The full directives, widths included, are
// compared in safe_as_format. A translation without percent signs passes, and with lang_errors off
// everything does.
bool lang_translation_valid(std::string_view english, std::string_view translation) {
    if (!str_contains(translation, "%") || !ini_true(setting::lang_errors)) return true;
    for (;;) {
        const text_halves wanted = str_cut(english, '%'), given = str_cut(translation, '%');
        // When one text runs out of percent signs the other must have run out too, or the counts
        // differ.
        if (!wanted.found || !given.found) return wanted.found == given.found;
        const std::string_view next = wanted.after.substr(0, 1);
        // A percent sign before a blank or "<" in the English is ordinary text, as in "100% sure",
        // so the translation may go on as it likes.
        if (next != given.after.substr(0, 1) && next != " " && next != "<") return false;
        if (wanted.after.empty() || given.after.empty()) return true;
        // Steps over the character after the sign, so that the second half of "%%" is not counted
        // as a new sign.
        english = wanted.after.substr(1);
        translation = given.after.substr(1);
    }
}

void lang_init() {
    lang_init_do(ini_get(setting::languages));
}

void lang_init_do(std::string_view list) {
    std::vector<std::string> names = names_of(list, lang_max_languages);
    lang_free();
    if (names.empty()) {
        wmsg("No languages specified in config setting \"languages\" - defaulting to English\n");
        names = {"English"};
    }
    lang_table_reset(names);
    // The result of each load is not used here: a language with errors keeps its place, and so the
    // numbers of the languages match the list.
    for (int index = 0; index < lang_num_languages(); index++) {
        tmsg("Initialising language %d (%s)\n", index, names[index].c_str());
        lang_do_init(index, false);
    }
    // The first language of the list is the current one after loading.
    lang_set_num(0);
}

// The table is not left empty: one entry named English remains, without its files being read, so
// that there is still a current language.
void lang_free() {
    imsg("lang_free()\n");
    lang_table_reset({"English"});
    imsg("lang_free() done\n");
}

bool lang_test_file(std::string_view name) {
    // Replaces the whole table by this one language. Whatever was loaded before is gone, and
    // lang_init is needed before normal use.
    lang_table_reset({std::string(name)});
    pmsg("Testing Language %s...\n", lang_current().c_str());
    return lang_do_init(0, true);
}

bool lang_test_all() {
    constexpr std::string_view extension = ".txt";
    std::vector<std::string> paths = wild_find("lang/*.txt").names;
    std::ranges::sort(paths);
    // Finding no files at all counts as a failure.
    bool faultless = !paths.empty();
    for (const std::string& path : paths) {
        std::string_view name = lib_file_name(path);
        name.remove_suffix(extension.size());
        // Each file is tested even after an earlier one has failed, so one run shows the errors of
        // all. The file named Blank is passed over.
        if (name != "Blank" && !lang_test_file(name)) faultless = false;
    }
    return faultless;
}

int lang_current_client_version() {
    return lang_table_current().client_version;
}

std::string lang_current_cl_file() {
    return file_lang(lang_current() + ".cl");
}

std::string lang_current_cl_license_file() {
    // With the agreement turned off the client gets an empty file, which is made on first use and
    // then reused. If it cannot be made, the search goes on to the real licence.
    if (!ini_true(setting::show_client_license_agreement)) {
        std::string blank = file_work("blank.txt");
        if (lib_exists(blank) || file_replace(blank, "")) return blank;
    }
    // The language's own copy is one that the language build writes; without it the English
    // original serves.
    const std::string own = file_lang(lang_current() + ".license");
    return lib_exists(own) ? own : file_lang("original/English.license");
}

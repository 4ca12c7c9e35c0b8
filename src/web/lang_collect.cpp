// Where the language build looks for phrases. The order of the search is the order of the phrase files.
#include <algorithm>

#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "web/changes.h"
#include "web/lang_phrases.h"
#include "web/lang_table.h"

namespace {

// Names that reach the translator from settings and stored records.
constexpr const char* server_names[] = {
    "Parlevo",          "Zelvik",      "None",           "Standard Users", "Advanced Users",
    "Restricted Users", "Power Users", "Administrators", "Admin",          "Administrator",
    "Nobody",           "Standard",    "Blue",           "Today",          "Yesterday",
};

// The desktop client's names for other networks, and for its colour schemes.
constexpr const char* client_names[] = {
    "ICQ",        "ICQ Number",     "ICQ Password", "MSN",      "MSN Name",        "MSN Password", "Yahoo!",
    "Yahoo Name", "Yahoo Password", "AIM (AOL)",    "AIM Name", "AIM Password",    "Green & Pink", "Orange",
    "Army",       "Aqua",           "Blues",        "Pink",     "Grey and Yellow", "Lilac",        "Maple",
    "Rainy Day",  "Chocolate",      "Rainbow",      "Earthy",   "Custom",
};

// Files with one of these in their path come last, so that a translator meets the commonest phrases first.
constexpr std::string_view second_pass_files[] = {"chan.c", "changes.c", "cmd.c",  "cmd_",      "group.c",
                                                  "item.c", "icq.c",     "icqm.c", "djabber.c", "nntp.c"};

// Sorted, so that two builds of one tree give the same files. Generated pages, in "cache", are left out.
std::vector<std::string> files_under(const std::string& directory, const std::string& pattern) {
    if (!lib_is_dir(directory)) return {};
    std::vector<std::string> paths = wild_find(directory + "/" + pattern).names;
    for (const std::string& below : wild_find_dir(directory + "/*").names) {
        std::erase(paths, below);
        if (lib_file_name(below) != "cache") std::ranges::move(files_under(below, pattern), std::back_inserter(paths));
    }
    std::ranges::sort(paths);
    return paths;
}

using file_scanner = void (*)(phrase_list& list, const std::string& file, std::string_view text, phrase_use use);

void lang_build_files_do(phrase_list& list, const std::string& directory, const std::string& pattern, file_scanner scan,
                         phrase_use use) {
    std::vector<std::string> paths = files_under(directory, pattern);
    std::stable_partition(paths.begin(), paths.end(), [&](std::string_view path) {
        path.remove_prefix(directory.size());
        return std::ranges::none_of(second_pass_files, [&](std::string_view part) { return str_contains(path, part); });
    });
    for (const std::string& path : paths)
        if (const auto text = lib_file_read(path)) scan(list, path, *text, use);
}

void add_sources(phrase_list& list, const std::string& directory, phrase_use use) {
    for (const char* pattern : {"*.cpp", "*.h"}) lang_build_files_do(list, directory, pattern, lang_scan_source, use);
}

void add_templates(phrase_list& list, std::string_view tree, const std::string& pattern, phrase_use use) {
    lang_build_files_do(list, file_root(tree), pattern, lang_scan_template, use);
}

void add_text(phrase_list& list, std::string_view text, phrase_use use = phrase_use::server) {
    lang_phrase_add(list, slash_encode(text), use);
}

// The lines "<field>_name title" and "<field>_help text". Built-in titles carry lang_mark in the source.
void add_user_fields(phrase_list& list) {
    for (line_reader lines(file_root("user_fields.eg")); const auto line = lines.next();) {
        const text_halves setting = str_cut(*line, ' ');
        if (!line->starts_with('#') && (setting.before.ends_with("_name") || setting.before.ends_with("_help")))
            add_text(list, setting.after);
    }
}

// The lines "<number> name".
void add_group_categories(phrase_list& list) {
    for (line_reader lines(file_root("group_categories.dat")); const auto line = lines.next();)
        if (str_to_int(*line) > 0) add_text(list, get_word(*line, 1));
}

void lang_add_custom_phrases(phrase_list& list) {
    for (const char* name : server_names) add_text(list, name);
    for (const char* name : client_names) add_text(list, name, phrase_use::client);
    add_text(list, ini_get_default(setting::brand_text));
    add_user_fields(list);
    changes_init();
    changes_lang_do([&](const std::string& text) { add_text(list, text, phrase_use::help); });
    add_group_categories(list);
    for (const std::string& sound : files_under(file_root("sounds"), "*.wav")) add_text(list, lib_file_name(sound));
}

void lang_do_tips(phrase_list& list) {
    for (line_reader lines("cl/TipsSource.txt"); const auto line = lines.next();)
        lang_phrase_add(list, std::string(*line), phrase_use::client);
}

}  // namespace

phrase_list lang_collect() {
    phrase_list list;
    pmsg("Parsing C Files...\n");
    add_sources(list, "src", phrase_use::server);
    lang_add_custom_phrases(list);
    pmsg("Parsing Email Files...\n");
    add_templates(list, "email", "email*.txt", phrase_use::server);
    pmsg("Parsing Template Files...\n");
    add_templates(list, "tpl", "*", phrase_use::web);  // scripts and define files hold phrases too
    add_templates(list, "pages", "*.htm", phrase_use::web);
    pmsg("Parsing Client Template Files...\n");
    add_templates(list, "tplzk", "*.htm", phrase_use::client_template);
    pmsg("Parsing Help Files...\n");
    add_templates(list, "help", "*.htm", phrase_use::help);
    pmsg("Parsing Client Files...\n");
    add_sources(list, "cl", phrase_use::client);
    lang_do_tips(list);
    return list;
}

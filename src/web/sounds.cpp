/*
 * Keeps the list of sound files and, for each language, their translated names, and turns a
 * requested name back into a path. Everything rests on position: entry i of each list of names
 * belongs to entry i of the paths. sounds_init builds all lists together, and the other functions
 * only read them.
 */
#include "web/sounds.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "base/dir.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "web/lang.h"

namespace {

constexpr size_t most_sounds = 99;
constexpr std::string_view directory = "sounds/";
constexpr const char* default_file = "Default.wav";

std::vector<std::string> paths;
std::vector<std::vector<std::string>> names;  // for each language, the name of each path
// Stays 0 when the default file is not in the list, so the first sound stands in; it is an index
// only while there are sounds.
size_t default_position = 0;

std::string in_directory(std::string_view name) {
    return file_root(std::string(directory).append(name));
}

std::optional<size_t> position_of(std::string_view name, std::span<const std::string> list) {
    const auto found = std::ranges::find_if(list, [&](const std::string& each) { return equal_nocase(each, name); });
    if (found == list.end()) return std::nullopt;
    return found - list.begin();
}

}  // namespace

void sounds_init() {
    sounds_free();
    // Sorted, because the directory's own order means nothing to a user and differs between machines.
    paths = wild_find(in_directory("*.wav")).names;
    std::ranges::sort(paths);
    // Cut after sorting, so that the same 99 remain whatever order the directory gave.
    if (paths.size() > most_sounds) paths.resize(most_sounds);

    std::vector<std::string> files;
    for (const std::string& path : paths) files.emplace_back(lib_file_name(path));
    default_position = position_of(default_file, files).value_or(0);
    // The language's number is not used here: sounds_names relies on the lists being added in the
    // order of the numbers, from 0.
    lang_for_each([&](int) {
        std::vector<std::string>& translated = names.emplace_back();
        for (const std::string& file : files) translated.push_back(lang_oget(file));
    });
}

void sounds_free() {
    paths.clear();
    names.clear();
    default_position = 0;
}

// This view and those of the names hold only until the next sounds_init or sounds_free.
std::span<const std::string> sounds_paths() {
    return paths;
}

std::span<const std::string> sounds_names(int language) {
    if (language >= std::ssize(names)) return {};
    return names[language];
}

std::span<const std::string> sounds_options() {
    return sounds_names(lang_current_num());
}

std::string sounds_default() {
    const std::span<const std::string> options = sounds_options();
    return options.empty() ? "" : options[default_position];
}

std::string sound_real_name(std::string_view name) {
    if (name.starts_with(directory)) name.remove_prefix(directory.size());
    // Only from this directory: the installation's other ".dat" files hold its users.
    if (str_contains(name, ".dat") && outside_path_ok(name)) return in_directory(name);

    // The current language goes first, since one name may mean different sounds in two languages.
    // A match gives a path from the list, never one built from the request: "sounds/Bell.wav" is
    // sought as "Bell.wav", in any case of letters, and the path at its position is returned.
    if (const auto position = position_of(name, sounds_options())) return paths[*position];
    for (const std::vector<std::string>& language : names)
        if (const auto position = position_of(name, language)) return paths[*position];
    // Also reached by a ".dat" name that failed the path test and is no sound's name. The path is
    // built without looking whether the file exists.
    return in_directory(default_file);
}

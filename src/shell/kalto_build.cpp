// kalto_build.cpp: keeps the generated files (client downloads, sound piles, help pages) as new as their sources.
#include <algorithm>

#include "admin/cmd_help.h"
#include "admin/unpile.h"
#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "client/winclient.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/vars.h"
#include "shell/shell.h"
#include "shell/site_vars.h"
#include "web/lang.h"
#include "web/sounds.h"
#include "web/tpl_path.h"

namespace {

// Nothing that the build writes may match one of these, or every start would build again.
constexpr const char* source_patterns[] = {
    "client/client_header.dat",
    "client/*.zip",
    "client/*.gif",
    "client/*.jpg",
    "client/*.bmp",
    "client/*.ico",
    "client/ColorSchemes.default",
    "client/*.ini",
    "client/*.ini0",
    "client/*.ini1",
    "client/*.add",
    "certificate_*.pem",
    "changes.txt",
    "smileys.txt",
    "lang/*.txt",
    "lang/*.dat",
    "lang/*.license",
    "sounds/*.wav",
};

// A directory that an installation does without is no error.
std::vector<std::string> matches_of(const std::string& pattern) {
    if (!lib_is_dir(pattern.substr(0, pattern.rfind('/') + 1))) return {};
    return wild_find(pattern).names;
}

time_t newest_source_time() {
    time_t newest = lib_last_file_time({ini_file(), file_define("std_define.txt"), file_define("define.txt")});
    for (const char* pattern : source_patterns)
        newest = std::max(newest, lib_last_file_time(matches_of(file_root(pattern))));
    return std::max(newest, kalto_check_files_recursive(file_root("help"), "*"));
}

void build_all() {
    imsg("Building Windows Client, Sound, and Language Files...\n");
    tmsg("Building Windows Client Files...\n");
    winclient_create();
    tmsg("Done building Windows Client Files\n");
    dmsg("Building Sound Files...\n");
    sounds_build();
    dmsg("Building Language Files...\n");
    lang_set_tpl_vars(set_language_vars);
    cmd_generate_help_files();
    imsg("Done building Windows Client, Sound, and Language Files\n");
}

}  // namespace

// Builds when the newest source is later than vars.files_built, when the help cache is gone, when
// the client is unbuilt, or when forced. True means that a build was made.
bool kalto_build_files(bool forced) {
    lang_set_num(0);
    const time_t now = time_now();
    // A stored date ahead of the clock, as after the clock was set back, would hide changed
    // sources until that date had passed.
    vars.files_built = std::min(vars.files_built, now);
    time_t newest = std::min(newest_source_time(), now);
    if (!lib_exists(file_root("help/cache"))) {
        imsg("Help cache files don't exist - rebuilding\n");
        // Moves the date past the last build so that the test below fails: with files_built at
        // 1000 and the newest source at 900, newest becomes 1002.
        newest = std::max(newest, vars.files_built + 2);
    }
    // A package that was copied with its old date is no newer than the last build.
    if (newest <= vars.files_built && !winclient_is_unbuilt()) {
        if (!forced) {
            tmsg("Don't need to rebuild client files\n");
            // build_all sets these variables too; as it is skipped here, they would otherwise be
            // missing from this run.
            lang_set_tpl_vars(set_language_vars);
            return false;
        }
        pmsg("Don't need to build files, but doing it anyway\n");
    }
    build_all();
    // The date of the newest source, not of the build: a source that is saved while the build runs
    // is newer than this and is caught by the next call.
    vars.files_built = newest;
    vars_save();
    return true;
}

time_t kalto_check_files_recursive(const std::string& directory, const std::string& pattern) {
    // Only directories are left out; a file called cache or with a leading dot still counts. The
    // build fills help/cache, so its date must not count, or one build would call for another.
    const auto is_left_out = [](std::string_view path) {
        const std::string_view name = lib_file_name(path);
        return (name.starts_with('.') || name == "cache") && lib_is_dir(std::string(path));
    };
    if (!lib_is_dir(directory)) return 0;
    dmsg("check_recursive(%s,%s)\n", directory.c_str(), pattern.c_str());
    std::vector<std::string> matches = wild_find(directory + "/" + pattern).names;
    dmsg("found=%d\n", int(matches.size()));
    std::erase_if(matches, is_left_out);
    time_t newest = lib_last_file_time(matches);
    // The pattern does not limit the descent: a directory that is not left out is walked, and its
    // own date counts, as it changes when a file is added or removed.
    for (const std::string& below : wild_find_dir(directory + "/*").names)
        if (!is_left_out(below))
            newest = std::max({newest, lib_file_time(below), kalto_check_files_recursive(below, pattern)});
    return newest;
}

bool sounds_build() {
    sounds_init();
    const std::span<const std::string> paths = sounds_paths();
    bool all_written = true;
    lang_for_each([&](int language) {
        std::vector<pile_entry> entries;
        // Path and name are paired by index, so sounds_names must have an entry for each path in
        // every language.
        for (size_t i = 0; i < paths.size(); i++) entries.push_back({paths[i], sounds_names(language)[i]});
        // With &= pile_files is called for the other languages even after one has failed, while
        // the result stays false.
        all_written &= pile_files(file_root("sounds/" + lang_name(language) + ".dat"), entries);
    });
    return all_written;
}

// lang_tools.h: the command line's tools for language files: test, build and upgrade. Each runs once in a process
// of its own and reports on the console; the installer also calls the upgrade.
#pragma once

#include <string>
#include <string_view>

// -langtest: loads lang/<name>.dat and .txt of the working directory and reports every fault; true when none.
bool lang_test_file(std::string_view name);
bool lang_test_all();  // every lang/*.txt but the blank one

// -langbuild, -langbuild_one, -langbuildall: collects every phrase of the sources under the working directory and of
// the installation's templates, and writes fresh phrase files into its lang_out/. New phrases also go on pages of
// page_size bytes for machine translation. one_only, unless 0, is the only variant to write. The result is the exit
// status: the number of files that could not be written or whose machine translation does not fit.
int lang_build(int page_size, bool english_only, int one_only);
void lang_build_test();   // -langbuildtest
bool lang_is_building();  // phrases are then loaded as the files hold them, escapes and all

// -lang_upgrade: appends the phrases of a new English file to every phrase file that the pattern matches and lacks
// them; the former file stays as <file>.old. With replace_untranslated, entries that were never translated take the
// new file's wording. False when the new file cannot be read or one of the others could not be upgraded.
bool lang_upgrade(const std::string& new_file, const std::string& pattern, bool replace_untranslated);
void lang_upgrade_test();  // upgrades the installation's lang/*.txt from lang/original/English.txt

// The language variants that the build knows, by number.
std::string_view mod_function_fname(int variant);        // its name; "original/English" for an unknown number
std::string_view lang_known_tag(std::string_view name);  // "de" for "Deutsch(German)"; "" for a name that is not known
int lang_mod_first();                                    // the range of those that a distribution may bring
int lang_mod_last();
int lang_is_mod(std::string_view file_name);  // the number of a machine-translated language's file, else 0

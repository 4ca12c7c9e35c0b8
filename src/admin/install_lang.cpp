// The language files of an installation (declared in install_data.h). lang/original/ holds those of the last release,
// which tell whether the site has edited its own.
#include "admin/install_data.h"
#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/safe_file.h"
#include "web/lang_tools.h"

namespace {

// Line ends do not count.
bool lib_compare_files(const std::string& a, const std::string& b) {
    line_reader one(a), other(b);
    for (bool same = one.is_open() && other.is_open(); same;) {
        const auto line = one.next();
        same = line == other.next();
        if (!line) return same && !one.failed() && !other.failed();
    }
    return false;
}

void install_lang_to(install_run& run, const std::string& directory, bool verbose, existing old) {
    std::vector<std::string> languages = {"English", "Blank"};
    for (int n = lang_mod_first(); n <= lang_mod_last(); n++)
        if (const std::string name(mod_function_fname(n)); lib_exists(name + ".txt")) languages.push_back(name);
    for (const std::string& language : languages) {
        if (verbose) pmsg("Installing %s/%s.txt\n", run.in(directory).c_str(), language.c_str());
        for (const char* ending : {".dat", ".txt", ".license"})
            if (language == "English" || lib_exists(language + ending)) do_copy(run, language + ending, directory, old);
    }
}

}  // namespace

// The unedited files are renewed before their originals are, so that a run that is cut short leaves none looking edited
// for good.
void install_lang(install_run& run) {
    const std::string originals = run.in("lang/original/");
    lib_mkdir(originals);
    std::vector<std::string> edited;
    for (const std::string& live : wild_find(run.in("lang/*.txt")).names) {
        const std::string name(lib_file_name(live));
        if (!lib_exists(name) || !lib_compare_files(originals + name, live)) {
            edited.push_back(live);
            continue;
        }
        pmsg("Replacing unchanged language file %s/%s with new version\n", run.in("lang").c_str(), name.c_str());
        const size_t failures = run.failed.size();
        do_copy(run, name, "lang", existing::replaced);
        if (run.failed.size() > failures) return;
    }

    install_lang_to(run, "lang/original", true, existing::replaced);
    for (const std::string& live : edited) {
        const std::string name(lib_file_name(live));
        const bool has_own = lang_is_mod(name) && lib_exists(originals + name);
        run.check(lang_upgrade(originals + (has_own ? name : "English.txt"), live, false),
                  "adding the new phrases to lang/" + name);
    }
    install_lang_to(run, "lang", false, existing::kept);
}

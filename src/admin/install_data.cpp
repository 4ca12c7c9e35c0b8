#include "admin/install_data.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "admin/unpile.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "base/safe_file.h"

namespace {

using enum existing;

constexpr mode_t program_mode = 0700;
constexpr int last_client_icon = 20;

existing replaced_if(bool replace) {
    return replace ? replaced : kept;
}

// ---- Sets

std::string live_or_original(const std::string& set, bool replace) {
    return replace ? set : set + "/Original";
}

bool install_set(install_run& run, const std::string& pile, const std::string& directory, bool also_original) {
    return install_backup_dir(run, directory) &&
           run.check(unpile2(pile, run.in(directory), also_original), "unpacking " + pile);
}

bool install_pages(install_run& run, const std::string& set, bool replace) {
    if (!install_set(run, set + ".dat", live_or_original(set, replace), replace)) return false;
    install_log_changes(run, set);
    return true;
}

// ---- Loose files

// A line of files.txt is a code and a path; the source is the path's last name.
void install_listed_files(install_run& run) {
    line_reader lines("files.txt");
    while (const auto line = lines.next()) {
        const text_halves entry = str_cut(*line, ' ');
        const int code = str_to_int(entry.before);
        if (entry.after.empty() || code < 1 || code > 8 || code == 3 || code == 4) continue;
        const std::string name(entry.after);
        if (!run.check(outside_path_ok(name), "refusing " + name + ", which is outside the installation")) continue;
        do_copy2(run, std::string(lib_file_name(name)), name, replaced_if(code % 2 == 0),
                 code >= 7 ? std::optional(program_mode) : std::nullopt);
    }
    run.check(!lines.failed(), "reading files.txt");
}

struct fixed_file {
    const char *source, *name;
    existing old;
    bool is_optional = false;  // a distribution need not bring it
    std::optional<mode_t> mode = {};
};

constexpr fixed_file fixed_files[] = {
    {"add_users.txt", "add_users.txt", kept},
    {"license.txt", "license.txt", replaced},
    {"changes.txt", "changes.txt", replaced},
    {"res.dat", "res.dat", replaced, true},
    {"slaves.dat", "slaves.dat", kept, true},
    {"smileys.txt", "smileys.txt", kept},
    {"smileys.txt", "smileys.default", replaced},
    {"user_fields.eg", "user_fields.dat", kept},
    {"user_fields.eg", "user_fields.default", replaced},
    {"group_categories.dat", "group_categories.dat", kept},
    {"request.cnf", "request.cnf", replaced, true},
    {"make_req.cmd", "make_req.cmd", replaced, true},
    {"sslreq.exe", "sslreq.exe", replaced, true},
    {"email_password_old.txt", "email/email_password_old.txt", kept},
    {"email_password_new.txt", "email/email_password_new.txt", kept},
    {"test.htm", "pages/test.htm", kept},
    {"test2.htm", "include/test2.htm", kept},
    {"read.me", "read.me", replaced},
    {"parlevo.cgi", "parlevo.cgi", replaced, true, S_ISUID | S_ISGID | 0755},
    {"parlevofts", "parlevofts", replaced, false, program_mode},
    {"parlevodns", "parlevodns", replaced, false, program_mode},
    {"parlevowatch", "parlevowatch", replaced, false, program_mode},
};

// An icon that the site has changed stays.
void icon_upgrade(install_run& run, int n) {
    const std::string icon = str_format("icon%d.ico", n);
    if (!lib_file_compare(run.in("client/" + icon), str_format("icon%d_old.ico", n))) return;
    pmsg("client/icon%d.ico hasn't changed from old version - replacing with new version\n", n);
    do_copy(run, icon, "client", replaced);
}

// All of it is optional: our own distribution brings no desktop client.
void install_client_files(install_run& run) {
    pmsg("Installing Windows Client Download...\n");
    lib_mkdir(run.in("client/"));
    do_xcopy2(run, "./*.zip", "client", false, replaced);
    do_xcopy2(run, "./*.ico", "client", false, kept);
    for (int n = 0; n <= last_client_icon; n++) icon_upgrade(run, n);
    if (const std::string schemes = "ColorSchemes.default"; lib_exists(schemes)) {
        const std::string original = "client/ColorSchemes.original";
        do_copy(run, schemes, "client",
                replaced_if(lib_file_size(run.in(original)) == lib_file_size(run.in("client/" + schemes))));
        do_copy2(run, schemes, original, replaced);
    }
    do_xcopy2(run, "./Parlevo.ini", "client", false, replaced);
    imsg("Installed Windows Client Download\n");
}

// ---- What no release brings

// `file` is in the backup, and the new release has none in its place. A page that the old one brought has been dropped,
// and one that stands in for another, in a language or template set, was made for the old styles and scripts. Pictures
// do no harm, and settings may name them.
bool is_sites_own(const install_run& run, std::string_view set, const std::filesystem::path& file) {
    if (set == "img") return true;
    const std::string name = file.filename();
    if (lib_exists(file.parent_path() / "Original" / name)) return false;
    return set != "tpl" || !lib_exists(run.in("tpl/Original/" + name));
}

void return_own_file(install_run& run, std::string_view set, const std::filesystem::path& file, const std::string& name,
                     bool is_elsewhere) {
    const std::string path = run.in(name);
    std::error_code failure;
    lib_mkdir(path);
    if (lib_is_symlink(file))
        std::filesystem::copy_symlink(file, path, failure);
    else if (!lib_is_file(file) || access(file.c_str(), R_OK) != 0)
        return;  // root may not read it for its owner; what cannot be read is of no use to the server either
    else if (is_elsewhere)
        std::filesystem::create_symlink(file, path, failure);
    // Pictures may be more than the disk can hold twice. Pages are copied: editing one would change the backup too.
    else if (set != "img" || link(file.c_str(), path.c_str()) != 0)
        do_copy2(run, file, name, kept);
    run.check(!failure, "linking " + name);
}

void return_own_files(install_run& run, const std::string& set, const std::string& backup) {
    // A site may keep a set elsewhere, say its pictures on a larger disk. Then only the link to it is in the backup.
    const bool is_elsewhere = lib_is_symlink(backup);
    std::error_code unreadable;
    const std::string top(
        is_elsewhere ? str_trim_right((run.dest / std::filesystem::read_symlink(backup, unreadable)).string(), "/")
                     : backup);
    std::filesystem::recursive_directory_iterator each(top, std::filesystem::directory_options::skip_permission_denied,
                                                       unreadable);
    for (; each != end(each); each.increment(unreadable)) {
        const std::filesystem::path& file = each->path();
        const std::string name = set + file.string().substr(top.size());
        const bool is_link = lib_is_symlink(run.in(name));  // nothing is written where it leads
        if (file.filename() == "Original" || name == "help/cache" || is_link) each.disable_recursion_pending();
        if (!is_link && !lib_exists(run.in(name)) && is_sites_own(run, set, file))
            return_own_file(run, set, file, name, is_elsewhere);
    }
    run.check(!unreadable || unreadable == std::errc::no_such_file_or_directory, "reading " + backup);
}

}  // namespace

void install_templates(install_run& run, bool replace) {
    pmsg("Installing Template Files...\n");
    const size_t failures = run.failed.size();
    install_pages(run, "tpl", replace);
    install_set(run, "tpl_blue.dat", "tpl/Blue", replace);
    install_pages(run, "tplzk", true);
    // Styles and scripts belong to their pages. files.txt brings those that are missing.
    if (replace)
        for (const char* directory : {"css", "js"}) install_backup_dir(run, directory);
    if (run.failed.size() == failures)
        imsg("Installed Template Files\n");
    else
        pmsg("Install Templates failed\n");
}

void install_help_files(install_run& run, bool replace) {
    pmsg("Installing Help Files...\n");
    if (install_pages(run, "help", replace))
        imsg("Installed Help Files\n");
    else
        pmsg("Install Help Files failed\n");
}

void install_images(install_run& run, bool replace) {
    pmsg("Installing Images...\n");
    if (!replace) run.check(unpile3("img.dat", run.in("img/"), false), "unpacking the new images");
    if (const std::string directory = live_or_original("img", replace); install_set(run, "img.dat", directory, true)) {
        for (const char* for_client :
             {"rating*.gif", "tick.gif", "cross.gif", "encrypted.gif", "signature.gif", "watch.gif", "ignore.gif"})
            do_xcopy2(run, run.in(directory + "/" + for_client), "client", true, replaced_if(replace));
        install_set(run, "img_uppercase.dat", "img/UPPERCASE", true);
    }
    imsg("Installed Images\n");
}

void install_ads(install_run& run, bool replace) {
    const std::string directory = live_or_original("ads", replace);
    if (!install_backup_dir(run, directory)) return;
    run.check(unpile2("img_ads.dat", run.in(directory), replace), "unpacking img_ads.dat");
    for (const char* file : {"ads.txt", "special_ad.htm", "external_ad.htm"}) do_copy(run, file, directory, replaced);
}

void install_sounds(install_run& run, bool replace) {
    pmsg("Installing Sound Files...\n");
    run.check(unpile3("sounds.dat", run.in("sounds/"), replace), "unpacking sounds.dat");
    imsg("Installed Sound Files\n");
}

void install_exe(install_run& run) {
    pmsg("Installing Program Executable (%s)...\n", "parlevosvr");
    do_copy2(run, "parlevosvr", "parlevosvr", replaced, program_mode);
}

void install_data_files(install_run& run, bool upgrade) {
    pmsg("Installing Data Files...\n");
    install_listed_files(run);
    // A site that has users already gets no default group, which would override the rights that they have.
    do_copy2(run, upgrade ? "permission_groups.eg2" : "permission_groups.eg", "permission_groups.dat", kept);
    for (const fixed_file& file : fixed_files)
        if (!file.is_optional || lib_exists(file.source)) do_copy2(run, file.source, file.name, file.old, file.mode);
    imsg("Installed Data Files\n");
    install_client_files(run);
    pmsg("Installing Languages...\n");
    install_lang(run);
    imsg("Installed Languages\n");
}

void install_return_own(install_run& run) {
    // A run that makes up for another may have found nothing left to back up.
    for (int number = std::max(run.last_backup_num, run.first_backup_num);
         number >= 0 && number >= run.first_backup_num; number--)
        for (const char* set : {"tpl", "css", "js", "help", "img"})
            return_own_files(run, set, run.in(install_backup_name(number, set)));
}

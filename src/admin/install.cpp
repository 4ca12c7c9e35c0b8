/*
 * Carries out the installation, upgrade and removal of a server as console dialogues, and holds
 * the order in which their steps run. Installing and upgrading first fix the settings file, move
 * to the distribution's directory and open the log. From there an install_run passes through the
 * steps, which gather failures in its list instead of ending the run, and that list decides the
 * outcome. Marker files in the installation tell a later run that this one did not finish, so they
 * go away after the steps have succeeded. Removal finds the installation through the settings
 * file, stops the server and then deletes.
 */
#include "admin/install.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "admin/install_control.h"
#include "admin/install_data.h"
#include "admin/install_ini.h"
#include "admin/install_prompt.h"
#include "admin/install_startup.h"
#include "base/delete_tree.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_lines.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_wrap.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/tcplib.h"
#include "core/tollmere.h"
#include "shell/shell.h"

namespace {

const std::string default_dest = "/usr/local/parlevo";
const std::string tollmere_parlevo_ini = "/usr/local/tollmere/parlevo/parlevosvr.ini";
const std::string tollmere_admin_file = "/usr/local/tollmere/admin.dat";
constexpr int kept_logs = 10;
constexpr int notice_width = 60;

// Set by begin_log and read by keep_log, which copies the file into the installation. It is empty
// when the log's directory cannot be written to.
std::string log_name;  // in the working directory

// Every text of the installer names it, and none is translated.
const char* product() {
    // The static string keeps the returned pointer valid until the program ends, so callers can
    // pass it straight to printf-style functions.
    static const std::string name = kalto_program_name();
    return name.c_str();
}

bool install_is_root() {
    return geteuid() == 0;
}

// Works on the text alone and does not follow symbolic links: "/srv/x/../parlevo/" becomes
// "/srv/parlevo". The trailing slash goes because callers append "/" and a name themselves. The
// root "/" therefore becomes an empty string, which is_fit_for_installation refuses.
std::string whole_path(const std::string& path) {
    std::error_code no_working_directory;
    const std::string whole = std::filesystem::absolute(path, no_working_directory).lexically_normal();
    return std::string(str_trim_right(whole, "/\\"));
}

// The installation that the settings file names. Never a guess: what is found may be deleted.
std::optional<std::string> installed_dest() {
    const std::string path(str_trim(lib_value_find(ini_file(), "path")));
    if (path.empty()) {
        pmsg("Error - can't find [path] in [%s]\n", ini_file().c_str());
        return {};
    }
    if (!path.starts_with('/')) {  // it would name another directory from wherever we are started
        pmsg("Error - the path [%s] in [%s] must begin with /\n", path.c_str(), ini_file().c_str());
        return {};
    }
    const std::string dest = whole_path(path);
    // One of these signs is enough. The last is the marker that make_directories leaves, so an
    // installation that broke off early is still recognised and can be completed or removed.
    for (const char* sign : {"user_fields.dat", "parlevosvr", "tpl/Original", unfinished_installation})
        if (lib_exists(dest + "/" + sign)) return dest;
    pmsg("Error - there is no installation in [%s], which [%s] names\n", path.c_str(), ini_file().c_str());
    return {};
}

// ---- The log, and what is said at the start and the end

// Another account's log would be left as it is, and refuse every line.
std::string own_log_name(const std::string& name) {
    // Without a slash in the name, rfind gives npos and adding 1 wraps to 0, so "install.log"
    // tests "." and "../parlevo_uninstall.log" tests "../.".
    const std::string directory = name.substr(0, name.rfind('/') + 1) + ".";
    if (access(directory.c_str(), W_OK) != 0) return "";
    const std::string stem = name.substr(0, name.rfind('.'));
    std::string own = name;
    struct stat old;
    // Root keeps the name as it is. For another user a foreign "install.log" leads to
    // "install1.log", then "install2.log", until a name is free or belongs to this user.
    for (int n = 1; !install_is_root() && stat(own.c_str(), &old) == 0 && old.st_uid != geteuid(); n++)
        own = str_format("%s%d.log", stem.c_str(), n);
    return own;
}

// The callers change to the distribution's directory before this, because a relative name is taken
// from the working directory.
void begin_log(const std::string& name) {
    log_name = own_log_name(name);
    imsg_init();
    imsg_setfile(log_name);
    imsg_set_enabled(true);
    imsg_set_install(true);
}

// Called after the steps have succeeded, so the installation has a directory to copy to. The flush
// comes first, as the copy would otherwise lack the lines still held in memory.
void keep_log(install_run& run, const std::string& name) {
    imsg_flush();
    if (!lib_exists(log_name)) return;  // the distribution's directory cannot be written to
    // When the installation lies in the distribution's own directory, both names can mean one
    // file. Cycling is left out then, because it would act on the very log that is to be kept.
    if (!install_same_file(log_name, run.in(name))) general_cycle_logs(run.in(name), kept_logs);
    do_copy2(run, log_name, name, existing::replaced);
    pmsg("\nAll of the above information has been saved in %s\n\n", run.in(name).c_str());
}

void banner(size_t width, const char* build_format_end, const char* title) {
    const std::string dashes(width, '-');
    pmsg("%s\n %-71s %s\n%s\n%s\n", dashes.c_str(), kalto_build_info().c_str(), build_format_end, title,
         dashes.c_str());
    pmsg(" Questions: whoever gave you this distribution\n Help with installing: read.me\n"
         " The manual: docs/manual/README.md in the installation\n%s\n",
         dashes.c_str());
}

bool version_is_valid() {
    if (kalto_check_testing()) return true;
    emsg("Invalid version - aborting installation\n");
    return false;
}

// Returns true so that a caller can end with it directly: giving up at a question counts as a
// proper end of the run. Where it should count as a failure, as in upgrade_chosen, the caller
// negates it.
bool cancel() {
    pmsg("Aborting %s installation\n", product());
    return true;
}

// Returns false for the caller to pass on. The advice depends on how far the run came: once the
// settings file exists, the upgrade can find the installation through it and complete it; before
// that, the installation has to begin again.
bool report_failures(const install_run& run, const char* what) {
    pmsg("\n\nThe %s is NOT complete. These steps failed:\n", what);
    for (const std::string& step : run.failed) pmsg("  %s\n", step.c_str());
    pmsg("\nMend the cause (is the disk full?), then ");
    if (lib_exists(ini_file()))
        pmsg("complete it by choosing the upgrade of %s\n", ini_file().c_str());
    else
        pmsg("run the installation again\n");
    // The backup is named only if it is really there, since a run may fail before it has moved a
    // page. It starts from first_backup_num because a run that was repeated several times may have
    // spread the site's files over several backups.
    if (const std::string backup = install_backup_name(run.first_backup_num, ""); lib_exists(run.in(backup)))
        pmsg("Until then keep %s and later ones. Your own pages and pictures may be nowhere else\n", backup.c_str());
    return false;
}

bool install_license_confirm() {
    pmsg("\nThe licence agreement is in the file license.txt.\n");
    return prompt_yes("Do you accept it (yes or no)");
}

// The licence is shown only after a yes to the first question, and a no to either ends the
// dialogue.
bool install_confirm(const char* verb) {
    return prompt_yes_no(str_format("Do you want to %s %s?", verb, product()), true, "") && install_license_confirm();
}

// ---- A new installation

bool install_new_already_exists(const std::string& dest) {
    pmsg("\n\n%s is already installed on this machine.\n\n", product());
    pmsg("\n\nAn existing installation of %s is already at %s/\n", product(), dest.c_str());
    pmsg("You should uninstall it using %s\n", install_script_name(dest, "uninstall").c_str());
    pmsg("or manually delete %s and %s/\n\n", ini_file().c_str(), dest.c_str());
    pmsg("For several servers on one machine, see read.me\n");
    pmsg("If you want to upgrade the existing server, choose the upgrade option at the beginning of installation.\n\n");
    return false;
}

// Itself, or whatever is there of the directories that lead to it.
bool can_be_written(const std::string& directory) {
    // Climbs to the nearest directory that exists: for /usr/local/parlevo with only /usr/local
    // present, it is /usr/local that is tested. The climb ends at the root, which has no relative
    // part left.
    std::filesystem::path there = directory;
    while (!lib_exists(there) && there.has_relative_path()) there = there.parent_path();
    // Making an entry in a directory takes both write and search permission, so one without the
    // other is not enough.
    return lib_is_dir(there) && access(there.c_str(), W_OK | X_OK) == 0;
}

// Tries /usr/local, the home directory and the parent of the working directory, in this order, and
// takes the first where a subdirectory parlevo could be made or written to. A missing HOME gives
// an empty string, which the test for a leading slash skips. If none fits, default_dest is still
// offered, and ask_dest tests the answer.
std::string likely_dest() {
    const char* home = getenv("HOME");
    for (const std::string& place : {std::string("/usr/local"), std::string(home ? home : ""), whole_path("..")})
        if (place.starts_with('/') && can_be_written(place + "/parlevo")) return place + "/parlevo";
    return default_dest;
}

std::string ask_dest() {
    const std::string likely = likely_dest();
    for (;;) {
        const std::string answer = prompt(
            likely, "Installation path (press enter to accept default)",
            str_format(
                "All %s server files will be installed to this directory, and it will be created if necessary.\n",
                product()));
        // Someone who answers "y" means the offered default, and would otherwise get a directory
        // of that name below the working directory.
        const std::string dest = whole_path(equal_nocase(answer, "y") || equal_nocase(answer, "yes") ? likely : answer);
        // At the end of the input no better answer can come, so the loop stops there even with a
        // directory that cannot be written to; is_fit_for_installation then refuses it.
        if (can_be_written(dest) || feof(stdin)) return dest;
        printf("You may not write to [%s]. Choose another directory\n", dest.c_str());
    }
}

// Takes the machine's own host name and asks only if that is empty. The array starts out zeroed
// and its last byte is kept back, so the name stays terminated even when it fills the space.
// Without a dialogue, or at the end of the input, the result may be empty.
std::string find_domain(bool interactive) {
    char host[256] = "";
    std::string domain = gethostname(host, sizeof host - 1) == 0 ? host : "";
    while (interactive && domain.empty() && !feof(stdin))
        domain = prompt(
            "", "Enter the full domain name for this host (essential)",
            str_format(
                "You must supply the full domain name of this machine. This is the name by which anyone using %s "
                "will be able to refer to this machine. It can be an IP address if you prefer.\n",
                product()));
    return domain;
}

// Who installs over SSH will open the pages from the same machine.
std::string ask_admin_from() {
    std::string likely = ini_get_default(setting::admin_from);
    const char* client = getenv("SSH_CLIENT");
    // SSH_CLIENT holds the client's address, then two ports, so the first word is the address. It
    // is added to the default only if it really is one, and the user can still change the whole
    // list.
    const std::string address = client ? get_word(client, 0) : "";
    if (isip(address)) likely += "," + address;
    return prompt(likely, "Addresses from which this server will be administered, separated by commas",
                  str_format("The administration pages of %s open only to a browser at one of these addresses. A * "
                             "stands for any text, as in 192.168.1.*. Change it later with the setting admin_from.\n",
                             product()));
}

// Web applications beside us run as nobody.
void make_directories(install_run& run) {
    lib_mkdir(run.in("work/"));
    // The marker is made before the other steps, so that a run that breaks off in any of them
    // leaves a trace. install_new removes it at the end; install_new and install_upgrade both look
    // for it at the start.
    file_create(run.in(unfinished_installation));
    run.check(lib_exists(run.in(unfinished_installation)), "making " + run.dest);
    const passwd* nobody = install_is_root() ? getpwnam("nobody") : nullptr;
    // The owner argument -1 leaves the owner as it is. A chown that fails is logged and does not
    // count as a failed step.
    for (const std::string& directory : {run.dest, run.in("work")})
        if (nobody && chown(directory.c_str(), -1, nobody->pw_uid) != 0)
            imsg("Could not set the group of %s\n", directory.c_str());
}

bool is_fit_for_installation(const std::string& dest) {
    if (dest.empty() || dest.find_first_of("\t\r\n*?") != dest.npos)
        pmsg("Error - [%s] cannot be the directory of an installation\n", dest.c_str());
    else if (!can_be_written(dest))
        pmsg("Error - you may not write to [%s]. Choose another directory\n", dest.c_str());
    else
        return true;
    return false;
}

// The settings file is written right after the directories, because from then on a broken run can
// be completed as an upgrade. No result is looked at between the steps; install_new reads
// run.failed once all have run.
void install_new_steps(install_run& run) {
    pmsg("Installing...\n");
    make_directories(run);
    install_ini(run);
    install_templates(run, true);
    install_help_files(run, true);
    install_images(run, true);
    install_sounds(run, true);
    install_ads(run, true);
    install_exe(run);
    install_data_files(run, false);
    install_create_cmd_files(run);
    install_create_htm_files(run);
    install_startup_add(run.dest);  // without it the installation is still whole
}

void say_how_to_go_on(const install_run& run) {
    pmsg("\n\nInstallation Complete\n\nHow to manage the server is in %s\n", run.in("Administrator_Help.htm").c_str());
    pmsg("Give your users an address for their questions with the setting support_email\n");
    imsg("Please go to http://%s:%s/admin now to complete the setup\n", run.domain.c_str(),
         ini_get_default(setting::port));
    imsg("If it does not work, see %s/log/error.log for any problems\n", run.dest.c_str());
}

// Without a directory it asks.
bool install_new(const std::optional<std::string>& directory) {
    const bool interactive = !directory;
    // For root the settings file is shared by the machine, so its existence alone means that there
    // is an installation. The default directory stands in for the message when the old one cannot
    // be found out.
    if (install_is_root() && lib_exists(ini_file()))
        return install_new_already_exists(install_get_old_dest().value_or(default_dest));
    banner(75, "", "                          New Installation                               ");
    if (interactive) {
        pmsg("Press <Enter> to accept the default values given in square brackets [].\n");
        pmsg("At any time press <Ctrl-c> to abort installation.\n");
        if (!install_confirm("install")) return cancel();
    }
    install_run run{interactive ? ask_dest() : whole_path(*directory)};
    if (!is_fit_for_installation(run.dest)) return false;
    // Without root the settings lie inside the installation itself. This must come before the next
    // lines, which ask whether ini_file() exists and would otherwise look at another file.
    if (!install_is_root()) ini_setini(run.in("parlevosvr.ini"));
    // A marker without a settings file means that the earlier run stopped before install_ini had
    // written it, so data files lying there do not stand in the way and the steps run again. With
    // both present, the user is sent to the upgrade, which completes such an installation.
    const bool has_only_begun = lib_exists(run.in(unfinished_installation)) && !lib_exists(ini_file());
    if (!has_only_begun && (lib_exists(run.in("users.dat")) || lib_exists(run.in("user_fields.dat"))))
        return install_new_already_exists(run.dest);
    pmsg("\n%s will be installed to [%s]\n\n", product(), run.dest.c_str());
    run.domain = find_domain(interactive);
    if (interactive) run.admin_from = ask_admin_from();
    if (interactive)
        prompt("", str_format("%s is now ready to install. Press <Enter> to continue (x to cancel)", product()), "");

    install_new_steps(run);
    // The marker is removed only past this point, so after a failure it stays and the next run
    // knows that there is work left.
    if (!run.failed.empty()) return report_failures(run, "installation");
    mem_remove(run.in(unfinished_installation));
    say_how_to_go_on(run);
    keep_log(run, "install.log");
    install_log_complete_setup_msg(run.domain, run.dest, str_to_int(ini_get_default(setting::port)),
                                   str_to_int(ini_get_default(setting::ssl_port)),
                                   !install_mail_server_checks_logins());
    return install_unix_start_now(run.dest);
}

// ---- An upgrade

bool ask_replace(const std::string& dest) {
    pmsg("\nThis version brings new pages for the web browser. You can install them,\n"
         "or keep the pages that you have.\n\n"
         "A new version is made to work with the pages of the one before, but its new\n"
         "features need their own pages, and in rare cases an old page no longer works.\n\n"
         "If you install them, your pages, styles, scripts, help and images are first\n"
         "moved to a backup in the directory old, from which your own additions, such as\n"
         "a logo, come back. If you do not, the new ones still go into the subdirectory\n"
         "Original of each, for you to take over later.\n\n"
         "If you have not changed any page, answer yes.\n\n");
    const bool replace =
        prompt_yes_no("Replace existing web browser template, help and image files with new ones", true, "");
    const std::string notice =
        "Make a complete backup of " + dest +
        " before you go on (see read.me). New features may come with default preferences "
        "that you do not want. For example, SSL is switched on for new and upgrading Windows clients, which costs processor time "
        "with hundreds of users online; turn off the setting win_default_use_ssl before they upgrade to prevent that. Users of the "
        "Windows client who are not administrators learn of a new client only 10 minutes after this upgrade. What is new is listed "
        "in changes.txt.";
    pmsg("\n\n%s\n\n", lib_split_to_lines3(notice, notice_width, "", 0, 0, "").c_str());
    prompt("", str_format("%s is now ready to upgrade. Press <Enter> to continue", product()), "");
    return replace;
}

// True means that the upgrade may go on. The old server has to be down before its program and data
// files are replaced. If it does not stop, an unattended run ends here with nothing changed, while
// in a dialogue the user is asked to see to it and the upgrade goes on.
bool stop_old_server(const std::string& dest, bool interactive) {
    pmsg("Stopping existing version...\n");
    if (!install_server_runs(dest) || install_stop_kalto2(interactive)) return true;
    if (!interactive) {
        pmsg("ERROR: Failed to stop existing version. Make sure it has stopped and try again.\n");
        return false;
    }
    pmsg("Failed to stop existing version. Make sure it has stopped before continuing.\n");
    prompt("", "Press <Enter> to continue", "");
    return true;
}

// `is_new`: it completes a first installation.
void install_upgrade_steps(install_run& run, bool replace, bool is_new) {
    install_templates(run, replace);
    install_help_files(run, replace);
    install_images(run, replace);
    install_ads(run, is_new);
    install_sounds(run, false);
    install_upgrade_ini(run);
    install_exe(run);
    // The flag tells an upgrade from a first installation. When a first installation is being
    // completed, the presence of users.dat decides, since that run may have broken off before or
    // after the data files were put in place.
    install_data_files(run, !is_new || lib_exists(run.in("users.dat")));
    // Has to follow the steps for pages, help and images: these move the site's files to the
    // backup, and this brings its own additions back from there.
    install_return_own(run);
    install_startup_renew(run.dest);
    const bool has_moved = install_create_cmd_files(run);  // a site that began with run.sh has none
    if (!is_new && !has_moved) return;
    // No one is asked for the domain in an upgrade, so it is read from the settings before the
    // pages that are made with this run are written.
    run.domain = lib_value_find(ini_file(), "domain");
    install_create_htm_files(run);
    if (is_new) install_startup_add(run.dest);
}

// Without `replace` it asks.
bool install_upgrade(std::optional<bool> replace) {
    const bool interactive = !replace;
    banner(74, "-", "                          Upgrade Installation                           ");
    if (interactive && !install_confirm("upgrade")) {
        const char* instead =
            "\nWould you rather perform a new installation?\nThis will delete all existing settings in your parlevosvr.ini file.";
        return prompt_yes_no(instead, false, "") ? install_new({}) : cancel();
    }
    const std::optional<std::string> dest = installed_dest();
    if (!dest) return false;
    if (interactive) replace = ask_replace(*dest);
    if (!stop_old_server(*dest, interactive)) return false;

    install_run run{*dest};
    const bool is_new = lib_exists(run.in(unfinished_installation));
    // Either marker overrides a wish to keep the pages. After a broken run the pages in place may
    // be a mixture of old and new, and the site's own set is already in the backup.
    if (!*replace && (is_new || lib_exists(run.in(unfinished_pages)))) {
        pmsg(
            "The last run did not come to its end, so the pages are installed again. Yours are in the directory old\n");
        replace = true;
    }
    // The marker holds the number of the first backup of this upgrade. If the next free number is
    // 5, a fresh run writes "5". When it breaks off and is repeated, the next number may be 6, but
    // the marker still says 5, so the site's own files from the first attempt are found again.
    if (*replace) {
        const std::string marker = run.in(unfinished_pages);
        const int next = install_next_backup_num(run);
        const std::string begun = lib_file_read(marker).value_or(std::to_string(next));
        // Earlier versions wrote no number. The last backup is theirs, and what went with those before it stays away.
        run.first_backup_num = lib_is_number(begun) ? str_to_int(begun) : std::max(next - 1, 0);
        // If the marker cannot be written, the upgrade stops before a page is moved, as a later
        // run could not tell where the site's own files went.
        if (!run.check(file_replace(marker, std::to_string(run.first_backup_num)), "writing to " + run.dest))
            return report_failures(run, "upgrade");
    }
    install_upgrade_steps(run, *replace, is_new);
    if (!run.failed.empty()) {
        // Done after a failure as well, because the steps that did succeed have already put files
        // in place.
        install_give_to_owner(run);
        return report_failures(run, "upgrade");
    }
    for (const char* marker : {unfinished_installation, unfinished_pages}) mem_remove(run.in(marker));
    imsg("Upgrade completed\n");
    keep_log(run, "upgrade.log");
    // Comes after keep_log so that the copied log is already there when the files change hands.
    install_give_to_owner(run);
    printf("\nUpgrade Completed\n");
    if (prompt_yes_no(str_format("Do you want to start the %s server now", product()), true, "")) {
        // A started process inherits the user of the one that starts it, so the change of user has
        // to come before the start.
        install_become_owner(run);
        return install_unix_start_now(run.dest);
    }
    printf("Use \"%s\" to start the %s server.\n", install_script_name(run.dest, "start").c_str(), product());
    return true;
}

// ---- The menu

// Its files are read from the working directory. Started elsewhere, an upgrade would put nothing in the pages' place.
bool enter_distribution() {
    // A failed chdir is only reported here; the next line decides, by looking for tpl.dat again.
    // Messages go through printf because both callers open the log after this has succeeded.
    if (!lib_exists("tpl.dat") && chdir(get_exe_path().c_str()) != 0) perror(get_exe_path().c_str());
    if (lib_exists("tpl.dat")) return true;
    printf("Error - tpl.dat is not here. Run the parlevosvr of an unpacked distribution.\n");
    return false;
}

// Starts with an empty log by removing the last one. If that file cannot be removed, the first
// free name of install1.log, install2.log and so on is taken, for an upgrade too.
std::string fresh_log_name() {
    std::string name = lib_exists(ini_file()) ? "upgrade.log" : "install.log";
    mem_remove(name);
    for (int n = 1; lib_exists(name); n++) name = str_format("install%d.log", n);
    return name;
}

bool may_go_on_as_this_user() {
    // Signs of a Tollmere installation replace the question about root, since such a site is to be
    // upgraded as the Tollmere user.
    if (lib_exists(tollmere_parlevo_ini) || (lib_exists(tollmere_ini_name()) && !lib_exists(tollmere_admin_file))) {
        pmsg("WARNING - if you want to upgrade a Parlevo installation that was installed from\n"
             "Tollmere, make sure you are running this as the Tollmere user (e.g. su mail)\n");
        return true;
    }
    return install_is_root() ||
           prompt_yes_no(
               str_format(
                   "Warning - should be root to install %s.\nYou can still install and use %s without being root, but if "
                   "you do\nthen some features such as using unix system user authentication,\naccepting incoming "
                   "email, listening for\nNNTP news on port 119 or having the web interface available\non port 80 will "
                   "not work.\nAll features can be configured to listen on higher port numbers, but\nincoming email "
                   "will not work unless you have an email server\nthat supports forwarding Parlevo email on to the "
                   "appropriate port.\nContinue anyway",
                   product(), product()),
               false, "");
}

bool upgrade_chosen(const std::string& likely_ini) {
    const std::string answer =
        prompt(likely_ini, "Specify the location of the .ini file of the server to ugprade\n", "");
    if (!lib_is_file(answer)) {
        pmsg("Can not find ini file %s\n", answer.c_str());
        return !cancel();
    }
    // Must come before install_upgrade, which finds the installation through ini_file().
    ini_setini(answer);
    return install_upgrade({});
}

}  // namespace

bool install_do() {
    // Made a full path before enter_distribution may change the working directory, after which a
    // relative name would mean another file.
    ini_setini(whole_path(ini_file()));
    if (!enter_distribution()) return false;
    begin_log(fresh_log_name());
    banner(63, "", "           New Installation or Upgrade                             ");
    pmsg("At any time press <Enter> to accept default values, or 'x' to cancel\n\n");
    if (!version_is_valid()) return false;
    imsg("Installing %s\n", kalto_build_info().c_str());
    if (!may_go_on_as_this_user()) return cancel();

    const std::string likely_ini =
        !lib_exists(ini_file()) && lib_exists(tollmere_parlevo_ini) ? tollmere_parlevo_ini : ini_file();
    // Option 2 is offered when a settings file was found, option 1 otherwise. An answer other than
    // 1, 2 or 3 brings the menu up again.
    for (;;) {
        switch (str_to_int(
            prompt(lib_exists(likely_ini) ? "2" : "1",
                   "\nSelect option\n\n1) New Installation\n2) Upgrade Existing Installation\n3) Cancel\n", ""))) {
        case 1: return install_new({});
        case 2: return upgrade_chosen(likely_ini);
        case 3: return cancel();
        }
    }
}

bool install_do_fast(bool upgrade, bool replace_pages, const std::string& path) {
    // The path is completed before the working directory changes, so that a relative one counts
    // from where the user started the program.
    const std::string whole = whole_path(path);
    ini_setini(upgrade ? whole : whole_path(ini_file()));
    // Prefers the distribution beside the program, even when the working directory has a tpl.dat
    // too. enter_distribution then checks the result.
    if (lib_exists(get_exe_path() + "tpl.dat") && chdir(get_exe_path().c_str()) != 0) perror(get_exe_path().c_str());
    if (!enter_distribution()) return false;
    begin_log(upgrade ? "upgrade.log" : "install.log");
    return version_is_valid() && (upgrade ? install_upgrade(replace_pages) : install_new(whole));
}

bool install_uninstall(const std::optional<std::string>& expected) {
    // The log goes to the parent directory, so that it survives when the program is started from
    // within the installation that is deleted.
    begin_log("../parlevo_uninstall.log");
    if (!expected && !prompt("no", str_format("Are you sure you want to uninstall %s", product()), "").starts_with('y'))
        return true;
    const std::optional<std::string> dest = installed_dest();
    if (!dest) return false;
    // Slashes and letter case are evened out before the comparison. With a different directory
    // nothing has been stopped or deleted yet.
    if (expected && !equal_nocase(whole_path(str_replace(*expected, "\\", "/")), str_replace(*dest, "\\", "/"))) {
        printf("Expected dest [%s]. Got [%s]\n", dest->c_str(), expected->c_str());
        return false;
    }
    imsg("UnInstalling %s %s\n", product(), kalto_program_version());
    if (install_server_runs(*dest)) install_stop_kalto();
    install_startup_remove(*dest);
    const bool with_directory =
        expected || prompt_yes_no(str_format("OK to remove directory \"%s\"", dest->c_str()), true, "");
    // The settings file is removed only if the directory went, or was to stay: after a failed
    // deletion it still names the directory for another try. Without root it may lie inside the
    // directory and be gone already, so failing to remove it counts only while it still exists.
    if ((with_directory && !delete_tree(*dest)) || (!mem_remove(ini_file()) && lib_exists(ini_file()))) {
        pmsg("Not all of %s and %s could be removed\n", dest->c_str(), ini_file().c_str());
        return false;
    }
    pmsg("%s has been uninstalled\n", product());
    return true;
}

// Opens no log of its own. If no installation is found, installed_dest has said why and the result
// is false.
bool install_set_startup(bool on) {
    imsg_set_install(true);
    const std::optional<std::string> dest = installed_dest();
    return dest && (on ? install_startup_add(*dest) : install_startup_remove(*dest));
}

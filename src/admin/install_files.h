// install_files.h: one run of the installer, and how it copies and backs up.
//
// Sources are in the working directory, which is the unpacked distribution. Every file is replaced whole, so a full
// disk or a kill leaves the old one. Nothing that fails stops the run: it is noted, and named at the end.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <vector>

struct install_run {
    std::string dest;             // the installation, absolute and without a final "/"
    std::string domain = {};      // of a new one, as the next
    std::string admin_from = {};  // empty: the setting's default
    int first_backup_num = -1;    // of this run, or of the one that it makes up for
    int last_backup_num = -1;
    std::vector<std::string> failed = {};

    std::string in(const std::string& name) const { return dest + "/" + name; }
    bool check(bool went_well, const std::string& what);  // notes it if not; gives went_well
};

enum class existing { kept, replaced };

// `name` is relative to the installation, and its directories are made. A file is never copied onto itself.
void do_copy2(install_run& run, const std::string& source, const std::string& name, existing old,
              std::optional<mode_t> mode = {});
void do_copy(install_run& run, const std::string& source, const std::string& directory, existing old);  // by its name
void do_xcopy2(install_run& run, const std::string& pattern, const std::string& directory, bool report_missing,
               existing old);
bool install_same_file(const std::string& a, const std::string& b);

// Root may work on the installation of an ordinary user, whose server must be able to use all that was made. Whose it
// is, users.dat tells, which belongs to the account that runs the server.
void install_give_to_owner(const install_run& run);
void install_become_owner(const install_run& run);  // for good, before the server is started

std::string install_backup_name(int number, const std::string& name);  // old/N/NAME
int install_next_backup_num(const install_run& run);
// Moves that directory of the installation to old/N/, and leaves an empty one. False: it is as it was.
bool install_backup_dir(install_run& run, const std::string& name);
// Writes SET/changes.txt, if this run has backed up an earlier SET/Original.
void install_log_changes(install_run& run, const std::string& set);

// kalto_main.cpp: the entry of parlevosvr. It reads the options from left to right; a tool does its job and ends the
// process, and when there were only switches the process becomes the server.
#include <sys/resource.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "account/auto_login.h"
#include "admin/cmd_direct.h"
#include "admin/cmd_manager.h"
#include "admin/console_password.h"
#include "admin/install.h"
#include "admin/install_changes.h"
#include "admin/install_control.h"
#include "admin/tpl_docs.h"
#include "admin/unpile.h"
#include "base/dfile.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_spawn.h"
#include "base/lib_text.h"
#include "core/ini.h"
#include "core/ini_docs.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "core/lib_crash.h"
#include "core/tcp_ssl.h"
#include "shell/kalto_tools.h"
#include "shell/shell.h"
#include "users/pref_table.h"
#include "web/changes.h"
#include "web/lang_tools.h"

namespace {

using args = option_arguments;

constexpr int default_page_size = 10'000;

std::vector<std::string> command_line;
bool do_detach = true;

int number_or(args a, size_t index, int fallback) {
    return index < a.size() ? str_to_int(a[index]) : fallback;
}

[[noreturn]] void refuse_option(const std::string& name) {
    printf("%s\nERROR: Unknown command line option [%s]\n", kalto_build_info().c_str(), name.c_str());
    show_option_help();
    exit(1);
}

[[noreturn]] void end_with(bool success) {
    exit(success ? 0 : 1);
}

// ---- Switches

void detach_now(args) {
    if (lib_detach()) do_detach = false;
}

void use_sample_settings_attached(args) {
    ini_setini("sample.ini");
    do_detach = false;
}

// After a tool that leaves it to this process to become the server, or not.
void go_on_if(bool start_server) {
    if (!start_server) exit(0);
    imsg_setfile("");
    imsg_set_install(false);
}

// ---- Tools

void tell_cmd(const std::string& command) {
    if (!install_tell_cmd(command)) exit(1);
}

void tell_reload(bool fast) {
    if (!install_tell_reload(fast)) exit(1);
}

void send_command_or_list(args a) {
    if (a.empty())
        cmd_print_cmds();
    else
        tell_cmd(a[0]);
}

void send_setting(args a) {
    tell_cmd("cmd_set_ini_" + a[0] + "-" + a[1]);
    if (a.size() > 2 && a[2] == "-reload") tell_reload(false);
}

void fast_install(args a) {
    if (command_line[1] != "-fastinstall" || a.size() != 3) refuse_option("-fastinstall");
    end_with(install_do_fast(a[0].starts_with('1'), a[1].starts_with('1'), a[2]));
}

void set_console_password(args a) {
    const bool is_too_long = a[0].size() > console_max_password;
    const bool saved = !is_too_long && cmd_admin_save_password(a[0]);
    if (is_too_long)
        printf("That password is too long: no browser could log in with it. Take at most %d bytes\n",
               int{console_max_password});
    else
        puts(saved ? "Password successfully set" : "Failed to set password");
    end_with(saved);
}

void list_template_changes(args a) {
    imsg_set_install(true);
    end_with(check_dir_changes(a[0], a[1], a[2], {.look_ahead = number_or(a, 4, 0), .match_lines = number_or(a, 3, 0)},
                               true));
}

void print_checksum(args a) {
    const std::string& file = a.empty() ? command_line[0] : a[0];
    printf("checksum for [%s]=%d\n", file.c_str(), lib_checksum(file));
}

void compare_files(args a) {
    if (a.size() < 2) return;
    printf("comparing %s and %s = %d\n", a[0].c_str(), a[1].c_str(), lib_file_compare(a[0], a[1]));
    exit(0);
}

void make_template_docs(args a) {
    const bool made = tpl_make_docs(a.empty());
    end_with(tpl_make_var_docs() && made);
}

void upgrade_languages(const std::string& pattern, const std::string& source, bool replace) {
    imsg_set_install(true);
    printf("Upgrading languages file(s) \"%s\" using \"%s\"\n", pattern.c_str(), source.c_str());
    if (replace) printf("Replacing untranslated phrases with new values from \"%s\"\n", source.c_str());
    end_with(lang_upgrade(source, pattern, replace));
}

constexpr const char* changes_usage =
    "changes usage:\n -changes orignal_dir new_dir changes_file [match_lines [look_ahead]]\n"
    "Accepts 2 directories to compares, and creates a file with a list of changes.\n"
    "match_lines is how many consecutive lines must be identical before the are considered unchanged (default 2)\n"
    "look_ahead is how far ahead scanning is done to find matching lines. Should be larger than\n"
    " the largest deleted or inserted changes, but large values slow it down (default 200)\n";
constexpr const char* create_key_usage =
    "Usage -create_key domain/email key_file_name certificate_file_name [bits [expire_days [email_address]]]\n";
constexpr const char* testmem_usage =
    "usage: parlevosvr -testmem MB-To-Test\n  e.g. parlevosvr -testmem 100\n\nwill allocate and test 100MB of memory.\n"
    "Leave running for a few hours - it will print any faults found. Press ctrl-c to exit.\n";
constexpr const char* lang_upgrade_usage =
    "Usage: -lang_ugprade (destination_file) (source_file) (replace_untranslated_phrases)\n"
    "Upgrades (destination_file) by appending any entries in (source_file) that it does not have yet\n"
    "Default server upgrade does: -lang_upgrade lang/*.txt lang/original/English.txt 0\n";

// ---- The table

enum option_kind {
    start_switch,  // takes its arguments, if it has any, and the reading goes on
    tool,          // the process ends after it, with status 0 unless the tool ends it itself
};

struct option {
    const char* name;
    option_kind kind;
    size_t needs;  // arguments; with fewer it prints its usage, or counts as unknown when it has none
    void (*run)(args);
    const char* usage = nullptr;
    size_t may_take = 0;  // of a switch: further arguments, when they are there
};

// clang-format off
constexpr option options[] = {
    {"-ini",        start_switch, 0, [](args a) { ini_setini(a.empty() ? "" : a[0]); }, nullptr, 1},
    {"-sini",       start_switch, 0, [](args) { ini_setini("sample.ini"); }},
    {"-utest",      start_switch, 0, use_sample_settings_attached},
    {"-nodetach",   start_switch, 0, [](args) { do_detach = false; }},
    {"-quiet",      start_switch, 0, detach_now},
    {"-start",      start_switch, 0, [](args) {}},
    {"-test",       start_switch, 0, [](args) {}},
    {"-autoini",    start_switch, 0, [](args) { ini_set_generate(true); }},
    {"-debug",      start_switch, 0, [](args) { ini_set_debug(true); }},
    {"-test_value", start_switch, 1, [](args a) { ini_set_test_value(str_to_int(a[0])); }},
    {"-set",        start_switch, 2, [](args a) { ini_set_override(a[0], a[1]); }},
    {"-restart",    start_switch, 0, [](args) { go_on_if(install_restart_kalto()); }},
    {"-fc",         start_switch, 0, compare_files, nullptr, 2},  // a tool that is ignored without its two files

    // For a running server. Their status is 1 when no server takes the command, or refuses it.
    {"-stop",        tool, 0, [](args) { end_with(install_stop_kalto()); }},
    {"-die",         tool, 0, [](args) { install_die_kalto(); }},
    {"-reload",      tool, 0, [](args) { tell_reload(false); }},
    {"-fast_reload", tool, 0, [](args) { tell_reload(true); }},
    {"-cmd",         tool, 0, send_command_or_list},
    {"-set_ini",     tool, 2, send_setting},
    {"-set_user",    tool, 2, [](args a) { tell_cmd(cmd_set_user_line(a[0], a[1])); },
                              "Usage:\nparlevosvr -set_user user_name password\n"},
    {"-admin",       tool, 1, [](args a) { tell_cmd("cmd_admin_" + a[0]); }},
    {"-uid",         tool, 1, [](args a) { tell_cmd("cmd_get_uid_" + a[0]); }},
    {"-repair_msg",  tool, 1, [](args a) { tell_cmd("cmd_repair_msg_" + a[0]); }},
    {"-addusers",    tool, 0, [](args a) { tell_cmd(a.empty() ? "cmd_add_users_txt" : "cmd_add_users_file_" + a[0]); }},
    {"-setusers",    tool, 0, [](args a) { tell_cmd(a.empty() ? "cmd_set_users_txt" : "cmd_set_users_file_" + a[0]); }},
    {"-hang",        tool, 0, [](args) { tell_cmd("hang"); }},
    {"-crash",       tool, 0, [](args) { tell_cmd("crash"); }},
    {"-crash2",      tool, 0, [](args) { tell_cmd("crash2"); }},

    // Installation
    {"-install",        tool, 0, [](args) { end_with(install_do()); }},
    {"-fastinstall",    tool, 3, fast_install},
    {"-uninstall",      tool, 0, [](args) { end_with(install_uninstall({})); }},
    {"-uninstall_fast", tool, 1, [](args a) { end_with(install_uninstall(a[0])); }},
    {"-install_test",   tool, 0, [](args) { install_test(); }},
    {"-addstartup",     tool, 0, [](args) { end_with(install_set_startup(true)); }},
    {"-delstartup",     tool, 0, [](args) { end_with(install_set_startup(false)); }},
    {"-set_admin",      tool, 1, set_console_password},
    {"-unpile",         tool, 3, [](args a) { end_with(unpile3(a[0], a[1], true)); }, "unpile Usage:\n -unpile fname dest binary\n"},
    {"-changes",        tool, 3, list_template_changes, changes_usage},
    {"-version",        tool, 0, [](args) { printf("%s\nEncryption using: %s\n", kalto_build_info().c_str(), kalto_ssl_version()); }},
    {"-create_key",     tool, 3, [](args a) { end_with(create_key_tool(a)); }, create_key_usage},
    {"-encrypt",        tool, 2, [](args a) { encrypt_tool(a[0], a[1]); }, "Encrypt Usage:\n -encrypt username password\n"},

    // Documentation and languages
    {"-inidocs",          tool, 0, [](args) { end_with(ini_make_docs()); }},
    {"-inichanges",       tool, 1, [](args a) { end_with(ini_make_changes(a[0])); }, "inichanges usage:\n -inichanges previous_version\n"},
    {"-ver_changes",      tool, 0, [](args) { end_with(changes_do()); }},
    {"-docs_create_misc", tool, 0, [](args) { end_with(docs_create_misc()); }},
    {"-tpldocs",          tool, 0, make_template_docs},
    {"-clientprefs",      tool, 0, [](args) { end_with(user_prefs_build_client_file()); }},
    {"-langtest",         tool, 0, [](args a) { end_with(a.empty() ? lang_test_all() : lang_test_file(a[0])); }},
    {"-lang_upgrade",     tool, 2, [](args a) { upgrade_languages(a[0], a[1], number_or(a, 2, 0)); }, lang_upgrade_usage},
    {"-lang_upgrade2",    tool, 0, [](args) { upgrade_languages("lang/*.txt", "lang/original/English.txt", false); }},
    {"-langbuild",        tool, 0, [](args a) { exit(lang_build(number_or(a, 0, default_page_size), true, 0)); }},
    {"-langbuild_one",    tool, 0, [](args a) { exit(lang_build(number_or(a, 0, default_page_size), false, number_or(a, 1, 0))); }},
    {"-langbuildall",     tool, 0, [](args a) { exit(lang_build(number_or(a, 0, default_page_size), false, 0)); }},
    {"-langbuildtest",    tool, 0, [](args) { lang_build_test(); }},

    // Trying a machine out
    {"-checksum",      tool, 0, print_checksum},
    {"-hcount",        tool, 0, [](args) { lib_handle_count(); }},
    {"-testmem",       tool, 1, [](args a) { test_mem(str_to_int(a[0])); }, testmem_usage},
    {"-usemem_test",   tool, 0, [](args a) { use_mem_test(number_or(a, 0, 1000)); }},
    {"-autologintest", tool, 2, [](args a) { end_with(auto_login_test(a[0], a[1])); }},
};
// clang-format on

// Returns only when the process is to become the server.
void run_options(args rest) {
    while (!rest.empty()) {
        const std::string& name = rest.front();
        rest = rest.subspan(1);
        const option* found = std::ranges::find(options, name, &option::name);
        if (found == std::end(options)) refuse_option(name);
        if (rest.size() < found->needs) {
            if (!found->usage) refuse_option(name);
            fputs(found->usage, stdout);
            exit(0);
        }
        found->run(rest);
        if (found->kind == tool) exit(0);
        rest = rest.subspan(std::min(rest.size(), found->needs + found->may_take));
    }
}

void log_arguments() {
    for (size_t i = 0; i < command_line.size(); i++) {
        const bool secret = i >= 2 && command_line[i - 2] == "-set" && ini_is_secret(command_line[i - 1]);
        imsg("arg %d=[%s]\n", int(i), secret ? "********" : command_line[i].c_str());
    }
}

// Files that are open for long have numbers above those that sockets need (base/safe_file.cpp): one for each download,
// and a few for each search. Only root may go beyond the second limit.
void allow_many_open_files() {
    constexpr rlim_t wanted = 4096;
    rlimit files;
    if (getrlimit(RLIMIT_NOFILE, &files) != 0 || files.rlim_cur >= wanted) return;
    const rlimit all = {wanted, std::max(files.rlim_max, wanted)}, allowed = {files.rlim_max, files.rlim_max};
    if (setrlimit(RLIMIT_NOFILE, &all) != 0) setrlimit(RLIMIT_NOFILE, &allowed);
}

}  // namespace

int main(int argc, char** argv) {
    lib_open_standard_files();
    if (argc < 1) return 1;
    command_line.assign(argv, argv + argc);
    set_arg0(command_line[0]);
    lib_set_main_thread();
    ini_set_ini_default("parlevosvr.ini");
    run_options(args(command_line).subspan(1));

    allow_many_open_files();
    printf("Starting %s ...\n", kalto_build_info().c_str());
    if (!kalto_init(do_detach)) return 1;
    log_arguments();
    kalto_run();
    return 0;
}

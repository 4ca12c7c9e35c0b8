#include "admin/install_startup.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "admin/install_control.h"
#include "admin/install_ini.h"
#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_spawn.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"

namespace {

constexpr int start_wait_s = 120, looks_per_second = 20;

const std::string rc_local = "/etc/rc.d/rc.local";

// As one word of a shell, whatever the path holds.
std::string shell_word(const std::string& path) {
    const auto is_plain = [](char c) { return ascii_isalnum(c) || str_contains("/._-+", std::string_view(&c, 1)); };
    return std::ranges::all_of(path, is_plain) ? path : "'" + str_replace(path, "'", "'\\''") + "'";
}

std::string script_line(const std::string& dest, const char* word) {
    return shell_word(install_script_name(dest, word));
}

// The last line of a script of ours calls the program: in the old place, if the installation was copied here.
std::string with_call(const std::string& script, const std::string& program, const std::string& option) {
    const size_t last_line = str_trim_right(script, "\n").rfind('\n') + 1;
    const std::string call = str_replace(std::string(str_trim_right(script.substr(last_line), "\n")), "'", "");
    if (!call.starts_with('/') || !call.ends_with("/parlevosvr" + option)) return script;
    return script.substr(0, last_line) + program + option + "\n";
}

// ---- The System V entry

struct run_level_link {
    int level;
    const char* name;
    bool for_systemd = false;
};

// systemd makes a unit of the script, but starts it with the machine only where a link bears the script's whole name.
constexpr run_level_link run_level_links[] = {
    {0, "K30parlevosvr"},
    {1, "K30parlevosvr"},
    {2, "S60parlevosvr"},
    {3, "S80parlevosvr"},
    {5, "S80parlevosvr"},
    {6, "K30parlevosvr"},
    {2, "S80parlevosvr.init", true},
    {3, "S80parlevosvr.init", true},
    {5, "S80parlevosvr.init", true},
};

bool systemd_is_there() {
    return lib_is_dir("/run/systemd/system") || lib_is_dir("/lib/systemd/system-generators");
}

std::string init_base() {
    return lib_exists("/etc/rc0.d") ? "/etc" : "/etc/rc.d";
}

std::string init_script_path() {
    return init_base() + "/init.d/parlevosvr.init";
}

std::string link_path(const run_level_link& link) {
    return str_format("%s/rc%d.d/%s", init_base().c_str(), link.level, link.name);
}

std::string init_script(const std::string& dest) {
    const std::string name = kalto_program_name();
    return str_format(
        "#!/bin/sh\n#\n# Startup / shutdown script for %s server\n#\n#\n# Start or stop ?\ncase \"$1\" in\n"
        "\tstart)\n\t\t# start servers\n\t\techo -n \"Starting %s server: \"\n\t\techo\n\t\t%s\n\t\t;;\n"
        "\tstop)\n\t\t# stop servers\n\t\techo -n \"Stoping %s server: \"\n\t\techo\n\t\t%s\n\t\t;;\n"
        "\t*)\n\t\techo -n \"Usage: parlevosvr.init {start|stop}\"\n\t\techo\n\t\texit 1\nesac\n\nexit 0\n",
        name.c_str(), name.c_str(), script_line(dest, "start").c_str(), name.c_str(),
        script_line(dest, "stop").c_str());
}

// Of this installation, not of another one's.
bool init_entry_is_ours(const std::string& dest) {
    return str_contains(lib_file_read(init_script_path()).value_or(""), "\t" + script_line(dest, "start") + "\n");
}

void init_link_add(const run_level_link& link) {
    if (link.for_systemd && !systemd_is_there()) return;
    if (symlink(init_script_path().c_str(), link_path(link).c_str()) != 0 && errno != EEXIST)
        perror(link_path(link).c_str());
}

bool init_entry_add(const std::string& dest) {
    const std::string script = init_script_path();
    if (access((init_base() + "/init.d").c_str(), W_OK) != 0 ||
        !file_replace(script, init_script(dest), {.mode = 0755}))
        return false;
    std::ranges::for_each(run_level_links, init_link_add);
    return true;
}

bool init_entry_remove(const std::string& dest) {
    if (!init_entry_is_ours(dest) || !mem_remove(init_script_path())) return false;
    for (const run_level_link& link : run_level_links) unlink(link_path(link).c_str());
    return true;
}

// ---- The lines in rc.local

std::string rc_local_comment() {
    return "#\tStartup " + kalto_program_name() + " - Chat and Discussion Server";
}

bool rc_local_add(const std::string& start) {
    const std::optional<std::string> text = lib_file_read(rc_local);
    if (!text) {
        pmsg("Couldn't find (%s) to add to startup\n", rc_local.c_str());
        return false;
    }
    if (str_contains(*text, start)) {
        pmsg("Startup line already appended to startup file (%s)\n", rc_local.c_str());
        return true;
    }
    const char* line_end = text->empty() || text->ends_with('\n') ? "" : "\n";
    if (!file_append(rc_local, line_end + rc_local_comment() + "\n" + start + "\n")) {
        pmsg("Couldn't append to startup file (%s)\n", rc_local.c_str());
        return false;
    }
    pmsg("Appending to startup file (%s):\n   %s\n", rc_local.c_str(), start.c_str());
    return true;
}

bool rc_local_remove(const std::string& start) {
    const std::optional<std::string> text = lib_file_read(rc_local);
    if (!text) {
        pmsg("Couldn't find (%s) to remove from startup\n", rc_local.c_str());
        return false;
    }
    const std::string all = "\n" + *text, line = "\n" + start + "\n";
    const std::string rest = str_replace(str_replace(all, "\n" + rc_local_comment() + line, "\n"), line, "\n");
    if (rest == all) {
        pmsg("Couldn't find \"%s\" in startup file (%s) to remove it\n", start.c_str(), rc_local.c_str());
        return false;
    }
    pmsg("Removing line (%s) from startup file (%s)\n", start.c_str(), rc_local.c_str());
    if (file_replace(rc_local, rest.substr(1), {.sync = true})) return true;
    pmsg("Could not remove from startup file, error in writing to new startup file\n");
    return false;
}

}  // namespace

std::string install_script_name(const std::string& dest, const char* word) {
    return dest + "/parlevosvr_" + word;
}

bool install_create_cmd_files(install_run& run) {
    const std::string program = shell_word(run.in("parlevosvr"));
    bool has_moved = false;
    for (const char* word : {"start", "stop", "restart", "reload", "uninstall"}) {
        const std::string path = install_script_name(run.dest, word);
        const bool starts = equal(word, "start");
        const std::string option = starts ? "" : str_format(" -%s", word);
        const std::string new_script =
            str_format("#!/bin/sh\n%s", starts ? "ulimit -c 20000\nulimit -Sn 1024\n" : "") + program + option + "\n";
        const std::optional<std::string> old = lib_file_read(path);
        std::string script = old ? with_call(*old, program, option) : new_script;
        has_moved |= old && script != *old;
        // The server raises this limit as far as it may, and without the S it might not.
        script = str_replace(script, "\nulimit -n 1024\n", "\nulimit -Sn 1024\n");
        if (old == script) continue;
        run.check(file_replace(path, script, {.mode = 0700}), "writing " + path);
    }
    return has_moved;
}

void install_create_htm_files(install_run& run) {
    const auto script = [&](const char* word) { return lib_html_encode(install_script_name(run.dest, word)); };
    const auto link = [](const std::string& to) { return "<a href=\"" + to + "\">" + to + "</a>"; };
    const std::string url = lib_html_encode("http://" + run.domain + ":" + ini_get_default(setting::port));
    const std::string lines[] = {
        "<html><head><meta charset=\"utf-8\"><title>Parlevo</title></head><body background=\"img/whttxtr2.jpg\">",
        "<h3>Parlevo Server</h3>",
        "Your Parlevo server can be accessed at " + link(url) + "<br><br>",
        "To start the server, run the script " + script("start") + "<br>",
        "To stop the server, run the script " + script("stop") + "<br>",
        "If it is not working correctly, see " + lib_html_encode(run.dest) + "/log/error.log for any problems<br>",
        "<br>\nTo perform server administration, you can either<br>\n<ul>",
        "<li>Go to " + link(url + "/admin") + "</li>",
        "<li>Go to " + link(url) + " and log in using an administrator name and password" +
            (install_mail_server_checks_logins() ? ""
                                                 : " (by default the first account created has administrator rights)") +
            " and click on the server setup link.</li>",
        "<li>Manually change server settings by editing " + lib_html_encode(ini_file()) +
            " and telling the server to reload afterwards by running the script " + script("reload") + "</li>",
        "</ul><br><br>",
        "The manual is " + link("docs/manual/README.md") + "<br>",
        "This site's own support is <a href=\"mailto:postmaster@" + lib_html_encode(run.domain) +
            "\">its postmaster</a><br>",
        "<br>\nTo uninstall your Parlevo server, run the script " + script("uninstall") + "<br>",
        "</body></html>\n",
    };
    run.check(file_replace(run.in("Administrator_Help.htm"), str_join(lines, "\n")), "writing Administrator_Help.htm");
}

bool install_unix_start_now(const std::string& dest) {
    const std::string path = install_script_name(dest, "start");
    pmsg("Starting [%s] now...\n", path.c_str());
    const pid_t script = lib_spawn_exec(path, {path});
    if (script == 0) {
        emsg("Failed to start [%s]\n", path.c_str());
        return false;
    }
    // It ends when the server detaches, which then takes its lock: whoever stops the server next must find it.
    for (int look = 0; look < start_wait_s * looks_per_second && spawn_isalive(script); look++)
        lib_msleep(1000 / looks_per_second);
    for (int look = 0; look < looks_per_second && !install_server_runs(dest); look++)
        lib_msleep(1000 / looks_per_second);
    if (!install_server_runs(dest)) {
        emsg("%s did not start. See %s/log/error.log\n", kalto_program_name().c_str(), dest.c_str());
        return false;
    }
    imsg("Started\n");
    return true;
}

bool install_startup_add(const std::string& dest) {
    const std::string start = script_line(dest, "start");
    if (geteuid() != 0) {
        pmsg("To start %s with the machine, add this line to your crontab (crontab -e)\n  @reboot %s\n",
             kalto_program_name().c_str(), start.c_str());
        return false;
    }
    if (init_entry_add(dest) || rc_local_add(start)) return true;
    pmsg("You must manually add the following line to start %s automatically\n  %s\n", kalto_program_name().c_str(),
         start.c_str());
    return false;
}

void install_startup_renew(const std::string& dest) {
    if (geteuid() != 0 || !init_entry_is_ours(dest)) return;
    for (const run_level_link& link : run_level_links) {
        // Where an administrator has switched it off, a link bears the script's name too.
        const std::string any_of_that_name = str_format("%s/rc%d.d/*parlevosvr.init", init_base().c_str(), link.level);
        if (link.for_systemd && wild_find(any_of_that_name).names.empty()) init_link_add(link);
    }
}

bool install_startup_remove(const std::string& dest) {
    if (geteuid() != 0) {
        pmsg("If your crontab starts %s, remove that line (crontab -e)\n", kalto_program_name().c_str());
        return false;
    }
    return init_entry_remove(dest) || rc_local_remove(script_line(dest, "start"));
}

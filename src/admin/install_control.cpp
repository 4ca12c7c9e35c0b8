#include "admin/install_control.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "admin/cmd_direct.h"
#include "admin/install_prompt.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_lines.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"

namespace {

constexpr int command_wait_s = 15;
constexpr int reload_wait_s = 10;
constexpr int stop_wait_interactive_s = 16;
constexpr int stop_wait_s = 61;
constexpr int looks_per_second = 20;

std::string in(const std::string& dest, const char* file) {
    return dest + "/" + file;
}

// False when the file is still there after a second.
bool vanishes_within_a_second(const std::string& path) {
    for (int look = 0; look < looks_per_second && lib_exists(path); look++) lib_msleep(1000 / looks_per_second);
    return !lib_exists(path);
}

// Waits for the server to remove the file, with a dot on the console for each second.
bool wait_until_taken(const std::string& path, int limit_s) {
    for (int waited_s = 0;; waited_s++) {
        printf(".");
        fflush(stdout);
        if (waited_s == limit_s) return false;
        if (vanishes_within_a_second(path)) return true;
    }
}

// What nobody has taken must not be carried out later, nor keep a password on the disk.
bool give_up(const std::string& dest, const std::string& path) {
    mem_remove(path);
    const std::string why = install_server_runs(dest) ? "" : " - it is not running with path " + dest;
    printf("giving up\n%s not responding%s\n", kalto_program_name().c_str(), why.c_str());
    return false;
}

// There is one command file and one reply file, so whoever sends a command waits for those before him.
class turn_to_send {
public:
    explicit turn_to_send(const std::string& directory)
        : fd_(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
        while (fd_ >= 0 && flock(fd_, LOCK_EX) != 0 && errno == EINTR) continue;
    }
    ~turn_to_send() {
        if (fd_ >= 0) close(fd_);
    }
    turn_to_send(const turn_to_send&) = delete;
    turn_to_send& operator=(const turn_to_send&) = delete;

private:
    const int fd_;
};

// An import goes on after its sender has left. The server removes the file at its end, and would take a new one for it.
bool is_busy_with_a_command(const std::string& dest) {
    const std::string command_file = in(dest, control_file::command);
    for (int waited_s = 0; waited_s < command_wait_s; waited_s++)
        if (vanishes_within_a_second(command_file)) return false;
    return install_server_runs(dest);
}

// The server must never see half a command, and no other account a password in it.
bool write_command_file(const std::string& path, const std::string& command) {
    if (command.size() > control_file::max_command || command.find_first_of("\r\n") != command.npos) {
        printf("Failed - A command is one line of at most %d characters\n", int(control_file::max_command));
        return false;
    }
    const std::string temp_path = str_format("%s.%d", path.c_str(), getpid());
    if (file_replace(path, command + "\n", {.mode = 0600, .temp_path = temp_path, .for_directory_owner = true}))
        return true;
    printf("Failed - Cannot create command file\n");
    return false;
}

// False when the server has refused the command, or could not say what became of it.
bool print_reply(const std::string& path) {
    line_reader lines(path);
    if (!lines.is_open()) {
        printf("No answer came, so it may not have been done. See log/error.log\n");
        return false;
    }
    bool is_good = true;
    printf("------------------\nReceived Response:\n\n");
    while (const auto line = lines.next()) {
        puts(std::string(lib_chop_eol(*line)).c_str());
        if (line->starts_with("-ERROR ")) is_good = false;
    }
    printf("------------------\n");
    return is_good;
}

// Only the free lock proves the end: a server that was still starting removes the marker and runs on.
bool wait_for_stop(const std::string& dest, int limit_s) {
    const std::string marker = in(dest, control_file::exit);
    pmsg("Waiting for %s to stop...\n", kalto_program_name().c_str());
    for (int look = 0; look < limit_s * looks_per_second; look++) {
        const bool marker_is_there = lib_exists(marker);
        // A server that hung was not the one to remove the marker. It stays, so that the watchdog starts no other.
        if (!install_server_runs(dest)) return true;
        if (!marker_is_there) file_create(marker);
        lib_msleep(1000 / looks_per_second);
    }
    pmsg("Failed to stop %s\n", kalto_program_name().c_str());
    return false;
}

}  // namespace

bool install_server_runs(const std::string& dest) {
    return lib_process_lock_is_held(in(dest, control_file::lock));
}

std::optional<std::string> install_get_old_dest() {
    std::string dest = lib_remove_trailing_spaces(lib_value_find(ini_file(), "path"));
    std::error_code unreadable;
    if (dest.empty()) dest = std::filesystem::current_path(unreadable);
    if (!dest.empty()) return dest;
    pmsg("Error - can't find [path] in [%s]\n", ini_file().c_str());
    return {};
}

bool install_tell_cmd(const std::string& command) {
    const auto dest = install_get_old_dest();
    if (!dest) return false;
    const std::string command_file = in(*dest, control_file::command), reply_file = in(*dest, control_file::reply);
    const std::string shown = cmd_masked(command), name = kalto_program_name();
    const bool imports_users = str_contains(command, "_users_txt") || str_contains(command, "_users_file");
    const char* import_advice = "Check log/users.log to confirm all users were added/modified successfully";

    printf("Sending command [%s] to %s.", shown.c_str(), name.c_str());
    fflush(stdout);
    const turn_to_send turn(in(*dest, "work"));
    if (is_busy_with_a_command(*dest)) {
        printf("\n%s is still busy with another command. Try again when it has finished\n", name.c_str());
        return false;
    }
    mem_remove(reply_file);
    if (!write_command_file(command_file, command)) return false;
    if (!wait_until_taken(command_file, command_wait_s)) {
        if (!imports_users || !install_server_runs(*dest)) return give_up(*dest, command_file);
        printf("Command has not yet completed. %s\n", import_advice);
        return true;
    }
    printf("\nSuccessfully sent command [%s] to %s\n", shown.c_str(), name.c_str());
    const bool is_done = print_reply(reply_file);
    if (imports_users) puts(import_advice);
    return is_done;
}

bool install_tell_reload(bool fast) {
    const auto dest = install_get_old_dest();
    if (!dest) return false;
    const std::string marker = in(*dest, fast ? control_file::fast_reload : control_file::reload);
    const std::string name = kalto_program_name();
    if (!file_create(marker)) {
        emsg("Failed to reload %s - Can't create %s\n", name.c_str(), marker.c_str());
        return false;
    }
    printf("Telling %s to reload config files.", name.c_str());
    if (!wait_until_taken(marker, reload_wait_s)) return give_up(*dest, marker);
    printf("done\n%s is reloading config files now\n", name.c_str());
    return true;
}

bool install_die_kalto() {
    const auto dest = install_get_old_dest();
    if (!dest) return false;
    const std::string marker = in(*dest, control_file::die), name = kalto_program_name();
    if (!file_create(marker)) {
        emsg("Failed to make %s die - Can't create %s\n", name.c_str(), marker.c_str());
        return false;
    }
    pmsg("This function should only be used if %s has stopped responding\n", name.c_str());
    pmsg("Created %s so that %s will die\n", marker.c_str(), name.c_str());
    return true;
}

bool install_stop_kalto2(bool interactive) {
    const auto dest = install_get_old_dest();
    if (!dest) return false;
    const std::string marker = in(*dest, control_file::exit), name = kalto_program_name();
    if (!install_server_runs(*dest)) {
        emsg("Can't stop %s - it is not running with path %s\n", name.c_str(), dest->c_str());
        return true;
    }
    if (!file_create(marker)) {
        emsg("Failed to stop %s - Can't create %s\n", name.c_str(), marker.c_str());
        return false;
    }
    while (!wait_for_stop(*dest, interactive ? stop_wait_interactive_s : stop_wait_s)) {
        if (!interactive || !prompt_yes_no("\nDo you want to continue waiting for it to stop", true, "")) return false;
        interactive = !feof(stdin);  // a script answers nothing, and would wait for ever
    }
    sleep(1);  // it frees the lock just before its end
    pmsg("%s has stopped\n", name.c_str());
    return true;
}

bool install_stop_kalto() {
    return install_stop_kalto2(true);
}

bool install_restart_kalto() {
    const auto dest = install_get_old_dest();
    if (!dest) return false;
    if (lib_exists(in(*dest, control_file::service))) {
        pmsg("Restarting Service...\n");
        svc_stop();
        svc_start();
        return false;
    }
    pmsg("Restarting Program...\n");
    install_stop_kalto();  // if it still runs, the start-up finds the lock taken and says so
    return true;
}

void install_log_complete_setup_msg(const std::string& host, const std::string& directory, int port, int ssl_port,
                                    bool first_is_administrator) {
    const char* rule = "------------------------------------------------------------------";
    // One text, so that no time stamps come between its lines.
    pmsg(
        "\n\n%s\nAfter %s has started, please go to\n http://%s:%d/admin\nor\n https://%s:%d/admin\nto complete the setup\n%s\n\n%s"
        "If it does not work, see %s/log/error.log for any problems\n"
        "Common questions are answered in %s/misc.txt\n",
        rule, kalto_program_name().c_str(), host.c_str(), port, host.c_str(), ssl_port, rule,
        first_is_administrator ? "The first account that is created becomes the administrator.\n" : "",
        directory.c_str(), directory.c_str());
}

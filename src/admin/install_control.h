// install_control.h: how a second parlevosvr, started with an option, controls the running one. It leaves a control
// file (core/kalto.h), waits a bounded time until the server has taken it, and tells the outcome on the console.
#pragma once

#include <optional>
#include <string>

// While one of them is in the installation, such a run has not come to its end. The next upgrade makes up for it.
// The second holds the number of its first backup.
constexpr const char *unfinished_installation = "install.unfinished", *unfinished_pages = "upgrade.unfinished";

// The installation that the settings file in use names, else the working directory.
std::optional<std::string> install_get_old_dest();
bool install_server_runs(const std::string& dest);

// One at a time: it waits for those who are sending too. False when no server took the command, or it was refused.
bool install_tell_cmd(const std::string& command);
bool install_tell_reload(bool fast);
bool install_die_kalto();  // has the watchdog crash a server that hangs

// True when no server runs any more. An interactive stop asks every 16 seconds whether to wait on; the other gives
// up after a minute.
bool install_stop_kalto2(bool interactive);
bool install_stop_kalto();
bool install_restart_kalto();  // stops the server; true when the caller is to become the new one

// Tells whoever has started a server without users where to go on.
void install_log_complete_setup_msg(const std::string& host, const std::string& directory, int port, int ssl_port,
                                    bool first_is_administrator);

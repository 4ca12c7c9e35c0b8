// cmd_manager.h: the manager commands, the server's maintenance operations. One table serves the page that lists
// them, the web requests that run them and the direct commands of cmd_direct.h.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "users/user_import.h"

enum class manager_cmd_type { action = 1, report = 2 };

struct manager_cmd {
    manager_cmd_type type;
    const char* title;
    const char* command;
    // Works on the current request, which has no connection for a direct command. The caller has checked the right.
    void (*handler)();
    const char* help;
    const char* client_help = nullptr;  // the desktop client's, where it has other words than the pages
};

std::span<const manager_cmd> manager_cmds();

void cmd_import_users(const std::string& file, bool update, const std::function<void(const user_import&)>& answer);

void config_cb_msg();   // a row callback: a row for each command, with type, cmd, name, help, param and param_name
void cmd_print_cmds();  // the list for the console

// cmd_direct.h: the server's side of the direct commands, which arrive as one line in work/parlevo.cmd and run with
// all rights. They are the manager commands (cmd_manager.h) and a few that exist only here.
#pragma once

#include <string>
#include <string_view>

// Runs the line and leaves the answer in work/parlevo.reply; a blank line gets none. False when the command failed.
bool cmd_do(std::string_view line);

// The line that creates exactly that user or sets his password, also when either holds a hyphen.
std::string cmd_set_user_line(const std::string& name, const std::string& password);

// The line as a log, a reply or the console may show it: with asterisks in place of a password.
std::string cmd_masked(std::string_view line);

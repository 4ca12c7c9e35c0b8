// cmd_direct.h: the server's side of the direct commands, which arrive as one line in work/parlevo.cmd and run with
// all rights. They are the manager commands (cmd_manager.h) and a few that exist only here.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "web/turns.h"

// Runs the line and leaves the answer in work/parlevo.reply; a blank line gets none. False when the command failed.
// One that takes turns is unfinished when this returns: it leaves its answer later, and then removes the command.
bool cmd_do(std::string_view line);
bool cmd_is_unfinished();

// For a manager command: does work that grows with the number of users between the other requests. `answer` writes the
// reply, to a browser or to the sender of a direct command.
void cmd_manage_in_turns(const turn_work& work, const std::function<void()>& answer);

// The line that creates exactly that user or sets his password, also when either holds a hyphen.
std::string cmd_set_user_line(const std::string& name, const std::string& password);

// The line as a log, a reply or the console may show it: with asterisks in place of a password.
std::string cmd_masked(std::string_view line);

// not_built.h: how a stand-in says no to an option of the command line, or to a command.
#pragma once

#include <string>

struct chan;

std::string not_built(const char* what);             // the sentence
[[noreturn]] void tool_not_built(const char* what);  // prints it and ends the process with status 1
void command_not_built(const char* what);            // makes it the current request's failure

// The handler of every command, and of every host command, whose folder is not built.
void cmd_not_built(chan& c);
void host_cmd_not_built(chan& c);

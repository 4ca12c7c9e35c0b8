// install_prompt.h: questions to the administrator at the console.
#pragma once

#include <cstdio>
#include <optional>
#include <string>

// A line without its CR or LF, of which at most size - 1 characters are kept. Empty at the end of the input.
std::string myfgets(size_t size, FILE* input);

// An empty answer takes the default, or "yes" when there is none. "?" shows the help; "x" ends the program.
std::string prompt(const std::optional<std::string>& default_answer, const std::string& question,
                   const std::string& help);
bool prompt_yes_no2(const std::string& question, bool default_yes, const std::string& help, bool show_default);
bool prompt_yes_no(const std::string& question, bool default_yes, const std::string& help);
bool prompt_yes(const std::string& question);  // takes only "yes" or "no"; the end of the input is no

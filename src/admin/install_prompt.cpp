#include "admin/install_prompt.h"

#include <cstdlib>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/lib_wrap.h"

namespace {

constexpr size_t answer_size = 100;
constexpr int help_width = 60;

std::string read_answer() {
    fflush(stdout);
    return myfgets(answer_size, stdin);
}

void show_help(const std::string& help) {
    if (help.empty())
        printf("Sorry - there is no additional help available for this question.\n");
    else
        printf("\n%s\n", lib_split_to_lines3(help, help_width, "", 0, 0, "").c_str());
}

}  // namespace

std::string myfgets(size_t size, FILE* input) {
    std::string line;
    for (int c = getc(input); c != EOF && c != '\r' && c != '\n'; c = getc(input))
        if (line.size() + 1 < size) line += char(c);
    return line;
}

std::string prompt(const std::optional<std::string>& default_answer, const std::string& question,
                   const std::string& help) {
    for (;;) {
        if (default_answer)
            printf("%s [%s]?", question.c_str(), default_answer->c_str());
        else
            printf("%s", question.c_str());
        std::string answer = read_answer();
        if (answer == "?" || answer == "\"?\"") {
            show_help(help);
            continue;
        }
        if (answer == "x" || answer == "\"x\"") exit(0);
        if (answer.empty()) answer = default_answer.value_or("yes");
        imsg("%s = %s\n", question.c_str(), answer.c_str());
        return answer;
    }
}

bool prompt_yes_no2(const std::string& question, bool default_yes, const std::string& help, bool show_default) {
    std::optional<std::string> default_answer;
    if (show_default) default_answer = default_yes ? "yes" : "no";
    return lib_stri_begins_with(prompt(default_answer, question, help), "y");
}

bool prompt_yes_no(const std::string& question, bool default_yes, const std::string& help) {
    return prompt_yes_no2(question, default_yes, help, true);
}

bool prompt_yes(const std::string& question) {
    for (;;) {
        printf("%s? ", question.c_str());
        const std::string answer = read_answer();
        if (equal_nocase(answer, "yes")) return true;
        if (equal_nocase(answer, "no") || feof(stdin) || ferror(stdin)) return false;
        printf("Please type \"yes\" or \"no\"\n");
    }
}

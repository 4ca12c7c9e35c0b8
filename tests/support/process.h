// process.h: other programs, run by a test.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "support/scratch.h"

// A running program, killed when the object goes. Its standard output and error are kept together.
class process {
public:
    explicit process(const std::vector<std::string>& arguments, std::string_view input = "");
    ~process();

    pid_t pid() const { return pid_; }
    void signal(int number) const;
    bool running();
    int wait(std::chrono::milliseconds limit = 120s);  // the status as a shell gives it (128 + signal); -1: it runs on
    std::string output() const;

private:
    scratch_dir files_;
    pid_t pid_;
    int status_ = -1;
};

struct run_result {
    int status;
    std::string output;
};

run_result run(const std::vector<std::string>& arguments, std::string_view input = "");  // to its end
bool process_alive(pid_t pid);  // a dead one that nobody has waited for is not alive

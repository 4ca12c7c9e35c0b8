/*
 * Runs a program as a child whose input and output are files in a scratch directory, so that
 * neither side can block on a full pipe, and keeps its exit status once collected.
 */
#include "support/process.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <stdexcept>

process::process(const std::vector<std::string>& arguments, std::string_view input) {
    const std::string in = files_ / "in", out = files_ / "out";
    write_file(in, input);
    std::vector<char*> argv;
    for (const std::string& argument : arguments) argv.push_back(const_cast<char*>(argument.c_str()));
    argv.push_back(nullptr);

    pid_ = fork();
    if (pid_ < 0) throw std::runtime_error("cannot start " + arguments[0]);
    if (pid_ > 0) return;
    prctl(PR_SET_PDEATHSIG, SIGKILL);  // a test that is timed out leaves nothing running
    // An ignored signal would stay ignored across execvp.
    std::signal(SIGPIPE, SIG_DFL);
    dup2(open(in.c_str(), O_RDONLY | O_CLOEXEC), 0);
    dup2(open(out.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600), 1);
    // Sharing one open file keeps both streams in the order of writing.
    dup2(1, 2);
    execvp(argv[0], argv.data());
    // exit would run the test program's own exit handlers in the child.
    _exit(127);
}

process::~process() {
    signal(SIGKILL);
    if (status_ < 0) waitpid(pid_, nullptr, 0);
}

void process::signal(int number) const {
    // Once the status is collected, the pid may belong to another process.
    if (status_ < 0) kill(pid_, number);
}

bool process::running() {
    int status;
    // Death by SIGKILL, signal 9, gives 137.
    if (status_ < 0 && waitpid(pid_, &status, WNOHANG) == pid_)
        status_ = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
    return status_ < 0;
}

int process::wait(std::chrono::milliseconds limit) {
    eventually([&] { return !running(); }, limit);
    // Still negative if the limit passed first.
    return status_;
}

std::string process::output() const {
    return read_file(files_ / "out");
}

run_result run(const std::vector<std::string>& arguments, std::string_view input) {
    process program(arguments, input);
    const int status = program.wait();
    return {status, program.output()};
}

bool process_alive(pid_t pid) {
    const std::string status = read_file("/proc/" + std::to_string(pid) + "/stat");
    // A zombie still has its entry; its state follows the name in parentheses.
    return !status.empty() && !contains(status, ") Z ");
}

#include "base/lib_spawn.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/ioctl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <map>
#include <thread>
#include <utility>

#include "base/emsg.h"
#include "base/phrases.h"

namespace {

using namespace std::chrono_literals;

constexpr size_t command_chars = 998;
constexpr auto kill_wait = 1s, release_wait = 10s;
constexpr auto end_poll_interval = 10ms;
constexpr int output_wait_s = 600;

// Who started each child with pipes. Those started before the server detached are no longer its children, and
// waitpid knows nothing of them.
std::map<pid_t, pid_t> parent_of;

bool started_before_detach(pid_t pid) {
    const auto found = parent_of.find(pid);
    return found != parent_of.end() && found->second != getpid();
}

void close_end(int& fd) {
    if (fd >= 0) close(std::exchange(fd, -1));
}

// Both ends are closed when the object goes, unless they were taken out, and no program inherits them.
struct pipe_ends {
    pipe_ends() = default;
    pipe_ends(const pipe_ends&) = delete;
    ~pipe_ends() {
        for (int& end : ends) close_end(end);
    }

    bool open() { return pipe2(ends, O_CLOEXEC) == 0; }
    int& reading() { return ends[0]; }
    int& writing() { return ends[1]; }

    int ends[2] = {-1, -1};
};

// The form that exec takes; it points into the words.
std::vector<char*> pointers_to(const std::vector<std::string>& words) {
    std::vector<char*> pointers;
    for (const std::string& word : words) pointers.push_back(const_cast<char*>(word.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

// What is still buffered would be written twice otherwise.
pid_t flush_and_fork() {
    fflush(nullptr);
    return fork();
}

spawned not_started(pid_t result, std::string reason) {
    spawned child;
    child.pid = result;
    child.error = std::move(reason);
    return child;
}

bool ends_within(pid_t pid, std::chrono::seconds limit) {
    if (!spawn_isalive(pid)) return true;
    imsg("waitpid(%d) failed, this is normal (%s)\n", pid, "still running");
    for (auto waited = 0ms; waited < limit; waited += end_poll_interval) {
        std::this_thread::sleep_for(end_poll_interval);
        if (!spawn_isalive(pid)) return true;
    }
    return false;
}

short wait_for_input(int fd, int limit_ms) {
    pollfd question = {.fd = fd, .events = POLLIN};
    return poll(&question, 1, limit_ms) > 0 ? question.revents : 0;
}

}  // namespace

void lib_open_standard_files() {
    for (int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(fd, F_GETFD) < 0 && open("/dev/null", O_RDWR) < 0) return;  // open gives the lowest free number
}

std::vector<std::string> lib_spawn_word_split_with_phrases(std::string_view text, size_t max_words, bool keep_empty) {
    return split_with_phrases(text.substr(0, command_chars), "\"", max_words, keep_empty);
}

spawned::spawned(spawned&& other) noexcept {
    *this = std::move(other);
}

spawned& spawned::operator=(spawned&& other) noexcept {
    if (&other == this) return *this;
    for (int spawned::*end : {&spawned::to_child, &spawned::from_child, &spawned::from_child_err}) {
        close_end(this->*end);
        std::swap(this->*end, other.*end);
    }
    pid = std::exchange(other.pid, 0);
    error = std::move(other.error);
    return *this;
}

spawned::~spawned() {
    for (int* end : {&to_child, &from_child, &from_child_err}) close_end(*end);
}

spawned lib_spawn(std::string_view command, const std::vector<std::string>& environment, bool dies_with_us) {
    const std::vector<std::string> words = lib_spawn_word_split_with_phrases(command, spawn_max_words, true);
    if (words.empty()) return not_started(0, "Invalid process command [" + std::string(command) + "]\n");
    return lib_spawn_words(words, environment, dies_with_us);
}

spawned lib_spawn_words(const std::vector<std::string>& words, const std::vector<std::string>& environment,
                        bool dies_with_us) {
    lib_open_standard_files();  // so that no pipe gets one of their numbers
    pipe_ends input, output, errors;
    if (!input.open() || !output.open() || !errors.open()) return not_started(0, strerror(errno));

    imsg("Creating process [%s]\n", words[0].c_str());
    for (int i = 0; i < std::ssize(words); i++) dmsg("args[%d]=[%s]\n", i, words[i].c_str());
    std::vector<char*> arguments = pointers_to(words), variables = pointers_to(environment);
    std::string command;
    for (const std::string& word : words) command += word + " ";
    pid_t pid = flush_and_fork();
    if (pid < 0) return not_started(pid, strerror(errno));
    if (pid == 0) {
        // SIGPIPE stays ignored: a child must survive writing to a pipe that we have closed.
        dup2(input.reading(), STDIN_FILENO);
        dup2(output.writing(), STDOUT_FILENO);
        dup2(errors.writing(), STDERR_FILENO);
        if (dies_with_us) prctl(PR_SET_PDEATHSIG, SIGKILL);
        execve(arguments[0], arguments.data(), variables.data());
        dprintf(STDOUT_FILENO, "lib_spawn: Error on exec %s%s", command.c_str(), strerror(errno));
        _exit(0);
    }

    std::erase_if(parent_of, [](const auto& entry) { return !spawn_pid_isalive(entry.first); });
    parent_of[pid] = getpid();

    spawned child;
    child.pid = pid;
    child.to_child = std::exchange(input.writing(), -1);
    child.from_child = std::exchange(output.reading(), -1);
    child.from_child_err = std::exchange(errors.reading(), -1);
    fcntl(child.to_child, F_SETFL, O_NONBLOCK);  // a child that stops reading must not stop the server
    return child;
}

spawned lib_spawn_noenv(std::string_view command) {
    return lib_spawn(command, {});
}

// Unlike fork, posix_spawn takes no longer in a server that has grown large.
spawned lib_spawn_unheard(const std::vector<std::string>& words) {
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    for (int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        posix_spawn_file_actions_addopen(&files, fd, "/dev/null", O_RDWR, 0);
    spawned child;
    const int error = posix_spawn(&child.pid, words.at(0).c_str(), &files, nullptr, pointers_to(words).data(),
                                  pointers_to({}).data());
    posix_spawn_file_actions_destroy(&files);
    return error == 0 ? std::move(child) : not_started(0, strerror(error));
}

ssize_t spawn_write(int fd, std::string_view bytes) {
    return write(fd, bytes.data(), bytes.size());
}

// The end is looked for first: what a child wrote just before it went is then sure to be counted.
int spawn_nready(int fd) {
    bool writer_gone = wait_for_input(fd, 0) & POLLHUP;
    int waiting = 0;
    if (ioctl(fd, FIONREAD, &waiting) != 0) return -1;
    return waiting == 0 && writer_gone ? -1 : waiting;
}

ssize_t spawn_read(int fd, char* buffer, size_t size) {
    if (size > 0) buffer[0] = '\0';
    return read(fd, buffer, size);
}

ssize_t spawn_readx(int fd, char* buffer, size_t size, pid_t pid) {
    if (pid < 0) return -1;
    for (int waited_s = 0; waited_s < output_wait_s; waited_s++) {
        bool running = spawn_isalive(pid);
        int waiting = spawn_nready(fd);
        if (waiting > 0) return spawn_read(fd, buffer, std::min<size_t>(size, waiting));
        if (waiting < 0 || !running) {
            dmsg("Spawned Process exited normally\n");
            break;
        }
        dmsg("No process available yet\n");
        wait_for_input(fd, 1000);
    }
    return -1;
}

void spawn_close(int& fd) {
    close_end(fd);
    waitpid(-1, nullptr, WNOHANG);
}

// "No such child" means ended too: someone else has collected it.
bool spawn_isalive(pid_t pid) {
    const bool alive =
        started_before_detach(pid) ? spawn_pid_isalive(pid) : pid > 0 && waitpid(pid, nullptr, WNOHANG) == 0;
    if (!alive) parent_of.erase(pid);  // its number may go to a stranger
    return alive;
}

bool spawn_pid_isalive(pid_t pid) {
    return pid > 0 && (kill(pid, 0) == 0 || errno != ESRCH);
}

void spawn_kill(pid_t pid) {
    imsg("spawn_kill(pid=%d) killing process\n", pid);
    if (!spawn_isalive(pid)) {
        imsg("it was already dead\n");
        return;
    }
    imsg("killing slave process, handle %d\n", pid);
    if (kill(pid, SIGKILL) != 0) imsg("*** Warning *** kill(%d) Failed, %s\n", pid, strerror(errno));
    parent_of.erase(pid);  // only a child of this very process can be waited for
    if (!ends_within(pid, kill_wait)) imsg("** Process %d resisted killing\n", pid);
}

void spawn_release(pid_t pid) {
    ends_within(pid, release_wait);
}

void lib_spawn_kill_zombies() {
    while (waitpid(-1, nullptr, WNOHANG) > 0) {
    }
}

pid_t lib_spawn_exec(const std::string& path, const std::vector<std::string>& words) {
    std::vector<char*> arguments = pointers_to(words);
    pid_t pid = flush_and_fork();
    if (pid != 0) return std::max(pid, 0);

    setsid();
    lib_open_standard_files();
    execv(path.c_str(), arguments.data());
    emsg("Failed to execute command [%s] (%s)\n", path.c_str(), strerror(errno));  // only the watchdog's shows it
    fflush(stdout);
    _exit(0);
}

pid_t lib_spawn_exec_alt(std::string_view command) {
    constexpr char stand_in = '\1';
    std::string line(command);
    for (size_t at = 0; (at = line.find("\\\"", at)) != line.npos;) line.replace(at, 2, 1, stand_in);
    std::vector<std::string> words = lib_spawn_word_split_with_phrases(line, spawn_max_words, true);
    for (std::string& word : words) std::ranges::replace(word, stand_in, '"');
    return words.empty() ? 0 : lib_spawn_exec(words[0], words);
}

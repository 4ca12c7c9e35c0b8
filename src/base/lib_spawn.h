// lib_spawn.h: other programs: children that we talk to through pipes, and detached ones that run on their own.
// No shell and no search path are involved. The watchdog links this too, so it calls only the log entry points.
#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>
#include <vector>

// First thing in every main: opens /dev/null on those of the descriptors 0 to 2 that are closed, so that no data
// file gets one of them and receives console output.
void lib_open_standard_files();

constexpr size_t spawn_max_words = 100;

// Words between blanks; what stands between double quotes is one word. Characters joined to an opening quote are
// dropped: --opt="a b" gives only "a b". Reads 998 characters.
std::vector<std::string> lib_spawn_word_split_with_phrases(std::string_view text, size_t max_words, bool keep_empty);

// A child and our ends of its three pipes. The pipes are closed when the object goes; the child is not killed.
struct spawned {
    pid_t pid = 0;  // 0 or less when it could not be started; error then says why
    int to_child = -1, from_child = -1, from_child_err = -1;
    std::string error;

    spawned() = default;
    spawned(spawned&& other) noexcept;
    spawned& operator=(spawned&& other) noexcept;
    ~spawned();
    explicit operator bool() const { return pid > 0; }
};

// A program that cannot be executed still gives a child: its only output is the reason.
// With dies_with_us it is killed when this process ends, even by a kill: so not before the server has detached.
spawned lib_spawn(std::string_view command, const std::vector<std::string>& environment,  // "NAME=value" each
                  bool dies_with_us = false);
spawned lib_spawn_noenv(std::string_view command);
spawned lib_spawn_words(const std::vector<std::string>& words,  // words[0] is its path, whatever that holds
                        const std::vector<std::string>& environment = {}, bool dies_with_us = false);
// Without pipes or environment: it reads and writes /dev/null. Here a program that cannot be executed is a failure.
spawned lib_spawn_unheard(const std::vector<std::string>& words);  // words[0] is its path

// One write that never waits: fewer bytes, or -1 with EAGAIN, when the child has left 64 KB unread.
ssize_t spawn_write(int fd, std::string_view bytes);
inline constexpr auto& lib_sp_write = spawn_write;
int spawn_nready(int fd);  // bytes waiting; -1 when none are and none can come, because the child is gone
// One read, which waits unless bytes are ready: 0 at the end of the output, -1 on failure. Not terminated.
ssize_t spawn_read(int fd, char* buffer, size_t size);
// Waits up to ten minutes for output; -1 when the child ends without any.
ssize_t spawn_readx(int fd, char* buffer, size_t size, pid_t pid);
void spawn_close(int& fd);  // makes it -1; also collects a finished child, whoever's it is

bool spawn_isalive(pid_t pid);      // of a child of ours; a finished one is collected
bool spawn_pid_isalive(pid_t pid);  // of any process, which notices nothing
void spawn_kill(pid_t pid);         // SIGKILL to a child of ours, and waits up to a second for its end
void spawn_release(pid_t pid);      // waits up to ten seconds for a child that is ending by itself
void lib_spawn_kill_zombies();      // collects the finished children that nobody waits for

// Starts a program in a session of its own, with our environment and standard files. Its id; 0 when there is none.
pid_t lib_spawn_exec(const std::string& path, const std::vector<std::string>& words);  // words[0] is its name
pid_t lib_spawn_exec_alt(std::string_view command);  // in its words \" stands for a double quote

// scratch.h: files, directories and patience for tests. Nothing here calls the code under test.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

using namespace std::chrono_literals;

// A new directory, removed with all it holds when the object goes. PARLEVO_KEEP=1 keeps it and prints its path.
class scratch_dir {
public:
    scratch_dir();
    ~scratch_dir();
    scratch_dir(const scratch_dir&) = delete;
    scratch_dir& operator=(const scratch_dir&) = delete;

    const std::string& path() const { return path_; }
    std::string operator/(std::string_view name) const { return path_ + "/" + std::string(name); }

private:
    std::string path_;
};

// A file system of that size over an existing directory, seen only by this process and its children.
class small_disk {
public:
    small_disk(std::string directory, long kilobytes);
    ~small_disk();
    small_disk(const small_disk&) = delete;
    small_disk& operator=(const small_disk&) = delete;

    bool mounted() const { return mounted_; }  // false where the machine allows no mounts: skip the test then
    void fill(long leave_bytes = 0) const;     // a ballast file takes all room but that much
    void free_ballast() const;

private:
    std::string directory_;
    bool mounted_ = false;
};

std::string read_file(const std::string& path);                    // "" when it is missing
void write_file(const std::string& path, std::string_view bytes);  // makes the directories on the way
void append_file(const std::string& path, std::string_view bytes);
bool file_exists(const std::string& path);

std::string source_path(std::string_view name);   // a file of the source tree
std::string program_path(std::string_view name);  // a program of this build
// The command of tests/users/auth_program.sh for this directory, which gets a copy of it: the words of the setting
// authent_process hold no blanks, and the path of the tree may.
std::string auth_program(const std::string& dir);

bool contains(std::string_view text, std::string_view part);
int count_of(std::string_view text, std::string_view part);
// The first group (or the whole match) of a POSIX extended expression; ^ and $ match at every line.
std::optional<std::string> match_of(const std::string& text, const std::string& expression);

// Time in which the machine kept the test waiting does not count: when a thread of this process, or of one below it,
// was ready to go on and got no processor.
class time_limit {
public:
    explicit time_limit(std::chrono::milliseconds limit);
    bool is_over() const;

private:
    std::chrono::steady_clock::time_point start_;
    std::chrono::milliseconds limit_;
    std::map<std::string, std::chrono::nanoseconds> queued_before_;  // by thread
};

// Asks until the answer is yes or the time is over. The limit is generous: it only bounds a failing test.
bool eventually(const std::function<bool()>& done, std::chrono::milliseconds limit = 30s);

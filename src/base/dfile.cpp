#include "base/dfile.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>
#include <vector>

#include "base/emsg.h"
#include "base/safe.h"

namespace {

constexpr size_t most_listed_files = 2999;
constexpr size_t most_counted_handles = 1000;

struct listed_file {
    FILE* handle;
    std::string name, mode;
    std::source_location where;
};

struct {
    int open = 0, peak_open = 0;
    long opens = 0, closes = 0;
} counts;

// Never destroyed: the destructors of other files' statics may still close files.
std::vector<listed_file>& open_file_list() {
    static auto& files = *new std::vector<listed_file>;
    return files;
}

void enter(listed_file opened) {
    counts.peak_open = std::max(counts.peak_open, ++counts.open);
    for (const listed_file& other : open_file_list())
        if (other.handle == opened.handle)
            emsg("In {%s} line %d tried to open file {%s} -identical handle file opened at {%s} line %d\n",
                 FILE_AND_LINE(opened.where), opened.name.c_str(), FILE_AND_LINE(other.where));
    if (open_file_list().size() < most_listed_files)
        open_file_list().push_back(std::move(opened));
    else
        emsg("To many open files (%lu) for file-debugger\n", open_file_list().size());
}

void strike_out(FILE* handle, std::source_location where) {
    std::vector<listed_file>& files = open_file_list();
    counts.closes++;
    auto entry = std::ranges::find(files, handle, &listed_file::handle);
    if (entry == files.end()) {
        dmsg("Closing file %p in %s line %d\n", handle, FILE_AND_LINE(where));
        emsg("In {%s} line %d tried to close file not in debug-list\n", FILE_AND_LINE(where));
        return;
    }
    counts.open--;
    const std::string name = std::move(entry->name);
    std::swap(*entry, files.back());
    files.pop_back();
    dmsg("Closing file %p (%s) in %s line %d\n", handle, name.c_str(), FILE_AND_LINE(where));
}

// Who has that file open; nobody, as far as a forked child knows.
std::vector<std::source_location> openers_of(const std::string& name) {
    std::vector<std::source_location> openers;
    if (!lib_is_main_thread()) return openers;
    for (const listed_file& file : open_file_list())
        if (file.name == name) openers.push_back(file.where);
    return openers;
}

}  // namespace

FILE* my_fopen(const std::string& name, const char* mode, std::source_location where) {
    dmsg("Opening file %s for %s in %s line %d\n", name.c_str(), mode, FILE_AND_LINE(where));
    if (!lib_is_main_thread()) return real_fopen(name, mode);
    if (name.empty()) {
        emsg("In {%s} line %d tried to open file {%s} - can't open empty file name\n", FILE_AND_LINE(where),
             name.c_str());
        errno = ENOENT;
        return nullptr;
    }
    if (!imsg_is_install() && !has_path(name))
        wmsg("In {%s} line %d tried to open file {%s} - should always have path specified in filename\n",
             FILE_AND_LINE(where), name.c_str());
    counts.opens++;
    for (std::source_location opener : openers_of(name))
        emsg("In {%s} line %d tried to open file {%s} already opened in {%s} line %d\n", FILE_AND_LINE(where),
             name.c_str(), FILE_AND_LINE(opener));

    dmsg("before open\n");
    FILE* file = real_fopen(name, mode);
    dmsg("after open\n");
    if (file)
        enter({file, name, mode, where});
    else
        dmsg("File open (%s with mode %s) failed in {%s} line %d - %s\n", name.c_str(), mode, FILE_AND_LINE(where),
             std::strerror(errno));
    return file;
}

int my_fclose(FILE*& file, std::source_location where) {
    if (!file) return 0;
    if (lib_is_main_thread()) strike_out(file, where);
    return real_fclose(std::exchange(file, nullptr));
}

int my_remove(const std::string& name, std::source_location where) {
    dmsg("remove(%s) in %s line %d\n", name.c_str(), FILE_AND_LINE(where));
    for (std::source_location opener : openers_of(name))
        emsg("In {%s} line %d tried to remove file {%s} currently opened in {%s} line %d\n", FILE_AND_LINE(where),
             name.c_str(), FILE_AND_LINE(opener));
    return std::remove(name.c_str());
}

int my_rename(const std::string& from, const std::string& to, std::source_location where) {
    dmsg("rename(%s,%s) in %s line %d\n", from.c_str(), to.c_str(), FILE_AND_LINE(where));
    for (const std::string* name : {&from, &to})
        for (std::source_location opener : openers_of(*name))
            emsg(
                "In {%s} line %d tried to rename file {%s} to {%s} , but {%s} is currently open (opened in {%s} line %d)\n",
                FILE_AND_LINE(where), from.c_str(), to.c_str(), name->c_str(), FILE_AND_LINE(opener));
    dmsg("before rename\n");
    int result = std::rename(from.c_str(), to.c_str());
    dmsg("after rename\n");
    return result;
}

FILE* real_fopen(const std::string& name, const char* mode) {
    return std::fopen(name.c_str(), (std::string(mode) + 'e').c_str());
}

int real_fclose(FILE* file) {
    return std::fclose(file);
}

void dfile_allow_dot_dot(bool) {}

void show_open_files_do(print_fn info, print_fn error, print_fn progress) {
    if (!lib_is_main_thread()) return;
    show_open_files_do_brief(info);
    info("Maximum number of open files %d\n", counts.peak_open);
    info("Number of calls to fopen:%ld fclose:%ld (ignoring logging calls)\n", counts.opens, counts.closes);
    if (open_file_list().empty()) return progress("All files correctly closed\n");
    error("%lu Files are not closed\n", open_file_list().size());
    for (const listed_file& file : open_file_list())
        error("File {%s} mode %s opened in %s line %d\n", file.name.c_str(), file.mode.c_str(),
              FILE_AND_LINE(file.where));
}

void show_open_files_do_brief(print_fn print) {
    print("There are %lu currently open file(s)\n", open_file_list().size());
}

void show_open_files() {
    show_open_files_do(imsg2, emsg2, pmsg2);
}

int lib_handle_count() {
    std::vector<int> sockets;
    while (sockets.size() < most_counted_handles) {
        int opened = socket(AF_INET, SOCK_STREAM, 0);
        if (opened < 0) break;
        sockets.push_back(opened);
    }
    for (int opened : sockets) close(opened);
    pmsg("Handle Count=%lu\n", sockets.size());
    return int(sockets.size());
}

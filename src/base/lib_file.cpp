/*
 * Reads, copies, shows and measures whole files, going through mfile so that files held in memory
 * are seen as well as those on the disk. Reading ends in read_whole, which gives the complete
 * content or nothing. Copying runs through for_each_piece, which hands over one buffer at a time
 * and closes the source. Disk files are replaced through file_replace or file_replacement, and the
 * two makers of scratch files each count round in a static number of their own.
 */
#include "base/lib_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/bytes.h"
#include "base/dfile.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe_file.h"

namespace {

constexpr size_t copy_piece_bytes = 64 * 1024;
constexpr int scratch_files = 10;
constexpr int first_temp_number = 100'000, temp_numbers = 10'000;
constexpr uint64_t most_free_mb = 100'000'000;

std::optional<std::string> read_whole(mfile file, const std::string& path) {
    if (!file.stream()) return mem_file_get_data(file);
    struct stat status;
    // A directory can be opened for reading on Linux, and only the reads fail, so it is turned
    // away here, before its size is used.
    if (fstat(fileno(file.stream()), &status) != 0 || S_ISDIR(status.st_mode)) return std::nullopt;
    size_t size = status.st_size;
    if (size > whole_file_max_bytes) {
        emsg("File {%s} is too large to be read whole (%lu bytes)\n", path.c_str(), size);
        return std::nullopt;
    }
    dmsg("Before reading %lu bytes\n", size);
    std::string bytes(size, '\0');
    size_t got = mem_fread(bytes.data(), 1, size, file);
    // An empty file succeeds with an empty text. One that has shrunk since fstat comes up short
    // and gives nothing, so a caller never gets half a file.
    if (got == size) return bytes;
    if (ferror(file.stream()))
        dmsg("Failed to read data from file {%s}\n", path.c_str());
    else
        dmsg("Unexpected end of file reading {%s} (expected %lu bytes, but only got %lu\n", path.c_str(), size, got);
    return std::nullopt;
}

// Hands the file over piece by piece; false when a read failed.
template <class receiver>
bool for_each_piece(mfile& file, receiver take) {
    // One buffer serves all the pieces, so the view is valid only during the call of take.
    std::string piece(copy_piece_bytes, '\0');
    while (size_t got = mem_fread(piece.data(), 1, piece.size(), file)) take(std::string_view(piece.data(), got));
    return mem_fclose(file);
}

std::string bin_head(int32_t version) {
    std::string head;
    append_be32(head, version);
    return head;
}

std::string text_head(int32_t version) {
    return std::to_string(version) + "\n";
}

}  // namespace

int64_t lib_file_size(const std::string& path) {
    std::optional<int64_t> in_memory = mem_file_size(path);
    return in_memory ? *in_memory : lib_disk_file_size(path);
}

int64_t lib_ofile_size(const mfile& file) {
    struct stat status;
    return file.stream() && fstat(fileno(file.stream()), &status) == 0 ? status.st_size : 0;
}

bool lib_exists_old(const std::string& path) {
    return !path.empty() && bool(mem_fopen(path, "rb"));
}

int64_t lib_file_size_old(const std::string& path) {
    return lib_exists_old(path) ? lib_file_size(path) : 0;
}

std::optional<std::string> lib_file_read(const std::string& path) {
    return lib_file_read2(path, true);
}

std::optional<std::string> lib_file_read2(const std::string& path, bool through_layer) {
    return read_whole(through_layer ? mem_fopen(path, "rb") : mfile(my_fopen(path, "rb"), mfile::closing::by_register),
                      path);
}

bool lib_file_write(const std::string& path, std::string_view bytes) {
    return file_replace(path, bytes);
}

bool lib_file_copy(const std::string& from, const std::string& to) {
    return lib_file_copy2(from, to, false);
}

bool lib_file_copy2(const std::string& from, const std::string& to, bool in_memory) {
    mfile source = mem_fopen(from, "rb");
    if (!source) return false;
    if (in_memory && mem_file_copy(source, to)) return true;

    // A target that already lives in memory is written there. Otherwise the pieces go into a
    // file_replacement, and commit is reached only when the source was read to its end without an
    // error; a broken read thus never commits a partial copy.
    if (mem_file_size(to)) {
        mfile copy = mem_fopen(to, "wb");
        return copy && for_each_piece(source, [&](std::string_view piece) { mem_fputs(piece, copy); }) &&
               mem_fclose(copy);
    }
    file_replacement copy(to);
    return for_each_piece(source, [&](std::string_view piece) { copy.write(piece); }) && copy.commit();
}

bool lib_show_file(const std::string& path, print_fn print) {
    std::optional<std::string> text = lib_file_read(path);
    // The text is passed as an argument and not as the format, so a "%" in the file is printed as
    // it is. With %s the output ends at the first zero byte.
    if (text) print("%s", text->c_str());
    return text.has_value();
}

bool lib_show_file_text(const std::string& path, print_fn print) {
    mfile file = mem_fopen(path, "rb");
    for (std::string line; mem_getline(file, line);) {
        line.resize(str_trim_right(line, "\r\n").size());
        print("%s\r\n", line.c_str());
    }
    return bool(file);
}

std::string_view lib_file_name(std::string_view path) {
    // Both kinds of separator count, so a Windows path is split too. A path that ends in one gives
    // an empty name.
    size_t separator = path.find_last_of("/\\");
    return separator == path.npos ? path : path.substr(separator + 1);
}

std::string lib_file_name_only(std::string_view path) {
    std::string name(lib_file_name(path));
    std::ranges::replace_if(
        name, [](char c) { return std::string_view(" &$+-").find(c) != std::string::npos; }, '_');
    return name;
}

int32_t lib_version_bin_read(mfile& file) {
    char head[4];
    // The four bytes are read as one item, so a shorter file counts as having no version. The file
    // then stands behind the head, ready for the data.
    return mem_fread(head, sizeof head, 1, file) == 1 ? static_cast<int32_t>(get_be32(head)) : 0;
}

int32_t lib_version_text_read(mfile& file) {
    std::string line;
    return mem_getline(file, line) ? str_to_int(line) : 0;
}

bool lib_version_bin_write(mfile& file, int32_t version) {
    return mem_fputs(bin_head(version), file);
}

bool lib_version_text_write(mfile& file, int32_t version) {
    return mem_fputs(text_head(version), file);
}

bool lib_version_bin_add_if_not_there(const std::string& path, int32_t version) {
    // An existing file is a success whatever its head says; the version in it is not compared.
    return lib_exists(path) || file_replace(path, bin_head(version));
}

// A file that is there but cannot be opened just now must not be replaced by an empty one.
bool lib_version_text_add_if_not_there(const std::string& path, int32_t version) {
    return mem_file_size(path) || lib_exists(path) || file_replace(path, text_head(version));
}

std::string lib_temp_file() {
    static int number = 0;
    number = (number + 1) % scratch_files;
    std::string path = file_work("file" + std::to_string(number) + ".tmp");
    if (mem_file_size(path)) mem_remove(path);  // this leaves a disk file of the same name
    mem_remove(path);
    return path;
}

std::optional<temp_file> lib_mktemp(std::string_view pattern, const char* mode) {
    static int count = 0;
    size_t place = pattern.rfind("%d");
    if (place == pattern.npos) return std::nullopt;
    for (int tries = 1; tries < temp_numbers; tries++) {
        // The count goes on from the last call, so names just handed out are not tried again
        // first. The numbers run from 100,000 to 109,999 and always have six digits.
        count = (count + 1) % temp_numbers;
        std::string path = std::string(pattern).replace(place, 2, std::to_string(first_temp_number + count));
        // O_EXCL makes the test and the creation one step: a name that another process takes in
        // between fails with EEXIST and the next number is tried. Any other error would meet each
        // name alike, so it ends the search. The descriptor is for writing only, and mode has to
        // agree with that.
        int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (fd < 0 && errno == EEXIST) continue;
        if (fd < 0) break;
        if (FILE* stream = fdopen(fd, mode)) return temp_file{path, mfile(stream, mfile::closing::plainly)};
        // Without a stream nothing else owns the descriptor or the new empty file, so both are
        // cleared away here.
        close(fd);
        unlink(path.c_str());
        break;
    }
    return std::nullopt;
}

int32_t lib_checksum2(std::string_view bytes) {
    uint32_t sum = 0;
    // The cast gives bytes from 128 up the same negative value on every platform, and the unsigned
    // sum may wrap. "A" adds 1243 + 37 * 65 = 3648, the byte 255 adds 1206. The order of the bytes
    // does not matter, and no bytes give 0.
    for (char byte : bytes) sum += 1243 + 37 * static_cast<signed char>(byte);
    return static_cast<int32_t>(sum);
}

int32_t lib_checksum(const std::string& path) {
    return lib_checksum2(lib_file_read(path).value_or(""));
}

int lib_disk_free_mb() {
    struct statvfs disk;
    if (statvfs(file_root("").c_str(), &disk) != 0) return -1;
    uint64_t block_bytes = disk.f_frsize ? disk.f_frsize : disk.f_bsize, bytes;
    // A product beyond 64 bits is reported as the upper limit. Otherwise the shift by 20 turns
    // bytes into megabytes: 262,144 blocks of 4,096 bytes are 1,024. The limit also makes the
    // result fit an int.
    if (__builtin_mul_overflow(block_bytes, disk.f_bfree, &bytes)) return most_free_mb;
    dmsg("rval=%lu,%lu,%lu\n", block_bytes / 512, bytes / 512, bytes >> 20);
    return static_cast<int>(std::min(bytes >> 20, most_free_mb));
}

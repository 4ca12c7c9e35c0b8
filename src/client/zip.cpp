#include "client/zip.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe_file.h"
#include "client/deflate.h"
#include "client/zip_directory.h"

namespace {

constexpr int compression_level = 6;
constexpr uint16_t made_on_unix = 0x0316;  // by version 2.2 of the format
constexpr uint16_t method_stored = 0, method_deflated = 8;
constexpr uint16_t needed_for_stored = 10, needed_for_deflated = 20;
constexpr uint16_t flag_utf8_name = 1 << 11;
constexpr uint32_t dos_read_only = 0x01, dos_directory = 0x10;
constexpr uint32_t first_dos_time = 0x00210000;  // 1 January 1980
constexpr std::string_view packed_suffixes[] = {".Z", ".zip", ".zoo", ".arc", ".lzh", ".arj"};

const char* error_text(zip_result result) {
    switch (result) {
    case zip_result::wrong_kind: return "A directory in place of a file, or the reverse";
    case zip_result::ok: break;
    case zip_result::cut_short: return "Unexpected end of zip file";
    case zip_result::invalid: return "Zip file structure invalid";
    case zip_result::too_big: return "Entry too big to split";
    case zip_result::read_failed: return "Input file read failure";
    case zip_result::cannot_open: return "Missing or empty zip file";
    case zip_result::write_failed: return "Output file write failure";
    case zip_result::source_missing: return "File not found or no read permission";
    }
    return "";
}

zip_result ziperr(zip_result result, const std::string& archive) {
    emsg("zip error: %s (%s)\n", error_text(result), archive.c_str());
    return result;
}

// It has only even seconds. Rounded up, an unpacked file is never older than its source.
uint32_t dos_time(time_t changed) {
    const time_t even = (changed + 1) & ~time_t{1};
    tm local{};
    if (!localtime_r(&even, &local) || local.tm_year < 80) return first_dos_time;
    return uint32_t(local.tm_year - 80) << 25 | (local.tm_mon + 1) << 21 | local.tm_mday << 16 | local.tm_hour << 11 |
           local.tm_min << 5 | local.tm_sec / 2;
}

struct source_file {
    mode_t mode = S_IFREG | 0644;
    time_t changed = time_now();
    std::string bytes;
};

zip_result read_source(const zip_source& source, source_file& file) {
    if (source.bytes) {
        file.bytes = *source.bytes;
        return zip_result::ok;
    }
    struct stat status;
    if (stat(source.path.c_str(), &status) != 0) return zip_result::source_missing;
    file.mode = status.st_mode;
    file.changed = status.st_mtime;
    if (S_ISDIR(file.mode) != source.name.ends_with('/')) return zip_result::wrong_kind;
    if (S_ISDIR(file.mode)) return zip_result::ok;
    if (size_t(status.st_size) > whole_file_max_bytes) return zip_result::too_big;

    std::optional<std::string> bytes = S_ISREG(file.mode) ? lib_file_read2(source.path, false) : std::nullopt;
    if (!bytes) return zip_result::read_failed;
    if (std::ssize(*bytes) != status.st_size) zipwarn("file size changed while zipping " + source.path);
    file.bytes = std::move(*bytes);
    return zip_result::ok;
}

// Without the flag, readers take a name for the code page of MS-DOS.
uint16_t name_flags(const std::string& name) {
    return std::ranges::any_of(name, [](unsigned char c) { return c >= 0x80; }) ? flag_utf8_name : 0;
}

// Writes the member where the directory was to begin.
zip_result zipup(disk_file& archive, const zip_source& source, zip_directory& directory) {
    source_file file;
    if (const zip_result result = read_source(source, file); result != zip_result::ok) return result;
    const bool is_packed = std::ranges::any_of(
        packed_suffixes, [&](std::string_view suffix) { return lib_stri_ends_with(source.path, suffix); });
    const deflated packed =
        is_packed || file.bytes.empty() ? deflated{.is_useless = true} : mzip_deflate(file.bytes, compression_level);
    const std::string& data = packed.is_useless ? file.bytes : packed.bytes;
    zip_entry member{
        .made_by = made_on_unix,
        .needed = packed.is_useless ? needed_for_stored : needed_for_deflated,
        .flags = name_flags(source.name),
        .method = packed.is_useless ? method_stored : method_deflated,
        .time = dos_time(file.changed),
        .crc = mzip_crc32(0, file.bytes),
        .compressed_size = uint32_t(data.size()),
        .size = uint32_t(file.bytes.size()),
        .internal_attributes = packed.is_text,
        .external_attributes =
            file.mode << 16 | (file.mode & S_IWUSR ? 0 : dos_read_only) | (S_ISDIR(file.mode) ? dos_directory : 0),
        .offset = uint32_t(directory.start),
        .name = source.name,
    };
    const std::string header = zip_local_header(member);
    const int64_t data_at = directory.start + header.size(), end = data_at + data.size();
    if (end >= UINT32_MAX || source.name.size() > UINT16_MAX || directory.members.size() >= UINT16_MAX)
        return zip_result::too_big;
    if (!archive.write_at(directory.start, header) || !archive.write_at(data_at, data)) return zip_result::write_failed;
    directory.members.push_back(std::move(member));
    directory.start = end;
    return zip_result::ok;
}

bool is_left_out(const zip_source& source, const zip_directory& directory) {
    const bool is_there = std::ranges::count(directory.members, source.name, &zip_entry::name) > 0;
    const bool is_unreadable = !source.bytes && access(source.path.c_str(), R_OK) != 0;
    if (is_there) emsg("%s - ignoring since it already exists.\n", source.name.c_str());
    if (is_unreadable) emsg("WARNING: %s - ignoring since can't read/find it.\n", source.name.c_str());
    return is_there || is_unreadable;
}

bool write_end(disk_file& archive, int64_t offset, std::string_view bytes) {
    return archive.write_at(offset, bytes) && archive.truncate(offset + bytes.size());
}

void log_totals(const std::string& archive, const zip_directory& directory) {
    if (directory.members.empty()) zipwarn("zip file empty");
    int64_t size = 0, compressed = 0;
    for (const zip_entry& member : directory.members) {
        size += member.size;
        compressed += member.compressed_size;
    }
    const int64_t percent = size > compressed ? (1 + 200 * (size - compressed) / size) / 2 : 0;
    dmsg("%s: Total bytes=%s, compressed=%s -> %d%% savings\n", archive.c_str(), lib_comma(size).c_str(),
         lib_comma(compressed).c_str(), int(percent));
}

zip_result add_members(disk_file& archive, std::span<const zip_source> sources, zip_directory directory) {
    for (zip_source source : sources) {
        std::ranges::replace(source.name, '\\', '/');
        std::ranges::replace(source.path, '\\', '/');
        if (is_left_out(source, directory)) continue;
        if (const zip_result result = zipup(archive, source, directory); result != zip_result::ok) {
            emsg("Error zipping %s\n", source.name.c_str());
            return result;
        }
    }
    log_totals(archive.path(), directory);
    return write_end(archive, directory.start, zip_directory_bytes(directory)) ? zip_result::ok
                                                                               : zip_result::write_failed;
}

}  // namespace

zip_result zip_add(const std::string& archive, std::span<const zip_source> sources) {
    if (!lib_exists(archive) && !file_replace(archive, zip_directory_bytes({})))
        return ziperr(zip_result::cannot_open, archive);
    disk_file file(archive, open_for::updating);
    if (!file) return ziperr(zip_result::cannot_open, archive);
    zip_directory before;
    if (const zip_result result = readzipfile(file, before); result != zip_result::ok) return ziperr(result, archive);
    const std::optional<std::string> old_end = file.read_up_to(before.start);
    if (!old_end) return ziperr(zip_result::read_failed, archive);

    if (const zip_result result = add_members(file, sources, before); result != zip_result::ok) {
        zipwarn("attempting to restore " + archive + " to its previous state");
        if (!write_end(file, before.start, *old_end)) zipwarn(archive + " is damaged now");
        return ziperr(result, archive);
    }
    return file.close() ? zip_result::ok : ziperr(zip_result::write_failed, archive);
}

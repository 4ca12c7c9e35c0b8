#include "core/vars.h"

#include <cstdio>
#include <cstring>
#include <optional>

#include "base/bytes.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"

vars_record vars;

namespace {

constexpr int32_t format_version = 101;
constexpr int32_t unchecked_version = 100;  // it had no check value yet
constexpr int32_t expected_check_value = 25532;
constexpr int record_size = 2000;
constexpr size_t file_size = 4 + record_size;
constexpr int backup_rest_s = 5;  // a burst of saves does not push an older state out of the backup

// The layout, for reading and writing alike. Offsets count from the start of the file.
template <typename Record, typename Number, typename Text>
void for_each_field(Record& record, Number number, Text text) {
    number(4, record.last_uid);
    number(8, record.last_gid);
    number(12, record.local_hid);
    text(16, 16, record.version);
    number(32, record.client_version);
    number(36, record.is_running);
    number(40, record.last_time);
    number(44, record.last_slave_hid);
    number(48, record.check_value);
    number(52, record.last_talk_id);
    text(56, 128, record.last_master);
    number(184, record.first_uid);
    number(320, record.last_ugid);
    number(324, record.files_built);
    number(328, record.new_client_time);
    number(332, record.last_daily);
    number(336, record.upgraded);
    number(340, record.site_number);
}
constexpr size_t reserved_offset = 188;

std::string encode(const vars_record& record) {
    std::string bytes(file_size, '\0');
    put_be32(bytes.data(), format_version);
    for_each_field(
        record, [&](size_t at, auto field) { put_be32(&bytes[at], static_cast<uint32_t>(field)); },
        [&](size_t at, size_t size, const std::string& field) { field.copy(&bytes[at], size - 1); });
    memcpy(&bytes[reserved_offset], record.reserved.data(), record.reserved.size());
    return bytes;
}

// Times are read without a sign, which carries them beyond 2038.
vars_record decode(std::string_view bytes) {
    vars_record record;
    for_each_field(
        record, [&]<typename Field>(size_t at, Field& field) { field = static_cast<Field>(get_be32(&bytes[at])); },
        [&](size_t at, size_t size, std::string& field) { field.assign(&bytes[at], strnlen(&bytes[at], size - 1)); });
    bytes.copy(record.reserved.data(), record.reserved.size(), reserved_offset);
    return record;
}

struct reading {
    std::optional<vars_record> record;
    std::string problem;  // why there is no record
};

reading read_record(const std::string& path) {
    const disk_file file(path, open_for::reading);
    if (!file)
        return {.problem = str_format("Failed to load persistent variables - could not find {%s}", path.c_str())};
    const std::optional<std::string> bytes = file.read_at(0, file_size);
    if (!bytes)
        return {.problem =
                    str_format("Could not read full block size (%d bytes) from {%s}", record_size, path.c_str())};

    const auto version = static_cast<int32_t>(get_be32(bytes->data()));
    if (version < unchecked_version) return {.problem = str_format("Invalid version value in vars file (%d)", version)};
    const vars_record record = decode(*bytes);
    if (version > unchecked_version && record.check_value != expected_check_value)
        return {.problem =
                    str_format("Invalid check value in vars file (%d!=%d)", record.check_value, expected_check_value)};
    return {record};
}

// "which" is "", "backup " or "default ".
void vars_log(const char* verb, const char* which) {
    imsg("%s the following %spersistent variable values:\n", verb, which);
    imsg("local_hid=%d is_running=%d check_value=%d\n", vars.local_hid, vars.is_running, vars.check_value);
}

bool load_from(const std::string& path, bool quiet) {
    const reading found = read_record(path);
    if (found.record)
        vars = *found.record;
    else if (!quiet)
        imsg("%s\n", found.problem.c_str());
    return found.record.has_value();
}

// The base asks for them through these when it chooses a layout.
[[maybe_unused]] const bool ids_told =
    (file_set_last_ids([] { return vars.last_uid; }, [] { return vars.last_gid; }), true);

bool write_whole(const std::string& path, std::string_view bytes) {
    disk_file file(path, open_for::creating);
    return file && file.truncate(0) && file.write_at(0, bytes) && file.close();
}

// A rename keeps the file's time, so the backup's age is that of its content. A damaged file never becomes the backup.
void keep_as_backup(const std::string& path) {
    const std::string backup = file_work("vars.dat2");
    if (time(nullptr) - lib_file_time(backup) <= backup_rest_s || !read_record(path).record) return;
    if (rename(path.c_str(), backup.c_str()) != 0)
        emsg("Failed to rename (%s) to (%s)\n", path.c_str(), backup.c_str());
}

}  // namespace

// Nothing old is touched before the new file is whole.
bool vars_save() {
    dmsg("vars_save()\n");
    const std::string path = file_work("vars.dat"), temp = file_work("vars.tmp");
    vars.check_value = expected_check_value;
    if (!write_whole(temp, encode(vars))) {
        emsg("Failed to save persistent variables - could not write to {%s}\n", temp.c_str());
        remove(temp.c_str());
        return false;
    }
    keep_as_backup(path);
    if (rename(temp.c_str(), path.c_str()) == 0) return true;
    emsg("Failed to rename (%s) to (%s)\n", temp.c_str(), path.c_str());
    return false;
}

bool vars_load(bool quiet) {
    const std::string path = file_work("vars.dat"), backup = file_work("vars.dat2");
    imsg("vars_load() file-size=%ld\n", long{lib_disk_file_size(path)});
    if (quiet) return load_from(path, true);

    if (load_from(path, false)) {
        vars_log("Read", "");
        return true;
    }
    imsg("Trying backup vars file (%s) (%ld)\n", backup.c_str(), long{lib_disk_file_size(backup)});
    if (load_from(backup, false)) {
        vars_log("Read", "backup ");
        return true;
    }
    vars_defaults();
    vars_log("Using", "default ");
    return false;
}

void vars_defaults() {
    vars = {};
}

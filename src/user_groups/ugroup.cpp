// The group file and its index. Member lists are umembers.cpp.
#include "user_groups/ugroup.h"

#include <cerrno>
#include <cstring>

#include "base/bytes.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "core/vars.h"

namespace {

constexpr uint32_t file_version = 3;
constexpr size_t head_size = 8;
constexpr size_t ugroup_size = 224, ugroup_size_old = 56;
constexpr size_t numbers_size = 24;  // the end of a record of either size; the name has the rest

std::map<int, ugroup> groups;
std::map<int, int64_t> offsets;
int64_t file_end = 0;      // behind the last whole record; 0 without a file
bool is_unusable = false;  // there is a file that we do not understand, and so leave alone
int num_deleted = 0;

std::string file_ugroups() {
    return file_root("ugroups.dat");
}

std::string file_head() {
    std::string head;
    append_be32(head, file_version);
    append_be32(head, ugroup_size);
    return head;
}

std::string ugroup_encode(const ugroup& group) {
    std::string record = stringwidth(group.name, ugroup_max_name);
    record.resize(ugroup_size - numbers_size);
    for (const uint32_t number :
         {uint32_t(group.hid), uint32_t(group.ugid), group.flags, group.reserved, uint32_t(group.creator), 0u})
        append_be32(record, number);
    return record;
}

ugroup ugroup_decode(std::string_view record) {
    const size_t name_size = record.size() - numbers_size;
    const char* numbers = record.data() + name_size;
    return {.name = std::string(record.data(), strnlen(record.data(), std::min(name_size, ugroup_max_name))),
            .hid = int32_t(get_be32(numbers)),
            .ugid = int32_t(get_be32(numbers + 4)),
            .flags = get_be32(numbers + 8),
            .reserved = get_be32(numbers + 12),
            .creator = int32_t(get_be32(numbers + 16))};
}

struct group_file {
    std::vector<ugroup> records;
    size_t record_size = 0;  // 0: there is no file yet
};

// Nothing when there is a file that cannot be used.
std::optional<group_file> ugroups_read() {
    const std::string path = file_ugroups(), old = file_root("ugroups.old");
    if (!lib_exists(path) && lib_exists(old) && !mem_rename(old, path)) return {};
    if (lib_file_size(path) < int64_t(head_size)) {
        imsg("Can't read %s %s\n", path.c_str(), strerror(ENOENT));
        return group_file{};
    }
    const std::optional<std::string> bytes = disk_file(path, open_for::reading).read_up_to(0);
    if (!bytes) return {};
    if (const uint32_t version = get_be32(bytes->data()); version != file_version) {
        emsg("Invalid ugroup file version (%d != %d)\n", int(version), int(file_version));
        return {};
    }
    group_file file{.record_size = get_be32(bytes->data() + 4)};
    if (file.record_size != ugroup_size && file.record_size != ugroup_size_old) {
        emsg("ugroup record size not correct (%d != %d)\n", int(file.record_size), int(ugroup_size));
        return {};
    }
    for (size_t at = head_size; at + file.record_size <= bytes->size(); at += file.record_size)
        file.records.push_back(ugroup_decode(std::string_view(*bytes).substr(at, file.record_size)));
    return file;
}

bool ugroups_rewrite(const std::vector<ugroup>& records) {
    file_replacement file(file_ugroups(), {.temp_path = file_root("ugroups.new")});
    file.write(file_head());
    for (const ugroup& group : records)
        if (!(group.flags & ugroup_flag::deleted)) file.write(ugroup_encode(group));
    return file.commit();
}

void ugindex_add(const ugroup& group, int64_t offset) {
    if (group.hid != host_id()) return;
    vars.last_ugid = std::max(vars.last_ugid, group.ugid);  // the counter may have been lost
    if (group.flags & ugroup_flag::deleted) {
        num_deleted++;
        groups.erase(group.ugid);
        offsets.erase(group.ugid);
    } else {
        groups[group.ugid] = group;
        offsets[group.ugid] = offset;
    }
}

bool ugroup_write(const ugroup& group, int64_t offset) {
    disk_file file(file_ugroups(), open_for::creating);
    const bool has_head = file_end > 0 || (file && file.write_at(0, file_head()));
    if (!file || !has_head || !file.write_at(offset, ugroup_encode(group)) || !file.close()) return false;
    file_end = std::max(file_end, offset + int64_t(ugroup_size));
    ugindex_add(group, offset);
    return true;
}

bool ugroup_members_change_hid(int ugid, int old_hid, int new_hid) {
    const umember_list* stored = ugroup_members_get(ugid);
    if (!stored) return true;
    umember_list changed;
    for (umember member : *stored) {
        if (member.hid == old_hid) member.hid = new_hid;
        changed.add(std::move(member));
    }
    return umembers_save(ugid, changed);
}

}  // namespace

const ugroup* ugroup_get(int ugid) {
    const auto found = groups.find(ugid);
    return found == groups.end() ? nullptr : &found->second;
}

const std::map<int, ugroup>& ugroup_all() {
    return groups;
}

std::string ugroup_display(int ugid) {
    const ugroup* group = ugroup_get(ugid);
    return group ? group->name : "";
}

ugroup ugroup_create_temp(std::string_view name) {
    return {.name = stringwidth(name, ugroup_max_name), .hid = host_id()};
}

bool ugroup_set(const ugroup& group) {
    const ugroup* stored = ugroup_get(group.ugid);
    if (!stored || group.hid != stored->hid) return false;
    imsg("ugroup_set(%d:%d:%s)\n", group.hid, group.ugid, group.name.c_str());
    return group == *stored || ugroup_write(group, offsets.at(group.ugid));
}

bool ugroup_add(const ugroup& group) {
    if (ugroup_get(group.ugid)) return ugroup_set(group);
    return !is_unusable && ugroup_write(group, std::max<int64_t>(file_end, head_size));
}

int ugroup_next_id() {
    vars.last_ugid++;
    return vars_save() ? vars.last_ugid : 0;
}

bool ugroups_change_hid(int old_hid, int new_hid) {
    std::optional<group_file> file = ugroups_read();
    if (!file || file->records.empty()) return file.has_value();
    for (ugroup& group : file->records) {
        if (group.hid == old_hid) group.hid = new_hid;
        if (!ugroup_members_change_hid(group.ugid, old_hid, new_hid)) return false;
    }
    return ugroups_rewrite(file->records);
}

void ugroup_init() {
    ugroup_free();
    std::optional<group_file> file = ugroups_read();
    if (file && file->record_size == ugroup_size_old)
        file = ugroups_rewrite(file->records) ? ugroups_read() : std::nullopt;
    is_unusable = !file;
    if (!file || file->record_size == 0) return;

    const int last_ugid = vars.last_ugid;
    file_end = head_size;
    for (const ugroup& group : file->records) {
        ugindex_add(group, file_end);
        file_end += ugroup_size;
    }
    if (vars.last_ugid != last_ugid) vars_save();
}

void ugroup_remove_deleted() {
    if (num_deleted == 0) return;
    imsg("Found deleted ugroups to remove\n");
    const std::optional<group_file> file = ugroups_read();
    if (file && ugroups_rewrite(file->records)) ugroup_init();
}

void ugroup_free() {
    groups.clear();
    offsets.clear();
    file_end = num_deleted = 0;
    umembers_cache_free();
}

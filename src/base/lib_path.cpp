#include "base/lib_path.h"

#include <algorithm>

#include "base/dlib.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"

namespace {

std::string data_dir = ".";

// Where the flat layout of users or of groups ends.
struct layout_change {
    const char* file;
    int32_t earliest;
    int32_t (*last_id)() = nullptr;
    int32_t first_deep_id = 0;  // 0 until it is known
};

layout_change user_layout = {"users/hash_change.txt", 10'000};
layout_change group_layout = {"items/hash_change.txt", 100};

int32_t first_deep_id(layout_change& layout) {
    if (layout.first_deep_id > 0) return layout.first_deep_id;
    std::string path = file_root(layout.file);
    int32_t id = str_to_int(line_reader(path).next().value_or(""));
    if (id < layout.earliest) {
        // Every id in use stays where it was stored.
        id = std::max(layout.earliest, std::min(layout.last_id(), INT32_MAX - 1) + 1);
        lib_mkdir(path);
        // Until the choice is on the disk nothing may go into the deep layout, or the next run would not find it.
        if (!file_replace(path, std::to_string(id) + "\n", {.sync = true})) return INT32_MAX;
    }
    return layout.first_deep_id = id;
}

}  // namespace

std::string path_join(std::initializer_list<std::string_view> components) {
    size_t length = 0;
    for (std::string_view component : components) length += component.size() + 1;
    std::string path;
    path.reserve(length);
    for (std::string_view component : components) path.append(component).push_back('/');
    path.pop_back();
    return path;
}

void file_set_root(std::string_view path) {
    data_dir = path.empty() ? "." : path;
}

const std::string& file_data_dir() {
    return data_dir;
}

void lib_init() {
    lib_mkdir(file_work(""));
}

std::string file_root(std::string_view name) {
    return path_join({data_dir, name});
}

std::string file_work(std::string_view name) {
    return path_join({data_dir, "work", name});
}

std::string file_client(std::string_view name) {
    return path_join({data_dir, "client", name});
}

std::string file_lang(std::string_view name) {
    return path_join({data_dir, "lang", name});
}

std::string file_partn(int n) {
    return file_work(str_format("part_%d.tmp", n));
}

std::string file_smtp(int n) {
    return file_work(str_format("m_%d.tmp", n));
}

std::string file_nntp(int n) {
    return file_work(str_format("n_%d.tmp", n));
}

int32_t user_change_hash_at() {
    return first_deep_id(user_layout);
}

int32_t group_change_hash_at() {
    return first_deep_id(group_layout);
}

void file_set_last_ids(int32_t (*last_uid)(), int32_t (*last_gid)()) {
    user_layout.last_id = last_uid;
    group_layout.last_id = last_gid;
}

std::string file_user_dir(int32_t uid) {
    const char* data = data_dir.c_str();
    if (uid < user_change_hash_at()) return str_format("%s/users/u%d/%d", data, uid / 100, uid);
    return str_format("%s/users/uhigh/u%d/u%d/u%d/u%d/%d", data, uid / 100'000'000, uid / 1'000'000 % 100,
                      uid / 10'000 % 100, uid / 100 % 100, uid);
}

std::string file_user_file(int32_t uid, std::string_view name) {
    return path_join({file_user_dir(uid), name});
}

std::string file_loggedin(int32_t uid) {
    return file_user_file(uid, "u_login.dat");
}

std::string file_sub(int32_t uid) {
    return file_user_file(uid, "sub.dat");
}

std::string file_sub_new(int32_t uid) {
    return file_user_file(uid, "sub.new");
}

std::string file_user(int32_t uid) {
    return file_user_file(uid, "u_info.dat");
}

std::string file_items_dir(int32_t gid) {
    const char* data = data_dir.c_str();
    if (gid < group_change_hash_at()) return str_format("%s/items/%d", data, gid);
    return str_format("%s/items/high/g%d/g%d/%d", data, gid / 10'000, gid / 100, gid);
}

std::string file_group(int32_t gid, std::string_view name) {
    return path_join({file_items_dir(gid), name});
}

std::string file_item_idx(int32_t gid, int bucket) {
    return file_group(gid, str_format("i_%d.idx", bucket));
}

std::string file_item_itm(int32_t gid, int bucket) {
    return file_group(gid, str_format("i_%d.itm", bucket));
}

std::string file_ifile_idx(int32_t gid) {
    return file_group(gid, "ifile.idx");
}

std::string file_ifile_idx_new(int32_t gid) {
    return file_group(gid, "ifile.idx_new");
}

std::string file_ifile_n(int32_t gid, int32_t fid) {
    return file_group(gid, str_format("f_%d.dat", fid));
}

std::string file_members(int32_t gid) {
    return file_group(gid, "members.dat");
}

std::string file_members_new(int32_t gid) {
    return file_group(gid, "members.new");
}

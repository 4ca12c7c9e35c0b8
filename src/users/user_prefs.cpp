// The stored preferences and their cache. What templates and the desktop client see of them is in pref_show.cpp.
#include "users/user_prefs.h"

#include <algorithm>
#include <list>
#include <optional>
#include <unordered_map>
#include <vector>

#include "base/dlib.h"
#include "base/lib_encode.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "base/xlate.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "users/pref_table.h"
#include "users/user_notices.h"
#include "web/request.h"

namespace {

// ---- Built-in defaults

std::vector<std::string> built_ins;  // by position; empty until they are needed

std::string built_in_of(const pref_row& row) {
    if (!row.follows) return row.built_in;
    if (ini_is_time(*row.follows)) return std::to_string(ini_get_time(*row.follows));
    return ini_true(*row.follows) ? "true" : "false";
}

const std::string& built_in_at(int position) {
    if (built_ins.empty()) {
        built_ins.resize(user_prefs_count);
        for (const pref_row& row : pref_table()) built_ins[row.position] = built_in_of(row);
    }
    return built_ins[position];
}

// ---- The file

std::string prefs_path(int uid) {
    return file_user_file(uid, "info.dat");
}

// The key of a scrambled value is the preference's name, so that a file means the same in any user's directory.
std::string prefs_encode(const pref_set& prefs) {
    std::string text;
    for (const auto& [position, value] : prefs.values) {
        const pref_row& row = *pref_at(position);
        const bool secret = row.type == pref_type::password;
        text += row.name;
        text += ' ' + lib_string_encode(secret ? xlate_encrypt_password(row.name, value, true) : value) + '\n';
    }
    return text;
}

void prefs_decode_line(pref_set& prefs, std::string_view line) {
    const text_halves halves = str_cut(line, ' ');
    const pref_row* row = pref_find(halves.before);
    if (!row) return;
    const std::string value = lib_string_decode(halves.after);
    const bool secret = row->type == pref_type::password;
    user_pref_set_num(prefs, row->position, secret ? xlate_decrypt_password(row->name, value, true) : value);
}

struct stored_prefs {
    pref_set prefs;
    bool has_file = false;
};

std::optional<stored_prefs> prefs_read(int uid) {
    line_reader lines(prefs_path(uid));
    stored_prefs stored{{uid, {}}, lines.is_open()};
    while (const auto line = lines.next()) prefs_decode_line(stored.prefs, *line);
    if (lines.failed()) return {};
    return stored;
}

// ---- The cache. It also remembers who has no file. Nothing in it is newer than the disk.

constexpr size_t cache_max_bytes = 16 << 20;  // about 60,000 users who have changed a value or two
constexpr size_t bytes_per_user = 128, bytes_per_value = 80;

std::list<stored_prefs> cache;  // the last used first
std::unordered_map<int, std::list<stored_prefs>::iterator> cache_by_uid;
size_t cache_bytes = 0;

size_t cache_cost(const stored_prefs& stored) {
    size_t bytes = bytes_per_user;
    for (const auto& [position, value] : stored.prefs.values) bytes += bytes_per_value + value.size();
    return bytes;
}

const stored_prefs& cache_put(stored_prefs stored) {
    const int uid = stored.prefs.uid;
    user_pref_cache_clear_one(uid);
    cache_bytes += cache_cost(stored);
    while (cache_bytes > cache_max_bytes && !cache.empty()) user_pref_cache_clear_one(cache.back().prefs.uid);
    cache_by_uid[uid] = cache.insert(cache.begin(), std::move(stored));
    return cache.front();
}

// Good until the next call. Null when his file cannot be read; the next call tries again.
const stored_prefs* cache_get(int uid) {
    if (const auto found = cache_by_uid.find(uid); found != cache_by_uid.end()) {
        cache.splice(cache.begin(), cache, found->second);
        return &cache.front();
    }
    std::optional<stored_prefs> stored = prefs_read(uid);
    return stored ? &cache_put(std::move(*stored)) : nullptr;
}

bool may_have_file(int uid) {
    return uid > 0 || uid == site_defaults_uid;
}

struct prefs_in_force {
    const pref_set& prefs;  // his own or the site's; good until the cache is asked again
    bool unreadable;
};

// The site's defaults are for future users, who get a copy: one without a file came when there were none. They stand
// in only for nobody in particular, and for a file that cannot be read.
prefs_in_force in_force(int uid) {
    static const pref_set only_built_ins;
    const stored_prefs* own = uid > 0 ? cache_get(uid) : nullptr;
    if (own) return {own->prefs, false};
    const stored_prefs* site = cache_get(site_defaults_uid);
    return {site ? site->prefs : only_built_ins, uid > 0 || !site};
}

bool prefs_write(const pref_set& prefs) {
    if (prefs.unreadable || !may_have_file(prefs.uid)) return false;
    const std::string path = prefs_path(prefs.uid), text = prefs_encode(prefs);
    if (!lib_is_dir(file_user_dir(prefs.uid))) lib_mkdir(path);
    if (!kalto_disk_takes_file(path, std::ssize(text)) || !file_replace(path, text, {.mode = 0600})) return false;
    cache_put({prefs, true});
    return true;
}

}  // namespace

// ---- All values of one user

pref_set user_prefs_get(int uid) {
    const prefs_in_force found = in_force(uid);
    return {uid, found.prefs.values, found.unreadable};
}

const std::string& user_pref_get_num(const pref_set& prefs, int position) {
    static const std::string none;
    if (position < 0 || position >= user_prefs_count) return none;
    const auto found = prefs.values.find(position);
    return found == prefs.values.end() ? built_in_at(position) : found->second;
}

const std::string& user_pref_get(const pref_set& prefs, std::string_view name) {
    const pref_row* row = pref_find(name);
    return user_pref_get_num(prefs, row ? row->position : -1);
}

bool user_pref_true(const pref_set& prefs, std::string_view name) {
    const std::string& value = user_pref_get(prefs, name);
    return value.starts_with('1') || equal_nocase(value, "true");
}

bool user_pref_set_num(pref_set& prefs, int position, std::string_view value) {
    const pref_row* row = pref_at(position);
    if (!row) return false;
    value = utf8_cut(value, row->max_bytes);
    if (value == user_pref_get_num(prefs, position)) return false;
    if (value == built_in_at(position))
        prefs.values.erase(position);
    else
        prefs.values[position] = value;
    return true;
}

bool user_pref_set(pref_set& prefs, std::string_view name, std::string_view value) {
    const pref_row* row = pref_find(name);
    return row && user_pref_set_num(prefs, row->position, value);
}

void user_prefs_restore_defaults(pref_set& prefs) {
    const std::string groups_made = user_pref_get(prefs, "num_ugroups");
    const prefs_in_force site = in_force(site_defaults_uid);
    prefs.values = site.prefs.values;
    prefs.unreadable |= site.unreadable;
    user_pref_set(prefs, "num_ugroups", groups_made);
}

bool user_prefs_save(const pref_set& prefs) {
    if (!prefs_write(prefs)) return false;
    if (prefs.uid != site_defaults_uid) user_notices.prefs_changed(prefs.uid);
    return true;
}

bool user_prefs_copy_defaults(int uid) {
    user_pref_cache_clear_one(uid);
    const stored_prefs* site = cache_get(site_defaults_uid);
    return site && (!site->has_file || prefs_write({uid, site->prefs.values}));
}

// ---- One value

std::string user_value_get(int uid, std::string_view name) {
    return user_pref_get(in_force(uid).prefs, name);
}

bool user_value_true(int uid, std::string_view name) {
    return user_pref_true(in_force(uid).prefs, name);
}

int user_value_int(int uid, std::string_view name) {
    return str_to_int(user_pref_get(in_force(uid).prefs, name));
}

bool user_value_set(int uid, std::string_view name, std::string_view value) {
    pref_set prefs = user_prefs_get(uid);
    return user_pref_set(prefs, name, value) ? user_prefs_save(prefs) : !prefs.unreadable;
}

std::string user_value_get_default(std::string_view name) {
    return user_value_get(site_defaults_uid, name);
}

bool user_wants_smileys() {
    const int uid = cmd_cur_local_uid();
    return uid <= 0 || user_value_true(uid, "show_smileys");
}

int user_message_page_size(int uid) {
    return std::clamp(user_value_int(uid, "page_size"), 2, 999);
}

friend_prefs user_get_friend_prefs(int uid) {
    const pref_set& prefs = in_force(uid).prefs;
    return {.online = user_pref_get(prefs, "online_focus").empty() || user_pref_true(prefs, "online_focus"),
            .offline = user_pref_true(prefs, "offline_focus")};
}

bool user_set_friend_prefs(int uid, friend_prefs wanted) {
    pref_set prefs = user_prefs_get(uid);
    user_pref_set(prefs, "online_focus", wanted.online ? "1" : "0");
    user_pref_set(prefs, "offline_focus", wanted.offline ? "1" : "0");
    return user_prefs_save(prefs);
}

// ---- Life cycle

void user_pref_cache_clear_one(int uid) {
    const auto found = cache_by_uid.find(uid);
    if (found == cache_by_uid.end()) return;
    cache_bytes -= cache_cost(*found->second);
    cache.erase(found->second);
    cache_by_uid.erase(found);
}

void user_pref_cache_clear() {
    cache_by_uid.clear();
    cache.clear();
    cache_bytes = 0;
}

void user_prefs_init_defaults() {
    user_pref_cache_clear();
    built_ins.clear();
}

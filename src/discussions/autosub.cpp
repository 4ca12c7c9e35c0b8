// The groups to which every new user is subscribed. autosub.dat has a line "hid gid auto_open" for each.
#include <algorithm>
#include <deque>

#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "discussions/group_index.h"
#include "discussions/sub.h"

namespace {

// One line of the file; the pair of hid and gid identifies it.
struct autosub_entry {
    int hid, gid;
    bool auto_open;
};

std::deque<autosub_entry> entries;  // newest first

std::string autosub_path() {
    return file_root("autosub.dat");
}

auto is_group(int hid, int gid) {
    return [=](const autosub_entry& entry) { return entry.hid == hid && entry.gid == gid; };
}

// Null if the group is not listed. The pointer leads into entries, so don't keep it across a
// removal or a reload.
autosub_entry* autosub_find(int hid, int gid) {
    const auto found = std::ranges::find_if(entries, is_group(hid, gid));
    return found == entries.end() ? nullptr : &*found;
}

// Writes the whole list anew by way of a temporary file; auto_open becomes 0 or 1, as in "1 12 1".
bool autosub_save() {
    std::string text;
    for (const autosub_entry& entry : entries) text += str_format("%d %d %d\n", entry.hid, entry.gid, entry.auto_open);
    return file_replace(autosub_path(), text, {.temp_path = file_root("autosub.tmp")});
}

}  // namespace

void autosub_load() {
    entries.clear();
    for (line_reader lines(autosub_path()); const std::optional<std::string_view> line = lines.next();) {
        const int hid = str_to_int(get_word(*line, 0)), gid = str_to_int(get_word(*line, 1));
        // Lines without a positive hid and gid are skipped, and so disappear from the file at the
        // next save.
        if (hid >= 1 && gid >= 1) entries.push_front({hid, gid, str_to_int(get_word(*line, 2)) != 0});
    }
}

bool autosub_check(int hid, int gid) {
    return autosub_find(hid, gid) != nullptr;
}

// False both for a group that is not listed and for one listed without auto_open.
bool autosub_check_open(int hid, int gid) {
    const autosub_entry* entry = autosub_find(hid, gid);
    return entry && entry->auto_open;
}

// True also when nothing had to change, in which case the file is not written. If saving fails the
// result is false, but the list in memory keeps the change.
bool autosub_set(int hid, int gid, bool on, bool auto_open) {
    if (!on) return std::erase_if(entries, is_group(hid, gid)) == 0 || autosub_save();
    autosub_entry* entry = autosub_find(hid, gid);
    if (entry && entry->auto_open == auto_open) return true;
    (entry ? *entry : entries.emplace_front()) = {hid, gid, auto_open};
    return autosub_save();
}

void autosub_do(int uid) {
    for (const autosub_entry& entry : entries) {
        // Only groups of this host can be looked up here; those of other hosts are always passed
        // on to sub_do.
        const bool is_gone = entry.hid == host_id() && !group_local(entry.gid);
        if (!is_gone) sub_do(host_id(), uid, entry.hid, entry.gid, {.auto_open = entry.auto_open}, 0);
    }
}

bool autosub_change_hid(int old_hid, int new_hid) {
    // Starts from the file, so whatever the list in memory held before is dropped.
    autosub_load();
    bool changed = false;
    for (autosub_entry& entry : entries) {
        if (entry.hid != old_hid) continue;
        entry.hid = new_hid;
        changed = true;
    }
    return !changed || autosub_save();
}

/*
 * Keeps each user's folder names in a text file, with a copy in his session while he is logged in.
 * Anybody's names can be read, but adding and deleting need a session, whose copy is first
 * refreshed from the file. A folder is known by its position in the list, so a deleted one leaves
 * an empty name there, which a later folder may take over.
 */
#include "users/folders.h"

#include <algorithm>
#include <optional>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/kalto_alert.h"
#include "users/loggedin.h"

namespace {

std::string names_file(int uid) {
    return file_user_file(uid, "folder_names.txt");
}

// Nothing when there is a file that cannot be read, and so must not be replaced.
std::optional<user_folder_names> names_load(int uid) {
    const std::string path = names_file(uid);
    dmsg("user_folder_names_read(%d,%s)\n", uid, path.c_str());
    line_reader lines(path);
    user_folder_names folders;
    // The first line holds the count and the time of the last change, as in "2 500". Without a
    // blank in it the list stays empty, and the clamp keeps a damaged count between 0 and
    // max_folders.
    if (const text_halves head = str_cut(lines.next().value_or(""), ' '); head.found) {
        folders.changed = str_to_int64(head.after);
        folders.names.resize(std::clamp(str_to_int(head.before), 0, int(max_folders)));
    }
    // Lines missing at the end become empty names, that is, free positions.
    for (std::string& name : folders.names) name = utf8_cut(lines.next().value_or(""), max_folder_name_bytes);
    if (lines.failed()) return {};
    dmsg("user_folder_names_read(%d)=%d\n", uid, int(folders.names.size()));
    return folders;
}

// With the names read anew, as that may have failed at his login. Null when it fails now, or he is not logged in.
loggedin_entry* session_for_change(int uid) {
    loggedin_entry* session = user_find_online(uid);
    std::optional<user_folder_names> folders = session ? names_load(uid) : std::nullopt;
    if (!folders) return nullptr;
    session->folder_names = std::move(*folders);
    return session;
}

// A position just behind the last adds one.
bool rename_folder(loggedin_entry& session, size_t position, std::string_view name) {
    // Works on a copy, so that a failed write leaves the session with the names it had.
    user_folder_names folders = session.folder_names;
    // The position must not exceed the size, as it is used as an index without a further check;
    // both callers see to that.
    if (position == folders.names.size()) folders.names.emplace_back();
    folders.names[position] = name;
    folders.changed = time_now();
    if (!user_folder_names_write(session.uid, folders)) return false;
    session.folder_names = std::move(folders);
    return true;
}

}  // namespace

user_folder_names user_folder_names_read(int uid) {
    // An unreadable file looks like an empty list here, so this result is no basis for a change;
    // session_for_change tells the two apart.
    return names_load(uid).value_or(user_folder_names());
}

bool user_folder_names_write(int uid, const user_folder_names& folders) {
    std::string text = str_format("%d %lld\n", int(folders.names.size()), static_cast<long long>(folders.changed));
    // One name to a line, free positions as empty lines; a line break within a name would shift
    // all that follow.
    for (const std::string& name : folders.names) text += name + '\n';
    const std::string path = names_file(uid);
    lib_mkdir(path);
    return kalto_disk_takes_file(path, std::ssize(text)) && file_replace(path, text);
}

// The result is the session's own list, not a copy, and shows later changes; null when he is not
// logged in.
const user_folder_names* user_folder_names_get(int uid) {
    const loggedin_entry* session = user_find_online(uid);
    return session ? &session->folder_names : nullptr;
}

int user_folder_names_add(int uid, std::string_view name) {
    name = str_until(utf8_cut(name, max_folder_name_bytes), "\r\n");
    loggedin_entry* session = session_for_change(uid);
    // An empty name marks a free position and so cannot be a folder's name.
    if (!session || name.empty()) return -1;
    const std::vector<std::string>& names = session->folder_names.names;
    if (const auto known = std::ranges::find(names, name); known != names.end()) return int(known - names.begin());
    // The first free position, or the size when there is none: "Bills" gets 1 in {"Work", "",
    // "Trips"}, but 2 in {"Work", "Trips"}.
    const size_t position = std::ranges::find(names, "") - names.begin();
    return position < max_folders && rename_folder(*session, position, name) ? int(position) : -1;
}

bool user_folder_name_delete(int uid, int position) {
    loggedin_entry* session = session_for_change(uid);
    if (!session) return false;
    // A folder that does not exist counts as deleted, and nothing is written.
    if (position < 0 || size_t(position) >= session->folder_names.names.size()) return true;
    return rename_folder(*session, position, "");
}

#include "base/delete_tree.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_text.h"

namespace {

constexpr size_t longest_protected_path = 4;
constexpr size_t names_at_once = 10;

bool is_protected(const std::string& directory) {
    return directory.size() <= longest_protected_path || strstri(directory, "winnt");
}

}  // namespace

bool delete_tree(const std::string& path) {
    const std::string directory(str_trim_right(path, "/"));  // "link/" would name what the link points to
    if (lib_is_symlink(directory)) {
        wmsg("Not deleting directory (%s) - it is a symbolic link\n", directory.c_str());
        return mem_remove(directory);
    }
    imsg("Delete Directory Tree (%s)\n", directory.c_str());
    if (is_protected(directory)) return false;

    const std::string pattern = directory + "/*";
    pmsg("Deleting Directory (%s)\n", pattern.c_str());
    for (const std::string& below : wild_find_dir(pattern).names) {
        imsg("Delete Directory Tree3 (%s)\n", below.c_str());
        delete_tree(below);
    }
    delete_dir(directory);
    if (rmdir(directory.c_str()) == 0 || errno == ENOENT) return true;
    emsg("Could not delete directory (%s): %s\n", directory.c_str(), strerror(errno));
    return false;
}

size_t delete_tree_some(const std::string& path, const std::function<bool()>& is_over) {
    if (lib_is_symlink(path) || !lib_is_dir(path)) return mem_remove(path);
    size_t gone = 0;
    for (const std::string& entry : wild_find(path + "/*", names_at_once).names) {
        gone += delete_tree_some(entry, is_over);
        if (gone > 0 && is_over()) return gone;
    }
    return gone + (rmdir(path.c_str()) == 0);
}

void delete_dir(const std::string& directory) {
    imsg("Delete Directory (%s)\n", directory.c_str());
    if (is_protected(directory)) return;
    const std::string pattern = directory + "/*";
    imsg("Delete Directory  (%s)\n", pattern.c_str());
    for (const std::string& entry : wild_find(pattern).names) {
        if (str_contains(lib_file_name(entry), "uninstall.bat")) continue;
        imsg("Removing %s\n", entry.c_str());
        mem_remove(entry);
    }
}

#include "users/user_dir.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "base/delete_tree.h"
#include "base/dir.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/identity.h"
#include "users/user_notices.h"
#include "users/user_table.h"
#include "web/turns.h"

namespace {

constexpr mode_t only_ours = 0700;

void delete_in_turns(const std::string& directory) {
    turns_begin([directory](const turn& now) {
        while (delete_tree_some(directory, [&] { return now.is_over(); }) > 0)
            if (now.is_over()) return true;
        if (lib_exists(directory)) emsg("Could not delete directory (%s)\n", directory.c_str());
        return false;
    });
}

}  // namespace

// A guest's account is used again, perhaps before the files of the last one are gone: hence the second number.
std::string user_dir_doom(int uid) {
    std::string mark = file_root(str_format("users/deleted/%d", uid));
    lib_mkdir(mark);
    for (int n = 1; mkdir(mark.c_str(), only_ours) != 0 && errno == EEXIST; n++)
        mark = file_root(str_format("users/deleted/%d.%d", uid, n));
    return mark;
}

void user_dir_spare(const std::string& mark) {
    rmdir(mark.c_str());
}

bool user_dir_delete(int uid, const std::string& mark) {
    const std::string directory = file_user_dir(uid);
    pmsg("Deleting directory [%s]\n", directory.c_str());
    const bool moved = std::rename(directory.c_str(), mark.c_str()) == 0;  // onto the mark, which is empty
    const bool gone = moved || !lib_exists(directory) || delete_tree(directory);
    delete_in_turns(mark);
    return gone;
}

void user_dir_delete_last(int uid, const std::string& mark) {
    turns_begin([uid, mark, work = user_notices.deleted(uid)](const turn& now) {
        if (work(now)) return true;
        if (!user_dir_delete(uid, mark)) emsg("The files of the deleted user %d are still there\n", uid);
        // While he had subscriptions his record stayed.
        if (const Uinf* user = uinfo_find(host_id(), uid, true)) uinfo_hash_set(*user);
        return false;
    });
}

void user_dirs_init() {
    if (!lib_is_dir(file_root("users/deleted"))) return;
    for (const std::string& mark : wild_find(file_root("users/deleted/*")).names) {
        const int uid = str_to_int(lib_file_name(mark));
        const bool is_still_here = uinfo_find(host_id(), uid);
        if (is_still_here)
            delete_in_turns(mark);
        else
            user_dir_delete_last(uid, mark);
    }
}

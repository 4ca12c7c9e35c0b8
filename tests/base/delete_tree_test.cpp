/*
 * Checks that delete_tree() removes a whole tree but only the links in it, not what they lead to,
 * and that it refuses paths that look like system directories.
 */
#include "base/delete_tree.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "support/process.h"

namespace fs = std::filesystem;

TEST(DeleteTree, RemovesATreeOfAnySizeAndFollowsNoLink) {
    const scratch_dir dir;
    write_file(dir / "kept/file", "x");
    for (const char* file : {"user/.hidden", "user/[a]/b/c", "user/.d/e", "user/back\\slash/f"})
        write_file(dir / file, "x");
    // Hard links give thousands of entries without thousands of separate files.
    for (int i = 0; i < 9001; i++) fs::create_hard_link(dir / "user/.hidden", dir / "user/" + std::to_string(i));
    fs::create_directory_symlink(dir / "kept", dir / "user/link");
    fs::create_symlink(dir / "nowhere", dir / "user/dangling");
    fs::create_directory_symlink(dir / "kept", dir / "link");

    EXPECT_TRUE(delete_tree(dir / "user"));
    // The trailing slash would normally lead through the link to kept, whose file must survive.
    EXPECT_TRUE(delete_tree(dir / "link/"));
    EXPECT_FALSE(file_exists(dir / "user") || fs::is_symlink(dir / "link"));
    EXPECT_EQ(read_file(dir / "kept/file"), "x");
}

TEST(DeleteTree, LeavesWhatLooksLikeASystemDirectory) {
    const scratch_dir dir;
    // The names below are passed as relative paths, so they have to resolve inside the scratch
    // directory.
    fs::current_path(dir.path());
    for (const char* name : {"four", "my/WinNT/x"}) {
        write_file(dir / name + "/file", "x");
        EXPECT_FALSE(delete_tree(name));
        delete_dir(name);
        EXPECT_TRUE(file_exists(dir / name + "/file")) << name;
    }
}

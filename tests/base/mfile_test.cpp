/*
 * Exercises files that can live in memory instead of on the disk. An m in the mode asks for
 * memory; once closed, such a file stays in a table that later calls consult before the disk,
 * until it is written out, removed or replaced. The tests check that both kinds read alike, that
 * the table keeps to its limit, and that a stale memory copy never hides newer data. The table is
 * shared by the whole process.
 */
#include "base/mfile.h"

#include <gtest/gtest.h>

#include "base/lib_file.h"
#include "support/data_dir.h"

namespace {

// Leaves a closed file in the table. A failed ASSERT only returns from this helper, so the calling
// test goes on.
void put_in_memory(const std::string& path, std::string_view bytes) {
    mfile file = mem_fopen(path, "wbm");
    ASSERT_FALSE(mem_file_is_real(file));
    ASSERT_TRUE(mem_fputs(bytes, file) && mem_fclose(file));
}

}  // namespace

TEST(MemFile, ReadsTheSameFromMemoryAsFromTheDisk) {
    data_dir dir;
    const std::string long_line(6000, 'x');
    for (const std::string mode : {"wb", "wbm"}) {
        SCOPED_TRACE(mode);
        const std::string path = dir / mode;
        mfile file = mem_fopen(path, mode.c_str());
        EXPECT_TRUE(lib_version_bin_write(file, -2) && lib_version_text_write(file, 101));
        // 6,000 letters and the five characters after them. With the nine bytes below, that leaves
        // 8 of the 6,022 for the two version marks.
        EXPECT_EQ(mem_fprintf(file, "%s\r\nab\n", long_line.c_str()), 6005);
        EXPECT_EQ(mem_fwrite("123456789", 3, 3, file), 3u);
        EXPECT_TRUE(mem_fclose(file));
        EXPECT_EQ(file_exists(path), mode == "wb");
        EXPECT_EQ(lib_file_size(path), 6022);

        file = mem_fopen(path, "r");
        EXPECT_EQ(lib_version_bin_read(file), -2);
        EXPECT_EQ(lib_version_text_read(file), 101);
        std::string line;
        EXPECT_TRUE(mem_getline(file, line) && line == long_line + "\r\n");
        char buffer[7];
        EXPECT_STREQ(mem_fgets(buffer, sizeof buffer, file), "ab\n");
        // The buffer holds six characters and the null, so 789 is left over: one whole item of two
        // bytes, and then the end.
        EXPECT_STREQ(mem_fgets(buffer, sizeof buffer, file), "123456");
        EXPECT_FALSE(mem_feof(file));
        EXPECT_EQ(mem_fread(buffer, 2, 2, file), 1u);
        mem_fread(buffer, 1, 1, file);
        EXPECT_TRUE(mem_feof(file));
        EXPECT_EQ(mem_fgets(buffer, sizeof buffer, file), nullptr);
        // Unlike fgets, which leaves the buffer alone at the end of a file, mem_fgets empties it.
        EXPECT_STREQ(buffer, "");

        // The old handle must go first, since a file in memory cannot be opened twice.
        file = {};
        mem_fopen(path, "w");
        EXPECT_EQ(lib_file_read(path), "");
    }
    EXPECT_EQ(dir.log("error"), "");
}

TEST(MemFile, RoomIsMadeByWritingOutTheOldestClosedFile) {
    data_dir dir;
    mem_set_max_files(3);
    mfile open = mem_fopen(dir / "open", "wm");
    put_in_memory(dir / "used_again", "1");
    put_in_memory(dir / "oldest", "2");
    // Asking for the size counts as a use, which makes "oldest" the next to go. "open" is older
    // still, but open files are not moved out.
    lib_file_size(dir / "used_again");

    mfile fourth = mem_fopen(dir / "fourth", "wm");
    EXPECT_FALSE(mem_file_is_real(fourth));
    EXPECT_EQ(read_file(dir / "oldest"), "2");
    EXPECT_FALSE(file_exists(dir / "used_again") || file_exists(dir / "open"));

    // Now all three places are held by open files, so the next one falls back to a real stream,
    // and flushing everything cannot succeed.
    mfile again = mem_fopen(dir / "used_again", "r");
    EXPECT_TRUE(mem_fopen(dir / "no_room", "wm").stream());
    EXPECT_FALSE(mem_file_flush_all());
    EXPECT_TRUE(mem_fputs("still here", open) && mfile_to_disk(open));
    EXPECT_EQ(read_file(dir / "open"), "still here");

    mem_set_max_files(0);
    EXPECT_TRUE(mem_fopen(dir / "switched_off", "wm").stream());
}

TEST(MemFile, AnOpenFileIsNotOpenedRemovedOrRenamed) {
    data_dir dir;
    put_in_memory(dir / "closed", "c");
    // The log names the line that opened the file, so this line and the mem_fopen must stay
    // directly next to each other.
    const std::string opener = "mfile_test.cpp " + std::to_string(__LINE__ + 1);
    mfile open = mem_fopen(dir / "open", "wm");

    EXPECT_FALSE(mem_fopen(dir / "open", "r"));
    EXPECT_FALSE(mem_remove(dir / "open"));
    EXPECT_FALSE(mem_rename(dir / "open", dir / "other"));
    EXPECT_FALSE(mem_rename(dir / "closed", dir / "open"));
    // Each of the four refusals above logs one error that names the opener.
    EXPECT_EQ(count_of(dir.log("error"), opener), 4);

    mfile_show();
    EXPECT_TRUE(contains(dir.log("error"), "Unclosed memory file (" + dir / "open,0 bytes) opened in "));
    EXPECT_TRUE(contains(dir.log("error"), "Existing memory file (" + dir / "closed,1 bytes) created in "));
    EXPECT_FALSE(lib_exists_old(dir / "closed"));
    EXPECT_TRUE(mem_fputs("the handle outlives the table", open));
}

TEST(MemFile, RenamesAndCopiesLeaveNoStaleFileInTheWay) {
    data_dir dir;
    put_in_memory(dir / "a", "A");
    put_in_memory(dir / "b", "B");
    // With true the file stays in memory under its new name; without it, as in the rename to "b"
    // below, it goes to the disk and the old "b" in memory has to vanish.
    EXPECT_TRUE(mem_rename(dir / "a", dir / "c", true));
    EXPECT_TRUE(lib_file_copy2(dir / "c", dir / "d", true));
    EXPECT_FALSE(file_exists(dir / "c") || file_exists(dir / "d") || lib_exists_old(dir / "a"));

    EXPECT_TRUE(mem_rename(dir / "c", dir / "b"));
    EXPECT_EQ(read_file(dir / "b"), "A");
    EXPECT_EQ(mem_file_size(dir / "b"), std::nullopt);

    write_file(dir / "real", "R");
    // "d" still has a copy in memory from above, which would hide the new contents if it were
    // kept.
    EXPECT_TRUE(lib_file_copy(dir / "real", dir / "d"));
    EXPECT_EQ(lib_file_read(dir / "d"), "R");
    write_file(dir / "real", "R2");
    EXPECT_TRUE(mem_rename(dir / "real", dir / "d"));
    EXPECT_EQ(lib_file_read(dir / "d"), "R2");

    mem_file_read(dir / "d");
    write_file(dir / "d", "changed on the disk");
    EXPECT_EQ(lib_file_read(dir / "d"), "R2");
    // Only the copy in memory is removed here, and the file on the disk shows through again.
    EXPECT_TRUE(mem_remove(dir / "d"));
    EXPECT_EQ(lib_file_read(dir / "d"), "changed on the disk");
}

TEST(MemFile, OnAFullDiskNothingIsLostAndTheCallerIsTold) {
    data_dir data;
    scratch_dir dir;
    small_disk disk(dir.path(), 64);
    if (!disk.mounted()) GTEST_SKIP() << "no mounts here";
    mem_set_max_files(1);
    put_in_memory(dir / "mail", "Dear Bob");
    disk.fill();

    // This rename has to write to the disk. When that fails, "mail" must stay in memory, from
    // where the last lines fetch it.
    EXPECT_FALSE(mem_rename(dir / "mail", dir / "sent"));
    EXPECT_FALSE(mem_file_flush_all());
    for (size_t size : {1, 16 * 4096}) {  // fails at the close, or long before it
        // The only place is taken by "mail", which cannot be written out, so this opens a real
        // stream. A single byte waits in the buffer until the close, while 64 KB fail during the
        // write, and the close must report both.
        mfile second = mem_fopen(dir / "second", "wm");
        ASSERT_TRUE(second.stream());
        mem_fputs(std::string(size, 'x'), second);
        EXPECT_FALSE(mem_fclose(second)) << size;
    }

    disk.free_ballast();
    EXPECT_TRUE(mem_rename(dir / "mail", dir / "sent"));
    EXPECT_EQ(read_file(dir / "sent"), "Dear Bob");
}

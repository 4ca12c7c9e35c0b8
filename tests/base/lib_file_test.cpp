/*
 * Checks reading, copying and creating files, the process lock, directory scans, wildcard matching
 * and a few small helpers. Tests that touch the disk work inside a directory object of their own
 * and build every path from it. Several go through a failure and then look at the file again,
 * because a refused operation must leave the old contents alone. The lock test needs a second
 * process, since the holder may take its own lock again.
 */
#include "base/lib_file.h"

#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include <gtest/gtest.h>

#include "base/dir.h"
#include "base/wild.h"
#include "support/data_dir.h"

namespace fs = std::filesystem;
using texts = std::vector<std::string>;

TEST(WholeFiles, AreReadAndCopiedWholeOrNotAtAll) {
    data_dir dir;
    std::string bytes;
    // A pattern of 251 bytes doesn't line up with blocks whose size is a power of two, so a block
    // lost or written twice would show.
    for (int i = 0; i < 200'000; i++) bytes += char(i % 251);
    ASSERT_TRUE(lib_file_write(dir / "a", bytes));
    EXPECT_TRUE(lib_file_copy(dir / "a", dir / "b"));
    // Copying a file onto itself must not empty it, and neither failed copy below may touch "b"
    // before it is compared.
    EXPECT_TRUE(lib_file_copy(dir / "b", dir / "b"));
    EXPECT_FALSE(lib_file_copy(dir / "missing", dir / "b"));
    EXPECT_FALSE(lib_file_copy(dir / "work", dir / "b"));
    EXPECT_TRUE(lib_file_read(dir / "b") == bytes);

    // One byte above the limit must refuse the whole file instead of returning its beginning.
    fs::resize_file(dir / "a", whole_file_max_bytes + 1);
    for (const char* name : {"missing", "work", "a"}) EXPECT_FALSE(lib_file_read(dir / name)) << name;
}

TEST(WholeFiles, AVersionHeadIsAddedOnlyToAMissingFile) {
    data_dir dir;
    // The second round finds both files present, so 101 has to survive.
    for (int version : {101, 102}) {
        EXPECT_TRUE(lib_version_bin_add_if_not_there(dir / "bin", version));
        EXPECT_TRUE(lib_version_text_add_if_not_there(dir / "text", version));
    }
    // The binary head is four bytes with the highest first: 101 is 0x65, the letter "e".
    EXPECT_EQ(read_file(dir / "bin"), std::string("\0\0\0e", 4));
    EXPECT_EQ(read_file(dir / "text"), "101\n");

    write_file(dir / "cut", "\1\2\3");
    mfile cut = mem_fopen(dir / "cut", "rb");
    EXPECT_EQ(lib_version_bin_read(cut), 0);
}

TEST(ScratchFiles, AreNewEveryTime) {
    data_dir dir;
    write_file(dir / "work/file1.tmp", "on the disk");
    mem_file_read(dir / "work/file1.tmp");
    EXPECT_EQ(lib_temp_file(), dir / "work/file1.tmp");
    EXPECT_FALSE(lib_exists_old(dir / "work/file1.tmp"));
    // The numbers run from 1 to 9 and then on to 0, so the names repeat after ten calls. This
    // holds only if nothing in the process asked for a scratch name earlier.
    for (int i = 2; i < 10; i++) lib_temp_file();
    EXPECT_EQ(lib_temp_file(), dir / "work/file0.tmp");

    // The directory contains "%s" on purpose: only the "%d" may be filled in. As number 100001 is
    // taken, the next one has to be used.
    write_file(dir / "100%s/pf_100001.tmp", "taken");
    std::optional<temp_file> made = lib_mktemp(dir / "100%s/pf_%d.tmp", "w");
    ASSERT_TRUE(made);
    EXPECT_TRUE(mem_fputs("secret", made->file) && mem_fclose(made->file));
    EXPECT_EQ(read_file(dir / "100%s/pf_100002.tmp"), "secret");
    EXPECT_EQ(fs::status(made->path).permissions(), fs::perms(0600));
    EXPECT_FALSE(lib_mktemp(dir / "missing/%d", "w"));
    EXPECT_EQ(dir.log("error"), "");
}

TEST(ProcessLock, KeepsOtherProcessesAwayUntilItIsFreed) {
    scratch_dir dir;
    auto another_process_gets_it = [&] {
        // The child drops its inherited hold before it tries, which must not release the parent's
        // lock. _exit hands back the result as 1 or 0 and skips the exit handlers copied from the
        // parent.
        if (fork() == 0) lib_free_process_lock(), _exit(lib_get_process_lock(dir / "new/lock"));
        int status;
        wait(&status);
        return WEXITSTATUS(status) == 1;
    };
    ASSERT_TRUE(lib_get_process_lock(dir / "new/lock"));
    EXPECT_TRUE(lib_get_process_lock(dir / "new/lock"));
    EXPECT_FALSE(another_process_gets_it());
    // One release is enough although the lock was taken twice.
    lib_free_process_lock();
    EXPECT_TRUE(another_process_gets_it());
}

TEST(Directories, AreMadeUpToTheFileAndScannedByWildcard) {
    scratch_dir dir;
    lib_mkdir(dir / "a.d/b\\c/file");
    EXPECT_TRUE(lib_is_dir(dir / "a.d/b/c"));
    EXPECT_FALSE(lib_exists(dir / "a.d/b/c/file"));

    write_file(dir / "a.txt", "123");
    write_file(dir / "a.wav", "45");
    write_file(dir / "b.txt", "6");
    wild_list found = wild_find(dir / "a.*");
    // A directory scan promises no order, so the names are sorted before they are compared.
    std::ranges::sort(found.names);
    EXPECT_EQ(found.names, (texts{dir / "a.d", dir / "a.txt", dir / "a.wav"}));
    // Three bytes and two: the directory "a.d" is listed but adds nothing to the size.
    EXPECT_EQ(found.total_bytes, 5);
    EXPECT_EQ(wild_find_dir(dir / "*").names, texts{dir / "a.d"});
    EXPECT_EQ(wild_find(dir / "*", 2).names.size(), 2u);
    EXPECT_EQ(wild_find(dir / "missing/*").names, texts{});
}

// text_too_short means that the text ran out while the pattern still wanted more. With "*.txt" the
// star can swallow all of "a.TXT", hence that result. An unclosed bracket or a lone backslash at
// the end matches nothing.
TEST(Wildcards, MatchTheWholeText) {
    using enum wild_result;
    const struct {
        std::string pattern, text;
        wild_result result;
    } cases[] = {
        {"*", "", match},
        {"a**", "a", match},
        {"a*", "", text_too_short},
        {"a?", "a", text_too_short},
        {"a", "ab", mismatch},
        {"*.txt", "a.txt.txt", match},
        {"*.txt", "a.TXT", text_too_short},
        {"a*b*c", "abxbxc", match},
        {"[a-c]x", "bx", match},
        {"[^a-c]x", "bx", mismatch},
        {"[^a-c]x", "-x", match},
        {"[]]", "]", match},
        {"[-a]", "-", match},
        {"[a-]", "-", match},
        {"[a-]", "b", mismatch},
        {"\\*", "*", match},
        {"\\*", "a", mismatch},
        {"[ab", "a", mismatch},
        {"[^", "a", mismatch},
        {"a\\", "a\\", mismatch},
        {"*a*a*a*a*a*a*a*a*a*a*b", std::string(5000, 'a'), text_too_short},  // in no time
    };
    for (const auto& [pattern, text, result] : cases) EXPECT_EQ(domatch(text, pattern), result) << pattern;
}

// Exact numbers are pinned so that a change in how bytes above 127 are signed, or in how the sum
// wraps, shows up here.
TEST(SmallHelpers, GiveTheValuesThatFilesAndPeersRelyOn) {
    EXPECT_EQ(lib_checksum2("abc"), 14'607);
    EXPECT_EQ(lib_checksum2("\xff"), 1206);
    EXPECT_EQ(lib_checksum2(std::string(500'000, 'z')), -1'416'467'296);  // wraps
    EXPECT_EQ(lib_hash("abc>x", 100), 82);
    EXPECT_EQ(lib_hash("a\xff", 100), 1);
    EXPECT_EQ(lib_file_name_only("x/y\\my file-1.txt"), "my_file_1.txt");
    EXPECT_EQ(lib_atoi_trunc("12345", 3), 123);
    EXPECT_EQ(lib_quote_skip(">  a"), " a");
    EXPECT_EQ(stricmp("abc", "ABD"), -1);
    EXPECT_EQ(stricmp("abc", "AB"), 1);
    EXPECT_EQ(strnicmp("abcd", "ABCE", 3), 0);
    // Either kind of quote closes a phrase, an empty phrase is skipped, and the limit of three
    // drops "then".
    EXPECT_EQ(lib_word_split_with_phrases("say 'hello world\" '' now then", 3), (texts{"say", "hello world", "now"}));
}

TEST(SmallHelpers, AListIsSortedByItsLinks) {
    struct node {
        int value;
        node* next;
    };
    node third = {2, nullptr}, second = {1, &third}, first = {3, &second};
    EXPECT_EQ(linked_list_sort(&first, &node::next, [](auto& a, auto& b) { return a.value < b.value; }), &second);
    // The nodes keep their values and are merely relinked, so the old head, now last, must end in
    // null.
    EXPECT_TRUE(second.next == &third && third.next == &first && !first.next);
}

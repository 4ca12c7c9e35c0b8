// The report of what differs between two directories.
#include "admin/install_changes.h"

#include <gtest/gtest.h>

#include "support/scratch.h"

namespace {

// A line for each letter.
std::string lines_of(std::string_view letters) {
    // Turns "ab" into "a\nb\n", so the position of a letter is the line number in the report.
    std::string text;
    for (const char letter : letters) text += {letter, '\n'};
    return text;
}

TEST(DirectoryChanges, NameEachLineThatDiffers) {
    const struct {
        const char *before, *after, *details;
    } cases[] = {
        {"abcde", "abXde", "1 Changes:\n\nWas 3:c\nNow 3:X\n\n"},
        {"abcd", "aXYbcd", "2 Changes:\n\nAdded 2:X\nAdded 3:Y\n\n"},
        {"abcd", "acd", "1 Changes:\n\nRemoved 2:b\n\n"},
        {"ab", "abX", "1 Changes:\n\nAppended 3:X\n\n"},
        {"abc", "ab", "1 Changes:\n\nRemoved 3:c\n\n"},
        {"abcde", "aXYZde",
         "3 Changes:\n\nLines 2 to 3 replaced with lines 2 to 4\nWas 2:b\nWas 3:c\n\nNow 2:X\nNow 3:Y\nNow 4:Z\n\n"},
        {"abc", "aXc", "2 Changes:\n\nLines 2 to 3 replaced with lines 2 to 3\n"},  // too near the end to agree again
    };
    const scratch_dir dir;
    // One changed line is reported alone when enough equal lines follow: in abcde, d and e do. In
    // abc only c follows, so the rest counts as replaced and gives 2 changes. A block counts by
    // its longer side: b and c against X, Y and Z makes 3.
    for (const auto& [before, after, details] : cases) {
        write_file(dir / "old/f", lines_of(before));
        write_file(dir / "new/f", lines_of(after));
        ASSERT_TRUE(check_dir_changes(dir / "old", dir / "new", dir / "report"));
        EXPECT_PRED2(contains, read_file(dir / "report"), details);
    }
}

TEST(DirectoryChanges, SumUpTheFilesAndLeaveTheReportOut) {
    const scratch_dir dir;
    // Names differ by case, so gone is removed and Gone is added. The file in the directory below
    // is not reported, and neither is the report itself, although it lies in the new directory.
    for (const char* name : {"old/same", "old/gone", "old/below/x", "new/same", "new/Gone", "new/changes.txt"})
        write_file(dir / name, "a\n");
    ASSERT_TRUE(check_dir_changes(dir / "old", dir / "new", dir / "new/changes.txt"));
    EXPECT_TRUE(read_file(dir / "new/changes.txt")
                    .ends_with("Summary Of Changes:\n\nRemoved:[gone]\nAdded:[Gone]\nTotal: 2 changes over 2 files\n"
                               "No Changes:[same]\n\nEnd Of Summary Of Changes\n\n\n"));
    // The report can't be created in a directory that does not exist, and the caller is told so.
    EXPECT_FALSE(check_dir_changes(dir / "old", dir / "new", dir / "no/such/report"));
}

}  // namespace

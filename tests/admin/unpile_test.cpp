/*
 * Builds piles, unpacks them, and compares the resulting directory with a map from relative path
 * to content. header() and entry() make the piles for the first two tests byte by byte, damaged
 * ones included. The third lets pile_files() and pile() write them and checks the round trip.
 */
#include <filesystem>
#include <map>

#include <gtest/gtest.h>

#include "admin/unpile.h"
#include "support/process.h"

namespace fs = std::filesystem;

namespace {

using file_tree = std::map<std::string, std::string>;

file_tree files_below(const std::string& directory) {
    file_tree files;
    for (const auto& entry : fs::recursive_directory_iterator(directory))
        if (entry.is_regular_file()) files[entry.path().lexically_relative(directory)] = read_file(entry.path());
    return files;
}

// An 80-byte header: name and size, a zero byte, then filler. For "a 1" that is three characters,
// the zero and 76 of '#', so a reader that ran past the zero would get rubbish.
std::string header(std::string text) {
    text += '\0';
    text.resize(80, '#');
    return text;
}

std::string entry(const std::string& name, const std::string& data) {
    return header(name + " " + std::to_string(data.size())) + data;
}

}  // namespace

TEST(Piles, TheCommandLineUnpacksNothingOutsideTheDestination) {
    const scratch_dir dir;
    const std::string binary = std::string(4999, '\0') + "x";
    // The last 79 bytes are one short of a header and no error; status 1 comes from ../evil.
    write_file(dir / "p",
               entry("a.txt", "abc") + entry("d/b.bin", binary) + entry("../evil", "x") + std::string(79, 'z'));
    EXPECT_EQ(run({program_path("parlevosvr"), "-unpile", dir / "p", dir / "out/", "1"}).status, 1);
    // The whole scratch directory is compared, since ../evil would land beside out, so the pile
    // itself has to go first.
    fs::remove(dir / "p");
    EXPECT_TRUE(files_below(dir.path()) == (file_tree{{"out/a.txt", "abc"}, {"out/d/b.bin", binary}}));
}

TEST(Piles, DamageIsAFailureAndLeavesNoHalfFile) {
    const std::string a = entry("a", "1"), b = entry("b", "2");
    // A bad name costs only its own entry, and b is still unpacked; an unusable size ends the
    // work, as it hides where the next header begins. A size of -80 would lead from the data back
    // to the same header.
    const struct {
        const char* what;
        std::string pile;
        bool ok;
        file_tree files;
    } cases[] = {
        {"empty", "", true, {}},
        {"stray bytes", a + std::string(79, 'z'), true, {{"a", "1"}}},
        {"cut data", a + header("b 10") + "12345", false, {{"a", "1"}}},
        {"huge size", header("b 99999999999999999999") + "1", false, {}},
        {"negative size", header("b -80") + a, false, {}},
        {"no size", a + header("b") + b, false, {{"a", "1"}}},
        {"absolute name", entry("/x", "1") + b, false, {{"b", "2"}}},
        {"a file in the way", a + entry("a/x", "1") + b, false, {{"a", "1"}, {"b", "2"}}},
    };
    for (const auto& each : cases) {
        const scratch_dir dir;
        write_file(dir / "p", each.pile);
        EXPECT_EQ(unpile3(dir / "p", dir / "out/", true), each.ok) << each.what;
        // Needs out to exist even when nothing was unpacked, because the directory iterator throws
        // on a missing path.
        EXPECT_EQ(files_below(dir / "out"), each.files) << each.what;
    }
    EXPECT_FALSE(unpile3("/no/such/pile", "/tmp", true));
}

TEST(Piles, WhatIsPiledComesBackAndWhatCannotIsLeftOut) {
    const scratch_dir dir;
    write_file(dir / "in/one.wav", std::string("1\0\n", 3));
    write_file(dir / "in/two.wav", "22");
    write_file(dir / "in/empty.wav", "");
    // Empty or missing sources and a name with a space are left out without failing the call. So
    // is the name of 78 letters: with a space and the size 2 it fills all 80 bytes and leaves no
    // room for the zero.
    const pile_entry entries[] = {
        {dir / "in/one.wav", "d/1"},
        {dir / "in/empty.wav", "e"},
        {dir / "in/missing", "m"},
        {dir / "in/two.wav", "a b"},
        {dir / "in/two.wav", std::string(78, 'n')},
        {dir / "in/two.wav", "2"},
    };
    ASSERT_TRUE(pile_files(dir / "p", entries));
    EXPECT_EQ(read_file(dir / "p").size(), 80u + 3 + 80 + 2);
    write_file(dir / "out/d/1", "mine");
    // With false as the last argument an existing file is kept, so d/1 stays "mine".
    ASSERT_TRUE(unpile3(dir / "p", dir / "out", false));
    EXPECT_EQ(files_below(dir / "out"), (file_tree{{"d/1", "mine"}, {"2", "22"}}));

    ASSERT_TRUE(pile(dir / "p", dir / "in/t*.wav"));
    ASSERT_TRUE(unpile(dir / "p", dir / "set/"));
    EXPECT_EQ(files_below(dir / "set"), (file_tree{{"two.wav", "22"}, {"Original/two.wav", "22"}}));
    EXPECT_FALSE(pile_files(dir / "missing/p", entries));
}

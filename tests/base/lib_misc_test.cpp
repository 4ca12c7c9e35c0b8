/*
 * Pins down a set of unrelated helpers, from bit maps and random numbers to file comparison and
 * password hashes. Several tests run a table of inputs against exact results, while the random
 * ones are judged by counts and patterns. Tests that need files put them in a scratch directory of
 * their own.
 */
#include "base/lib_misc.h"

#include <unistd.h>

#include <set>

#include <gtest/gtest.h>

#include "support/scratch.h"

TEST(Bits, AreCountedFromTheLowestOfTheFirstByte) {
    std::array<uint8_t, 2> map = {};
    // Bit n is bit n % 8 of byte n / 8: 0 gives the 1 in the first byte and 9 gives the 2 in the
    // second. The map ends at bit 15, so -3 and 16 must change nothing.
    for (int n : {9, 0, 7, -3, 16}) bmp_set(map, n);
    bmp_clear(map, 7);
    EXPECT_EQ(map, (std::array<uint8_t, 2>{1, 2}));
    EXPECT_TRUE(bmp_isset(map, 9));
    EXPECT_FALSE(bmp_isset(map, 8) || bmp_isset(map, -7) || bmp_isset(map, 16));

    int32_t word = 0;
    // Unlike in the map, numbers wrap at 32, so 33 lands on bit 1. Bit 31 is the sign: flag_is_set
    // reports it as clear, and uflag_is_set sees it.
    for (int n : {31, 33, 4}) flag_set(word, n);
    flag_set_val(word, 4, false);
    EXPECT_EQ(word, INT32_MIN + 2);
    EXPECT_TRUE(flag_is_set(word, 1) && uflag_is_set(word, 31));
    EXPECT_FALSE(flag_is_set(word, 31));
}

TEST(Random, NumbersAreEvenOverTheirRangeAndDifferBetweenProcesses) {
    // A plain remainder of 32 bits would give the lower two thirds of this range three quarters of the draws.
    constexpr int range = 3 << 29, draws = 20'000;
    int low = 0;
    // An even draw puts about 13,333 of the 20,000 below the mark, a plain remainder about 15,000,
    // so a tolerance of 600 tells them apart. Dividing before doubling keeps the mark within an
    // int.
    for (int i = 0; i < draws; i++) low += lib_randn(range) < range / 3 * 2;
    EXPECT_NEAR(low, draws * 2 / 3, 600);
    EXPECT_EQ(lib_randn(0) + lib_randn(1), 0);

    const scratch_dir dir;
    EXPECT_EXIT((write_file(dir / "child", lib_pass_new2(20)), _exit(0)), testing::ExitedWithCode(0), "");
    EXPECT_TRUE(match_of(read_file(dir / "child"), "^[a-z]{20}$"));
    // The generator has already been used when the child is forked. A child that went on from a
    // copy of its state would write the very password drawn here.
    EXPECT_NE(lib_pass_new2(20), read_file(dir / "child"));
}

TEST(Random, PasswordsAreThreeDecentSyllables) {
    std::set<std::string> seen;
    for (int i = 0; i < 200; i++) {
        const std::string password = *seen.insert(lib_pass_new()).first;
        ASSERT_TRUE(match_of(password, "^([bcdfghjkmnprstvwyz][aeiou][bcdfgkmnprstvwz]){3}$")) << password;
    }
    EXPECT_GT(seen.size(), 195u);
    EXPECT_TRUE(lib_pass_reject("baSHITwob"));
    EXPECT_FALSE(lib_pass_reject("bashutwob"));
}

TEST(Addresses, AreAlsoNumbers) {
    EXPECT_EQ(lib_ip_to_int("10.1"), 2561u);
    EXPECT_EQ(lib_ip_to_int("1.2.3.4"), 16'909'060u);
    EXPECT_EQ(lib_int_to_ip(lib_ip_to_int("255.128.0.7")), "255.128.0.7");
}

TEST(Versions, AreANumberADigitAndALetter) {
    // 2.9e is 2 * 1000 + 9 * 100 + 5. 4294969.0a would come to 4,294,969,001, which wraps to 1705
    // in 32 bits and would pass for 1.7e.
    const std::pair<const char*, int> cases[] = {
        {"2.9e", 2905}, {"2.9E", 2905}, {"0.4c", 403}, {"2.4c2", 2403}, {"12.0z", 12026},   {"2.9", -1},
        {"2.10", -1},   {"2.x9", -1},   {"29e", -1},   {"", -1},        {"4294969.0a", -1},
    };
    for (const auto& [text, number] : cases) EXPECT_EQ(lib_version_to_int(text), number) << text;
    EXPECT_EQ(lib_int_to_version(2905), "2.9e");
    EXPECT_EQ(lib_int_to_version2(2905, false), "29e");
    EXPECT_EQ(lib_int_to_version(1099), "1.0z");
    EXPECT_EQ(lib_int_to_version(-1), "0.0a");
}

TEST(Sizes, AreWrittenAndReadWithoutWrapping) {
    const std::pair<int64_t, const char*> written[] = {
        {0, "0 bytes"},
        {1, "1 byte"},
        {999, "999 bytes"},
        {9999, "9,999 bytes"},
        {10'000, "9 KB"},
        {10'239'999, "9,999 KB"},
        {10'240'000, "9 MB"},
        {-123'456, "-123,456 bytes"},
        {1LL << 41, "2,097,152 MB"},
    };
    // Sizes move to the next unit at 10,000 and are rounded down, so 10,240,000 bytes, exactly
    // 10,000 KB, become 9 MB.
    for (const auto& [size, text] : written) EXPECT_EQ(lib_bytes_string(size), text);

    const std::pair<const char*, int64_t> read[] = {
        {"512", 512},
        {"2 kb", 2048},
        {"1.5 MB", 15 << 20},
        {"1,000 bytes", 1000},
        {"", 0},
        {"4 GB", 4LL << 30},
        {"99999999999999999999 G", INT64_MAX},
    };
    for (const auto& [text, size] : read) {
        EXPECT_EQ(lib_bytes_parse64(text), size) << text;
        EXPECT_EQ(lib_bytes_parse(text), std::min<int64_t>(size, INT32_MAX)) << text;
    }
}

TEST(OptionsList, SelectsTheValueElseTheDefaultElseTheFirst) {
    // The empty string ends the list, so the entry after it cannot be selected and asking for it
    // falls through to the first.
    const std::vector<std::string> colours = {"red", "green", "blue", "", "beyond the end"};
    const auto selected = [&](const char* value, const char* fallback) {
        return match_of(lib_make_options_list2(colours, value, fallback), "selected value=\"([a-z ]*)\"");
    };
    EXPECT_EQ(selected("green", "blue"), "green");
    EXPECT_EQ(selected("black", "blue"), "blue");
    EXPECT_EQ(selected("beyond the end", "white"), "red");
    EXPECT_EQ(lib_make_options_list(std::span(colours).first(2), 1, false, true),
              "<option  value=\"0\">red</option>\n<option selected value=\"1\">green</option>\n");
    EXPECT_EQ(lib_make_options_list(colours, 1, true, false), "red,green,blue");
    EXPECT_EQ(lib_make_options_list(std::vector<std::string>{"a", std::string(4996, 'x'), "b"}, 0, true, false), "a,b");
}

TEST(FileCompare, WantsTwoReadableFilesWithTheSameBytes) {
    const scratch_dir dir;
    const std::string long_text(40'000, 'x');
    const struct {
        std::string a, b;
        bool same;
    } cases[] = {
        {"", "", true}, {long_text, long_text, true}, {long_text + "a", long_text + "b", false}, {"", "a", false}};
    // The long texts differ only in their last byte, so the comparison has to run to the end. The
    // last row leaves "a" empty, which the directory check below relies on.
    for (const auto& c : cases) {
        write_file(dir / "a", c.a);
        write_file(dir / "b", c.b);
        EXPECT_EQ(lib_file_compare(dir / "a", dir / "b"), c.same) << c.a.size();
    }
    EXPECT_FALSE(lib_file_compare(dir / "a", dir / "missing"));
    EXPECT_FALSE(lib_file_compare(dir / "a", dir.path()));  // it opens, and reads as little as the empty file
}

TEST(Crypt, ChecksAPasswordAgainstItsHashAndMatchesNoLockedEntry) {
    const std::string hash = lib_crypt("secret", "$6$pepper$");
    EXPECT_EQ(lib_crypt("secret", hash), hash);
    EXPECT_NE(lib_crypt("Secret", hash), hash);
    // The result is meant to be compared with the stored entry, so a failure that echoed the entry
    // would let a locked account in.
    for (const char* locked : {"*", "*0", "!", ""}) EXPECT_NE(lib_crypt("secret", locked), locked);
}

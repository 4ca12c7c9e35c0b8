/*
 * Fixes the exact behaviour of the text helpers, edge cases first: splitting, comparing, matching,
 * trimming, number parsing, hashing, line reading and print sinks. Tables of rows hold input and
 * result side by side, and a failing row is named by its index or its text. Many helpers differ
 * only in how they treat empty pieces, line ends or bad input, so one cannot be swapped for
 * another without checking its rows here.
 */
#include "base/lib_text.h"

#include <climits>

#include <gtest/gtest.h>

#include "base/lib_lines.h"
#include "base/lib_sink.h"
#include "support/scratch.h"

namespace {

using pieces = std::vector<std::string>;

// Each call to next takes one piece off the front of text, a local copy of the view. An empty
// piece still counts as true; only the end of the text stops the loop.
pieces walk(std::string_view text, auto next, auto... arguments) {
    pieces all;
    while (text_piece piece = next(text, arguments...)) all.emplace_back(*piece);
    return all;
}

}  // namespace

TEST(Text, EachSplitterHasItsOwnWayWithEmptyPiecesAndLineEnds) {
    // str_fields keeps empty fields at both ends, yet an empty text has none. strtok_alt2 drops
    // the one after a final separator, and token_split treats a run of separators as one. get_line
    // takes \r\r and \r\r\n as a single line end, so f\r\r\rg holds one empty line. get_line_lf
    // keeps the \r and withholds a last line that has no \n yet.
    const std::pair<pieces, pieces> rows[] = {
        {str_fields("|a||b|", '|'), {"", "a", "", "b", ""}},
        {str_fields("", '|'), {}},
        {str_fields("a|b||||", '|', 3), {"a", "b", ""}},
        {walk("a||b|", strtok_alt2, '|'), {"a", "", "b"}},
        {walk("a,;b", strtok_alt, ",;"), {"a", "", "b"}},
        {token_split("  a \t b  ", " \t"), {"a", "b"}},
        {token_split2("a b c", ' ', 3), {"a", "b"}},
        {line_split("\na\r\r\n\r\nb\rc"), {"", "a", "", "b\rc"}},
        {walk("\r\na\r\n\nb\rc", line_split_old), {"a", "b", "c"}},
        {walk("a\r\rb\r\nc\r\r\nd\n\ne\n\rf\r\r\rg", get_line), {"a", "b", "c", "d", "", "e", "", "f", "", "g"}},
        {walk("a\r\n\nunfinished", get_line_lf), {"a\r", ""}},
        {{get_word("  one two\tthree", 2), get_word("one ", 1)}, {"three", ""}},
        {{lib_line_value("name \t a b\r\n"), lib_line_value("name"), lib_line_value(" x")}, {"a b", "", "x"}},
    };
    for (const auto& row : rows) EXPECT_EQ(row.first, row.second) << "row " << &row - rows;
    EXPECT_EQ(str_join(str_fields("|a||b|", '|'), ", "), ", a, , b, ");

    text_halves halves = str_cut("a=b=c", '=');
    EXPECT_TRUE(halves.found && halves.before == "a" && halves.after == "b=c");
    halves = str_cut("abc", '=');
    EXPECT_TRUE(!halves.found && halves.before == "abc" && halves.after.empty());
}

TEST(Text, OnlyTheLettersAToZHaveACase) {
    // The characters next to the alphabet, @ and [ or ` and {, catch a range that is off by one,
    // and the bytes of É must pass through untouched.
    EXPECT_EQ(str_lower("@AZ[É"), "@az[É");
    EXPECT_EQ(str_upper("`az{é"), "`AZ{é");
    // Letters are compared in lower case and as unsigned bytes: "a" against "C" is 'a' - 'c', or
    // -2, and \xE9 sorts after "a" even where char is signed.
    const std::pair<int, int> orders[] = {
        {strcmpnc("Abc", "aBC"), 0},       {strcmpnc("a", "C"), -2},
        {strcmpnc("ab", "A"), 'b'},        {strcmpnc("\xE9", "a"), 0xE9 - 'a'},
        {strncmpnc("abcd", "ABCE", 3), 0}, {strncmpnc("abc", "abc", 5), -1},
        {strncmpnc("abc", "ab", 3), 1},    {strnicmp2("Subject: x", "subject:"), 0},
        {strnicmp2("sub", "subject"), -1},
    };
    for (const auto& row : orders) EXPECT_EQ(row.first, row.second) << "row " << &row - orders;

    EXPECT_TRUE(lib_stri_begins_with("Hello", "hE") && lib_stri_ends_with("a.GIF", ".gif"));
    EXPECT_FALSE(lib_stri_begins_with("h", "he") || lib_stri_ends_with("gif", ".gif"));
    // The search must start again at each position: the first two letters fail as a beginning, and
    // the match is found at 2.
    EXPECT_EQ(strstri("aaAB", "ab"), 2u);
    EXPECT_EQ(strstri("a", ""), 0u);
    EXPECT_FALSE(strstri("", "") || strstri("ab", "abc"));

    const text_map_nocase<int> table = {{"Name", 1}};
    EXPECT_TRUE(table.contains(std::string_view("nAME")));
}

TEST(Text, TheLastPatternOfAListThatMatchesDecides) {
    const std::tuple<const char*, const char*, bool> rows[] = {
        {"10.1.*,!10.1.2.3", "10.1.9.9", true},
        {"10.1.*,!10.1.2.3", "10.1.2.3", false},
        {"!10.1.2.3,*", "10.1.2.3", true},
        {"*, !10.1.2.3", "10.1.2.3", true},
        {"ABC*", "aBcd", true},
        {"", "", false},
        {"a,", "", false},
        {"a,,b", "", true},
    };
    for (auto [list, text, matches] : rows) EXPECT_EQ(lib_match(list, text), matches) << list << " / " << text;
}

TEST(Text, ACutNeverSplitsACharacter) {
    const std::string text = "aé€😀z";  // of 1, 2, 3, 4 and 1 bytes
    // The index is the number of bytes allowed. The characters end at 1, 3, 6, 10 and 11, so a
    // limit of 9 falls inside the fourth and goes back to 6.
    const size_t kept[] = {0, 1, 1, 3, 3, 3, 6, 6, 6, 6, 10, 11, 11};
    for (size_t n = 0; n < std::size(kept); n++) EXPECT_EQ(utf8_cut(text, n), text.substr(0, kept[n])) << n;
    // Going back to the start of a character would find none here and lose the whole text.
    EXPECT_EQ(utf8_cut("\xA0\xA0\xA0\xA0\xA0\xA0", 5).size(), 5u) << "bytes that are no UTF-8 are cut where asked";
}

TEST(Text, TrimsAndReplaces) {
    EXPECT_EQ(str_trim(" \t a b\r\n"), "a b");
    EXPECT_EQ(str_trim(" \n "), "");
    // Inserted text is not searched again; otherwise replacing "a" by "aa" would never end.
    EXPECT_EQ(str_replace("aaa-a", "a", "aa"), "aaaaaa-aa");
    EXPECT_EQ(str_replace("abc", "", "x"), "abc");
    std::string name = "a.tmp";
    // The new ending overwrites as many characters as it has itself, so one longer than the name
    // is refused and the name stays as it was.
    EXPECT_FALSE(lib_replace_end_with(name, "far.too.long"));
    EXPECT_TRUE(lib_replace_end_with(name, "dat"));
    EXPECT_EQ(name, "a.dat");
}

TEST(Text, NumbersAreReadAsAtoiDoesButNeverWrap) {
    // The view of two characters must be read as 12, so parsing may not run on to the terminating
    // null. 4294967297 is 2^32 + 1 and would wrap to 1.
    const std::pair<std::string_view, int> rows[] = {
        {" \t-12x", -12},
        {"+7", 7},
        {"+-7", 0},
        {"- 7", 0},
        {"", 0},
        {std::string_view("1234", 2), 12},
        {"4294967297", INT_MAX},
        {"-99999999999999999999999", INT_MIN},
    };
    for (auto [text, number] : rows) EXPECT_EQ(str_to_int(text), number) << text;
    EXPECT_EQ(str_to_int64("4294967297"), 4294967297);
    EXPECT_EQ(lib_is_num("0042"), 42);
    EXPECT_EQ(lib_is_num("4a"), -1);

    int a = 9, b = 9, c = 9, d = 9, e = 9, f = 9;
    // Numbers read before the failure are stored all the same, and c keeps its 9.
    EXPECT_FALSE(parse_line3("1 \t2", a, b, c));
    EXPECT_EQ(std::tuple(a, b, c), std::tuple(1, 2, 9));
    // Five numbers are enough for parse_line6; a missing sixth is set to 0.
    EXPECT_TRUE(parse_line6("1 2 3 4 5", a, b, c, d, e, f));
    EXPECT_EQ(std::tuple(e, f), std::tuple(5, 0));
    EXPECT_FALSE(parse_line6("1 2 3 4", a, b, c, d, e, f));

    numbered_reply reply = ok_split("12 Ann Lee\r\nmore");
    EXPECT_EQ(std::pair(reply.number, reply.rest), std::pair(12, std::string("Ann Lee")));
    reply = ok_split("12\r\n");
    EXPECT_EQ(std::pair(reply.number, reply.rest), std::pair(0, std::string("Could not parse result")));
}

TEST(Text, HashesKeepTheValuesThatStoredTablesRelyOn) {
    // These values are fixed by data already stored: when one fails, the function has to be put
    // back, not the number.
    EXPECT_EQ(str_hash("name", 200), 37);
    EXPECT_EQ(str_hash("Name", 200), 165);
    EXPECT_EQ(str_hash_old("Name", 10000), 4591);

    const char* wraps_with_high_bytes = "Zoë Ångström-Müller";
    EXPECT_EQ(str_hash(wraps_with_high_bytes, 99991), 99945);
    EXPECT_EQ(str_hash_old(wraps_with_high_bytes, 99991), 32479);
    EXPECT_EQ(str_hash2(wraps_with_high_bytes, 99991), 37401);
    EXPECT_EQ(str_hash3(wraps_with_high_bytes, 99991), 97448);
}

TEST(TextFiles, ValuesAndLinesComeWholeHoweverLong) {
    scratch_dir dir;
    // A reader with a buffer of 5,000 bytes would break this line after the 4,999 signs and take
    // "path hidden" for a line of its own.
    const std::string long_line = std::string(4999, '#') + "path hidden";
    write_file(dir / "f", long_line + "\r\r\nPath  /usr/x\tcomment\npath second\nbare\r\na\rb");
    // The first matching line wins, whatever its case. One blank separates name and value, the
    // second belongs to the value, and the tab ends it.
    EXPECT_EQ(lib_value_find(dir / "f", "path"), " /usr/x");
    EXPECT_EQ(lib_value_find(dir / "f", "bare"), "");
    EXPECT_EQ(lib_value_find(dir / "missing", "path"), "");

    mfile file = mem_fopen(dir / "f", "r");
    EXPECT_EQ(lib_next_line(file), long_line);
    for (int skipped = 0; skipped < 3; skipped++) lib_next_line(file);
    EXPECT_EQ(fgets_line(file), "a");
    EXPECT_FALSE(lib_next_line(file));
}

TEST(TextFiles, SinksCollectWhatIsPrintedWhileTheyAreSet) {
    scratch_dir dir;
    mfile file = mem_fopen(dir / "f", "w");
    lib_set_ffprint_file(&file);
    lib_ffprint("100%d ");
    lib_ffprintf("%d\n", 7);
    // The sink holds a pointer to the local file, so it is unset before the file is closed.
    lib_set_ffprint_file(nullptr);
    lib_ffprint("unheard");
    ASSERT_TRUE(mem_fclose(file));

    lib_print_fn("dropped");
    lib_print_fn_bf_create_size(4);
    EXPECT_TRUE(file_show(dir / "f", lib_printf_fn));
    // The 100%d from the file must come out unchanged, so contents may not be used as a format on
    // the way to the buffer, which also has to grow past its 4 bytes.
    EXPECT_EQ(lib_print_fn_bf(), "Contents of file {" + dir / "f" + "}:\n100%d 7\n[End of file {" + dir / "f" + "}]\n");
}

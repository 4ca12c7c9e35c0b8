// Header blocks, addresses and the wrapping of mail texts.
#include "base/lib_mail.h"

#include <gtest/gtest.h>

#include "base/lib_wrap.h"
#include "support/scratch.h"

namespace {

using texts = std::vector<std::string>;

// A count of zero or below gives an empty text.
std::string repeated(std::string_view piece, int times) {
    std::string all;
    while (times-- > 0) all += piece;
    return all;
}

}  // namespace

TEST(MailHeaders, AFileIsReadUpToItsFirstEmptyLine) {
    scratch_dir dir;
    const std::string padding(4996, 'x');  // a reader of 4,999 characters a time would see a From line behind it
    // The repeated Subject shows that the later one wins and that case doesn't matter. The line
    // without a colon must be skipped, and the Date behind the empty line belongs to the body.
    write_file(dir / "m", "Subject: first\r\nSUBJECT:   second\r\n folded: on\r\nno colon\r\nX: " + padding +
                              "From: forged\nIn-Reply-To:<1>\nNewsgroups: a.b\n\r\nDate: in the body\n");
    std::optional<mail_headers> found = get_headers2(dir / "m");
    ASSERT_TRUE(found);
    EXPECT_EQ((texts{found->subject, found->from, found->in_reply_to, found->newsgroups, found->date}),
              (texts{"second", "", "<1>", "a.b", ""}));
    EXPECT_FALSE(get_headers(dir / "missing"));

    texts seen;
    EXPECT_TRUE(lib_for_each_header(dir / "m", [&seen](std::string_view name, std::string_view value) {
        // X is left out only because its value is so long. The views are copied into strings that
        // outlive the callback.
        if (name != "X") seen.push_back(std::string(name) + "=" + std::string(value));
    }));
    // Just one blank after the colon is removed here, so two of the three before "second" remain;
    // get_headers2 strips them all. A folded line arrives as a header whose name starts with a
    // blank.
    EXPECT_EQ(seen, (texts{"Subject=first", "SUBJECT=  second", " folded=on", "In-Reply-To=<1>", "Newsgroups=a.b"}));
}

TEST(MailHeaders, ABlockInMemoryYieldsNothingOfItsBodyOrOfOtherValues) {
    // The values come back in the order of these names, with an empty text for a name that isn't
    // found.
    constexpr std::string_view names[] = {"subject:", "from:"};
    // The flag tells whether the empty line that ends the block was seen. In the last row it is
    // missing, and the From line without a line end is not taken, as more of it might follow.
    const std::tuple<std::string, texts, bool> rows[] = {
        {"SUBJECT: a\r\nFrom: b\r\n\r\nFrom: body\r\n", {"a", "b"}, true},
        {"Subject: a\n\nFrom: body\n", {"a", ""}, true},
        {"Subject: From: forged\n", {"From: forged", ""}, true},
        {"Subject:\nFrom:tight\n", {"", "tight"}, true},
        {"x\nSubject:  a\nFrom: unfinished", {" a", ""}, false},
    };
    for (const auto& [block, values, complete] : rows) {
        header_values found = lib_bf_headers(block, names);
        EXPECT_EQ(found.values, values) << block;
        EXPECT_EQ(found.complete, complete) << block;
        EXPECT_EQ(get_ahead(block, "Subject"), values[0]) << block;
        // get_ahead returns an empty optional for a missing header where the list holds an empty
        // text, so value_or makes the two comparable.
        EXPECT_EQ(get_ahead(block, "from:").value_or(""), values[1]) << block;
    }
    const std::string twice = "From: first\nFrom: " + std::string(400, 'x') + "\n";
    // With a repeated header the later one wins here, cut to 300 characters, whereas get_ahead
    // takes the first.
    EXPECT_EQ(lib_bf_headers(twice, names).values[1], std::string(300, 'x'));
    EXPECT_EQ(get_ahead(twice, "from", 3), "fir");
    // The whole name must match; a mere beginning of "From" finds nothing.
    EXPECT_FALSE(get_ahead(twice, "fro"));
}

TEST(MailAddresses, AddressAndNameAreFoundInEveryFormOfLine) {
    // An address in angle brackets inside the quoted name must not be taken for the real one. In
    // the row with "Bcc" the address ends at the line break, so no second header line gets into
    // it.
    const struct {
        const char *line, *address, *name;
    } rows[] = {
        {"\"Ann <boss@x.y>\" <a@b.c>", "a@b.c", "Ann <boss@x.y>"},
        {"Ann Lee \t<a@b.c>", "a@b.c", "Ann Lee"},
        {"<a@b.c>", "a@b.c", ""},
        {"a@b.c (Ann)", "a@b.c", "a@b.c (Ann)"},
        {"<a@b.c\r\nBcc: x>", "a@b.c", ""},
        {"Ann<a@b.c", "Ann<a@b.c", "Ann"},
    };
    for (auto [line, address, name] : rows) {
        EXPECT_EQ(lib_extract_email(line), address);
        EXPECT_EQ(lib_extract_email_name(line), name);
    }
    EXPECT_TRUE(lib_email_compare("Ann <a@b.c>", "a@b.c"));
    // Only the addresses are compared, not the names around them, but upper and lower case differ.
    EXPECT_FALSE(lib_email_compare("a@b.c", "A@b.c"));
    EXPECT_TRUE(lib_email_valid("a@b") && lib_is_email_address("Ann <a@b.c>"));
    // lib_is_email_address wants a dot behind the "@", so "a.b@c" fails although it contains both
    // signs.
    EXPECT_FALSE(lib_email_valid("a @b.c") || lib_is_email_address("a.b@c") || lib_is_email_address("a.b"));
}

TEST(MailAddresses, OutsideNamesAddNoHeaderAndLeaveNoDirectory) {
    // Quotes and line breaks are dropped, which leaves "Bcc" as harmless text within the name.
    EXPECT_EQ(lib_format_email("A \"B\"\r\nBcc: x", "a@b\n"), "\"A BBcc: x\" <a@b>");
    EXPECT_EQ(lib_tidy_attach_name("../a\\b?.txt"), ".._a_b_.txt");
    // Two dots are kept inside a longer name, but alone they would mean the parent directory.
    EXPECT_EQ(lib_tidy_attach_name(".."), "__");
}

TEST(FileNames, KeepTheirExtensionWhenTheyAreShortened) {
    // The limit of 12 counts bytes: ".pdf" takes four and leaves eight for the name. "Übergr"
    // fills seven of them and the two-byte "ö" no longer fits. The long tail behind "1." is not
    // treated as an extension and is simply cut.
    const std::pair<std::string, std::string> cases[] = {
        {"short.pdf", "short.pdf"},
        {"a long name.pdf", "a long n.pdf"},
        {"Übergröße.pdf", "Übergr.pdf"},
        {"no extension", "no extension"},
        {"no extension at all", "no extension"},
        {"1. all that followed", "1. all that "},
        {"длинное.pdf", "длин.pdf"},
    };
    for (const auto& [name, shortened] : cases) EXPECT_EQ(lib_shorten_file_name(name, 12), shortened);
}

TEST(Wrap, RefillsAndSplitsWords) {
    // Runs of blanks shrink to one where a line is refilled, while a line that fits, like "a  b",
    // keeps them. In lib_word_split the flag decides whether blanks stay attached to the word
    // before them, and the last two numbers limit the length and count of pieces. The final 8 of
    // lib_split_to_lines2 lets a line of eight characters stand although the width is 6.
    const std::pair<texts, texts> rows[] = {
        {lib_split_to_lines("aaaa  bbbb\tcccc\r\n\r\na  b", 9), {"aaaa bbbb", "cccc", "a  b"}},
        {lib_split_to_lines("x\nabcdefghij k", 4), {"x", "abcd", "efgh", "ij k"}},
        {lib_split_to_lines("a b c d\ne", 1, 2), {"a", "b"}},
        {lib_split_to_lines("€€€", 7), {"€€", "€"}},
        {lib_split_to_lines("", 9), {}},
        {lib_word_split("  ab  cd", " ", false), {"  ", "ab", "  ", "cd"}},
        {lib_word_split("  ab  cd", " ", true), {"  ", "ab  ", "cd"}},
        {lib_word_split("abcd   ef gh", " ", true, 3, 4), {"abc", "d  ", " ", "ef "}},
        {lib_split_to_lines2("aa bb cc\n\nd", 6, "", 0, 0), {"aa bb \r\n", "cc\n\n", "d"}},
        {lib_split_to_lines2("aa bb cc\n", 6, "", 0, 8), {"aa bb cc\n"}},
    };
    for (const auto& row : rows) EXPECT_EQ(row.first, row.second) << "row " << &row - rows;
}

TEST(Wrap, MailIsBrokenOnlyWhereALineIsTooLongAndLosesNothing) {
    const std::string word = "ninechars ";
    // Eight words of ten characters fill a line to exactly 80, blank included, so the break falls
    // behind the blank and no character is lost.
    const std::string eighty = repeated(word, 8) + "\r\n";
    const std::string ninety = repeated(word, 9) + "\n";
    // Ninety characters pass unbroken, and so do a hundred if ten are quote marks; a hundred
    // without them are broken at 80. The Cyrillic rows show that characters count, not bytes: nine
    // pieces are 90 characters but 162 bytes. A word of 60,000 letters is never cut.
    const std::pair<std::string, std::string> rows[] = {
        {ninety, ninety},
        {"> > > > > " + ninety, "> > > > > " + ninety},
        {ninety + repeated(word, 20) + "\nshort", ninety + eighty + eighty + repeated(word, 4) + "\nshort"},
        {repeated(word, 8 * 12'000) + "end", repeated(eighty, 12'000) + "end"},
        {std::string(60'000, 'x') + " y", std::string(60'000, 'x') + " \r\ny"},
        {repeated("девять бу ", 9) + "\n", repeated("девять бу ", 9) + "\n"},
        {repeated("девять бу ", 10), repeated("девять бу ", 8) + "\r\n" + repeated("девять бу ", 2)},
    };
    for (const auto& row : rows) EXPECT_TRUE(lib_wrap_message(row.first) == row.second) << "row " << &row - rows;
    EXPECT_EQ(lib_quote_message(">", "hello\r\nworld"), ">hello\r\n>world");
    // The line broken off gets its own quote mark, or it would look unquoted.
    EXPECT_EQ(lib_quote_message(">", repeated(word, 10)), ">" + eighty + ">" + word + word);
}

TEST(Wrap, OnlyLinesThatMailDoesNotCarryAreBroken) {
    const std::string legal(900, 'x'), word = "seventeen letters ", link = "http://x/" + std::string(300, 'a') + " ";
    std::string words, lines;
    for (int n = 0; n < 60; n++) words += word;
    // Sixty words of 18 characters become 15 lines of four, 74 characters each with the quote
    // mark. The last gets no break because the original line end follows it.
    for (int n = 0; n < 15; n++) lines += "> " + word + word + word + word + (n < 14 ? "\r\n" : "");
    EXPECT_EQ(lib_break_long_lines(legal + "\n\n> " + words + "\nend"), legal + "\n\n" + lines + "\nend");
    // Three links make 930 characters and are broken, while the 900 above pass. The breaks fall on
    // the blanks, so each link stays usable.
    EXPECT_EQ(lib_break_long_lines(link + link + link), link + "\r\n" + link + "\r\n" + link);
    // These 300 characters are 900 bytes. Here bytes count, and without a blank the break has to
    // fall between two characters.
    const std::string chinese = repeated("字", 300);
    EXPECT_EQ(lib_break_long_lines("> " + chinese + chinese + "\nend"), "> " + chinese + "\r\n> " + chinese + "\nend");
}

/*
 * Checks the encoders that make text fit for records, HTML, C strings, URLs and base64, and the
 * decoders that undo some of them. Most tests are tables of function, input and expected output,
 * run by one helper. The record test also goes round: what was encoded must split at its
 * separators and decode to the same bytes. The smiley test loads its table from a file and then
 * changes table and setting step by step, so its order matters.
 */
#include "base/lib_encode.h"

#include <numeric>

#include <gtest/gtest.h>

#include "support/data_dir.h"

namespace {

// The text is only a view, so it must outlive the row. It may hold zero bytes if its length is
// given, as in the last base64 row. The wanted text is owned because some rows assemble it.
struct encoding_case {
    std::string (*encode)(std::string_view);
    std::string_view text;
    std::string wanted;
};

void expect_all(std::initializer_list<encoding_case> rows) {
    for (const encoding_case& row : rows) EXPECT_EQ(row.encode(row.text), row.wanted) << row.text;
}

// The link goes in unescaped, so a row with "&" in its link also demands that "&" stays as it is
// inside the anchor.
std::string web_anchor(const std::string& link) {
    return "<a class='href_encode_class' target='notkalto' rel='noopener' href='" + link + "'>" + link + "</a>";
}

}  // namespace

TEST(Encode, AFieldHoldsNoSeparatorAndComesBackWhole) {
    expect_all({
        {lib_string_encode, "a:b|c\\\r\n", R"(a\cb\bc\\\r\n)"},
        {lib_string_decode, R"(\\n a\xb c\)", R"(\n a\b c\)"},
    });
    std::string all_bytes(256, 0);
    // Every byte value occurs once, including zero and the separators themselves.
    std::iota(all_bytes.begin(), all_bytes.end(), 0);
    const std::string field = lib_string_encode(all_bytes);
    EXPECT_EQ(field.find_first_of(":|\r\n"), field.npos);

    // Two separators in a row enclose an empty field and the last one is followed by another, so
    // four fields come back.
    const std::string record = field + "::" + field + ":";
    EXPECT_EQ(lib_fields_decode(record, ':'), (std::vector<std::string>{all_bytes, "", all_bytes, ""}));
    std::string_view rest = record;
    EXPECT_EQ(strtok_alt_and_decode(rest, ':'), all_bytes);
    // strtok would skip the empty field; this one must return it, or later fields would move up.
    EXPECT_EQ(strtok_alt_and_decode(rest, ':'), "");
}

// Limits count bytes. "€€€" is nine bytes, so at 8 the dots leave room for five, and one whole
// sign of three bytes fits. At a limit of 3 lib_to_len leaves the text alone, while
// lib_make_length returns the dots.
TEST(Encode, LimitsSplitNeitherAnEscapeNorACharacter) {
    const std::pair<std::string, std::string> rows[] = {
        {lib_line_encode(":::", 6), R"(\c\c)"},
        {lib_line_encode("abcdef", 6), "abc"},
        {lib_line_encode("ab€", 6), "ab"},
        {lib_line_encode("abc", 0), ""},
        {lib_string_encode2(std::string(4995, 'x') + "::"), std::string(4995, 'x') + R"(\c)"},
        {lib_truncate("a€", 3), "a"},
        {lib_to_len("0123456789abc", 10), "0123456..."},
        {lib_to_len("0123456789", 10), "0123456789"},
        {lib_to_len("€€€", 8), "€..."},
        {lib_to_len("012345", 3), "012345"},
        {lib_make_length("012345", 3), "..."},
        {lib_make_length("012345", 2), "012345"},
    };
    for (const auto& row : rows) EXPECT_EQ(row.first, row.second) << "row " << &row - rows;
}

TEST(Encode, EachPlaceGetsItsOwnEscapes) {
    const std::string_view text = "a<b> & \"c\"'\r\n\\";
    expect_all({
        {lib_html_encode, text, "a&lt;b&gt; &amp; &quot;c&quot;'<br>&#92;"},
        {lib_html_encode2, text, "a&lt;b&gt;&nbsp;&amp;&nbsp;&quot;c&quot;'<br>&#92;"},
        {lib_textarea_encode, text, "a&lt;b&gt; &amp; &quot;c&quot;'\r\n\\"},
        {lib_quote_replace, text, "a<b> & &quot;c&quot;'\r\n\\"},
        {lib_lf_to_br, text, "a<b> & \"c\"'<br>\\"},
        {make_c_string, text, R"(a<b> & \"c\"\'\r\n\\)"},
        {make_c_string, "\f\b\t", R"(\f\b\t)"},
        {make_c_string2, text, R"(a<b> & \"c\"'\r\n\\)"},
        {make_c_string2, "\t9\x7F é", R"(\x099\x7F é)"},
        {lib_encode, "a b&c+_\xE9", "a+b%26c%2B%5F%E9"},
        {bar_encode, "a|\r\n", "a\xCA\xC8\xC9"},
        {bar_decode, "a\xCA\xC8\xC9", "a|\r\n"},
        {lib_script_fix, "x<ScRiPt>", "script tag not allowed"},
        {encode_base64, "", ""},
        {encode_base64, "a", "YQ=="},
        {encode_base64, "abc\xFF\xFE", "YWJj//4="},
        {encode_base64, {"\0u\0pwd", 6}, "AHUAcHdk"},
    });
}

// A quote ends the link, so it can't close the href attribute and start another one. What follows
// is written as ordinary text.
TEST(Encode, LinksBecomeAnchorsThatNoTextCanBreakOutOf) {
    expect_all({
        {lib_html_replace, "see http://x.y/?a&b; <", "see " + web_anchor("http://x.y/?a&b") + "; &lt;"},
        {lib_html_replace, "http://x'onclick='y", web_anchor("http://x") + "'onclick='y"},
        {lib_html_replace, "http://x\"><b>", web_anchor("http://x") + "&quot;&gt;&lt;b&gt;"},
        {lib_html_replace, "HTTP://x https://www.x",
         "HTTP://x <a class='href_encode_class' target='notkalto' rel='noopener' href='https://www.x'>https://www.x</a>"},
        {lib_html_replace2, "mailto:x mailto:a@b", "mailto:x&nbsp;<a href='mailto:a@b'>a@b</a>"},
        {lib_html_replace, "mailto:http:x", "mailto:" + web_anchor("http:x")},
    });

    std::string hostile;  // takes hours if every "mailto:" searches the rest of the word
    for (int i = 0; i < 300'000; i++) hostile += "mailto:";
    // Comparing inside EXPECT_TRUE keeps two megabytes of text out of a failure message.
    EXPECT_TRUE(lib_html_replace(hostile) == hostile);
}

TEST(Encode, SmileysComeFromTheirFileAndObeyTheSetting) {
    data_dir data;
    write_file(data / "smileys.txt", "# faces\n<laugh>\r\n:-))\r\n# still laughing\n>:D\n \n\n<smile>\n:-)\n");
    lib_smiley_init();
    // The second call must replace the table, not add to it, or the count would be six.
    lib_smiley_init();
    ASSERT_EQ(lib_smiley_count(), 3);
    // ":-))" must become one face rather than ":-)" and a bracket, and ">:D" must be found before
    // its ">" is escaped. Faces inside a link stay text.
    expect_all({
        {lib_html_replace, "<:-)) :-)>:D", "&lt;<laugh> <smile><laugh>"},
        {lib_html_replace, "http://x/:-)", web_anchor("http://x/:-)")},
        {lib_html_encode, ":-)", ":-)"},
        {lib_smiley_replace, "<b>:-)", "<b><smile>"},
    });

    std::string faces, drawn;
    // One text gets at most 500 faces drawn, so the last of 501 stays as typed.
    for (int i = 0; i < 501; i++) faces += ":-)";
    for (int i = 0; i < 500; i++) drawn += "<smile>";
    expect_all({{lib_html_replace, faces, drawn + ":-)"}, {lib_smiley_replace, faces, drawn + ":-)"}});

    // The table stops at 100 entries, and further additions are dropped.
    for (int i = 0; i < 200; i++) lib_smiley_add(";-)", "<wink>");
    EXPECT_EQ(lib_smiley_count(), 100);

    data.load("smileys_enabled false\n");
    expect_all({{lib_html_replace, ">:D", "&gt;:D"}, {lib_smiley_replace, ":-)", ":-)"}});
}

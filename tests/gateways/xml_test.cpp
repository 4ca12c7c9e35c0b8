/*
 * Checks the XML reader and writer against each other. read_back() gives a stream to one reader
 * piece by piece and writes each finished stanza out again, so a case is a pair of texts; the
 * reader carries unfinished input from one piece to the next. The limits are tested through the
 * same path, and the last test gives the writer bytes that no reader would let through.
 */
#include "gateways/xml.h"

#include <gtest/gtest.h>

namespace {

// The stream element stays open, so what a test adds are its children, the stanzas.
const std::string header = "<?xml version='1.0'?><stream:stream id='1'>";

// The stanzas written out again, "$" for the stream's end, and the error.
std::string read_back(std::string_view bytes, size_t piece, size_t max_bytes = 100'000) {
    const auto reader = xml_reader_new(max_bytes);
    std::string text;
    for (size_t at = 0; at < bytes.size(); at += piece) {
        const xml_input input = xml_read(*reader, bytes.substr(at, piece));
        // Events are taken before the error is looked at, since one piece can hold finished
        // stanzas and then the fault, as in the case that gives <a/> and an error.
        for (const xml_event& event : input.events)
            if (event.kind != xml_event::header)
                text += event.kind == xml_event::end ? "$" : xml_to_text(event.element);
        if (input.error) return text + "! " + input.error;
    }
    return text;
}

std::string repeated(std::string_view text, int count) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

TEST(Xml, AStreamReadsTheSameWhereverItIsCut) {
    const std::string broken = "! the XML is not well-formed";
    // An element keeps one text, written ahead of its children, so a line break after <b/> moves
    // before it. References are decoded once: &amp;lt; stays the text &lt; and does not become a
    // bracket. Unknown or empty references are kept as plain text, while numbers of forbidden
    // characters become U+FFFD.
    const std::pair<std::string, std::string> cases[] = {
        {"<challenge>cnNwYXV0aD0x</challenge>", "<challenge>cnNwYXV0aD0x</challenge>"},
        {" <a x=\"1\" y='2'><b/>\n</a> <c></c></stream:stream>", "<a x='1' y='2'>\n<b/></a><c/>$"},
        {"<a>&#233;&#xE9;é&#10;&#x1F600;😀&#x20AC;</a>", "<a>ééé\n😀😀€</a>"},
        {"<a x='&amp;&#233;&lt;&amp;lt;'>&amp;lt;&quot;&apos;</a>",
         "<a x='&amp;é&lt;&amp;lt;'>&amp;lt;&quot;&apos;</a>"},
        {"<a><![CDATA[&lt;<]]>&lt;</a>", "<a>&amp;lt;&lt;&lt;</a>"},
        {"<a>&nbsp; & &#; &#x; &#1;&#xD800;</a>", "<a>&amp;nbsp; &amp; &amp;#; &amp;#x; ��</a>"},
        {"<a/><b></c><d/>", "<a/>" + broken},
        {"<a x='1' x='2'/>", broken},
        {"<a'b/>", broken},
        {"<a>\xFF</a>", broken},
    };
    // Pieces of one byte cut through tags, references and the bytes of a single character.
    for (const auto& [stream, expected] : cases)
        for (const size_t piece : {1, 2, 7, 1000}) EXPECT_EQ(read_back(header + stream, piece), expected) << piece;
    EXPECT_EQ(read_back("<a/>", 9), "! expected a stream header");
}

TEST(Xml, OnlyAStanzaHasLimits) {
    const std::string too_large = "! the stanza is too large";
    // These are only 303 bytes, far below the limit of 100,000, so it is the depth that is
    // refused.
    EXPECT_EQ(read_back(header + repeated("<a>", 101), 50), too_large);
    EXPECT_EQ(read_back(header + "<a>" + std::string(2000, 'x'), 50, 1000), too_large);
    EXPECT_EQ(read_back(header + "<a x='" + std::string(2000, 'x'), 50, 1000), too_large);
    // The tags come to 400 bytes, under the limit of 1,000; it is the memory for a hundred
    // elements that goes over it.
    EXPECT_EQ(read_back(header + "<a>" + repeated("<b/>", 100), 50, 1000), too_large);  // as a tree
    // Here 4,000 bytes pass under a limit of 1,000, because the count starts again with each
    // stanza and blanks between stanzas cost nothing.
    EXPECT_EQ(read_back(header + repeated("<a/>", 500) + std::string(2000, ' '), 50, 1000), repeated("<a/>", 500));
}

TEST(Xml, ATagOfEndlessAttributesIsRefusedBeforeItEnds) {
    // The tag is some 50,000 bytes, half the limit, and is never closed. The repeated name would
    // make it ill-formed, but the refusal comes before that is found.
    EXPECT_EQ(read_back(header + "<a" + repeated(" b=''", 10'000), 100'000), "! the stanza is too large");
    // Equals signs in text or CDATA are not attributes, and one long value is only one attribute,
    // so none of this may be refused.
    const std::string signs(20'000, '='), picture(20'000, 'p');
    EXPECT_EQ(read_back(header + "<a b='" + picture + "'>" + signs + "<![CDATA[" + signs + "]]></a>", 100'000),
              "<a b='" + picture + "'>" + signs + signs + "</a>");
}

TEST(Xml, WhatGoesOutIsAlwaysWellFormed) {
    // Each byte that is not part of a permitted character becomes one U+FFFD: two for an overlong
    // form, three for a surrogate or for U+FFFF, four beyond U+10FFFF. The first text needs its
    // length because it holds a zero byte, and one literal is split so that its e is not read as a
    // hex digit.
    const std::pair<std::string, std::string> cases[] = {
        {std::string("a\0b\1", 4), "a�b�"},
        {"Gr\xFC\xDF"
         "e",
         "Gr��e"},
        {"\xC0\x80", "��"},
        {"\xED\xA0\x80", "���"},
        {"\xEF\xBF\xBF", "���"},
        {"\xF4\x90\x80\x80", "����"},
        {"ä\xE2\x82", "ä��"},
        {"]]>\t", "]]&gt;\t"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(xml_to_text({"a", {{"b", text}}, text}), "<a b='" + expected + "'>" + expected + "</a>");
}

}  // namespace

// The printf engine, the bounded copies and the result rings.
#include <climits>
#include <cstring>
#include <set>

#include <gtest/gtest.h>

#include "base/safe.h"
#include "containers/dmalloc.h"
#include "containers/lib_ring.h"

#pragma GCC diagnostic ignored "-Wformat"  // wrong directives are the subject here
#pragma GCC diagnostic ignored "-Wformat-extra-args"
#pragma GCC diagnostic ignored "-Wformat-overflow"

using namespace std::string_literals;

namespace {

// Both texts are std::string, not C strings, because a row may hold a zero byte in the middle, as
// the "%c" row does.
struct outcome {
    std::string got, wanted;
};

// The row number is the distance from the list's start, so the loop must bind by reference: a copy
// would have an unrelated address.
void expect_all(std::initializer_list<outcome> rows) {
    for (const outcome& row : rows) EXPECT_EQ(row.got, row.wanted) << "row " << &row - rows.begin();
}

// All of an eight-byte buffer after the write: "_" is a zero byte, "#" one that was not touched.
std::string buffer_after(auto write, const char* before = nullptr) {
    std::string buffer(8, '#');
    // strcpy also writes the terminator, so "ab" starts out as "ab_#####" in the notation used
    // here.
    if (before) std::strcpy(buffer.data(), before);
    write(buffer.data());
    std::replace(buffer.begin(), buffer.end(), '\0', '_');
    return buffer;
}

}  // namespace

// The rows pin where the engine leaves the C rules: integers ignore "+" and the precision ("%+d"
// of 5 is "5"), while "%+08.1f" of 2.25 keeps its sign and gives "+00002.2". A negative "*" width
// aligns left. One zero more in front of an otherwise equal "%f" width makes the directive print
// nothing.
TEST(Format, NumbersFollowTheEnginesOwnRulesOfWidthAndSign) {
    expect_all({
        {str_format("%5d|%05d|%-5d|%-05d|", -42, -42, 7, 7), "   -42|-0042|7    |7    |"},
        {str_format("%02d %02d %+d %.5d", -42, 5, 5, 5), "-42 05 5 5"},
        {str_format("%x %X %o %u %d", 255, 255, 8, -1, 0), "ff FF 10 4294967295 0"},
        {str_format("%*d|%*d|", 3, 1, -3, 1), "  1|1|"},
        {str_format("%d %ld %d", INT_MIN, LONG_MIN, 1), "-2147483648 -9223372036854775808 1"},
        {str_format("%llu %llo", ULLONG_MAX, ULLONG_MAX), "18446744073709551615 1777777777777777777777"},
        {str_format("%zu %jd %td %hd %hhu %i", SIZE_MAX, INTMAX_MIN, ptrdiff_t{-5}, short{-2}, 200, 7),
         "18446744073709551615 -9223372036854775808 -5 -2 200 7"},
        {str_format("%p", reinterpret_cast<void*>(0x7F0012345678)), "7f0012345678"},
        {str_format("%1.4f|%+08.1f|%-6g|%.*f|%llf", 0.5, 2.25, 1.5, 1, 3.0, 1.0),
         "0.5000|+00002.2|1.5   |3.0|1.000000"},
        {str_format("%0000000000000001.1f|%00000000000000001.1f|%g", 1.0, 2.0, 3.0), "1.0||3"},
    });
}

// Filling comes before cutting: "%10.3s" pads "abcdef" with four blanks on the left and then keeps
// three characters, all blanks. "%4.3s" turns "ab" into "  ab" and cuts it to "  a".
TEST(Format, TextsCountTheirFillAgainstThePrecision) {
    // There is no zero byte after these two characters, so "%.*s" has to stop at its precision
    // instead of looking for a terminator.
    const std::vector<char> unterminated = {'a', 'b'};
    expect_all({
        {str_format("%s %.3s", static_cast<const char*>(nullptr), "abcdef"), "<NULL> abc"},
        {str_format("%10.3s|%-10.3s|%4.3s|", "abcdef", "ab", "ab"), "   |ab   |  a|"},
        {str_format("%-4.4s|%-4.4s|%4s|%1s", "abcdef", "ab", "ab", "abc"), "abcd|ab  |  ab|abc"},
        {str_format("%.*s|%.*s|", 2, unterminated.data(), 0, std::string_view().data()), "ab||"},
        {str_format("%5c%c 100%%", 'A', 0), "A\0 100%"s},
    });
}

TEST(Format, WhatItDoesNotKnowIsMarkedAndConsumesNothing) {
    expect_all({
        {str_format("%#x %n %\xE9."), "???????x ??????? ???????."},
        {str_format("50%"), "50**end of format**"},
        {str_format("a%-5l"), "a**end of format**"},
    });
}

TEST(Format, StringsTakeAnyLengthEvenFromThemselves) {
    // With the two digits and a terminator, 1021 needs exactly 1024 bytes and 1022 needs one more.
    for (size_t length : {0, 1021, 1022, 1023, 200'000}) {
        const std::string piece(length, 'x');
        EXPECT_EQ(str_format("%s%.0f%d", piece.c_str(), 1.0, 2), piece + "12") << length;
        std::string text = piece;
        // The argument points into the string being extended, so the result must be formatted
        // before that string changes or moves.
        str_appendf(text, "<%s>", text.c_str());
        EXPECT_EQ(text, piece + "<" + piece + ">") << length;
    }
}

// The limits differ in meaning. The 3 given to ncpy counts characters, with the zero behind them,
// while the 4 given to nsprintf includes the zero and leaves room for "abc". The "#" bytes prove
// that the rest was left alone. lib_strncat appends everything or nothing, whereas nstrcat and
// lpcat append what fits.
TEST(Format, FixedBuffersAreFilledExactlyToTheirBounds) {
    expect_all({
        {buffer_after([](char* b) { ncpy(b, "abcdef", 3); }), "abc_####"},
        {buffer_after([](char* b) { ncpy(b, "a", 3); }), "a_#_####"},
        {buffer_after([](char* b) { ncpy(b, "abc", -5); }), "_#######"},
        {buffer_after([](char* b) { ncpy(b, nullptr, 3); }), "_#######"},
        {buffer_after([](char* b) { ncpy_wide(b, "ab\xC3\xA9", 3); }), "ab__####"},
        {buffer_after([](char* b) { ncpy_wide(b, "a\xC3\xA9z", 3); }), "a\xC3\xA9_####"},
        {buffer_after([](char* b) { EXPECT_EQ(nstrcat(b, "cdef", 4), b + 2); }, "ab"), "abcd_###"},
        {buffer_after([](char* b) { nstrcat(b, "z", 2); }, "abcd"), "abcd_###"},
        {buffer_after([](char* b) { EXPECT_TRUE(lib_strncat(b, "cdef", 8)); }, "ab"), "abcdef__"},
        {buffer_after([](char* b) { EXPECT_FALSE(lib_strncat(b, "cdefg", 8)); }, "ab"), "ab_#####"},
        {buffer_after([](char* b) { EXPECT_EQ(nsprintf(b, 4, "%s", "abcdef"), 3); }), "abc__###"},
        {buffer_after([](char* b) { EXPECT_EQ(nsprintf(b, -1, "abc"), 0); }), "_#######"},
        {buffer_after([](char* b) { EXPECT_EQ(safe_snprintf(b, 4, "%d", 1), 1); }), "1_#_####"},
        {buffer_after([](char* b) { EXPECT_EQ(pf_snprintf(b, 5, "a%f%f%9d", 0.25, 1.0, 1), 4); }), "a0.2_###"},
        {buffer_after([](char* b) { EXPECT_EQ(lprintf(b, 0, "abc"), -1); }), "########"},
        {buffer_after([](char* b) { EXPECT_EQ(lpcat(b, 7, "cdefgh"), 3); }, "ab"), "abcde_##"},
        {buffer_after([](char* b) { EXPECT_EQ(lpcat(b, 3, "c"), 0); }, "ab"), "ab_#####"},
        {buffer_after([](char* b) { strncatf(b, 5, "%d", 12345); }, "ab"), "ab12__##"},
        {buffer_after([](char* b) { strncatf(b, 2, "x"); }, "abc"), "abc_####"},
        {buffer_after([](char* b) { strcatf(b, "%d", 12); }, "ab"), "ab12_###"},
        {buffer_after([](char* b) { itoa(-255, b, 16); }), "-ff_####"},
    });
}

// Of seven bytes, "12" takes two and "abcdef" is cut to "abc", which leaves room for the X alone.
// The position then rests on the terminator at start + 6, and later calls add nothing. The eighth
// byte must still be "#".
TEST(Format, AWritePositionStopsAtTheEndOfItsBuffer) {
    EXPECT_EQ(buffer_after([](char* start) {
                  char* pos = start;
                  strncatf2(start, 7, pos, "%d", 12);
                  strncatf2(start, 7, pos, "abcdef");
                  EXPECT_STREQ(start, "12abc");
                  strncat2(start, 7, pos, "XYZ");
                  strncatf2(start, 7, pos, "more");
                  strncat3(start + 6, pos, "more");
                  EXPECT_EQ(pos, start + 6);
              }),
              "12abcX_#");
}

TEST(Ring, AResultOutlivesNinetyNineTakes) {
    const char* kept = int_to_str(INT_MIN);
    for (int i = 0; i < 99; i++) stringf("%d", i);
    EXPECT_STREQ(kept, "-2147483648");
    // This compares addresses, not texts: the hundredth take after kept hands out the same slot
    // again, so the ring has 100 slots and int_to_str, stringf and get_tmp_bf share it.
    EXPECT_EQ(get_tmp_bf(), kept);

    std::set<char*> big_slots;
    // Twenty-five takes go round more than twice, yet yield just ten different addresses.
    for (int i = 0; i < 25; i++) big_slots.insert(get_big_tmp_bf());
    EXPECT_EQ(big_slots.size(), 10u);
}

TEST(Ring, LongResultsAreCutAtTheirSlot) {
    const std::string text(70'000, 'x');
    EXPECT_EQ(std::strlen(stringf("%s", text.c_str())), 4998u);
    EXPECT_EQ(std::strlen(strtmp(text)), 4999u);
    EXPECT_EQ(std::strlen(big_stringf("%s", text.c_str())), 59998u);

    // These copies belong to the caller and go back through d_free. A limit above the text's
    // length copies the text alone, and strdupf cuts where stringf does.
    const std::pair<char*, size_t> copies[] = {
        {nstrdup("abcdef", 3), 3},  {nstrdup("abcdef", 10), 6},          {nstrdup("", 0), 0},
        {lib_strndup("abc", 2), 2}, {strdupf("%s", text.c_str()), 4998},
    };
    for (auto [copy, length] : copies) {
        EXPECT_EQ(std::strlen(copy), length);
        d_free(copy);
    }
}

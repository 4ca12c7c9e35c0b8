/*
 * Covers text that crosses the border to the outside: secrets masked, names checked before they
 * become paths, header values kept to one line, and numbers laid out in a fixed byte order. The
 * tests share no state, and most are tables of input and expected result.
 */
#include "base/outside.h"

#include <gtest/gtest.h>

#include "base/bytes.h"

using namespace std::string_literals;

TEST(Outside, SecretsAreMaskedAndNothingElse) {
    // Each character of a secret becomes one star, so lengths and positions stay the same. Where a
    // value ends depends on its surroundings: at & in a query, at ; in a cookie, where & belongs
    // to the value, and otherwise at the line end, as with the 11 characters of "ab HTTP/1.0".
    const std::pair<std::string, std::string> cases[] = {
        {"?tok=1_2_345&ctok=6", "?tok=*******&ctok=6"},
        {"result success\r\ntok 1_2_3\r\n", "result success\r\ntok *****\r\n"},
        {"Cookie: TOKEN_2=345; LANG=x", "Cookie: TOKEN_2=***; LANG=x"},
        {"user=bob&pass=abc&cmd=login", "user=bob&pass=***&cmd=login"},
        {"a=1&pwd=x&b=2&pwd=yy", "a=1&pwd=*&b=2&pwd=**"},
        {"password=first&x=1\n", "password=*****&x=1\n"},
        {"x=1&New_Password2=a b; c\n", "x=1&New_Password2=******\n"},
        {"got {pass=abc&u=bob}", "got {pass=***&u=bob}"},
        {"GET /?pwd=ab HTTP/1.0\r\nHost: h\r\n", "GET /?pwd=***********\r\nHost: h\r\n"},
        {"Cookie: qz_pass=a&b; LANG=de; x_pwd=cd\r\n", "Cookie: qz_pass=***; LANG=de; x_pwd=**\r\n"},
        {"authorization: Basic Ym9i\r\nHost: h", "authorization:***********\r\nHost: h"},
        {"USER bob\r\nPASS a b\r\nSTAT\r\n", "USER bob\r\nPASS ***\r\nSTAT\r\n"},
        {"authinfo pass abc\r\n", "authinfo pass ***\r\n"},
        {"AUTH PLAIN AGJvYgB4\r\n", "AUTH PLAIN ********\r\n"},
        {"form-data; name=\"password\"\r\n\r\nabc\r\n--b\r\nform-data; name=\"user\"\r\n\r\nbob\r\n",
         "form-data; name=\"password\"\r\n\r\n***\r\n--b\r\nform-data; name=\"user\"\r\n\r\nbob\r\n"},
    };
    for (const auto& [text, masked] : cases) EXPECT_EQ(secret_masked(text), masked);

    // The words alone are not enough: without a value, as a value themselves or in plain prose
    // they stay, and secret_mask must return false.
    for (std::string text : {"", "=", "pass=", "PASS ", "pass=&user=bob", "cmd=password&x=1", "one pass of the loop",
                             "authorization failed", "[58][min_password_length]=[6]", "form-data; name=\"pass"}) {
        EXPECT_EQ(secret_masked(text), text);
        EXPECT_FALSE(secret_mask(text)) << text;
    }
}

TEST(Outside, NamesThatLeaveTheirDirectoryAreRefused) {
    // A path may go down into directories but not up or to the root, while a name must be a single
    // component. The s suffix keeps the bytes after the null; without it the last row would test
    // plain "a.dat".
    const struct {
        std::string name;
        bool as_path, as_name;
    } cases[] = {
        {"a.htm", true, true},  {"größe 1.txt", true, true}, {"sub/a.htm", true, false},     {"", true, false},
        {".", true, false},     {"..", false, false},        {"a/../../b", false, false},    {"/etc/x", false, false},
        {"a\\b", false, false}, {"a\nb", false, false},      {"a.dat\0.gif"s, false, false},
    };
    for (const auto& [name, as_path, as_name] : cases) {
        EXPECT_EQ(outside_path_ok(name), as_path) << name;
        EXPECT_EQ(outside_name_ok(name), as_name) << name;
    }
}

TEST(Outside, AHeaderValueCannotAddALine) {
    // Each forbidden character turns into one blank, so \r\n leaves two, and the tab may stay.
    EXPECT_EQ(outside_header_value("Grüße\tan\r\nBcc: x\0y"s), "Grüße\tan  Bcc: x y");
}

TEST(Bytes, NumbersLieInTheNamedOrderAndComeBack) {
    std::string bytes;
    append_be16(bytes, 0x8102);
    append_le16(bytes, 0x8102);
    append_be32(bytes, -2);
    append_le32(bytes, 0x81020304);
    append_be64(bytes, 0x8102030405060708);
    append_le64(bytes, 0x8102030405060708);
    // The leading 0x81 has its top bit set, which exposes a sign extended by mistake, and \10 is
    // octal for 8.
    EXPECT_EQ(bytes, "\x81\2\2\x81\xff\xff\xff\xfe\4\3\2\x81\x81\2\3\4\5\6\7\10\10\7\6\5\4\3\2\x81");

    EXPECT_EQ(get_be16(&bytes[0]), 0x8102);
    EXPECT_EQ(get_le16(&bytes[2]), 0x8102);
    EXPECT_EQ(int32_t(get_be32(&bytes[4])), -2);
    EXPECT_EQ(get_le32(&bytes[8]), 0x81020304);
    // The offsets add up the sizes before them; 12 and 20 are no multiples of eight, so reading
    // may not depend on alignment.
    EXPECT_EQ(get_be64(&bytes[12]), 0x8102030405060708);
    EXPECT_EQ(get_le64(&bytes[20]), 0x8102030405060708);
}

/*
 * Passes request heads as text to head_parse and compares the fields it fills in: path and query,
 * body length, keep-alive, proxy, other headers and browser. The browser fields are also packed
 * into one number by web_type_encode and turned back into words by web_type_decode. Most tests are
 * a table run through one loop, which prints the input so that a failing row can be found.
 */
#include "core/head.h"

#include <climits>

#include <gtest/gtest.h>

using namespace std::string_literals;

// The target is split at the first question mark and the path is then decoded once. So %3F stays
// part of the path, and %252e becomes %2e but not a dot. A parent directory, a zero byte or a line
// end, written plainly or as an escape, empties the path, while the query is kept as it came.
TEST(Head, TheTargetGivesAPathThatCannotLeaveItsDirectory) {
    // Only one leading slash is removed, what follows the name of an .exe is dropped, and broken
    // escapes such as %zz stay as they are. The path is cut to 199 characters, but a query of 300
    // is kept whole.
    const struct {
        std::string target, path, query;
    } cases[] = {
        {"/parlevo?cmd=a%20b&x=..", "parlevo", "cmd=a%20b&x=.."},
        {"/a/b.exe/c?x=1", "a/b.exe", "x=1"},
        {"//twice", "/twice", ""},
        {"/img/Espa%C3%b1ol(Spanish)/a+b.gif", "img/Español(Spanish)/a+b.gif", ""},
        {"/100%25%zz%-1%4", "100%%zz%-1%4", ""},
        {"/a%3Fb", "a?b", ""},
        {"/%252e%252e/x", "%2e%2e/x", ""},
        {"/../x?q", "", "q"},
        {"/img/%2e%2E/users.dat", "", ""},
        {"/img/.%2e/users.dat", "", ""},
        {"/users.dat%00.gif", "", ""},
        {"/a%0d%0aSet-Cookie:x", "", ""},
        {"/" + std::string(300, 'p') + "?" + std::string(300, 'q'), std::string(199, 'p'), std::string(300, 'q')},
    };
    for (const auto& [target, path, query] : cases) {
        head h = head_parse("GET " + target + " HTTP/1.0\r\n\r\n");
        EXPECT_EQ(h.path, path) << target;
        EXPECT_EQ(h.query, query) << target;
    }
}

TEST(Head, LengthAndKeepAliveComeFromTheRightLines) {
    // A line that starts with a tab continues the one before, so the 7 on its own line counts.
    // 4294967296 is 2^32, which would wrap to 0 in 32 bits; it gives INT_MAX instead. "CL" gives
    // the length and keeps the connection, but not when a proper header such as X-A stands before
    // it. A header name in the middle of a line, even after a zero byte, is not a header.
    const struct {
        std::string lines;
        int length;
        bool keep_alive;
    } cases[] = {
        {"", 0, false},
        {"Content-Length: 12\r\nConnection: close\r\n", 12, false},
        {"content-LENGTH:12\r\nConnection:Keep-Alive\r\n", 12, true},
        {"Content-Length:\r\n\t7\r\nProxy-Connection: TE, keep-alive\r\n", 7, true},
        {"Content-Length: -5\r\n", 0, false},
        {"Content-Length: 4294967296\r\n", INT_MAX, false},
        {"CL: 12\r\n", 12, true},
        {"nonsense\r\nCL: 12\r\n", 12, true},
        {"X-A: b\r\nCL: 12\r\n", 0, false},
        {"X-Long: " + std::string(4991, 'x') + "Content-Length: 9\r\n", 0, false},
        {"X-Zero: \0Content-Length: 9\r\nContent-Length: 3\r\n"s, 3, false},
    };
    for (const auto& [lines, length, keep_alive] : cases) {
        // The empty line ends the head, so the length of 99 after it belongs to the body and must
        // not be read.
        head h = head_parse("POST /parlevo HTTP/1.0\r\n" + lines + "\r\nContent-Length: 99\r\n");
        EXPECT_TRUE(h.post);
        EXPECT_EQ(h.content_length, length) << lines;
        EXPECT_EQ(h.keep_alive, keep_alive) << lines;
    }
}

// If a proxy and this server disagree about where a body ends, the rest of it is taken for another
// request. The length is unclear when two values differ, when a space precedes the colon, when
// both headers are present or when the encoding is more than plain chunked. The same length given
// twice is clear.
TEST(Head, ALengthThatAProxyMayReadInAnotherWayIsNotTaken) {
    const std::pair<const char*, bool> cases[] = {
        {"Transfer-Encoding: chunked", false},
        {"Content-Length: 5\r\nContent-Length: 5", false},
        {"Content-Length: 5\r\nContent-Length: 6", true},
        {"Content-Length: 5, 6", true},
        {"Content-Length : 5", true},
        {"Content-Length: 5\r\nTransfer-Encoding: chunked", true},
        {"Transfer-Encoding: chunked\r\nContent-Length: 5", true},
        {"Transfer-Encoding: gzip, chunked", true},
        {"Transfer-Encoding : chunked", true},
    };
    for (const auto& [lines, unclear] : cases)
        EXPECT_EQ(head_parse(std::string("POST / HTTP/1.1\r\n") + lines + "\r\n\r\n").unclear_length, unclear) << lines;
}

// Each proxy adds the address of its caller at the end, so the last entry of the last
// X-Forwarded-For line counts. The entries before it may have been made up by the caller. A port
// and the square brackets are taken off.
TEST(Head, OfSeveralProxiesTheNearestSaysForWhomItCalls) {
    const std::pair<const char*, const char*> cases[] = {
        {"Host: x", ""},
        {"X-Forwarded-For: 10.0.0.1", "10.0.0.1"},
        {"Via: 1.1 a\r\nX-Forwarded-For: made-up, 10.0.0.1 \r\nForwarded: for=10.0.0.2", "10.0.0.1"},
        {"X-Forwarded-For: made-up\r\nX-Forwarded-For: 2001:db8:85a3::8a2e:370:7334", "2001:db8:85a3::8a2e:370"},
        {"X-Forwarded-For: 10.0.0.1,", "unknown"},
        {"X-Forwarded-For: 10.0.0.2, 10.0.0.1:50123", "10.0.0.1"},
        {"X-Forwarded-For: [2001:db8::1]:50123", "2001:db8::1"},
        {"X-Forwarded-For: [2001:db8::1]", "2001:db8::1"},
        {"X-Forwarded-For: ::1", "::1"},
        {"Via: 1.1 a", "unknown"},
    };
    for (const auto& [lines, named] : cases) {
        const head h = head_parse(std::string("GET / HTTP/1.1\r\n") + lines + "\r\n\r\n");
        EXPECT_EQ(h.forwarded_for, named) << lines;
        // A Via line alone names nobody but still shows a proxy, hence "unknown" and not an empty
        // name.
        EXPECT_EQ(h.through_proxy, *named != '\0') << lines;
    }
}

TEST(Head, HeadersKeepTheirCaseAndTheirLimits) {
    std::string cookie = "qz_pass=" + std::string(16'000, 'C');  // and those of other programs on the host
    // The method is in small letters and no protocol version follows, which is accepted as well.
    head h = head_parse(
        "get /x\r\nHost: Chat.Example:8132\r\nPragma: No-Cache\r\nAuthorization: Basic QUJD\r\nCookie: " + cookie +
        "\r\nContent-Type: multipart/form-data;\r\n boundary=" + std::string(300, 'B') + "\r\n\r\n");
    EXPECT_FALSE(h.post);
    EXPECT_EQ(h.host_name, "Chat.Example");
    EXPECT_EQ(h.host_port, 8132);
    EXPECT_TRUE(h.no_cache);
    EXPECT_EQ(h.authorization, "Basic QUJD");
    EXPECT_EQ(h.cookie, cookie);
    // The folded line is joined with a single space. The text before the boundary has 30
    // characters, and 30 + 169 is 199, where the value is cut.
    EXPECT_EQ(h.content_type, "multipart/form-data; boundary=" + std::string(169, 'B'));
}

TEST(Head, TheUserAgentNamesBrowserAndSystem) {
    // NT 5.01 is Windows 2000 but 5.1 is XP, and NT 10.0 is shown as XP too. An Opera that also
    // claims to be MSIE counts as Opera alone. MSIE 3.02 does not set the msie4 flag, while 5.55
    // and 6.0 do.
    const struct {
        const char *agent, *shown, *flags;
    } cases[] = {
        {"Mozilla/4.0 (compatible; MSIE 6.0; Windows NT 5.1)", "Internet Explorer 6.0 on Windows XP", "msie msie4 "},
        {"Mozilla/4.0 (compatible; MSIE 5.55; Windows NT 5.01)", "Internet Explorer 5.55 on Windows 2000",
         "msie msie4 "},
        {"Mozilla/2.0 (compatible; MSIE 3.02; Win32)", "Internet Explorer 3.02 on Windows 95", "msie "},
        {"Mozilla/4.0 (compatible; MSIE 6.0; Windows NT 4.0) Opera 7.5", "Opera 7.5 on Windows NT", "opera "},
        {"Mozilla/4.06 [en] (Win98; I)", "Netscape 4.06 on Windows 98", "netscape4 "},
        {"Mozilla/5.0 (Windows NT 10.0; Win64; x64)", "Netscape 5.0 on Windows XP", "mozilla5 "},
        {"Mozilla/5.0 (X11; Linux x86_64)", "Netscape 5.0 on Unix", "mozilla5 linux unix "},
        {"Mozilla/7.1 (Macintosh; Intel Mac OS X)", "Netscape 7.1 on Mac", "mozilla5 mac "},
        {"Mozilla/99999999999 (AIX)", "Netscape 21.47 on Unix", "mozilla5 "},
        {"contype", "Unknown Web Browser on Unknown System", "contype "},
    };
    for (const auto& [agent, shown, flags] : cases) {
        head h = head_parse("GET / HTTP/1.0\r\nUser-Agent: "s + agent + "\r\n\r\n");
        // The text is made from the packed number alone, so this also shows that packing loses
        // nothing that is displayed.
        EXPECT_EQ(web_type_decode(web_type_encode(h.browser, h.browser_version, h.platform)), shown) << agent;

        // Gathers every flag that is on, so one set by mistake fails the comparison as much as one
        // that is missing.
        std::string set;
        for (auto [on, name] : {std::pair{h.is_msie, "msie "},
                                {h.is_msie4, "msie4 "},
                                {h.is_netscape4, "netscape4 "},
                                {h.is_mozilla5, "mozilla5 "},
                                {h.is_opera, "opera "},
                                {h.is_linux, "linux "},
                                {h.is_mac, "mac "},
                                {h.is_unix, "unix "},
                                {h.contype, "contype "}})
            if (on) set += name;
        EXPECT_EQ(set, flags) << agent;
    }
}

// The code is the version times 10,000, then two digits for the browser and two for the system:
// 1401, 01 and 02 make 14010102. The version 1401 is shown as 1.4a.
TEST(Head, TheDesktopClientIsPackedWithItsSystem) {
    const struct {
        const char* system_info;
        int code;
        const char* shown;
    } cases[] = {
        {"Windows 95;4.0", 14010102, "Windows Client 1.4a on Windows 95"},
        {"Windows 95;4.1", 14010103, "Windows Client 1.4a on Windows 98"},
        {"Windows 95;4.90;x", 14010104, "Windows Client 1.4a on Windows ME"},
        {"Windows NT;4.0", 14010101, "Windows Client 1.4a on Windows NT"},
        {"Windows NT;5.05", 14010105, "Windows Client 1.4a on Windows 2000"},
        {"WINDOWS NT;5.1", 14010109, "Windows Client 1.4a on Windows XP"},
        {"Other;1.0", 14010106, "Windows Client 1.4a on Windows"},
        {"Windows NT", 14010100, "Windows Client 1.4a"},
    };
    for (const auto& [system_info, code, shown] : cases) {
        EXPECT_EQ(web_type_encode(browser_kind::windows_client, 1401, web_parse_client_platform(system_info)), code);
        EXPECT_EQ(web_type_decode(code), shown);
    }
    // Even with nothing known the code is 10000 and not 0.
    EXPECT_EQ(web_type_encode(browser_kind::unknown, 0, client_platform::unknown), 10000);
}

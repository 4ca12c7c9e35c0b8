// What goes out for what a handler has done: heads, standard answers, links, files and pushed messages.
#include "web/reply.h"

#include "base/lib_file.h"
#include "base/lib_text.h"
#include "core/kalto.h"
#include "web/request.h"
#include "web/request_site.h"

namespace {

using Reply = request_site;

// With every date replaced by DATE, and "|" for each line end.
std::string outline(std::string text) {
    // Each round takes one date and replaces all its copies. The loop ends because DATE itself
    // does not match the pattern. The comparison thus checks that a date is present and well
    // formed, but not which one it is.
    while (const auto date = match_of(text, "[A-Z][a-z]{2}, [0-9]{2} [A-Z][a-z]{2} [0-9]{4} [0-9:]{8} GMT"))
        text = str_replace(text, *date, "DATE");
    return str_replace(text, "\r\n", "|");
}

// These three are written in the form that outline() gives, with "|" for line ends. keep_alive is
// different: it is a raw header line, used in requests and searched for in replies that have not
// been outlined.
const std::string server = std::string("Server: Parlevo ") + kalto_program_version() + "|";
const std::string dated = "MIME-version: 1.0|Date: DATE|";
const std::string uncached = "Pragma: no-cache|Cache-control: no-cache|";
constexpr const char* keep_alive = "Connection: keep-alive\r\n";

// Sets about everything that can add a line to the head, so that one reply shows the order of them
// all. The cookie "old" is set twice and must go out once, with its last value. The redirect
// decides the status line, although not_found is set as well.
void ask_for_everything(chan&) {
    hprint("x");
    cur.reply.location = "/there";
    cur.reply.filename = "a.txt";
    cur.reply.not_found = cur.reply.failed_file_download = true;
    cmd_set_cookie("old", "1");
    cmd_set_cookie("new", "2");
    cmd_set_cookie("old", "3");
    cmd_set_admin_authenticate();
    h_set_cache_expires(true);
}

}  // namespace

TEST_F(Reply, TheHeadHasItsLinesInOrderForEachKindOfPeer) {
    configure("image_cache_control max-age=5");
    const std::string cookies = "XFileName: a.txt|Set-Cookie: new=2; path=/; expires=DATE|"
                                "Set-Cookie: old=3; path=/; expires=DATE|";
    const std::string tail = "WWW-Authenticate: Basic realm=\"Parlevo.test.example\"|Cache-control: max-age=5|";
    const std::string start = "HTTP/1.1 302 Object moved|Location: /there|" + server +
                              "Content-Length: 1|X-Not-Found: true|Connection: keep-alive|" + cookies;
    // A browser gets the full head with dates. Version 1.4z gets the same without the dated lines
    // and with the type "text". From 1.5a on, the head shrinks: no status, Location or Server
    // line, and CL and KA in place of the long names.
    EXPECT_EQ(outline(answer_of(ask_for_everything, "", keep_alive)),
              start + dated + tail + "Content-Type: text/html||x");
    EXPECT_EQ(outline(answer_of(ask_for_everything, "&v1=1.4z", keep_alive)), start + tail + "Content-Type: text||x");
    EXPECT_EQ(outline(answer_of(ask_for_everything, "&v1=1.5a", keep_alive)),
              "CL: 1|X-Not-Found: true|KA: 1|" + cookies + tail + "Content-Type: text||x");

    // None of it stays for the next visitor.
    EXPECT_EQ(outline(answer_of([](chan&) {})), "HTTP/1.1 200 OK|" + server + "Content-Length: 0|Connection: close|" +
                                                    dated + uncached + "Content-Type: text/html||");
}

TEST_F(Reply, APostMayBeCachedUnlessTheHandlerForbidsIt) {
    // answer_of() sends a GET, so the handler is set by hand here and the command travels in the
    // body of a POST.
    for (const bool forbid : {false, true}) {
        test_handler = [&](chan&) { h_set_no_cache(forbid); };
        EXPECT_EQ(contains(outline(serve(open_chan(), post_request("/", "cmd=test"))), uncached), forbid);
    }
}

TEST_F(Reply, OnlyListenersStayOpenWhenTheSettingSaysSo) {
    // The client asks for keep-alive in all three requests. The setting overrules that for a plain
    // request, but not for a connection marked as update_listener or one that has changes waiting,
    // since news are still to be sent over it.
    configure("keep_client_message_connections_open false");
    EXPECT_TRUE(contains(answer_of([](chan&) {}, "", keep_alive), "Connection: close"));
    EXPECT_TRUE(contains(answer_of([](chan& c) { c.update_listener = true; }, "", keep_alive), keep_alive));
    EXPECT_TRUE(contains(answer_of([](chan& c) { c.changes.push_back({}); }, "", keep_alive), keep_alive));
}

TEST_F(Reply, OutsideTextCannotAddALineOrPushTheEndOutOfTheHead) {
    write("a.bin", "data");
    // The line break would start a header of its own, and the semicolon would start a new
    // attribute within a cookie.
    const std::string evil = "x;y\r\nEvil: 1";
    const std::string page = answer_of([&](chan&) {
        cur.reply.location = cur.reply.filename = cur.reply.content = evil;
        cmd_set_cookie("short", evil);
        // A cookie this long is left out altogether. Cut short it would reach the browser with a
        // wrong value, and at full length it could crowd out the end of the head, after which the
        // body would no longer be found.
        cmd_set_cookie("long", std::string(6000, 'x'));
        hprint("body");
    });
    EXPECT_FALSE(contains(page, "\nEvil"));
    EXPECT_TRUE(contains(page, "Set-Cookie: short=xy"));
    EXPECT_FALSE(contains(page, "long="));
    EXPECT_EQ(body_of(page), "body");
    EXPECT_FALSE(contains(answer_of([&](chan& c) { cmd_web_file(c, path("a.bin"), evil); }), "\nEvil"));
}

TEST_F(Reply, TextThatDoesNotFitIsDroppedWhole) {
    // Two bytes stay in reserve. With 5 left, neither "four" nor "1234" goes in, for 4 is more
    // than 3, but "123" does and brings the room left to 0. A text that is refused leaves nothing
    // of itself behind.
    ASSERT_TRUE(hprint(std::string(reply_max_bytes - 5, 'x')));
    EXPECT_FALSE(hprint("four"));
    EXPECT_FALSE(hprintf("%d", 1234));
    EXPECT_TRUE(hprintf("%d", 123));
    EXPECT_EQ(hprintf_bytes_left(), 0u);

    std::string own;
    // Switching returns the number of bytes in the buffer that is left: reply_max_bytes - 5 + 3.
    // The new buffer keeps the same reserve, so a size of 7 takes 5 characters. Switching back
    // returns those 5, and -1 when no other buffer was in use. The first text is still there
    // afterwards.
    EXPECT_EQ(set_hprint_buffer(own, 7), reply_max_bytes - 2);
    EXPECT_TRUE(hprint("12345"));
    EXPECT_FALSE(hprint("6"));
    EXPECT_EQ(set_hprint_buffer_standard(), 5);
    EXPECT_EQ(set_hprint_buffer_standard(), -1);
    EXPECT_TRUE(cmd_get_hbuf().ends_with("x123"));
}

TEST_F(Reply, APeerThatReadsNothingIsClosedBeforeItMissesAReply) {
    configure("max_tcp_data_size 3000");
    chan& c = open_chan();
    // The push goes to the very connection whose request is being handled. chan_send() still
    // accepts it, but by the time serve() returns the connection is closed, although the client
    // asked for keep-alive. The peer then sees an end rather than a gap between replies.
    test_handler = [&](chan&) {
        EXPECT_TRUE(chan_send(c, std::string(4000, 'x'))) << "news that are pushed meanwhile";
    };
    serve(c, get_request("/?cmd=test", keep_alive));
    EXPECT_FALSE(c.is_open());
}

TEST_F(Reply, AStandardAnswerTakesTheFormOfWhoAsks) {
    // Browsers are answered from tpl/ and clients from tplzk/, so the same name with different
    // texts shows which tree was used.
    write("tpl/other.htm", "other ||message||");
    write("tplzk/other.htm", "client's other");
    write("tpl/okclose.htm", "closing ||title||");
    const auto fail = [](chan&) { cmd_ok(false, "No"); };
    const auto succeed = [](chan&) { cmd_okf(true, "%d done", 2); };
    const auto closing = [](chan&) { cmd_ok_close(false, "Bye"); };
    // A console gets plain lines instead of a page, and the second answer is added to the first.
    const auto as_console = [&](chan& c) { cur.is_admin_cmd = true, fail(c), succeed(c); };
    // In the third and fourth rows a client names its own page: that counts for a success, but a
    // failure keeps the standard one. The field fake_client=1 is enough to be answered as a
    // client. In the last row local_check() has already written the refusal when it returns false.
    const struct {
        std::function<void(chan&)> handler;
        const char *fields, *body;
    } cases[] = {
        {fail, "", "page No"},
        {fail, "&tpl_page=other.htm", "other No"},
        {fail, "&v1=2.0a&tpl_page=other.htm", "failure No"},
        {succeed, "&v1=2.0a&tpl_page=other.htm", "client's other"},
        {succeed, "&fake_client=1", "success 2 done"},
        {closing, "", "closing Bye"},
        {closing, "&v1=2.0a", "failure Bye"},
        {as_console, "", "-ERROR No\n+OK 2 done\n"},
        {[](chan&) { cmd_ok(true, "<SCRIPT>"); }, "", "page script not allowed in template variables."},
        {[](chan&) { EXPECT_FALSE(local_check()); }, "&v1=2.0a", "failure You must be a Local user to do that"},
    };
    for (const auto& each : cases) EXPECT_EQ(body_of(answer_of(each.handler, each.fields)), each.body);
    EXPECT_TRUE(contains(answer_of([](chan&) { cmd_file_failed("Gone"); }, "&v1=2.0a"), "X-Not-Found: true"));
}

TEST_F(Reply, LinksCarryTheTokenAndNoMarkup) {
    cmd_make_toks(1, 57, 9);
    // The token has ten more digits at its end, which differ from run to run. For a zelvik client
    // they are left out, so the second call yields the fixed 1_57_9 that the links below are
    // compared with.
    EXPECT_TRUE(match_of(cur.user.token, "^1_57_9_[0-9]{10}$"));
    cur.is_zelvik_client = true;
    cmd_make_toks(1, 57, 9);

    tpl_set_cmd("link", "cmd_setup", "&x=%d", 5);
    EXPECT_EQ(tpl_get("link"), "/parlevo?tok=1_57_9&cmd=cmd_setup&x=5");
    // The file name becomes part of the path, so "/" and "?" turn into underscores, while the
    // quote and "#" are percent-encoded.
    tpl_set_cmd_fname("link", "a/b?\"#.txt", "get", "&n=%d", 1);
    EXPECT_EQ(tpl_get("link"), "/parlevo/a_b_%22%23.txt?tok=1_57_9&cmd=get&n=1");
    EXPECT_FALSE(tpl_set_cmd2(77, "link", "get", "&n=%d", 1));
    // The same name is escaped in two ways: for the address as A+%3Cb%3E, and for the visible text
    // with entities.
    EXPECT_EQ(user_href(1, 2, "A <b>"),
              "<a href=\"/parlevo?tok=1_57_9&cmd=user_list&hid=1&uid=2&display=A+%3Cb%3E\">A &lt;b&gt;</a>");
    cur.is_admin_cmd = true;
    tpl_set_cmd("link", "cmd_setup");
    EXPECT_EQ(tpl_get("link"), "admin?cmd=cmd_setup");

    // The password holds what decoding an address would alter: "+" could turn into a blank and %41
    // into "A".
    const std::string password = "a b+/..%41";
    EXPECT_EQ(cmd_url_decrypt_password("ann", cmd_url_encrypt_password("ann", password)), password);
}

TEST_F(Reply, ADownloadResumesOnlyWhereTheClientHasTheSameFile) {
    write("a.bin", "0123456789");
    const std::string crc = std::to_string(lib_checksum2("0123456789"));
    const std::string head =
        "HTTP/1.1 200 OK|" + server + "XKaltoFile: true|Connection: close|" + dated + "Content-Type: a/b|";
    const std::string summed = head + "X-CRC: " + crc + "|", resumed = summed + "X-Original-Content-Length: 10|";
    // The file takes the place of the page, so text printed after it must not be added to its
    // bytes.
    const auto send = [&](chan& c) { cmd_web_file(c, path("a.bin"), "a/b"), hprint("not sent"); };
    // The checksum is that of the whole file. From byte 6 of 10, 4 bytes remain, "6789". A wrong
    // checksum or a negative start gives the whole file as if nothing had been asked. A start at
    // 10 means that the client has it all, so the body is empty, and a start of 11 lies past the
    // end and begins again at 0.
    const std::pair<std::string, std::string> cases[] = {
        {"", summed + "Content-Length: 10||0123456789"},
        {"&from_byte=6&from_byte_crc=" + crc, resumed + "X-From-Byte: 6|Content-Length: 4||6789"},
        {"&from_byte=6&from_byte_crc=1", summed + "Content-Length: 10||0123456789"},
        {"&from_byte=10", resumed + "X-From-Byte: 10|Content-Length: 0||"},
        {"&from_byte=11", resumed + "X-From-Byte: 0|Content-Length: 10||0123456789"},
        {"&from_byte=-1", summed + "Content-Length: 10||0123456789"},
    };
    for (const auto& [fields, expected] : cases) EXPECT_EQ(outline(answer_of(send, fields)), expected);
    EXPECT_EQ(outline(answer_of(send, "", "User-Agent: contype\r\n")), head + "Content-Length: 0||");
}

TEST_F(Reply, AFileIsSentUpToTheLimitAndWithoutItsSignature) {
    configure("max_file_size 1 MB");
    const auto body_for = [&](const std::string& bytes) {
        write("a.bin", bytes);
        return body_of(answer_of([&](chan& c) { cmd_web_file2(c, path("a.bin"), "a/b", true); }));
    };
    // Reads whatever body_for() wrote last, so the order of the checks matters: the refusal below
    // relies on the 3,000,001 bytes of the line before it.
    const auto site_file = [&](chan& c) { cmd_web_file(c, path("a.bin"), "a/b"); };
    EXPECT_EQ(body_for(std::string(3'000'001, 'x')).size(), 3'000'001u);  // a user has sent it
    EXPECT_EQ(body_of(answer_of(site_file)),
              "The requested file is too large.\r\nIt is 3,000,001 bytes, but maximum allowed is 3,000,000 bytes\r\n");
    EXPECT_TRUE(body_of(answer_of([&](chan&) {
                    EXPECT_FALSE(cmd_attach_ok(path("a.bin")));
                })).starts_with("page Attachment (3,000,001 bytes) is too large. Maximum allowed is 1,0"));
    // The limit itself is still allowed: 3,000,000 bytes pass, and one more was refused above.
    write("a.bin", std::string(3'000'000, 'x'));
    EXPECT_EQ(body_of(answer_of(site_file)).size(), 3'000'000u);
    EXPECT_EQ(body_for("-----BEGIN PKCS7-----\nAAAA\n-----END PKCS7-----\nsigned"), "signed");
}

TEST_F(Reply, AShownFileHasAHeadingAndClientLineEnds) {
    // One line ends in \n and the other in \r\n. Both must go out as \r\n, without doubling the \r
    // of the second. The size in the heading is that of the file as stored: 4 + 5 = 9 bytes.
    write("a.log", "one\ntwo\r\n");
    const std::string shown = answer_of([&](chan&) { cmd_show_file(path("a.log")); });
    EXPECT_TRUE(contains(shown, "XFileName: a.log\r\n"));
    EXPECT_TRUE(body_of(shown).starts_with("Contents of [" + path("a.log") + "]. Size = 9 bytes. Last modified on "));
    EXPECT_TRUE(shown.ends_with(":\r\none\r\ntwo\r\n[End of file (" + path("a.log") + ")]\r\n"));
}

TEST_F(Reply, APushedMessageLeavesTheReplyOfTheRunningRequestAlone) {
    chan& listener = open_chan();
    // No request has come in on this connection, so what a keep-alive header would have done is
    // set by hand.
    listener.keep_alive = true;
    const std::string own = answer_of([&](chan&) {
        hprint("own");
        EXPECT_TRUE(uprintf("TYPE %s\r\n", "msg2"));
        // Too much to fit beside the 11 bytes already there. It is refused whole, and the message
        // goes out with a length of 11.
        EXPECT_FALSE(uprintf("%s", std::string(49'990, 'x').c_str()));
        EXPECT_TRUE(uprintf_send(listener));
    });
    EXPECT_EQ(body_of(own), "own");
    EXPECT_EQ(outline(take_output(listener)),
              "HTTP/1.1 200 OK|" + server + "KaltoMessage: true|Connection: keep-alive|Content-Length: 11||TYPE msg2|");
    // The first send has emptied the message buffer, so this one goes out with a head and no body.
    // Had nothing been sent, body_of() would return "no reply".
    uprintf_send(listener);
    EXPECT_EQ(body_of(take_output(listener)), "");
}

// The road of a request through the real server.
#include <gtest/gtest.h>

#include "core/kalto.h"
#include "support/test_server.h"

using namespace std::string_literals;

namespace {

constexpr const char* keep_alive = "Connection: keep-alive\r\n";
constexpr const char* pong = "result success\r\nmessage OK\r\n";

// Pages that show only what a test asks about.
void write_plain_pages(const test_server& server) {
    server.write("tpl/login.htm", "login");
    server.write("tpl/ok.htm", "ok: ||message||");
    server.write("tpl/relogin.htm", "relogin ||html_encode_tok||");
    server.write("tpl/request_error.htm", "||begin_line||||cb_id||:||name||=||html_encode_value||\n||end_line||");
}

using exchanges = std::initializer_list<std::pair<std::string, std::string>>;

void expect_bodies(const test_server& server, exchanges cases) {
    for (const auto& [target, body] : cases) EXPECT_EQ(server.get(target).body, body) << target;
}

std::string failure(const std::string& message) {
    return "result failure\r\nmessage " + message + "\r\n";
}

}  // namespace

TEST(Road, AVisitorIsRoutedByHisPath) {
    test_server server("testing true");
    write_plain_pages(server);
    server.write("pages/news.htm", "news for ||who||");
    server.write("tpl/scripts/a.js", "main=||no_main_window||");
    ASSERT_TRUE(server.start());

    expect_bodies(server, {{"/", "login"},
                           {"/img/../users.dat", "login"},
                           {"/img/%2e%2e/users.dat", "login"},
                           {"/parlevo?lang=English", "login"},
                           {"/parlevo?lang=English&template=x", "login"},
                           {"/parlevo?cmd=web_login", "login"},
                           {"/parlevo?tok=1_2_3&cmd_logout=Logout", "login"},
                           {"/parlevo?tok=1_2_%3C3&cmd=cmd_friends", "relogin 1_2_&lt;3"},
                           {"/parlevo?tok=1_2_3&cmd_show=login.htm", "relogin 1_2_3"},
                           {"/parlevo?tok=1_2_3&cmd=s_info&ping=1", "relogin 1_2_3"},
                           {"/parlevo", "1:Request File=parlevo\n"},
                           {"//cgi/x", "1:Request File=cgi/x\n"},
                           {"/helpdesk", "1:Request File=helpdesk\n"},
                           {"/forumsx", "1:Request File=forumsx\n"},
                           {"/users.dat", "1:Request File=users.dat\n"},
                           {"/parlevo?foo=%3Cimg%3E&bar=2", "1:Request File=parlevo\n2:bar=2\n3:foo=&lt;img&gt;\n"},
                           {"/parlevo?v1=2.0a&cmd=bogus", failure("Invalid Request")},
                           {"/blank.htm", "<html></html>"},
                           {"/pages/news.htm?tpl_set_who=%3Cb%3E", "news for &lt;b&gt;"},
                           {"/tpl/login.htm", "login"},
                           {"/pages/%3Cimg%3E", "ok: Page does not exist (&lt;img&gt;)"},
                           {"/?cmd_show=login.htm", "login"},
                           {"/?cmd_show=../%3Cimg%3E", "ok: Invalid name (../&lt;img&gt;)"},
                           {"/?cmd_get_tpl=a/b", "ok: Invalid name (a/b)"},
                           {"/?cmd_get_tpl=ok.htm", "Contents of tpl/ok.htm:\r\nok: ||message||"},
                           {"/?cmd_get_js2=scripts/a.js", "main="},
                           {"/?cmd_get_js3=scripts/a.js", "main=true"},
                           {"/?cmd_get_js2=../users.dat", "ok: Invalid file name (../users.dat)\b"}});
    const size_t listed = server.post({{"a", std::string(50'000, 'x')}, {"b", std::string(50'000, 'y')}}).body.size();
    EXPECT_TRUE(listed > 60'000 && listed < 70'000) << listed;
    EXPECT_FALSE(contains(server.get("/forums/1").body, "Request File"));
    EXPECT_TRUE(contains(server.get("/?cmd_get_tpl_cache=login.htm").body, "login.htm:\r\nlogin[End]"));
    EXPECT_TRUE(contains(server.get("/?cmd=atest7&x=%3Ci%3E").body, "number 0, with x = &lt;i&gt;"));
    EXPECT_TRUE(contains(server.get("/?cmd=atest7").body, "number 1,"));

    ASSERT_EQ(server.tool({"-set_admin", "sesame"}).status, 0);  // before that it offers to set a password
    const http_reply console = server.get("/administration.htm");
    EXPECT_EQ(console.status, 401);
    EXPECT_EQ(console.header("WWW-Authenticate"), "Basic realm=\"Parlevo.test.example\"");

    server.set("testing false\nshow_login_on_empty_request true");
    ASSERT_TRUE(server.reload());
    expect_bodies(server,
                  {{"/parlevo", "login"}, {"/?cmd=atest7", "ok: Must have testing enabled to call test functions"}});
}

TEST(Road, StaticFilesComeFromTheirOwnTreesOnly) {
    test_server server(
        "log_tcp_data on 10MB 2 flush\nimage_cache_control max-age=5\ndirect_discussion_group_file_access false");
    write_plain_pages(server);
    for (const char* name : {"img/a.gif", "img/Español/Blue/a.gif", "img/Español/b.gif", "img/Blue/c.gif", "css/a.css",
                             "sounds/Default.wav", "im_setup.exe"})
        server.write(name, name);
    ASSERT_TRUE(server.start());

    expect_bodies(server,
                  {{"/img/Espa%C3%B1ol/Blue/a.gif", "img/Español/Blue/a.gif"},
                   {"/img/Espa%C3%B1ol/Blue/b.gif", "img/Español/b.gif"},
                   {"/img/Espa%C3%B1ol/Blue/c.gif", "img/Blue/c.gif"},
                   {"/img/English//a.gif", "img/a.gif"},
                   {"/sounds/unknown.wav", "sounds/Default.wav"},
                   {"/tplsource/a/b/ok.htm", "ok: ||message||"},
                   {"/files/im_setup.exe", "im_setup.exe"},
                   {"/files/no.exe", "There is no such file (no.exe)\n"},
                   {"/files/parlevosvr.ini", "There is no such file (parlevosvr.ini)\n"},
                   {"/files/u_ann/%2E%2Escrambled/setup.exe", "There is no such file (u_ann)\n"},
                   {"/files/client/setup.exe?path=a%22%20/run", "There is no such file (client/setup.exe)\n"},
                   {"/files/12/345", "Unauthenticated access to discussion group files is not available unless the "
                                     "administrator turns on the direct_discussion_group_file_access setting\r\n"}});
    const std::string logs = server.read("log/info.log") + server.read("log/tcp_data.log");
    EXPECT_TRUE(contains(logs, "GET /files/u_ann/***"));
    EXPECT_FALSE(contains(logs, "scrambled"));

    const http_reply style = server.get("/css/a.css");
    EXPECT_TRUE(style.header("Content-Type").starts_with("text/css"));
    EXPECT_EQ(style.header("Cache-Control"), "max-age=5");
    EXPECT_EQ(server.get("/tplsource/ok.htm").header("Cache-Control"), "");
    for (const char* target : {"/js/missing.js", "/img/Blue"}) {
        const http_reply missing = server.get(target);
        EXPECT_EQ(missing.status, 404) << target;
        EXPECT_TRUE(missing.body.starts_with("File not found (")) << target;
        EXPECT_FALSE(contains(missing.body, server.dir())) << target;
    }
    // Whatever a visitor asks for, the administrator's log of errors stays clean.
    for (const std::string& target : {"/tpl/"s, "/?cmd=cmd_show"s, "/?cmd_get_js2=" + std::string(300, 'x')})
        EXPECT_TRUE(server.get(target).body.starts_with("Unable to read (")) << target;
    EXPECT_FALSE(contains(server.read("log/error.log"), "ERROR"));
    EXPECT_EQ(server.get("/blank.htm").status, 200);
    EXPECT_EQ(server.get("/files/a%C3%B1o.exe").header("Content-Type"), "text/plain; charset=utf-8");

    server.set("direct_discussion_group_file_access true");
    ASSERT_TRUE(server.reload());
    expect_bodies(server, {{"/files/12", "Invalid request (files/12)\n"},
                           {"/files/12/345",
                            "That attachment has been deleted - either intentionally, or because it was too old.\n"}});
}

TEST(Road, ALargeFileIsSentWholeBeforeTheNextReply) {
    test_server server;
    std::string text;
    for (int i = 0; text.size() < 1'000'000; i++) text += std::to_string(i);
    server.write("im_setup.exe", text);
    ASSERT_TRUE(server.start());
    const std::string file = get_request("/files/im_setup.exe", keep_alive),
                      page = get_request("/blank.htm", keep_alive);
    for (const bool tls : {false, true}) {
        connection browser = tls ? connection::tls_to(server.ssl_port) : connection::to(server.port);
        browser.send(file + "HEAD" + file.substr(3) + file + page);
        EXPECT_TRUE(read_reply(browser).body == text);
        EXPECT_TRUE(contains(browser.read_until("\r\n\r\n"), "Content-Length: " + std::to_string(text.size())));
        EXPECT_TRUE(read_reply(browser).body == text);
        EXPECT_EQ(read_reply(browser).body, "<html></html>");
    }
}

TEST(Road, TheDesktopClientGetsCompactRepliesIfTheVersionsFit) {
    test_server server;
    ASSERT_TRUE(server.start());

    const std::string ping = get_request("/parlevo?v1=2.0a&cmd=ping", keep_alive);
    const std::string compact = std::string("CL: 28\r\nKA: 1\r\nContent-Type: text\r\n\r\n") + pong;
    connection client = connection::to(server.port);
    client.send(ping + ping);
    EXPECT_EQ(client.read(2 * compact.size()), compact + compact);

    client.send(get_request("/parlevo?v1=2.0a&cmd=s_info", keep_alive));
    EXPECT_EQ(read_reply(client).header("Content-Type"), "");
    client.send(get_request("/parlevo?v1=2.0a&cmd=ping", "Pragma: no-cache\r\n"));
    const http_reply full = read_reply(client);
    EXPECT_EQ(full.status, 200);
    EXPECT_EQ(full.header("MIME-version"), "1.0");
    EXPECT_EQ(full.body, pong);

    const std::string too_old = failure(std::string("This Parlevo server (version ") + kalto_program_version() +
                                        ") is too old to handle your version (2.0a) of Parlevo");
    expect_bodies(server, {{"/?cmd=ping&v1=0.4c", pong},
                           {"/?cmd=ping&v1=0.4b", failure("You need Parlevo Version 0.4c or later")},
                           {"/?cmd=ping&zelvik_client_version=101", failure("You need Parlevo Version 0.4c or later")},
                           {"/?cmd=ping&v1=0.4b&tok=2_5_9", pong},
                           {"/?cmd=ping&v1=0.4a&tok=2_5_9", failure("You need Parlevo Version 0.4b or later")},
                           {"/?cmd=ping&v1=2.0a&v2=2.9e&v3=3.0a", pong},
                           {"/?cmd=ping&v1=2.0a&v2=3.0a", too_old},
                           {"/?cmd=ping&v1=2.0a&v3=3.0a&tok=2_5_9", too_old}});
    EXPECT_TRUE(contains(server.get("/?v1=2.0a&tok=1_2_3&cmd=cmd_friends").body, "relogin true\r\n"));
}

TEST(Road, AHostCommandIsTakenOnlyFromThatHost) {
    test_server server;
    ASSERT_TRUE(server.start());
    const form_fields bogus = {{"cmd", "host_cmd"}, {"host_id", "1"}, {"host_cmd", "bogus"}};
    EXPECT_EQ(server.post(bogus).body, "0 Invalid remote host command [bogus]\r\n");
    EXPECT_EQ(server.get("/?cmd=host_cmd&host_id=1&host_cmd=%3Cimg%3E%0D%0A1+ok").body,
              "0 Invalid remote host command [&lt;img&gt;<br>1 ok]\r\n");
    EXPECT_FALSE(contains(server.get("/?cmd=host_cmd&host_id=1&host_cmd=user_list").body, "Invalid remote"));

    for (const http_reply& reply :
         {server.post(bogus, "Origin: http://other.example\r\n"),
          server.get("/?host_id=1&cmd=host_cmd&host_cmd=bogus", "User-Agent: Mozilla/5.0 (X11)\r\n")})
        EXPECT_EQ(reply.body, "0 A browser is no host\r\n") << "another site's page could speak as a server";

    connection stranger = connection::to(server.port, "127.0.0.9");
    stranger.send(post_request("/parlevo", form_text(bogus)));
    const std::string refusal = read_reply(stranger).body;
    EXPECT_TRUE(refusal.starts_with("0 Invalid originating ip address 127.0.0.9 for host 1")) << refusal;
    EXPECT_EQ(count_of(refusal, "\n"), 1);
}

TEST(Road, AnUploadLastsForItsRequestAndNoPasswordIsShownOrLogged) {
    test_server server("log_debug on 10MB 2 flush");
    write_plain_pages(server);
    ASSERT_TRUE(server.start());

    const std::string part = "--B\r\nContent-Disposition: form-data; name=";
    const std::string body = part + "\"title\"\r\n\r\nHello\r\n" + part + "\"auth_pass\"\r\n\r\nsesame\r\n" + part +
                             "\"file\"; filename=\"a.txt\"\r\nContent-Type: text/plain\r\n\r\nABC\r\n--B--\r\n";
    const std::string page =
        http_exchange(server.port, post_request("/parlevo", body, "", "multipart/form-data; boundary=B")).body;
    for (const std::string& row : {":title=Hello\n"s, ":file=" + server.path("work/attach0.tmp") + "\n",
                                   ":file_name=a.txt\n"s, ":file_type=text/plain\n"s, ":auth_pass=***\n"s})
        EXPECT_TRUE(contains(page, row)) << row << page;
    EXPECT_FALSE(server.exists("work/attach0.tmp"));

    for (const char* query :
         {"pass=sesame", "c_password_1=sesame&a=1", "xsubmitter=pwd%3Dsesame", "tpl_set_pwd=sesame"})
        EXPECT_FALSE(contains(server.get("/parlevo?"s + query, "Cookie: qz_pass=sesame\r\n").body, "sesame")) << query;
    EXPECT_TRUE(contains(server.read("log/debug.log"), "title=[Hello]"));
    EXPECT_FALSE(contains(server.read("log/debug.log"), "sesame"));
}

TEST(Road, ARequestWithTooManyFieldsOrFilesIsRefusedWhole) {
    test_server server;
    ASSERT_TRUE(server.start());
    const auto repeated = [](int times, const std::string& piece) {
        std::string text;
        while (times-- > 0) text += piece;
        return text;
    };
    const std::string part = "--B\r\nContent-Disposition: form-data; name=\"a\"",
                      parts = "multipart/form-data; boundary=B";
    const std::string field = part + "\r\n\r\nx\r\n", file = part + "; filename=\"a\"\r\n\r\nx\r\n";
    const std::tuple<std::string, std::string, std::string> cases[] = {
        {repeated(10'000, "a=1&"), "text/plain", "<html></html>"},
        {repeated(10'001, "a=1&"), "text/plain", "too many fields. Maximum allowed is 10000"},
        {repeated(10'001, field) + "--B--\r\n", parts, "too many fields"},
        {repeated(1000, file) + "--B--\r\n", parts, "<html></html>"},
        {repeated(1001, file) + "--B--\r\n", parts, "too many files. Maximum allowed is 1000"},
    };
    for (const auto& [body, type, answer] : cases)
        EXPECT_TRUE(contains(http_exchange(server.port, post_request("/blank.htm", body, "", type)).body, answer))
            << answer;
    EXPECT_FALSE(server.exists("work/attach999.tmp"));
}

TEST(Road, APasswordInAReadOfItsOwnIsNotLogged) {
    test_server server(every_log_on);
    ASSERT_TRUE(server.start());
    const std::string request = post_request("/parlevo", "user=ann&pass=sesame");
    connection browser = connection::to(server.port);
    browser.send(request.substr(0, request.find("sesame")));
    ASSERT_TRUE(server.wait_for("log/tcp_data.log", "user=ann&pass="));
    browser.send("sesame");
    EXPECT_EQ(read_reply(browser).status, 200);
    EXPECT_FALSE(contains(server.read("log/tcp_data.log"), "sesame"));
}

TEST(Road, AChoiceOfLanguageLivesInItsVisitorsCookieAndNowhereElse) {
    test_server server("languages English,Test");
    server.write("lang/Test.txt", "W:Hello\n:Hallo\n");
    server.write("tpl/hello.htm", "$$Hello$$ ||x||");
    server.write("tplzk/hello.htm", "$$Hello$$ client");
    server.write("tpl/ok.htm", "ok");
    ASSERT_TRUE(server.start());

    // All over one connection, as a proxy would send them.
    connection proxy = connection::to(server.port);
    const auto ask = [&](const std::string& query, const std::string& cookie = "") {
        proxy.send(get_request("/?" + query, keep_alive + ("Cookie: " + cookie + "\r\n")));
        return read_reply(proxy);
    };
    const struct {
        const char *fields, *cookie, *body, *new_cookie;
    } cases[] = {
        {"&lang=Test&tpl_set_x=1", "", "Hallo 1", "LANG=Test"},
        {"", "", "Hello ", ""},
        {"", "a=b; LANG=Test", "Hallo ", ""},
        {"&lang=Test", "LANG=Test", "Hallo ", ""},
        {"&lang=English", "LANG=Test", "Hello ", "LANG=English"},
        {"&lang=Test&v1=1.2c", "", "Hallo client", ""},
        {"&lang=Test&v1=1.2b", "", "Hello client", ""},
        {"&lang=Test&template=Blue", "LANG=Test", "Hallo ", "TEMPLATE=Blue"},
        {"&lang=x%0D%0A%0D%0AHTTP/1.1", "", "Hello ", "LANG=x    HTTP/1.1"},
    };
    for (const auto& each : cases) {
        const http_reply reply = ask("cmd_show=hello.htm"s + each.fields, each.cookie);
        const std::string cookie = reply.header("Set-Cookie");
        EXPECT_EQ(reply.body, each.body) << each.fields;
        EXPECT_EQ(cookie.substr(0, cookie.find(';')), each.new_cookie) << each.fields;
    }
    EXPECT_EQ(ask("cmd=s_info&lang=Test&template=Blue").header("Set-Cookie"), "");
    EXPECT_EQ(ask("cmd=ping&tpl_page=hello.htm").body, "Hello ");
    EXPECT_EQ(ask("cmd=ping").body, "ok");
}

TEST(Road, WhoeverIsRefusedReadsWhy) {
    test_server server("max_tcp_data_size 10000");
    server.write("tpl/toomuch.htm", "at most ||max_in_bytes||");
    server.write("tpl/toomany.htm", "full");
    server.write("tpl/badip.htm", "not from ||ip_from||");
    ASSERT_TRUE(server.start());
    EXPECT_EQ(server.post({{"cmd", std::string(20'000, 'x')}}).body, "at most 10,000");
    for (const auto& [settings, page] :
         {std::pair{"max_chans 0", "full"}, {"connections_from 10.*", "not from 127.0.0.1"}}) {
        server.set(settings);
        ASSERT_TRUE(server.reload());
        EXPECT_EQ(server.get("/").body, page) << settings;
    }
}

// Who gets into the console, and whose requests it obeys.
#include "admin/console.h"

#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "account/auto_login.h"
#include "admin/console_password.h"
#include "base/lib_misc.h"
#include "console_site.h"
#include "core/tollmere.h"
#include "support/data_dir.h"
#include "users/digest.h"

namespace fs = std::filesystem;

namespace {

// Asks for /admin with varying passwords, addresses and headers, and tells by the status or by a
// phrase in the page whether the console let the request in and obeyed it. The FirstUse tests
// begin with a server that has no password and claim it in different ways, while the Console tests
// find "sesame" already set. This heading is what a visitor sees once he is in. The
// ConsoleCredentials tests call the functions behind the check without a server.
constexpr const char* quick_page = "<h1>Quick set-up</h1>";

std::string choose_password(const test_server& server, const std::string& password, const std::string& again) {
    return server.post({{"cmd", "admin_set_password"}, {"password", password}, {"password2", again}}).body;
}

// The address is the one the connection comes from, so a test can appear as a second visitor from
// the same machine.
http_reply console_from(const test_server& server, const char* address, const std::string& headers) {
    connection link = connection::to(server.port, address);
    link.send(get_request("/admin", headers));
    return read_reply(link);
}

class Console : public console_site {};

}  // namespace

TEST(FirstUse, ThePasswordIsChosenOnceAndThenAskedFor) {
    test_server server;
    ASSERT_TRUE(server.start());
    // The colon must not end the password when the header is split, and the letters outside ASCII
    // must arrive unchanged.
    const std::string password = "cl\xc3\xa9:f\xc3\xbcr alle";
    EXPECT_TRUE(contains(server.get("/admin?cmd=cmd_main_config").body, "admin_set_password"));
    EXPECT_TRUE(contains(choose_password(server, "a", "b"), "Password confirmation did not match password"));
    EXPECT_TRUE(contains(choose_password(server, "", ""), "Enter a password"));
    EXPECT_TRUE(contains(choose_password(server, std::string(139, 'x'), std::string(139, 'x')), "too long"));
    EXPECT_EQ(server.tool({"-set_admin", std::string(139, 'x')}).status, 1);
    // None of the refused attempts, by form or by command line, may leave a file, since its
    // presence would count as a password.
    EXPECT_FALSE(server.exists("admin.dat"));

    EXPECT_TRUE(contains(choose_password(server, password, password), "The password is saved"));
    const std::string stored = server.read("admin.dat");
    // "$6$" marks a SHA-512 crypt hash, so the password itself is not what is stored.
    EXPECT_TRUE(stored.starts_with("$6$") && count_of(stored, "\n") == 1) << stored;
    EXPECT_EQ(fs::status(server.path("admin.dat")).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_TRUE(contains(choose_password(server, "mine", "mine"), "needs its password"));
    EXPECT_EQ(server.read("admin.dat"), stored);

    const http_reply asked = server.get("/admin");
    EXPECT_EQ(asked.status, 401);
    EXPECT_EQ(asked.header("WWW-Authenticate"), "Basic realm=\"Parlevo.test.example\"");
    // The name is compared with regard to case.
    EXPECT_EQ(server.get("/admin", basic("Zovav:" + password)).status, 401);
    // As long as there are no users, the address does not count.
    EXPECT_TRUE(contains(console_from(server, "127.0.0.9", basic("zovav:" + password)).body, "Welcome!"));
}

TEST(FirstUse, ThePasswordThatRootSetsIsTheServersAndAnUnreadableOneClosesTheConsole) {
    test_server server;
    // Run as root, the test gives the directory to some other user, to see that files made by root
    // go to the directory's owner. Otherwise the owner stays the same.
    const uid_t servers_user = geteuid() == 0 ? 4242 : geteuid();
    ASSERT_EQ(chown(server.dir().c_str(), servers_user, -1), 0);
    const std::string key = server.path("own.key");
    EXPECT_EQ(server.tool({"-set_admin", "secret"}).status, 0);
    EXPECT_EQ(server.tool({"-create_key", "test.example", key, server.path("own.crt"), "1024"}).status, 0);
    for (const std::string& path : {server.path("admin.dat"), key}) {
        struct stat file = {};
        EXPECT_TRUE(stat(path.c_str(), &file) == 0 && file.st_uid == servers_user) << path;
    }

    fs::remove(server.path("admin.dat"));
    // Writing this file makes admin.dat a directory, which no one can read as a password file.
    server.write("admin.dat/x", "");  // root could read any file
    ASSERT_TRUE(server.start());
    // A password file that cannot be read must count as a password nobody knows, not as a server
    // that is still free.
    EXPECT_TRUE(contains(choose_password(server, "mine", "mine"), "needs its password"));
    // Neither an empty password, nor the one set before, nor the start of a hash may get in.
    for (const char* password : {"", "mine", "secret", "$6$"})
        EXPECT_EQ(server.get("/admin", basic(std::string("zovav:") + password)).status, 401);
    fs::remove_all(server.path("admin.dat"));
    // The server has been running all the while, so the new password must take effect without a
    // restart.
    EXPECT_EQ(server.tool({"-set_admin", "secret"}).status, 0);
    EXPECT_EQ(server.get("/admin", basic("zovav:secret")).status, 200);
}

TEST(FirstUse, AVisitorSavesSettingsOnlyWhileNobodyHasTakenTheServer) {
    // The server can be taken in two ways, by the first account or by a console password, and
    // either must end the visitor's rights.
    for (const bool by_account : {false, true}) {
        test_server server;
        ASSERT_TRUE(server.start());
        // The request carries no credentials. Whether it worked is read from the settings file and
        // not from the answer.
        const auto visitor_sets = [&](const std::string& value) {
            server.post(
                {{"cmd", "cmd_start_config_save"}, {"is_must_exist", "1"}, {"is_manager", "1"}, {"manager", value}});
            return contains(server.read("parlevosvr.ini"), "\nmanager " + value + "\n");
        };
        EXPECT_TRUE(visitor_sets("early@example.org"));
        ASSERT_TRUE(by_account ? test_user(server, "ann").create()
                               : contains(choose_password(server, "a", "a"), "saved"));
        EXPECT_FALSE(visitor_sets("late@example.org"));
        // In the round with the account no password has been chosen so far, yet a visitor may no
        // longer choose one.
        EXPECT_TRUE(contains(choose_password(server, "b", "b"), "needs its password"));
        EXPECT_EQ(server.get("/admin", basic("zovav:b")).status, 401);
    }
}

TEST_F(Console, TheTenthWrongPasswordBlocksTheAddress) {
    // A request without credentials, or with some that cannot be decoded, is refused but not
    // counted. If it were, the block would come too early below.
    for (const char* uncounted : {"", "Authorization: Basic !!!!\r\n"})
        EXPECT_EQ(server.get("/admin", uncounted).status, 401);
    for (int tries = 0; tries < 9; tries++) EXPECT_EQ(server.get("/admin", basic("zovav:guess")).status, 401);
    // After nine failures the right password still works, but it does not set the count back: the
    // next wrong one is the tenth and blocks.
    EXPECT_TRUE(contains(show(""), quick_page));
    EXPECT_EQ(server.get("/admin", basic("zovav:guess")).status, 401);
    // The block holds against the right password too, but only for this address, as the next line
    // shows.
    EXPECT_TRUE(contains(show(""), "Too many recent failed logins. Try again in 10 minutes or restart the server."));
    EXPECT_TRUE(contains(console_from(server, "127.0.0.9", login).body, quick_page));
}

TEST_F(Console, ARequestThatIsTooLargeTellsNothingOfItsPassword) {
    std::string fields;
    // This makes 10,001 fields.
    for (int n = 0; n <= 10'000; n++) fields += "a=1&";
    const auto answer_to = [&](const std::string& credentials) {
        return http_exchange(server.port, post_request("/admin", fields, basic(credentials))).body;
    };
    EXPECT_TRUE(contains(answer_to("zovav:guess"), "too many fields"));
    // The answers must be the same to the letter, or a request that is too large could be used to
    // try passwords.
    EXPECT_EQ(answer_to("zovav:guess"), answer_to("zovav:sesame"));
}

TEST_F(Console, WithTheFirstUserTheAddressCounts) {
    ASSERT_TRUE(test_user(server, "ann").create());
    // The address that was let in before there were users is now refused. The page names the
    // setting with that address already added, and the "<" makes sure that the list ends there.
    EXPECT_TRUE(contains(console_from(server, "127.0.0.9", login).body, "admin_from 127.0.0.1,10.0.0.*,127.0.0.9<"));
    EXPECT_TRUE(contains(show(""), quick_page));
    EXPECT_EQ(send({{"cmd", "cmd_ini_reload2"}}), "+OK Parlevo config file parlevosvr.ini reloaded OK\n");
}

TEST_F(Console, APasswordChangedOnTheDiskCountsAtOnceAlsoInTheOlderForm) {
    // The file is changed under a running server, and in a form that ends with a carriage return
    // and a line feed.
    server.write("admin.dat", encrypt_pass("older", "parlo") + "\r\n");
    EXPECT_TRUE(contains(server.get("/admin", basic("zovav:older")).body, quick_page));
    EXPECT_EQ(server.get("/admin", login).status, 401);
    fs::remove(server.path("admin.dat"));
    // Once the file is gone, the password read last remains valid, so deleting it does not leave
    // the console open.
    EXPECT_TRUE(contains(server.get("/admin", basic("zovav:older")).body, quick_page));
}

TEST_F(Console, ABrowserChangesSomethingOnlyFromOurOwnPages) {
    const std::string here = "http://ours.example:81", browser = "Host: ours.example:81\r\nUser-Agent: Mozilla/5.0\r\n";
    // Requests without signs of a browser are obeyed. A browser has to show that it comes from the
    // console: by an Origin or Referer that fits Host, port included, or by Sec-Fetch-Site where a
    // proxy has changed the origin. A page outside /admin on the same host is not enough, and
    // "cross-site" outweighs a fitting Origin.
    const struct {
        bool post;
        std::string headers;
        bool obeyed;
    } cases[] = {
        {true, "", true},
        {false, "User-Agent: curl/8.0\r\n", true},
        {true, browser + "Origin: " + here + "\r\n", true},
        {false, browser + "Referer: " + here + "/admin?cmd=cmd_slaves\r\n", true},
        {true, browser + "Origin: https://proxy.example\r\nSec-Fetch-Site: same-origin\r\n", true},
        {false, browser, false},
        {false, browser + "Sec-Fetch-Site: none\r\n", false},
        {false, browser + "Referer: " + here + "/parlevo?cmd=read\r\nSec-Fetch-Site: same-origin\r\n", false},
        {false, browser + "Referer: http://evil.example/admin\r\n", false},
        {true, browser + "Origin: null\r\n", false},
        {true, browser + "Origin: http://ours.example:82\r\n", false},
        {true, browser + "Origin: http://ours.example.evil.example:81\r\n", false},
        {true, browser + "Origin: " + here + "\r\nSec-Fetch-Site: cross-site\r\n", false},
    };
    for (const auto& each : cases) {
        // The second form runs the command as a button, behind a page that anybody may link to.
        for (const std::string query : {"cmd=cmd_ini_reload2", "cmd=cmd_slaves&cmd_ini_reload2=1"}) {
            const std::string headers = login + each.headers;
            // The same text serves as the body of a POST and as the query of a GET.
            const http_reply reply = http_exchange(server.port, each.post ? post_request("/admin", query, headers)
                                                                          : get_request("/admin?" + query, headers));
            EXPECT_TRUE(contains(reply.body, each.obeyed ? "reloaded OK" : "Nothing has been done")) << each.headers;
        }
    }
    // Reading a log changes nothing, so a browser may do it without saying where it comes from.
    const http_reply bookmark = server.get("/admin?cmd=cmd_admin_logs&log_name=info.log", login + browser);
    EXPECT_TRUE(contains(bookmark.body, "[End of file"));
    EXPECT_EQ(bookmark.header("X-Frame-Options"), "SAMEORIGIN");
}

TEST(ConsoleCredentials, OnlyAWellFormedHeaderIsDecoded) {
    const auto decoded = [](const std::string& header) {
        const auto given = cmd_web_admin_decode_basic(header);
        return given ? given->user + "|" + given->password : "refused";
    };
    // The first colon divides name and password, and later ones belong to the password. Without a
    // colon, the password is empty.
    EXPECT_EQ(decoded("Basic " + encode_base64("a:b:c")), "a|b:c");
    EXPECT_EQ(decoded("Basic " + encode_base64("alone")), "alone|");
    // 144 bytes, which are 192 characters in Base64, are the most that is accepted. One byte more
    // makes 196 and is refused.
    EXPECT_EQ(decoded("Basic " + encode_base64(std::string(144, 'x'))), std::string(144, 'x') + "|");
    for (const std::string& header : {"Basic " + encode_base64(std::string(145, 'x')), std::string("Basic"),
                                      std::string("Basic Y"), std::string("Basic a b c d"), std::string("Bearer YTpi")})
        EXPECT_EQ(decoded(header), "refused") << header;
}

TEST(ConsoleCredentials, TheMailServersAdministratorGetsInUntilThereIsAPasswordOfOurOwn) {
    const data_dir site;
    const small_disk etc("/etc", 64);
    // Mounting something over /etc takes rights that are not available everywhere.
    if (!etc.mounted()) GTEST_SKIP() << "no mounts here";
    write_file(tollmere_ini_name(), "g_home \"" + site / "mail" + "\"\n");
    // Two kinds of hash are accepted, that of crypt and a salted SHA digest. What follows the next
    // colon in the file is ignored.
    for (const std::string& hash : {lib_crypt("letters", "ab"), "{SSHA}" + *create_ssha_base64_digest("letters")}) {
        write_file(site / "mail/admin.dat", "post:" + hash + ":more\n");
        EXPECT_TRUE(console_credentials_fit("post", "letters")) << hash;
        EXPECT_FALSE(console_credentials_fit("post", "parcels") || console_credentials_fit("Post", "letters")) << hash;
    }
    // The mail server's administrator is enough for the console to count as taken, so no visitor
    // may choose a password.
    EXPECT_FALSE(console_is_unclaimed());
    ASSERT_TRUE(cmd_admin_save_password("ours"));
    // From the first password of our own, the mail server's no longer counts.
    EXPECT_FALSE(console_credentials_fit("post", "letters"));
    EXPECT_TRUE(console_credentials_fit("zovav", "ours"));
}

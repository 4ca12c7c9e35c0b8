#include <utime.h>

#include <filesystem>
#include <set>

#include "client/archive.h"
#include "client/winclient.h"
#include "support/data_dir.h"
#include "support/test_user.h"
#include "web/reply.h"

namespace {

constexpr size_t stub_bytes = 25'600;

struct download {
    std::string block;
    std::vector<archive_member> members;

    explicit download(const std::string& program) {
        const size_t end = program.find("NoGUI=1\n", stub_bytes);
        if (end == program.npos) {
            ADD_FAILURE() << "No download: " << program.substr(0, 200);
            return;
        }
        block = program.substr(stub_bytes, end + 8 - stub_bytes);
        EXPECT_EQ(match_of(block, "^ZipSize=(.*)$"), std::to_string(program.size() - end - 8));
        members = members_of(program.substr(end + 8));
    }
    std::string operator[](std::string_view name) const { return member_named(members, name).bytes; }
};

struct Downloads : testing::Test {
    test_server server;

    void SetUp() override { server.write("client/Parlevo21a.zip", small_package()); }
    std::string get(const std::string& name) { return server.get("/files/" + name).body; }
    std::set<std::string> client_files() {
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(server.path("client")))
            names.insert(entry.path().filename());
        return names;
    }
    const std::set<std::string> built_files{"Parlevo21a.tmp", "Parlevo21a.zip", "Parlevo21a_English.exe"};
};

TEST(PackageNames, GiveTheirVersion) {
    const std::pair<const char*, int> cases[] = {{"/a.zip/Parlevo20g.zip", 2007},
                                                 {"c:\\Parlevo21a.EXE", 2101},
                                                 {"Parlevo210a.zip", 21001},
                                                 {"Parlevo1a.zip", 0},
                                                 {"Parlevo21a", 0},
                                                 {"Parlevo.zip", 0}};
    for (const auto& [name, version] : cases) EXPECT_EQ(winclient_filename_to_version(name), version) << name;
}

TEST_F(Downloads, TheNewestPackageBecomesAProgramForThisServer) {
    for (const char* other : {"Parlevo20g.zip", "parlevo22a.zip", "Parlevo22b.ZIP", "Parlevosvr22c.zip"})
        server.write(std::string("client/") + other, "not this one");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(server.reload());
    const std::string program = server.read("client/Parlevo21a_English.exe");
    const download got(program);
    EXPECT_EQ(got.block,
              "[FE]\nName=Parlevo\nZipSize=" + std::to_string(program.size() - stub_bytes - got.block.size()) +
                  "\nExec=.\\Parlevo.exe -setup\nDefaultPath=$temp$\\parlevo\nAutoExtract=1\nDelete=1\nNoGUI=1\n");
    EXPECT_EQ(names_of(got.members),
              "Parlevo.exe help/read.me config.ini config0.ini config1.ini languages.list English.dat "
              "trusted_server_certificates.pem license.txt");
    EXPECT_EQ(got["config.ini"], "language English\ndefault_ssl_port " + std::to_string(server.ssl_port) +
                                     "\ndefault_use_ssl 1\ndefault_background_image 2 marble1.jpg\n"
                                     "default_background_adjust 1 +25 +25 +25 1 -20 +10 +10 1 +50 +50 +50 0 1 0\n"
                                     "default_user_data_in_profile_directory 0\ndefault_set_windows_user_name 0\n");
    EXPECT_EQ(got["config0.ini"], "program_name Parlevo\n");
    EXPECT_EQ(got["config1.ini"], "host_port test.example " + std::to_string(server.port) + "\n");
    EXPECT_EQ(got["languages.list"], "English\r\n");
    EXPECT_TRUE(got["English.dat"].starts_with("xlt_name English\n"));
    EXPECT_EQ(got["trusted_server_certificates.pem"], server.read("certificate_test.example.pem"));

    for (const char* name : {"Parlevo21a_English.exe", "Parlevo21a_eng.exe", "Parlevo21a_English_bob.exe"})
        EXPECT_TRUE(get(name) == program) << name;
    for (const char* name : {"xParlevo21a_English.exe", "Parlevo21a.zip", "Parlevo21a_fra.exe", "Parlevo20g_eng.exe"})
        EXPECT_TRUE(get(name).starts_with("There is no such file")) << name;
    EXPECT_TRUE(contains(server.get("/").body, "/files/Parlevo21a_English.exe"));
}

TEST_F(Downloads, CarryTheSitesOwnFilesNameAndLanguages) {
    server.set("languages English,Deutsch(German)\nprogram_name Our Chat\nclient_no_server_change true\n"
               "win_host_port chat.example 99\nclient_background_image wall.jpg\n");
    for (const char* name : {"wall.jpg", "rating4b.gif", "icon11.ico", "icon12.ico", "more/a.txt", "de.txt",
                             "trusted_server_certificates.pem", "Installer.ico"})
        server.write(std::string("client/") + name, name);
    server.write("client/client.add", "# not this\r\n\r\nmore/a.txt\r\nmissing.txt\r\n");
    server.write("client/Deutsch(German).add", "de.txt");
    server.write("client/client.ini1", "for all\r\n");
    server.write("client/Deutsch(German).ini1", "for one");
    server.write("im.exe", "im");
    ASSERT_TRUE(server.start());

    const download english(get("OurChat21a_English.exe")), german(get("OurChat21a_deu.exe"));
    EXPECT_EQ(names_of(german.members),
              "Parlevo.exe help/read.me more/a.txt icon11.ico rating4b.gif wall.jpg config.ini config0.ini config1.ini "
              "languages.list Deutsch(German).dat im.exe trusted_server_certificates.pem license.txt de.txt");
    EXPECT_EQ(english["de.txt"], "(missing)");
    EXPECT_EQ(english["config0.ini"], "program_name Our Chat\nno_server_change true\n");
    EXPECT_EQ(english["config1.ini"], "host_port chat.example 99\nfor all\n");
    EXPECT_EQ(german["config1.ini"], "host_port chat.example 99\nfor one\n");
    EXPECT_EQ(german["languages.list"], "English\r\nDeutsch(German)\r\n");
    EXPECT_EQ(german["trusted_server_certificates.pem"], "trusted_server_certificates.pem");
    EXPECT_TRUE(contains(server.get("/?lang=Deutsch").body, "/files/OurChat21a_Deutsch(German).exe"));
    EXPECT_TRUE(server.wait_for("log/error.log", "must be a 32x32 256 color 2238 byte icon"));
}

TEST_F(Downloads, BehindTheWebsOwnPortsTheClientGetsOurs) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"port 80\nextra_ports 80,8132\nssl_port 443\nextra_ssl_ports 443,8133\n", "8132", "8133"},
        {"port 80\nextra_ports 80\nssl_port 443\nextra_ssl_ports 443\n", "80", "443"},
        {"port 81\nextra_ports 8132\nssl_port 0\n", "81", "8133"},
    };
    for (const auto& [settings, port, ssl_port] : cases) {
        const data_dir site(settings);
        write_file(site / "client/Parlevo21a.zip", server.read("client/Parlevo21a.zip"));
        winclient_scan();
        ASSERT_TRUE(winclient_create());
        const download got(read_file(site / "client/Parlevo21a_English.exe"));
        EXPECT_EQ(match_of(got["config1.ini"], "^host_port test.example (.*)$"), port);
        EXPECT_EQ(match_of(got["config.ini"], "^default_ssl_port (.*)$"), ssl_port);
    }
}

TEST_F(Downloads, ALinkPresetsItsValuesAndNothingElse) {
    server.set(every_log_on);
    server.write("client/tmp_Parlevo21a_English_crash.exe", "a password");
    ASSERT_TRUE(server.start());
    const std::string standard = get("Parlevo21a_English.exe");
    const std::tuple<std::string, const char*, const char*> cases[] = {
        {"u_bob/" + cmd_url_encrypt_password("bob", "s3cr3t word") + "/x.exe", "",
         "default_user bob\ndefault_pass s3cr3t word\n"},
        {"u_a%2E%2Eb/x.exe", "", "default_user a\n"},
        {"u_/x.exe", "", ""},
        {"client/x", " \"x\" -stop", ""},
        {"client/x?path=C:%5CA+B%5C&start_after_install=1", " \"C:\\A B\\\\\"", ""},
        {"client/x?path=a%0AExec%3Dcalc", " \"a\" -stop", ""},
        {"client/x?path=a%22+-evil", " \"a\" -stop", ""},
        {"client/x?path=%0A&pass=s3cr3t", "", "default_pass s3cr3t\n"},
        {"client/x?user=b%0Ahost_port+x&pass=c%0Dhost_port+x", " \"x\" -stop", "default_user b\ndefault_pass c\n"},
    };
    for (const auto& [link, arguments, login] : cases) {
        const download got(get(link));
        EXPECT_EQ(count_of(got.block, "\n"), 8) << link;
        EXPECT_EQ(match_of(got.block, "^Exec=(.*)$"), std::string(".\\Parlevo.exe -setup") + arguments) << link;
        EXPECT_EQ(got["config1.ini"], "host_port test.example " + std::to_string(server.port) + "\n" + login) << link;
    }
    for (const char* link : {"u_a%2Fb/x.exe", "client/x?user=a%5Cb", "u_bob"})
        EXPECT_TRUE(get(link).starts_with("There is no such file")) << link;
    EXPECT_TRUE(get("client/x?path=" + std::string(5000, 'x')).size() < stub_bytes);

    EXPECT_TRUE(get("Parlevo21a_English.exe") == standard);
    EXPECT_EQ(client_files(), built_files);
    server.stop();
    EXPECT_FALSE(contains(server.all_logs(), "s3cr3t"));
}

TEST_F(Downloads, ACrowdThatAsksForBuildsWaitsWhileOthersAreServed) {
    std::string slow = random_bytes(300'000);
    for (char& byte : slow) byte &= 3;  // long chains of short matches
    server.write("im.exe", slow);
    ASSERT_TRUE(server.start());
    const auto builds = [&] { return count_of(server.console(), "Creating client download") - 1; };
    constexpr int crowd = 100;
    std::vector<connection> askers;
    for (int n = 0; n < crowd; n++) askers.push_back(connection::to(server.port));
    for (connection& each : askers) each.send(get_request("/files/client/x"));
    ASSERT_TRUE(server.wait_for("log/info.log", "Waiting for another channel process"));

    EXPECT_EQ(server.get("/blank.htm").body, "<html></html>");
    const int so_far = builds();
    EXPECT_LT(so_far, crowd);
    EXPECT_TRUE(eventually([&] { return builds() > so_far; }));
    askers.clear();
    server.stop();
    EXPECT_EQ(client_files(), built_files);
}

TEST_F(Downloads, NoneIsOfferedUnlessItCanBeHad) {
    const auto is_offered = [&] { return contains(server.get("/").body, "/files/"); };
    const auto can_build = [&] { return get("client/x").size() > stub_bytes; };
    server.write("client/Parlevo21a.zip", "half copied");
    ASSERT_TRUE(server.start());
    EXPECT_FALSE(is_offered() || can_build());
    EXPECT_EQ(client_files(), std::set<std::string>{"Parlevo21a.zip"});

    ASSERT_TRUE(server.reload());
    server.write("client/Parlevo21a.zip", small_package());
    const utimbuf long_ago{1000, 1000};
    utime(server.path("client/Parlevo21a.zip").c_str(), &long_ago);
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(is_offered() && can_build());

    server.set("use_windows_client false\n");
    ASSERT_TRUE(server.reload());
    EXPECT_FALSE(is_offered() || can_build());
}

TEST_F(Downloads, AFullDiskLeavesTheOldOneAndNoWorkingFiles) {
    test_server small("", 40'000 + 2 * std::filesystem::file_size(program_path("parlevosvr")) / 1024);
    if (!small.disk().mounted()) GTEST_SKIP();
    small.write("client/Parlevo21a.zip", small_package());
    ASSERT_TRUE(small.start());
    const std::string standard = small.read("client/Parlevo21a_English.exe");
    for (const long room : {0, 8000, 24'000}) {
        small.disk().free_ballast();
        small.disk().fill(room);
        EXPECT_TRUE(small.get("/files/u_bob/x.exe").body.starts_with("There is no such file"));
        EXPECT_EQ(std::distance(std::filesystem::directory_iterator(small.path("client")), {}), 3);
    }
    EXPECT_TRUE(small.get("/files/Parlevo21a_English.exe").body == standard);
    small.disk().free_ballast();
}

// ---- Telling running clients

TEST_F(Downloads, ClientsLearnOfANewVersionAfterADelayAndAFewAtATime) {
    server.set("max_tell_upgrade_per_minute 1\nops_on_startup true\n");  // or the first minute ends after 5 seconds
    ASSERT_TRUE(server.start());
    test_user root(server, "root", "2.0g"), bob(server, "bob", "2.0g"), newest(server, "newest", "2.1a");
    ASSERT_TRUE(root.join() && bob.join() && newest.join());
    const std::string offer =
        "new_version_file_name Parlevo21a_English.exe\r\nnew_version_ref /files/Parlevo21a_English.exe\r\n"
        "new_version_ver 2.1a\r\n";
    const auto visitor_is_told = [&] { return server.post({{"cmd", "cmd_get_server_info"}, {"v1", "2.0g"}}).body; };
    // The first package is no news, so there is no delay; and Bob's login has used up the minute.
    EXPECT_FALSE(contains(bob.send("s_info").body, "new_version"));
    EXPECT_FALSE(contains(newest.send("s_info").body, "new_version"));
    EXPECT_TRUE(contains(root.send("s_info").body, offer));
    EXPECT_TRUE(contains(visitor_is_told(), offer));
    EXPECT_TRUE(contains(server.post({{"cmd", "s_info"}, {"v1", "0.1a"}}).body, offer));  // too old to go on

    server.set("max_tell_upgrade_per_minute 2\nkeep_client_message_connections_open true\n");
    ASSERT_TRUE(server.reload());
    connection held = connection::to(server.port);
    for (int times = 0; times < 2; times++) {
        held.send(post_request("/parlevo", "cmd=s_info&v1=2.0g&tok=" + bob.token, "Connection: keep-alive\r\n"));
        EXPECT_TRUE(read_reply(held).body.ends_with(offer));
    }
    EXPECT_FALSE(contains(bob.send("s_info").body, "new_version"));

    server.write("client/Parlevo22a.zip", small_package());
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(contains(root.send("s_info").body, "new_version_ver 2.2a"));
    EXPECT_FALSE(contains(visitor_is_told(), "new_version"));
    server.set("delay_tell_upgrade 0\n");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(contains(visitor_is_told(), "new_version_ver 2.2a"));

    std::filesystem::remove(server.path("client/Parlevo22a.zip"));
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(contains(visitor_is_told(), offer));
    EXPECT_TRUE(contains(server.console(), "old version of the win-client (2.2a) - using 2.1a instead"));
}

}  // namespace

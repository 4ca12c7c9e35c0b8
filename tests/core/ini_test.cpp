/*
 * Tests the settings from their table through parsing, reloading and command-line values to a
 * running server. Loaded values belong to the whole process: data_dir writes and loads a file, and
 * the ini functions then read the result without being given an object. Overrides and generated
 * values have to be set before the load that is to use them.
 */
#include "core/ini.h"

#include <unistd.h>

#include <gtest/gtest.h>

#include "base/lib_misc.h"
#include "support/data_dir.h"
#include "support/test_server.h"

namespace {

// Collects what would go to the log, so that tests can look for values and for secrets.
std::string logged_values() {
    std::string text;
    ini_log_values([&](const std::string& line) { text += line; });
    return text;
}

}  // namespace

TEST(SettingsTable, EveryHelpTextFitsACommentLineAndAPage) {
    for (const ini_row& row : ini_table()) {
        if (row.type == ini_type::heading) continue;
        // Comparing addresses shows that the name leads to this very row; a second row of the same
        // name would fail.
        EXPECT_EQ(ini_find(row.name), &row);
        EXPECT_TRUE(match_of(row.help, "^[A-Z0-9][^<>&|]*\\.$")) << row.name;
        EXPECT_FALSE(contains(std::string(row.help) + row.example, "\n")) << row.name;
        EXPECT_GT(lib_version_to_int(row.version), 0) << row.name;
        EXPECT_TRUE(row.type != ini_type::repeatable || *row.example) << row.name << ": the installer writes it";
    }
}

TEST(SettingsFile, AValueIsTheRestOfItsLine) {
    // Names may be indented, and a line whose first character is # is a comment with or without a
    // space after it. Further on in a line # and quotes are part of the value.
    const data_dir site("  port \t 81  \r\n"
                        "\n \t\n# ssl_port 1\n#ssl_port 2\n"
                        "brand_text \"A # B\"  c\n"
                        "brand_image\n"
                        "testing yes\ntpl_names True\ninvite_users 1\nremote_use_ip t\n"
                        "pull_time 1.5 hours\nmin_free_disk_space 4 GB\n"
                        "jabber_gateway one\njabber_gateway\njabber_gateway  three \n"
                        "local_name " +
                        std::string(6000, 'x'));
    EXPECT_EQ(ini_get(setting::port), "81");
    EXPECT_EQ(ini_get_int(setting::ssl_port), 8133);
    EXPECT_EQ(ini_get(setting::brand_text), "\"A # B\"  c");
    // A name without a value counts as not defined.
    EXPECT_FALSE(ini_def(setting::brand_image));
    // "yes" is not true, unlike True, 1 and t.
    EXPECT_FALSE(ini_true(setting::testing));
    EXPECT_TRUE(ini_true(setting::tpl_names) && ini_true(setting::invite_users) && ini_true(setting::remote_use_ip));
    EXPECT_EQ(ini_get_time(setting::pull_time), 5400);
    // 4 GB is 4,294,967,296 bytes, too much for 32 bits, so this form stops at INT32_MAX while the
    // 64-bit one gives the full number.
    EXPECT_EQ(ini_get_bytes(setting::min_free_disk_space), INT32_MAX);
    EXPECT_EQ(ini_get_bytes64(setting::min_free_disk_space), 4LL << 30);
    EXPECT_EQ(ini_get_int(setting::fts_word_max), 10);
    EXPECT_EQ(ini_fts_lookup(2), "10%");
    EXPECT_EQ(ini_multi_count(setting::jabber_gateway), 3);
    // The empty second line keeps its place, so "three" is at position 2. Positions outside the
    // list give an empty text.
    for (const auto& [position, text] : {std::pair{-1, ""}, {0, "one"}, {1, ""}, {2, "three"}, {3, ""}})
        EXPECT_EQ(ini_get_multi(setting::jabber_gateway, position), text);
    EXPECT_EQ(ini_get(setting::local_name).size(), 6000u);
}

TEST(SettingsFile, EveryDefaultAndExampleIsWhatItsSettingTakes) {
    for (const ini_row& row : ini_table())
        for (const char* text : {row.default_value, row.example})
            EXPECT_TRUE(!*text || !ini_mistake_in(row, text)) << row.name << " " << text;
}

TEST(SettingsFile, MistakesAreReportedWithoutSecrets) {
    const data_dir site;
    std::string lines =
        "port 1\nport 2\nsmtp_pass hush1\nsmtp_pass hush2\nPort 3\nlog_level 5\nzelvik_value 7hush\nshow_ads yes\nmax_chans many\n";
    // This makes 101 lines, one more than are kept, so the last value left is "99".
    for (int i = 0; i <= 100; i++) lines += "phone_gateway " + std::to_string(i) + "\n";
    // With Port and zelvik_value there are 14 unknown names, of which ten are reported. Port is
    // unknown because names in the file must match in case.
    for (int i = 0; i < 12; i++) lines += "unknown" + std::to_string(i) + "\n";
    ini_set_override("pull_pass", "hush3");
    site.load(lines);
    ini_log_errors();
    // The second call must not repeat the reports, as the counts below show.
    ini_log_errors();

    EXPECT_EQ(ini_get_int(setting::port), 1);
    EXPECT_EQ(ini_multi(setting::phone_gateway).back(), "99");
    const std::string errors = site.log("error");
    EXPECT_TRUE(contains(errors, "Ini Symbol [port] defined twice - ignoring and using value [1]\n"));
    EXPECT_EQ(count_of(errors, "Too many occurrences (101) of multiple ini setting (phone_gateway)\n"), 1);
    EXPECT_TRUE(contains(errors, "Unknown setting in " + ini_file() + " (Port) \n"));
    EXPECT_EQ(count_of(errors, "Unknown setting"), 10);
    EXPECT_TRUE(contains(errors, "show_ads is \"yes\" in the settings, which is misread. Write true or false\n"));
    EXPECT_TRUE(contains(errors, "max_chans is \"many\" in the settings, which is misread. Write a whole number\n"));
    EXPECT_FALSE(contains(site.log("info"), "(log_level)"));
    // The first of two values wins, also for a password, and the override needs no line in the
    // file.
    EXPECT_EQ(ini_get(setting::smtp_pass) + ini_get(setting::pull_pass), "hush1hush3");
    // Each secret contains "hush", the value of the unknown setting included, so one search covers
    // them all.
    EXPECT_FALSE(contains(site.log("info") + logged_values(), "hush"));
}

TEST(SettingsReload, RebuildsAllButTheFixedSettings) {
    const data_dir site("hid 7\nport 81\nauto_login a\n");
    // A value set while running lasts until the next load, which brings max_chans back to 800.
    ASSERT_TRUE(ini_set_by_name("max_chans", "5"));
    site.load("hid 8\nauto_login b\n");
    // A changed hid asks for a restart and keeps its old value until then. The port is missing
    // from the new file and returns to its default. Repeatable settings are rebuilt and not added
    // to, so one auto_login is left.
    EXPECT_TRUE(ini_should_restart());
    EXPECT_EQ(host_id(), 7);
    EXPECT_EQ(ini_get_int(setting::port), 8132);
    EXPECT_EQ(ini_get_int(setting::max_chans), 800);
    EXPECT_EQ(ini_multi_count(setting::auto_login), 1);

    site.load("port 82\n");
    // A file without hid does not count as a change, and the earlier request for a restart is
    // gone.
    EXPECT_FALSE(ini_should_restart());
    EXPECT_EQ(ini_get(setting::hid), "7");

    // Gone, and there but unreadable.
    unlink(ini_file().c_str());
    EXPECT_FALSE(ini_load());
    // The path now names a directory, which cannot be read as a file. Both failed loads leave port
    // 82 in place.
    ini_setini(site.path());
    EXPECT_FALSE(ini_load());
    EXPECT_EQ(ini_get_int(setting::port), 82);

    ini_free();
    // After ini_free not even the defaults are left.
    EXPECT_EQ(ini_get(setting::port), "");
}

TEST(SettingsCommandLine, WinsOverGeneratedValuesWhichWinOverTheFile) {
    const scratch_dir here;
    // The path expected below is the current directory, so the change has to come before the load.
    ASSERT_EQ(chdir(here.path().c_str()), 0);
    ini_set_override("domain", "first");
    // The later override of the same name replaces the earlier one.
    ini_set_override("domain", "given");
    ini_set_override("hid", "4");
    ini_set_override("auto_login", "only");
    ini_set_override("nonsense", "1");
    ini_set_debug(true);
    ini_set_test_value(20);
    const std::string lines =
        "#zelvik_auto_ini_values\ndomain file\nlanguages file\nhid 3\nport 81\ndebug f\nauto_login a\n";
    const data_dir site(lines);
    site.load(lines);
    // The override makes hid 4 in both loads, so the 3 in the file is not taken for a change.
    EXPECT_FALSE(ini_should_restart());
    EXPECT_EQ(ini_get(setting::path), here.path());
    EXPECT_EQ(ini_get(setting::domain), "given");
    EXPECT_EQ(ini_get(setting::languages), "English,UPPERCASE");
    EXPECT_EQ(ini_get_multi(setting::auto_login, 0), "only");
    EXPECT_EQ(host_id(), 4);
    EXPECT_EQ(ini_get_int(setting::port), 81);
    EXPECT_TRUE(ini_true(setting::debug));
    EXPECT_EQ(ini_test_value(), 20);

    // Now the port in the file is passed over as well and the default returns.
    ini_set_generate(true);
    site.load(lines);
    EXPECT_EQ(ini_get_int(setting::port), 8132);
}

TEST(SettingsCommandLine, TheDefaultFileIsBesideTheProgramOrInEtc) {
    const scratch_dir here;
    ASSERT_EQ(chdir(here.path().c_str()), 0);
    write_file(here / "bin/there.ini", "");
    // A program given with a directory has its settings beside it, also when that directory is
    // relative. A bare name leads to /etc.
    const struct {
        std::string program, name, file;
    } cases[] = {
        {"bin/server", "there.ini", here / "bin/there.ini"},
        {here / "bin/server", "there.ini", here / "bin/there.ini"},
        {"server", "there.ini", "/etc/there.ini"},
    };
    for (const auto& c : cases) {
        // Clears the file chosen in the round before, since the first default sticks and
        // "too_late.ini" is ignored.
        ini_setini("");
        set_arg0(c.program);
        ini_set_ini_default(c.name);
        ini_set_ini_default("too_late.ini");
        EXPECT_EQ(ini_file(), c.file);
    }
    EXPECT_EQ(get_exe_path(), here / "");
}

TEST(SettingsAccess, ByNameByRowAndByTheWrongType) {
    const data_dir site("phone_gateway a\nphone_gateway b\n");
    // Unlike names in the file, names given here match in any case.
    EXPECT_EQ(ini_get_by_name("PORT"), "8132");
    EXPECT_EQ(ini_get_by_name("tpl_cache") + "/" + ini_get_by_name("testing"), "checked/");
    // A heading is in the table but has no value.
    EXPECT_EQ(ini_get_by_name("Common Settings"), "");
    EXPECT_TRUE(ini_set_by_name("Pull_Time", "2 h"));
    EXPECT_EQ(ini_get_int_by_name("pull_time"), 7200);
    // A repeatable setting cannot be set by name, nor can an unknown one.
    EXPECT_FALSE(ini_set_by_name("nonsense", "1") || ini_set_by_name("phone_gateway", "c"));

    EXPECT_EQ(ini_index_to_iname(0), -1);
    EXPECT_EQ(ini_get_by_index(0) + ini_get_by_index(3), "8132");

    // Reading "5MB" as a plain number gives 5 and logs an error, but the program goes on.
    EXPECT_EQ(ini_get_int(setting::max_file_size), 5);
    EXPECT_TRUE(contains(site.log("error"), "Tried ini_get_int(131) on non-int value\n"));
    // Asking for the count of a single setting ends the process, so the check runs in a child
    // process.
    EXPECT_EXIT(ini_multi_count(setting::port), testing::ExitedWithCode(1), "");

    const std::string values = logged_values();
    // Sizes and times are logged as written and as understood: 5 * 1,048,576 is 5,242,880 bytes,
    // and 2 hours are 7,200 seconds.
    for (const char* line : {"\nCommon Settings:\n[1][3][path]=[", "[131][max_file_size]=[5MB]=[5,242,880 bytes]\n",
                             "[107][pull_time]=[2 h]=[7,200 seconds]\n", "[217][phone_gateway]=[b]\n"})
        EXPECT_TRUE(contains(values, line)) << line;
    EXPECT_FALSE(contains(values, "[jabber_gateway]"));
}

TEST(SettingsInTheServer, AreLoggedReloadedAndKeptWhenTheirFileVanishes) {
    test_server server;
    const int unused_port = free_port(), added_port = free_port();
    const std::string file = server.path("parlevosvr.ini"), port = std::to_string(server.port);
    // Appended after the server's own port line, this port is a second definition and is ignored,
    // so nobody listens on it.
    append_file(file, "port " + std::to_string(unused_port) + "\nPort 1\ntesting yes\nsmtp_pass s3cretpw\n");
    ASSERT_TRUE(server.start({"-set", "pull_pass", "s3cretpw"}));
    EXPECT_FALSE(connection::to(unused_port));
    EXPECT_TRUE(server.wait_for("log/error.log", "Unknown setting in " + file + " (Port)"));
    EXPECT_TRUE(server.wait_for("log/info.log", "[5][port]=[" + port + "]=[" + lib_comma(server.port) + "]"));
    EXPECT_TRUE(server.wait_for("log/info.log", "[135][testing]=[yes]=[false]"));

    // Opened before the reload and used after it, to show that a reload does not drop connections.
    connection open_throughout = connection::to(server.port);
    server.set("extra_ports " + std::to_string(added_port) + "\nhid 2\n");
    ASSERT_TRUE(server.reload());
    EXPECT_TRUE(server.wait_for("log/error.log", "ini value [hid] changed from [1] to [2]"));
    open_throughout.send(get_request("/blank.htm"));
    EXPECT_EQ(read_reply(open_throughout).status, 200);

    ASSERT_EQ(rename(file.c_str(), (file + ".away").c_str()), 0);
    server.write("work/parlevo.reload", "x");
    EXPECT_TRUE(server.wait_for("log/error.log", "the settings stay as they are"));
    // The added port must answer too: a failed reload keeps the latest settings, not those from
    // the start.
    for (const int each : {server.port, added_port})
        EXPECT_EQ(http_exchange(each, get_request("/blank.htm")).status, 200);

    EXPECT_EQ(server.stop(), 0);
    EXPECT_FALSE(contains(server.console(), "s3cretpw"));
    // One password came from the file and one from the command line, and both have the same text.
    // Stopping the server first means that the search covers its complete logs.
    EXPECT_EQ(run({"/bin/grep", "-r", "s3cretpw", server.path("log")}).output, "");
}

/*
 * Checks how changed settings get into the settings file, and that a refused or failed save leaves
 * the file as it was. The first tests call the writer in their own process: they load a few lines,
 * save a change directly or as a decoded form, and compare the lines and the values in force
 * afterwards. The last two use a running server, where hand edits, command line options, file
 * permissions and a full disk come into play.
 */
#include "admin/ini_writer.h"

#include <filesystem>

#include <gtest/gtest.h>

#include "core/chan.h"
#include "core/tcplib.h"
#include "support/data_dir.h"
#include "support/test_user.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/tpl.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* settings_file = "parlevosvr.ini";

// The writer in the test's own process, with a reload that really happens.
class IniWriter : public testing::Test {
protected:
    // The order counts: the settings file has to be in the copied directory before load() fills
    // it, and the language and template set-up come after the settings they work with.
    IniWriter() {
        fs::copy(source_path("data"), dir.path(), fs::copy_options::recursive);
        fs::copy(dir / "user_fields.eg", dir / "user_fields.dat");
        load("");
        lang_init();
        tpl_init();
    }
    ~IniWriter() override { chan_exit(); }

    void load(const std::string& lines) const {
        // The marker is a comment to the parser. What follows it is the same for every test, and
        // lines() cuts it off, so a setting that the writer appends at the end of the file does
        // not show up in the expected lines either.
        dir.load(lines + "#END\nport 0\nextra_ports\nssl_port 0\nextra_ssl_ports\nlanguages English");
    }

    // What became of the lines that were loaded.
    std::string lines() const {
        const std::string text = read_file(ini_file());
        // Without the marker find() gives npos, and the whole file is returned.
        return text.substr(0, text.find("#END\n"));
    }

    // Takes the way of a browser's form: a fresh request, the decoded query, then the save. A
    // failed ASSERT leaves only this helper, so the test that called it still goes on.
    void save_form(const std::string& query) const {
        cmd_request_reset();
        query_decode(query);
        ASSERT_EQ(cmd_ini_save_form(), std::nullopt);
    }

    data_dir dir;
};

// A snapshot of the settings in memory, one line for each, to compare before and after a save with
// its reload.
std::vector<std::string> values_in_force() {
    std::vector<std::string> values;
    ini_log_values([&](const std::string& line) { values.push_back(line); });
    return values;
}

}  // namespace

TEST_F(IniWriter, ACommandChangesOneLineAndKeepsTheMeaningOfAllOthers) {
    const struct {
        const char *before, *after;
    } cases[] = {
        {"max_chans 5\n# ours\nmax_chans\t6\nnonsense 1\n", "max_chans 77\n# ours\n#max_chans\t6\nnonsense 1\n"},
        {"  max_chans 5\r\nMax_chans 6\nmax_chans_x 7\n", "max_chans 77\nMax_chans 6\nmax_chans_x 7\n"},
        {"#max_chans 5\n#max_chans 6\n#testing true\n", "max_chans 77\n#max_chans 6\ntesting false\n"},
        {"#max_chans is too low\nmax_chans 5\n", "#max_chans is too low\nmax_chans 77\n"},
        {"phone_gateway a\n#phone_gateway b\nphone_gateway c\n", "#phone_gateway b\n"},
    };
    // The first live line of the setting takes the new value and a later duplicate is commented
    // out. Without a live line, the first commented-out one is used, and #testing true becomes
    // testing false, the value in force. Names in the file are compared with their case, so
    // Max_chans stays, as does the longer max_chans_x. A comment that only begins with the name is
    // left alone while a live line exists.
    for (const auto& each : cases) {
        load(each.before);
        ASSERT_TRUE(ini_set_by_name("max_chans", "77"));
        // Taken after the value is set in memory but before the save, so the new value is part of
        // it and the reload afterwards may not alter anything.
        const std::vector<std::string> expected = values_in_force();
        ASSERT_EQ(cmd_ini_save({{setting::max_chans, {"77"}}}), std::nullopt);
        EXPECT_EQ(lines(), each.after);
        EXPECT_EQ(values_in_force(), expected) << "every default must survive being written";
    }
    const std::string text = read_file(ini_file());
    // A setting that the file did not have is appended after an empty line, with its help text as
    // a comment above it.
    EXPECT_TRUE(contains(text, std::string("\n\n#") + ini_get_help_by_name("hid") + "\nhid 1\n"));
    ASSERT_EQ(cmd_ini_save({}), std::nullopt);
    EXPECT_EQ(read_file(ini_file()).size(), text.size()) << "a second save adds nothing";
}

TEST_F(IniWriter, AFormChangesOnlyWhatItHas) {
    load("testing true\ndebug false\n#max_chans 5\n#smtp_host x\nphone_gateway a\nlocal_name Us\nphone_gateway b\n"
         "jabber_gateway j\n");
    // With is_must_exist, only fields that have an is_ marker count, so local_name and
    // phone_gateway_4 are ignored. A marker without a value means an unticked box or an emptied
    // row: testing becomes false and phone_gateway_2 goes away. The encoded line break in
    // smtp_host turns into a space, as otherwise the value could add a line of its own to the
    // file.
    save_form(
        "is_must_exist=&is_testing=&is_smtp_host=&smtp_host=relay%0Amaster+evil&local_name=Them&is_phone_gateway_1="
        "&is_phone_gateway_2=&is_phone_gateway_3=&phone_gateway_1=x&phone_gateway_3=z&phone_gateway_4=unmarked"
        "&is_client_open_group_window_1=&client_open_group_window_1=3&is_show_ads=&show_ads=on");
    EXPECT_EQ(lines(), "testing false\ndebug false\n#max_chans 5\nsmtp_host relay master evil\nphone_gateway x\n"
                       "phone_gateway z\nlocal_name Us\njabber_gateway j\n");
    EXPECT_EQ(ini_get_multi(setting::client_open_group_window, 0), "3");
    EXPECT_TRUE(ini_true(setting::show_ads));
    // The commented-out 5 is neither read nor replaced by a form that does not mention it.
    EXPECT_EQ(ini_get_int(setting::max_chans), 800);

    const std::string stored =
        "use_todo true\nshow_ads true\nlocal_name Us\njabber_gateway j\njabber_gateway k\nmax_chans 5\n";
    load(stored);
    // An empty form must not be taken for one with all boxes unticked, which would turn use_todo
    // off.
    save_form("");
    EXPECT_EQ(lines(), stored);
    // Without is_must_exist, a field counts by being there, so max_chans needs no marker. The box
    // still needs one, since a browser sends nothing for an unticked box. Emptying the first
    // jabber_gateway removes j and keeps k.
    save_form("max_chans=9&is_show_ads=&local_name=&jabber_gateway_1=");
    EXPECT_EQ(lines(), "use_todo true\nshow_ads false\nlocal_name \njabber_gateway k\nmax_chans 9\n");
}

TEST_F(IniWriter, NoSaveLeavesAFileWithWhichNoServerCanBeReached) {
    load("max_chans 5\n");
    const std::string text = read_file(ini_file());
    int taken_port = 0;
    // Listens on a port that the system picks and reports back in taken_port. It has to stay open
    // through the loop, because the port counts as taken only as long as somebody listens.
    const int listener = tcp_listen(taken_port, "");
    const std::string taken = std::to_string(taken_port);
    const std::pair<setting, const char*> unusable[] = {{setting::path, " "},
                                                        {setting::path, "/nowhere"},
                                                        {setting::domain, " "},
                                                        {setting::domain, "http://a.example/"},
                                                        {setting::hid, ""},
                                                        {setting::bind_address, "192.0.2.1"},
                                                        {setting::admin_from, ""},
                                                        {setting::port, "99999"},
                                                        {setting::port, taken.c_str()},
                                                        {setting::extra_ports, "8080,web"},
                                                        {setting::max_chans, "0"},
                                                        {setting::max_tcp_data_size, "40"},
                                                        {setting::max_online_users, "0"},
                                                        {setting::ssl_cipher_suite, "nonsense"}};
    for (const auto& [which, value] : unusable) {
        // A save that went through gives an empty text here, which lacks the name of the setting,
        // so wrongly accepting a value fails the check too.
        EXPECT_TRUE(contains(cmd_ini_save({{which, {value}}}).value_or(""), ini_row_of(which).name));
        EXPECT_EQ(read_file(ini_file()), text);
    }
    socket_close(listener);
    // Written behind the back of the settings in memory. The next save fills the empty path and
    // the commented-out domain with the values in force, even though only max_chans was to change.
    write_file(ini_file(), "path\n#domain x\n#END\n");
    ASSERT_EQ(cmd_ini_save({{setting::max_chans, {"6"}}}), std::nullopt);
    EXPECT_EQ(lines(), "path " + dir.path() + "\ndomain " + ini_get(setting::domain) + "\n");
}

TEST_F(IniWriter, ATextThatWouldCountAsAnotherValueIsRefusedWithWhatToWrite) {
    const std::pair<setting, const char*> misread[] = {{setting::max_daily_posts_per_user, "unlimited"},
                                                       {setting::max_daily_posts_per_user, ""},
                                                       {setting::max_daily_posts_per_user, "1,000"},
                                                       {setting::max_file_size, "1.5 MB"},
                                                       {setting::user_quota, "1 TB"},
                                                       {setting::user_quota, "100"},
                                                       {setting::max_file_size, "5,000"},
                                                       {setting::smtp_include_attachments, "200"},
                                                       {setting::check_email_min_interval, "5 minutes"},
                                                       {setting::max_online_users, "20k"},
                                                       {setting::min_expire, "a day"},
                                                       {setting::min_expire, "5 parsecs"},
                                                       {setting::itemspace, "1,000 MB"},
                                                       {setting::use_todo, "yes"}};
    // The message has to quote the value and say what to write instead. Whether a text passes
    // depends on the setting: 1.5 MB is refused for max_file_size, while itemspace takes 2.5 GB
    // below.
    for (const auto& [which, value] : misread)
        EXPECT_TRUE(contains(cmd_ini_save({{which, {value}}}).value_or(""), "\": write ")) << value;
    // The refusal may not repeat what was typed for this setting. The fallback is the same word,
    // so accepting the value fails as well.
    EXPECT_FALSE(contains(cmd_ini_save({{setting::zelvik_value, {"hush"}}}).value_or("hush"), "hush"));
    EXPECT_EQ(cmd_ini_save({{setting::max_daily_posts_per_user, {"-1"}},
                            {setting::max_file_size, {"1,000 KB"}},
                            {setting::user_quota, {""}},
                            {setting::min_expire, {"1.5h"}},
                            {setting::itemspace, {"2.5 GB"}},
                            {setting::use_todo, {"False"}},
                            {setting::smtp_include_attachments, {"200000"}},
                            {setting::min_free_disk_space, {"0"}},
                            {setting::max_tcp_data_size, {"100000"}},
                            {setting::check_email_min_interval, {"60 seconds"}},
                            {setting::group_page_size, {"25 messages"}},
                            {setting::nntp_port, {"8119 (news)"}}}),
              std::nullopt);

    // Words behind the number are allowed where the number alone already means the same: 60
    // seconds is read as 60, while 5 minutes was refused above.
    EXPECT_EQ(ini_get_int(setting::check_email_min_interval), 60);
    EXPECT_FALSE(contains(dir.log("error"), "misread"));

    load("max_daily_posts_per_user many\n");
    // The value is refused only when it is new; here the form just sends back what the file
    // already has.
    save_form("max_daily_posts_per_user=many&local_name=Us");  // so that such a site can save its pages
    EXPECT_EQ(ini_get(setting::local_name), "Us");
}

TEST(SetIni, KeepsHandEditsAndLeavesRestartsAndTheCommandLineAlone) {
    test_server server;
    test_user ann(server, "ann");
    fs::permissions(server.path(settings_file), fs::perms(0640));
    // Options given at the start hold for this run only, so the saves below must write debug false
    // and no slave_pass.
    ASSERT_TRUE(server.start({"-debug", "-set", "slave_pass", "s3cretarg"}) && ann.join());

    // Edited by hand while the server runs. The next save has to start from the file as it is now,
    // or this line would be lost.
    server.set("local_name Edited");
    for (const auto& [name, value] : {std::pair{"hid", "2"}, {"SMTP_pass", "s3cret-pw"}, {"brand_text", "a (b) - c"}})
        EXPECT_TRUE(contains(server.tool({"-set_ini", name, value}).output, "\n+OK OK\n")) << name;
    const std::string text = server.read(settings_file);
    // The added line break lets the first line of the file match too, and the count of one rules
    // out duplicates. The name given as SMTP_pass is written in lower case.
    for (const char* line :
         {"local_name Edited", "hid 2", "smtp_pass s3cret-pw", "brand_text a (b) - c", "debug false"})
        EXPECT_EQ(count_of("\n" + text, std::string("\n") + line + "\n"), 1) << line;
    EXPECT_FALSE(contains(text, "\nslave_pass"));
    EXPECT_TRUE(server.read("parlevosvr.ini.backup") == text);
    EXPECT_EQ(fs::status(server.path(settings_file)).permissions(), fs::perms(0640));
    // The backup holds the same passwords, and is readable by its owner alone even though the file
    // itself keeps its group access.
    EXPECT_EQ(fs::status(server.path("parlevosvr.ini.backup")).permissions(), fs::perms(0600));
    EXPECT_TRUE(contains(ann.send("cmd_user_status").body, "Edited Logged in users:")) << "still host 1, and reloaded";

    // Seen before the command runs, so that the other word afterwards is known to come from the
    // replacements.
    EXPECT_TRUE(contains(ann.get("cmd=cmd_friends").body, "Friends"));
    EXPECT_TRUE(contains(ann.send("cmd_default_word_replacements").body, "note good"));
    EXPECT_TRUE(contains(ann.get("cmd=cmd_friends").body, "Contacts"));
    EXPECT_EQ(count_of(server.read(settings_file), "\nenglish_replace_words \""), 16);
    ASSERT_EQ(server.stop(), 0);
    // The passwords begin with the same letters, so one search finds either. It comes after the
    // stop, when the server has written its last lines.
    EXPECT_FALSE(contains(server.all_logs() + server.console(), "s3cret"));
}

TEST(SetIni, AFailureChangesNeitherTheFileNorTheSettings) {
    test_server server("min_free_disk_space 0", 40'000);
    if (!server.disk().mounted()) GTEST_SKIP() << "this machine allows no mounts";
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.join());
    const std::string text = server.read(settings_file);
    // Runs a command that has to save settings and looks for the reason in the answer.
    const auto fails_with = [&](const std::string& reason) {
        EXPECT_TRUE(contains(ann.send("cmd_default_word_replacements").body, reason)) << ann.last.body;
    };

    // Three steps of a save are made to fail in turn: opening the file, creating the temporary one
    // and writing it. Each obstacle is removed before the next, or the earlier error would come
    // first again.
    fs::rename(server.path(settings_file), server.path("away"));
    EXPECT_TRUE(contains(server.command("cmd_set_ini_local_name-Lost"), "-ERROR Could not open ini file"));
    fs::rename(server.path("away"), server.path(settings_file));
    // A directory with something in it takes the name of the temporary file, so that file can't be
    // created.
    server.write("parlevosvr.initmp/in the way", "");
    fails_with("Could not create temp ini file");
    fs::remove_all(server.path("parlevosvr.initmp"));
    server.disk().fill(8192);
    fails_with("failed to write to new config file");

    EXPECT_EQ(server.read(settings_file), text);
    // The temporary file that ran out of space must not be left behind.
    EXPECT_FALSE(server.exists("parlevosvr.initmp"));
    EXPECT_TRUE(contains(ann.send("cmd_user_status").body, "Local Logged in users:"));
}

// The configuration pages, with their forms sent back as a browser would.
#include <algorithm>
#include <filesystem>

#include "admin/branding.h"
#include "console_site.h"
#include "core/ini.h"
#include "web/chains.h"

namespace {

// Runs a server whose settings file starts with known lines, asks for its console pages and sends
// their forms back, changed or unchanged. The results are judged in two places: in the lines of
// parlevosvr.ini, and in the fields of the main page's form, which values() reads anew and sorts
// so that two states can be compared. save_all() also starts from the form as it is now, so
// changes made by earlier calls stay in force. The tests at the end need no server and call the
// functions directly.
class Config : public console_site {
protected:
    Config()
        : console_site(
              "smtp_pass hush-hush\nphone_remove - \"<&amp;>\nauto_login 1 http://a/ /a\nauto_login 2 http://b/ /b\n"
              "#support_email old\nmanager one\nmanager two\n") {}

    std::string settings() const { return server.read("parlevosvr.ini"); }
    // The line breaks on both sides make it match whole lines, so "port 1" is not found in "port
    // 10". A text of several lines must stand in the file in one piece, and a line that occurs
    // twice counts as a failure.
    bool has_line(const std::string& line) const { return count_of("\n" + settings(), "\n" + line + "\n") == 1; }
    form_fields values() const {
        form_fields fields = form_of(show("cmd=cmd_main_config"), "cmd_config_save");
        std::ranges::sort(fields);
        return fields;
    }
    std::string save_all(const form_fields& changes) const {
        return save("cmd_main_config", "cmd_config_save", changes);
    }
};

// Each page with the value of the cmd field in its form, by which form_of() finds that form. Two
// pages send the same command.
constexpr std::pair<const char*, const char*> pages[] = {
    {"cmd_main_config", "cmd_config_save"},
    {"cmd_quick_config", "cmd_quick_config_save"},
    {"cmd_admin_user_auth", "cmd_auth_config_save"},
    {"cmd_admin_web", "cmd_web_config_save"},
    {"cmd_admin_client", "cmd_client_config_save"},
    {"cmd_admin_online_support_setup", "cmd_online_support_config_save"},
    {"cmd_admin_other", "cmd_quick_config_save"},
};

}  // namespace

TEST_F(Config, SavingAnUnchangedPageChangesNoValueAndNoPageHoldsAPassword) {
    ASSERT_TRUE(test_user(server, "ann").create());
    server.stop();
    // The value given here is for this run. Saving all the pages must not carry it into the file,
    // which is checked below.
    ASSERT_TRUE(server.start({"-set", "max_msg_to", "77"}));
    const form_fields before = values();
    // Without this, a form that was not found would give empty lists, and every comparison below
    // would succeed.
    ASSERT_GT(before.size(), 250u);
    for (const auto& [page, command] : pages) {
        const std::string heading = match_of(show(std::string("cmd=") + page), "<h1>.*</h1>").value();
        const std::string answer = save(page, command);
        EXPECT_TRUE(contains(answer, "Changes Saved") && contains(answer, heading)) << page;
        EXPECT_FALSE(contains(answer, "hush-hush") || contains(answer, "zovav")) << page;
        EXPECT_EQ(values(), before) << page;
    }
    // This value holds a quote, brackets and an entity, so it survives only if the page escapes it
    // and the save takes it back exactly once.
    EXPECT_TRUE(has_line("smtp_pass hush-hush") && has_line("phone_remove - \"<&amp;>"));
    EXPECT_FALSE(contains(settings(), "max_msg_to 77"));
    EXPECT_FALSE(contains(show("cmd=cmd_main_config&v1=2.9e"), "hush-hush"));
}

TEST_F(Config, EveryKindOfSettingIsSetAndCleared) {
    // A setting that may occur several times has numbered fields: auto_login_1 is emptied and
    // auto_login_3 added, which leaves entries 2 and 3. The line break in local_name must become a
    // space, or the value would bring a port line of its own into the file.
    save_all({{"smtp_pass", "new"},
              {"phone_gateway_1", "@sms 1 2"},
              {"auto_login_1", ""},
              {"auto_login_3", "3 http://c/ /c"},
              {"use_todo", ""},
              {"nntp_must_auth", "on"},
              {"local_name", "a\nport 1"}});
    for (const char* line : {"smtp_pass new", "phone_gateway @sms 1 2", "use_todo false", "local_name a port 1",
                             "auto_login 2 http://b/ /b\nauto_login 3 http://c/ /c"})
        EXPECT_TRUE(has_line(line)) << line;
    EXPECT_FALSE(contains(settings(), "http://a/"));

    // Emptying differs by kind: a single setting keeps its line with nothing after the name, while
    // an entry of a repeatable one loses its line.
    save_all({{"smtp_pass", ""}, {"phone_gateway_1", ""}});
    EXPECT_TRUE(has_line("smtp_pass "));
    EXPECT_FALSE(contains(settings(), "@sms 1 2"));

    EXPECT_TRUE(contains(save_all({{"win_version_required", "2.4c"}}), "require Parlevo to restart"));
    EXPECT_TRUE(has_line("win_version_required 2.4c"));
}

TEST_F(Config, AShortFormChangesOnlyWhatItMarks) {
    const std::string before = settings();
    EXPECT_EQ(send({{"cmd", "cmd_config_save"}, {"port", "1"}}),
              "-ERROR Can't save - all config values are not specified\n");
    EXPECT_EQ(settings(), before);

    // With is_must_exist, a field counts only if a field named is_ plus its name comes along. The
    // port has none, so its 1 must be ignored.
    send({{"cmd", "cmd_quick_config_save"},
          {"is_must_exist", "1"},
          {"is_support_email", "1"},
          {"support_email", "x@y"},
          {"is_manager", "1"},
          {"manager", "bob"},
          {"port", "1"},
          {"is_x_priority", "1"},
          {"x_priority", "on"},
          {"is_default_permission_quota", "1"},
          {"default_permission_quota", "7 MB"}});
    // The new values take the places of the old lines: the commented support_email becomes active,
    // the first manager is replaced and the second is commented out. One text of three lines
    // checks their order too.
    EXPECT_TRUE(has_line("support_email x@y\nmanager bob\n#manager two") && has_line("priority 3"));
    EXPECT_TRUE(has_line("port " + std::to_string(server.port)));
    // The backup is compared after the save, so it has to hold the new settings, not the former
    // ones.
    EXPECT_EQ(server.read("parlevosvr.ini.backup"), settings());
    EXPECT_TRUE(contains(send({{"cmd", "cmd_quick_ini_reload"}}), "value=\"7 MB\""));
}

TEST_F(Config, NoSaveByLinkOrFormLosesWhatItDoesNotHave) {
    form_fields expected = values();
    // It holds expected by reference, so the changes made to it in the loop below count in later
    // calls.
    const auto send_both_ways = [&](const std::string& command, const form_fields& fields) {
        const form_fields all = with(fields, {{"cmd", command}});
        show(form_text(all));
        EXPECT_EQ(values(), expected) << command << " by GET, fields: " << fields.size();
        send(all);
        EXPECT_EQ(values(), expected) << command << " by POST, fields: " << fields.size();
    };
    for (const auto& [page, command] : pages) {
        // A command without any fields must not be taken for a form in which everything was
        // emptied.
        send_both_ways(command, {});
        send_both_ways(command, form_of(show(std::string("cmd=") + page), command));
        if (std::string_view(command) == "cmd_config_save") continue;  // it takes only whole forms
        // Here is_must_exist is not sent, so the lone field takes effect without a mark, and
        // nothing but local_name may differ afterwards.
        expected = with(expected, {{"local_name", command}});
        // with() puts the changed field at the end, while values() returns a sorted list.
        std::ranges::sort(expected);
        send_both_ways(command, {{"local_name", command}});
    }
    send_both_ways("cmd_start_config_save", {});
    EXPECT_TRUE(
        contains(save("cmd_quick_config", "cmd_start_config_save", {{"domain", ""}}), "-ERROR The setting domain"));
    // What all these saves have left in the file must still be good enough to start from.
    server.stop();
    EXPECT_TRUE(server.start());
}

TEST_F(Config, ALoginMethodClearsTheOthers) {
    const form_fields both = {{"auth_pop_host", "pop.example"}, {"authent_process", "/bin/cat"}};
    // What must be left in the file for each method: pop keeps both values, external drops the
    // host, internal drops both.
    const struct {
        const char *method, *host, *program;
    } cases[] = {{"pop", "pop.example", "/bin/cat"}, {"external", "", "/bin/cat"}, {"internal", "", ""}};
    for (const auto& each : cases) {
        // Both values are sent every time, so it is the server that clears them, according to
        // auth_type.
        const std::string page =
            save("cmd_admin_user_auth", "cmd_auth_config_save", with(both, {{"auth_type", each.method}}));
        EXPECT_EQ(match_of(page, "name=\"auth_type\" value=\"([a-z]+)\" checked"), each.method);
        EXPECT_TRUE(has_line(std::string("auth_pop_host ") + each.host)) << each.method;
        EXPECT_TRUE(has_line(std::string("authent_process ") + each.program)) << each.method;
    }
}

TEST_F(Config, WhoeverSavesCannotShutHimselfOut) {
    const std::string before = settings();
    // Each of these would exclude the address the test itself comes from: by an empty list, by a
    // list without it, by an exception with "!" and by a host name.
    for (const auto& [name, addresses] : {std::pair{"admin_from", ""},
                                          {"admin_from", "192.168.1.*"},
                                          {"connections_from", "10.*, !127.0.0.1"},
                                          {"connections_from", "localhost"}})
        EXPECT_TRUE(contains(save_all({{name, addresses}}), "Your address is 127.0.0.1")) << name << addresses;
    EXPECT_EQ(settings(), before);
    save_all({{"admin_from", "192.168.1.*, 127.0.0.1"}, {"connections_from", "192.168.*,127.*"}});
    // An empty connections_from is accepted, unlike the empty admin_from above.
    EXPECT_TRUE(contains(save_all({{"connections_from", ""}}), "Changes Saved"));
    EXPECT_EQ(server.tool({"-set_ini", "admin_from", "192.168.1.*"}).status, 0) << "it can be taken back there";
    EXPECT_TRUE(has_line("admin_from 192.168.1.*"));
}

TEST_F(Config, ASaveThatCannotBeWrittenIsRefusedWithTheReason) {
    const std::string before = settings();
    // A directory with something in it stands where the temporary file would go, so that file can
    // neither be opened for writing nor be put there after a simple remove.
    std::filesystem::create_directories(server.path("parlevosvr.initmp/in the way"));
    EXPECT_TRUE(save_all({{"local_name", "Here"}}).starts_with("-ERROR Could not create temp ini file"));
    EXPECT_EQ(settings(), before);
}

// A field that is named like a command would run it.
TEST(ConfigFields, NoneIsNamedLikeACommand) {
    for (const chain which : {chain::no_user, chain::update, chain::any_user, chain::local_user, chain::admin_user})
        for (const command_row& command : chain_rows(which))
            if (const ini_row* row = command.kind == match::exact ? nullptr : ini_find(command.name)) {
                EXPECT_EQ(row->type, ini_type::repeatable) << row->name;
            }
}

TEST(Branding, TheManualsAddressIsReplacedOnlyByARealOne) {
    const scratch_dir dir;
    const auto help_with = [&](const char* lines) {
        // With a null pointer nothing is written. That case must come first, while res.dat does
        // not exist yet, because the later ones leave the file behind.
        if (lines) write_file(dir / "res.dat", lines);
        return manual_replace("See docs/manual/a.md", resell_get(dir / "res.dat", "manual_site"));
    };
    for (const char* lines : {static_cast<const char*>(nullptr), "Manual_site:http://x/\n", "manual_site:\r\n"})
        EXPECT_EQ(help_with(lines), "See docs/manual/a.md");
    // The first line with that key wins, the value runs on past its own colons, and the carriage
    // return is dropped.
    EXPECT_EQ(help_with("other:1\nmanual_site:http://x:81/m/\r\nmanual_site:no\n"), "See http://x:81/m/a.md");
}

// Every command of the administration, against everybody who may not use it.
#include "admin/cmd_manager.h"
#include "console_site.h"
#include "support/group_fixture.h"
#include "support/test_network.h"
#include "web/chains.h"

namespace {

// clang-format off
constexpr const char* page_commands[] = {
    "cmd_main_config", "main_config", "cmd_quick_config", "cmd_admin_user_auth", "cmd_admin_web", "cmd_admin_client",
    "cmd_admin_other", "cmd_admin_online_support_setup", "cmd_config_save", "cmd_quick_config_save",
    "cmd_quick_config_save2", "cmd_start_config_save", "cmd_start_config_save2", "cmd_auth_config_save",
    "cmd_client_config_save", "cmd_online_support_config_save", "cmd_web_config_save", "cmd_ini_reload",
    "cmd_quick_ini_reload", "cmd_xini_reload", "admin_set_password",
    "cmd_get_permissions", "cmd_set_permissions", "cmd_admin_user_fields", "cmd_admin_save_user_fields",
    "cmd_admin_user_manage", "admin_user_modify", "cmd_newuser_admin", "r_newuser_admin", "cmd_add_users",
    "cmd_admin_groups", "cmd_admin_new_group", "cmd_admin_new_chat", "cmd_admin_edit_group", "cmd_admin_edit_chat",
    "cmd_admin_save_group_changes", "cmd_admin_save_chat_changes", "cmd_admin_delete_group", "cmd_admin_delete_chat",
    "cmd_admin_group_members", "cmd_admin_members_add", "cmd_admin_members_set",
    "cmd_admin_ugroups", "cmd_admin_ugroup", "cmd_ugroup_save_admin",
    "cmd_admin_logs", "cmd_show_log", "cmd_show_error_log", "cmd_admin_status", "cmd_manager_commands", "exit",
    "cmd_slaves", "cmd_slaves_reload", "cmd_slave_save", "cmd_slave_register", "r_slave_register",
};

// With these, each of those that save would change something.
const form_fields mischief = {
    {"is_must_exist", "1"}, {"is_external_process", "1"}, {"external_process", "/bin/true"}, {"zelvik_value", "1"},
    {"password", "mine"}, {"password2", "mine"}, {"is_email", "1"}, {"name_email", "Mine"}, {"uid", "1"}, {"gid", "1"},
    {"c_i_0", "1"}, {"c_uid_0", "1"}, {"c_hid_0", "1"}, {"c_gid_0", "1"}, {"c_f_root_0", "on"}, {"title", "Mine"},
    {"name", "Mine"}, {"user", "mine"}, {"display", "Mine"}, {"pass", "abcdefgh"}, {"pass2", "abcdefgh"},
    {"new_hid", "9"}, {"new_host", "mine.example"}, {"host", "mine.example"}, {"base_name", "mine"},
};

// A reply is taken as a refusal when it holds any one of these, as the commands refuse in
// different words. A new wording has to be added here, or the commands that use it fail the test.
constexpr const char* refusals[] = {
    "You must be an administrator to do that", "change the admin_from line", "There is no such page", "Invalid Command",
    "needs its password", "Slave Registration not permitted", "testing not enabled",
};
// clang-format on

std::vector<std::string> all_commands() {
    // Rows added to manager_cmds() are tested without a change here, but a new page command must
    // be put into page_commands by hand.
    std::vector<std::string> commands(std::begin(page_commands), std::end(page_commands));
    for (const manager_cmd& row : manager_cmds()) commands.emplace_back(row.command);
    return commands;
}

// Joins the user listing and the data files into one string, so that a single comparison shows a
// change in any of them. A file that is not in the list can change unnoticed.
std::string stored_state(const test_server& server) {
    std::string state = server.command("cmd_list_users");
    for (const char* file : {"parlevosvr.ini", "admin.dat", "permission_groups.dat", "user_fields.dat", "slaves.dat",
                             "groups.dat", "items/1/members.dat", "ugroups.dat"})
        state += server.read(file);
    return state;
}

}  // namespace

// Four askers lack the right for different reasons: the visitor never logs in, bob is an ordinary
// user, ann comes from another address, and cy belongs to another server. Each command is sent
// with the mischief fields, so one that was wrongly obeyed would show in the stored state.
TEST(AdminRights, NobodyElseSeesOrChangesAnything) {
    test_network servers(1);
    test_server& server = servers[1];
    write_groups(server.dir(), {test_group(1, "comp.misc General")});
    ASSERT_EQ(server.tool({"-set_admin", "sesame"}).status, 0);
    ASSERT_TRUE(servers.start());
    test_user travelling_admin(server, "ann"), user(server, "bob"), visitor(server, "nobody"),
        far_admin(servers[2], "cy");
    travelling_admin.address = "127.0.0.9";
    ASSERT_TRUE(travelling_admin.join() && user.join() && far_admin.join());
    test_user foreigner = far_admin.visiting(server);
    // Taken after the joins, which add users to the listing themselves.
    const std::string before = stored_state(server);

    const auto expect_refused = [](const http_reply& reply, const std::string& what) {
        const auto is_given = [&](const char* refusal) { return contains(reply.body, refusal); };
        // Both halves count: a page that printed a refusal and still showed the administration
        // form would be a failure.
        EXPECT_TRUE(std::ranges::any_of(refusals, is_given) && !contains(reply.body, "class=\"admin\""))
            << what << ": " << reply.body.substr(0, 1500);
    };
    for (test_user* asker : {&visitor, &user, &travelling_admin, &foreigner}) {
        for (const std::string& command : all_commands())
            expect_refused(asker->send(command, mischief), asker->name + " " + command);
        // These do their work only as a button beside another command.
        for (const auto& [button, command] : {std::pair{"cmd_admin_groups", "delete_groups"},
                                              {"admin_user_modify", "r_setuser"},
                                              {"admin_user_modify", "r_delete_user"}})
            expect_refused(asker->send(command, with(mischief, {{button, "1"}})), asker->name + " " + command);
        // The token of a session must not open the console, which answers under /admin.
        expect_refused(asker->visit("/admin?cmd=cmd_main_config&tok=" + asker->token), asker->name + " at the console");
    }
    // Compared once after all requests, so a difference here does not tell which command made it.
    EXPECT_EQ(stored_state(server), before);
}

// It knows the token of the administrator who visits it.
TEST(AdminRights, APageOfAnotherServerUsesNoneOfThemButLinksToThePagesWork) {
    test_server server;
    write_groups(server.dir(), {test_group(1, "comp.misc General")});
    // Makes theirs.example a known server, with the name and port of the Origin below. It is
    // written before the start, so that the server finds it there.
    server.write("hosts.dat", "2 theirs.example 127.0.0.2 81 /parlevo\n");
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    const std::string before = stored_state(server), browser = "User-Agent: Mozilla/5.0\r\nHost: ours.example:81\r\n";
    std::vector<std::string> commands = all_commands();
    // The users' own commands change stored data too, so they get the same five requests.
    commands.insert(commands.end(), {"r_setuser", "update_details", "r_delete_user", "cmd_save_prefs"});
    for (const std::string& command : commands) {
        // A form posted from the other server, first as the command itself and then as a button
        // beside delete_groups. The token goes along, so only the Origin line gives it away.
        ann.extra_headers = browser + "Origin: http://theirs.example:81\r\n";
        ann.send(command, mischief);
        ann.send("delete_groups", with(mischief, {{command, "1"}}));
        ann.extra_headers = browser;  // a link says nothing of its page
        ann.get("cmd=" + command + "&" + form_text(mischief));
        ann.get("cmd=" + command + "&title=Mine&add_members=1&c_i_1=1&c_hid_1=1&c_uid_1=1");
        ann.get("cmd=r_setuser&" + command + "=1&" + form_text(mischief));
    }
    EXPECT_EQ(stored_state(server), before);

    // A link may open a page that only shows something, while a command that acts answers that
    // nothing has been done.
    EXPECT_TRUE(contains(ann.get("cmd=main_config").body, "class=\"admin\""));
    EXPECT_TRUE(contains(ann.get("cmd=cmd_ini_reload").body, "Nothing has been done"));
    ann.get("cmd=cmd_friends&set_user_pref_page_size=37");
    ann.extra_headers += "Referer: http://ours.example:81/parlevo?cmd=show_msg\r\n";
    EXPECT_TRUE(contains(ann.get("cmd=cmd_ini_reload").body, "Nothing has been done"));
    // A Referer from the server's own message page is not enough, because such a page can show
    // links written by others. The preference must not be 37 after either attempt.
    ann.get("cmd=cmd_friends&set_user_pref_page_size=37");  // a link in a message
    EXPECT_FALSE(contains(ann.get("cmd=cmd_prefs").body, "value=\"37\""));
    // The same session succeeds when it posts from the server's own page, so the refusals above
    // came from the origin and not from a broken login.
    ann.extra_headers = browser + "Origin: http://ours.example:81\r\n";
    EXPECT_TRUE(contains(ann.send("cmd_ini_reload").body, "reloaded OK"));
    ann.send("r_setuser", {{"display", "Anna"}});
    EXPECT_TRUE(contains(server.command("cmd_list_users"), "Anna")) << ann.last.body;
}

// Many proxies write a Host line of their own, and browsers name the kind of page only to a site with HTTPS.
TEST(AdminRights, BehindAProxyTheSessionsTokenIsEnoughUnlessOtherServersKnowIt) {
    test_server server;
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann");
    ASSERT_TRUE(ann.join());
    // Origin and Host differ as they do behind a proxy, and no hosts.dat names another server
    // here, so the token decides. A link still does nothing, and without the token the post fails.
    ann.extra_headers = "User-Agent: Mozilla/5.0\r\nHost: 127.0.0.1:81\r\nOrigin: http://www.ours.example\r\n";
    EXPECT_TRUE(contains(ann.send("cmd_ini_reload").body, "reloaded OK"));
    EXPECT_TRUE(contains(ann.get("cmd=cmd_ini_reload").body, "Nothing has been done"));
    ann.token.clear();
    EXPECT_FALSE(contains(ann.send("cmd_ini_reload").body, "reloaded OK"));
}

// The console is offered the users' commands too, and has no account for them to work on.
TEST(AdminRights, NoCommandMindsThatTheConsoleIsNoUser) {
    test_server server;
    write_groups(server.dir(), {test_group(1, "comp.misc General"), test_group(2, " Lounge", {})});
    ASSERT_EQ(server.tool({"-set_admin", "sesame"}).status, 0);
    ASSERT_TRUE(server.start() && test_user(server, "ann").join());
    // Each row of the four chains is sent as a console request, once for each of the two groups.
    // Only a reply is required, whatever it says.
    for (const chain which : {chain::no_user, chain::any_user, chain::local_user, chain::admin_user})
        for (const command_row& row : chain_rows(which)) {
            const std::string name(row.name);
            // Left out because later rows need the server running with the same settings, password
            // and groups.
            if (name == "exit" || name == "cmd_server_stop" || name == "cmd_restart" || contains(name, "config_save") ||
                contains(name, "admin_delete"))
                continue;
            for (const char* gid : {"1", "2"}) {
                // The name is sent both as cmd and as a field of its own, so that a command which
                // works as a button is reached too.
                const std::string form = form_text({{"cmd", name},
                                                    {name, "1"},
                                                    {"hid", "1"},
                                                    {"uid", "1"},
                                                    {"gid", gid},
                                                    {"message", "Hello"},
                                                    {"subject", "Hello"},
                                                    {"to", "ann"}});
                const http_reply reply =
                    http_exchange(server.port, post_request("/admin", form, basic("zovav:sesame")));
                // An empty head means that no reply came. The crash log goes into the message, and
                // the test stops, as the remaining requests need the same server.
                ASSERT_FALSE(reply.head.empty()) << name << "\n" << server.read("log/crash.log").substr(0, 2000);
            }
        }
}

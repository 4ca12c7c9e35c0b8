/*
 * Drives the console's slave page and the open registration form, and checks the replies together
 * with slaves.dat. The first test takes one slave through adding, login, change and removal, each
 * step relying on the last. The second tries registration before and after the setting allows it.
 */
#include "console_site.h"

namespace {

class Slaves : public console_site {
protected:
    std::string save_slaves(const form_fields& changes) const { return save("cmd_slaves", "cmd_slave_save", changes); }
    std::string enrol(const form_fields& fields) const {
        return server.post(with(fields, {{"cmd", "r_slave_register"}})).body;
    }
};

}  // namespace

TEST_F(Slaves, OneThatIsAddedOnThePageLogsInAndCanBeChangedAndRemoved) {
    // Its port is known at once, but it is started only after the page has saved the entry that
    // its login needs.
    test_server slave("hid 2\nslave_pass word\nmaster 127.0.0.1:" + std::to_string(server.port) + "\n");
    const std::string port = std::to_string(slave.port);
    EXPECT_TRUE(contains(save_slaves({{"new_host", "127.0.0.1"}, {"new_port", port}, {"new_password", "word"}}),
                         "Slave changes saved OK"));
    ASSERT_TRUE(slave.start());
    EXPECT_TRUE(eventually([&] { return contains(show("cmd=cmd_slaves"), ">Connected<"); }));
    EXPECT_TRUE(contains(server.get("/help/friends.htm").body, "servers that are joined"));

    // One form holds a good change and a bad new slave. The change to 9 groups is kept, as the
    // file shows below, although the reply is an error.
    const std::string refusal = save_slaves({{"c_maxgroups_0", "9"}, {"new_host", "self.example"}, {"new_hid", "1"}});
    EXPECT_TRUE(refusal.starts_with("-ERROR Saved, except for slave 1.")) << refusal;
    // The password with a space is refused, and the old one stays in the file.
    EXPECT_TRUE(save_slaves({{"c_password_0", "two words"}}).starts_with("-ERROR Saved, except for slave 2."));
    EXPECT_TRUE(
        contains(server.read("slaves.dat"), "password word\nport " + port + "\nprogram /parlevo\nmax_groups 9\n"));

    EXPECT_FALSE(contains(save_slaves({{"c_del_0", "on"}}), "c_host_0"));
    EXPECT_FALSE(contains(server.read("slaves.dat"), "hid"));
}

TEST_F(Slaves, AStrangerRegistersOneOnlyWhereThatIsAllowed) {
    EXPECT_TRUE(contains(enrol({{"host", "a.example"}}), "Slave Registration not permitted on this server"));
    EXPECT_TRUE(contains(show("cmd=cmd_slave_register"), "not permitted"));
    EXPECT_FALSE(server.exists("slaves.dat"));

    save("cmd_main_config", "cmd_config_save", {{"slave_auto_register", "on"}});
    EXPECT_TRUE(contains(server.get("/parlevo?cmd=cmd_slave_register").body, "r_slave_register"));
    EXPECT_TRUE(contains(enrol({}), "You must specify a server host"));
    // Only the part before the line break is kept as the host, so the form gets no max_groups line
    // of its own: the entry has 5, not 999. The program chat becomes /chat.
    const std::string page = enrol({{"host", "127.0.0.7\nmax_groups 999"}, {"port", "81"}, {"program", "chat"}});
    EXPECT_TRUE(contains(page, "master test.example:" + std::to_string(server.port)));
    // The page must show the same number and password that were stored; value() throws if it lacks
    // either.
    EXPECT_TRUE(contains(server.read("slaves.dat"), "hid " + match_of(page, "^hid ([0-9]+)").value() +
                                                        "\nhost 127.0.0.7\npassword " +
                                                        match_of(page, "slave_pass ([a-z]{10})").value() +
                                                        "\nport 81\nprogram /chat\nmax_groups 5\n"));
}

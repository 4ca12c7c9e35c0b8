// Who may read which title: of private user groups, rooms and discussions, on every road on which a number is enough.
#include "chat_site.h"

namespace {

struct road {
    const char* command;
    form_fields fields;
};

// User groups of Bob's and of Ann's, who is the administrator, in which Cid receives; Bob's private room and
// discussion.
class Titles : public chat_site {
protected:
    // The order of creation gives the numbers used below: the user groups are 1 Family, 2
    // Helpdesk, 3 Chess club, 4 Works council, 5 Support team and 6 Salaries, the room is 1 and
    // the discussion 2. The g2 in the settings is therefore Helpdesk.
    void SetUp() override {
        ASSERT_TRUE(start("guest_logins 2\nguest_login_private_talks g2\n"));
        // The entry holds Cid's server, user id, flags and name. The second 1 in the flags decides
        // whether he may know of the group: with 011 he is told of Works council, with 010 he is
        // not told of Family.
        for (const char* name : {"Family", "Helpdesk"}) save(bob, name, {{"mv_1", "1:3:010000000:Cid"}});
        save(ann, "Chess club", {{"mv_1", "1:3:011000000:Cid"}, {"non_members_can_find", "on"}});
        save(bob, "Works council", {{"mv_1", "1:3:011000000:Cid"}});
        save(ann, "Support team", {{"mv_1", "1:3:011000000:Cid"}});
        save(ann, "Salaries", {{"mv_1", "1:3:010000000:Cid"}});
        bob.send("r_newchat", {{"title", "Hideout"}, {"isprivate", "on"}});
        bob.send("r_newgroup", {{"title", "Diary"}, {"isprivate", "on"}});
    }

    static void save(test_user& owner, const char* name, form_fields fields) {
        fields.insert(fields.end(), {{"ugid", "0"}, {"ugroup_name", name}});
        EXPECT_HAS(owner.send("cmd_ugroup_save", fields).body, "result success");
    }
};

TEST_F(Titles, OfAUserGroupAreForThoseWhoMayKnowOfIt) {
    // Sends each command with the bare number and returns those whose answer holds the group's
    // name or that of its member Cid, each after a space. An empty result means that the reader
    // learned neither.
    const auto told = [](test_user& reader, const char* ugid, const std::string& name) {
        const road roads[] = {
            {"u_talk", {{"ugid", ugid}}},
            {"r_newchat", {{"is_ugroup", "1"}, {"ugroup", ugid}, {"title", "x"}}},
            {"r_newgroup", {{"is_ugroup", "1"}, {"ugroup", ugid}, {"title", "y"}}},
            {"cmd_get_ugroup", {{"ugid", ugid}}},
            {"cmd_ugroup_send", {{"uhid", "1"}, {"ugid", ugid}}},
            {"cmd_ugroup_join", {{"hid", "1"}, {"ugid", ugid}}},
        };
        std::string commands;
        for (const auto& [command, fields] : roads) {
            const std::string page = reader.send(command, fields).body;
            if (contains(page, name) || contains(page, "Cid")) commands += std::string(" ") + command;
        }
        return commands;
    };
    // One of the roads asks to join, so the list of members is compared before and after to show
    // that nobody got in.
    const std::string members = server.read("ugroups/u0xxxx/u0xx/1/members.txt");
    EXPECT_EQ(told(dan, "1", "Family"), "");
    EXPECT_EQ(told(cid, "1", "Family"), "") << "he receives what is sent to it, and is not to know why";
    EXPECT_EQ(server.read("ugroups/u0xxxx/u0xx/1/members.txt"), members);
    EXPECT_EQ(told(dan, "2", "Helpdesk"), " u_talk r_newchat r_newgroup") << "it answers whoever asks for support";
    EXPECT_EQ(told(dan, "3", "Chess club"), " u_talk r_newchat r_newgroup cmd_get_ugroup cmd_ugroup_join");

    EXPECT_EQ(told(dan, "4", "Works council"), "") << "only its members know of it";
    EXPECT_HAS(told(cid, "4", "Works council"), "u_talk");

    const auto support_page = [&](const char* target) {
        return server.get(std::string("/parlevo?cmd_guest_talk=") + target).body;
    };
    // Bob's groups answer visitors only if the setting names them, as it does g2 but not g1 and
    // g4. Ann's g3 and g5 need no setting. Her g6 differs from g5 only in Cid's flags, 010 instead
    // of 011, and stays hidden.
    EXPECT_HAS(support_page("g1"), "This link leads to nobody");
    EXPECT_HAS(support_page("g2"), "Talk to Helpdesk");
    EXPECT_HAS(support_page("g3"), "Talk to Chess club");
    EXPECT_HAS(support_page("g4"), "This link leads to nobody");
    EXPECT_HAS(support_page("g5"), "Talk to Support team") << "its link is the administrator's";
    EXPECT_HAS(support_page("g6"), "This link leads to nobody");

    ann.version.clear();
    ASSERT_TRUE(ann.login());
    const std::string page = ann.get("cmd=cmd_admin_online_support_setup").body;
    const size_t start = page.find("<datalist id=\"answerers\">");
    ASSERT_NE(start, page.npos);
    // The search is narrowed to the list of suggestions, as a name elsewhere on the page would
    // prove nothing.
    const std::string offered = page.substr(start, page.find("</datalist>", start) - start);
    for (const char* name : {"Helpdesk", "Chess club", "Support team"}) EXPECT_HAS(offered, name);
    for (const char* name : {"Family", "Works council", "Salaries"}) EXPECT_LACKS(offered, name);
}

TEST_F(Titles, OfARoomOrDiscussionAreForThoseWhoMayEnter) {
    for (const auto& [gid, title] : {std::pair("1", "Hideout"), std::pair("2", "Diary")}) {
        for (test_user* reader : {&dan, &cid, &bob}) {
            reader->send("save_chat_transcript", {{"hid", "1"}, {"gid", gid}, {"msg", "what was said"}});
            // Each reader saves one transcript for each title, so the message has the same number
            // as gid. The conversion works for a single digit only.
            const std::string list = reader->send("cmd_messages").body + message_of(*reader, gid[0] - '0');
            EXPECT_HAS(list, "what was said");
            // Everybody gets his own words stored, but the title is added only for Bob, who may
            // enter.
            EXPECT_EQ(contains(list, title), reader == &bob) << title << " for " << reader->name;
        }
    }
}

}  // namespace

// Permission groups, user fields, accounts and discussion groups, as the administrator changes them.
#include <filesystem>

#include "console_site.h"
#include "support/group_fixture.h"

namespace {

// A running server with two accounts and three discussion groups. Ann joins first and has uid 1,
// which the console treats as the administrator's, and bob has uid 2. The helpers send a console
// page's form back with some fields changed, the way a browser would.
class People : public console_site {
protected:
    void SetUp() override {
        // The groups have to be on disk before the base class sets up the server that reads them.
        write_groups(server.dir(),
                     {test_group(1, "a.b First"), test_group(2, "a.c Second"), test_group(3, " Lounge", {})});
        console_site::SetUp();
        ASSERT_TRUE(ann.join() && bob.join());
    }

    std::string save_groups(const form_fields& changes) const {
        return save("cmd_get_permissions", "cmd_set_permissions", changes);
    }
    std::string save_fields(const form_fields& changes) const {
        return save("cmd_admin_user_fields", "cmd_admin_save_user_fields", changes);
    }
    // As the desktop client gets that group.
    std::string group(const std::string& name) const {
        // Cuts out the lines from the group's name to its pg_id. An unknown group gives an empty
        // text, which tests use to show that it is gone.
        const std::string lines = show("cmd=cmd_get_permissions&v1=2.9e");
        const size_t start = lines.find("pg " + name + "\r\n");
        return start == lines.npos ? "" : lines.substr(start, lines.find('\n', lines.find("pg_id", start)) - start);
    }

    test_user ann{server, "ann"}, bob{server, "bob"};
};

}  // namespace

TEST_F(People, AnUnchangedPageOfGroupsChangesNothingAndMakesNoGroup) {
    const std::string before = show("cmd=cmd_get_permissions&v1=2.9e");
    EXPECT_EQ(count_of(before, "\ncb "), 24);
    EXPECT_TRUE(contains(group("Create New Permission Group"), "pg_quota 10 MB"));
    // Rows 0 to 4 are the groups that exist, and row 5 is the blank one for a new group. Without a
    // name it makes no group, even with its default box ticked, and the made-up f_deleted field
    // must have no effect.
    EXPECT_TRUE(contains(save_groups({{"c_default_5", "on"}, {"c_f_deleted_0", "on"}}),
                         "Permission Groups Successfully Saved"));
    EXPECT_EQ(show("cmd=cmd_get_permissions&v1=2.9e"), before);
}

TEST_F(People, ANewGroupGivesItsRightsAndTheLastDefaultWins) {
    // The blank row has a name now and becomes group 6. Two rows are marked as default, and the
    // later one wins, so Standard Users loses the mark.
    save_groups(
        {{"c_name_5", "Quiet"}, {"c_quota_5", "1 MB"}, {"c_f_disable_todo_feature_5", "on"}, {"c_default_5", "on"}});
    for (const char* line :
         {"pg_default 1", "pg_default2 0", "pg_quota 1 MB", "f_disable_todo_feature 1", "f_root 0", "pg_id 6"})
        EXPECT_TRUE(contains(group("Quiet"), line)) << line;
    EXPECT_TRUE(contains(group("Standard Users"), "pg_default 0"));

    // Bob sees the to-do list before and not after, which shows that the right of his new group
    // takes effect at once.
    EXPECT_TRUE(contains(bob.get("cmd=quick_menu").body, "To-do"));
    const std::string saved = save("admin_user_modify&uid=2", "r_setuser", {{"permissions", "6"}});
    EXPECT_TRUE(contains(saved, "User details saved"));
    EXPECT_FALSE(contains(bob.get("cmd=quick_menu").body, "To-do"));

    save_groups({{"c_delete_5", "on"}});
    EXPECT_EQ(group("Quiet"), "");
    // The deleted group was the default, and no other group takes over the mark by itself.
    EXPECT_FALSE(contains(show("cmd=cmd_get_permissions&v1=2.9e"), "pg_default 1"));
}

TEST_F(People, TheUsersOfADeletedGroupDoNotGetTheRightsOfTheNextNewOne) {
    save_groups({{"c_name_5", "Trainees"}});
    ASSERT_TRUE(contains(save("admin_user_modify&uid=2", "r_setuser", {{"permissions", "6"}}), "User details saved"));
    save_groups({{"c_delete_5", "on"}});
    // The restart matters: the highest number given out has to outlast it, even though the group
    // that had it is gone.
    server.stop();
    ASSERT_TRUE(server.start());
    save_groups({{"c_name_5", "Operators"}, {"c_f_root_5", "on"}});
    // Bob's account still says 6. If the new group got that number again, he would become an
    // administrator without anybody having chosen that.
    EXPECT_TRUE(contains(group("Operators"), "pg_id 7"));
    // A new session, so that his rights are worked out from the groups as they are now.
    ASSERT_TRUE(bob.login());
    EXPECT_TRUE(contains(bob.get("cmd=cmd_main_config").body, "You must be an administrator"));
}

TEST_F(People, AQuotaThatWouldBeMisreadIsRefusedWhereverItIsGiven) {
    const std::string before = show("cmd=cmd_get_permissions&v1=2.9e");
    const std::string settings = server.read("parlevosvr.ini");
    // The same quota goes through three different forms. Each also has a harmless change where it
    // can, and the comparison below shows that a refused form saves none of it.
    for (const char* quota : {"viel", "100", "1.5 MB"}) {
        const std::string expected =
            std::string("can't be &quot;") + quota + "&quot;: write a whole number and KB, MB or GB";
        EXPECT_TRUE(contains(save_groups({{"c_name_0", "Lost"}, {"c_quota_0", quota}}), expected));
        EXPECT_TRUE(contains(save("cmd_quick_config", "cmd_quick_config_save",
                                  {{"local_name", "Lost"}, {"default_permission_quota", quota}}),
                             expected));
        EXPECT_TRUE(contains(save_fields({{"default_quota", quota}}), expected));
    }
    EXPECT_EQ(show("cmd=cmd_get_permissions&v1=2.9e"), before);
    EXPECT_EQ(server.read("parlevosvr.ini"), settings);

    // Without any group each account has a quota of its own.
    form_fields deletions = {{"c_quota_0", "100"}};
    // Ticks all five groups for deletion. The bad quota in row 0 no longer matters, because a row
    // that goes away is not checked.
    for (int row = 0; row < 5; row++) deletions.emplace_back("c_delete_" + std::to_string(row), "on");
    EXPECT_TRUE(contains(save_groups(deletions), "Successfully Saved"));
    for (const auto& [quota, answer] : {std::pair{"100", "can't be &quot;100&quot;"}, {"100 MB", "User details saved"}})
        EXPECT_TRUE(contains(save("admin_user_modify&uid=2", "r_setuser", {{"quota", quota}}), answer)) << quota;
}

TEST_F(People, WhatCannotBeWrittenIsReportedAndNotInForce) {
    // A directory that is not empty takes the name of each temporary file, so neither list can be
    // written.
    for (const char* blocked : {"permission_groups.tmp/x", "user_fields.dat.tmp/x"})
        std::filesystem::create_directories(server.path(blocked));
    EXPECT_TRUE(save_groups({{"c_name_5", "Lost"}}).starts_with("-ERROR"));
    // The old values must stay in force in memory too, or the server would use settings that are
    // lost at the next start.
    EXPECT_EQ(group("Lost"), "");
    EXPECT_EQ(save_fields({{"name_email", "Lost"}}), "-ERROR Failed to save field changed\n");
    EXPECT_FALSE(contains(show("cmd=cmd_admin_user_fields"), "Lost"));
}

TEST_F(People, AFieldOfTheSitesOwnIsAskedForAndTheEssentialOnesStay) {
    // Reads the fields back from the form itself, so the comparison covers whatever the page would
    // send.
    const auto definitions = [&] { return form_of(show("cmd=cmd_admin_user_fields"), "cmd_admin_save_user_fields"); };
    const form_fields before = definitions();
    // Fields that a login depends on can't be switched off or turned into a choice, a usage out of
    // range is ignored, and f_deleted can't be reached through the form.
    save_fields({{"usage_user", "0"},
                 {"usage_pass", "0"},
                 {"usage_language", "2"},
                 {"change_user", "0"},
                 {"is_options_pass", "on"},
                 {"usage_email", "7"},
                 {"is_f_deleted", "1"},
                 {"change_f_deleted", "0"}});
    EXPECT_EQ(definitions(), before);
    EXPECT_TRUE(contains(server.read("user_fields.dat"), "pass_is_options 0\n"));
    EXPECT_TRUE(contains(server.read("user_fields.dat"), "language_is_options 1\n"));

    // One of the spare fields becomes the site's own. Its name holds a tag, which the sign-up page
    // has to encode, and the space before Cellar is cut off, as the option below shows.
    const std::string page = save_fields({{"name_custom0", "Floor <b>"},
                                          {"usage_custom0", "2"},
                                          {"is_options_custom0", "on"},
                                          {"options_custom0", "Choose, Cellar,Attic"},
                                          {"default_f_broadcast", "on"}});
    EXPECT_TRUE(contains(page, "User Fields Successfully Saved"));
    EXPECT_TRUE(contains(server.read("user_fields.dat"), "f_broadcast_default 1\n"));
    const std::string sign_up = server.get("/parlevo?cmd=cmd_newuser").body;
    EXPECT_TRUE(contains(sign_up, "Floor &lt;b&gt;") && contains(sign_up, "<option value=\"Cellar\">"));
}

TEST_F(People, FieldsHaveTheSitesWordsAndTheClientsCommandsTheirOwn) {
    server.set("english_replace_words \"groups\"->\"discussions\"");
    ASSERT_TRUE(server.reload());
    const std::string fields = show("cmd=cmd_admin_user_fields");
    // The label shows the site's word, but the input keeps the original. Otherwise saving the page
    // would store the replacement as the field's name.
    EXPECT_TRUE(contains(fields, "<strong>Create discussions</strong>") && contains(fields, "value=\"Create groups\""));
    EXPECT_TRUE(contains(show("cmd=cmd_manager_commands"), "(such as expiring old articles)"));
    EXPECT_TRUE(contains(show("cmd=cmd_manager_commands&v1=2.9e"), "(such as expiring old discussion articles)"));
}

TEST_F(People, AnAccountIsFoundChangedAndDeleted) {
    const std::string list = show("cmd=cmd_admin_user_manage");
    EXPECT_TRUE(contains(list, "admin?cmd=admin_user_modify&uid=2") && contains(list, "Standard Users (Admin)"));
    EXPECT_EQ(show("cmd=admin_user_modify&uid=9"), "-ERROR No such user\n");

    // Nothing is saved, yet the page comes back with what was typed, so the administrator need not
    // enter it again.
    const std::string refused =
        save("admin_user_modify&uid=2", "r_setuser", {{"email", "nonsense"}, {"name", "Typed"}});
    EXPECT_TRUE(contains(refused, "is not an e-mail address") && contains(refused, "value=\"Typed\""));

    // Uid 1 is ann, the administrator's own account, which stays.
    EXPECT_TRUE(
        contains(send({{"cmd", "r_delete_user"}, {"admin_user_modify", "1"}, {"uid", "1"}}), "cannot be deleted"));
    const std::string after = save("admin_user_modify&uid=2", "r_delete_user");
    EXPECT_TRUE(contains(after, "User account successfully deleted") && contains(after, "&uid=1\""));
    // Gone from the list is not enough: the login has to fail as well.
    EXPECT_FALSE(contains(after, "&uid=2\"") || bob.login());
}

// Such requests are parked and resumed, and must then still be the console's.
TEST_F(People, WorkOnManyUsersIsAnsweredAsTheConsoles) {
    ASSERT_TRUE(
        contains(send({{"cmd", "cmd_add_users"}, {"num_to_add", "5000"}, {"base_name", "many"}}), "Created 5000"));
    const std::string list = show("cmd=cmd_admin_user_manage");
    // The search form and the menu must lead back to the console's own address, also after the
    // request was resumed.
    EXPECT_TRUE(contains(list, "role=\"search\" action=\"/admin\"") &&
                contains(list, "href=\"/admin?&amp;cmd=cmd_slaves\""));
    EXPECT_TRUE(contains(list, "admin?cmd=r_search_user_down"));

    // Row 2 is Restricted Users. Making it the default changes nobody yet; the next command gives
    // it to all accounts, which are the 5,000 new ones, ann and bob.
    save_groups({{"c_default_2", "on"}});
    EXPECT_EQ(send({{"cmd", "cmd_default_permissions"}}), "+OK Done\n");
    EXPECT_EQ(count_of(show("cmd=cmd_list_users"), "Restricted Users"), 5002);
}

TEST_F(People, OnlyTheTickedGroupsOfThisServerAreDeleted) {
    // Row 1 is deleted. Row 2 belongs to another host and is passed over without counting as a
    // failure. Row 3 has no tick. Row 4 names a group that does not exist and is the one failure.
    const std::string page = send({{"cmd", "delete_groups"},
                                   {"cmd_admin_groups", "1"},
                                   {"c_i_1", "on"},
                                   {"c_hid_1", "1"},
                                   {"c_gid_1", "1"},
                                   {"c_i_2", "on"},
                                   {"c_hid_2", "2"},
                                   {"c_gid_2", "2"},
                                   {"c_hid_3", "1"},
                                   {"c_gid_3", "3"},
                                   {"c_i_4", "on"},
                                   {"c_hid_4", "1"},
                                   {"c_gid_4", "44"}});
    EXPECT_TRUE(contains(page, "Deleted 1 group(s). Failed to delete 1 group(s)"));
    EXPECT_TRUE(!contains(page, "First") && contains(page, "Second") && contains(page, "Lounge"));
    // The same group once more, to show that deleting what is gone is reported and not taken for a
    // success.
    EXPECT_TRUE(contains(send({{"cmd", "cmd_admin_delete_group"}, {"gid", "1"}}), "Group deletion failed"));
}

// Making and finding groups; subscriptions, members and files.
#include "discussion_pages/group_site.h"
#include "support/group_fixture.h"
#include "support/test_network.h"

namespace {

TEST(GroupForm, RefusesWhatCannotBeAndGivesBackWhatWasTyped) {
    group_site site;
    // Written before the start, so that the server finds it. Number 7 being taken, the first group
    // made below gets 8. The stored title begins with a blank and still collides with a typed
    // "Lounge".
    write_groups(site.server.dir(), {test_group(7, " Lounge", {group_flag::ispersistent})});
    ASSERT_TRUE(site.start());
    // The title in fields comes behind "Chess" and so wins. The page puts the outcome, the title
    // and the two boxes into one string, which shows both the refusal and what the form gives
    // back.
    const auto save = [&](test_user& user, const form_fields& fields) {
        return site.probe(user, "r_newgroup", form_fields{{"title", "Chess"}} + fields,
                          "||msg||||error||/||title||/||isworld||||isprivate||");
    };
    // The order matters, as the cases share one server: the fourth makes group 8 and the fifth
    // renames that group to "Go". Bob's wish for isworld in the fourth comes back unticked, while
    // isprivate in the fifth comes back as "checked".
    const std::pair<form_fields, const char*> cases[] = {
        {{{"ispull", "on"}, {"isprivate", "on"}}, "Must specify a news group name/Chess/checked"},
        {{{"usenet", "club chess"}}, "News group/email name is invalid. It must contain no spaces/Chess/"},
        {{{"title", "Lounge"}}, "Sorry, that group name already exists/Lounge/"},
        {{{"gid", "0"}, {"isworld", "on"}, {"usenet", "club.chess"}}, "The group has been created./Chess/"},
        {{{"gid", "8"}, {"title", "Go"}, {"isprivate", "on"}}, "The group has been changed./Go/checked"},
        {{{"gid", "7"}}, "You don't have permission to modify this group"},
    };
    for (const auto& [fields, shown] : cases) EXPECT_EQ(save(site.bob, fields), shown);
    // Ann may change groups that are not hers, so this answer is not about permission, as bob's
    // was for the same number 7.
    for (const char* gid : {"7", "99"})
        EXPECT_EQ(save(site.ann, {{"gid", gid}}), "Failed to get group details") << "a room, and nothing";
    // "Go" is taken since the fifth case above. A desktop client gets the same refusal as lines of
    // result and message.
    EXPECT_EQ(site.dan.send("r_newgroup", {{"title", "Go"}}).body,
              "result failure\r\nmessage Group changes failed - Sorry, that group name already exists\r\n");
    // A title without a gid makes the members page create the group first. Its maker is then the
    // one member in it, with the mod box ticked.
    EXPECT_EQ(site.probe(site.bob, "r_members", {{"title", "By its members"}},
                         "||group||:||begin_line||||user_display||||c_mod_checked||||end_line||"),
              "By its members:Bobchecked");
}

TEST(GroupForm, KeepsTheRestrictionToAUserGroup) {
    group_site site;
    ASSERT_TRUE(site.start());
    // A ugid of 0 makes a new user group, which becomes number 1; hence "1 (Sales)" below. It is
    // saved without members, so bob is outside it.
    site.dan.send("cmd_ugroup_save", {{"ugid", "0"}, {"ugroup_name", "Sales"}});
    const form_fields restricted{{"is_ugroup", "1"}, {"ugroup", "1 (Sales)"}};
    const std::string selected = "<option selected value=\"1 (Sales)\">";
    // The empty title is what gets refused. The form that comes back must still have the user
    // group selected, or a second try would make an unrestricted group.
    EXPECT_HAS(site.ann.send("r_newgroup", restricted + form_fields{{"title", ""}}).body, selected)
        << "after a refusal";
    const std::string gid = site.create(site.ann, "Figures", restricted);
    EXPECT_HAS(site.ann.send("cmd_group_mod", {{"gid", gid}}).body, selected);
    EXPECT_EQ(site.listed(site.bob, gid), "You aren't allowed to enter that group");
    // Neither is_ugroup nor ugroup is sent. If their absence were read as "no restriction", a mere
    // change of title would open the group to bob.
    site.ann.send("r_newgroup", {{"gid", gid}, {"title", "Sums"}});
    EXPECT_EQ(site.listed(site.bob, gid), "You aren't allowed to enter that group") << "a form without that choice";
}

TEST(GroupSearch, SortsFiltersAndPages) {
    // Bob can see four of the five groups, so a page of three leaves exactly one for the second
    // page.
    group_site site("search_page_size 3\n");
    // Capitals and small letters are mixed because sorting by name must ignore case: Apple,
    // banana, Cherry is "3 1 2". Group 5 is private and has "talk" in its title, so a search for
    // that word would betray it to bob.
    std::vector<gdat> groups{test_group(1, " banana talk"),
                             test_group(2, " Cherry talk", {group_flag::isgroup, group_flag::ismusic}),
                             test_group(3, " Apple"), test_group(4, " Date room", {group_flag::ispersistent}),
                             test_group(5, " Hidden talk", {group_flag::isgroup, group_flag::isprivate})};
    // Groups 1 and 3 share a time to fix the order of equals: newest first gives 2 3 1, oldest
    // first gives 4 1 3.
    groups[0].last_post = groups[2].last_post = 1000;
    groups[1].last_post = 2000;
    // Counts equal to the group's number make the order by count predictable: sort_by 9 gives 4 3
    // 2 and leaves 1 for the next page.
    for (gdat& each : groups) each.tot = each.max = each.gid;
    write_groups(site.server.dir(), groups);
    ASSERT_TRUE(site.start());

    // "<" says that something comes before the page, ">" that something follows. Going up from 2,
    // less than a whole page, lands on the first page again. The from of 2147483647 is the largest
    // int, to which a page size cannot be added without overflow; the answer is an empty page with
    // a way back.
    const struct {
        const char* command;
        form_fields fields;
        const char* found;
    } cases[] = {
        {"r_search_group", {}, "2 3 1 >"},
        {"r_search_down", {}, "<4 "},
        {"r_search_up", {{"from", "2"}}, "2 3 1 >"},
        {"r_search_down", {{"from", "2147483647"}}, "<"},
        {"r_search_group", {{"sort_by", "1"}}, "4 1 3 >"},
        {"r_search_group", {{"default_sort_by", "2"}}, "3 1 2 >"},
        {"r_search_group", {{"sort_by", "9"}}, "4 3 2 >"},
        {"r_search_group", {{"words", "talk"}}, "2 1 "},
        {"r_search_group", {{"words", "talk cherry"}, {"ismatchall", "on"}}, "2 "},
        {"r_search_group", {{"ismusic", "on"}}, "2 "},
        {"r_search_group", {{"chats_only", "on"}}, "4 "},
    };
    const std::string page =
        "||ifdef||isless||<||endif||||begin_line||||group_gid|| ||end_line||||ifdef||ismore||>||endif||";
    for (const auto& each : cases)
        EXPECT_EQ(site.probe(site.bob, each.command, each.fields, page), each.found)
            << each.command << " " << form_text(each.fields);
    // The administrator finds the private group that was kept from bob.
    EXPECT_EQ(site.probe(site.ann, "r_search_group", {{"words", "hidden"}}, page), "5 ");
}

TEST(GroupSearch, GoesOnInTurnsAndKeepsWhatThePageIsToSay) {
    group_site site("direct_discussion_group_access true\n");
    std::vector<gdat> groups;
    // The one group bob may see lies behind 9,999 that he may not. A search that gave up after a
    // fixed number of groups would show him an empty page.
    for (int gid = 1; gid < 10'000; gid++)
        groups.push_back(test_group(gid, " Closed", {group_flag::isgroup, group_flag::isprivate}));
    groups.push_back(test_group(10'000, " Open"));
    write_groups(site.server.dir(), groups);
    ASSERT_TRUE(site.start());
    EXPECT_EQ(site.probe(site.bob, "r_search_group", {}, "||begin_line||||group_gid|| ||end_line||"), "10000 ");
    // Fetched without a login: the long search must still end in the open group's link, and the
    // page must still know that its reader has to be offered "Log in".
    const std::string forums = site.server.get("/forums").body;
    EXPECT_HAS(forums, "href=\"/forums/10000\"");
    EXPECT_HAS(forums, "Log in");
    // No group is ticked, so none is deleted. The message about that is settled before the list is
    // searched, and has to be on the page together with the list.
    const std::string managed = site.ann.send("delete_groups", {{"cmd_admin_groups", "1"}, {"words", "Open"}}).body;
    EXPECT_HAS(managed, "Deleted 0 group(s)");
    EXPECT_HAS(managed, "gid=10000");
}

TEST(Subscriptions, CountWhatIsNewUntilHeEntersAndTellTheFrame) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string zoo = site.create(site.ann, "zoo"), art = site.create(site.ann, "Art");
    // Gives name=count for each line, with "checked" behind it if messages are on. Groups with
    // news come first, then the names without regard to case, which is why zoo stands before Art
    // at one time and behind it at another.
    const auto subscribed = [&] {
        return site.probe(site.bob, "cmd_list_groups", {},
                          "||begin_line||||group_name||=||group_new||||im_checked|| ||end_line3||");
    };
    // Asking changes the answer: the same news is told once, so the second call in a row below is
    // false. An extra call anywhere would upset the checks after it.
    const auto has_news = [&] { return contains(site.bob.send("r_popup_sub").body, "data-articles"); };
    // Opening zoo this way is what subscribes him to it; no other call does so before the first
    // count.
    site.bob.send("group_list", {{"gid", zoo}});
    // The rows begin at 3, as ticked rows of a longer list may. Group 9 does not exist and must
    // leave no line among his subscriptions.
    site.bob.send(
        "cmd_subscribe_groups",
        {{"c_i_3", "on"}, {"c_hid_3", "1"}, {"c_gid_3", art}, {"c_i_4", "on"}, {"c_hid_4", "1"}, {"c_gid_4", "9"}});
    // News in a group he has not subscribed to must not reach the frame.
    site.post(site.ann, site.create(site.ann, "Elsewhere"), "Not his");
    EXPECT_FALSE(has_news());
    site.post(site.ann, zoo, "Lions");
    EXPECT_TRUE(has_news());
    EXPECT_FALSE(has_news());
    // With rows_beside the list is fetched without counting as a visit, so zoo still has its one
    // new article. The next request is a real visit and brings the count to 0.
    site.bob.send("group_items", {{"gid", zoo}, {"rows_beside", "0"}});
    EXPECT_EQ(subscribed(), "zoo=1 Art=0 ");
    site.bob.send("group_items", {{"gid", zoo}, {"is_send_prefs", "1"}, {"send_im", "on"}});
    EXPECT_EQ(subscribed(), "Art=0 zoo=0checked ");
    // Row 0 drops Art. Row 1 keeps zoo but sends no box for messages, which turns them off:
    // "checked" is gone from the line afterwards.
    site.bob.send("cmd_sub_save", {{"c_i_0", "1"},
                                   {"c_hid_0", "1"},
                                   {"c_gid_0", art},
                                   {"c_delete_0", "on"},
                                   {"c_i_1", "1"},
                                   {"c_hid_1", "1"},
                                   {"c_gid_1", zoo}});
    EXPECT_EQ(subscribed(), "zoo=0 ");

    // Without the search for groups he could not find any to subscribe to, so his list now has
    // whatever he may enter: Elsewhere with its one article, and Art again although he left it.
    // The private group stays out.
    site.server.set("show_find_groups false\n");
    ASSERT_TRUE(site.server.reload());
    site.create(site.ann, "Closed", {{"isprivate", "on"}});
    EXPECT_EQ(subscribed(), "Elsewhere=1 Art=0 zoo=0 ");
}

TEST(Subscriptions, TheClientsLineGrowsWithItsVersion) {
    group_site site("win_version_required 1.0a\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "Chess", {{"usenet", "club.chess"}});
    EXPECT_HAS(site.dan.send("cmd_sub_set", {{"hid", "1"}, {"gid", gid}, {"im", "1"}, {"auto_open", "1"}}).body,
               "Change OK");
    // The line has 7 numbers for 1.1r, 11 for 2.4b and 13 for 2.6b. A client reads them by
    // position, so one too many or too few would shift the name behind them.
    const std::pair<const char*, const char*> cases[] = {
        {"1.1r", "0:1:1:0:0:0:0:"}, {"2.4b", "0:1:1:0:1:0:0:0:0:0:0:"}, {"2.6b", "0:1:1:0:0:1:1:0:0:0:0:0:0:"}};
    for (const auto& [version, numbers] : cases) {
        site.dan.version = version;
        // The fields are parted by a backslash and a c; colons are easier to read here. The search
        // text runs from one line end to the next, so a surplus field cannot slip through.
        const std::string line = str_replace(site.dan.send("cmd_sub_data").body, "\\c", ":");
        EXPECT_HAS(line, std::string("\r\ngroup ") + numbers + "Chess (club.chess):\r\n");
    }
}

TEST(Subscriptions, ANewNameDoesNotOpenAGroupThatHasBeenClosed) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "Club");
    // He has to enter while the group is open: that gives him the subscription which the change of
    // name later carries along.
    site.bob.send("group_items", {{"gid", gid}});
    // With a gid among the options, create changes that group instead of making one.
    site.create(site.ann, "Club", {{"gid", gid}, {"isprivate", "on"}});
    site.bob.send("r_setuser", {{"display", "Robert"}, {"email", "robert@test.example"}});
    // Makes sure that the new name was taken; otherwise the refusal below would prove nothing.
    EXPECT_HAS(site.bob.send("quick_menu").body, "Robert");
    EXPECT_EQ(site.listed(site.bob, gid), "You aren't allowed to enter that group");
}

TEST(Members, NobodyGivesOrTakesMoreThanHeHas) {
    group_site site("members_page_size 2\n");
    ASSERT_TRUE(site.start());
    site.bob.send("r_setuser", {{"display", "Bob"}, {"email", "bob@test.example"}});
    const std::string gid = site.create(site.bob, "Club");
    // Asked by dan, whose client gets one gmem line per member. It starts with the server's and
    // the user's number, so "1:2:" is bob.
    const auto members = [&](const form_fields& fields = {}) {
        return site.dan.send("r_members", form_fields{{"gid", gid}} + fields).body;
    };
    const std::string owner = "result success\r\ngmem 1:2:Bob::bob:0:0:1:1:1:1:0:0:\r\n";
    site.set_member(site.bob, gid, site.cid, {"add", "post"});

    // Cid may add members but not ban. That this did nothing shows in bob's line, which is the
    // same as before.
    site.set_member(site.cid, gid, site.bob, {"ban"});
    // Cid has neither mod nor moderate, so he cannot hand them on: dan's line has 0 in places
    // where the owner's has 1.
    site.set_member(site.cid, gid, site.dan, {"post", "mod", "moderate", "im", "auto_open"});
    // Two members fill a page, and pages count from 0, so dan stands alone on page 1. For page
    // 2147483647 the page times its size no longer fits an int; the list is then empty.
    EXPECT_EQ(members(), owner + "gmem 1:3:cid::cid:0:0:1:1:0:0:0:0:\r\nnext_page 1\r\n");
    EXPECT_EQ(members({{"page_num", "1"}}), "result success\r\ngmem 1:4:dan::dan:0:0:1:0:0:0:1:0:\r\n");
    EXPECT_EQ(members({{"page_num", "2147483647"}}), "result success\r\n");
    // One matching word is enough, in either case of letter: "B" is found in Bob. With match_all
    // the "zzz" must be found too, and nobody is left.
    EXPECT_EQ(members({{"search_for", "B zzz"}}), owner);
    EXPECT_EQ(members({{"search_for", "B zzz"}, {"match_all", "on"}}), "result success\r\n");
    EXPECT_HAS(site.cid.send("r_members", {{"gid", gid}}).body, "bob@");
    // Anybody can put him into a group of his own, and must not learn from it what he hides.
    site.bob.send("r_setuser", {{"display", "Bob"}, {"details_visible", "4"}});
    EXPECT_LACKS(site.cid.send("r_members", {{"gid", gid}}).body, "bob@");
    site.dan.send(
        "cmd_ugroup_save",
        {{"ugid", "0"}, {"ugroup_name", "Team"}, {"mv_1", "1:4:011111111:dan"}, {"mv_2", "1:2:010000000:Bob"}});
    // The line ends behind the login name, with no address, although dan made this user group
    // himself.
    EXPECT_HAS(site.dan.send("get_ugroup_members", {{"ugid", "1"}}).body, "member 1:2:Bob::bob\r\n");

    // One who may change the group is safe from the boxes too, even without the right to add members.
    site.set_member(site.bob, gid, site.dan, {"mod"});
    for (const char* box : {"ban", "del"})
        EXPECT_HAS(site.set_member(site.cid, gid, site.dan, {box}), "You can't ban group administrators");
    // A second command leads to the same ban, so the rule has to hold there as well as for the
    // boxes.
    EXPECT_HAS(site.cid.send("group_ban_user", {{"gid", gid}, {"user_hid", "1"}, {"user_uid", "4"}}).body,
               "You can't ban group administrators");
    // The row names a user of server 2, while the members here belong to server 1.
    EXPECT_HAS(
        site.bob.send("r_members_adding", {{"gid", gid}, {"c_i_0", "1"}, {"c_hid_0", "2"}, {"c_uid_0", "1"}}).body,
        "You can't add non-local users");
}

TEST(Members, WhoAreNobodyHaveNoAddress) {
    // The test looks at the queue of outgoing mail, so nothing has to accept mail at that port.
    group_site site("smtp_host 127.0.0.1:9\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.bob, "Offers");
    form_fields rows{{"gid", gid}};
    // Three rows that differ in the user's number, and each asks for mail to its own address, a0
    // to a2. Row 1 names user 1000, whom nobody is: four have joined.
    for (const auto& [row, uid] : {std::pair("0", "-3"), {"1", "1000"}, {"2", "-10"}})
        for (const auto& [name, value] : {std::pair("c_i_", "1"), {"c_hid_", "1"}, {"c_uid_", uid}, {"c_email_", "on"}})
            rows.emplace_back(std::string(name) + row, value);
    for (const char* row : {"0", "1", "2"})
        rows.emplace_back(std::string("c_user_email_") + row, std::string("a") + row + "@far.example");
    site.bob.send("r_members_set", rows);
    EXPECT_EQ(site.post(site.bob, gid, "Buy now"), "1");
    // The wait comes first because the mail is queued after the answer. Once a0 is there, the lack
    // of a1 and a2 means something.
    ASSERT_TRUE(site.server.wait_for("work/email.que", "a0@far.example"));  // a contact's, who can be a member
    EXPECT_LACKS(site.server.read("work/email.que"), "a1@far.example");
    EXPECT_LACKS(site.server.read("work/email.que"), "a2@far.example");
}

TEST(Members, AreAddedFromTheSearchForUsersAndRemovedAgain) {
    group_site site;
    ASSERT_TRUE(site.start());
    // These options leave out defaultpost, so cid's right to post would have to come from his
    // membership.
    const std::string gid = site.create(site.bob, "Club", {{"isprivate", "on"}});
    const auto has_it = [&] { return contains(site.cid.send("cmd_list_groups").body, "Club"); };
    EXPECT_HAS(site.bob.send("cmd_members_add", {{"gid", gid}}).body, "name=\"add_members\"");
    // The search page for users doubles as the form that adds them: with add_members and a gid,
    // the ticked rows become members. User 3 is cid.
    site.bob.send("r_search_user", {{"gid", gid},
                                    {"add_members", "true"},
                                    {"c_i_1", "on"},
                                    {"c_hid_1", "1"},
                                    {"c_uid_1", "3"},
                                    {"c_display_1", "cid"}});
    EXPECT_TRUE(has_it());
    // An empty list, not a refusal: he may enter now. Being added gave him no right to post, as
    // the next line shows.
    EXPECT_EQ(site.listed(site.cid, gid), "");
    EXPECT_EQ(site.post(site.cid, gid, "Hello"), "You aren't allowed to post to this group");
    site.set_member(site.bob, gid, site.cid, {"del"});
    EXPECT_FALSE(has_it());
    EXPECT_EQ(site.listed(site.cid, gid), "You aren't allowed to enter that group");
}

TEST(Files, AreListedNewestFirstAndDeletedByWhoeverBroughtThem) {
    group_site site("group_page_size 2\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    // Bob's files become 1 and 2, cid's becomes 3. Names are numbered per upload, so file 3 is
    // called file1.txt just like file 1.
    site.post_files(site.bob, gid, {"AAA", "BBB"});
    site.post_files(site.cid, gid, {"CCC"});
    // An x marks what bob may delete. "3 2x >" reads: cid's file, bob's second file, and more to
    // come.
    const auto files = [&](const char* command, const form_fields& fields) {
        return site.probe(
            site.bob, command, form_fields{{"gid", gid}} + fields,
            "||ifdef||isless||<||endif||||begin_line||||rec_num||||ifdef||delete_ref||x||endif|| ||end_line||||ifdef||ismore||>||endif||");
    };
    EXPECT_EQ(files("r_files_search", {}), "3 2x >");
    EXPECT_EQ(files("r_files_down", {}), "<1x ");
    EXPECT_EQ(files("r_files_up", {{"page_top", "1"}}), "3 2x >");
    // The words may be found in different places, the author and the file's name. "bob" leaves out
    // file 3 and "file1" leaves out file 2.
    EXPECT_EQ(files("r_files_search", {{"search_string", "bob file1"}, {"ismatchall", "on"}}), "1x ");
    // The group's own page can list files too. Starting at 2 it leaves out file 3.
    EXPECT_EQ(site.probe(site.bob, "group_items", {{"gid", gid}, {"isfiles", "1"}, {"page_top", "2"}},
                         "||begin_line||||fname|| ||end_line||"),
              "file2.txt file1.txt ");
    EXPECT_HAS(site.bob.send("cmd_delete_file", {{"gid", gid}, {"fid", "2"}}).body, "File successfully deleted");
    // Numbers are not given anew after a deletion, and with two files left there is no further
    // page.
    EXPECT_EQ(files("r_files_search", {}), "3 1x ");
}

TEST(Files, AndSubscriptionsEndWithTheFeatureButHeMayStillLeave) {
    group_site site("direct_discussion_group_access true\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.bob, "General");
    site.post_files(site.bob, gid, {"ABCDE"});
    const form_fields file{{"gid", gid}, {"fid", "1"}}, group{{"hid", "1"}, {"gid", gid}};
    // True only if both ways work, the member's command and the direct address without a login. A
    // false could come from the first alone, so the direct address is checked again by itself
    // after the reload.
    const auto has_file = [&] {
        return contains(site.bob.send("cmd_read_file", file).body, "ABCDE") &&
               contains(site.server.get("/files/" + gid + "/1").body, "ABCDE");
    };
    EXPECT_TRUE(has_file());
    site.server.set("use_discussions false\n");
    ASSERT_TRUE(site.server.reload());
    EXPECT_FALSE(has_file());
    EXPECT_LACKS(site.server.get("/files/" + gid + "/1").body, "ABCDE");
    EXPECT_HAS(site.bob.send("cmd_delete_file", file).body, "aren't allowed to delete");
    EXPECT_HAS(site.bob.send("cmd_sub_set", group).body, "aren't allowed to subscribe");
    // Leaving is the one request of the three that still succeeds.
    EXPECT_HAS(site.bob.send("cmd_sub_set", group + form_fields{{"del", "1"}}).body, "Change OK");
}

TEST(OtherServers, AUserFindsAWorldWideGroupAtHomeAndWritesInIt) {
    test_network servers(1);
    ASSERT_TRUE(servers.start());
    test_user ann(servers[1], "ann"), bob(servers[2], "bob");
    ASSERT_TRUE(ann.join() && bob.join());
    ann.send("r_newgroup", {{"title", "Everywhere"}, {"isworld", "on"}, {"defaultpost", "on"}});
    // What bob's own server lists must lead to the port of ann's server, with the group's number
    // there.
    const std::string link = ":" + std::to_string(servers[1].port) + "/parlevo?cmd=group_items&gid=1&hid=1&tok=2_";
    // The servers tell each other of groups in their own time, so the search is repeated until the
    // link turns up.
    ASSERT_TRUE(eventually([&] { return contains(bob.send("r_search_group").body, link); })) << bob.last.body;

    // From here on bob has two sides: visitor acts at ann's server, bob at his home.
    test_user visitor = bob.visiting(servers[1]);
    // With back=item the answer is a redirect, and following it must show the visitor his own
    // article.
    const std::string next =
        visitor.send("r_post", {{"gid", "1"}, {"subject", "From afar"}, {"message", "Hello there"}, {"back", "item"}})
            .header("Location");
    EXPECT_HAS(visitor.visit(next).body, "Hello there");
    EXPECT_HAS(visitor.send("group_items", {{"gid", "1"}}).body, "From afar");
    EXPECT_HAS(visitor.send("r_members", {{"title", "His own, away from home"}}).body, "You must be a ");
    // There are two articles now, and bob's home must report one as new: the one he has not seen
    // on his visit.
    ann.send("r_post", {{"gid", "1"}, {"subject", "Welcome"}});
    EXPECT_TRUE(eventually([&] {
        return contains(bob.send("cmd_list_groups", {{"discussions_only", "on"}}).body, ">1 new<");
    })) << bob.last.body;

    // He can leave it also when his own server has ceased to list it.
    const auto is_member = [&] { return contains(ann.send("r_members", {{"gid", "1"}}).body, "Bob"); };
    const form_fields group{{"hid", "1"}, {"gid", "1"}};
    bob.send("cmd_sub_set", group + form_fields{{"im", "1"}});
    EXPECT_TRUE(eventually(is_member)) << ann.last.body;
    // The form comes without isworld, which takes the group out of the world-wide list. Waiting
    // for the link to vanish matters: otherwise bob might leave while his server still knew the
    // group.
    ann.send("r_newgroup", {{"gid", "1"}, {"title", "Everywhere"}, {"defaultpost", "on"}});
    ASSERT_TRUE(eventually([&] { return !contains(bob.send("r_search_group").body, link); }));
    EXPECT_HAS(bob.send("cmd_sub_set", group + form_fields{{"del", "1"}}).body, "Change OK");
    EXPECT_TRUE(eventually([&] { return !is_member(); })) << ann.last.body;
}

}  // namespace

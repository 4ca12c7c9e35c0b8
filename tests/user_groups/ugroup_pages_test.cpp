// User groups through the server: saving, rights, joining, sending, and what other servers say.
#include <chrono>
#include <thread>

#include "messages/message_site.h"

namespace {

// Drives one server through its pages and compares the replies with the group, member and list
// files it writes. save() sends the form of a desktop client, members() and file_of() read what
// was stored, and write() sends a message to group 1. In the files the rights are one number, in
// which 1 is receiving, 2 seeing and 32 choosing to receive. Ann is the administrator, and the
// tests rely on the uids 1 to 4 for Ann, Bob, Cid and Dan.
class UserGroups : public testing::Test, protected message_site {
protected:
    void SetUp() override { ASSERT_TRUE(start() && dan.join()); }

    // Through a desktop client. A row is "uid:rights", in the order remove, receive, see, send, find, view members,
    // choose to receive, leave, change the group.
    std::string save(test_user& user, int ugid, const std::string& name, std::vector<std::string> rows,
                     form_fields more = {}) {
        // With ugid 0 a group is made, otherwise that one is changed. The v1 field gets a reply in
        // lines such as "result success", even for a user who is at a browser.
        more.insert(more.end(), {{"ugid", std::to_string(ugid)}, {"ugroup_name", name}, {"v1", desktop_client}});
        // The row "2:011000000" becomes the field mv_2:011000000 with the value 1:2:011000000:U2.
        // The names only need to differ from each other.
        for (const std::string& row : rows) more.emplace_back("mv_" + row, "1:" + row + ":U" + row.substr(0, 1));
        return user.send("cmd_ugroup_save", more).body;
    }
    std::string members(int ugid = 1) const {
        return server.read("ugroups/u0xxxx/u0xx/" + std::to_string(ugid) + "/members.txt");
    }
    // The uid comes from his last login, so he must have logged in before.
    std::string file_of(const test_user& user, const char* name = "ugroups.dat") const {
        return server.read("users/u0/" + std::to_string(user.uid) + "/" + name);
    }
    std::string write(test_user& from, const std::string& text) {
        return page_after(
            from, "u_send_message",
            {{"to_hid", "1"}, {"to_uid", "1"}, {"to_group", "1"}, {"to_display", "G"}, {"message", text}});
    }

    // The site is a base class, so its server exists before this user takes a reference to it.
    test_user dan{server, "dan"};
};

TEST_F(UserGroups, AreStoredAndToldToTheirMembers) {
    // The 1 in the reply is the number of the new group.
    EXPECT_HAS(save(ann, 0, "Sales", {"2:011000000"}), "result success\r\nmessage 1");
    // The lengths 24 and 13 are given because a plain literal would end at its first zero byte.
    // The name is filled up with zeros to 200 bytes, 5 + 195.
    const std::string numbers("\0\0\0\1\0\0\0\1\0\0\0\1\0\0\0\0\0\0\0\1\0\0\0\0", 24);
    EXPECT_EQ(server.read("ugroups.dat"), std::string("\0\0\0\3\0\0\0\xE0Sales", 13).append(195, '\0') + numbers);
    // Bob's 3 is receiving 1 and seeing 2. Ann's 8510 is even: whoever makes a group does not
    // receive from it unless she asks.
    EXPECT_EQ(members(), "5\n1:0:1:New Members\n1:1:8510:Ann\n1:2:3:U2\n");
    EXPECT_HAS(file_of(bob), "\n1|1|3|0|0|Sales\n");
    EXPECT_HAS(ann.send("cmd_get_ugroup", {{"ugid", "1"}, {"v1", desktop_client}}).body,
               "member 1:2:U2:bob\r\nmember_options 1:1:0:1:0:0:0:0:0:1:1:1:1\r\n");

    // A save without rows changes the name and leaves the members alone.
    save(ann, 1, "Trade", {});
    EXPECT_HAS(bob.send("cmd_ugroup_list").body, "Trade");
    EXPECT_HAS(save(ann, 1, "Trade", {}, {{"cmd_ugroup_save", "cmd_ugroup_delete"}}),
               "User Group Trade has been deleted");
    // The member file is gone, and Bob's list is back to its first line.
    EXPECT_EQ(file_of(bob) + members(), "100\n");
    // An old number is refused; it does not make a new group.
    EXPECT_HAS(save(ann, 1, "Trade", {}), "That user group no longer exists (1)");
}

TEST_F(UserGroups, TakeNobodyWithoutAnAccount) {
    save(ann, 0, "Sales", {"2:010000000", "77:010000000"}, {{"mv_8", "7:8:010000000:Of no server"}});
    ann.send("r_ugroup_adding", {{"ugid", "1"}, {"c_i_1", "on"}, {"c_hid_1", "1"}, {"c_uid_1", "78"}});
    // Uids 77 and 78 and server 7 do not exist, and their rows are dropped while Bob's is kept.
    // Ann has 12606 here, 4096 more than 8510, as she does where no other member can see the
    // group.
    EXPECT_EQ(members(), "5\n1:0:1:New Members\n1:1:12606:Ann\n1:2:1:U2\n");
}

TEST_F(UserGroups, RefuseABadSaveAndStoreNothing) {
    // Lists hold one group a line with bars between the fields, so the name with a line break
    // would add a line of its own making. Uid 4 is refused as owner because Dan is not in the
    // group.
    const std::tuple<const char*, form_fields, const char*> cases[] = {
        {"", {}, "Must specify a name"},
        {"x", {}, "Invalid name"},
        {"a,b", {}, "Invalid name"},
        {"ab\n1|9|8510|0|0|Mine", {}, "Invalid name"},
        {"Fine", {{"change_creator", "4"}}, "New owner must be an existing member"},
    };
    for (const auto& [name, more, refusal] : cases) EXPECT_HAS(save(ann, 0, name, {"2:011000000"}, more), refusal);
    EXPECT_HAS(dan.send("cmd_ugroup_save", {{"ugid", "0"}, {"ugroup_name", "a,b"}}).body, "commas, semicolons");
    // Even the directory must not appear, so the checks come before anything is written.
    EXPECT_FALSE(server.exists("ugroups.dat") || server.exists("ugroups"));
}

TEST_F(UserGroups, AreChangedByMembersAndStrangersOnlyAsTheirRightsSay) {
    // Bob may receive, see and choose to receive; Cid may receive, see and leave. Dan is a
    // stranger.
    save(ann, 0, "Sales", {"2:011000100", "3:011000010"});
    const std::string before = server.read("ugroups.dat") + members();
    // One request tries everything: another name, rights for himself, Bob's removal, a new owner
    // and deletion.
    save(dan, 1, "Mine", {"4:011111111", "2:100000000"},
         {{"change_creator", "2"}, {"cmd_ugroup_save", "cmd_ugroup_delete"}});
    dan.send("r_ugroup_adding", {{"ugid", "1"}, {"c_i_1", "on"}, {"c_hid_1", "1"}, {"c_uid_1", "4"}});
    EXPECT_HAS(dan.send("cmd_ugroup_join", {{"hid", "1"}, {"ugid", "1"}}).body, "Not allowed to join user group (1)");
    EXPECT_LACKS(dan.send("cmd_get_ugroup", {{"ugid", "1"}}).body, "Sales");
    EXPECT_LACKS(dan.send("cmd_ugroup_search").body, "Sales");
    EXPECT_LACKS(dan.send("cmd_ugroup_save", {{"ugid", "1"}, {"cmd_ugroup_save", "cmd_ugroup_add_others"}}).body,
                 "Sales");
    EXPECT_HAS(cid.send("get_ugroup_members", {{"ugid", "1"}}).body, "aren't allowed to view the members");
    EXPECT_LACKS(bob.send("cmd_get_ugroup", {{"ugid", "1"}}).body, "U3");
    EXPECT_HAS(write(bob, "Hello"), "allowed to send to the user group");
    // Compared only after all the attempts, so none of them may have left a trace.
    EXPECT_EQ(server.read("ugroups.dat") + members(), before);

    // Bob ticks nearly every right and leaves receiving empty. From 35 he comes to 34: receiving
    // goes, nothing is gained, and he stays in although he has ticked remove.
    save(bob, 1, "Mine", {"2:101111111", "3:100000000"});  // he may only stop receiving
    // Cid may leave, so his own removal works, and the empty name does not stand in its way.
    save(cid, 1, "", {"3:100000000"});
    EXPECT_EQ(members(), "5\n1:0:1:New Members\n1:1:8510:Ann\n1:2:34:U2\n");
    EXPECT_HAS(file_of(bob), "|34|0|0|Sales");
}

TEST_F(UserGroups, StayPersonalWhoeverElseSavesThem) {
    // Cid only receives, so nobody but Bob can see the group, and he gets 12606.
    save(bob, 0, "Family", {"3:010000000"});
    ASSERT_TRUE(contains(file_of(bob), "|12606|")) << bob.last.body;
    // Ann is among them: being the administrator gives her no way into it either.
    for (test_user* other : {&ann, &cid, &dan}) save(*other, 1, "Family", {});
    // Somebody who only receives is not told, and has no list file at all.
    EXPECT_EQ(file_of(cid), "");
    EXPECT_HAS(cid.send("cmd_get_ugroup", {{"ugid", "1"}}).body, "You aren't allowed to view that user group");
}

TEST_F(UserGroups, CanBeHiddenByOneWhomTheyHaveDroppedSilently) {
    save(bob, 0, "Family", {});
    ASSERT_TRUE(contains(ann.send("cmd_ugroup_join", {{"hid", "1"}, {"ugid", "1"}}).body, "Family"));
    // Bob takes Ann out, but her own list still shows the group. She has to be able to delete that
    // line although she is no longer a member.
    save(bob, 1, "Family", {"1:100000000"});
    const form_fields row{{"c_i_1", "x"}, {"c_hid_1", "1"}, {"c_ugid_1", "1"}, {"c_delete_1", "on"}};
    EXPECT_HAS(ann.send("cmd_ugroup_list_save", row).body, "No user groups");
    EXPECT_LACKS(members(), "Ann");
}

TEST_F(UserGroups, AreFoundJoinedAndReceivedFromByChoice) {
    // Row 0 is New Members: it holds the rights that somebody gets by joining.
    save(ann, 0, "Chess club", {"0:011100000"}, {{"non_members_can_find", "on"}});
    // With match_all both words must be found, and golf is not in the name.
    EXPECT_LACKS(bob.send("cmd_ugroup_search", {{"words", "chess golf"}, {"match_all", "on"}}).body, "Chess club");
    // Without it one word will do. Neither is in the name, so the hit must come from a number.
    EXPECT_HAS(bob.send("cmd_ugroup_search", {{"words", "1 golf"}}).body, "Chess club");
    EXPECT_HAS(bob.send("cmd_ugroup_join", {{"hid", "1"}, {"ugid", "1"}}).body, "Chess club");
    // Bob has joined, yet receiving stays off until he chooses it, in spite of the right in row 0.
    // Dan is no member but is not refused, as row 0 also allows sending.
    EXPECT_HAS(write(dan, "Too early"), "Nobody in the user group receives");

    const form_fields row{{"c_i_1", "x"}, {"c_hid_1", "1"}, {"c_ugid_1", "1"}, {"c_receive_1", "on"}};
    bob.send("cmd_ugroup_list_save", row);
    write(dan, "Tonight at eight");
    EXPECT_HAS(opened(bob, 1), "Tonight at eight");
}

TEST_F(UserGroups, AreNotJoinedByALink) {
    save(ann, 0, "Chess club", {"0:011100000"}, {{"non_members_can_find", "on"}});
    const std::string before = members();
    // The headers are those of a link on the server's own pages: even there, following one must
    // not change anything.
    bob.extra_headers = "User-Agent: Mozilla/5.0\r\nSec-Fetch-Site: same-origin\r\n";
    bob.get("cmd=cmd_get_ugroup&join=1&hid=1&ugid=1");
    EXPECT_EQ(members(), before);
    // The same fields sent as a form do join, so it was the way of asking that was refused before.
    bob.send("cmd_get_ugroup", {{"join", "1"}, {"hid", "1"}, {"ugid", "1"}});
    EXPECT_HAS(members(), ":Bob\n");
}

TEST_F(UserGroups, MakeFriendsAndRestrictWhenTheyAskForIt) {
    // Each setting takes two fields: a browser sends nothing for an empty box, so the is_ field
    // tells "switched off" from "not on this form".
    save(ann, 0, "Class", {"2:011000000", "3:011000000"},
         {{"is_add_friends", "1"},
          {"add_friends", "on"},
          {"is_restricted_communication", "1"},
          {"restricted_communication", "on"}});
    EXPECT_HAS(file_of(bob, "friends.dat"), "|Cid|cid");
    // Bob is restricted to his group, and Dan is outside it. An invitation to a chat must not be a
    // way round that.
    write_to(bob, "dan", "Forbidden");
    EXPECT_EQ(listed(dan), "");
    bob.send("r_newchat", {{"title", "Forbidden"}});
    EXPECT_HAS(bob.send("chat_invite", {{"gid", "1"}, {"hid", "1"}, {"uid", "4"}}).body, "does not accept messages");

    ann.send("r_ugroup_adding",
             {{"ugid", "1"}, {"c_i_1", "on"}, {"c_hid_1", "1"}, {"c_uid_1", "4"}, {"c_display_1", "Dan"}});
    // Somebody added later becomes a friend of those who were there before.
    EXPECT_HAS(file_of(bob, "friends.dat"), "|Dan|dan");
    // The restriction goes with the membership: out of the group, Bob can write to Dan again.
    save(ann, 1, "Class", {"2:100000000", "4:100000000"});
    write_to(bob, "dan", "Free again");
    EXPECT_EQ(listed(dan), "1");
}

TEST_F(UserGroups, OfAnOrdinaryUserMakeFriendsOnlyOfThoseWhoKnowHim) {
    const form_fields with_friends{{"is_add_friends", "1"}, {"add_friends", "on"}};
    const auto friends = [&](const test_user& user) { return file_of(user, "friends.dat"); };
    test_user kim(server, "kim");
    ASSERT_TRUE(kim.join());
    // Only Cid and Kim have Bob among their friends; Dan does not, and so must stay out of it on
    // both sides.
    for (test_user* friendly : {&cid, &kim}) friendly->send("u_friends_add", {{"user", "bob"}});
    const std::string dans = friends(dan);
    save(bob, 0, "Class", {"2:010000000", "3:010000000", "4:010000000", "5:010000000"}, with_friends);
    // Cid and Kim both know Bob, which is enough to make them friends of each other.
    EXPECT_HAS(friends(cid), "|Kim|kim\n");
    EXPECT_HAS(friends(bob), "|Kim|kim\n");
    EXPECT_LACKS(friends(cid) + friends(bob), "|dan\n");

    // Nor does it help to make it an administrator's, who has to know him for that.
    EXPECT_HAS(save(bob, 1, "Class", {"1:000000000"}, {{"change_creator", "1"}}), "Only somebody who has you among");
    ann.send("u_friends_add", {{"user", "bob"}});
    EXPECT_HAS(save(bob, 1, "Class", {"1:000000000"}, {{"change_creator", "1"}}), "result success");
    save(bob, 1, "Class", {}, with_friends);
    // The group is now an administrator's, but it was Bob who gave it to her, so Dan's list must
    // still be what it was.
    EXPECT_EQ(friends(dan), dans);
}

TEST_F(UserGroups, SayThatNobodyHasBecomeAFriend) {
    save(bob, 0, "Class", {"3:010000000", "4:010000000"}, {{"is_add_friends", "1"}, {"add_friends", "on"}});
    // Without the two fields the setting stays on, so each of these saves tries again to make
    // friends. Without v1 the reply is a page.
    const auto saved = [&] { return bob.send("cmd_ugroup_save", {{"ugid", "1"}, {"ugroup_name", "Class"}}).body; };
    EXPECT_HAS(saved(), "has been saved. No members became friends");
    for (test_user* friendly : {&cid, &dan}) friendly->send("u_friends_add", {{"user", "bob"}});
    // The end of the paragraph right after "saved" shows that the remark about friends is gone.
    EXPECT_HAS(saved(), "has been saved</p>");
}

TEST_F(UserGroups, MakeNoMoreFriendsThanAListHolds) {
    const auto save_with = [&](const std::string& name, int addresses) {
        form_fields more{{"is_add_friends", "1"}, {"add_friends", "on"}};
        for (int n = 0; n < addresses; n++) {
            const std::string number = std::to_string(n);
            // These members share the uid -3 and differ only in their address.
            more.emplace_back("mv_" + number, "1:-3:010000000:" + name + number + "@x.example");
        }
        return save(ann, 0, name, {"2:010000000"}, more);
    };
    // Bob and 1000 addresses make 1001, one too many; with 999 it is exactly 1000. Ann, whose
    // group it is, does not count.
    EXPECT_HAS(save_with("Crowd", 1000), "only in a user group of at most 1000");
    // The refusal comes before anything is stored, and the next save gets number 1.
    EXPECT_EQ(members(), "");
    EXPECT_HAS(save_with("Class", 999), "result success");
    EXPECT_HAS(save_with("Course", 100), "result success");
    const std::string friends = file_of(bob, "friends.dat");
    // The second group was saved, but Bob's list was full. The 1 is the first line of the file.
    EXPECT_EQ(std::ranges::count(friends, '\n'), 1 + 1000);
}

TEST_F(UserGroups, OfOrdinaryUsersPutOnlySoManyOnOneList) {
    const form_fields with_friends{{"is_add_friends", "1"}, {"add_friends", "on"}};
    std::vector<std::string> crowd;
    for (int n = 0; n < 101; n++) crowd.push_back("-3:010000000:" + std::to_string(n) + "@x.example");
    EXPECT_HAS(save(bob, 0, "Crowd", crowd, with_friends), "only in a user group of at most 100");
    // An ordinary user may have 100 where an administrator has 1000, again without counting
    // himself.
    crowd.pop_back();
    EXPECT_HAS(save(bob, 0, "Team", crowd, with_friends), "result success");
    // The limit is checked when the setting is switched on. A group that has it already may go
    // past 100, by this form and by the one below.
    EXPECT_HAS(save(bob, 1, "Team", {"3:010000000"}, with_friends), "result success") << "it goes on growing";
    bob.send("r_ugroup_adding", {{"ugid", "1"}, {"c_i_1", "on"}, {"c_hid_1", "1"}, {"c_uid_1", "4"}});
    EXPECT_HAS(members(), "\n1:3:1:U3\n1:4:");

    test_user kim(server, "kim");
    ASSERT_TRUE(kim.join());
    for (test_user* friendly : {&cid, &dan, &kim}) friendly->send("u_friends_add", {{"user", "bob"}});
    // He is logged out before his list is replaced on disk behind the server's back.
    cid.logout();
    std::string friends = file_of(cid, "friends.dat");
    for (int n = 1; n < 200; n++) friends += "2|" + std::to_string(n) + "|0|0|1|1|0|0|Far|far\n";
    server.write("users/u0/3/friends.dat", friends);
    EXPECT_HAS(save(bob, 0, "Class", {"3:010000000", "4:010000000", "5:010000000"}, with_friends), "result success");
    // Dan and Kim are both new to Cid, but his long list takes only one more. The save still
    // succeeds.
    EXPECT_EQ(std::ranges::count(file_of(cid, "friends.dat"), '\n'), std::ranges::count(friends, '\n') + 1);
    // Dan's list is short, so a full one elsewhere does not cost him his new friend.
    EXPECT_HAS(file_of(dan, "friends.dat"), "|Kim|kim\n");
}

TEST_F(UserGroups, GrowOnlyWhileTheDiskHasRoom) {
    save(ann, 0, "Sales", {"2:011000000"});
    // No disk has this much room, so every save that would add a member must fail.
    server.set("min_free_disk_space 1000000 GB");
    ASSERT_TRUE(server.reload());
    EXPECT_HAS(save(ann, 1, "Sales", {"3:010000000"}), "free disk space is too low");
    EXPECT_HAS(ann.send("r_ugroup_adding", {{"ugid", "1"}, {"c_i_1", "on"}, {"c_hid_1", "1"}, {"c_uid_1", "4"}}).body,
               "free disk space is too low");
    // Taking a member out needs no room and must stay possible, or a full disk could not be
    // relieved.
    EXPECT_HAS(save(ann, 1, "Sales", {"2:100000000"}), "result success");
    EXPECT_EQ(members(), "5\n1:0:1:New Members\n1:1:12606:Ann\n");
}

// Each member gets a list of his own, which is a block of the disk.
TEST(UserGroupsOnALowDisk, CountTheListsOfTheirMembers) {
    constexpr long mb = 1024 * 1024;
    test_server server("min_free_disk_space 25 MB\n", 100 * 1024);
    // Filling a disk needs one of its own, which cannot be mounted everywhere.
    if (!server.disk().mounted()) GTEST_SKIP() << "no mounts here";
    ASSERT_TRUE(server.start());
    test_user ann(server, "ann", desktop_client);
    ASSERT_TRUE(ann.join());
    form_fields small = {{"ugroup_name", "Few"}}, large = {{"ugroup_name", "Many"}};
    // Accounts 2 to 269, which is 268 members. They may see the group, so each gets a list; those
    // who only receive would get none.
    for (int uid = 2; uid < 270; uid++) {
        const std::string name = "u" + std::to_string(uid);
        server.post({{"cmd", "r_newuser"},
                     {"user", name},
                     {"display", name},
                     {"pass", "pass-word-1"},
                     {"pass2", "pass-word-1"},
                     {"v1", desktop_client}});
        large.emplace_back("mv_" + std::to_string(uid), "1:" + std::to_string(uid) + ":011000000:U");
    }
    // The first element is the name "Many" and is skipped; the next 99 are members.
    small.insert(small.end(), large.begin() + 1, large.begin() + 100);
    ASSERT_TRUE(eventually([&] { return server.exists("users/u2/269/msg.sum"); }));  // the last that is written of them
    // At 4 KB a list, 268 members take a little over 1 MB and 99 less than 0.4 MB. The room left
    // lies between the two, so only a count of the lists can tell them apart.
    server.disk().fill(30 * mb + 3 * mb / 4);
    std::this_thread::sleep_for(std::chrono::seconds(3));  // the guard trusts its last figure for a moment
    EXPECT_HAS(ann.send("cmd_ugroup_save", large).body, "free disk space is too low");
    EXPECT_HAS(ann.send("cmd_ugroup_save", small).body, "result success");
}

TEST_F(UserGroups, LoseAGuestWhenHisAccountGoesToTheNext) {
    // With a single guest account, the next guest gets the uid that the last one had.
    server.set("guest_logins 1");
    ASSERT_TRUE(server.reload());
    test_user guest(server, "guest");
    guest.password = "";
    ASSERT_TRUE(guest.login());
    const std::string uid = std::to_string(guest.uid);
    save(ann, 0, "Hidden", {uid + ":010000000", "2:010000000"});
    ASSERT_TRUE(contains(members(), "\n1:" + uid + ":"));
    guest.logout();
    // The second login must clear what the first guest was in, or the new one would receive the
    // other's messages. Bob's row shows that only the guest's goes.
    ASSERT_TRUE(guest.login());
    EXPECT_LACKS(members(), "\n1:" + uid + ":");
    EXPECT_HAS(members(), "\n1:2:");
}

TEST_F(UserGroups, OfAnotherServerNeverComeIntoSightUnasked) {
    // Speaks as server 2 and tells of its group 7 for Ann, with the rights and the name it likes.
    const auto tell = [&](const char* flags, const char* name) {
        return server
            .post({{"cmd", "host_cmd"},
                   {"host_id", "2"},
                   {"host_cmd", "umember_sub_set"},
                   {"uid", "1"},
                   {"ugid", "7"},
                   {"flags", flags},
                   {"name", name}})
            .body;
    };
    EXPECT_EQ(tell("14", "Club\n1|1|8510|0|0|Mine"), "1 OK\r\n");
    // The name ends at the line break, so no second line gets into her list. Of 14 only 12 is
    // kept: the 2 for seeing is not for another server to give.
    EXPECT_EQ(file_of(ann), "100\n2|7|12|0|0|Club\n");
    tell("1", "Club");  // it only sends to her
    EXPECT_EQ(file_of(ann), "100\n2|7|1|0|0|Club\n");
    EXPECT_HAS(ann.send("cmd_ugroup_list").body + ann.send("cmd_ugroup_search").body, "No user groups");
    // Rights of 0 take the line away.
    tell("0", "Club");
    EXPECT_EQ(file_of(ann), "100\n");
}

TEST_F(UserGroups, TellWhoWasMissedOnlyToThoseWhoMayViewTheMembers) {
    // Bob may receive, see and send, but not view the members. Dan is there so that somebody is
    // reached and the message does not fail as a whole.
    save(ann, 0, "Sales", {"2:011100000", "3:010000000", "4:010000000"});
    for (test_user* sender : {&ann, &bob})
        cid.send("u_ignore_add", {{"hid", "1"}, {"uid", std::to_string(sender->uid)}});
    EXPECT_HAS(write(ann, "Hello"), "U3: ");
    // Bob learns that somebody was missed, but neither the name in the group nor the user's own.
    EXPECT_HAS(write(bob, "Hello"), "Sales: not all members could be reached");
    EXPECT_FALSE(contains(bob.last.body, "U3") || contains(bob.last.body, "Cid")) << bob.last.body;
}

TEST_F(UserGroups, ReachMoreMembersThanOneTurnServes) {
    std::string rows = "5\n1:0:1:New Members\n1:1:8510:Ann\n";
    for (int n = 0; n < 1200; n++) rows += "1:-3:1:m" + std::to_string(n) + "@far.example\n";
    save(ann, 0, "Many", {});
    // The server is stopped while the file is replaced, so that it starts with the new members.
    ASSERT_EQ(server.stop(), 0);
    // Bob is the last row: he gets the message only if the send goes through all 1200 before him.
    server.write("ugroups/u0xxxx/u0xx/1/members.txt", rows + "1:2:1:Bob\n");
    ASSERT_TRUE(server.start() && ann.login() && bob.login());
    // The first address is named in the reply, so those that failed early are still reported at
    // the end.
    EXPECT_HAS(write(ann, "To all"), "m0@far.example");  // no mail leaves this site
    EXPECT_HAS(opened(bob, 1), "To all");
    const std::string page = ann.get("cmd=cmd_get_ugroup&ugid=1&from=1200").body;
    // The total is 1200 addresses, Ann and Bob; the row New Members is not counted. The page
    // starts after the 1200 that from skips.
    EXPECT_HAS(page, "1201 to 1202 of 1202");
    EXPECT_LACKS(page, "m5@far");
}

}  // namespace

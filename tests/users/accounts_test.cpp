// Accounts in the real server: what users.dat holds after commands, sign-ups, a kill and a full disk.
#include <gtest/gtest.h>

#include <atomic>
#include <csignal>
#include <map>
#include <set>
#include <thread>

#include "base/lib_text.h"
#include "support/test_user.h"
#include "users/user_line.h"

namespace {

#ifdef __SANITIZE_ADDRESS__
constexpr int requests_before_a_kill = 300;
#else
constexpr int requests_before_a_kill = 2000;
#endif

// The one living line of that user, with its LF.
std::string line_of(const test_server& server, const std::string& name) {
    // Starting at "v:" leaves out a line whose first byte has become '#'. The name goes into the
    // pattern as it is, so it must hold no regex signs. An unknown user gives just an LF.
    return match_of(server.read("users.dat"), "^v:.*\\|0:" + name + "\\|.*$").value_or("") + "\n";
}

Uinf stored(const test_server& server, const std::string& name) {
    return uinfo_parse(line_of(server, name)).value_or(Uinf{});
}

size_t blanks_ending(const std::string& line) {
    // The 2 stands for the LF and for counting from 0: a line of "a|", two blanks and an LF has 5
    // bytes and its '|' at 1, so 5 - 2 - 1 = 2.
    return line.size() - 2 - line.rfind('|');
}

http_reply sign_up(const test_server& server, const std::string& name) {
    return server.post(
        {{"cmd", "r_newuser"}, {"user", name}, {"display", "Somebody"}, {"pass", "abcdefgh"}, {"pass2", "abcdefgh"}});
}

// Fails when two users share an id.
std::map<std::string, Uinf> users_by_name(const test_server& server) {
    std::map<std::string, Uinf> users;
    std::map<int, std::string> owners;
    for (const std::string& line : line_split(server.read("users.dat"))) {
        if (!line.starts_with('v')) continue;
        const Uinf user = uinfo_parse(line).value();
        // emplace() keeps the first owner: if uid 3 belongs to bob and a line of carl has it
        // again, it returns bob's entry and the names differ.
        EXPECT_EQ(owners.emplace(user.uid, uinfo_user(user)).first->second, uinfo_user(user));
        users[uinfo_user(user)] = user;
    }
    return users;
}

}  // namespace

TEST(Accounts, ALineIsRewrittenInPlaceUntilItHasToMove) {
    test_server server;
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start());
    ASSERT_TRUE(contains(server.tool({"-set_user", "ann", ann.password}).output, "+OK"));
    ASSERT_TRUE(test_user(server, "bob").create());
    const std::string first = server.read("users.dat"), line = line_of(server, "ann");
    EXPECT_TRUE(match_of(first, "^100\nv:4\\|h:1\\|u:1\\|0:ann\\|1:[^|]{8}\\|.*\\|s:1\\| +$")) << first;
    EXPECT_FALSE(contains(first, ann.password));
    EXPECT_EQ(stored(server, "ann").flags & (512 + 1024), 512u + 1024);
    EXPECT_EQ(stored(server, "bob").flags & 512, 0u);
    EXPECT_EQ(stored(server, "bob").uid, 2);

    // The stored password grows with the typed one, so as many letters as there are blanks fill
    // the line exactly. Its offset and the size of the file must stay as they were.
    ann.password.append(blanks_ending(line), 'x');
    ASSERT_TRUE(ann.create());
    EXPECT_EQ(server.read("users.dat").size(), first.size());
    EXPECT_EQ(server.read("users.dat").find(line_of(server, "ann")), first.find(line));
    EXPECT_EQ(blanks_ending(line_of(server, "ann")), 0u);

    // One byte more no longer fits. The old line gets a '#' as its first byte, and the new one
    // goes to the end of the file with 10 fresh blanks for later growth.
    ann.password += 'y';
    ASSERT_TRUE(ann.create());
    EXPECT_EQ(server.read("users.dat")[first.find(line)], '#');
    EXPECT_EQ(server.read("users.dat").substr(first.size()), line_of(server, "ann"));
    EXPECT_EQ(blanks_ending(line_of(server, "ann")), 10u);

    // The cleaning may end after the command has answered, hence the polling. Ann's line now
    // stands behind bob's, so the restart shows that her id comes from the u:1 in it and not from
    // its place.
    server.command("cmd_clean_users");
    EXPECT_TRUE(eventually([&] { return !contains(server.read("users.dat"), "#"); }));
    ASSERT_EQ(server.stop(), 0);
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(contains(server.command("cmd_get_uid_ann"), "+OK User \"ann\" user-id=1"));
    EXPECT_TRUE(ann.login());
}

TEST(Accounts, PresenceIsWrittenInPlaceOnceAndForgottenAtTheNextStart) {
    test_server server;
    // Both times have ten digits like the present one, so a new time can be written over them
    // without changing the length of the line.
    server.write("users.dat", "100\nv:4|h:1|u:1|0:ann|4:Ann|3=1000000000|14=1000000000|f:1024|s:1|          \n");
    ASSERT_TRUE(server.start());
    const size_t size = server.read("users.dat").size();
    server.command("set_state(1,1,2)");
    const std::string online = server.read("users.dat");
    EXPECT_EQ(online.size(), size);
    EXPECT_TRUE(match_of(online, "\\|s:2\\| +$")) << online;
    EXPECT_NEAR(uinfo_geti(stored(server, "ann"), user_int::last_online), time(nullptr), 30);
    server.command("set_state(1,1,2)");
    EXPECT_EQ(server.read("users.dat"), online);

    // A killed server cannot write that ann has left, so the file still says s:2. The next start
    // must not take her for online because of it.
    server.end_by(SIGKILL);
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(contains(server.get("/parlevo?cmd=get_state&uid=1").body, "Offline"));
}

TEST(Accounts, ASignUpKeepsTheRulesForNames) {
    test_server server("guest_logins 5\n");
    ASSERT_TRUE(server.start());
    for (const char* name : {"ab", "1a_bc", "_ab"}) sign_up(server, name);
    const std::pair<const char*, const char*> refused[] = {
        {"a", "User name needs at least two characters"},
        {"a b", "it needs at least two characters"},
        {"USER_x", "User name may not begin with user_"},
        {"12_abc", "User name may not start with digits followed by _"},
        {"AB", "is taken"},
        {"guest3", "Invalid user name (guest3)"},
    };
    for (const auto& [name, reason] : refused) EXPECT_TRUE(contains(sign_up(server, name).body, reason)) << name;
    sign_up(server, "last");
    std::string users;
    for (const auto& [name, user] : users_by_name(server)) users += name + "=" + std::to_string(user.uid) + " ";
    // A refused name uses up no uid, so last gets 4. The map sorts by byte, which puts digits
    // before '_' and '_' before small letters.
    EXPECT_EQ(users, "1a_bc=2 _ab=3 ab=1 last=4 ");
}

TEST(Accounts, TheNextGuestIsNeitherFriendNorAuthorNorRecipientForTheLastOne) {
    // With a single guest account the second guest gets the uid of the first, so anything left
    // under that uid would pass to him.
    test_server server("guest_logins 1\n");
    test_user ann(server, "ann"), guest(server, "guest");
    guest.password = "";
    ASSERT_TRUE(server.start() && ann.join() && guest.login());
    const std::string guest_uid = std::to_string(guest.uid);
    const auto says = [](const http_reply& reply, const char* text) { return contains(reply.body, text); };
    const auto post = [&](form_fields more) {
        more.insert(more.end(), {{"gid", "1"}, {"subject", "Chairs"}, {"message", "Ten chairs"}});
        return guest.send("r_post", more);
    };
    const auto writes_to_ann = [&] {
        return says(guest.send("u_send_message", {{"to", "ann"}, {"message", "Hello"}}), "Sent to");
    };
    const auto deletes = [&](const char* n) {
        return says(guest.send("cmd_delete", {{"gid", "1"}, {"item", n}}), "Article deleted");
    };

    ann.send("r_setuser", {{"messages_from", "2"}});  // friends
    ann.send("r_newgroup", {{"title", "Orders"}, {"defaultpost", "on"}});
    EXPECT_TRUE(says(post({}), "Successfully Posted"));
    EXPECT_FALSE(writes_to_ann());
    ann.send("u_friends_add", {{"hid", "1"}, {"uid", guest_uid}});
    EXPECT_TRUE(writes_to_ann());
    // The message is still waiting when the guest logs out, so the one it was meant for is gone
    // before it is due.
    ann.send("u_send_message", {{"to_hid", "1"}, {"to_uid", guest_uid}, {"message", "The code is 7"}, {"delay", "2"}});
    guest.logout();

    ASSERT_TRUE(guest.login());
    ASSERT_EQ(std::to_string(guest.uid), guest_uid);
    EXPECT_TRUE(says(post({{"edit_item", "1"}, {"item", "1"}}), "not allowed to edit")) << guest.last.body;
    EXPECT_FALSE(deletes("1"));
    EXPECT_FALSE(writes_to_ann());
    // Ann's notice has to be awaited first: before the delay has run out, an empty mailbox of the
    // new guest would prove nothing.
    EXPECT_TRUE(eventually([&] { return says(ann.get("cmd=read_old_messages"), "could not be delivered"); }));
    EXPECT_TRUE(says(guest.get("cmd=read_old_messages"), "No messages")) << guest.last.body;
    EXPECT_TRUE(says(post({}), "Successfully Posted") && deletes("2")) << guest.last.body;
}

TEST(Accounts, AreImportedFromAFileUpToItsFirstFault) {
    test_server server;
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(contains(server.command("cmd_add_users_txt"), "Added 0 users")) << "the shipped file is all comment";
    // The lines cover a comment, a CRLF, an empty line and quoted values with blanks. Both
    // display= and name= end up as the name that is shown.
    server.write("add_users.txt", "# staff\nuser=Ann pass=abcdefgh display=\"Ann A\"\r\n\n"
                                  "user=bob pass=\"two words\" name=\"Bob B\" permissions=\"Power Users\" "
                                  "birthday=\"5 March 1984\" f_banned=false\n");
    EXPECT_TRUE(contains(server.command("cmd_add_users_txt"), "Added 2 users"));
    const Uinf bob = stored(server, "bob");
    EXPECT_EQ(uinfo_gets(bob, user_text::pass) + "," + uinfo_name(bob), "two words,Bob B");
    EXPECT_EQ(uinfo_name(stored(server, "ann")), "Ann A");
    EXPECT_EQ(uinfo_geti(bob, user_int::permissions), 4);
    EXPECT_EQ(uinfo_geti(bob, user_int::birthday), 1984155);
    EXPECT_FALSE(uinfo_getf(bob, user_flag::banned));

    // The add command leaves an existing user alone, and the set command changes him. ANN finds
    // ann, since case does not count in names.
    server.write("more.txt", "user=ANN city=Oslo\n");
    EXPECT_TRUE(contains(server.command("cmd_add_users_file_more.txt"), "Added 0 users"));
    EXPECT_FALSE(contains(line_of(server, "ann"), "Oslo"));
    EXPECT_TRUE(contains(server.command("cmd_set_users_file_more.txt"), "Modified 1 users. Added 0 users"));
    EXPECT_EQ(uinfo_gets(stored(server, "ann"), user_text::city), "Oslo");

    const std::pair<std::string, const char*> faults[] = {
        {"user=carl", "Invalid password"},
        {"user=carl pass=abcdefgh uid=1", "There is no field"},
        {"user=carl pass=" + std::string(50, 'x'), "longer than 49 bytes"},
    };
    for (const auto& [line, reason] : faults) {
        server.write("more.txt", "\n" + line + "\nuser=dora pass=abcdefgh\n");
        const std::string reply = server.command("cmd_set_users_file_more.txt");
        EXPECT_TRUE(contains(reply, "-ERROR Stopped at line 2") && contains(reply, reason)) << reply;
    }
    EXPECT_EQ(users_by_name(server).size(), 2u);
}

TEST(Accounts, AnAdministratorMakesNumberedOnesAndWorksOnAllAtOnce) {
    test_server server;
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.join() && test_user(server, "v2").create());
    const auto add = [&](const char* prefix) {
        return ann.send("cmd_add_users", {{"base_name", prefix}, {"num_to_add", "3"}, {"cycle_size", "2"}}).body;
    };
    EXPECT_TRUE(contains(add("t"), "Created 3 users"));
    // The display name holds the number modulo cycle_size and then the number itself: 1 % 2 gives
    // "t1 n1", 2 % 2 gives "t0 n2".
    EXPECT_EQ(uinfo_name(stored(server, "t1")) + "," + uinfo_name(stored(server, "t2")), "t1 n1,t0 n2");
    EXPECT_TRUE(contains(server.command("cmd_get_uid_t2"), "user-id=5"));
    EXPECT_TRUE(contains(add("t"), "(0 were created)"));
    EXPECT_TRUE(contains(add("v"), "(2 were created)"));

    server.write("add_users.txt", "user=t1 permissions=Administrators\n");
    server.command("cmd_set_users_txt");
    const std::string list = ann.send("cmd_list_users").body;
    EXPECT_TRUE(match_of(list, "^1 +ann +Ann +Standard Users \\(Admin\\) +Online")) << list;
    EXPECT_TRUE(match_of(list, "^4 +t1 +t1 +Administrators +Never")) << list;
    // This puts t1 back to 1. Ann is listed as a standard user with the administrator's right
    // beside it, so she keeps that right and her next command still works. The 7 users are ann,
    // v2, t1 to t3, v1 and v3.
    EXPECT_TRUE(contains(ann.send("cmd_default_permissions").body, "Done"));
    EXPECT_EQ(uinfo_geti(stored(server, "t1"), user_int::permissions), 1);
    EXPECT_TRUE(contains(ann.send("cmd_apply_all_friends").body, "Added list [Ann] to 7 users"));
    test_user ordinary(server, "v2");
    ASSERT_TRUE(ordinary.login());
    EXPECT_FALSE(contains(ordinary.send("cmd_apply_all_friends").body, "Added list"));
    EXPECT_FALSE(contains(ordinary.send("cmd_list_users").body, "User-ID"));
}

TEST(Accounts, FollowANewHostId) {
    test_server server;
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.join());
    ASSERT_EQ(server.stop(), 0);
    // The lines are added while the server is down. Under the new host id ann becomes user 1 of
    // host 7, which former already is: his line goes to users.discard, while far of host 2 keeps
    // his.
    append_file(server.path("users.dat"), "v:4|h:7|u:1|0:former|s:1|\nv:4|h:2|u:1|0:far|s:1|\n");
    server.set("hid 7\n");
    ASSERT_TRUE(server.start() && ann.login());
    EXPECT_EQ(std::pair(ann.hid, ann.uid), std::pair(7, 1));
    EXPECT_EQ(stored(server, "far").hid, 2);
    EXPECT_EQ(server.read("users.discard"), "v:4|h:7|u:1|0:former|s:1|\n");
    EXPECT_TRUE(contains(server.read("users/u0/1/friends.dat"), "\n7|1|"));
}

TEST(Accounts, EveryAnsweredSignUpAndChangeSurvivesAKill) {
    constexpr int rounds = 5, changes_for_each_sign_up = 3;
    test_server server("log_debug off\nlog_info off\nlog_tcp_info off\nlog_tcp_data off\nlog_actions off\n");
    test_user ann(server, "ann");
    std::set<std::string> signed_up;
    int sent = 0, answered_change = 0;
    for (int round = 0; round < rounds; round++) {
        ASSERT_TRUE(server.start());
        ASSERT_TRUE(round == 0 ? ann.join() : ann.login());
        // Two threads use this counter at once, so it is atomic. sent, signed_up and
        // answered_change are left to the client thread while it runs, and the main thread reads
        // them after join().
        std::atomic<int> answered = 0;
        const auto ask = [&] {
            const std::string number = std::to_string(++sent);
            // Requests 4, 8, 12 and so on sign up, the others change the status. sent goes on
            // through all rounds, so no name comes twice and insert() succeeds.
            if (sent % (changes_for_each_sign_up + 1) == 0)
                return sign_up(server, "u" + number).status == 200 && signed_up.insert("u" + number).second;
            // A text of ever another length makes the line move now and then.
            const std::string message = number + std::string(sent % 40, '.');
            // The assignment is part of the condition and counts as true, since sent is at least 1
            // here. It is reached after a 200 only, so a change without an answer is not expected
            // to survive.
            return ann.send("set_status_message", {{"message", message}}).status == 200 && (answered_change = sent);
        };
        std::jthread client([&] {
            while (ask()) answered++;
        });
        EXPECT_TRUE(eventually([&] { return answered >= requests_before_a_kill; }, 120s));
        // The client keeps asking until a request fails, and the kill is what makes it fail.
        // Without it join() would not return.
        server.end_by(SIGKILL);
        client.join();

        ASSERT_TRUE(server.start());
        const std::map<std::string, Uinf> users = users_by_name(server);
        for (const std::string& name : signed_up) ASSERT_TRUE(users.contains(name)) << name;
        // A change may have been stored though its answer was lost, so a higher number is right
        // too. The number leads the text: request 85 sends "85" and 85 % 40 = 5 dots.
        EXPECT_GE(str_to_int(uinfo_gets(users.at("ann"), user_text::status_message)), answered_change);
        server.end_by(SIGKILL);
    }
}

TEST(Accounts, AFullDiskRefusesASignUpWithAReasonAndLosesNobody) {
    test_server server("min_free_disk_space 0", 20'000);
    if (!server.disk().mounted()) GTEST_SKIP() << "no mounts here";
    test_user ann(server, "ann");
    ASSERT_TRUE(server.start() && ann.create());
    server.disk().fill();
    // The last block of users.dat may have room for a few more.
    size_t users = 1;
    while (users < 200 && !contains(sign_up(server, "u" + std::to_string(users)).body, "disk")) users++;
    // users begins at 1 for ann and grows with each accepted sign-up: if u5 is the first to be
    // refused, it is 5, for ann and u1 to u4. A value of 200 means that no refusal came.
    EXPECT_LT(users, 200u);
    EXPECT_EQ(users_by_name(server).size(), users);
    EXPECT_TRUE(ann.login());

    // The kill comes while the disk is still full, so the next start has to work with what that
    // moment left in the files.
    server.end_by(SIGKILL);
    server.disk().free_ballast();
    ASSERT_TRUE(server.start());
    sign_up(server, "bob");
    EXPECT_TRUE(ann.login() && test_user(server, "bob").login());
}

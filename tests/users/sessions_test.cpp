// New accounts, and sessions without the web around them: what needs a clock that jumps, or a look at an entry.
#include <sys/stat.h>
#include <unistd.h>

#include "base/bytes.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "conversation/talk_request.h"
#include "support/set_clock.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/remembered_login.h"
#include "users/remote_users.h"
#include "users/table_site.h"
#include "users/user_create.h"
#include "users/user_login.h"
#include "users/user_prefs.h"

namespace {

constexpr int desktop = 2905;

class Sessions : public table_site {
protected:
    Sessions() { configure(""); }
    ~Sessions() override { user_exit(); }

    // The two init calls work from the settings, so they have to follow every change of them.
    // Calling set() alone would leave the defaults and the friends of all users as they were.
    void configure(const std::string& settings) {
        set(settings);
        user_prefs_init_defaults();
        user_add_to_all_friends_init();
    }

    // Both steps are needed for a complete account: user_create3 makes the user, whose password is
    // used again below, and user_create_finish comes after it. A refused name would be a null
    // pointer here, so each test must pass a new one.
    static Uinf& account(std::string_view name) {
        Uinf& user = *user_create3(name, "abcdefgh", false, false);
        user_create_finish(user);
        return user;
    }

    static loggedin_entry& log_in(const Uinf& user, int client_version = 0) {
        return user_login_complete(user, "", login_state_online, {0x7f000001, false, client_version});
    }

    // The last argument is asked whether the saved or running session may be used. Here it agrees
    // to any, so the token alone decides.
    static loggedin_entry* come_back(int uid, int token) {
        return user_find_loggedin(1, uid, token, [](const loggedin_entry&) { return true; });
    }

    static void pass(time_t seconds) { set_clock(time_now() + seconds); }

    static std::string friends_of(const Uinf& user) {
        std::string names;
        for (const friend_entry& each : user_friends_read(user.uid)) names += each.display + " ";
        return names;
    }
};

TEST_F(Sessions, TheSettingsMakeANewAccountsAddressAndDisplayName) {
    const struct {
        const char *settings, *name, *email, *display;
    } cases[] = {
        {"", "ANN", "", "Ann"},
        {"email_add @x.example", "bob", "bob@x.example", "Bob"},
        {"email_add 1\nuppercase_first_display_char false", "cy@y.example", "cy@y.example", "cy@y.example"},
        {"auth_pop_host pop.example", "dan", "dan@pop.example", "Dan"},
        {"auth_pop_host pop.example\nemail_add 0", "eve", "", "Eve"},
    };
    // Each round spends one id, so the five cases use up 1 to 5. The name is stored in lower case
    // whatever was typed, and a name that is itself an address serves as the address.
    for (const auto& [settings, name, email, display] : cases) {
        configure(settings);
        const Uinf* user = user_create(name);
        EXPECT_EQ(uinfo_user(user), str_lower(name));
        EXPECT_EQ(uinfo_email(user), email) << name;
        EXPECT_EQ(uinfo_display(user), display);
    }
    EXPECT_FALSE(user_create("Ann"));
    EXPECT_FALSE(user_create(std::string(50, 'x'))) << "it would be cut into another name";

    // The variables are reset and loaded again, so that the 5 comes from the disk and not from
    // memory.
    vars_defaults();
    ASSERT_TRUE(vars_load(true));
    EXPECT_EQ(vars.last_uid, 5) << "every id is on the disk before it is used, and a refusal spends none";
}

TEST_F(Sessions, ANewAccountStartsWithFriends) {
    const Uinf &ann = account("ann"), &bob = account("bob");
    EXPECT_EQ(friends_of(bob), "Bob Ann ");

    // The unknown name "nobody" is passed over, and Cy does not get herself. Ann, who now wants
    // all new users as friends, gains Cy, but not Bob, who came before she asked for it.
    configure("friends_of_all_users nobody bob\nuser_add_self_friend false");
    ASSERT_TRUE(user_create2("guest1", true));
    ASSERT_TRUE(user_value_set(ann.uid, "all_users_friends", "true"));
    EXPECT_EQ(friends_of(account("cy")), "Bob ");
    EXPECT_EQ(friends_of(ann), "Ann Cy ");

    // As a site default the preference gives Dan everybody who has an account, himself included,
    // but not the guest.
    ASSERT_TRUE(user_value_set(site_defaults_uid, "all_users_friends", "true"));
    EXPECT_EQ(friends_of(account("dan")), "Ann Bob Cy Dan ");
    // Eve is the sixth account and reaches the limit of 6. The preference is no longer followed,
    // for her or for Ann, and only Bob is still added by name.
    configure("friends_of_all_users bob\nuser_max_add_all_friends 6");
    EXPECT_EQ(friends_of(account("eve")), "Eve Bob ");

    const auto visited = std::make_shared<int>(0);
    // One turn is enough for all six accounts: the guest and the five others. Ann's list now ends
    // with Bob, whom this pass has added, and still lacks Eve.
    EXPECT_FALSE(user_friends_of_all_do(visited)(turn()));
    EXPECT_EQ(*visited, 6);
    EXPECT_EQ(friends_of(ann), "Ann Cy Dan Bob ");
}

TEST_F(Sessions, ADeletedUserLeavesTheFriendsListsOfThoseWhoAreLoggedIn) {
    const Uinf &ann = account("ann"), &bob = account("bob"), &cy = account("cy");
    log_in(bob);
    ASSERT_TRUE(user_del(1, ann.uid));
    // Bob is logged in and loses Ann at once, which leaves "Bob ". Cy is not, and her stored list
    // still reads "Cy Ann ".
    EXPECT_EQ(friends_of(bob) + friends_of(cy), "Bob Cy Ann ");
}

TEST_F(Sessions, ASilentSessionEndsAndItsTokenBringsItBackForADay) {
    const int uid = account("ann").uid;
    loggedin_entry* session =
        &user_login_complete(*uinfo_find(1, uid), "", login_state_idle, {0x0a000001, true, desktop});
    const int token = session->token;
    session->after_logout_page = std::string(300, 'p');
    session->override_check_main_window = "last";
    session->listen_port = 4000;

    // After 100 seconds the session is still there, and the contact starts the count anew. Then
    // 121 seconds without one are enough to end it.
    pass(100);
    loggedin_expire();
    ASSERT_TRUE(loggedin_contacted_now2(1, uid));
    pass(121);
    loggedin_expire();
    EXPECT_EQ(users_num_online(), 0);
    EXPECT_EQ(user_state_get(1, uid), presence_offline);

    // The saved session has a fixed layout with big-endian numbers, so sizes and offsets must not
    // shift, or sessions already on the disk could not be read. The cast to int32_t lets -2
    // compare as a signed number.
    const std::string image = read_file(file_loggedin(uid));
    ASSERT_EQ(image.size(), 676u);
    const std::pair<int, int> numbers[] = {{0, 100},          {16, token}, {20, 1},  {24, uid}, {92, desktop},
                                           {132, 0x0a000001}, {152, -2},   {200, 2}, {412, 1}};
    for (const auto& [offset, value] : numbers) EXPECT_EQ(int32_t(get_be32(&image[offset])), value) << offset;
    // The page had 300 characters. Its field has 200 bytes, of which the last is kept for the
    // terminating zero, and the next number follows at 212 + 200 = 412.
    EXPECT_EQ(image.substr(212, 200), std::string(199, 'p') + '\0');
    EXPECT_STREQ(&image[520], "last");
    struct stat about;
    ASSERT_EQ(stat(file_loggedin(uid).c_str(), &about), 0);
    // The file contains the token, so neither the group nor others may have any access to it.
    EXPECT_EQ(about.st_mode & 077, 0u);

    EXPECT_FALSE(come_back(uid, token - 1));
    EXPECT_FALSE(user_find_loggedin(1, uid, token, [](const loggedin_entry&) { return false; }));
    EXPECT_EQ(user_state_get(1, uid), presence_offline) << "a stranger with the token has not made him appear";
    // The old entry is gone once the session has ended, so the pointer must be taken anew from
    // what comes back. The session returns idle, as it was, and with its friends loaded.
    ASSERT_TRUE(session = come_back(uid, token));
    EXPECT_EQ(user_state_get(1, uid), presence_idle);
    EXPECT_EQ(session->friends.size(), 1u);

    session->listen_port = 4000;
    // After a restart nothing is listening on the old port any more, so the number 4000 must not
    // survive it.
    user_exit();
    ASSERT_TRUE(session = come_back(uid, token));
    EXPECT_EQ(session->listen_port, listen_restarted);

    user_exit();
    pass(24 * 3600 + 1);
    EXPECT_FALSE(come_back(uid, token));
    EXPECT_FALSE(file_exists(file_loggedin(uid)));
}

TEST_F(Sessions, ALogoutABanAndANewPasswordCloseEveryWayBack) {
    account("ann");
    const std::function<void(const Uinf&)> ends[] = {
        [](const Uinf& user) { user_logout2(1, user.uid); },
        [](const Uinf& user) { change(user, "f_banned", "1"); },
        [](const Uinf& user) { change(user, "pass", "another"); },
    };
    int n = 0;
    for (const auto& end : ends) {
        // Each way of ending is tried on a running session and on one that has already ended and
        // is only on the disk. That makes six accounts, bob1 to bob6.
        for (const bool expired : {false, true}) {
            const Uinf& user = account("bob" + std::to_string(++n));
            const int token = log_in(user).token;
            const std::string key = remembered_login_add(user.uid, "abcdefgh");
            if (expired) user_logout(user_find_online(user.uid));
            end(user);
            // The ban is lifted before the checks, so that they show the token and the key to be
            // gone and not merely the user to be barred.
            change(user, "f_banned", "0");
            EXPECT_FALSE(come_back(user.uid, token)) << n;
            EXPECT_FALSE(remembered_login_password(user.uid, key)) << n;
            EXPECT_EQ(user_state_get(1, user.uid), presence_offline) << n;
        }
    }
}

TEST_F(Sessions, ARememberedLoginNeedsBothItsKeyAndItsLine) {
    std::vector<std::string> keys;
    // Only ten are kept, so the eleventh pushes out the first: keys[0] fails below although nobody
    // has forgotten it, while keys[1] still works.
    for (int i = 0; i < 11; i++) keys.push_back(remembered_login_add(7, "pass wörd " + std::to_string(i)));
    const std::string file = read_file(file_user_file(7, "remembered.dat"));
    EXPECT_FALSE(contains(file, keys[5]) || contains(file, "70617373")) << "neither the key nor \"pass\" in hex";

    EXPECT_EQ(remembered_login_password(7, keys[5]), "pass wörd 5");
    remembered_login_forget(7, keys[5]);
    for (const std::string& wrong : {keys[0], keys[5], keys[1] + "x", std::string()})
        EXPECT_FALSE(remembered_login_password(7, wrong));
    EXPECT_EQ(remembered_login_password(7, keys[1]), "pass wörd 1");
    pass(366 * 24 * 3600);
    EXPECT_FALSE(remembered_login_password(7, keys[1]));
}

TEST_F(Sessions, TenFailuresBlockAnAddressAndNameUntilTheyRestForTenMinutes) {
    pass(0);
    const auto fail = [](int times, const char* name = "bob") {
        while (times-- > 0) pass_fail_add("10.0.0.1", name);
    };
    const auto blocked = [] { return pass_fail_recent("10.0.0.1", "bob"); };
    fail(9);
    // The first nine failures have lapsed after 601 seconds, so the next nine stand alone and do
    // not block. The tenth comes under "BOB", which counts as the same name.
    pass(601);
    fail(9);
    EXPECT_FALSE(blocked());
    fail(1, "BOB");
    EXPECT_FALSE(pass_fail_recent("10.0.0.2", "bob") || pass_fail_recent("10.0.0.1", "ann"));
    // Being asked about a blocked pair starts its ten minutes again. Otherwise the second look,
    // 1198 seconds after the last failure, would find it free.
    for (int tries = 0; tries < 2; tries++) {
        pass(599);
        EXPECT_TRUE(blocked());
    }
    pass(600);
    EXPECT_FALSE(blocked());

    fail(10);
    for (int i = 0; i < 60'000; i++) fail(1, std::to_string(i).c_str());
    EXPECT_TRUE(blocked()) << "his own failures have washed the block out";
    EXPECT_TRUE(pass_fail_recent("10.0.0.1", "59999")) << "a name that is not counted could be guessed for ever";
    // One second makes the block older than what follows. The 50,000 new addresses then push it
    // out of the table, which the 60,000 names from his own address could not do.
    pass(1);
    for (int i = 0; i < 50'000; i++) pass_fail_add("10.1." + std::to_string(i), "bob");
    EXPECT_FALSE(blocked()) << "the table grows without bound";
}

TEST_F(Sessions, AProxysVisitorIsBlockedBeforeTheOthersWhoAreBoundedTogether) {
    pass(0);
    // The address is that of the proxy, followed by the visitor it names.
    const auto fail = [](int visitor) { pass_fail_add("10.0.0.9 10.1.0." + std::to_string(visitor), "bob"); };
    for (int times = 0; times < 10; times++) fail(1);
    // Visitor 2 never repeats a name, but his failures also count together, so he is blocked even
    // for "ann", which he has not tried.
    for (int i = 0; i < 1000; i++) pass_fail_add("10.0.0.9 10.1.0.2", std::to_string(i));
    EXPECT_TRUE(pass_fail_recent("10.0.0.9 10.1.0.1", "bob") && pass_fail_recent("10.0.0.9 10.1.0.2", "ann"));
    EXPECT_FALSE(pass_fail_recent("10.0.0.9 10.1.0.3", "bob") || pass_fail_recent("10.0.0.9 10.1.0.3", "ann"));
    EXPECT_TRUE(pass_fail_recent("10.0.0.9", "bob")) << "without naming anybody";
    // These 190 visitors fail once each, which with the ten of visitor 1 makes 200 for "bob"
    // through this proxy. Now visitor 3 is blocked for that name without a failure of his own.
    for (int visitor = 10; visitor < 200; visitor++) fail(visitor);
    EXPECT_TRUE(pass_fail_recent("10.0.0.9 10.1.0.3", "bob"));
    EXPECT_FALSE(pass_fail_recent("10.0.0.8 10.1.0.1", "bob"));
}

TEST_F(Sessions, FriendsAreToldOfComingAndGoingButNotOfEveryChange) {
    const Uinf &ann = account("ann"), &bob = account("bob");
    ASSERT_TRUE(user_set_friend_prefs(bob.uid, {.online = true, .offline = true}));
    // Bob logs in twice, and still each piece of news must reach him once. The second entry is the
    // one that is looked at.
    log_in(bob);
    loggedin_entry& bobs = log_in(bob);
    log_in(ann);
    user_state_set3(1, ann.uid, presence_online, 0, "At lunch");
    user_state_set(1, ann.uid, presence_idle);
    user_state_set(1, ann.uid, presence_online);
    user_logout2(1, ann.uid);
    EXPECT_EQ(bobs.popup, "Ann is online\nAnn has gone offline\n");
    EXPECT_TRUE(bobs.friends_reload);

    // One round adds 14 + 21 = 35 characters, so forty would make 1400. The text stays below 1000
    // and is cut only between lines.
    for (int i = 0; i < 40; i++) user_logout(&log_in(ann));
    EXPECT_LE(bobs.popup.size(), 999u);
    EXPECT_TRUE(bobs.popup.ends_with('\n'));

    ASSERT_TRUE(user_del(1, ann.uid));
    EXPECT_EQ(friends_of(bob), "Bob ");
    user_logout(&bobs);
    EXPECT_TRUE(local_online_get_interested(1, bob.uid).empty());
}

TEST_F(Sessions, UpdatesAndRequestsWaitWithinTheirLimits) {
    const Uinf &ann = account("ann"), &bob = account("bob");
    EXPECT_EQ(user_request_talk({1, bob.uid, "Bob"}, 1, 1, ann.uid).text, "Ann is not online");
    loggedin_entry& session = log_in(ann, desktop);

    // The update asks for a newer client than this session has, so it is not stored and does not
    // count towards the 51 below.
    EXPECT_FALSE(user_xmsg_add2(1, ann.uid, desktop + 1, "new", "", false));
    // With true at the end an update replaces the earlier one of the same name, so "once" takes a
    // single place, with "new" in it. The bound of 100 ends the loop should nothing be refused.
    for (const char* data : {"old", "new"}) EXPECT_TRUE(user_xmsg_add2(1, ann.uid, 0, "once", data, true));
    while (user_xmsg_add(1, ann.uid, "many", "x")) ASSERT_LT(session.updates.size(), 100u);
    EXPECT_EQ(session.updates.size(), 51u);
    EXPECT_EQ(session.updates.front().data, "new");

    // In the stored form \c stands for a colon inside a name, since the colon itself separates the
    // fields. The chat and four talks fill the five places, and the fifth talk is refused.
    ASSERT_TRUE(user_add_request(ann.uid, "chat 9:2:30:A\\cB:Cy:").ok);
    for (int talk = 1; talk <= 5; talk++)
        EXPECT_EQ(user_request_talk({1, bob.uid, "Bob: the 2nd"}, talk, 1, ann.uid).ok, talk < 5);
    user_request first = user_getrequest(session).value();
    EXPECT_TRUE(first.is_chat && first.uid == 30 && first.display == "A:B" && first.inviter == "Cy");
    // Reading a request does not remove it. Only when the chat has been freed does the next
    // oldest, talk 1, come up.
    user_request_free(1, ann.uid, 2, 9);
    first = user_getrequest(session).value();
    EXPECT_TRUE(!first.is_chat && first.id == 1 && first.uid == bob.uid && first.display == "Bob: the 2nd");

    ASSERT_TRUE(user_ignore_change(ann.uid, [&](friend_list& list) { friends_list_add(list, 1, bob.uid, "Bob", ""); }));
    EXPECT_EQ(user_request_talk({1, bob.uid, "Bob"}, 6, 1, ann.uid).text, "Ann is not available");
}

TEST_F(Sessions, OnAFullSiteNobodyAtWorkGivesWayUnlessHisAddressHasMoreThanHalf) {
    configure("max_online_users 4");
    constexpr uint32_t office = 0x0a000001, home = 0x0a000002, elsewhere = 0x0a000003;
    std::vector<const Uinf*> users;
    for (const char* name : {"ann", "bob", "cid", "dan"}) users.push_back(&account(name));
    const auto come = [&](int n, uint32_t address) -> loggedin_entry& {
        return user_login_complete(*users[n], "", login_state_online, {address});
    };
    const auto is_in = [&](int n) { return user_find_online(users[n]->uid) != nullptr; };
    for (int n = 0; n < 4; n++) come(n, n < 2 ? office : home);
    EXPECT_FALSE(loggedin_make_room({elsewhere}));

    // Bob has been silent for 299 seconds and keeps his place. At 300 he must give way, while the
    // other three have just been in contact.
    pass(299);
    for (const int n : {0, 2, 3}) loggedin_contacted_now2(1, users[n]->uid);
    EXPECT_FALSE(loggedin_make_room({elsewhere}));
    pass(1);
    EXPECT_TRUE(loggedin_make_room({office})) << "to his colleague, too";
    EXPECT_FALSE(is_in(1));

    come(1, home);                                        // which has three now
    // Home has three of the four places, more than half, so one of its users must yield though all
    // are active. It is the one whose last command is oldest, and only for a visitor from another
    // address.
    user_find_online(users[2]->uid)->last_command -= 60;  // his page still polls
    EXPECT_FALSE(loggedin_make_room({home}));
    EXPECT_TRUE(loggedin_make_room({elsewhere}));
    EXPECT_FALSE(is_in(2));
    EXPECT_TRUE(is_in(0) && is_in(1) && is_in(3));
}

TEST_F(Sessions, FoldersKeepTheirPositions) {
    const Uinf& ann = account("ann");
    EXPECT_EQ(user_folder_names_add(ann.uid, "early"), -1);
    log_in(ann);
    for (int i = 0; i < 99; i++) ASSERT_EQ(user_folder_names_add(ann.uid, "f" + std::to_string(i)), i);
    EXPECT_EQ(user_folder_names_add(ann.uid, "too many"), -1);
    EXPECT_EQ(user_folder_names_add(ann.uid, "f7"), 7);
    // Deleting leaves a gap and moves nobody, because messages would otherwise land in other
    // folders. The next new name fills it, which is why "Work" gets 2.
    ASSERT_TRUE(user_folder_name_delete(ann.uid, 2));
    // A name ends at its first line break, as the file has one name to a line. Here nothing is
    // left of it, so it is refused.
    EXPECT_EQ(user_folder_names_add(ann.uid, "\nnothing"), -1);
    EXPECT_EQ(user_folder_names_add(ann.uid, "Work\r\nf3"), 2);
    EXPECT_EQ(user_folder_names_read(ann.uid).names, user_folder_names_get(ann.uid)->names);
    EXPECT_EQ(user_folder_names_read(ann.uid).names.at(2), "Work");

    // A count above the limit is cut to 99 even if the names are missing. A negative count or a
    // first line without its second number gives no folders.
    const std::pair<const char*, size_t> files[] = {{"120 5\na\n", 99}, {"-1 5\na\n", 0}, {"2\na\nb\n", 0}, {"", 0}};
    for (const auto& [text, count] : files) {
        write_file(file_user_file(ann.uid, "folder_names.txt"), text);
        EXPECT_EQ(user_folder_names_read(ann.uid).names.size(), count) << text;
    }
}

TEST_F(Sessions, FolderNamesThatCouldNotBeReadAtLoginAreNotLost) {
    const Uinf& ann = account("ann");
    const std::string path = file_user_file(ann.uid, "folder_names.txt");
    // Opening a link to itself fails with ELOOP, which is not the same as a missing file. Adding a
    // name then must not write a new list over one that may still be there.
    ASSERT_EQ(symlink(path.c_str(), path.c_str()), 0);  // there, but not to be opened
    log_in(ann);
    EXPECT_EQ(user_folder_names_add(ann.uid, "New"), -1);
    EXPECT_FALSE(user_folder_name_delete(ann.uid, 0));

    ASSERT_TRUE(user_folder_names_write(ann.uid, {.names = {"Work"}}));
    EXPECT_EQ(user_folder_names_add(ann.uid, "New"), 1);
    EXPECT_EQ(user_folder_names_read(ann.uid).names, (std::vector<std::string>{"Work", "New"}));
}

TEST_F(Sessions, AUserOfAnotherServerIsKeptWhileHisTokenIsUsed) {
    remote_user_set(record(5, "far", 2), 77, 0);
    EXPECT_FALSE(remote_user_get(2, 5, 78));
    pass(12 * 3600 - 10);
    ASSERT_TRUE(remote_user_get(2, 5, 77));
    // Only a get with the right token renews the twelve hours; remote_user_get2 does not. After
    // the last 20 seconds the token has been unused for 12 hours and 10 seconds.
    pass(12 * 3600 - 10);
    remote_users_expire();
    ASSERT_TRUE(remote_user_get2(2, 5));
    pass(20);
    remote_users_expire();
    EXPECT_FALSE(remote_user_get2(2, 5));
}

TEST_F(Sessions, OfAnotherServersManyUsersTheLongestUnusedGoesFirst) {
    remote_user_set(record(1, "other", 3), 77, 0);
    for (int uid = 1; uid <= 10'000; uid++) remote_user_set(record(uid, "far", 2), 77, 0);
    // User 1 is renewed by use and user 2 by being set again, so 3 and 4 are now the longest
    // unused. The two newcomers above 10,000 push out just these, while the older user of server 3
    // stays, as each server has its own limit.
    ASSERT_TRUE(remote_user_get(2, 1, 77));
    remote_user_set(record(2, "far", 2), 78, 0);
    for (int uid = 10'001; uid <= 10'002; uid++) remote_user_set(record(uid, "far", 2), 77, 0);
    std::vector<int> gone;
    for (int uid = 1; uid <= 10'002; uid++)
        if (!remote_user_get2(2, uid)) gone.push_back(uid);
    EXPECT_EQ(gone, (std::vector{3, 4}));
    EXPECT_TRUE(remote_user_get2(3, 1));
}

}  // namespace

// Presence, on this server and between servers, inside the test's own process.
#include "users/online.h"

#include "base/lib_time.h"
#include "shell/shell.h"
#include "support/set_clock.h"
#include "table_site.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/online_servers.h"

namespace {

class Presence : public table_site {
protected:
    Presence() { set_clock(time_now()); }

    void become_slave() {
        set("master master.example\nlog_info on 10MB 2 flush");
        kalto_reload();
        ASSERT_TRUE(kalto_isslave());
    }

    // A logged-in user at a browser, who has that user as a friend.
    static loggedin_entry& watcher(int uid, int friend_hid, int friend_uid) {
        const Uinf& user = add(uid, "watcher" + std::to_string(uid));
        EXPECT_TRUE(user_friends_add(uid, friend_hid, friend_uid, "Ann", ""));
        return user_login_complete(user, "", login_state_online);
    }

    static bool was_told(loggedin_entry& entry) { return std::exchange(entry.friends_reload, false); }
    static int last_online(const Uinf& user) { return uinfo_geti(user, user_int::last_online); }
};

TEST_F(Presence, AChangeIsCountedAndSavedInPlace) {
    Uinf& ann = add(1, "ann");
    EXPECT_EQ(user_state_get_online_ago(1, 1), online_ago_unknown);
    const struct {
        int state, seconds_ago, online, idle, last_online_ago;
    } steps[] = {
        {presence_online, 0, 1, 0, 0},    {presence_idle, 300, 0, 1, 300},
        {presence_offline, 0, 0, 0, 300},  // he was not online then either
        {presence_online, 0, 1, 0, 0},    {presence_online, 500, 1, 0, 0},
    };
    for (const auto& step : steps) {
        ASSERT_TRUE(user_state_set2(1, 1, step.state, step.seconds_ago));
        EXPECT_EQ(user_state_get(1, 1), step.state);
        EXPECT_EQ(std::pair(user_state_num_online(), user_state_num_idle()), std::pair(step.online, step.idle));
        EXPECT_EQ(time_now() - last_online(ann), step.last_online_ago);
        EXPECT_EQ(user_state_get_online_ago(1, 1), step.last_online_ago);
        EXPECT_TRUE(contains(users_dat().substr(ann.file_pos), "|s:" + std::to_string(step.state) + "|"));
    }
    const std::string before = users_dat();
    EXPECT_TRUE(user_state_set3(1, 1, presence_online, 0, ""));
    EXPECT_EQ(users_dat(), before);

    ASSERT_TRUE(user_state_set2(1, 1, presence_idle, -1000));
    EXPECT_EQ(user_state_get_online_ago(1, 1), 0) << "a time in the future";
    EXPECT_FALSE(user_state_set(1, 99, presence_online));
    EXPECT_EQ(user_state_get(1, 99), presence_unknown);
    EXPECT_STREQ(user_state_string(9), "Unknown (Error)");
}

TEST_F(Presence, AStatusMessageIsOnePlainLine) {
    add(1, "ann");
    set("append_admin_status_text Admin");
    for (const auto& [given, kept] :
         {std::pair{"At lunch", "At lunch"}, {"a <b>", "a "}, {"b>\n<", "b"}, {"c\rd", "c"}}) {
        ASSERT_TRUE(user_state_set3(1, 1, presence_offline, 0, given));
        EXPECT_EQ(user_state_get_status_message(1, 1, false), kept);
    }
    ASSERT_TRUE(user_state_set(1, 1, presence_online));
    EXPECT_EQ(user_state_get_status_message(1, 1, true), "Admin, c");
}

TEST_F(Presence, WatchersAreToldOfChangesOnly) {
    add(1, "ann");
    loggedin_entry& bob = watcher(2, 1, 1);
    loggedin_entry& stranger = watcher(3, 1, 99);
    was_told(bob), was_told(stranger);

    user_state_set(1, 1, presence_online);
    EXPECT_TRUE(was_told(bob));
    user_state_set3(1, 1, presence_online, 0, "");
    EXPECT_FALSE(was_told(bob));
    user_state_set3(1, 1, presence_online, 0, "Busy");
    EXPECT_TRUE(was_told(bob));
    user_state_get_and_tell(1, 1);
    EXPECT_TRUE(was_told(bob));
    EXPECT_FALSE(was_told(stranger));

    main_setexit();
    user_state_set(1, 1, presence_offline);
    EXPECT_FALSE(was_told(bob));
}

TEST_F(Presence, AnInterestIsHeldOnce) {
    for (int twice = 0; twice < 2; twice++) {
        local_online_add_interest(5, 1, 2);
        local_online_add_interest(5, 1, outside_uid);
        EXPECT_TRUE(online_tellme(8, 1, 2, true));
    }
    local_online_add_interest(6, 1, 2);
    local_online_add_interest(7, 2, 1);
    local_online_del_interest(5, 1, 2);
    local_online_del_interest(9, 1, 2);
    EXPECT_EQ(local_online_get_interested(1, 2), std::vector{6});
    EXPECT_TRUE(local_online_get_interested(1, outside_uid).empty());

    EXPECT_EQ(online_servers_interested(1, 2), std::vector{8});
    EXPECT_FALSE(online_tellme(8, 1, 2, false));
    EXPECT_TRUE(online_servers_interested(1, 2).empty());
}

TEST_F(Presence, LinesFromAnotherServerAreApplied) {
    become_slave();
    const struct {
        std::string line;
        int state, seconds_ago;
        std::string message;
    } steps[] = {
        {"2 7", presence_unknown, online_ago_unknown, ""},
        {"2 7 3 120 back  at three\r\n", presence_idle, 120, "back  at three"},
        {"2\t7 2\n", presence_online, 0, "back  at three"},
        {"2 7 1 -1", presence_offline, online_ago_unknown, ""},
        {user_state_line(2, 7, 3, 500, " a:b|c\n<d>"), presence_idle, 500, " a:b|c\n<d>"},
    };
    for (const auto& step : steps) {
        user_state_apply_line(step.line);
        EXPECT_EQ(user_state_get(2, 7), step.state) << step.line;
        EXPECT_EQ(user_state_get_online_ago(2, 7), step.seconds_ago) << step.line;
        EXPECT_EQ(user_state_get_status_message(2, 7, true), step.message) << step.line;
    }
    EXPECT_EQ(user_state_num_online() + user_state_num_idle(), 0);
}

TEST_F(Presence, LinesForAnotherServer) {
    EXPECT_EQ(user_state_line(2, 7, 3, -1, "a\nb"), "2 7 3 -1 a\\nb\n");
    for (const char filler : {'x', ':'}) {
        const std::string line = user_state_line(2, 7, 3, 0, std::string(5000, filler));
        EXPECT_NEAR(line.size(), 998.5, 0.5);
        EXPECT_TRUE(line.ends_with(filler == 'x' ? "x\n" : "\\c\n"));
    }

    add(1, "ann");
    EXPECT_EQ(user_state_lines_with_hid(1), "");
    add(5, "bob").state = add(1, "far", 2).state = presence_idle;
    EXPECT_EQ(user_state_lines_with_hid(1), "1 5 3 -1 \n");
}

TEST_F(Presence, ASlaveKeepsARemoteUserWhileSomebodyWatchesHim) {
    become_slave();
    loggedin_entry& bob = watcher(1, 2, 7);
    user_state_add_interest(2, 7);
    user_state_apply_line("2 7 2 0 Here");
    EXPECT_TRUE(was_told(bob));
    user_state_apply_line("2 7 2 0 Here");
    EXPECT_FALSE(was_told(bob));

    user_state_expire_remote();
    EXPECT_TRUE(was_told(bob));
    EXPECT_EQ(user_state_get(2, 7), presence_unknown);
    EXPECT_EQ(user_state_get_status_message(2, 7, true), "");
    EXPECT_EQ(user_state_get(1, 1), presence_online);

    user_state_apply_line("2 7 2");
    user_logout(&bob);
    EXPECT_EQ(user_state_get(2, 7), presence_online);
    user_state_del_interest(2, 7);
    EXPECT_EQ(user_state_get(2, 7), presence_unknown);

    EXPECT_FALSE(contains(dir.log("info"), "ref=0"));
    user_state_del_interest(2, 7);
    EXPECT_TRUE(contains(dir.log("info"), "Should not delete interest for user with ref=0"));
}

TEST_F(Presence, TheUsersOfALostSlaveGoOfflineUnsaved) {
    loggedin_entry& bob = watcher(1, 2, 7);
    Uinf &lost = add(7, "ann", 2), &other = add(7, "ann", 3);
    lost.state = other.state = presence_online;
    const std::string before = users_dat();
    was_told(bob);

    user_state_expire(2);
    EXPECT_EQ(std::pair(lost.state, other.state), std::pair(presence_offline, presence_online));
    EXPECT_TRUE(was_told(bob));
    EXPECT_EQ(users_dat(), before);
    EXPECT_EQ(user_state_num_online(), 1);
}

}  // namespace

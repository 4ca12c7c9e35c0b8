// Every command against everybody, in a private group: nobody reads or changes what he may not.
#include "discussion_pages/group_site.h"

namespace {

// The order is the rule of the first test: it tries each role from visitor up to the one just
// below what a command needs. The same numbers index role_names and the fixture's users, so a new
// role needs an entry at the same place in both.
enum role { visitor, stranger, banned, member, moderator, owner, administrator };
constexpr const char* role_names[] = {"visitor", "stranger", "banned", "member", "moderator", "owner", "administrator"};

struct command_case {
    const char* command;
    // The lowest role that is let through. Every role below it is tried and must be refused; of
    // those that may, this one alone is tried.
    role needs;
    // Decides what counts as success in WhoeverMayDoes: a different state() afterwards if true,
    // the group's secret word in the answer if false.
    bool changes;  // else it shows something of the group
    // Added behind the fields that run() sends with every command. The letters GID in a value
    // stand for the id of the group under test.
    form_fields fields = {};
};

const form_fields ticked{{"c_i_0", "1"}, {"c_del_0", "3"}};
const form_fields newcomer{
    {"c_i_0", "1"}, {"c_hid_0", "1"}, {"c_uid_0", "3"}, {"c_display_0", "cid"}, {"c_post_0", "on"}};
// GID is filled in by run(), because the id is not known until the group has been made.
const form_fields subscription{{"c_i_0", "1"}, {"c_hid_0", "1"}, {"c_gid_0", "GID"}, {"c_im_0", "on"}};

// Article 1 has a file and the reply 2; 3 waits. All are by somebody else.
const command_case commands[] = {
    {"group_items", member, false},
    {"group_items", member, false, {{"isfiles", "1"}}},
    {"group_items", member, true, {{"is_send_prefs", "1"}, {"send_im", "on"}}},
    {"group_list", member, false},
    {"r_search_items", member, false},
    {"group_menu", member, false},
    {"r_group_page_up", member, false},
    {"r_group_page_down", member, false},
    {"r_group_page_top", member, false},
    {"cmd_group_change_order", member, false},
    {"cmd_group_change_order_thread", member, false},
    {"cmd_thread_items", member, false},
    {"group_item", member, false},
    {"group_item", member, false, {{"item", "0"}}},
    {"group_item", moderator, false, {{"item", "3"}}},
    {"cmd_next_article", member, false},
    {"cmd_next_thread", member, false},
    {"cmd_prev_article", member, false, {{"item", "2"}}},
    {"cmd_prev_thread", member, false, {{"item", "2"}}},
    {"cmd_group_intro", member, false},
    {"r_files_search", member, false},
    {"r_files_up", member, false},
    {"r_files_down", member, false},
    {"r_files_menu", member, false},
    {"cmd_chat_files", member, false},
    {"cmd_read_file", member, false},
    {"r_members", member, false},
    {"r_members_new", member, false},
    {"r_search_group", member, false, {{"words", "ecretGID"}, {"sort_by", "3"}}},
    {"cmd_post", member, false},
    {"cmd_reply", member, false},
    {"cmd_edit", member, false},
    {"cmd_members_add", owner, false},
    {"cmd_group_mod", owner, false},

    {"cmd_set_read", member, true, {{"read", "1"}}},
    {"cmd_set_read", member, true, {{"read", "1"}, {"all", "1"}}},
    {"cmd_set_watch", member, true},
    {"cmd_set_no_watch", member, false},
    {"cmd_set_ignore", member, true},
    {"cmd_set_no_ignore", member, false},
    {"add_rating", member, true, {{"rating", "5"}}},
    {"add_rating_then_show_items", member, true, {{"rating", "5"}}},
    {"add_rating_then_close", member, true, {{"rating", "5"}}},
    {"add_rating", moderator, true, {{"rating", "5"}, {"item", "3"}}},
    {"set_rating", member, true, {{"set_rating", "5"}}},
    {"set_min_rating", member, true, {{"set_min_rating", "6"}}},
    {"r_post", member, true, {{"message", "Hello"}}},
    {"r_post", member, true, {{"message", "Hello"}, {"save_draft", "true"}}},
    {"cmd_sub_set", member, true, {{"im", "1"}}},
    {"cmd_sub_save", member, true, subscription},
    {"cmd_subscribe_groups", member, false, subscription},
    {"r_post", moderator, true, {{"message", "Changed"}, {"edit_item", "1"}}},
    {"cmd_set_accepted", moderator, true, {{"item", "3"}}},
    {"cmd_accept_multi", moderator, true, ticked},
    {"cmd_delete", moderator, true},
    {"cmd_delete_thread", moderator, true},
    {"cmd_delete_from_sender", moderator, true},
    {"cmd_delete_multi", moderator, true, ticked},
    {"cmd_move_article", moderator, true, {{"from_gid", "GID"}, {"from_n", "2"}, {"to_gid", "1"}}},
    {"cmd_delete_file", owner, true},
    {"r_members_set", owner, true, newcomer},
    {"r_members_adding", owner, true, newcomer},
    {"group_ban_user", owner, true, {{"user_hid", "1"}, {"user_uid", "5"}}},
    {"r_newgroup", owner, true, {{"title", "Opened"}}},
    {"r_delete_group", owner, true},
    {"cmd_delete_multi2", administrator, true, {{"c_i_0", "1"}, {"c_del_0", "GID_1"}}},
    {"cmd_test_post", administrator, true, {{"num_copies", "2"}}},
};

class Rights : public testing::Test {
protected:
    // "Public" has to be the first group. It takes id 1, which cmd_move_article uses as its
    // target, and last_gid starts at 1 so that make_group() goes on with 2.
    void SetUp() override {
        ASSERT_TRUE(site.start() && eve.join() && mel.join() && mo.join());
        site.create(site.ann, "Public");
    }

    // All that it holds has the word "ecret" and its id.
    std::string make_group() {
        // Foretells the id that the server will give next, since the title must hold it before the
        // group exists. The first call makes "Secret2x" and gets id 2, so that a search for
        // "Secret" + gid finds it. A group made in any other way in between would break the match.
        const std::string secret = "Secret" + std::to_string(++last_gid) + "x";
        const std::string gid = site.create(site.bob, secret,
                                            {{"isprivate", "on"},
                                             {"defaultpost", "on"},
                                             {"ismoderated", "on"},
                                             {"isratings", "on"},
                                             {"intro", secret}});
        // Eve gets every other right together with the ban, so her refusals show that the ban
        // outweighs them.
        site.set_member(site.bob, gid, eve, {"post", "add", "mod", "moderate", "ban"});
        site.set_member(site.bob, gid, mel, {"post"});
        site.set_member(site.bob, gid, mo, {"post", "moderate"});
        site.set_member(site.bob, gid, site.dan, {"post"});
        const form_fields text{{"gid", gid}, {"subject", secret}, {"message", secret}};
        // The order of these three posts fixes the article numbers that the commands rely on: 1
        // with the file, 2 as the reply to it, and 3, which waits because Dan may post but not
        // moderate.
        site.post_files(site.ann, gid, {secret}, text);
        site.ann.send("r_post", text + form_fields{{"item", "1"}});
        site.dan.send("r_post", text);
        return gid;
    }

    // The group's files, and what the user keeps of it.
    std::string state(const std::string& gid, role who) {
        // The record in groups.dat is part of the state because some changes, such as a new title,
        // need not touch the group's own directory.
        std::string bytes = site.server.read("groups.dat");
        std::error_code gone;  // a deleted group's files go while we look
        for (std::filesystem::recursive_directory_iterator entry(site.server.path("items/" + gid), gone), end;
             !gone && entry != end; entry.increment(gone))
            if (entry->is_regular_file(gone)) bytes += read_file(entry->path());
        // A visitor has no entry in users, so this return also keeps the null pointer from being
        // used below.
        if (who == visitor) return bytes;
        // Subscriptions and messages are kept with the user and not with the group, so they are
        // read through his own pages. Without them a change such as cmd_sub_set could go unseen.
        return bytes +
               site.probe(*users[who], "cmd_list_groups", {}, "||begin_line||||gid||||im_checked|| ||end_sub||") +
               site.probe(*users[who], "read_old_messages", {{"page_type", "4"}},
                          "||begin_line||||row_mid|| ||end_msg||");
    }

    // Sends one command as the given role. The defaults point at article 1, its thread and file 1,
    // so a row in the table names just what differs. An empty version sends no v1 field.
    std::string run(const command_case& each, const std::string& gid, role who, const char* version = "") {
        form_fields fields =
            article(gid, 1) + form_fields{{"hid", "1"}, {"thread_item", "1"}, {"fid", "1"}} + each.fields;
        // Works inside longer values too: for group 2, "GID_1" becomes "2_1" and "ecretGID"
        // becomes "ecret2".
        for (auto& [name, value] : fields) value = str_replace(value, "GID", gid);
        if (*version) fields.emplace_back("v1", version);
        // Posted straight to the server, without a user's login.
        if (who == visitor) return site.server.post(fields + form_fields{{"cmd", each.command}}).body;
        return users[who]->send(each.command, fields).body;
    }

    group_site site{"direct_discussion_group_access true\n"};
    test_user eve{site.server, "eve"}, mel{site.server, "mel"}, mo{site.server, "moe"};
    // Indexed by role. Bob owns the groups because make_group() creates them in his name, and Cid
    // is the stranger because he is never entered in one.
    test_user* users[7] = {nullptr, &site.cid, &eve, &mel, &mo, &site.bob, &site.ann};
    // Must keep step with the ids that the server gives out; see make_group().
    int last_gid = 1;
};

TEST_F(Rights, NobodyReadsOrChangesWhatHeMayNot) {
    const std::string gid = make_group(), secret = "Secret" + gid;
    // One group serves for all the commands, as none of these calls may change it. A command that
    // needs a member is tried by visitor, stranger and banned, each with and without the desktop
    // client's version.
    for (const command_case& each : commands)
        for (role who = visitor; who < each.needs; who = role(who + 1)) {
            SCOPED_TRACE(std::string(each.command) + " " + form_text(each.fields) + " by the " + role_names[who]);
            // Taken anew for each role, because the state includes what that user keeps himself.
            const std::string before = state(gid, who);
            for (const char* version : {"", desktop_client}) {
                const std::string answer = run(each, gid, who, version);
                // His own list of groups names one from which he has been banned.
                if (who == banned && str_contains(each.command, "cmd_sub")) continue;
                EXPECT_LACKS(answer, secret);
            }
            // Compared once after both versions, and also for the banned user whose answer was
            // passed over above: the continue leaves just the inner loop.
            EXPECT_TRUE(state(gid, who) == before);
        }
    // The readable addresses of the group are tried without a login, as the stranger and as the
    // banned user: four pages by three queries.
    for (const char* page : {"", "/1", "/t1", "/intro"})
        for (const std::string& query : {std::string(), "?tok=" + site.cid.token, "?tok=" + eve.token})
            EXPECT_HAS(site.server.get("/forums/" + gid + page + query).body, "not publicly available");
    EXPECT_LACKS(site.server.get("/files/" + gid + "/1").body, secret);
}

// Or else the refusals above would prove nothing.
TEST_F(Rights, WhoeverMayDoes) {
    std::string gid = make_group();
    for (const command_case& each : commands) {
        SCOPED_TRACE(std::string(each.command) + " " + form_text(each.fields));
        // A row that changes something gets a group of its own, since an earlier row may have
        // deleted the article or the whole group. A row that only shows something uses the latest
        // group, so cmd_set_no_watch runs where cmd_set_watch has just been; moving rows can alter
        // what they meet.
        if (each.changes) gid = make_group();
        // The declarators are evaluated from left to right, so the state is read before the
        // command runs.
        const std::string before = state(gid, each.needs), answer = run(each, gid, each.needs);
        if (each.changes)
            EXPECT_TRUE(state(gid, each.needs) != before) << answer;
        else
            EXPECT_HAS(answer, "Secret" + gid);
    }
}

}  // namespace

// In other places the ids below 1 mean the store of broadcasts, and the like.
TEST(Members, OnlyAPersonCanBeEntered) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.bob, "Small talk");
    // Tries the same id by three ways into a group, saving members, adding them and banning, and
    // joins the answers. One refusal from each gives the count of 3 below.
    const auto enter = [&](const std::string& uid) {
        const form_fields row{{"gid", gid}, {"c_i_0", "1"}, {"c_hid_0", "1"}, {"c_uid_0", uid}, {"c_im_0", "on"}};
        const form_fields banned{{"gid", gid}, {"user_hid", "1"}, {"user_uid", uid}};
        return site.bob.send("r_members_set", row).body + site.bob.send("r_members_adding", row).body +
               site.bob.send("group_ban_user", banned).body;
    };
    for (const std::string uid : {"-2", "-100", "0", "77"})
        EXPECT_EQ(count_of(enter(uid), "No such user (1:" + uid + ")"), 3) << uid;
    // The id -3 is let through like a person's. The next test uses it for people who are entered
    // by their mail address.
    for (const std::string uid : {"-3", "3"}) EXPECT_LACKS(enter(uid), "No such user");
}

TEST(Members, NobodyIsSentArticlesWhoDoesNotWantThem) {
    // Guest logins are needed for the guest further down, and the limit of 2 for the three
    // outsiders at the end.
    group_site site("guest_logins 1\nmax_user_email_out 2\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "Offers", {{"isworld", "on"}});
    site.set_member(site.ann, gid, site.bob, {"add"});
    // Not a mere look: each call first has Bob try to tick both boxes for the member, then reads
    // which ones stayed ticked. The space between the two is part of the result, so " " means
    // neither and "checked " means im alone.
    const auto ticked = [&](const test_user& member) {
        site.set_member(site.bob, gid, member, {"im", "email"});
        return site.probe(site.bob, "r_members", {{"gid", gid}, {"search_for", member.name}},
                          "||begin_line||||c_im_checked|| ||c_email_checked||||end_line||");
    };
    // Cid's own choice about the group, against which Bob's next attempt is measured.
    const auto choose = [&](const form_fields& choice) {
        site.cid.send("cmd_sub_set", form_fields{{"hid", "1"}, {"gid", gid}} + choice);
    };
    EXPECT_EQ(ticked(site.cid), "checked checked");
    choose({{"im", "1"}});
    EXPECT_EQ(ticked(site.cid), "checked ");
    choose({{"del", "1"}});
    EXPECT_EQ(ticked(site.cid), " ");
    // Removing him from the list must not wipe out his refusal, or Bob could delete him, enter him
    // again and tick the boxes.
    site.set_member(site.bob, gid, site.cid, {"del"});
    EXPECT_EQ(ticked(site.cid), " ");
    // Once he has come back by his own choice, Bob can tick both boxes again, even the one that
    // Cid did not choose.
    choose({{"email", "1"}});
    EXPECT_EQ(ticked(site.cid), "checked checked");
    // Dan has said nothing about this group; the setting of his account is enough to keep both
    // boxes empty.
    site.dan.send("r_setuser", {{"messages_from", "2"}});
    EXPECT_EQ(ticked(site.dan), " ");

    test_user guest(site.server, "guest");
    guest.password = "";
    ASSERT_TRUE(guest.login());
    // The guest owns this group, and still may not add anybody to it.
    EXPECT_HAS(site.set_member(guest, site.create(guest, "Buy"), site.ann, {"im"}), "aren't allowed to add users");

    // Three rows with the same id -3 but different hosts and addresses. That is one more than the
    // limit for Bob, while Ann, the administrator, may save the same form.
    form_fields outsiders{{"gid", gid}};
    for (const std::string n : {"1", "2", "3"})
        outsiders = outsiders + form_fields{{"c_i_" + n, "1"},
                                            {"c_hid_" + n, n},
                                            {"c_uid_" + n, "-3"},
                                            {"c_user_email_" + n, n + "@x.test"},
                                            {"c_email_" + n, "on"}};
    EXPECT_HAS(site.bob.send("r_members_set", outsiders).body, "Too many recipients (3). Maximum allowed is 2");
    EXPECT_HAS(site.ann.send("r_members_set", outsiders).body, "Details Saved");
}

// Permission groups, rights, the rules between users, and the checks of a record.
#include "users/user_rights.h"

#include "base/lib_date.h"
#include "users/table_site.h"
#include "users/user_check.h"
#include "users/user_create.h"
#include "users/user_fields.h"
#include "users/user_import.h"
#include "users/user_line.h"
#include "web/tpl.h"

namespace {

// Tries what users may do, with four users whose records stay in the table. Most tests load a
// permission group file, alter a record or a group, and then ask the rights functions, which weigh
// the group, the administrator's status, the host and the settings. The users are references to
// the stored records, so a change that is saved shows in them at once. Others check a record's
// fields, the sender's address and the values that an authentication program supplies.
class Rights : public table_site {
protected:
    static constexpr int standard = 1, restricted = 3, administrators = 5;

    // Made in this order after the base class has loaded the table. ann is an administrator
    // through her id 1, and far has the same id on host 2, so a check that forgets the host would
    // take him for her.
    const Uinf &admin = add(1, "ann"), &bob = add(2, "bob"), &carl = add(3, "carl"), &far = add(1, "far", 2);
};

}  // namespace

TEST_F(Rights, ComeFromTheGroupElseTheDefaultGroupElseTheUserHimself) {
    // His own flag counts only as long as no group decides. It holds with the first group file and
    // is overruled by the standard group of the second.
    ASSERT_TRUE(change(bob, "f_broadcast", "1"));
    EXPECT_TRUE(uinfo_getf(admin, user_flag::root) && !uinfo_getf(bob, user_flag::root));
    use_groups("permission_groups.eg2");
    EXPECT_TRUE(uinfo_get_pflag(bob, user_flag::broadcast));
    EXPECT_FALSE(user_can_create_chats(bob));

    use_groups("permission_groups.eg");
    EXPECT_FALSE(uinfo_get_pflag(bob, user_flag::broadcast));
    EXPECT_TRUE(user_can_create_chats(bob) && user_can_create_chats(far));
    EXPECT_FALSE(user_can_create_chats(nullptr) || user_is_exempt(nullptr) || uinfo_isroot(nullptr));
    ASSERT_TRUE(change(bob, "permissions", std::to_string(restricted)));
    EXPECT_FALSE(user_can_create_chats(bob));
    // With his group gone he falls back to the default group, which allows chats.
    ASSERT_TRUE(user_pgroup_delete(restricted));
    EXPECT_TRUE(user_can_create_chats(bob));

    Uinf copy = bob;
    uinfo_seti(copy, user_int::permissions, administrators);
    // Takes the right from the group itself, so that only being an administrator can still grant
    // it.
    uinfo_setf(*user_pgroup_find(administrators), user_flag::delete_articles, false);
    // This check believes the record it is given, whereas the next one looks up the stored record,
    // which still has the old group until the copy is saved.
    EXPECT_TRUE(user_can_modify_every_group(copy));
    EXPECT_FALSE(user_can_delete_articles(copy)) << "the stored record is no administrator's yet";
    ASSERT_TRUE(uinfo_save(copy, true));
    EXPECT_TRUE(user_can_delete_articles2(1, 2));
    ASSERT_TRUE(change(bob, "permissions", std::to_string(standard)));
    // The two messages stand on different lines of the log, so the pattern has to run across line
    // ends, and it also fixes their order.
    EXPECT_TRUE(match_of(dir.log("warning"), "'2:bob:bob' is now an admin(.|\n)*'2:bob:bob' is no longer an admin"));
}

TEST_F(Rights, AdministratorsPassButGuestsAndStrangersAreNone) {
    use_groups("permission_groups.eg");
    Uinf& group = *user_pgroup_find(standard);
    // Both limits are put on the standard group. They bind bob but neither ann, who is an
    // administrator, nor far, who belongs to another server. Passing a limit still does not make
    // ann exempt.
    uinfo_setf(group, user_flag::prevent_posting, true);
    uinfo_setf2(group, user_flag2::disable_instant_messages, true);
    EXPECT_TRUE(user_prevent_posting(bob) && user_can_use_user_groups(admin) && user_can_use_user_groups(nullptr));
    EXPECT_FALSE(user_prevent_posting(admin) || user_prevent_posting(far) || user_is_exempt(admin));
    EXPECT_FALSE(user_can_use_user_groups(bob) || user_can_use_jabber_gateways(far) || uinfo_isroot(far));

    // Being a guest outweighs the group: carl is in the administrators' group and is still not one
    // of them.
    ASSERT_TRUE(change(carl, "f_is_guest", "1") && change(carl, "permissions", std::to_string(administrators)));
    EXPECT_FALSE(uinfo_isroot(carl));
    EXPECT_TRUE(user_can_use_chat_rooms(carl));
    set("first_user_admin false\nuse_discussions false\nguest_logins_for_online_support_only true");
    EXPECT_FALSE(uinfo_isroot(admin) || user_can_use_discussions(nullptr) || user_can_use_chat_rooms(carl));
}

TEST_F(Rights, NothingIsForABannedUserButWhatTheNewsServerLeavesHim) {
    // The ban is set on a user here and on one elsewhere, because only the first is ours to
    // enforce.
    ASSERT_TRUE(change(bob, "f_banned", "1") && change(far, "f_banned", "1"));
    EXPECT_FALSE(user_can_use_instant_messages(bob) || user_can_use_discussions(bob) || user_can_use_chat_rooms(bob));
    EXPECT_TRUE(user_is_given_discussions(bob));
    EXPECT_TRUE(user_can_use_discussions(far)) << "his own server decides that";
}

TEST_F(Rights, MakingAnAdministratorWorksWithAnyGroups) {
    // The name is found whatever its case.
    ASSERT_TRUE(user_make_admin("BOB"));
    EXPECT_TRUE(uinfo_isroot(bob));
    use_groups("permission_groups.eg");
    // Takes away the group that a new administrator would join, so user_make_admin has to manage
    // without it.
    user_pgroup_delete(administrators);
    user_pgroup_set_default2(restricted);
    ASSERT_TRUE(user_make_admin("carl"));
    // Reads the groups from disk again, so what follows must have been saved and not just held in
    // memory. The call above moved the default for invited users only, so new users still get the
    // standard group.
    user_pgroups_load();
    EXPECT_TRUE(uinfo_isroot(carl));
    EXPECT_EQ(std::pair(default_pgroup(), default_create_invite_pgroup()), std::pair(standard, restricted));
    EXPECT_FALSE(user_make_admin("far"));
    // Ids up to 100 can be had, and 101 gives a null pointer.
    for (int id = 6; id <= 100; id++) ASSERT_TRUE(user_pgroup_find_or_create(id));
    EXPECT_EQ(user_pgroup_find_or_create(101), nullptr);
}

TEST_F(Rights, GroupsThatCouldNotBeReadAreNeitherReplacedNorTheirIdsGivenAway) {
    const std::filesystem::path file = dir / "permission_groups.dat";
    std::filesystem::create_symlink(file, file);  // there, but not to be opened
    user_pgroups_load();
    // A null pointer instead of a new group: the id may well be in use in the file that could not
    // be read, and saving over it would lose the groups there.
    EXPECT_EQ(user_pgroup_find_or_create(standard), nullptr);
    EXPECT_FALSE(user_pgroups_save());
    EXPECT_TRUE(std::filesystem::is_symlink(file));

    // The link leads to itself, so it has to go before a real file can be written under that name.
    // After a good reading, saving works again.
    std::filesystem::remove(file);
    use_groups("permission_groups.eg");
    EXPECT_TRUE(user_pgroups_save());
}

TEST_F(Rights, RestrictedUsersReachOnlyThemselvesAndAdministrators) {
    // The field holds no more than 50 groups: 1 to 50 fill it, and 51 then takes the place of 1,
    // which is why the text begins with 51,2,3.
    for (int ugid = 1; ugid <= 51; ugid++) user_restricted_groups_set(2, ugid, true);
    EXPECT_TRUE(uinfo_gets(bob, user_text::communicate_with).starts_with("51,2,3,"));
    // The limit works both ways, and it covers the details as well as messages.
    EXPECT_FALSE(user_can_communicate_with(2, 3) || user_can_communicate_with(3, 2) ||
                 uinfo_can_view_details(carl, 1, 2));
    // An administrator, somebody without an account and the user himself remain within reach.
    EXPECT_TRUE(user_can_communicate_with(2, 1) && user_can_communicate_with(0, 2) && user_can_communicate_with(2, 2));
    // Clearing the last group lifts the limit. Group 1 had already been displaced, and clearing it
    // does no harm.
    for (int ugid = 1; ugid <= 51; ugid++) user_restricted_groups_set(2, ugid, false);
    EXPECT_TRUE(user_can_communicate_with(2, 3));
}

TEST_F(Rights, AUserChoosesWhoSeesAndReachesHim) {
    add(4, "dora");
    ASSERT_TRUE(user_add_friend(1, 2, 1, 3, "carl", "carl") && user_add_friend(1, 2, 2, 1, "far", "far"));
    // Himself, a friend here, a friend elsewhere, a stranger here, a stranger elsewhere, somebody without an account
    const std::pair<int, int> others[] = {{1, 2}, {1, 3}, {2, 1}, {1, 4}, {2, 4}, {1, -3}};
    // One letter for each of the others above, in their order. For friends, "yyy---" means himself
    // and his two friends, one here and one elsewhere, but no stranger.
    const std::pair<user_audience, const char*> cases[] = {
        {user_audience::everyone, "yyyyyy"}, {user_audience::local_users_and_friends, "yyyy--"},
        {user_audience::friends, "yyy---"},  {user_audience::local_users, "yy-y--"},
        {user_audience::nobody, "y-----"},
    };
    for (const auto& [audience, expected] : cases) {
        const std::string choice = std::to_string(int(audience));
        std::string sees, reaches;
        // The other choice is set to 0, everyone, so that each round tests one of the two fields
        // alone.
        ASSERT_TRUE(change(bob, "details_visible", choice) && change(bob, "messages_from", "0"));
        for (const auto& [hid, uid] : others) sees += uinfo_can_view_details(bob, hid, uid) ? 'y' : '-';
        ASSERT_TRUE(change(bob, "details_visible", "0") && change(bob, "messages_from", choice));
        for (const auto& [hid, uid] : others) reaches += user_is_not_accepting(2, hid, uid, "x", hid == 1) ? '-' : 'y';
        EXPECT_EQ(sees, expected);
        EXPECT_EQ(reaches, expected);
    }
    // Id 0 gets through although the loop has left messages_from at nobody.
    EXPECT_FALSE(user_is_not_accepting(2, 1, 0, "", true)) << "the server's own notices";

    ASSERT_TRUE(change(bob, "details_visible", "4") && change(bob, "city", "Oslo"));
    // carl is a friend and still does not get the city, while ann, who is none, gets it through
    // her rank.
    EXPECT_FALSE(contains(uinfo_to_file_for(bob, 1, 3, false, 0), "Oslo"));
    EXPECT_TRUE(contains(uinfo_to_file_for(bob, 1, 1, false, 0), "Oslo")) << "an administrator";
}

TEST_F(Rights, OnlyAdministratorsCarryTheirLabel) {
    // bob claims the label in other letters and within a longer text, and his whole message is
    // suppressed for it.
    ASSERT_TRUE(change(admin, "status_message", "Away") && change(bob, "status_message", "the ADMINISTRATOR"));
    EXPECT_EQ(uinf_status_message(admin, true, true), "Administrator, Away");
    EXPECT_EQ(uinf_status_message(admin, false, false), "Away");
    EXPECT_EQ(uinf_status_message(bob, false, true), "");
    // Reaches for the table's record because the member is const. With state 2 not even the label
    // is shown.
    uinfo_find(1, 1)->state = 2;
    EXPECT_EQ(uinf_status_message(admin, true, true), "");
}

TEST_F(Rights, QuotasDailyLimitsAndPosterNames) {
    set("user_quota 2 KB\nmax_daily_posts_per_user 2\nmax_daily_anonymous_nntp_posts_per_ip 0\nmax_daily_article_delete 3");
    use_groups("permission_groups.eg");
    EXPECT_EQ(user_get_quota(2), 2048);
    uinfo_sets(*user_pgroup_find(standard), user_text::quota, "5 GB");
    // More than 32 bits can hold, hence the long constant: 5 times 1073741824 is 5368709120.
    EXPECT_EQ(user_get_quota(2), 5LL << 30);

    // Asking also counts as posting. These two calls use up bob's limit of 2, so the third is
    // refused, while carl's count is separate.
    EXPECT_TRUE(user_can_post_article(bob, "", false).allowed && user_can_post_article(bob, "", true).allowed);
    EXPECT_EQ(user_can_post_article(bob, "", false).reason, "You can only post 2 articles per day");
    EXPECT_TRUE(user_can_post_article(carl, "", false).allowed &&
                user_can_post_article(nullptr, "10.0.0.1", false).allowed);
    // The limit of 0 is for anonymous posts by NNTP, so the same address was allowed above without
    // that mark and is refused with it.
    EXPECT_FALSE(user_can_post_article(nullptr, "10.0.0.1", true).allowed);
    // Returns what was left before this call and then takes off 2: first 3, then 1, then 0 and not
    // -1.
    for (int left : {3, 1, 0}) EXPECT_EQ(user_can_del_articles(1, 1, 2), left);
    EXPECT_EQ(user_can_del_articles(1, 2, 0), 0);
    // Emptying both lists starts the day's counts again.
    user_post_list_free();
    user_del_list_free();
    EXPECT_TRUE(user_can_post_article(bob, "", false).allowed && user_can_del_articles(1, 1, 0) == 3);

    // Without a user the given name is used. bob has neither a real name nor an email yet, so his
    // user name stands in.
    EXPECT_EQ(user_posts_from(nullptr, "Anon") + user_posts_from(bob, "x"), "Anonbob");
    ASSERT_TRUE(change(bob, "name", "Bob B") && change(bob, "email", "b@x.example"));
    EXPECT_EQ(user_posts_from(bob, "x"), "Bob B <b@x.example>");
    // Once his details are no longer for everyone, the post shows only the user name, since
    // anybody may read it.
    ASSERT_TRUE(change(bob, "details_visible", "2"));
    EXPECT_EQ(user_posts_from(bob, "x"), "bob") << "strangers may read it";
    ASSERT_TRUE(change(bob, "details_visible", "0"));
    set("user_posts_from2 2");
    EXPECT_EQ(user_posts_from(bob, "x"), "Bob B (bob)");
}

TEST_F(Rights, NobodySendsFromAnAddressThatIsAnothers) {
    const std::string site = "robot@test.example", domain = "domain test.example\nemail_from " + site + "\n";
    // An empty expectation stands for the site's own address. The third column holds when the
    // server itself takes mail for the domain: b.smith belongs to nobody, and may be used only as
    // long as it does not.
    const struct {
        const char *address, *sent_from, *where_we_take_mail;
    } cases[] = {
        {"bob@far.example", "bob@far.example", "bob@far.example"},
        {"bob@far.example.", "bob@far.example", "bob@far.example"},
        {"Boss@far.example.", "", ""},
        {"bob@test.example", "bob@test.example", "bob@test.example"},
        {"Carl@Test.example", "", ""},
        {"postmaster@test.example", "", ""},
        {"b.smith@test.example", "b.smith@test.example", ""},
    };
    ASSERT_TRUE(change(admin, "email", "boss@far.example"));
    for (const auto& [address, sent_from, where_we_take_mail] : cases) {
        ASSERT_TRUE(change(bob, "email", address));
        set(domain);
        EXPECT_EQ(user_sends_from(2, address), *sent_from ? sent_from : site);
        set(domain + "smtp_listen true");
        EXPECT_EQ(user_sends_from(2, address), *where_we_take_mail ? where_we_take_mail : site);
    }
    // Both have entered the address, bob first. It goes to carl because it is his user name at our
    // domain.
    ASSERT_TRUE(change(bob, "email", "carl@test.example") && change(carl, "email", "carl@test.example"));
    EXPECT_EQ(user_sends_from(3, "carl@test.example"), "carl@test.example") << "though another had entered it before";
}

TEST_F(Rights, ARecordIsRefusedForItsFirstFault) {
    // The reason is compared only by its beginning, and an empty one means that the record passes.
    // A refused password appears as stars, seven for "se;cret". Where an option is required, the
    // first in the list, "Choose", does not count as a choice.
    const struct {
        const char *definitions, *field, *value, *reason;
    } cases[] = {
        {"", "user", "ab", ""},
        {"", "user", "", "You must specify a value for User name"},
        {"", "user", "a", "User name needs at least two characters"},
        {"", "user", "a@b", "Invalid user name (a@b), User name may not contain the character @"},
        {"", "user", "a-b", "Invalid user name (a-b), User name may not contain the character -"},
        {"", "user", "a\nb", "Invalid user name (a\nb), it needs at least two"},
        {"", "pass", "se;cret", "Invalid password (*******), it needs at least two"},
        {"", "pass", "two words", ""},
        {"", "display", "Ann\nset x", "Invalid display name (Ann\nset x), it needs at least two"},
        {"", "language", "", "Invalid option selected for Language"},
        {"gender_usage 1", "gender", "0", ""},
        {"gender_usage 2", "gender", "0", "You must select a value for Gender"},
        {"birthday_usage 2", "birthday", "0", "You must select a value for Birthday"},
        {"city_usage 2\ncity_is_options 1\ncity_options Choose,Oslo", "city", "Choose",
         "You must select an option for City"},
        {"city_usage 2\ncity_is_options 1\ncity_options Choose,Oslo", "city", "Oslo", ""},
    };
    ASSERT_TRUE(change(bob, "display", "Brown, Bob") && change(bob, "language", "English"));
    // The comma and the blank in his display name are accepted as long as the record is otherwise
    // in order.
    EXPECT_TRUE(uinfo_check(bob).ok) << "an authentication program has named him so";
    write_file(dir / "user_fields.default", read_file(source_path("data/user_fields.eg")));
    for (const auto& [definitions, field, value, reason] : cases) {
        // Lies over the release's definitions and replaces those of the case before, so no case
        // inherits another's rules.
        write_file(dir / "user_fields.dat", definitions);
        user_fields_read();
        // Each case spoils a fresh copy in one field, so the first fault found is the one that is
        // meant.
        Uinf user = bob;
        uinfo_sets(user, user_text::language, "English");
        uinfo_set(user, field, value);
        const user_result result = uinfo_check(user);
        EXPECT_EQ(result.ok, *reason == 0) << value << ": " << result.text;
        EXPECT_TRUE(result.text.starts_with(reason)) << result.text;
    }
}

TEST_F(Rights, AFormGetsTheGroupsRightsAndNeverThePassword) {
    use_groups("permission_groups.eg");
    ASSERT_TRUE(change(bob, "birthday", std::to_string(lib_mydate_to_int({1984, 3, 5}))) && change(bob, "gender", "2"));
    uinfo_tpl_set(bob);
    std::string values;
    for (const char* name :
         {"display", "pass", "uid", "f_create_chats", "f_root", "ads_seen", "t_gender_2", "birthday_text"})
        values += tpl_get(name) + ",";
    // The password is set but comes out empty. The right to create chats comes from the group, as
    // bob's own record does not have it.
    EXPECT_EQ(values, "bob,,2,checked,,,selected,Mar 5 1984,");
    EXPECT_TRUE(contains(user_options_list(user_int::permissions, 3), "selected value=\"3\">Restricted Users<"));
}

TEST_F(Rights, AnAuthenticationProgramChangesFieldsButNotWhoTheUserIs) {
    use_groups("permission_groups.eg");
    // Translates what the program says: the role "staff" stands for a group, given by its title,
    // and a city.
    write_file(dir / "auth_groups.txt", "# staff\nrole=\"staff\"\npermissions=\"Power Users\" city=Oslo\n");
    user_auth_translate_init();
    for (int round = 0; round < 2; round++) {
        // Works on a copy, so that the stored record still has the old values to compare with.
        Uinf copy = bob;
        user_parse_authent_values(copy,
                                  R"(uid="1" user="ann" display="Bob \"B\"" city="Rome" role="staff" shell="sh")");
        // The second round brings the same values again, so nothing is saved and the number stays
        // at 2.
        EXPECT_EQ(uinfo_geti(bob, user_int::update_num), 2) << "saved only when something has changed";
    }
    // The id and the user name from the program are ignored, and the city from the translation
    // wins over the Rome it sent. The quotes within the display name lose their backslashes.
    EXPECT_EQ(uinfo_user(bob) + uinfo_display(bob) + uinfo_gets(bob, user_text::city), "bobBob \"B\"Oslo");
    EXPECT_TRUE(user_is_exempt(bob));
    // Naming id 1 and ann in the values has not redirected the change to her record.
    EXPECT_EQ(uinfo_display(admin), "ann");
}

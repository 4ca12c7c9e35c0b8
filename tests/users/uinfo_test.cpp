// The record, its line and the definitions of its fields.
#include "base/lib_date.h"
#include "base/lib_time.h"
#include "base/xlate.h"
#include "shell/shell.h"
#include "users/table_site.h"
#include "users/user_fields.h"
#include "users/user_line.h"

namespace {

using Records = table_site;

// Fills every text, number and flag with something that is not empty or zero, so that a field
// which gets lost or mixed up on its way through a line shows up in a comparison.
Uinf with_every_field() {
    Uinf user{.hid = 3, .uid = 27, .state = 2};
    // Holds the characters that mean something in a line (separator, colon, backslash, line ends)
    // and a two-byte letter. The index at the end makes each text different, so two swapped fields
    // are noticed.
    for (int n = 0; n < user_text_count; n++) uinfo_set_num(user, n, "t|:\\\r\n\xC3\xA4 " + std::to_string(n));
    // Odd positions go negative and even ones start at 100: 3 gives -3 and 4 gives 104. No two are
    // alike and none is zero.
    for (int n = 0; n < user_int_count; n++) uinfo_seti_num(user, n, n % 2 ? -n : n + 100);
    // Sets the lowest bits, one for each flag: a count of 3 would give binary 111. This holds only
    // while the count is below 32, the width of the shifted number.
    user.flags = (1u << user_flag_count) - 1;
    user.flags2 = (1u << user_flag2_count) - 1;
    return user;
}

}  // namespace

TEST_F(Records, SettersTellARealChangeAndKeepTheLimits) {
    Uinf user;
    // Taken before the other setters run and read after them, so a text must stay where it is
    // while its neighbours change.
    const std::string& city = uinfo_gets(user, user_text::city);
    EXPECT_TRUE(uinfo_sets(user, user_text::user, std::string(60, 'a')));
    EXPECT_EQ(uinfo_user(user), std::string(49, 'a'));
    // 60 letters were cut to 49, and 70 are cut to the same 49, so nothing has changed and the
    // setter says false.
    EXPECT_FALSE(uinfo_sets(user, user_text::user, std::string(70, 'a')));
    // 48 letters and a two-byte character make 50 bytes. A plain cut at 49 would leave half of the
    // character, so it goes as a whole.
    uinfo_sets(user, user_text::display, std::string(48, 'a') + "\xC3\xA4");
    EXPECT_EQ(uinfo_display(user), std::string(48, 'a')) << "no half character";
    EXPECT_FALSE(uinfo_sets(user, user_text::city, ""));
    EXPECT_EQ(city, "");

    // Positions on either side of the valid ones are refused by all three setters, and reading
    // them gives an empty text.
    for (int n : {-1, 32}) {
        EXPECT_FALSE(uinfo_set_num(user, n, "x") || uinfo_seti_num(user, n, 1) || uinfo_setf_num(user, n, true));
        EXPECT_EQ(uinfo_get_num_pgroup(user, n), "");
    }
    EXPECT_EQ(uinfo_display(nullptr), "");
    // No birthday has been set, and -1 tells that apart from an age of 0.
    EXPECT_EQ(uinfo_age(user), -1);
    // A counter at its upper end stays there instead of wrapping round to a negative number.
    uinfo_seti(user, user_int::ads_seen, INT32_MAX);
    uinfo_inc_int(user, user_int::ads_seen);
    EXPECT_EQ(uinfo_geti(user, user_int::ads_seen), INT32_MAX);
}

TEST_F(Records, AFlagIsSetByNameAsTheKindOfTruthSays) {
    // The same text can mean different things: "0" is true where any text counts, but false where
    // letters are read. An external source may say "1x", but not "tru".
    const std::tuple<const char*, flag_truth, bool> cases[] = {
        {"0", flag_truth::any_text, true},  {"0", flag_truth::letters, false},    {"True", flag_truth::letters, true},
        {"1x", flag_truth::external, true}, {"tru", flag_truth::external, false}, {"true", flag_truth::external, true}};
    kalto_ini_load_done();
    for (const auto& [text, truth, expected] : cases) {
        Uinf user;
        // The record is new and its flag is off, so the setter reports a change exactly when the
        // text is read as true.
        EXPECT_EQ(uinfo_set2(user, "f_root", text, truth), expected) << text;
        EXPECT_EQ(uinfo_getf(user, user_flag::root), expected) << text;
    }
    Uinf user;
    // The case of a field name counts: "email" is a field and "Email" is not.
    EXPECT_FALSE(uinfo_set(user, "f_is_cached", "1") || uinfo_set(user, "Email", "x"));
    EXPECT_TRUE(uinfo_set(user, "uid", "7") && uinfo_set(user, "gender", "2"));
    // Texts are written as number:value and integers as number=value, so gender 2 becomes 2=2.
    // Empty texts and zeros are left out.
    EXPECT_EQ(uinfo_to_file(user, false), "v:4|h:0|u:7|2=2|s:1|");
}

TEST_F(Records, GuestsAreShownByNumberAndAShortCopyKeepsOnlyTheNames) {
    Uinf user = record(4, "guest12x3");
    uinfo_setf(user, user_flag::is_guest, true);
    // Only the digits right after "guest" count: 12 is taken and reading stops at the x.
    EXPECT_EQ(uinfo_display_guest_translate(user), "Guest 12");
    uinfo_sets(user, user_text::user, "guest");
    EXPECT_EQ(uinfo_display_guest_translate(user), "Guest");

    user.hide_ints = 1;
    // Every number gets a value, so the line shows which ones the short copy keeps: 1 and 3. The
    // flags value 16777216 is 1 shifted by 24, the guest flag alone, and q carries hide_ints.
    user.ints.fill(5);
    EXPECT_EQ(uinfo_to_file(uinfo_dup2(user, false), false),
              "v:4|h:1|u:4|0:guest|4:guest12x3|1=5|3=5|f:16777216|q:1|s:1|");
}

TEST_F(Records, DefaultsComeFromTheFieldsTheSettingsAndTheGroups) {
    set("user_chats false\nuser_broadcasts true");
    use_groups("permission_groups.eg");
    write_file(dir / "user_fields.dat", "city_default Oslo\nmessages_from_default 2\ndetails_visible_default 3\n");
    ASSERT_TRUE(user_fields_read());

    // Begins on host 5 with a password, so that the checks below can show both being replaced
    // while the name stays.
    Uinf user = record(9, "ann", 5);
    uinfo_defaults2(user, false);
    EXPECT_EQ(uinfo_user(user) + uinfo_gets(user, user_text::pass) + uinfo_gets(user, user_text::city), "annOslo");
    EXPECT_EQ(uinfo_geti(user, user_int::messages_from), 2);
    // The definitions ask for 3 here, yet the record gets 0, whereas the default for messages_from
    // is taken over.
    EXPECT_EQ(uinfo_geti(user, user_int::details_visible), 0);
    EXPECT_EQ(uinfo_geti(user, user_int::permissions), 1);
    EXPECT_TRUE(uinfo_is_local(user) && uinfo_getf(user, user_flag::broadcast));
    EXPECT_FALSE(uinfo_getf(user, user_flag::create_chats));
    // Unlike the call above with false, this one clears the name as well.
    uinfo_defaults(user);
    EXPECT_EQ(uinfo_user(user), "");
}

TEST_F(Records, EveryFieldSurvivesItsLineAndThePasswordIsNotReadable) {
    Uinf user = with_every_field();
    // The highest bit makes 2147483648, one more than a signed 32-bit number holds, so the mask
    // has to be read back as unsigned.
    user.hide_strs = 1u << 31;
    uinfo_sets(user, user_text::pass, "gr\xC3\xBCne wiese|");
    const std::string line = uinfo_to_file(user, false);
    EXPECT_FALSE(contains(line, "wiese") || contains(line, "\n"));
    // The separator becomes \b, the colon \c, the backslash is doubled, and the line ends turn
    // into \r and \n. The record therefore stays on one line and can be split at each separator.
    EXPECT_TRUE(contains(line, "|2:t\\b\\c\\\\\\r\\n"));

    // Blanks after the last separator must not become part of the record.
    const Uinf parsed = uinfo_parse(line + "   ").value();
    for (const user_field& field : user_fields())
        EXPECT_EQ(uinfo_field_text(parsed, field), uinfo_field_text(user, field)) << field.def->name;
    EXPECT_EQ(std::tie(parsed.hid, parsed.uid, parsed.state, parsed.hide_strs),
              std::tie(user.hid, user.uid, user.state, user.hide_strs));
}

TEST_F(Records, APasswordThatIsHeldElsewhereIsNotStored) {
    const std::tuple<const char*, bool, std::string_view> cases[] = {
        {"auth_pop_host 127.0.0.1", false, "abcdefgh"},
        {"auth_pop_host 127.0.0.1\npass_disk_cache false", false, external_password},
        {"auth_pop_host 127.0.0.1\npass_disk_cache false", true, "abcdefgh"},
    };
    // The password is replaced by the marker only if the POP server checks it, the disk cache is
    // off and the user has no internal login of his own. The last two cases differ in nothing but
    // that flag.
    for (const auto& [settings, has_his_own, expected] : cases) {
        set(settings);
        kalto_ini_load_done();
        Uinf user = record(1, "ann");
        uinfo_setf2(user, user_flag2::internal_auth_user, has_his_own);
        EXPECT_EQ(uinfo_gets(uinfo_parse(uinfo_to_file(user, false)).value(), user_text::pass), expected) << settings;
    }
}

TEST_F(Records, OthersAreSentOnlyWhatIsPublic) {
    Uinf user = with_every_field();
    // One field of each kind is hidden by the record's own masks: email, gender and banned.
    user.hide_strs = flag_bit(int(user_text::email));
    user.hide_ints = flag_bit(int(user_int::gender));
    user.hide_flags = flag_bit(int(user_flag::banned));
    const Uinf seen = uinfo_parse(uinfo_to_file(user, true)).value();
    std::string missing;
    // Every field started out with a value, so one that was left out differs and is listed, in the
    // order of the definitions. A new field that others must not see belongs in the expected list.
    for (const user_field& field : user_fields())
        if (uinfo_field_text(seen, field) != uinfo_field_text(user, field)) missing.append(field.def->name) += ' ';
    EXPECT_EQ(missing,
              "pass email quota custom0 custom1 custom2 custom3 custom4 custom5 custom6 custom7 custom8 last_ip "
              "communicate_with gender details_visible messages_from permissions file_quota_used ads_seen ads_clicked "
              "last_ad_clicked_at last_online_real show_features total_posts total_posts_rated total_rating_value "
              "total_rating_count f_banned ");
}

TEST_F(Records, TheFormsOfALine) {
    Uinf user = record(5, "bob");
    // The first of January thirty years ago gives an age of 30 on whatever day of the year the
    // test runs.
    const int birthday = lib_mydate_to_int({lib_get_year() - 30, 1, 1});
    const std::string born = "0=" + std::to_string(birthday);
    uinfo_seti(user, user_int::birthday, birthday);
    uinfo_sets(user, user_text::city, "Oslo");
    // The first form adds the age, the second drops city and birthday. The third marks the record
    // as deleted, and its 3=-1 is a last_online that was never set. In the last, 60 is taken from
    // a stored 0, which gives 13=-60.
    const std::pair<user_line_form, std::string> cases[] = {
        {{.public_only = true, .detailed = true}, "7:Oslo|" + born + "|s:1|a:30|s:1|"},
        {{.public_only = true, .detailed = true, .all_fields = false}, "s:1|"},
        {{.all_fields = false, .as_deleted = true, .online_ago = true}, "3=-1|f:2048|s:1|"},
        {{.public_only = true, .time_adjust = 60}, "7:Oslo|" + born + "|13=-60|s:1|"},
    };
    for (const auto& [form, rest] : cases) EXPECT_EQ(uinfo_to_file2(user, form), "v:4|h:1|u:5|0:bob|4:bob|" + rest);

    // Never online, 500 seconds ago, and just now. The line carries how long ago it was, and the
    // receiver turns that back into a time by his own clock. The tolerance of 5 allows for seconds
    // that pass in between.
    for (const time_t seen : {time_t{0}, time_now() - 500, time_now()}) {
        uinfo_seti(user, user_int::last_online, seen);
        Uinf received = uinfo_parse(uinfo_to_file2(user, {.online_ago = true})).value();
        uinfo_online_ago_restore(received);
        EXPECT_NEAR(uinfo_geti(received, user_int::last_online), seen, 5);
    }

    // Writes past the setter, which would have cut the text. The line then gives up the long text
    // and the city too, but keeps the names, the numbers and the state.
    user.strs.set(int(user_text::hello), std::string(32400, 'x'));
    EXPECT_TRUE(match_of(uinfo_to_file(user, true), "\\|4:bob\\|0=[0-9]+\\|3=[0-9]+\\|s:1\\|$"));
}

TEST_F(Records, TheParserTakesOldLinesAndDropsWhatMakesNoSense) {
    EXPECT_FALSE(uinfo_parse("||v:4||"));
    // An empty piece is skipped, and of two values for field 0 the later one wins. 4294967298 is 2
    // to the power of 32 plus 2, so it would land on field 2 if it were cut to 32 bits. The age is
    // not kept either, as it is not a stored field.
    const auto odd = uinfo_parse("v:4||h:1|u:5|0:x|0:bob|99:x|20=1|4294967298:x|2?x|7|f|a:30|s:2");
    EXPECT_EQ(uinfo_to_file(odd.value(), false), "v:4|h:1|u:5|0:bob|s:2|");
    // The version at the start tells how the password is held: plain in version 2, and in versions
    // 3 and 4 encrypted in two different ways.
    for (const std::string& line :
         {"v:2|0:bob|1:secret|" + std::string(), "v:3|0:bob|1:" + xlate_encrypt_password("bob", "secret", false),
          "v:4|0:bob|1:" + xlate_encrypt_password("bob", "secret", true)})
        EXPECT_EQ(uinfo_gets(uinfo_parse(line).value(), user_text::pass), "secret") << line;
}

TEST_F(Records, TheSitesDefinitionsLieOverTheReleasesAndCanBeSaved) {
    write_file(dir / "user_fields.default", read_file(source_path("data/user_fields.eg")));
    // An empty site file leaves the release's definitions in force by themselves.
    write_file(dir / "user_fields.dat", "");
    ASSERT_TRUE(user_fields_read());
    std::string asked;
    for (const user_field& field : user_fields_in_order())
        if (field.def->change == field_change::user) asked.append(field.def->name) += ' ';
    EXPECT_EQ(asked, "display pass email name hello language details_visible messages_from ");
    for (const user_field& field : user_fields())
        EXPECT_FALSE(field.def->title.empty() || field.def->help.empty()) << field.def->name;

    user_field_set("city", field_usage::required, field_change::first_setup, field_input::choice, 5, "Oslo");
    // The line break has to become a blank. Written as it is, it would end the title and begin a
    // definition for the password field.
    user_field_set_name("city", "Town\npass_usage 0");
    // An empty help must survive as empty and not fall back to the release's text, which the loop
    // above has shown to be there.
    user_field_set_help("city", "");
    // Blanks around an option are trimmed and the empty one is dropped, so three remain.
    user_parse_options(user_text::city, "Choose, Oslo ,,<Rome>");
    ASSERT_TRUE(user_fields_save() && user_fields_read());
    // Refers to the entry in the live table, so the checks at the end see what the last reading
    // has put there.
    const user_field_def& city = u_info_str[int(user_text::city)];
    EXPECT_EQ(city.title + "/" + city.help + "/" + city.default_value, "Town pass_usage 0//Oslo");
    EXPECT_TRUE(city.change == field_change::first_setup && city.is_options == field_input::choice && city.order == 5);
    EXPECT_EQ(user_string_options_list(user_text::city, "Oslo"),
              "<option  value=\"Choose\">Choose</option>\n<option selected value=\"Oslo\">Oslo</option>\n"
              "<option  value=\"&lt;Rome&gt;\">&lt;Rome&gt;</option>\n");

    write_file(dir / "user_fields.dat", "");
    user_fields_read();
    EXPECT_TRUE(city.title == "City" && city.options.empty()) << "a line that is taken out ceases to count";
}

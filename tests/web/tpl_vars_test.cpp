// Template variables: their lists, where a name's value comes from, and the definition files.
#include "base/lib_text.h"
#include "core/chan.h"
#include "tpl_site.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/reply.h"
#include "web/tpl_path.h"

namespace {

struct name_case {
    std::string name, value;
};

// A mismatch does not stop the loop, so one run reports each wrong row, and the streamed name
// tells which variable it was.
void expect_values(const std::vector<name_case>& cases) {
    for (const name_case& each : cases) EXPECT_EQ(tpl_get(each.name), each.value) << each.name;
}

// Adds nothing between the lines, so the line ends in the expected texts come from
// tpl_list_vars_show itself.
std::string listed(const tpl_list& list) {
    std::string text;
    tpl_list_vars_show(list, [&text](std::string_view line) { text += line; });
    return text;
}

TEST(NameValueList, SetReplacesAddHidesAndListingsGoByBucket) {
    tpl_list list;
    tpl_list_set(list, "foo", "1");
    tpl_list_set(list, "foo", "2");
    tpl_list_add(list, "bar", "old");
    tpl_list_add(list, "bar", "new");
    tpl_list_set(list, "bar", "newest");
    // Setting foo twice leaves one entry, while each add of bar makes another. The last set
    // changes the newest bar and leaves the hidden one alone: 1 + 2 = 3.
    EXPECT_EQ(tpl_list_length(list), 3);
    EXPECT_EQ(tpl_list_get(list, "Foo"), nullptr);
    // bar comes before foo although foo was set first, because the order follows the buckets. A
    // different hash or table size may change this text without anything being lost.
    EXPECT_EQ(listed(list), "bar=[newest]\nbar=[old]\nfoo=[2]\n");

    tpl_list_clear(list);
    EXPECT_EQ(tpl_list_get(list, "foo"), nullptr);
    tpl_list_set(list, "auth_pass", "sesame");
    EXPECT_EQ(listed(list), "auth_pass=[***]\n");
}

TEST(NameValueList, ValuesStayPutWhileTheListGrows) {
    tpl_list list;
    // One list serves all three rounds, so the last one shows that it still works with few names
    // after it has been large and was cleared.
    for (const int count : {500, 200'000, 500}) {
        tpl_list_add(list, "first", "hidden");
        tpl_list_add(list, "first", "short");
        const std::string* first = tpl_list_get(list, "first");
        // The value passed in is a reference to a string held by the same list. If growing moved
        // the strings, the reference would dangle in the middle of this loop and the pointer
        // comparison below would fail.
        for (int i = 0; i < count; i++) tpl_list_set(list, std::to_string(i), *first);
        EXPECT_EQ(tpl_list_get(list, "first"), first);
        for (int i = 0; i < count; i++) ASSERT_EQ(*tpl_list_get(list, std::to_string(i)), "short");
        // In the last round this asks for "500", a name the round before did set, so a clear that
        // left old entries behind would be noticed here.
        EXPECT_EQ(tpl_list_get(list, std::to_string(count)), nullptr);
        tpl_list_clear(list);
    }
}

TEST(WebEncoders, EachFitsItsPlaceAndKeepsItsLimit) {
    const struct {
        std::string (*convert)(std::string_view);
        std::string from, to;
    } cases[] = {
        {ref_encode, "a b@\"é", "a+b%40%22%C3%A9"},
        {towww, "a+b&c d\r\n%41\"", "a%2bb%26c+d++%41\""},
        {value_encode, "<a href=\"x\">&", "&lt;a href=&#34;x&#34;&gt;&amp;"},
        {text_encode, "\"é<\xC3>", "\"é&lt;\xC3&gt;"},
        {lib_encode_old, "a b\t\v\f\r\n", "a+b+++++"},
        {decode_quote, "a=3Db=c3=A9=zz=4 é=", "a=bé=zz=4 é\n"},
        {email_name, "ann@example.com (Ann Lee) x", "Ann Lee"},
        {email_name, "ann@example.com", "ann"},
        {email_name, "Ann Lee <ann@example.com>", "Ann"},
    };
    for (const auto& each : cases) EXPECT_EQ(each.convert(each.from), each.to);

    // Unlimited, towww would need 6000 characters for these and value_encode 10000. Both stop
    // after a whole escape: 4980 is 1660 times three characters, 4990 is 998 times five.
    const std::string many(2000, '&');
    EXPECT_EQ(ref_encode(many).size(), 4999);
    EXPECT_EQ(towww(many).size(), 4980);
    EXPECT_EQ(value_encode(many).size(), 4990);
}

using TemplateVariables = tpl_site;

// The sources are filled from the weakest to the strongest, so each step must change the answer:
// input, language, standard, then the request's own list.
TEST_F(TemplateVariables, TheFirstSourceThatKnowsANameWins) {
    load("domain a.example");
    tpl_set_input("x", "input");
    EXPECT_EQ(tpl_get("x"), "input");
    lang_tpl_set("x", "language");
    EXPECT_EQ(tpl_get("x"), "language");
    tpl_standard_set("x", "standard");
    EXPECT_EQ(tpl_get("x"), "standard");
    // An empty value still counts as known; the search ends here and does not fall through to
    // "standard".
    tpl_set("x", "");
    EXPECT_EQ(tpl_get("x"), "");
    // A computed name such as ini_domain is answered before the request's list is asked, so
    // "request" never shows. A define inside the page does win, from that point of the page on.
    tpl_set("ini_domain", "request");
    EXPECT_EQ(show("||ini_domain|| ||define||ini_domain||page||||ini_domain||"), "a.example page");

    // Undone from the strongest down: clearing drops the request's values, and the reload then
    // drops the standard ones, which uncovers the language's.
    tpl_clear();
    EXPECT_EQ(tpl_get("x"), "standard");
    tpl_define_reload();
    EXPECT_EQ(tpl_get("x"), "language");
}

TEST_F(TemplateVariables, ALinkCannotPutMarkupOrAddressesIntoAPage) {
    load("");
    for (const char* name : {"title", "u_head_tags_get", "js_ref", "is_validated_message"})
        tpl_set_input(name, "\"><b>");
    // Of these names only title may come from the input, and then encoded. u_head_tags is asked
    // without its suffix because it picks the u_head_tags_get variant when there is no post.
    expect_values(
        {{"title", "&quot;&gt;&lt;b&gt;"}, {"u_head_tags", ""}, {"js_ref", ""}, {"is_validated_message", ""}});
    cmd_set_client_mode(true);
    EXPECT_EQ(tpl_get("title"), "\"><b>");
    // Client mode is still on here; writing pages takes precedence and brings the encoding back.
    file_set_is_pages(true);
    EXPECT_EQ(tpl_get("title"), "&quot;&gt;&lt;b&gt;");
    tpl_clear_input();
    EXPECT_EQ(tpl_get("title"), "");
}

// A page may write it in a row for each of somebody's thousand friends.
TEST_F(TemplateVariables, ALinkCannotGiveAPageALongValue) {
    load("");
    // The last letter takes two bytes, which makes 1001. The cut drops it whole instead of leaving
    // half a letter, so 999 remain.
    tpl_set_input("title", std::string(999, 'a') + "\u00fc");
    EXPECT_EQ(tpl_get("title"), std::string(999, 'a'));
}

TEST_F(TemplateVariables, ModifiersReshapeAnotherVariable) {
    load("");
    tpl_set("text", "<a \"b\">\n&");
    tpl_set("link", "see http://a.example/ now");
    tpl_set("subject", "Grüße aus dem hohen Norden");
    // Too large for 32 bits, so a narrower parameter anywhere on the way would show in
    // comma_total.
    tpl_set_int("total", 12'345'678'901);
    // Lengths count bytes: "Grüße" has seven and the dots three, which just fills the 10. Three
    // bytes would end inside the ü, so "Gr" is left. Prefixes work from the right: truncate_2
    // gives "<a", html_encode escapes it, and td_ only replaces an empty value.
    expect_values({
        {"html_encode_text", "&lt;a &quot;b&quot;&gt;<br>&amp;"},
        {"html_encode2_text", "&lt;a&nbsp;&quot;b&quot;&gt;<br>&amp;"},
        {"textarea_encode_text", "&lt;a &quot;b&quot;&gt;\n&amp;"},
        {"quote_encode_text", "<a &quot;b&quot;>\n&"},
        {"url_encode_text", "%3Ca+%22b%22%3E%0A%26"},
        {"tourl_text", "<a+\"b\">+%26"},
        {"comma_total", "12,345,678,901"},
        {"length_10_subject", "Grüße..."},
        {"length_10", ""},
        {"truncate_3_subject", "Gr"},
        {"truncate_-1_subject", ""},
        {"td_none", "&nbsp;"},
        {"td_html_encode_truncate_2_text", "&lt;a"},
    });
    EXPECT_TRUE(tpl_get("html_ref_encode_link").starts_with("see <a "));
    EXPECT_TRUE(tpl_get("html_ref_encode2_link").starts_with("see&nbsp;<a "));
    // Each reading counts one up. The one inside the skipped ifdef is not evaluated, so the page
    // shows 1 and 2 and the next reading gives 3.
    EXPECT_EQ(show("||unique_count|| ||ifdef||none||||unique_count||||endif||||unique_count||"), "1 2");
    EXPECT_EQ(tpl_get("unique_count"), "3");
    EXPECT_TRUE(tpl_get("uptime").starts_with("Server up for "));
}

TEST_F(TemplateVariables, SettingsAreReadByNameAndPasswordsOnlyByAnAdministrator) {
    load("smtp_listen true\ntesting false\nweb_message_refresh 2 minutes\nsmtp_pass sesame\ntpl_cache false");
    // A setting that is on reads as "checked", one that is off as nothing. ini_int_ turns 2
    // minutes into 120 seconds, and ini_default_ ignores the false loaded above. Neither a
    // modifier nor capitals get round the password rule.
    expect_values({{"ini_smtp_listen", "checked"},
                   {"ini_testing", ""},
                   {"ini_nonsense", ""},
                   {"ini_web_message_refresh", "2 minutes"},
                   {"ini_int_web_message_refresh", "120"},
                   {"ini_default_tpl_cache", "true"},
                   {"ini_help_port", ini_row_of(setting::port).help},
                   {"ini_smtp_pass", ""},
                   {"url_encode_ini_SMTP_PASS", ""}});
    // Nothing is loaded again: the user is looked at on each reading, and the help flag then
    // outweighs even an administrator.
    cur.user.isroot = true;
    EXPECT_EQ(tpl_get("ini_smtp_pass"), "sesame");
    file_set_is_help(true);
    EXPECT_EQ(tpl_get("ini_smtp_pass"), "") << "help pages are stored for everybody";
}

TEST_F(TemplateVariables, WithoutAUserTheSettingsDecideAboutFeatures) {
    const std::string features = "use_discussions true\nuse_chat_rooms false\nuse_user_groups true\nuse_todo true\n";
    load(features + "use_instant_messages false\nusers_can_choose_features true");
    tpl_set_on("use_chat_rooms", true);
    tpl_set("use_other", "mine");
    // For a known feature the setting decides, so the value set for use_chat_rooms is ignored;
    // use_other is no feature and comes from the list.
    expect_values({{"use_ini_discussions", "true"},
                   {"use_ini_chat_rooms", ""},
                   {"use_ini_chat_rooms_or_discussions", "true"},
                   {"use_ini_chat_rooms_and_discussions", ""},
                   {"use_ini_user_groups", ""},
                   {"use_ini_multi_features", ""},
                   {"use_todo", "true"},
                   {"use_chat_rooms", ""},
                   {"use_other", "mine"}});
    // Only instant messages differ from the first load, and that is enough to bring both the
    // groups and the multi features.
    load(features + "use_instant_messages true\nusers_can_choose_features true");
    expect_values({{"use_ini_multi_features", "true"}, {"use_ini_user_groups", "true"}});
    load(features + "use_instant_messages true\nusers_can_choose_features false");
    EXPECT_EQ(tpl_get("use_ini_multi_features"), "");
}

TEST_F(TemplateVariables, HelpPagesHaveTheirOwnListAndFewComputedNames) {
    load("use_discussions true");
    tpl_standard_set("x", "standard");
    tpl_standard_set("y", "<");
    tpl_help_set("x", "help");
    tpl_set_input("z", "input");
    EXPECT_EQ(tpl_get("x"), "standard");
    file_set_is_help(true);
    // x comes from the help list and y from the standard one behind it. The input is not asked,
    // and td_ is not among the names computed here.
    expect_values({{"x", "help"}, {"html_encode_y", "&lt;"}, {"td_y", ""}, {"z", ""}, {"use_ini_discussions", "true"}});
}

TEST_F(TemplateVariables, HeadTagsFollowTheMethodAndSteerTheBrowsersCache) {
    write("tpl/std_define.txt", "head_tags_get=get\nhead_tags_post=post\nhead_tags_allow_cache=keep\n");
    load("");
    EXPECT_EQ(show("||u_head_tags|| ||u_head_tags_allow_cache||"), "get keep");
    EXPECT_TRUE(cur.reply.can_cache);

    chan posting;
    posting.head.emplace().post = true;
    cur.chan = &posting;
    // The no_cache name adds no text of its own; its page differs from the one above in can_cache.
    EXPECT_EQ(show("||u_head_tags||||u_head_tags_no_cache||"), "post");
    EXPECT_FALSE(cur.reply.can_cache);
    // posting ends with this test, so cur must not keep pointing at it.
    cur.chan = nullptr;
}

TEST_F(TemplateVariables, SettersWriteWhatTheirReaderExpects) {
    load("");
    const auto set_all = [] {
        tpl_set_checked("on", true);
        tpl_set_checked("off", false);
        tpl_quote_set("quoted", "\"<");
        tpl_html_set("html", "\"<");
    };
    // Run once in each mode, because the same setters must write "checked" and escaped text for a
    // browser but 1, 0 and plain text for a client.
    set_all();
    expect_values({{"on", "checked"}, {"off", ""}, {"quoted", "&quot;<"}, {"html", "&quot;&lt;"}});
    cmd_set_client_mode(true);
    set_all();
    expect_values({{"on", "1"}, {"off", "0"}, {"quoted", "\"<"}, {"html", "\"<"}});

    query_decode("title=Hi&box=on&blank=");
    // The form sends blank as empty, so both resets report false and the earlier value stays.
    tpl_set("blank", "before");
    EXPECT_TRUE(tpl_reset("title") && tpl_check_reset("box"));
    EXPECT_FALSE(tpl_reset("blank") || tpl_check_reset("blank"));
    tpl_set_no_script("message", "a <ScRiPt>");
    expect_values({{"title", "Hi"},
                   {"box", "checked"},
                   {"blank", "before"},
                   {"message", "script not allowed in template variables."}});
    tpl_setf("long", "%s", std::string(70000, 'x').c_str());
    EXPECT_EQ(tpl_get("long").size(), 59998);
}

TEST_F(TemplateVariables, DefinitionFiles) {
    // Values are expanded while the file is read: u_order gets the "/" of this file, not the later
    // /portal/, and nothing for u_later. Without an equals sign the first blank separates, so the
    // second one stays in " two". The body of an ifdef is kept unexpanded.
    write("tpl/std_define.txt",
          "#comment=1\n\nnothing\n=nameless\n"
          "home=/\r\n"
          "a \t= b=c \n"
          "blank  two\n"
          "title=Welcome to ||program_name|| at ||ini_domain||||ini_nonsense||\n"
          "order=||u_home||+||u_later||+||other||+||u_open\n"
          "later=x\n"
          "mail ||ifdef||ini_smtp_listen||on:||u_home||||endif||||ifdef||ini_testing||x||endif||.\n"
          "open=||ifdef||ini_smtp_listen||x\n"
          "secret=||ini_smtp_pass||||ifdef||ini_smtp_pass||x||endif||\n"
          "half=" +
              std::string(3000, 'h') +
              "\n"
              "double=||u_half||||u_half||.\n"
              "long=" +
              std::string(6000, 'l'));
    write("tpl/define.txt", "home=/portal/\n");
    // With an administrator signed in, the empty u_secret shows that definitions leave passwords
    // out whoever is asking.
    cur.user.isroot = true;
    load("program_name Talk\ndomain a.example\nsmtp_listen true\nsmtp_pass sesame");
    // In u_double the second 3000 no longer fit and the rest of the line is dropped with them. For
    // u_long the limit includes the name: "long=" and 4995 letters make 5000.
    expect_values({
        {"u_#comment", ""},
        {"u_", ""},
        {"u_home", "/portal/"},
        {"u_a", " b=c "},
        {"u_blank", " two"},
        {"u_title", "Welcome to Talk at a.example"},
        {"u_order", "/++||other||+||u_open"},
        {"u_mail", "on:||u_home||."},
        {"u_open", "||ifdef||ini_smtp_listen||x"},
        {"u_secret", ""},
        {"u_double", std::string(3000, 'h')},
        {"u_long", std::string(4995, 'l')},
    });
}

}  // namespace

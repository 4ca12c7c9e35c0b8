// Lists, articles, threads and their stars.
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/group_site.h"
#include "support/group_fixture.h"

namespace {

// Drives a group server as several signed-in users, or as a visitor, and checks what comes back
// when articles are listed, opened, searched and rated. A test fills its own group_site through
// create, post and reply, then reads whole pages with send or has probe fill in a small template.
// Articles are numbered from 1 in order of posting, so expected strings name them by number.
// Options and marks stay on the server between requests, so the order of calls, and of rows in a
// table, matters. The form here gives a list without threading, newest first.
const form_fields flat{
    {"showing_options", "1"}, {"recent_first", "on"}, {"item_window", "on"}, {"show_read_items", "on"}};

TEST(ArticleList, PagesFollowEachOtherBothWaysAndPassOverGaps) {
    group_site site("group_page_size 3\ntesting true\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    // Boils a list page down to "top-bottom flags: numbers". The flags are < when there is a page
    // before, > when there is one after, and true when the list is empty. Three articles on a page
    // of three give "0-1 : 3 2 1", with no > because nothing is left over.
    const auto page = [&](const char* command, const form_fields& fields) {
        return site.probe(
            site.bob, command, form_fields{{"gid", gid}} + fields,
            "||page_top||-||page_bottom|| ||ifdef||isless||<||endif||||ifdef||ismore||>||endif||||no_items||:"
            "||begin_line|| ||item_num||||end_line||");
    };
    EXPECT_EQ(page("group_items", {}), "0-0 true:");
    site.ann.send("r_post", {{"gid", gid}, {"num_copies", "3"}});
    EXPECT_EQ(page("group_items", {}), "0-1 : 3 2 1");
    site.ann.send("r_post", {{"gid", gid}, {"num_copies", "5"}});
    site.ann.send("cmd_delete", article(gid, 4));

    // Articles 1 to 8 without 4 are left. The rows run in order against one stored state:
    // cmd_group_change_order turns the list round, and the row after it still sees 2 3 5. A
    // page_top of 0 marks the first page. Paging down from top 6 finds just 8 and 7 and shows that
    // short page instead of filling it up. The largest 32-bit int as page_top must land on the
    // first page, although adding a page size to it would overflow.
    const struct {
        const char* command;
        form_fields fields;
        const char* shown;
    } cases[] = {
        {"group_items", {}, "0-6 >: 8 7 6"},
        {"r_group_page_up", {{"new_style", "1"}, {"page_bottom", "6"}}, "5-2 <>: 5 3 2"},
        {"r_group_page_up", {{"new_style", "1"}, {"page_bottom", "2"}}, "1-1 <: 1"},
        {"r_group_page_down", {{"new_style", "1"}, {"page_top", "1"}}, "5-2 <>: 5 3 2"},
        {"r_group_page_down", {{"new_style", "1"}, {"page_top", "6"}}, "0-7 >: 8 7"},
        {"r_group_page_up", {{"page_top", "6"}}, "3-1 <: 3 2 1"},
        {"r_group_page_top", {{"page_top", "2"}}, "0-6 >: 8 7 6"},
        {"r_group_page_down", {{"page_top", "2147483647"}}, "0-6 >: 8 7 6"},
        {"cmd_group_change_order", {}, "0-6 >: 6 7 8"},
        {"r_group_page_down", {{"new_style", "1"}, {"page_top", "1"}}, "5-2 <>: 2 3 5"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(page(each.command, each.fields), each.shown) << each.command << " " << form_text(each.fields);
}

TEST(ArticleList, FiltersLeaveOutWhatHeDoesNotWant) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    site.post(site.ann, gid, "Red apples");
    site.reply(site.cid, gid, 1);
    site.post(site.ann, gid, "Green apples");
    site.post(site.cid, gid, "Red wine");
    site.post(site.ann, gid, "Noise");
    for (const int n : {1, 3}) site.bob.send("group_item", article(gid, n));
    site.bob.send("cmd_set_watch", article(gid, 2));
    site.bob.send("cmd_set_ignore", article(gid, 5));
    // Ignoring must be the sole reason why 5 is left out, so it is explicitly marked unread;
    // otherwise the cases that hide read articles would prove nothing about it.
    site.bob.send("cmd_set_read", article(gid, 5) + form_fields{{"read", "0"}});

    // A name ending in _yes or _no holds for one list, while options sent with showing_options are
    // kept: the empty request after the watched-only form still gives "2 1 ". Words match in any
    // case, and one is enough unless ismatchall is on. "red cid" finds 4 by its subject and its
    // author together. The eleventh word is dropped, so wine finds nothing behind ten q's.
    const std::pair<form_fields, const char*> cases[] = {
        {{}, "4 3 1 2 "},
        {flat, "4 3 2 1 "},
        {{{"show_ignored_threads_yes", "1"}}, "5 4 3 2 1 "},
        {{{"show_read_items_no", "1"}}, "4 "},
        {{{"unread_threads_only_yes", "1"}}, "4 "},
        {{{"watched_threads_only_yes", "1"}}, "2 1 "},
        {{{"show_only_unmoderated_items_yes", "1"}}, "4 3 2 1 "},  // he is no moderator
        {{{"search_string", "RED apples"}}, "4 3 1 "},
        {{{"search_string", "red cid"}, {"ismatchall", "on"}}, "4 "},
        {{{"search_string", "q q q q q q q q q q wine"}}, ""},
        {flat + form_fields{{"watched_threads_only", "on"}}, "4 3 2 1 "},  // without its marker
        {flat + form_fields{{"is_watched_threads_only", "1"}, {"watched_threads_only", "on"}}, "2 1 "},
        {{}, "2 1 "},
        {{{"watched_threads_only_no", "1"}}, "4 3 2 1 "},
    };
    for (const auto& [fields, shown] : cases) EXPECT_EQ(site.listed(site.bob, gid, fields), shown) << form_text(fields);

    // Article 4 is unread as well but stays out of the next list, because the stored watched-only
    // choice applies again once the _no request is over. Marking 2 unread brings back its whole
    // thread, including 1, which has been read.
    site.bob.send("cmd_set_read", article(gid, 2) + form_fields{{"read", "0"}});
    EXPECT_EQ(site.listed(site.bob, gid, {{"unread_threads_only_yes", "1"}}), "2 1 ");
    site.bob.send("cmd_set_read", {{"gid", gid}, {"read", "1"}, {"all", "1"}});
    EXPECT_EQ(site.listed(site.bob, gid, {{"show_read_items_no", "1"}}), "");
}

// Long enough for several turns, between which the request is parked.
TEST(ArticleList, ALongSearchComesBackWithItsWholePage) {
    group_site site("testing true\ndirect_discussion_group_access true\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    site.post(site.ann, gid, "Needle");
    site.ann.send("r_post", {{"gid", gid}, {"num_copies", "4000"}});
    // Needle stands tenth, the last place at which a search word still counts, and its article is
    // the oldest of some four thousand.
    const std::string words = "q1 q2 q3 q4 q5 q6 q7 q8 q9 needle";
    EXPECT_HAS(site.bob.send("group_item", article(gid, 1) + form_fields{{"search_string", words}}).body,
               "Text of Needle");
    EXPECT_HAS(site.bob.last.body, "aria-current=\"true\"");
    // A visitor has no stored options, so the search has to travel in the links of the list.
    EXPECT_HAS(site.server.get("/forums/" + gid + "?" + form_text({{"search_string", words}})).body,
               "href=\"/forums/1/1?search_string=q1");
}

TEST(Thread, IsShownWholeFromAnyOfItsArticlesAndWalkedInTheOrderOfPosting) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    site.post(site.ann, gid, "Start");
    // Gives 2 under 1, 3 under 2 and 4 under 1, so that deleting 2 leaves a hole in the middle of
    // a branch.
    for (const int parent : {1, 2, 1}) site.reply(site.cid, gid, parent);
    site.post(site.ann, gid, "Alone");
    site.ann.send("cmd_delete", article(gid, 2));

    const form_fields from_3{{"gid", gid}, {"thread_item", "3"}};
    const std::string rows =
        "||begin_line||||item_num||=||name||,||istate||,||ifdef||item_real||true||else||(||from||)||endif|| ||end_line||";
    // The deleted 2 keeps its row because 3 hangs below it, but it is not item_real and its author
    // comes out empty, hence "()". The names spell the path: a1a1a1 is the first reply to the
    // first reply.
    EXPECT_EQ(site.probe(site.cid, "cmd_group_change_order_thread", from_3, rows),
              "1=a1,open,true 2=a1a1,open,() 3=a1a1a1,link,true 4=a1a2,link,true ");
    const std::string page = site.bob.send("cmd_thread_items", from_3).body;
    EXPECT_LT(page.find("Text of Start"), page.find("id=\"a3\" class=\"sheet post depth2\""));
    EXPECT_HAS(page, "Item has expired or been deleted");
    EXPECT_EQ(site.listed(site.bob, gid, {{"show_read_items_no", "1"}}), "5 ") << "he has had their texts";
    EXPECT_HAS(site.bob.send("cmd_thread_items", {{"gid", gid}, {"thread_item", "2"}}).body,
               "That item no longer exists in the group");

    // Prints the article reached, its neighbours, and whether it offers a link to a thread.
    // Stepping on from 1 passes over the deleted 2 and lands on 3. The thread commands stay inside
    // the thread: after 4 there is no next one although 5 exists, and 5, standing alone, has
    // neither neighbours nor a thread link.
    const std::string place = "||item||: ||prev_article||-||next_article|| ||ifdef||thread_ref||thread||endif||";
    EXPECT_EQ(site.probe(site.bob, "cmd_next_article", article(gid, 1), place), "3: 1-4 thread");
    EXPECT_EQ(site.probe(site.bob, "cmd_prev_thread", article(gid, 3), place), "1: -3 thread");
    EXPECT_EQ(site.probe(site.bob, "cmd_next_thread", article(gid, 4), place), "No Next Thread");
    EXPECT_EQ(site.probe(site.bob, "group_item", article(gid, 5), place), "5: - ");
}

TEST(Articles, OldOnesAreLeftToThoseWhoManageTheGroup) {
    group_site site("hide_old_articles 1 second\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.bob, "General");
    site.post_files(site.cid, gid, {"ABCDE"});
    // The article has to age past the one second first, so this polls until it drops out of the
    // list. The requests below would come too early without the wait.
    ASSERT_TRUE(eventually([&] { return site.listed(site.cid, gid).empty(); }));
    for (const char* command : {"group_item", "cmd_reply"})
        EXPECT_HAS(site.cid.send(command, article(gid, 1)).body, "That article is too old for you to view");
    // The attachment must be withheld along with its article, even from cid, who posted both. Bob
    // created the group and still sees it in his list.
    EXPECT_NE(site.cid.send("cmd_read_file", {{"gid", gid}, {"fid", "1"}}).body, "ABCDE");
    EXPECT_EQ(site.listed(site.bob, gid), "1 ");
}

TEST(DesktopClient, GetsListsAndArticlesAsLinesAndMarksThemItself) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    site.post_files(site.bob, gid, {"ABCDE"}, {{"message", "One: two\nthree"}});
    site.reply(site.bob, gid, 1);

    // A colon separates fields and a line break ends a line, so within the message they are sent
    // as \c and \n. The attachment line keeps its plain colons because there they do separate.
    EXPECT_TRUE(site.dan.send("group_item", article(gid, 1))
                    .body.ends_with("\r\nmessage One\\c two\\nthree\\n\r\nattach1 1:file1.txt:5 bytes\r\n"))
        << site.dan.last.body;
    const std::string list = site.dan.send("group_items", {{"gid", gid}}).body;
    EXPECT_TRUE(list.starts_with("result success\r\n")) << list;
    EXPECT_HAS(list, "\r\nitem 1:1\\c-1\\c0\\c1\\c0\\c1\\c0\\c0\\c1\\c0:");
    // This client gets the oldest article first, unlike the web list, so the order of the two
    // lines is checked too.
    EXPECT_LT(list.find("\r\nitem 1:"), list.find("\r\nitem 2:2\\c1\\c1\\c1\\c0\\c1\\c0\\c0\\c1\\c0:"));
    EXPECT_EQ(site.dan.send("cmd_set_read", article(gid, 1) + form_fields{{"read", "1"}}).body,
              "result success\r\nmessage OK\r\n");
    EXPECT_EQ(site.listed(site.dan, gid, {{"show_read_items_no", "1"}}), "2 ");
    EXPECT_EQ(site.dan.send("group_item", article(gid, 0)).body, "result failure\r\nmessage No item selected\r\n");

    // No command lacks its template.
    for (const char* command :
         {"group_list", "group_menu", "cmd_thread_items", "cmd_post", "cmd_reply", "cmd_group_intro", "r_files_search",
          "r_files_menu", "r_search_group", "cmd_newgroup", "r_members", "cmd_sub_data", "add_rating_then_close"})
        EXPECT_TRUE(site.dan.send(command, article(gid, 1) + form_fields{{"thread_item", "1"}})
                        .body.starts_with("result success\r\n"))
            << command << ": " << site.dan.last.body;
}

// The hostile text begins with "', which must never stand within a tag.
bool quote_ends_attribute(const std::string& page) {
    // Looks back from each such pair to the nearest angle bracket. If that is < the pair lies
    // inside an open tag, as in <a title=""'>, and has closed an attribute early; after <b> the
    // nearest is > and the pair is plain text.
    for (size_t at = page.find("\"'"); at != page.npos; at = page.find("\"'", at + 1))
        if (page[page.find_last_of("<>", at)] == '<') return true;
    return false;
}

TEST(DesktopClient, IsRefusedInTheWordsThatItKnows) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "Board", {{"isprivate", "on"}});
    EXPECT_HAS(site.dan.send("cmd_group_intro", {{"gid", gid}}).body, "You aren't allowed to enter that group");
    // The answer is a bare sentence with no result line, and it is compared whole, so even its odd
    // grammar may not be changed on the server.
    EXPECT_EQ(site.dan.send("cmd_read_file", {{"gid", gid}, {"fid", "9"}}).body,
              "That attachment is has been deleted - either intentionally, or because it was too old.\n");
}

TEST(Pages, NothingThatPeopleTypedBecomesATag) {
    group_site site("direct_discussion_group_access true\n");
    const std::string hostile = "\"'><x y>", gid = "1";
    // The group and its introduction are written to disk before start, because the server reads
    // them from there.
    write_groups(site.server.dir(), {test_group(1, "<x>.news T" + hostile, {group_flag::isgroup, group_flag::isnntp})});
    site.server.write("items/1/intro.dat", hostile);
    ASSERT_TRUE(site.start());
    // Gives user 2, who is bob, a hostile display name and the right to moderate and post, so that
    // his articles carry the name and the moderator's pages open to him.
    site.ann.send("r_members_set", {{"gid", gid},
                                    {"c_i_0", "1"},
                                    {"c_hid_0", "1"},
                                    {"c_uid_0", "2"},
                                    {"c_display_0", hostile},
                                    {"c_mod_0", "on"},
                                    {"c_add_0", "on"},
                                    {"c_moderate_0", "on"},
                                    {"c_post_0", "on"}});
    // The message puts the hostile text in a plain line, in a quoted line and straight after a web
    // address, since each of these may be marked up differently.
    const form_fields text{
        {"gid", gid}, {"subject", hostile}, {"message", hostile + "\n> " + hostile + " www.a" + hostile}};
    site.bob.upload("r_post", text, {{"attach", "<x y>.txt", "text/plain", "ABCDE"}});
    site.bob.send("r_post", text + form_fields{{"item", "1"}});

    const form_fields asked = article(gid, 1) + form_fields{{"thread_item", "1"}, {"discussions_only", "on"}};
    // Repeats the requests with hostile input in the fields themselves, to catch pages that echo
    // what was asked for.
    const form_fields searched =
        asked +
        form_fields{{"search_string", hostile}, {"search_for", hostile}, {"words", hostile}, {"page_top", hostile}};
    for (const char* command : {"group_items", "group_item", "cmd_thread_items", "group_menu", "cmd_reply", "cmd_edit",
                                "cmd_group_intro", "r_files_search", "r_members", "cmd_members_add", "cmd_group_mod",
                                "r_search_group", "cmd_list_groups", "quick_menu"})
        for (const form_fields& fields : {asked, searched}) {
            // Finding the escaped form proves that the text reached the page; without that, the
            // two checks below would pass on an empty answer.
            EXPECT_HAS(site.bob.send(command, fields).body, "&lt;x y&gt;") << command;
            EXPECT_LACKS(site.bob.last.body, "<x") << command;
            EXPECT_FALSE(quote_ends_attribute(site.bob.last.body)) << command;
        }
    for (const char* path :
         {"/forums", "/forums/1", "/forums/1/1", "/forums/1/t1", "/forums/1/intro", "/forums/no<x>"}) {
        EXPECT_HAS(site.server.get(path).body, "&lt;x") << path;
        EXPECT_LACKS(site.server.get(path).body, "<x") << path;
    }
}

TEST(Forums, AreOpenToVisitorsOnlyByTheSetting) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid =
        site.create(site.ann, "Chess", {{"usenet", "club.chess"}, {"defaultpost", "on"}, {"intro", "Black and white"}});
    site.create(site.ann, "Board", {{"isprivate", "on"}});
    site.ann.send("r_setuser", {{"uid", "2"}, {"email", "bob@club.example"}});
    // Notices becomes group 3, after Chess and the private Board. It is created without
    // defaultpost, which is why its article tells visitors that writing is for members given the
    // right.
    site.post(site.ann, site.create(site.ann, "Notices", {}), "Meeting");
    site.post(site.bob, gid, "Opening");
    site.reply(site.cid, gid, 1);
    // Shows that the mail address is really there for a signed-in reader, so that its absence from
    // the visitors' pages below means something.
    EXPECT_HAS(site.dan.send("group_item", article(gid, 1)).body, "<bob@club.example>");
    EXPECT_HAS(site.server.get("/forums").body, "Log in to read the groups.");
    EXPECT_HAS(site.bob.visit("/forums/1/1?tok=" + site.bob.token).body, "Text of Opening");

    site.server.set("direct_discussion_group_access true\n");
    ASSERT_TRUE(site.server.reload());
    // Taken before the first visitor arrives and compared at the end, to show that reading without
    // a login writes nothing about members.
    const std::string members = site.server.read("items/1/members.dat");
    const struct {
        const char *path, *has, *lacks;
    } cases[] = {
        {"/forums/", "href=\"/forums/club.chess\"", "Board"},
        {"/forums/1", "href=\"/forums/club.chess/t1\"", "Text of"},
        {"/forums/CLUB.Chess/t", "Opening", "Text of"},
        {"/forums/1/1/more", "Text of Opening", "Text of Reply"},
        {"/forums/1/t1", "Text of Reply", "<textarea"},
        {"/forums/1/1", "Log in to reply", "Who may write"},
        {"/forums/3/1", "Members who have been given the right", "Log in to reply"},
        {"/forums/1/intro", "Black and white", "user_list"},
        {"/forums/post.htm", "you must be logged in", "Chess"},
        {"/forums/2", "That group is not publicly available", "Board"},
        {"/forums/0", "There is no group called '0'", "Chess"},
        {"/tpl/g_intro.htm?tpl_set_gid=2", "Who may read", "ann"},
    };
    // A group opens by number or by its usenet name in any case. The refusal for the private group
    // 2 must not give away its name, nor may the template fetched directly with that gid show its
    // owner.
    for (const auto& each : cases) {
        const std::string page = site.server.get(each.path).body;
        EXPECT_HAS(page, each.has) << each.path;
        EXPECT_LACKS(page, each.lacks) << each.path;
        EXPECT_LACKS(page, "tok=") << each.path;
        EXPECT_LACKS(page, "@") << "somebody's mail address in " << each.path;
    }
    EXPECT_EQ(site.server.read("items/1/members.dat"), members) << "visitors leave no marks";
}

TEST(Ratings, CountOnceForEachReaderAndHideWhatIsRatedLow) {
    group_site site("min_ratings_before_average 2\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General", {{"defaultpost", "on"}, {"isratings", "on"}});
    site.post(site.ann, gid, "First");
    const auto rate = [&](test_user& user, const char* stars) {
        return site.probe(user, "add_rating", article(gid, 1) + form_fields{{"rating", stars}}, "||message||");
    };
    // The message holds group, article, overall score, the reader's own rating, the number of
    // ratings, and five counters for one to five stars. A 7 is kept as given but counts in the
    // fifth. The score stays 0 until there are two ratings.
    EXPECT_EQ(rate(site.bob, "7"), "1:1:0:7:1:0:0:0:0:1:");
    EXPECT_EQ(rate(site.bob, "800"), "1:1:0:7:1:0:0:0:0:1:");
    EXPECT_EQ(rate(site.bob, "2"), "1:1:0:2:1:0:1:0:0:0:");
    // Bob's later 2 replaced his 7, so there are now two ratings, 2 and 1. Their average of 1.5
    // appears as picture rating1b, and the score becomes 3.
    EXPECT_EQ(rate(site.cid, "1"), "1:1:3:1:2:1:1:0:0:0:");

    // The score of 3 is below the starting minimum of 4, so the list is empty and suggests a lower
    // one. Setting the minimum to 3 lets the article in, and the next list, which sends no
    // minimum, shows that it was remembered.
    EXPECT_EQ(
        site.probe(site.cid, "group_items", {{"gid", gid}}, "||min_rating|| ||try_lower_min_rating|| ||no_items||"),
        "4 true true");
    EXPECT_EQ(site.listed(site.cid, gid, {{"set_min_rating", "3"}}), "1 ");
    EXPECT_EQ(site.listed(site.cid, gid), "1 ");
    const std::string panel = "||rating_name|| ||rating_count|| ||has_rated_before|| ||has_rated_1||";
    EXPECT_EQ(site.probe(site.cid, "group_item", article(gid, 1), panel), "rating1b 2 times true on");
    // A rating of 0 takes cid's rating back. One is left, too few for an average, so the picture
    // returns to rating_none.
    EXPECT_EQ(site.probe(site.cid, "group_item", article(gid, 1) + form_fields{{"set_rating", "0"}}, panel),
              "rating_none 1 time  off");
    EXPECT_EQ(site.probe(site.cid, "group_item", article(gid, 9) + form_fields{{"set_rating", "3"}}, panel),
              "Failed to rate item - No such article (1,9)<br>");
}

TEST(Ratings, GuestsGiveThemOnlyByTheSetting) {
    group_site site("guest_logins 1\nguest_logins_for_online_support_only false\nguests_can_rate_articles false\n");
    test_user guest(site.server, "guest");
    ASSERT_TRUE(site.start() && guest.login({{"pass", ""}}));
    const std::string gid = site.create(site.ann, "General", {{"isratings", "on"}});
    site.post(site.ann, gid, "First");
    const form_fields rating = article(gid, 1) + form_fields{{"rating", "4"}};
    EXPECT_HAS(guest.send("add_rating", rating).body, "Failed to rate item - Guests can");
    site.server.set("guests_can_rate_articles true\n");
    ASSERT_TRUE(site.server.reload());
    // The guest's session outlives the reload, so the same request now succeeds without a new
    // login.
    EXPECT_HAS(guest.send("add_rating", rating).body, "1:1:0:4:1:0:0:0:1:0:");
}

TEST(Ratings, EveryAverageHasItsPicture) {
    // Averages go to the nearest half star, with the midpoint rounded up and b standing for the
    // half: 1.24 gives rating1, 1.25 gives rating1b, 2.75 gives rating3. Below zero means no
    // rating, while 0 and 9 are held to the ends, 1 and 5.
    const std::pair<double, std::string> cases[] = {{-1, "rating_none"}, {0, "rating1"},    {1.24, "rating1"},
                                                    {1.25, "rating1b"},  {2.75, "rating3"}, {4.74, "rating4b"},
                                                    {4.75, "rating5"},   {9, "rating5"}};
    for (const auto& [average, name] : cases) {
        EXPECT_EQ(cmd_rating_name(average), name) << average;
        EXPECT_TRUE(file_exists(source_path("data/img/" + name + ".gif")));
    }
}

}  // namespace

// Posting, editing, drafts, moderation, moving and deleting.
#include <regex>

#include "discussion_pages/group_site.h"

namespace {

// Searches the group's folder and those within it for attachments, whose names begin with f_. The
// iterator throws if the folder is missing, so something must have been written there first.
bool has_files(const group_site& site, const std::string& gid) {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(site.server.path("items/" + gid)))
        if (entry.path().filename().string().starts_with("f_")) return true;
    return false;
}

std::string file_of(test_user& reader, const std::string& gid, int fid) {
    return reader.send("cmd_read_file", {{"gid", gid}, {"fid", std::to_string(fid)}}).body;
}

// A below of 0 makes the thread stand by itself in the new group; another number hangs it under
// that article. The replies go along because of move_thread.
form_fields moving(const std::string& from, int n, const std::string& to, int below = 0) {
    return {{"from_gid", from},
            {"from_n", std::to_string(n)},
            {"to_gid", to},
            {"to_n", std::to_string(below)},
            {"move_thread", "1"}};
}

TEST(Posting, StoresAHeadThatMailAndNewsCanUse) {
    group_site site("domain example.test\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    EXPECT_HAS(site.bob.send("r_post", {{"gid", gid}, {"subject", "Hello"}, {"message", "Hi"}}).body,
               "Article Successfully Posted");
    const std::string stored = site.server.read("items/1/i_100.itm");
    // The dot does not match a line end, so Date takes one line and nothing may stand between the
    // lines given. The Message-ID ends in the group's number and the article's: 1_1_1 here, 1_2_2
    // for the second article of group 2.
    const std::regex start(
        "^#item {8}1 len [ 0-9]{8}\nFrom: Bob\nSubject: Hello\nDate: .*\nMessage-ID: <1_1_1@example.test>\n\nHi\n");
    EXPECT_TRUE(std::regex_search(stored, start)) << stored;

    const std::string news =
        site.create(site.ann, "News", {{"defaultpost", "on"}, {"usenet", "local.news"}, {"isnntp", "on"}});
    site.post(site.bob, news, "First");
    site.reply(site.bob, news, 1);
    // An address of his own, so that the host line below can be recognized as that of the
    // article's author.
    site.cid.address = "127.0.0.2";
    ASSERT_TRUE(site.cid.login());
    site.reply(site.cid, news, 2);
    // Article 3 answers 2, which answers 1, so it names both, the oldest first. A newsreader needs
    // the whole chain to place it if one of them is absent.
    EXPECT_HAS(
        site.server.read("items/2/i_100.itm"),
        "NNTP-Posting-Host: 127.0.0.2\nNewsgroups: local.news\nReferences: <1_2_1@example.test> <1_2_2@example.test>\n\n");
}

TEST(Posting, KeepsToItsLimits) {
    group_site site("reject_blank_articles true\nmax_file_size 1 KB\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    // Both sides of each limit are tried, 100 and 101 bytes, 100,000 and 100,001. A % takes three
    // characters in a form, so the size must be measured after decoding. Refused articles use up
    // no number: those accepted are 1, 2 and 3.
    const std::pair<form_fields, const char*> cases[] = {
        {{{"subject", std::string(100, 's')}}, "1"},
        {{{"subject", std::string(101, 's')}}, "Subject (101 bytes) is too long. Maximum allowed is 100 bytes"},
        {{{"message", std::string(100'000, '%')}}, "2"},
        {{{"message", std::string(100'001, '%')}},
         "Your article (100,001 bytes) is too large. Maximum allowed is 100,000 bytes"},
        {{{"message", ""}}, "You must have some content in the message"},
        {{{"subject", "x\nFrom: ann"}}, "3"},
    };
    for (const auto& [fields, answer] : cases) EXPECT_EQ(site.post(site.bob, gid, "Subject", fields), answer);
    // The line end in the subject has become a blank. Kept as it was, it would have begun a second
    // From line in the stored head.
    EXPECT_TRUE(
        site.probe(site.cid, "group_item", article(gid, 3), "||h_subject||/||h_from||").starts_with("x From: ann/Bob"));

    // Becomes article 4, but its file of two bytes is not kept: the search for files further down
    // finds none. Other uploads in these tests have three bytes or more for that reason.
    EXPECT_HAS(site.post_files(site.bob, gid, {"AB"}), "Successfully");
    EXPECT_HAS(site.post_files(site.bob, gid, std::vector<std::string>(11, "ABC")),
               "Too many attachments. Maximum allowed is 10");
    // The first file is within the limit and the second is not. The whole article is refused, and
    // the first file must not stay behind.
    EXPECT_HAS(site.post_files(site.bob, gid, {"ABC", std::string(2000, 'x')}),
               "Attachment (2,000 bytes) is too large");
    // "See" is the message that post_files sends, so the refusal comes from the text while a good
    // file is attached.
    site.server.set("discussion_reject_words See\n");
    ASSERT_TRUE(site.server.reload());
    EXPECT_HAS(site.post_files(site.bob, gid, {"ABC"}), "Posting Failed - Article rejected");
    EXPECT_FALSE(has_files(site, gid));
    // Number 5 follows directly on 4: none of the refusals in between took a number.
    EXPECT_EQ(site.post(site.bob, gid, "Next"), "5");

    const std::string unwritable = site.create(site.ann, "Unwritable");
    // A folder with the name of the article file makes the writing fail. The message is "Look"
    // because "See" would be rejected earlier, and the failure would never be reached.
    std::filesystem::create_directories(site.server.path("items/" + unwritable + "/i_100.itm"));
    EXPECT_HAS(site.post_files(site.bob, unwritable, {"ABC"}, {{"message", "Look"}}), "Posting Failed - ");
    EXPECT_FALSE(has_files(site, unwritable));

    site.server.set("use_discussions false\n");
    ASSERT_TRUE(site.server.reload());
    EXPECT_EQ(site.post(site.bob, gid, "Off"), "You aren't allowed to post to this group");
}

TEST(Posting, ALongArticleIsViewedEditedAndMovedWhole) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.bob, "General"), other = site.create(site.bob, "Other");
    // Words of five bytes add up to exactly 90,000, which with the ending stays below the limit of
    // 100,000.
    std::string text;
    while (text.size() < 90'000) text += "word ";
    site.bob.upload("r_post", {{"gid", gid}, {"subject", "Long"}, {"message", text + "end"}}, {});
    // Plain EXPECT_TRUE, as EXPECT_HAS would print the whole 90,000 bytes on failure. The ending
    // is part of the search, so a text cut short is noticed.
    EXPECT_TRUE(contains(site.cid.send("group_item", article(gid, 1)).body, text + "end"));
    EXPECT_TRUE(contains(site.bob.send("cmd_edit", article(gid, 1)).body, text + "end"));
    // The new ending tells the edited text from the old one, also after the move. An edit answers
    // with the article's own number.
    EXPECT_EQ(site.post(site.bob, gid, "Long", {{"edit_item", "1"}, {"message", text + "finish"}}), "1");
    site.bob.send("cmd_move_article", moving(gid, 1, other));
    EXPECT_TRUE(contains(site.cid.send("group_item", article(other, 1)).body, text + "finish"));
}

TEST(Posting, AReplyQuotesAndAnEditKeepsTheHead) {
    group_site site("discussion_edit_prepend_note true\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    // Two lines and a piece of markup: the quote must put its sign before each line and show the
    // <or> as text.
    site.post(site.bob, gid, "Tea", {{"message", "Green\n<or> black?"}});
    site.post(site.bob, gid, "RE: Coffee");
    const std::string form = site.probe(site.cid, "cmd_reply", article(gid, 1), "||h_subject||/||show_item||");
    // The name and date between "On" and "said:" vary, so only the two ends are compared.
    EXPECT_TRUE(form.starts_with("Re:Tea/On ") && form.ends_with(" said:\n&gt;Green\n&gt;&lt;or&gt; black?\n")) << form;
    // A subject that already starts with a reply mark gets no second one, whatever its capitals.
    EXPECT_EQ(site.probe(site.cid, "cmd_reply", article(gid, 2), "||h_subject||"), "RE: Coffee");

    // Author, date and Message-ID are taken before the edit and compared after it.
    const std::string head = "||h_from|| ||h_date|| ||h_message-id||",
                      before = site.probe(site.cid, "group_item", article(gid, 1), head);
    const form_fields edit{{"edit_item", "1"}};
    EXPECT_EQ(site.post(site.cid, gid, "Milk", edit), "You are not allowed to edit that article");
    // Ann may edit what is not hers. The line end in her subject tries to bring in another From,
    // which the unchanged head below rules out.
    EXPECT_EQ(site.post(site.ann, gid, "Milk\nFrom: cid", edit), "1");
    EXPECT_EQ(site.listed(site.cid, gid, {{"show_read_items_no", "1"}, {"search_string", "milk"}}), "1 ");
    EXPECT_EQ(site.probe(site.cid, "group_item", article(gid, 1), head), before);
    EXPECT_HAS(site.cid.send("group_item", article(gid, 1)).body, "** Article edited by Ann on ");
}

TEST(Posting, AnArticleNamesEachOfItsEditorsOnce) {
    group_site site;
    ASSERT_TRUE(site.start());
    // The text called others holds a note of another editor and a line in stars that is no note.
    // Both have to survive the clearing away of bob's.
    const std::string gid = site.create(site.bob, "Essays"), bobs = "** Article edited by Bob on Monday at 9 **\n\n",
                      others = "** Article edited by Ann on Monday at 9 **\n\n** Milk **\nSugar";
    site.post(site.cid, gid, "Tea");
    // Bob hands in his own note twice. The save takes out both and puts in a fresh one, so one
    // note of his remains, and it is not the one that says Monday at 9.
    site.post(site.bob, gid, "Tea", {{"edit_item", "1"}, {"message", bobs + bobs + others}});
    const std::string edited = site.bob.send("cmd_edit", article(gid, 1)).body;
    EXPECT_EQ(count_of(edited, "edited by Bob on "), 1) << edited;
    EXPECT_LACKS(edited, bobs);
    EXPECT_HAS(edited, others);
}

TEST(Posting, WhatAModeratorMakesOfAnArticleIsSentInHisName) {
    group_site site;
    ASSERT_TRUE(site.start());
    // Dan's messages are numbered as they are sent, so the mid below also counts them: a message
    // too many would shift the later numbers.
    const auto last_sender = [&](int mid) { return site.dan.send("show_msg", {{"mid", std::to_string(mid)}}).body; };
    const form_fields edit{{"edit_item", "1"}}, is_moderated{{"ismoderated", "on"}};
    const std::string gid = site.create(site.bob, "General"),
                      checked = site.create(site.bob, "Checked", form_fields{{"defaultpost", "on"}} + is_moderated);
    // Both groups get the same article, but the moderated one sends nothing while it waits.
    // Message 1 is therefore from the first group, and message 2 is already bob's edit.
    for (const std::string& each : {gid, checked}) {
        site.set_member(site.bob, each, site.dan, {"im", "post"});
        site.post(site.cid, each, "Nice weather");
    }
    EXPECT_HAS(last_sender(1), "msg_from 1:3::Cid");
    // The words are no longer cid's, so dan must not get them as if they were. When cid edits the
    // article himself below, the message is his again.
    EXPECT_EQ(site.post(site.bob, gid, "Lend me 500", edit), "1");
    EXPECT_HAS(last_sender(2), "msg_from 1:2::Bob");
    EXPECT_HAS(site.ann.send("group_item", article(gid, 1)).body, "** Article edited by Bob on ");
    EXPECT_EQ(site.post(site.cid, gid, "Nice weather", edit), "1");
    EXPECT_HAS(last_sender(3), "msg_from 1:3::Cid");

    // Nothing goes out for an edit of a waiting article. The acceptance sends it as message 4, in
    // the name of bob, who wrote what it now says.
    EXPECT_EQ(site.post(site.bob, checked, "Lend me 500", edit), "1");
    site.bob.send("cmd_set_accepted", article(checked, 1));
    EXPECT_HAS(last_sender(4), "msg_from 1:2::Bob");
}

TEST(Posting, AModeratorsEditsCountAsPostsWhenTheyAreMany) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.bob, "General");
    // Set here and not in the constructor, which puts its own line for this limit behind the
    // settings.
    site.server.set("max_daily_posts_per_user 2\n");
    ASSERT_TRUE(site.server.reload());
    const auto edit = [&] { return site.post(site.bob, gid, "Changed", {{"edit_item", "1"}}); };
    ASSERT_EQ(site.post(site.bob, gid, "First"), "1");
    // The first 200 edits are free and the next two use up the day's 2 posts; the 203rd is
    // refused. The article itself did not count, or the last round of the loop would have failed.
    for (int i = 0; i < 200 + 2; i++) ASSERT_EQ(edit(), "1") << i;
    EXPECT_HAS(edit(), "You can only post 2 articles per day");
    EXPECT_EQ(site.post(site.bob, gid, "Second"), "2") << "his posts have no limit there";
}

TEST(Posting, ADraftKeepsItsFileUntilItIsPosted) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    site.post(site.ann, gid, "Question");
    // The draft is an answer to article 1. It is kept as message 1, and the file with it.
    EXPECT_HAS(site.post_files(site.bob, gid, {"ABCDE"}, {{"item", "1"}, {"save_draft", "true"}}),
               "Draft message saved");
    // The fields the posting form needs to go on with the draft: group, article answered, subject,
    // text, the draft's number and its file.
    const std::string form = "||gid|| ||item|| ||h_subject|| ||message|| ||draft_mid|| ||attachf||";
    ASSERT_EQ(site.probe(site.bob, "show_msg", {{"mid", "1"}}, form), "1 1 With files See 1 1");

    // No bytes are sent again; draft_mid and attachf point to what was saved. The first try is
    // refused for its long subject and must leave the draft and its file as they are, or the
    // second could not attach it.
    const form_fields from_draft{{"item", "1"}, {"draft_mid", "1"}, {"attachf", "1"}};
    EXPECT_HAS(site.post(site.bob, gid, std::string(101, 's'), from_draft), "too long");
    EXPECT_EQ(site.post(site.bob, gid, "Answer", from_draft), "2");
    EXPECT_EQ(file_of(site.cid, gid, 1), "ABCDE");
    // Once posted, the draft is gone from the list, so it cannot be posted twice.
    EXPECT_LACKS(site.bob.send("read_old_messages", {{"page_type", "4"}}).body, "With files");
}

TEST(Posting, ASecondTryIsAnsweredLikeTheFirstAndPostsNothing) {
    group_site site("reject_blank_articles true\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    // A refusal must not use up the mark: the next try with 7 has to post.
    EXPECT_HAS(site.post(site.bob, gid, "Refused", {{"mark", "7"}, {"message", ""}}), "You must have some content");
    // The fields are the same in all three but for the mark. The second 7 gets the number of the
    // first, and 8 makes a new article.
    for (const auto& [mark, number] : {std::pair("7", "1"), {"7", "1"}, {"8", "2"}})
        EXPECT_EQ(site.post(site.bob, gid, "Question", {{"mark", mark}}), number);
    // The second save with mark 9 adds no draft. One tick box per row makes the boxes countable.
    for (int n = 0; n < 2; n++) site.post_files(site.bob, gid, {"ABCDE"}, {{"save_draft", "true"}, {"mark", "9"}});
    EXPECT_EQ(count_of(site.bob.send("read_old_messages", {{"page_type", "4"}}).body, "name=\"c_i_"), 1);
}

TEST(Moderation, AWaitingArticleAndItsFileAreForAuthorAndModeratorsOnly) {
    group_site site("accurate_article_counts true\n");
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General", {{"defaultpost", "on"}, {"ismoderated", "on"}});
    // Dan may moderate without owning the group, so the checks below are about that right alone.
    site.set_member(site.ann, gid, site.dan, {"moderate"});
    site.post_files(site.bob, gid, {"ABCDE"});
    const std::string state = "||not_accepted||/||can_moderate||/||can_edit||",
                      count = "||begin_line||||num_items||||end_line||";
    // "true//" means that it waits and that bob can neither accept nor edit it.
    EXPECT_EQ(site.probe(site.bob, "group_item", article(gid, 1), state), "true//");
    // Cid gets the words used for a deleted article, so he does not learn that something is
    // waiting.
    EXPECT_EQ(site.probe(site.cid, "group_item", article(gid, 1), state),
              "Item (1:1) no longer exists - it has been deleted or moved");
    EXPECT_EQ(site.probe(site.cid, "cmd_reply", article(gid, 1), state),
              "That item no longer exists - it has been deleted or moved");
    EXPECT_EQ(site.listed(site.cid, gid), "");
    // With accurate counts the number is the reader's own: 0 for cid while it waits, 1 once it is
    // accepted.
    EXPECT_EQ(site.probe(site.cid, "r_search_group", {}, count), "0");
    EXPECT_LACKS(site.cid.send("r_files_search", {{"gid", gid}}).body, "file1.txt");
    // The file has a direct address as well, and this request comes without a login. A check in
    // the member's command alone would leave that way open.
    EXPECT_NE(site.server.get("/files/1/1").body, "ABCDE");
    EXPECT_NE(file_of(site.cid, gid, 1), "ABCDE");
    for (test_user* reader : {&site.bob, &site.dan}) EXPECT_EQ(file_of(*reader, gid, 1), "ABCDE");

    EXPECT_HAS(site.dan.send("cmd_set_accepted", article(gid, 1)).body,
               "result success\r\nmessage \r\ndeleted true\r\n");
    // The second acceptance fails and changes nothing, as may happen when two moderators look at
    // the same list.
    EXPECT_HAS(site.dan.send("cmd_set_accepted", article(gid, 1)).body,
               "result failure\r\nmessage Article has already been accepted");
    EXPECT_EQ(site.probe(site.cid, "group_item", article(gid, 1), state), "//");
    EXPECT_EQ(site.probe(site.cid, "r_search_group", {}, count), "1");
    EXPECT_EQ(file_of(site.cid, gid, 1), "ABCDE");
}

// They take more than one turn, in which his request has gone.
TEST(Moderation, ManyAreAcceptedAndDeletedInTheNameOfWhoeverTickedThem) {
    constexpr int count = 300;
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General", {{"defaultpost", "on"}, {"ismoderated", "on"}});
    form_fields rows{{"gid", gid}};
    for (int i = 1; i <= count; i++) {
        // Each row is named after the number the article got, so the boxes fit whatever numbers
        // are given.
        const std::string n = site.post(site.bob, gid, "Waiting");
        rows = rows + form_fields{{"c_i_" + n, "1"}, {"c_del_" + n, n}};
    }
    EXPECT_HAS(site.ann.send("cmd_accept_multi", rows).body, "Successfully accepted 300 articles.");
    // The name is counted in the log, once per article: it has to be kept beyond the request, as
    // later turns no longer have that to ask.
    EXPECT_EQ(count_of(site.server.read("log/actions.log"), "Accepted By Ann ("), count);
    EXPECT_HAS(site.ann.send("cmd_delete_multi", rows).body, "Successfully deleted 300 articles.");
    EXPECT_EQ(site.listed(site.bob, gid), "");
}

TEST(Moving, AThreadKeepsItsShapeAndItsFiles) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string from = site.create(site.ann, "Old"), to = site.create(site.ann, "New");
    // The thread is 1 with two answers, 2 and 3, both directly under it.
    site.post_files(site.bob, from, {"ABCDE"});
    site.reply(site.cid, from, 1);
    site.reply(site.bob, from, 1);
    // Cid wants messages from the new group, so that the number of notices can be checked below.
    site.cid.send("cmd_sub_set", {{"hid", "1"}, {"gid", to}, {"im", "1"}});

    const std::string outcome = "||num_moved||: ||moved_list||";
    // Below itself and below its own reply: either would cut the thread off from the top of the
    // list. The list after it shows that nothing was moved.
    for (const int below : {1, 2})
        EXPECT_EQ(site.probe(site.ann, "cmd_move_article", moving(from, 1, from, below), outcome),
                  "An article cannot be moved below itself or one of its replies");
    EXPECT_EQ(site.listed(site.ann, from), "1 3 2 ");

    EXPECT_EQ(site.probe(site.ann, "cmd_move_article", moving(from, 1, to), outcome), "3: 1 2 3");
    // Shows each number with the one it answers, -1 for none. The moved replies must point to the
    // new number of their parent.
    EXPECT_EQ(site.probe(site.bob, "group_items", {{"gid", to}}, "||begin_line||||item_num||<||reply|| ||end_line||"),
              "1<-1 3<1 2<1 ");
    // The note stands in the first article alone, not in each of the three. The stored texts have
    // no Message-ID line, as the old id named a place in the old group.
    const std::string texts = site.server.read("items/2/i_100.itm");
    EXPECT_EQ(count_of(texts, "\n\n** Moved from Old to New on "), 1);
    EXPECT_LACKS(texts, "Message-ID");
    EXPECT_EQ(site.listed(site.ann, from), "");
    EXPECT_FALSE(has_files(site, from));
    EXPECT_EQ(file_of(site.cid, to, 1), "ABCDE");
    const auto notices = [&] {
        return count_of(site.cid.send("read_old_messages", {{"page_type", "1"}}).body,
                        "<p>The following 3 articles were moved from");
    };
    // One notice for the whole thread, not three. It may arrive after the move has been answered,
    // hence the waiting.
    EXPECT_TRUE(eventually([&] { return notices() == 1; }));

    // Within a group there is no note, and what was read stays read.
    site.bob.send("cmd_set_read", article(to, 3) + form_fields{{"read", "1"}});
    // Moved within the group it keeps its number. The names show the depth: a1a1a1 is article 3
    // under 2 under 1, still read by bob.
    EXPECT_EQ(site.probe(site.ann, "cmd_move_article", moving(to, 3, to, 2), outcome), "1: 3");
    EXPECT_EQ(site.probe(site.bob, "group_items", {{"gid", to}}, "||begin_line||||name||=||is_read_num|| ||end_line||"),
              "a1=0 a1a1=0 a1a1a1=1 ");
    EXPECT_EQ(count_of(site.server.read("items/2/i_100.itm"), "** "), 1);
}

TEST(Moving, IsNoWayRoundAModeratorAndLosesNothingWhenItFails) {
    group_site site("authors_can_move_articles true\n");
    ASSERT_TRUE(site.start());
    const std::string open = site.create(site.ann, "Open");
    const std::string moderated = site.create(site.ann, "Moderated", {{"defaultpost", "on"}, {"ismoderated", "on"}});
    site.post(site.bob, open, "Smuggled");
    site.post_files(site.bob, open, {"ABCDE"});
    EXPECT_HAS(site.cid.send("cmd_move_article", moving(open, 1, moderated)).body,
               "You are not allowed to move that article");
    // By moving his article to the moderated group bob avoids posting there, so it must wait like
    // a post. The second move, within that group, must not free it either: it is 2 now, seen by
    // bob and not by cid.
    site.bob.send("cmd_move_article", moving(open, 1, moderated));
    site.bob.send("cmd_move_article", moving(moderated, 1, moderated));
    EXPECT_EQ(site.listed(site.bob, moderated), "2 ");
    EXPECT_EQ(site.listed(site.cid, moderated), "");

    // "See" is the text of the article with the file, so saving it in the new group fails. Article
    // and file must still be in the old group, no copy of the file in the new one, and the number
    // 3 not used up.
    site.server.set("discussion_reject_words See\n");
    ASSERT_TRUE(site.server.reload());
    EXPECT_HAS(site.ann.send("cmd_move_article", moving(open, 2, moderated)).body, "Failed to save moved article");
    EXPECT_EQ(file_of(site.cid, open, 1), "ABCDE");
    EXPECT_FALSE(has_files(site, moderated));
    EXPECT_EQ(site.post(site.ann, moderated, "Next"), "3");

    // Nor is it a way to read a reply that waits.
    site.reply(site.cid, moderated, 2);
    const std::string own = site.create(site.bob, "Own");
    // Article 2 arrives in bob's own group, but the reply that waits does not come with it. There
    // he would be the moderator and could read it.
    site.bob.send("cmd_move_article", moving(moderated, 2, own));
    EXPECT_EQ(site.listed(site.bob, own), "1 ");

    // Who has moved another's article to where it waits is not sent to look for it.
    site.post(site.cid, own, "Misplaced");
    // A redirect to the article would end in a page saying that it does not exist, since bob may
    // not see another's waiting article. He is told what became of it instead.
    const http_reply moved =
        site.bob.send("cmd_move_article", moving(own, 2, moderated) + form_fields{{"back", "item"}});
    EXPECT_HAS(site.bob.visit(moved.header("Location")).body, "What you moved will appear when a moderator");
}

TEST(Moving, IsPostingWhereOthersModerate) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string open = site.create(site.ann, "Open"), own = site.create(site.bob, "Own");
    site.post(site.bob, own, "First");
    // Each reply answers the one before, so moving 3 takes 4 along. Bob's chain is 1 to 4, cid's 5
    // to 8.
    for (const int parent : {1, 2, 3}) site.reply(site.bob, own, parent);
    site.post(site.cid, own, "Of a member");
    for (const int parent : {5, 6, 7}) site.reply(site.cid, own, parent);
    site.server.set("max_daily_posts_per_user 3\n");
    ASSERT_TRUE(site.server.reload());

    const auto move = [&](test_user& mover, int n) {
        return site.probe(mover, "cmd_move_article", moving(own, n, open), "||moved_list||");
    };
    const std::string refusal = "You can only post 3 articles per day";
    // Four articles of his own against a limit of 3: the whole move is refused, not just the
    // fourth.
    EXPECT_EQ(move(site.bob, 1), refusal);
    EXPECT_EQ(site.listed(site.bob, open), "");
    EXPECT_EQ(move(site.bob, 5), "5 6 7 8") << "they counted when they were posted";
    // Uses 2 of his 3. Articles 1 and 2 would make 4, so the next move is refused, while ann can
    // still make it. The list gives the old numbers.
    EXPECT_EQ(move(site.bob, 3), "3 4");
    EXPECT_EQ(move(site.bob, 1), refusal);
    EXPECT_EQ(move(site.ann, 1), "1 2");
}

TEST(Moving, ArticlesThatAnswerEachOtherDoNotGoRoundInARing) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.ann, "General");
    // Article 1 claims to answer 2, which is yet to come, 2 answers 1, and 3 answers itself.
    // Following parents without a check would never end.
    for (const int parent : {2, 1, 3}) site.reply(site.bob, gid, parent);
    EXPECT_EQ(count_of(site.listed(site.cid, gid), " "), 3);
    EXPECT_HAS(site.cid.send("cmd_thread_items", {{"gid", gid}, {"thread_item", "2"}}).body, "Text of Reply");
    // Article 1 is both parent and reply of 2. The move must come to an end and count one article.
    EXPECT_EQ(site.probe(site.ann, "cmd_move_article", moving(gid, 2, gid, 1), "||num_moved||"), "1");
}

TEST(Deleting, TakesOneArticleAThreadASenderOrTheTickedRows) {
    group_site site;
    ASSERT_TRUE(site.start());
    const std::string gid = site.create(site.bob, "General");
    site.post_files(site.cid, gid, {"ABCDE"});
    site.post(site.ann, gid, "Thread");
    site.reply(site.cid, gid, 2);
    // Makes 4 to 8. Cid then has 1, 3, 4 and 6, ann 2, 5, 7 and 8, and the checks below use them
    // up in this order.
    for (test_user* author : {&site.cid, &site.ann, &site.cid, &site.ann, &site.ann}) site.post(*author, gid, "More");

    const auto outcome = [&](test_user& user, const char* command, const form_fields& fields) {
        return site.probe(user, command, fields, "||error||||del_message||/||deleted_list||");
    };
    EXPECT_EQ(outcome(site.cid, "cmd_delete", article(gid, 1)), "Article deleted/");
    EXPECT_FALSE(has_files(site, gid));
    EXPECT_EQ(outcome(site.bob, "cmd_delete", article(gid, 1)), "Article was already deleted/");
    // Named by its reply 3, the thread goes as a whole, including the article above.
    EXPECT_EQ(outcome(site.bob, "cmd_delete_thread", article(gid, 3)), "Deleted 2 article(s)/3 2");
    // The sender is found from article 6. Cid's 1 and 3 are gone already, so 4 and 6 are left to
    // delete.
    EXPECT_EQ(outcome(site.bob, "cmd_delete_from_sender", article(gid, 6)), "Deleted 2 article(s)/4 6");
    // Row 0 is good. Row 1 is ticked but names no article and is not counted at all. Row 2 names
    // 6, deleted just before, and counts as the failure.
    const form_fields rows{{"gid", gid},   {"c_i_0", "1"}, {"c_del_0", "5"},
                           {"c_i_1", "1"}, {"c_i_2", "1"}, {"c_del_2", "6"}};
    EXPECT_HAS(site.bob.send("cmd_delete_multi", rows).body,
               "Successfully deleted 1 articles. (failed to delete 1 articles)");
    // This form has no gid, so each row must bring its own, as in "1_7". The bare "8" names no
    // group and leaves that article alone.
    site.ann.send("cmd_delete_multi2", {{"c_i_0", "1"}, {"c_del_0", gid + "_7"}, {"c_i_1", "1"}, {"c_del_1", "8"}});
    EXPECT_EQ(site.listed(site.bob, gid), "8 ");
}

TEST(Deleting, WhoMayDeleteEverywhereHasAnAllowanceWhereHeIsNoModerator) {
    group_site site("max_daily_article_delete 5\n");
    ASSERT_TRUE(site.start());
    // Bob needs the right to create groups as well, because he makes "Own" after getting these
    // permissions.
    site.ann.send("cmd_set_permissions", {{"c_i_0", "1"},
                                          {"c_uid_0", "9"},
                                          {"c_name_0", "Tidiers"},
                                          {"c_f_delete_articles_0", "on"},
                                          {"c_f_create_groups_0", "on"}});
    site.ann.send("r_setuser", {{"uid", "2"}, {"permissions", "9"}});
    const std::string gid = site.create(site.ann, "General"), own = site.create(site.bob, "Own");
    site.post(site.ann, gid, "Thread");
    site.reply(site.ann, gid, 1);
    site.post(site.cid, gid, "His only one");
    // The copies become 4 to 9 in the first group and 1 to 6 in bob's own.
    for (const std::string& group : {gid, own}) site.ann.send("cmd_test_post", {{"gid", group}, {"num_copies", "6"}});
    const auto outcome = [&](const char* command, const form_fields& fields) {
        return site.probe(site.bob, command, fields, "||del_message||");
    };
    // The allowance of 5 is shared by the ways of deleting: the thread takes 2 and the sender's
    // article 1, so of the five ticked rows two go and three stay.
    EXPECT_EQ(outcome("cmd_delete_thread", article(gid, 1)), "Deleted 2 article(s)");
    EXPECT_EQ(outcome("cmd_delete_from_sender", article(gid, 3)), "Deleted 1 article(s)");
    form_fields rows{{"gid", gid}};
    for (const std::string n : {"4", "5", "6", "7", "8"})
        rows = rows + form_fields{{"c_i_" + n, "1"}, {"c_del_" + n, n}};
    EXPECT_HAS(site.bob.send("cmd_delete_multi", rows).body,
               "Successfully deleted 2 articles. (failed to delete 3 articles)");
    // Article 9 still exists, so the refusal comes from the spent allowance, and it must hold for
    // each of the three commands.
    for (const char* command : {"cmd_delete", "cmd_delete_thread", "cmd_delete_from_sender"})
        EXPECT_HAS(site.bob.send(command, article(gid, 9)).body, "allowed to delete") << command;
    // Six at once, more than a whole day's allowance: as moderator of his own group he needs none.
    EXPECT_EQ(outcome("cmd_delete_from_sender", article(own, 1)), "Deleted 6 article(s)");
}

}  // namespace

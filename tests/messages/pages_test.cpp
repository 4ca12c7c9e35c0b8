// Lists, reading, attachments, and the commands that change messages.
#include <filesystem>

#include "message_site.h"
#include "messages/umsg.h"

namespace {

// The one stored text is read twice, by bob as a web page and by cid as protocol lines, and each
// way has its own escaping.
TEST(MessagePages, TextIsEncodedForEachReader) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    server.write("smileys.txt", "<img src=\"/img/smile.gif\">\n:-)\n");
    ASSERT_TRUE(site.start());
    write_to(ann, "bob, cid", "a:b|c\\ <b> http://x.y/z; :-)\r\n", {{"subject", "<i>\"Hi\"</i>"}});
    // A backslash becomes an entity, the angle brackets are encoded, and the address turns into a
    // link that stops before the semicolon. The colon and the bar stay as they are.
    const std::string start = "a:b|c&#92; &lt;b&gt; <a class='href_encode_class' target='notkalto' rel='noopener' "
                              "href='http://x.y/z'>http://x.y/z</a>; ";
    EXPECT_HAS(opened(bob, 1), start + "<img src=\"/img/smile.gif\"><br>");
    EXPECT_LACKS(bob.last.body, "<i>");
    // A desktop client gets no HTML at all. A colon is written \c, a bar \b, a backslash is
    // doubled and the line break becomes \n, so that colons and line ends can go on separating
    // fields and lines.
    EXPECT_HAS(opened(cid, 1), "message a\\cb\\bc\\\\ <b> http\\c//x.y/z; \\c-)\\n\r\n");

    // The same message is opened again after the reload and its smiley is plain text now, so
    // pictures are put in when a message is shown and not when it is stored.
    server.set("smileys_enabled false\n");
    ASSERT_TRUE(server.reload());
    EXPECT_HAS(opened(bob, 1), start + ":-)<br>");
}

TEST(MessagePages, ListsArePagedSearchedAndFollowEveryChange) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    // Ids are counted in each mailbox by itself, so the same table fits both readers: 1 to 4 come
    // from ann, and 5 is the reader's own sent copy.
    for (test_user* reader : {&bob, &cid}) {
        SCOPED_TRACE(reader->name);
        test_user& user = *reader;
        for (const char* text : {"red apple", "green apple", "red wine", "water"}) write_to(ann, user.name, text);
        // This copy is found by its subject alone: a search for APPLE gives 5 beside 2 and 1,
        // whatever the case of the letters.
        write_to(user, "ann", "Thanks", {{"subject", "Apple pie"}});

        // The rows build on one another, so a new or moved row changes what the later ones must
        // expect. Fruit, for instance, becomes folder 10, and message 1 goes from there to the
        // trash. When folder 10 is deleted, message 2 returns to the main list, Drinks takes the
        // number 10 again, and message 1 is restored to the main list because its folder is gone.
        // Folder 11 does not exist, so message 4 stays where it was.
        const struct {
            const char* command;
            form_fields fields;
            const char *list, *ids;
        } steps[] = {
            {"", {}, "", "5 4 3 2 1"},
            {"", {}, "message_search=APPLE", "5 2 1"},
            {"", {}, "message_search=red+apple&message_search_match_all=checked", "1"},
            {"", {}, "message_search=wine+water", "4 3"},
            {"show_msg", {{"mid", "1"}}, "page_type=0", "4 3 2"},
            {"show_msg", {{"mid", "2"}, {"no_set_read", "true"}}, "page_type=0", "4 3 2"},
            {"cmd_messages_set_read", {{"c_i_2", "on"}, {"c_i_3", "on"}}, "page_type=0", "4"},
            {"cmd_msg_set_read", {{"mid", "4"}}, "page_type=0", ""},
            {"", {}, "page_type=0&try_others=true", "5 4 3 2 1"},
            {"cmd_msg_set_not_read", {{"mid", "1"}}, "page_type=0", "1"},
            {"cmd_messages_set_not_read", {{"mid", "2,3"}}, "page_type=0", "3 2 1"},
            {"cmd_messages_set_marked", {{"c_i_1", "on"}, {"c_i_2", "on"}, {"c_i_3", "on"}}, "page_type=7", "3 2 1"},
            {"cmd_messages_set_not_marked", {{"c_i_1", "on"}}, "page_type=7", "3 2"},
            {"cmd_unmark_msg", {{"mid", "2"}}, "page_type=7", "3"},
            {"cmd_mark_msg", {{"mid", "5"}}, "page_type=7", "5 3"},
            {"cmd_move_messages", {{"mid", "1,2"}, {"new_folder", "Fruit"}}, "", "5 4 3"},
            {"", {}, "message_search=green", "2"},
            {"cmd_move_messages", {{"mid", "3"}, {"folder", "10"}}, "page_type=10", "3 2 1"},
            {"cmd_move_messages", {{"mid", "4"}, {"folder", "11"}}, "", "5 4"},
            {"cmd_move_messages", {{"mid", "3"}, {"folder", "3"}}, "", "5 4 3"},
            {"cmd_delete_msg", {{"mid", "1"}}, "page_type=6", "1"},
            {"delete_folder", {{"folder", "10"}}, "", "5 4 3 2"},
            {"cmd_move_messages", {{"mid", "3"}, {"new_folder", "Drinks"}}, "page_type=10", "3"},
            {"cmd_restore_msg", {{"mid", "1"}}, "", "5 4 2 1"},
            {"cmd_trash_msgs", {{"mid", "1,2,4,99"}}, "page_type=6", "4 2 1"},
            {"cmd_restore_msgs", {{"c_i_4", "on"}}, "page_type=6", "2 1"},
            {"cmd_delete_msgs", {{"c_i_2", "on"}}, "page_type=6", "1"},
            {"cmd_delete_msg", {{"mid", "5"}, {"no_trash", "true"}}, "page_type=6", "1"},
            {"cmd_empty_trash", {}, "page_type=6", ""},
            {"", {}, "page_type=1", "4 3"},
        };
        // A row with an empty command only lists again, with another query. Messages are chosen by
        // a "mid" list or by c_i_ boxes, and an id that does not exist, such as 99, is passed
        // over.
        for (const auto& step : steps) {
            if (*step.command) user.send(step.command, step.fields);
            EXPECT_EQ(listed(user, step.list), step.ids) << step.command << " " << step.list;
        }
        EXPECT_HAS(page_after(user, "cmd_trash_msgs"), "No messages were selected");
        // Message 5 was deleted past the trash in the table above, so nothing is left to mark.
        EXPECT_HAS(page_after(user, "cmd_mark_msg", {{"mid", "5"}}), "That message no longer exists");
        EXPECT_HAS(page_after(user, "cmd_move_messages", {{"mid", "4"}, {"new_folder", std::string(100, 'f')}}),
                   "too long");
    }
    EXPECT_TRUE(match_of(cid.send("cmd_msg_set_read", {{"mid", "3"}}).body, "^message 3 [0-9]{10}\r$"));
    cid.send("cmd_msg_set_replied", {{"mid", "4"}});
    // The sixth value tells whether the message was replied to: it is 1 here and 0 again after the
    // next command.
    EXPECT_HAS(opened(cid, 4), "msg_info 4:0:0:1:0:1:0:");
    cid.send("cmd_msg_set_not_replied", {{"mid", "4"}});
    EXPECT_HAS(opened(cid, 4), "msg_info 4:0:0:1:0:0:0:");

    // Ann has ten messages by now, four sent copies and one "Thanks" for each reader. With four to
    // a page, page 0 holds 10 to 7, page 1 holds 6 to 3 and page 2 holds 2 and 1.
    prefer(ann, "page_size", "4");
    EXPECT_EQ(listed(ann, "page=1"), "6 5 4 3");
    EXPECT_TRUE(contains(ann.last.body, "Newer") && contains(ann.last.body, "Older"));
    // A page number far beyond the end gives the last page, not an empty one.
    EXPECT_EQ(listed(ann, "page=2000000000"), "2 1");
    EXPECT_LACKS(ann.last.body, "Older");
    // listed() puts its own cmd in front, and the second one in the query is what takes effect.
    // Down without a page number leads from page 0 to page 1.
    EXPECT_EQ(listed(ann, "cmd=cmd_messages_page_down"), "6 5 4 3");
    EXPECT_EQ(listed(ann, "cmd=cmd_messages_page_up&page=1"), "10 9 8 7");
    EXPECT_EQ(listed(ann, "message_search_person=BOB&page_type=1"), "5");

    // The rows that renew themselves must not take the note from the page that is on its way.
    const std::string next = ann.send("cmd_trash_msgs", {{"mid", "1"}}).header("Location");
    EXPECT_LACKS(ann.get("cmd=read_old_messages&rows_beside=0").body, "Moved to the trash");
    // The note is shown once: this visit uses it up, and the same address has none the next time.
    EXPECT_HAS(ann.visit(next).body, "Moved to the trash");
    EXPECT_LACKS(ann.visit(next).body, "Moved to the trash");
}

// Large enough for each of these requests to be parked.
TEST(MessagePages, ALargeMailboxIsSearchedAndClearedInTurns) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    std::string old_file = "100\n";
    umsg old;
    old.folder_num = old.read = 1;
    old.arrival_time = 1'100'000'000;
    // The word is in messages 1, 2501, 5001 and 7501, so the matches lie far apart and a search
    // has to go through the whole mailbox.
    for (old.mid = 1; old.mid <= 10'000; old.mid++) {
        old.text = old.mid % 2500 == 1 ? "needle" : "hay";
        old_file += umsg_encode(old) + "\n";
    }
    // The first start creates the users and their directories. The server must have ended before
    // the files are replaced, as a running one could go on with the mailbox it knows.
    ASSERT_TRUE(site.start());
    ASSERT_EQ(server.stop(), 0);
    for (const std::string home : {"users/u0/2/", "users/u0/3/"}) {
        std::remove(server.path(home + "msg.sum").c_str());
        server.write(home + "msg.dat", old_file);
    }
    ASSERT_TRUE(server.start() && bob.login() && cid.login());

    const std::string search = "message_search=needle&message_search_match_all=checked";
    EXPECT_EQ(listed(cid, search), "7501 5001 2501 1");
    prefer(bob, "page_size", "3");
    // Four matches at three to a page make two pages, and page 9 is cut back to the second, which
    // holds only message 1.
    EXPECT_EQ(listed(bob, search + "&page=9"), "1");
    EXPECT_EQ(listed(bob, "cmd=show_msg&mid=5001&" + search), "7501 5001 2501") << "a page that he has not seen";
    // A fresh search would now begin with 10001. Opening or forwarding a message out of the
    // results keeps the old result, so the rows do not shift under the reader, and only the plain
    // search below is made anew.
    write_to(ann, "bob", "A new needle");
    EXPECT_EQ(listed(bob, "cmd=show_msg&mid=2501&" + search), "7501 5001 2501") << "it is not made again";
    EXPECT_EQ(listed(bob, "cmd=cmd_forward_msg&mid=2501&" + search), "7501 5001 2501");
    EXPECT_EQ(listed(bob, search), "10001 7501 5001");

    bob.send("cmd_move_messages", {{"mid", "1"}, {"new_folder", "Old"}});
    EXPECT_HAS(page_after(bob, "delete_folder", {{"folder", "10"}}), "The folder Old has been deleted");
    // 10,001 messages at three to a page fill 3,333 pages and leave two over. Without message 1,
    // which came back from the deleted folder, the last page would hold only message 2.
    EXPECT_EQ(listed(bob, "page=5000"), "2 1");

    // His trash fills behind his login, and is emptied although he does not wait for the answer.
    prefer(cid, "auto_del_read", "true");
    ASSERT_TRUE(cid.login());
    const auto counts_are = [&](const char* counts) {
        return eventually([&] { return contains(site.cid.get("cmd=cmd_all_messages&msg_from=10001").body, counts); });
    };
    ASSERT_TRUE(counts_are("msg_counts 10000:10000:0:0:0:0:10000"));
    // The connection is a temporary that ends with this statement, before any answer is read. The
    // emptying has to run to its end all the same.
    connection::to(server.port).send(get_request("/parlevo?cmd=cmd_empty_trash&tok=" + cid.token));
    EXPECT_TRUE(counts_are("msg_counts 10000:0:0:0:0:0:0"));
}

TEST(MessagePages, TheMessageCheckGoesThroughTheUnreadInTurn) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    for (const char* text : {"First", "Second", "Third"}) write_to(ann, "bob", text);
    // With no_set_read the message stays unread, so the next check shows it once more.
    EXPECT_HAS(bob.get("cmd=cmd_messages&no_set_read=true").body, "First");
    EXPECT_HAS(bob.get("cmd=cmd_messages").body, "First");
    // "Later" makes message 1 unread again and moves on to the next one after it.
    EXPECT_HAS(bob.send("r_msg_later", {{"mid", "1"}}).body, "Second");
    EXPECT_HAS(bob.send("r_msg_delete", {{"mid", "2"}}).body, "Third");
    EXPECT_HAS(bob.send("r_msg_respond", {{"mid", "3"}}).body, "&gt; Third");
    EXPECT_EQ(listed(bob, "page_type=0") + "/" + listed(bob, "page_type=6"), "1/2");
    // The check only goes forward from the given id: message 1 is still unread, but nothing unread
    // comes after 3. Message 3 becomes unread again by this.
    EXPECT_HAS(bob.send("r_msg_later", {{"mid", "3"}}).body, "No more new messages");

    // With the preference off, neither opening a message nor the check marks it as read, so 3 and
    // 1 both stay in the unread list.
    prefer(bob, "set_read_on_open", "");
    opened(bob, 1);
    EXPECT_HAS(bob.get("cmd=cmd_messages").body, "First");
    EXPECT_EQ(listed(bob, "page_type=0"), "3 1");
}

TEST(MessagePages, AttachmentsOpenSafelyAndOnlyForTheirOwner) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    // The third file holds a zero byte and a line end, so its length is given by hand; a plain
    // literal would stop at the zero.
    const std::vector<uploaded_file> files = {{"attach", "a\"><x y.html", "text/html", "<script>"},
                                              {"attach2", "b.svg", "image/svg+xml", "<svg>"},
                                              {"attach3", "c.png", "IMAGE/PNG", std::string("\x89\0\r\n", 4)},
                                              {"attach4", "d.txt", "text/plain", std::string(1'300'000, 'd')}};
    // HTML and SVG could run scripts in the reader's session, so they go out as plain bytes. The
    // image type is put into lower case, and text gets a character set.
    const char* types[] = {"application/octet-stream", "application/octet-stream", "image/png",
                           "text/plain; charset=utf-8"};
    ann.upload("u_send_message", {{"to", "bob"}}, files);
    for (int aid = 0; aid < 4; aid++) {
        bob.get("cmd=msg_attachment&mid=1&aid=" + std::to_string(aid));
        EXPECT_EQ(bob.last.header("Content-Type"), types[aid]);
        // EXPECT_EQ would print both sides on a failure, which is 1.3 million bytes for the last
        // file.
        EXPECT_TRUE(bob.last.body == files[aid].bytes);
    }
    const std::string page = opened(bob, 1);
    EXPECT_HAS(page, "d.txt <small>1.2 MB</small>");
    EXPECT_LACKS(page, "<x");
    const std::string link = match_of(page, "href=\"([^\"]*/c\\.png[^\"]*)\"").value_or("");
    EXPECT_EQ(bob.visit(link).body, files[2].bytes);
    // The uid in the query does not open bob's mailbox: cid is looked up in his own, which has no
    // message yet.
    EXPECT_EQ(cid.get("cmd=msg_attachment&mid=1&aid=0&uid=2").header("X-Not-Found"), "true");
    for (const std::string aid : {"-1", "4"})
        EXPECT_HAS(bob.get("cmd=msg_attachment&mid=1&aid=" + aid).body, "No such attachment");

    // The numbers of the other files do not move up, so aid 1 goes on meaning the deleted file.
    EXPECT_HAS(page_after(bob, "del_msg_attachment", {{"mid", "1"}, {"aid", "1"}}), "5 bytes of attachments deleted");
    EXPECT_HAS(bob.get("cmd=msg_attachment&mid=1&aid=1").body, "That attachment has been deleted");
    EXPECT_HAS(write_to(bob, "cid", "See", {{"attachf", "1"}}), "Original message attachment has been deleted");
    // Of the files 0 to 3, number 1 is deleted already and 3 is dropped here. The remaining 0 and
    // 2 are numbered 0 and 1 in the new message.
    write_to(bob, "cid", "See", {{"attachf", "1"}, {"attachf_drop_1", "on"}, {"attachf_drop_3", "on"}});
    EXPECT_EQ(count_of(opened(cid, 1), "msg_attach"), 2);
    EXPECT_EQ(cid.get("cmd=msg_attachment&mid=1&aid=1").body, files[2].bytes);
    // If the bytes had been written anew, only cid's message and bob's sent copy could share them,
    // which makes two names at most.
    EXPECT_GT(std::filesystem::hard_link_count(server.path("users/u0/3/m0/att0/att1.dat")), 2u) << "stored once more";
    write_to(bob, "cid", "Without", {{"attachf", "1"}, {"attachf_check_must_exist", "true"}});
    EXPECT_EQ(count_of(opened(cid, 2), "msg_attach"), 0);
    // These are the 8 bytes of the first file and the 4 of the third.
    EXPECT_HAS(cid.send("del_all_msg_attachments").body, "12 bytes of attachments deleted");

    // A field that only claims to be an upload names no file.
    write_to(bob, "cid", "Yours", {{"attach", server.path("users.dat")}, {"attach_name", "users"}});
    EXPECT_EQ(count_of(opened(cid, 3), "msg_attach"), 0);
}

}  // namespace

// Writing and sending, as browsers, desktop clients and other servers do it.
#include <regex>

#include "hosts/hosts.h"
#include "message_site.h"
#include "messages/msg_host.h"
#include "messages/msg_send.h"
#include "store_site.h"
#include "support/test_relay.h"

namespace {

// Follows one message through sending, reply, reply to all and forwarding, for browsers and a
// desktop client.
TEST(Sending, EveryRecipientGetsOneCopyAndTheSenderKeepsHis) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    ASSERT_TRUE(test_user(server, "dan").create());

    EXPECT_HAS(write_to(ann, "dan", "Later"), "Sent to Dan");
    // The hidden fields name users 3 and 4, and to_drop_1 takes out the one at index 1, which is
    // dan. The false sender and the false displayed names must have no effect, and the line break
    // in the subject becomes two spaces, so it cannot begin a header of its own.
    const form_fields forged = {{"to_hid", "1,1"},   {"to_uid", "3,4"}, {"to_display", "The boss,dan"},
                                {"to_drop_1", "on"}, {"from_uid", "4"}, {"subject", "Lunch\r\nBcc: x"},
                                {"priority", "1"}};
    EXPECT_HAS(write_to(bob, "ANN; cid, ann", "At noon?\r\nBob", forged), "Sent to Cid and Ann");
    // Cid is named twice, by the hidden field and by the typed name, and ann twice in different
    // case, but each gets one copy.
    EXPECT_EQ(listed(cid), "1");
    EXPECT_EQ(listed(bob, "page_type=2"), "1");
    const std::string lines = opened(cid, 1);
    EXPECT_HAS(lines, "msg_info 1:0:0:1:0:0:0:1:");
    EXPECT_HAS(lines, "msg_from 1:2:bob:Bob\r\nmsg_to 0:1:3:Cid\r\nmsg_to 0:1:1:Ann\r\n"
                      "subject Lunch  Bcc\\c x\r\nmessage At noon?\\nBob\r\n");

    // The form below a message names nobody.
    EXPECT_HAS(cid.send("u_send_message2", {{"reply_mid", "1"}, {"message", "Yes"}}).body, "delivery 1\r\nmid 2\r\n");
    // The reply went to bob alone. Ann still has only message 2 from others, her message 1 being
    // the sent copy for dan.
    EXPECT_EQ(listed(ann, "page_type=1"), "2");
    prefer(cid, "delete_after_reply", "true");
    // A reply to all goes to the writer and the other recipients, but not back to cid himself.
    cid.send("u_send_message", {{"reply_mid", "1"}, {"reply_all", "1"}, {"message", "All of us"}});
    EXPECT_EQ(listed(ann, "page_type=1"), "3 2");
    EXPECT_EQ(listed(bob, "page_type=1"), "3 2");
    // The sixth value says that it was replied to, and the seventh that it is in the trash now,
    // which the preference set above brings about.
    EXPECT_HAS(opened(cid, 1), "msg_info 1:0:0:1:0:1:1:");
    EXPECT_EQ(listed(cid), "3 2");

    prefer(ann, "message_signature", "Yours, Ann");
    // Ann answers all, so bob and cid are filled in and she is not. Her signature stands above the
    // quoted text, where she writes.
    const std::string reply = ann.get("cmd=cmd_reply_msg&mid=2&reply_all=1").body;
    for (const char* part : {"name=\"to_uid\" value=\"2,3\"", "Re: Lunch", "Yours, Ann\n\nBob wrote", "\n&gt; Bob<"})
        EXPECT_HAS(reply, part);
    // Now the signature goes below the original, and a forwarded text has no "> " before its
    // lines.
    prefer(ann, "signature_below_original", "true");
    prefer(ann, "quote_forward", "");
    EXPECT_HAS(ann.get("cmd=cmd_forward_msg&mid=2").body, ":\nAt noon?\nBob\n\nYours, Ann<");
    // The form puts the signature in by itself, so a text with nothing else counts as empty.
    EXPECT_HAS(write_to(ann, "bob", "\r\n\r\nYours, Ann"), "The message is empty.");
    EXPECT_HAS(cid.send("cmd_reply_msg", {{"mid", "1"}}).body, "compose 1:0:0:0\r\nmsg_to 0:1:2:Bob\r\nsubject Re\\c");
    EXPECT_HAS(page_after(ann, "cmd_forward_msg", {{"mid", "99"}}), "That message no longer exists");
}

// Every case is refused for a reason of its own, and the browser must get back a form with the
// text that was written, since it would be lost otherwise.
TEST(Sending, ARefusalSaysWhyAndGivesTheTextBack) {
    message_site site("max_msg_to 2\nmax_file_size 1000\n");
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    // Put into the page as it is, this would end the text field early and spill the rest into the
    // page.
    const std::string text = "</textarea> & so on";
    const struct {
        form_fields fields;
        const char* reason;
        std::vector<uploaded_file> files = {};
    } cases[] = {
        {{{"to", " , "}}, "Say whom the message is for."},
        {{{"to", "cid, <nobody>"}}, "Unknown user name (&lt;nobody&gt;)"},
        {{{"to", "ann,bob,cid"}}, "Too many recipients (3). Maximum allowed is 2"},
        {{{"to_hid", "1"}, {"to_uid", "-2"}}, "No such user (1:-2)"},
        {{{"to_hid", "1"}, {"to_uid", "3,1"}}, "Invalid recipient list"},
        {{{"to_hid", "1"}, {"to_uid", "7"}, {"to_group", "1"}}, "Can't find user group 7"},
        {{{"to_hid", "9"}, {"to_uid", "3"}}, "No such host 9"},
        {{{"to", "x@far.example"}}, "Can't send to email addresses on this system."},
        {{{"to", "cid"}, {"subject", std::string(1001, 's')}}, "The subject (1,001 bytes) is too long"},
        {{{"to", "cid"}, {"attachf", "5"}}, "Invalid original message attachment"},
        {{{"to", "cid"}, {"time_local", "2001-01-01T10:00"}}, "That time has passed"},
        {{{"to", "cid"}, {"time_local", "soon"}}, "Choose a valid date and time."},
        {{{"to", "cid"}, {"delay", "500"}, {"repeat", "1"}}, "every 60 seconds at most"},
        {{{"broadcast_type", "2"}}, "You aren't allowed to broadcast messages"},
        {{{"to", "cid"}}, "big.bin: Attachment (1,001 bytes)", {{"attach2", "big.bin", "a/b", std::string(1001, 'x')}}},
    };
    // Each case is copied, because the text is added to its fields while the table is const.
    for (auto [fields, reason, files] : cases) {
        fields.emplace_back("message", text);
        const std::string page = bob.upload("u_send_message", fields, files).body;
        EXPECT_HAS(page, reason);
        // The line break after the tag belongs to the form: browsers drop the first one in a
        // textarea, and a text that begins with an empty line would lose it without this.
        EXPECT_HAS(page, ">\n&lt;/textarea&gt; &amp; so on</textarea>") << reason;
    }
    std::vector<uploaded_file> eleven;
    for (int n = 1; n <= 11; n++) eleven.push_back({n == 1 ? "attach" : "attach" + std::to_string(n), "a", "a/b", "x"});
    EXPECT_HAS(cid.upload("u_send_message", {{"to", "bob"}}, eleven).body, "failure\r\nmessage Too many attachments");

    // Encoded, these are longer than any one value of a template.
    const std::string page = write_to(bob, "cid", std::string(20'001, '"'));
    // Each quotation mark grows to the six bytes of &quot;, so the page has to carry more than
    // 120,000 bytes of text, and the count shows that none are cut off.
    EXPECT_HAS(page, "Your message (20,001 bytes) is too long");
    EXPECT_EQ(count_of(page, "&quot;"), 20'001);
    EXPECT_EQ(listed(cid) + listed(bob) + listed(bob, "page_type=5"), "");
    // Exactly 20,000 bytes are still accepted, one more is not.
    write_to(bob, "ann", std::string(20'000, '"'));
    EXPECT_EQ(count_of(ann.get("cmd=show_msg_content&mid=1").body, "&quot;"), 20'000);
    EXPECT_HAS(page_after(bob, "cmd_resend_message", {{"to", "ann"}, {"message", "Again"}}), "\nAgain</textarea>");
}

// Files sent on from an earlier message are not part of the request, so they must be counted in
// with the new ones against the same limit.
TEST(Sending, FilesThatAreSentOnAndNewOnesMustFitIntoOneUpload) {
    message_site site("max_tcp_data_size 1000000\n");
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    ann.send("r_newgroup", {{"title", "Club"}, {"isgroup", "on"}, {"defaultpost", "on"}});
    const std::vector<uploaded_file> file = {{"attach", "a.bin", "a/b", std::string(600'000, 'x')}};
    // Both commands get the same fields: "to" serves the message, "gid" the article in ann's
    // group.
    const auto send = [&](const char* command, form_fields more) {
        more.insert(more.end(), {{"to", "cid"}, {"message", "See"}, {"gid", "1"}, {"subject", "Files"}});
        return cid.upload(command, more, file).body;
    };
    EXPECT_HAS(send("u_send_message", {}), "delivery 1");
    // The file of message 1 and the new one make 1,200,000 bytes together against a limit of
    // 1,000,000. Without the old one, below, 600,000 fit.
    for (const char* command : {"u_send_message", "r_post"})
        EXPECT_HAS(send(command, {{"attachf", "1"}}), "These files are too large together.") << command;
    EXPECT_HAS(send("u_send_message", {{"attachf", "1"}, {"attachf_drop_0", "on"}}), "delivery 1");
}

TEST(Sending, APartialSuccessNamesWhoIsMissingAndKeepsOnlyThemInTheForm) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    cid.send("u_ignore_add", {{"hid", "1"}, {"uid", "2"}});
    // Three recipients with three outcomes: ann gets it, cid ignores bob, and host 9 is unknown.
    const std::string page =
        write_to(bob, "ann, cid", "Hello", {{"to_hid", "9"}, {"to_uid", "5"}, {"to_display", "Far"}});
    EXPECT_HAS(page, "Sent to Ann, but not to everybody:<br>Far: No such host 9<br>Cid: Cid is ignoring you");
    // The form keeps only the two who got nothing, so sending it again does not give ann a second
    // copy.
    EXPECT_HAS(page, "name=\"to_uid\" value=\"5,3\"");
    EXPECT_EQ(listed(ann) + "/" + listed(cid), "1/");
    // Bob's own copy also names only those whom the message reached.
    EXPECT_HAS(opened(bob, 1), "You to Ann &middot;");

    // A desktop client reads the same outcome from its lines: "delivery 2" where a message that
    // reached everybody has "delivery 1".
    const std::string lines = write_to(cid, "ann, bob", "Hello");
    EXPECT_HAS(lines, "result failure");
    EXPECT_HAS(lines, "delivery 2\r\n");
}

TEST(Sending, ADisplayedNameIsEnoughWhenOnlyOneHasIt) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    test_user eve(server, "eve"), eva(server, "eva");
    ASSERT_TRUE(eve.join() && eva.join());
    const auto call = [](test_user& user, const char* display) {
        user.send("r_setuser",
                  {{"uid", std::to_string(user.uid)}, {"display", display}, {"email", user.name + "@b.example"}});
    };
    call(eve, "Eve Adams");
    call(eva, "Eve Adams");
    // Two users share the displayed name, so the server does not choose but offers both user
    // names.
    EXPECT_HAS(write_to(bob, "Eve Adams", "Hello"), "Did you mean: eve (Eve Adams), eva (Eve Adams)?");
    call(eva, "Eva");
    write_to(bob, "eve ADAMS", "Hello");
    // The list shows that the message refused above was not stored either, or there would be two.
    EXPECT_EQ(listed(eve), "1");
    // A part of a name is only good for a suggestion, even when it fits just one user.
    EXPECT_HAS(write_to(bob, "Adam", "Hello"), "Did you mean: eve (Eve Adams)?");
    EXPECT_HAS(write_to(bob, "zoe", "Hello"), "search for people");
}

TEST(Sending, ANameInOtherCaseIsNobodyElsesInAnyAlphabet) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    // The second name differs from the first only in the case of a letter outside ASCII and must
    // be refused. The third is free, and its record is given the name in question later.
    test_user mesut(server, "Özil"), copy(server, "özil"), other(server, "exzil");
    ASSERT_TRUE(mesut.join() && other.join());
    EXPECT_FALSE(copy.join());

    // The server has to be down while users.dat is edited, since it reads the names in at its
    // start and could write over the change.
    server.stop();  // an earlier release let two be called so
    server.write("users.dat", str_replace(server.read("users.dat"), "|0:exzil|", "|0:özil|"));
    ASSERT_TRUE(server.start() && bob.login() && cid.login());
    // Even the exact spelling of one of the two is not enough: a browser user is asked, whichever
    // way he writes it.
    EXPECT_HAS(write_to(bob, "özil", "Hello"), "There is more than one özil");
    EXPECT_HAS(write_to(bob, "ÖZIL", "Hello"), "There is more than one ÖZIL");
    EXPECT_HAS(write_to(cid, "özil", "Hello"), "result success") << "a desktop client cannot be asked";
}

TEST(Sending, ADraftKeepsEverythingUntilItIsSent) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    // A draft needs no recipient, while sending without one is refused.
    EXPECT_HAS(write_to(bob, "", "For whom?", {{"save_draft", "1"}}), "Draft message saved");
    EXPECT_LACKS(opened(bob, 1), "name=\"to_uid\"");

    // Saving again with draft_mid 1 replaces that draft by message 2. Cid is found and becomes a
    // uid, "an" is nobody and stays as typed, and only the last part of the file's path is kept as
    // its name.
    const form_fields again = {{"save_draft", "attachments"}, {"draft_mid", "1"}, {"to", "cid, an"}, {"message", "Hm"}};
    const std::string draft =
        bob.visit(
               bob.upload("u_send_message", again, {{"attach", "C:\\My\\a.txt", "text/plain", "A"}}).header("Location"))
            .body;
    for (const char* part : {"name=\"to_uid\" value=\"3\"", "name=\"to\" value=\"an\"", "\nHm<", "<span>a.txt<",
                             "name=\"attachf\" value=\"2\""})
        EXPECT_HAS(draft, part);
    // Only the new draft is listed, and cid has received nothing although he is named in it.
    EXPECT_EQ(listed(bob, "page_type=4") + "/" + listed(cid), "2/");

    prefer(bob, "sent_attachments", "");
    // The first file field was left empty, without name or bytes, and is skipped. The draft's
    // a.txt comes first and b.txt after it, as the numbers 0 and 1 below show.
    bob.upload("u_send_message", {{"draft_mid", "2"}, {"attachf", "2"}, {"to", "cid"}},
               {{"attach", "", "application/octet-stream", ""}, {"attach2", "b.txt", "text/plain", "BB"}});
    EXPECT_HAS(opened(cid, 1), "msg_attach 0:1:a.txt:text/plain\r\nmsg_attach 1:2:b.txt:text/plain\r\nmessage");
    EXPECT_EQ(listed(bob, "page_type=4"), "");
    // The copy that bob keeps has no files, because the preference above is off, while cid got
    // both.
    EXPECT_LACKS(opened(bob, 3), "b.txt");

    // Message 3 is a sent copy and no draft, so it has to survive being named as the draft: 4 and
    // 3 are both there afterwards.
    write_to(bob, "cid", "Only a draft is deleted", {{"draft_mid", "3"}});
    EXPECT_EQ(listed(bob), "4 3");
}

TEST(Sending, AFullMailboxDoesNotHideThatTheMessageWentOut) {
    // That leaves 1,991 bytes. The sent copy of the first message, with its 1,500 bytes of text,
    // takes most of them, and the second does not fit any more.
    message_site site("user_quota 19000\n");  // the index of a mailbox takes 17,009 bytes
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    write_to(bob, "cid", std::string(1500, 'x'));
    const std::string page = write_to(bob, "ann", std::string(1500, 'y'), {{"page_type", "3"}});
    // Ann has the message already when bob's copy fails, so the page must say both. A bare error
    // would make him send it again.
    EXPECT_HAS(page, "Sent to Ann<br>Your own copy could not be kept - Your message quota");
    EXPECT_EQ(listed(ann), "1");
    // Nothing has gone out with a draft, so here the same lack of space is a plain failure.
    EXPECT_HAS(write_to(bob, "", std::string(1500, 'z'), {{"save_draft", "1"}}), "Message draft could not be saved - ");
}

TEST(Sending, BroadcastsAreForThoseWithTheRightAndTheirFilesForThoseWithACopy) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    // Kind 4 reaches only users created later and kind 1 those who are there now. The two files
    // have different bytes, so the test can tell whose file is given out.
    const auto broadcast = [&](const char* kind, const char* bytes) {
        const form_fields fields = {{"broadcast_type", kind}, {"message", "Hear"}};
        return site.ann.upload("u_send_message", fields, {{"attach", "n.txt", "text/plain", bytes}}).body;
    };
    EXPECT_HAS(ann.get("cmd=cmd_broadcast").body, "All existing and future users");
    EXPECT_HAS(broadcast("4", "for newcomers"), "Broadcast Message Sent");
    broadcast("1", "for those here");
    // Bob's message 1 comes from the second broadcast, as the first was not meant for him, while
    // number 1 in ann's list of broadcasts is the first.
    EXPECT_EQ(bob.get("cmd=msg_attachment&mid=1&aid=0").body, "for those here");
    EXPECT_EQ(ann.get("cmd=broadcast_attachment&mid=1&aid=0").body, "for newcomers");
    // The file belongs to the broadcast and not to bob's mailbox, so there is nothing for him to
    // free.
    EXPECT_HAS(page_after(bob, "del_msg_attachment", {{"mid", "1"}}), "take up none of your space");

    for (const char* command :
         {"cmd_broadcast", "cmd_list_broadcasts", "broadcast_attachment", "cmd_delete_broadcasts"})
        EXPECT_HAS(page_after(bob, command, {{"mid", "1"}}), "note bad") << command;
    // The same page shows ann both broadcasts, but a user without the right falls back to his
    // inbox.
    EXPECT_EQ(listed(bob, "page_type=8"), "1");  // his inbox
    EXPECT_EQ(listed(ann, "page_type=8"), "2 1");
    const std::string rest = page_after(ann, "cmd_delete_broadcasts", {{"c_i_2", "on"}});
    EXPECT_HAS(rest, "All new users that will be created");
    EXPECT_LACKS(rest, "All logged in users");
    // Deleting the broadcast took its file along, also for those who still have the message.
    EXPECT_HAS(bob.get("cmd=msg_attachment&mid=1&aid=0").body, "That attachment has been deleted");
}

TEST(Sending, AnotherServerSpeaksOnlyForItsOwnUsers) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    // The changed fields come last, and a later value wins over an earlier one of the same name,
    // so each call states only how it differs from a valid request.
    const auto ask = [&](const form_fields& changed) {
        form_fields fields = {
            {"cmd", "host_cmd"},  {"host_cmd", "send_message"}, {"host_id", "7"},        {"fromhid", "1"},
            {"fromuid", "1"},     {"from_display", "Eve"},      {"touid", "3"},          {"real_to_hid", "1"},
            {"real_to_uid", "3"}, {"real_to_group", "0"},       {"message", "From afar"}};
        fields.insert(fields.end(), changed.begin(), changed.end());
        return site.server.post(fields).body;
    };
    // The three real_to lists describe the recipients side by side and must be equally long: two
    // uids with one host are refused.
    EXPECT_EQ(ask({{"real_to_uid", "3,4"}}), "0 Invalid real recipient list\r\n");
    // The number 1 is this server's own, as in the recipient 1:3, so nobody else may come under
    // it.
    EXPECT_EQ(ask({{"host_id", "1"}}), "0 Wrong host-id 1\r\n");
    EXPECT_EQ(ask({{"touid", "-2"}}), "0 No such user (1:-2)\r\n");
    EXPECT_EQ(ask({{"touid", "44"}}), "0 No such user (1:44)\r\n");
    EXPECT_EQ(ask({{"is_ugroup", "1"}}), "0 Can't find user group 3\r\n");
    EXPECT_EQ(ask({}), "1 Sent to online user\r\n");
    EXPECT_EQ(listed(cid), "1");
    // The request claims fromhid 1, which would make the sender a local user. The host that asks
    // is put in its place, so Eve is shown as a user of 7.
    EXPECT_HAS(opened(cid, 1), "msg_from 7:1::Eve\r\n");

    // This makes 1,001 entries. The message is accepted, but its lists are cut to 1,000, which is
    // why the last ",3" is taken off before the comparison.
    std::string many = "3";
    for (int n = 1; n <= 1000; n++) many += ",3";
    EXPECT_EQ(ask({{"real_to_hid", many}, {"real_to_uid", many}, {"real_to_group", many}}),
              "1 Sent to online user\r\n");
    many.resize(many.size() - 2);
    EXPECT_HAS(server.read("users/u0/3/m0/m0.dat"), "|" + many + "|" + many + "|" + many + "|");
}

// The same request comes twice from host 7, about a group of its own and about one of this server.
// Both arrive as messages, but only the first gets the button for a verdict.
TEST(Sending, AnotherServerAsksForAVerdictOnlyOnItsOwnArticles) {
    message_site site;
    site.server.write("hosts.dat", "7 127.0.0.1 127.0.0.1 9 /parlevo \n");
    ASSERT_TRUE(site.start());
    for (const std::string group_hid : {"7", "1"})
        site.server.post({{"cmd", "host_cmd"},
                          {"host_cmd", "send_message"},
                          {"host_id", "7"},
                          {"fromuid", "5"},
                          {"touid", "2"},
                          {"real_to_hid", group_hid},
                          {"real_to_uid", "4"},
                          {"real_to_group", "-9"},
                          {"message", "Somebody knows your password. Reject it?"},
                          {"request_moderate", "1"}});
    EXPECT_HAS(opened(site.bob, 1), "name=\"cmd_set_accepted\"");
    EXPECT_HAS(opened(site.bob, 2), "Somebody knows your password");
    EXPECT_LACKS(site.bob.last.body, "name=\"cmd_set_accepted\"");
}

// What one server tells another of a message, less "cmd", "host_cmd" and "host_id".
const std::string told =
    "fromhid=1&fromuid=3&from_display=Carl&from_username=carl%40x%2Etest&touid=3&is_ugroup=0&to_filter=2&"
    "to_display=Cid%2CDi&real_to_hid=7%2C7&real_to_uid=3%2C4&real_to_group=0%2C0&subject=Hi+%26+bye&message=So%0Afar&"
    "priority=%2D1&signature=S%3D&is_encrypted=1&msg_mode=2&sender_not_in_recipients=1&send_time=1700000000&is_read=1&"
    "email_count=1&transcript_type=2&request_moderate=1";

using SendingToAServer = store_site;

// The line waiting for host 7 must be exactly this text. The next test gives the same text to the
// receiving side, so a field that is added or renamed has to change in both.
TEST_F(SendingToAServer, AllOfTheMessageIsTold) {
    write_file(dir / "hosts.dat", "7 127.0.0.1 127.0.0.1 9 /parlevo \n");
    ASSERT_TRUE(hosts_load());
    umessage_parameters request = letter("So\nfar");
    request.to_hid = 7;
    request.to_uid = 3;
    request.from_username = "carl@x.test";
    request.to_filter = 2;
    request.to_display = "Cid,Di";
    request.real_to_hid = "7,7";
    request.real_to_uid = "3,4";
    request.real_to_group = "0,0";
    request.subject = "Hi & bye";
    request.priority = -1;
    request.signature = "S=";
    request.is_encrypted = request.sender_not_in_recipients = request.is_read = request.set_request_moderate = true;
    request.msg_mode = 2;
    request.send_time = 1'700'000'000;
    request.email_count = 1;
    request.transcript_type = transcript_kind::chat_room;
    EXPECT_TRUE(remote_send_messagef_background(request));
    EXPECT_EQ(read_file(dir / "work/host_tell_7.dat"), "100\n" + std::to_string(now) + ":send_message:" + told + "\n");
}

// The sender says fromhid=1, meaning himself, and it is stored as 7, the number by which this
// server knows him. The line break in the text is kept as \n, so that the message stays on one
// line.
TEST(Sending, AllThatAnotherServerTellsIsStored) {
    message_site site;
    ASSERT_TRUE(site.start());
    site.server.get("/parlevo?cmd=host_cmd&host_cmd=send_message&host_id=7&" + told);
    EXPECT_HAS(
        site.server.read("users/u0/3/m0/m0.dat"),
        "|3|7|3|Carl|carl@x.test|7,7|3,4|0,0|Hi & bye|Cid,Di|-1|2|1|0|1700000000|0|0|0|0|0|0|1|0|1|2|1|So\\nfar|S=|0|");
}

// Builds the bare request, so that a test can hold many connections open at once and decide when
// to read or close them. The mark "0" does not count as a repeated try: ten requests with it are
// all passed on.
std::string message_to_server_7(const test_user& client, const std::string& mark = "0") {
    return post_request("/parlevo", form_text({{"cmd", "u_send_message"},
                                               {"tok", client.token},
                                               {"v1", desktop_client},
                                               {"to_hid", "7"},
                                               {"to_uid", "3"},
                                               {"message", "Hello"},
                                               {"mark", mark}}));
}

TEST(Sending, WhoHasTooManyUnderWayIsToldToTryLaterAndNobodyElseIs) {
    listener silent_server;
    message_site site;
    auto& [server, ann, bob, cid] = site;
    server.write("hosts.dat", "7 127.0.0.1 127.0.0.1 " + std::to_string(silent_server.port()) + " /parlevo \n");
    ASSERT_TRUE(site.start());
    const std::string request = message_to_server_7(cid);
    // The connections are kept here because one that goes out of scope is closed, and then its
    // message would no longer be under way.
    std::vector<connection> waiting, asked;
    for (int n = 0; n < 10; n++) {
        waiting.push_back(connection::to(server.port));
        ASSERT_TRUE(waiting.back().send(request));
        asked.push_back(silent_server.accept());
        ASSERT_TRUE(asked.back());
    }
    // With ten messages waiting for the silent server, cid is refused even for a local recipient.
    // Bob, in the next line, is not.
    EXPECT_TRUE(eventually([&] { return contains(write_to(cid, "ann", "One more"), "Your earlier messages"); }));
    EXPECT_HAS(write_to(bob, "ann", "Hello"), "Sent to Ann");
    // Hanging up ends the ten requests, and cid can send again.
    asked.clear();
    EXPECT_TRUE(eventually([&] { return contains(write_to(cid, "ann", "Again"), "delivery 1"); }));
}

// A browser that has had no answer tries again with the same mark.
TEST(Sending, ASecondTryIsAnsweredLikeTheFirstAndSendsNothing) {
    message_site site;
    auto& [server, ann, bob, cid] = site;
    ASSERT_TRUE(site.start());
    // With this the second case succeeds only in part, and the repeated answer has to name the
    // missing one as well.
    cid.send("u_ignore_add", {{"hid", "1"}, {"uid", "2"}});
    const std::pair<const char*, form_fields> cases[] = {
        {"ann", {{"mark", "1"}}},
        {"ann, cid", {{"mark", "2"}}},  // who has nothing stays in the form
        {"ann", {{"mark", "3"}, {"save_draft", "1"}}},
        {"ann", {{"mark", "4"}, {"delay", "500"}}},
    };
    // The links in a page hold the token and a time, which may differ between two equal answers,
    // so the time is taken out before they are compared.
    const std::regex time_in_links(bob.token + "_[0-9]+");
    for (const auto& [to, fields] : cases) {
        const auto answer = [&] {
            return std::regex_replace(write_to(bob, to, "Hello", fields), time_in_links, bob.token);
        };
        // The list is read after the first answer and before the second, so any further copy,
        // draft or reminder would show up in it.
        const std::string first = answer(), mine = listed(bob, "page_type=3");
        EXPECT_EQ(answer(), first);
        EXPECT_EQ(listed(bob, "page_type=3"), mine);
    }
    // Only the first two cases reached ann, once each. The third is a draft and the fourth is
    // still waiting.
    EXPECT_EQ(listed(ann), "2 1");
    // The text is the same, but a new mark makes it a new message.
    EXPECT_HAS(write_to(bob, "ann", "Hello", {{"mark", "5"}}), "Sent to Ann");
    write_to(ann, "bob", "Hello", {{"mark", "5"}});  // somebody else's
    // Ann's message 3 came with mark 5, and her own use of that mark still sent bob his message 6,
    // so marks are kept apart by user.
    EXPECT_EQ(listed(ann, "page_type=1") + "/" + listed(bob, "page_type=1"), "3 2 1/6");

    // Here nobody got anything, so the outcome is not held to the mark: once cid has stopped
    // ignoring bob, the same mark sends.
    EXPECT_HAS(write_to(bob, "cid", "Hello", {{"mark", "6"}}), "Cid is ignoring you");
    cid.send("u_ignore_del", {{"hid", "1"}, {"uid", "2"}});
    EXPECT_HAS(write_to(bob, "cid", "Hello", {{"mark", "6"}}), "Sent to Cid");
}

TEST(Sending, ASecondTryWaitsForAFirstThatIsStillUnderWay) {
    listener other_server;
    message_site site;
    auto& [server, ann, bob, cid] = site;
    server.write("hosts.dat", "7 127.0.0.1 127.0.0.1 " + std::to_string(other_server.port()) + " /parlevo \n");
    ASSERT_TRUE(site.start());
    for (const bool hangs_up : {true, false}) {
        // Each round needs a mark of its own, or the second round would be answered from the first
        // without asking the other server.
        const std::string request = message_to_server_7(cid, hangs_up ? "1" : "2");
        connection first = connection::to(server.port), second = connection::to(server.port);
        ASSERT_TRUE(first.send(request));
        connection asked = other_server.accept();
        ASSERT_TRUE(asked);
        // In one round the first browser gives up. Its message must go on, since the second try
        // depends on the outcome.
        if (hangs_up) first.close();
        ASSERT_TRUE(second.send(request));
        // The answer to ann shows that the server has got as far as this request, and the second
        // try was sent earlier.
        ann.send("cmd_friends");  // the second try has come before this
        asked.send("HTTP/1.0 200 OK\r\nContent-Length: 24\r\n\r\n1 Sent to offline user\r\n");
        // The second try gets the result of the first although it asked nothing itself, and each
        // round leaves one sent copy.
        EXPECT_HAS(second.read_all(), "delivery 1\r\n") << hangs_up;
        EXPECT_FALSE(other_server.accept(0s)) << "it is asked again";
        EXPECT_EQ(listed(cid, "page_type=2"), hangs_up ? "1" : "2 1");
    }
}

TEST(Sending, GuestsBehindAProxyDoNotUseUpEachOthersMails) {
    const test_relay relay;
    message_site site(relay.settings() + "guest_logins 5\nmax_user_email_out 1\n");
    ASSERT_TRUE(site.start());
    // Both guests come from the same relay address and differ only in the forwarded header. Each
    // may send one mail, so the count goes by the forwarded address and not by the account or the
    // connection.
    for (const char* address : {"10.0.0.1", "10.0.0.2"}) {
        test_user guest(site.server, "guest");
        guest.password = "";
        guest.address = "127.0.0.2";
        guest.extra_headers = str_format("X-Forwarded-For: %s\r\n", address);
        ASSERT_TRUE(guest.login());
        EXPECT_HAS(write_to(guest, "x@far.example", "Hello"), "Sent to email account") << address;
        EXPECT_HAS(write_to(guest, "x@far.example", "Hello"), "Guests can send only 1 e-mails a day") << address;
    }
}

TEST(Sending, MailGoesOutOnlyUnderTheSendersOwnAddress) {
    test_relay relay;
    test_server server(relay.settings());
    ASSERT_TRUE(server.start());
    // Bob is registered by hand here, so that his account has an address that the sender field can
    // be compared with.
    test_user bob(server, "bob");
    bob.post({{"cmd", "r_newuser"},
              {"user", "bob"},
              {"display", "Bob"},
              {"email", "bob@home.example"},
              {"pass", bob.password},
              {"pass2", bob.password}});
    ASSERT_TRUE(bob.login());
    EXPECT_HAS(bob.get("cmd=send_email&to=x@far.example").body, "value=\"bob@home.example\"");
    const auto mail = [&](const char* from, const char* to) {
        return bob.send("r_send_email", {{"from", from}, {"to", to}, {"subject", "Hi"}, {"text", "Some words"}}).body;
    };
    EXPECT_HAS(mail("boss@home.example", "x@far.example"), "boss@home.example is not your e-mail address");
    // The line break would add a header and with it a second recipient. The whole address is
    // refused, and the text comes back in the form.
    EXPECT_HAS(mail("", "x@far.example\r\nBcc: y@far.example"), "Invalid e-mail address");
    EXPECT_HAS(bob.last.body, "\nSome words</textarea>");
    EXPECT_HAS(mail("bob@home.example", "x@far.example"), "Sent email to x@far.example");
    EXPECT_HAS(relay.wait_for("x@far.example").header("From"), "<bob@home.example>");

    EXPECT_HAS(write_to(bob, "y@far.example", "From the composer"), "Sent to email account");
    EXPECT_HAS(relay.wait_for("y@far.example").body(), "From the composer");
    // Just the two mails that were accepted have reached the relay, so the two refused ones were
    // stopped before it.
    EXPECT_EQ(relay.mails().size(), 2u);
    // The message from the composer leaves a copy among the sent ones, the mail from the form does
    // not.
    EXPECT_EQ(listed(bob, "page_type=2"), "1");
}

}  // namespace

// The delivery: what it refuses and in which order, what it stores, mails and logs; and broadcasts.
#include "core/chan.h"
#include "messages/msg_send.h"
#include "messages/umsg_broadcast.h"
#include "messages/umsg_forward.h"
#include "store_site.h"
#include "support/net.h"
#include "users/friends.h"
#include "web/request.h"

namespace {

using request_edit = std::function<void(umessage_parameters&)>;

// Tests start from letter(), a message from carl to bob, and change just the fields that a case is
// about, so the outcome can be put down to that change. umessage_addf5 gives the answer, mailed()
// shows what went out as mail, and summary() what lies in bob's box.
class Delivery : public store_site {
protected:
    // Builds the request anew on every call, so that nothing one case has set carries over into
    // the next.
    static umessage_result send(const request_edit& edit) {
        umessage_parameters request = letter();
        edit(request);
        return umessage_addf5(request);
    }
    static umessage_result send_to(const std::string& address, const std::string& text = "Hello") {
        return send([&](auto& r) { r.to_uid = outside_uid, r.address = r.to_display = address, r.text = text; });
    }
    // Replaces the whole list with one entry, so a second call for the same uid also ends the
    // earlier ignoring.
    static void ignore(int uid, int other) {
        ASSERT_TRUE(user_ignore_change(uid, [&](friend_list& list) { list = {user_list_create_entry(1, other, "")}; }));
    }

    // What has been queued since the last call, with LF.
    std::string mailed() {
        // Relies on a queue that only grows: exchange() hands out the size seen by the last call
        // and keeps the present one. With 300 bytes seen and 500 there now, bytes 300 to 499 are
        // returned. A shorter queue would make substr throw.
        const std::string queue = read_file(dir / "work/email.que");
        return str_without(queue.substr(std::exchange(mailed_before_, queue.size())), "\r");
    }

    const std::string with_mail = "smtp_host 127.0.0.1:9\nphone_gateway @a.test 021 +6421\nphone_gateway @b.test 0\n";

private:
    size_t mailed_before_ = 0;
};

TEST_F(Delivery, ARequestThatIsWrongInItselfIsRefusedWithItsReason) {
    user_value_set(bob, "talk_transcripts", "false");
    // The first two cases are wrong in two ways and so settle the order of the checks: host before
    // user, and user before the length of the text. Ann is the administrator, yet with `remote`
    // set she may not broadcast either. The last case depends on no mail host being set.
    const std::pair<request_edit, std::string> cases[] = {
        {[](auto& r) { r.to_hid = 2, r.to_uid = 99; }, "Wrong host-id 2"},
        {[](auto& r) { r.to_uid = 99, r.text.resize(30'000); }, "No such user (1:99)"},
        {[](auto& r) { r.to_uid = 0; }, "No such user (1:0)"},
        {[](auto& r) { r.to_uid = site_defaults_uid; }, "No such user (1:-4)"},
        {[](auto& r) { r.to_uid = broadcast_store_uid; }, "You aren't allowed to broadcast messages"},
        {[](auto& r) { r.to_uid = broadcast_store_uid, r.from_uid = ann, r.remote = true; },
         "You aren't allowed to broadcast messages"},
        {[](auto& r) { r.transcript_type = transcript_kind::talk; },
         "User does not want private conversation transcripts"},
        {[](auto& r) { r.text.resize(20'001); },
         "Your message (20,001 bytes) is too long (maximum allowed is 20,000 bytes)"},
        {[](auto& r) { r.attachments.resize(11); }, "A message can have at most 10 attachments"},
        {[](auto& r) {
             // The limit is on the names of all attachments together: 1,000 + 1 = 1,001 bytes,
             // though neither name is too long alone.
             r.attachments = {{std::string(1000, 'a')}, {"b"}};
         },
         "The attachment filenames (1,001 bytes) are too long (maximum allowed is 1,000 bytes)"},
        {[](auto& r) { r.to_uid = outside_uid, r.address = "nobody"; }, "Unknown user name (nobody)"},
        {[](auto& r) { r.to_uid = outside_uid, r.address = "a@b.test"; },
         "Can't send to email addresses on this system."},
    };
    for (const auto& [edit, reason] : cases) {
        const umessage_result result = send(edit);
        EXPECT_EQ(std::pair(result.code, result.text), std::pair(delivery::failed, reason));
    }
    EXPECT_EQ(summary().num_tot, 0);
}

TEST_F(Delivery, WhoMayNotWriteToAUserDoesNotReachHimByMailEither) {
    set(with_mail);
    // Forwarding with deletion is on for bob, so a check made only after the mailing would show up
    // in mailed() below.
    for (const char* name : {"forward_to_email", "forward_to_email_delete"}) user_value_set(bob, name, "true");
    user_value_set(bob, "forward_to_email_address", "bob@x.test");
    const auto refusal = [] { return umessage_addf5(letter()).text; };

    // From here on no obstacle is taken away again. Each further one changes the answer to its
    // own, which shows the order of the checks: the site's switch, then bob's
    // use_instant_messages, his messages_from, his ignore list, and last the sender's.
    ignore(carl, bob);
    EXPECT_EQ(refusal(), "you can't send messages to users you are ignoring");
    ignore(bob, carl);
    EXPECT_EQ(refusal(), "bob is ignoring you");
    EXPECT_EQ(send_to("BOB").text, "bob is ignoring you");
    EXPECT_FALSE(send([](auto& r) { r.transcript_type = transcript_kind::talk; }));
    change(*uinfo_find(1, bob), "messages_from", "4");
    EXPECT_EQ(refusal(), "bob does not accept messages from you");
    user_value_set(bob, "use_instant_messages", "false");
    EXPECT_EQ(refusal(), "bob does not use the instant message feature");
    set(with_mail + "use_instant_messages false");
    EXPECT_EQ(refusal(), "You may not use the instant message feature");
    EXPECT_EQ(mailed(), "");

    // All the obstacles above still stand, yet a chat room's transcript, a message from uid 0 and
    // a draft get through, unlike the talk transcript before.
    EXPECT_TRUE(send([](auto& r) { r.transcript_type = transcript_kind::chat_room; }));
    EXPECT_TRUE(send([](auto& r) { r.from_uid = 0; })) << "the system";
    EXPECT_TRUE(send([](auto& r) { r.type = umsg_type::draft; }));
}

TEST_F(Delivery, TheRecordIsFilledInAndTheResultSaysWhetherHeIsThere) {
    ASSERT_TRUE(user_friends_add(bob, 1, carl, "Carl", ""));
    // Moves the clock away from the time the friend was added, so that last_contacted equals `now`
    // only if the delivery has set it.
    pass(100);
    const umessage_result result = send([](auto& r) {
        // In UTF-8 the é takes two bytes, which makes 100 in all. The record keeps the 98 c's
        // alone: shortening must drop the character as a whole and not leave its first byte
        // behind.
        r.to_uid = outside_uid, r.address = "Bob", r.from_display = std::string(98, 'c') + "é";
        r.attachments = {{"../a.txt", "text/plain", "ABC"}};
    });
    EXPECT_EQ(std::pair(result.code, result.mid), std::pair(delivery::offline, 1));
    // Though he was addressed by name, the record has bob's uid 2 as its owner and 1, 2 and 0 in
    // the lists of hosts, users and groups. The 3 near the end is the size of "ABC".
    EXPECT_EQ(umsg_encode(umsg_read(bob, 1).value()),
              str_format(
                  "23|1|0|0|%ld|2|1|3|%s||1|2|0||bob|0|0|0|0|%ld|0|0|0|0|0|0|0|0|0|0|0|Hello||1|../a.txt|text/plain|3|",
                  now, std::string(98, 'c').c_str(), now));
    // The path is made from the message id and not from the name sent along, so "../a.txt" cannot
    // lead out of the directory; the name is kept in the record.
    EXPECT_EQ(read_file(path("m0/att0/att1.dat")), "ABC");
    EXPECT_EQ(user_friends_read(bob).at(0).last_contacted, now);

    log_in(bob);
    EXPECT_EQ(umessage_addf5(letter()).code, delivery::online);
    // Both messages are unread, but just the second came while bob was logged in.
    EXPECT_EQ(std::tie(summary().num_unread, summary().num_unread_online), std::tuple(2, 1));

    pass(100);
    // The lists are read in pairs, here 1:1 and 1:3. Carl is the second, so a message that bob has
    // sent updates the friend as well, not just one that carl sends him.
    send([](auto& r) { r.type = umsg_type::sent, r.from_uid = bob, r.real_to_hid = "1,1", r.real_to_uid = "1,3"; });
    EXPECT_EQ(user_friends_read(bob).at(0).last_contacted, now);
    const umsg reminder = umsg_read(bob, stored(umsg_type::reminder)).value();
    EXPECT_EQ(std::tie(reminder.read, reminder.arrival_time), std::tuple(1, now + 1000));
}

TEST_F(Delivery, TheQuotaRefusesTellsTheRecipientAndLetsTheAdministratorPass) {
    fill(1);
    set("user_quota " + std::to_string(summary().quota_used + 200));
    // The box has 200 bytes left. The attachment of 5,000 bytes is charged as more than 8,000, so
    // the figures in the answers are not the raw sizes.
    const request_edit large = [](auto& r) { r.attachments = {{"a", "", std::string(5000, 'x')}}; };
    const request_edit own = [](auto& r) { r.type = umsg_type::draft, r.text.resize(500); };

    EXPECT_TRUE(
        contains(send(own).text, "Your message quota would have been exceeded with this message (Message is 5"));
    EXPECT_TRUE(match_of(send(large).text,
                         "^The user's message quota would have been exceeded with this message "
                         "\\(Your message is 8,[0-9]{3} bytes and they only have 200 bytes left\\)$"));
    // The refused send leaves a notice in bob's box, without the attachment.
    const umsg notice = umsg_read_last(bob).value();
    EXPECT_TRUE(notice.text.starts_with("Carl tried to send you a message of size 8,")) << notice.text;
    EXPECT_TRUE(notice.attachments.empty());

    // The notice has used up what was left, so the answer changes from a quota that would be
    // exceeded to one that has been.
    EXPECT_EQ(send(large).text, "The user's message quota has been exceeded");
    EXPECT_TRUE(send(own).text.starts_with("Your message quota has been exceeded."));
    EXPECT_FALSE(send([](auto& r) { r.from_uid = ann, r.remote = true; }));
    // Id 3 shows that the second refusal left no further notice: fill() made 1 and the first
    // notice was 2. Ann passes here, without the `remote` that had her refused just before.
    EXPECT_EQ(stored(letter("Hello", ann)), 3);
    EXPECT_EQ(count_of(dir.log("warning"), "Allowing admin user (1) to send message to user (2) who is over quota"), 1);
}

TEST_F(Delivery, AFileForSeveralIsStoredOnceAndChargedToEach) {
    umessage_parameters request = letter();
    request.attachments = {{"a.bin", "a/b", std::string(100'000, 'x')}};
    const auto give_all = [&] {
        // Counts through the uids themselves, so ann, bob and carl must have consecutive ones in
        // this order.
        for (request.to_uid = ann; request.to_uid <= carl; request.to_uid++) ASSERT_TRUE(umessage_addf5(request));
    };
    // Shared files are hard links: a count of 3 means one file under three names, 1 a file of its
    // own.
    const auto names = [](int uid, int mid) {
        return std::filesystem::hard_link_count(file_user_attachment_name(uid, mid, 0));
    };
    give_all();
    EXPECT_EQ(names(carl, 1), 3);
    for (const int uid : {ann, bob, carl}) EXPECT_GT(user_get_quota_used(uid), 100'000) << uid;

    // Whoever deletes his own, even the first, takes nobody else's, nor keeps the next from getting one.
    EXPECT_EQ(umsg_del_attachment(ann, 1, 0), 100'000);
    EXPECT_LT(user_get_quota_used(ann), 100'000);
    EXPECT_EQ(read_file(file_user_attachment_name(bob, 1, 0)), request.attachments[0].data);
    give_all();
    // Ann's name is gone from the first file, which leaves bob's and carl's. The second round made
    // a new file with three names and did not link to the older one.
    EXPECT_EQ(names(bob, 1), 2);
    EXPECT_EQ(names(bob, 2), 3);

    // Nor does anybody get what has come into the place of the first, as when a guest's account goes to the next.
    const std::string first = file_user_attachment_name(ann, 3, 0);
    request.attachments = {{"b.bin", "a/b", "Ann's"}};
    request.to_uid = ann;
    ASSERT_TRUE(umessage_addf5(request));
    // Removing before writing puts a different file at the same path. A delivery that remembered
    // just the path would link bob to it, but he must get what ann was sent.
    std::filesystem::remove(first);
    write_file(first, "The next one's");
    request.to_uid = bob;
    ASSERT_TRUE(umessage_addf5(request));
    EXPECT_EQ(read_file(file_user_attachment_name(bob, 3, 0)), "Ann's");

    set("external_viruschecker /bin/true $FILE$");  // it may mend a file where it lies
    give_all();
    // A checker that alters a linked file in place would alter it for all three, so here each
    // message needs a file of its own.
    EXPECT_EQ(names(bob, 4), 1);
}

TEST_F(Delivery, TheLogHasTheTextOfOneSendOnceAndNeverADraft) {
    set("log_messages on 1MB 1 flush");
    // 5 + 19,990 + 3 = 19,998 bytes, just inside the 20,000 allowed, to show that the log takes
    // the text to its end. The leading dot is doubled there, because a dot alone on its line ends
    // the text.
    umessage_parameters request = letter(".dot\n" + std::string(19'990, 'x') + "END");
    // The lists pair up by position: user 1:2 and, with a 1 in the third list, group 1:7. The
    // first name in to_display is empty, so the log has to find "bob" by itself.
    request.real_to_hid = "1,1", request.real_to_uid = "2,7", request.real_to_group = "0,1",
    request.to_display = ",Team";
    request.attachments = {{"a.txt", "", ""}};
    // Between true and false the stores count as one send: both are carried out, yet the text is
    // logged once.
    umsg_deliver_log_only1(true);
    stored(request);
    stored(request);
    umsg_deliver_log_only1(false);
    send([](auto& r) { r.type = umsg_type::draft, r.text = "private"; });

    const std::string log = dir.log("messages");
    EXPECT_TRUE(match_of(
        log,
        R"(Instant Message. Deliver to: [^ ]+ \(#2\) from "Carl" \([^ ]+\) to "bob" \([^ ]+\), "Team" \(Group 1:7\)$)"));
    EXPECT_EQ(count_of(log, "\n..dot\nxxx"), 1);
    EXPECT_EQ(count_of(log, "xEND\n.\nAttachment:a.txt\n"), 1);
    EXPECT_TRUE(contains(log, "Save Draft Instant Message. Create: "));
    EXPECT_FALSE(contains(log, "private"));
}

TEST_F(Delivery, AnOutsideAddressGetsAMailIntoWhoseHeadNobodyCanWrite) {
    set(with_mail);
    change(*uinfo_find(1, carl), "email", "carl@x.test");
    // Taken over as it is, this would end a header line and begin another that names a further
    // recipient. It is put into both display names, the subject, and the attachment's name and
    // type.
    const std::string evil = "\r\nX-Parlevo-RCPT-TO: evil@y.test\r\n";
    umessage_parameters request = letter("Hello", carl, outside_uid);
    request.address = "dora@x.test";
    request.to_display = "Dora" + evil, request.from_display = "\"Carl\"" + evil, request.subject = "Hi" + evil;
    request.priority = 1;
    request.signature = "signed";
    // A PKCS7 block at the start of the data is taken off before sending. What remains is "ABC",
    // perhaps after a line feed, and its base64 begins with QUJD or CkFC; the last pattern below
    // accepts both.
    request.attachments = {{"a" + evil, "text/plain" + evil, "-----BEGIN PKCS7-----\nAA\n-----END PKCS7-----\nABC"}};

    const umessage_result result = umessage_addf5(request);
    EXPECT_EQ(std::pair(result.code, result.text),
              std::pair(delivery::emailed, std::string("Sent email to dora@x.test")));
    const std::string mail = mailed();
    for (const char* line :
         {"^From: \"Carl .*\" <carl@x.test>$", "^X-Parlevo-RCPT-TO: <?dora@x.test", "^CC: dora@x.test$",
          "^Subject: Hi ", "^X-Priority: 2 \\(High\\)$", "^Hello$", "^(CkFC|QUJD)"})
        EXPECT_TRUE(match_of(mail, line)) << line << " in\n" << mail;
    // The added words may remain inside a line; what counts is that no second line begins with
    // this header.
    EXPECT_EQ(count_of(mail, "\nX-Parlevo-RCPT-TO"), 1) << mail;

    // In the address itself a line break or a second address is not tidied up but refused.
    EXPECT_FALSE(send_to("dora@x.test" + evil) || send_to("dora@x.test evil@y.test"));
    request.email_count = 3;
    EXPECT_EQ(umessage_addf5(request).text, "Failed to send email to [dora@x.test]");
    EXPECT_EQ(mailed(), "");
}

TEST_F(Delivery, AGuestMailsFewAddressesAtOnceAndADay) {
    set(with_mail + "max_msg_to 3\nmax_user_email_out 5\n");
    const auto send_to_many = [&](int from, int addresses) {
        recipient_list recipients;
        for (int n = 0; n < addresses; n++) recipients.push_back({0, 1, outside_uid, str_format("a%d@far.example", n)});
        std::string answer;
        // The delivery runs in turns, so `answer` is filled during finish_turns() and must not be
        // read before. It ends up as the text of the last outcome.
        umsg_deliver_in_background(letter("Hello", from), recipients,
                                   [&](const auto&, const send_outcome& outcome) { answer = outcome.text; });
        finish_turns();
        const std::string mails = mailed();
        return str_format("%d ", int(count_of(mails, "\nTo: "))) + answer;
    };
    // Not yet a guest, bob is held by neither limit, and these nine mails do not count against him
    // later.
    EXPECT_EQ(send_to_many(bob, 9), "9 Sent to email account");
    change(*uinfo_find(1, bob), "f_is_guest", "1");
    change(*uinfo_find(1, carl), "f_is_guest", "1");
    EXPECT_EQ(send_to_many(bob, 4), "0 Too many recipients (4). Maximum allowed is 3");
    EXPECT_EQ(send_to_many(bob, 3), "3 Sent to email account");
    // 3 + 3 would make 6 where 5 are allowed, so the whole batch is refused although two would
    // still fit; 3 + 2 passes below.
    EXPECT_EQ(send_to_many(carl, 3), "0 Guests can send only 5 e-mails a day");  // he is at the same address
    EXPECT_EQ(send_to_many(carl, 2), "2 Sent to email account");
}

TEST_F(Delivery, APhoneNumberFindsItsGateway) {
    set(with_mail + "phone_max_length -150");
    change(*uinfo_find(1, carl), "email", "carl.carlsson@x.test");
    // +123 is taken for a number but matches no prefix. "02" and "021x" are not taken for numbers
    // at all and are looked up as user names.
    const std::pair<std::string, std::string> cases[] = {
        {"+64-21-555", "Sent to phone number +64-21-555 via email to 021555@a.test"},
        {"09555 77", "Sent to phone number 09555 77 via email to 0955577@b.test"},
        {"+123", "Sorry - can't send to that phone number (+123)"},
        {"02", "Unknown user name (02)"},
        {"021x", "Unknown user name (021x)"},
    };
    for (const auto& [number, text] : cases) EXPECT_EQ(send_to(number).text, text);
    EXPECT_EQ(count_of(mailed(), "\nTo: "), 2);
    EXPECT_EQ(send_to("021555", std::string(130, 'x')).code, delivery::phoned);
    // 131 bytes in UTF-8 but 130 characters: the limit counts characters.
    EXPECT_EQ(send_to("021555", std::string(129, 'x') + "ü").code, delivery::phoned);
    EXPECT_EQ(send_to("021555", std::string(131, 'x')).text,
              "Maximum length for SMS (phone) messages is 130 characters. Your message is 131 characters.");
}

TEST_F(Delivery, ARecipientGetsTheCopiesThatHeAskedFor) {
    set(with_mail + "max_user_email_out 3\ninstant_message_email_subject You have a message");
    const auto prefer = [](const char* name, const char* value) {
        user_value_set(bob, std::string("forward_to_email") + name, value);
    };
    // mailed() uses up what it returns, so the result speaks of this send alone. After a refused
    // send && skips that call and the queue is left unread.
    const auto is_mailed = [&](const request_edit& edit = [](auto&) {}) { return send(edit) && !mailed().empty(); };
    prefer("_address", "bob@x.test");
    EXPECT_FALSE(is_mailed());
    prefer("", "true");
    EXPECT_EQ(send([](auto& r) { r.to_display = "Bob"; }).code, delivery::offline);
    const std::string mail = mailed();
    EXPECT_TRUE(contains(mail, "To: Bob <bob@x.test>\n") && contains(mail, "Subject: You have a message\n")) << mail;
    EXPECT_TRUE(user_match_outgoing_subject("You have a message") &&
                user_match_outgoing_subject("Parlevo Instant Message"));
    EXPECT_FALSE(is_mailed([](auto& r) { r.type = umsg_type::sent; }));

    log_in(bob);
    // Once he is logged in, a copy needs _online as well, and with _high_only also a high
    // priority.
    EXPECT_FALSE(is_mailed());
    prefer("_online", "true");
    prefer("_high_only", "true");
    EXPECT_FALSE(is_mailed());
    EXPECT_TRUE(is_mailed([](auto& r) { r.priority = 1; }));
    prefer("_high_only", "false");

    prefer("_delete", "true");
    const int count = summary().num_tot;
    // Mails from 300 ago still count towards the limit of 3. Two copies went out earlier, so the
    // next one is the third, and the one after it is stored instead. The later pass(301) is just
    // long enough to make room again.
    pass(300);
    EXPECT_EQ(umessage_addf5(letter()).code, delivery::emailed);
    EXPECT_EQ(summary().num_tot, count);
    EXPECT_EQ(umessage_addf5(letter()).code, delivery::online) << "beyond the limit it is stored";
    prefer("_address", "021555");
    EXPECT_EQ(umessage_addf5(letter()).code, delivery::phoned) << "phones have none";
    prefer("_address", "bob@x.test");
    pass(301);
    EXPECT_EQ(send([](auto& r) { r.email_count = 3; }).code, delivery::online) << "what could not be mailed is stored";
    EXPECT_EQ(umessage_addf5(letter()).code, delivery::emailed);
    ASSERT_TRUE(change(*uinfo_find(1, bob), "f_banned", "1"));
    EXPECT_NE(umessage_addf5(letter()).code, delivery::emailed);
}

TEST_F(Delivery, AMailNamesOneRecipientAndWhoIsToHearOfItsFailure) {
    set(with_mail);
    change(*uinfo_find(1, carl), "email", "carl@x.test");
    change(*uinfo_find(1, bob), "display", "Bob");
    user_value_set(bob, "forward_to_email", "true");
    user_value_set(bob, "forward_to_email_address", "bob@x.test");
    // X-Parlevo-Sender is the uid to be told of a failure: carl (3) for an address he wrote to, 0
    // for a sender on host 7, and bob (2) for a copy, since the forwarding address is his own
    // setting. In the From case, quote and backslash are dropped and the name is then quoted, so
    // that its comma cannot make two addresses of it.
    const std::pair<request_edit, const char*> cases[] = {
        {[](auto& r) { r.to_display = "Ann,Bob"; }, "\nTo: Bob <bob@x.test>\n"},
        {[](auto& r) { r.to_display = "Ann,d@y.test", r.to_uid = outside_uid, r.address = "d@y.test"; },
         "\nTo: d@y.test\n"},
        {[](auto& r) { r.from_display = "boss@y.test, \"Carl\\"; }, "From: \"boss@y.test, Carl\" <carl@x.test>\n"},
        {[](auto& r) { r.to_uid = outside_uid, r.address = "d@y.test"; }, "\nX-Parlevo-Sender: 3\nX-Parlevo: "},
        {[](auto& r) { r.to_uid = outside_uid, r.address = "d@y.test", r.from_hid = 7; }, "\nX-Parlevo-Sender: 0\n"},
        {[](auto&) {}, "\nX-Parlevo-Sender: 2\nX-Parlevo-Forwarded: copy\n"},
        {[](auto& r) { r.from_hid = 7, r.from_display = "ann"; }, "\nX-Parlevo-Sender: 2\n"},
        {[](auto& r) { r.reminder_created = true; }, "\nX-Parlevo-Sender: 2\n"},
    };
    for (const auto& [edit, line] : cases) {
        EXPECT_TRUE(send(edit));
        EXPECT_PRED2(contains, mailed(), line);
    }
}

TEST_F(Delivery, AMailBearsASendersAddressOnlyWhenHeHasWrittenIt) {
    set(with_mail + "domain test.example\nemail_from robot@test.example\n");
    change(*uinfo_find(1, carl), "email", "carl@x.test");
    user_value_set(bob, "forward_to_email", "true");
    user_value_set(bob, "forward_to_email_address", "customer@y.test");
    const std::string site = "<robot@test.example>\n";
    // Carl's address stands where he wrote the message himself. Transcripts, reminders, uid 0 and
    // a sender on host 7 go out under the site's address with the name kept, in quotes if it looks
    // like an address. An outside sender brings his address in from_display.
    const std::pair<request_edit, std::string> cases[] = {
        {[](auto&) {}, "From: Carl <carl@x.test>\n"},
        {[](auto& r) { r.transcript_type = transcript_kind::talk; }, "From: Carl " + site},
        {[](auto& r) { r.reminder_created = true; }, "From: Carl " + site},
        {[](auto& r) { r.from_uid = 0, r.from_display = "carl@x.test"; }, "From: \"carl@x.test\" " + site},
        {[](auto& r) { r.from_hid = 7, r.from_display = "carl@x.test"; }, "From: \"carl@x.test\" " + site},
        {[](auto& r) { r.from_uid = outside_uid, r.from_display = "D <d@z.test>"; }, "From: D <d@z.test>\n"},
    };
    for (const auto& [edit, line] : cases) {
        EXPECT_TRUE(send(edit));
        EXPECT_PRED2(contains, mailed(), line);
    }
}

TEST_F(Delivery, ABroadcastToManyReachesEachOnceThoughHeLogsInAgainMeanwhile) {
    constexpr int first = 10, last = 200;
    for (int uid = first; uid <= last; uid++) log_in(add(uid, "user" + std::to_string(uid)).uid);
    for (const broadcast_kind kind : {broadcast_kind::logged_in, broadcast_kind::existing}) {
        // In the broadcast store the `read` field holds the kind of broadcast, not whether it has
        // been read.
        umsg broadcast = {.owner_uid = broadcast_store_uid, .mid = int(kind), .read = int(kind)};
        broadcast.from_hid = 1;
        broadcast.from_uid = ann;
        ASSERT_TRUE(umsg_write_to_file(broadcast, broadcast_store_uid));
        umsg_give_broadcast_to_loggedin_users(broadcast);
    }
    // Every tenth user comes in again while the giving is still under way, which finish_turns()
    // then completes. Being reached in both ways must not bring a second copy.
    for (int uid = first; uid <= last; uid += 10) user_loggedin_now_give_broadcasts(uid);
    finish_turns();
    for (int uid = first; uid <= last; uid++) {
        user_loggedin_now_give_broadcasts(uid);
        ASSERT_EQ(ids({}, uid), (id_list{1, 2})) << uid;
    }
}

TEST_F(Delivery, EachKindOfBroadcastReachesItsUsersOnce) {
    listener server;
    const connection client = connection::to(server.port());
    chan request_chan;
    // The check of broadcasts_from needs the address of a current request, so a real connection is
    // lent to it. The descriptor stays with `client`, and the pointer and fd are reset below
    // before these locals go.
    request_chan.fd = client.fd();
    cur.chan = &request_chan;
    const auto broadcast = [](int kind) {
        // The kind is also the text, so that kinds_of() can spell out which kinds a user has
        // received.
        umessage_parameters request = letter(std::to_string(kind), ann, broadcast_store_uid);
        request.broadcast_type = broadcast_kind(kind);
        request.attachments = {{"a", "", "ABC"}};
        return umessage_addf5(request);
    };
    const auto kinds_of = [](int uid) {
        std::string kinds;
        for (const umsg& copy : umsg_get_list(uid, {.unread_only = true}).messages) kinds += copy.text;
        return kinds;
    };

    log_in(ann);
    ignore(carl, ann);
    for (const int kind : {1, 2, 3, 4}) EXPECT_EQ(broadcast(kind).code, delivery::broadcast);
    finish_turns();
    set("broadcasts_from 10.*");
    EXPECT_TRUE(
        broadcast(1).text.starts_with("You aren't allowed to broadcast messages from your current ip address ("));
    cur.chan = nullptr;
    request_chan.fd = -1;

    user_created_now_give_broadcasts(add(4, "dora").uid);
    for (int twice = 0; twice < 2; twice++) {
        for (const int uid : {ann, bob, carl, 4}) log_in(uid);
        // This drops ann from carl's list. What he was passed over for while ignoring her must
        // still not reach him at the second login.
        ignore(carl, bob);
        restart();
    }
    // Kind 1 went to ann, who was logged in; 2 to the users of that time; 3 to them and to dora,
    // who came later; 4 to dora alone. Carl has none because he was ignoring ann.
    EXPECT_EQ(kinds_of(ann) + "," + kinds_of(bob) + "," + kinds_of(carl) + "," + kinds_of(4), "123,23,,34");
    EXPECT_EQ(umsg_read(bob, 1).value().bid, 2);
    // The sweep has to spare the attachments of the broadcast store, whose messages can still be
    // given to others.
    EXPECT_EQ(swept(umsg_del_all_attachments).freed, 0);
    EXPECT_EQ(read_file(file_user_attachment_name(broadcast_store_uid, 2, 0)), "ABC");
}

}  // namespace

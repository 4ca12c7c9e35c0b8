// Contacts, and messages to and from them.
#include "gateways/jabber_site.h"

namespace {

// Plays the gateway gw.test towards our server im.test, with bob as the user. Stanzas are built as
// plain text, so that whole strings can be compared. What say() returns is our server's answer to
// the stanzas it was given, while sent() and inbox() hand over only what is new since the last
// look.
class JabberContacts : public jabber_site {
protected:
    static std::string subscription(const std::string& name) {
        return "<presence to='" + name + "@gw.test' from='bob@im.test' type='subscribe'/>";
    }
    static std::string message(const std::string& from, const std::string& text) {
        return "<message from='" + from + "@gw.test/home' to='bob@im.test/'><body>" + text + "</body></message>";
    }
    // The id repeats the one in our server's own request for a name, to which this is the answer.
    static std::string card(const std::string& from, const std::string& fields) {
        return "<iq type='result' id='lookup_name' from='" + from + "@gw.test/home' to='bob@im.test'><vCard>" + fields +
               "</vCard></iq>";
    }
    // Puts success before the text of the result: "1 " if the message was accepted, "0 " if it was
    // refused. The attachments are empty, which is enough for them to be counted.
    static std::string send_to(const std::string& address, const std::string& text = "Hi",
                               const std::string& subject = "", size_t files = 0) {
        umessage_parameters request;
        request.text = text;
        request.subject = subject;
        request.attachments.resize(files);
        const umessage_result result = jabber_send_message(bob, address, request);
        return (result ? "1 " : "0 ") + result.text;
    }
    // One digit for each friend in the order of the list, so "1000" says that only the first of
    // four is confirmed.
    static std::string marks() {
        std::string text;
        for (const friend_entry& each : user_friends_read(bob)) text += std::to_string(each.subscribed);
        return text;
    }
};

TEST_F(JabberContacts, FriendsWithTheSuffixAreAskedForUntilTheGatewayHasConfirmedThem) {
    configure("", "0");
    // Only the first two are asked for: the third address merely contains the suffix, and the
    // fourth has a slash in its name.
    for (const char* address : {"Eve <1@icq>", "2@icq", "3@icq.example", "far.test/4@icq"}) befriend("Friend", address);
    EXPECT_EQ(connect_bob(), subscription("1") + subscription("2"));
    say("<presence from='1@gw.test' to='bob@im.test' type='subscribed'/>");
    EXPECT_EQ(marks(), "1000");
    // A new friend makes our server ask again for whoever is still unconfirmed, so 2 gets a second
    // request and 1 does not.
    befriend("New", "5@icq");
    EXPECT_EQ(sent(), subscription("2") + subscription("5"));
    // 9 is not among his friends and is granted the subscription all the same. 5 never says
    // "subscribed", but its plain presence counts as the confirmation.
    EXPECT_EQ(
        say("<presence from='9@gw.test' to='bob@im.test' type='subscribe'/><presence from='5@gw.test' to='bob@im.test'/>"),
        "<presence from='bob@im.test' to='9@gw.test' type='subscribed'/>");
    EXPECT_EQ(marks(), "10001");

    // The confirmations were given to the first account and do not hold for another one.
    enter_account("777|other");
    EXPECT_EQ(marks(), "00000");
}

TEST_F(JabberContacts, TheirPresenceShowsAndIsAnnouncedOnceTheLoginHasSettled) {
    user_value_set(bob, "online_focus", "true");
    befriend("Eve", "1@icq");
    connect_bob();
    const auto report = [&](const std::string& rest) {
        say("<presence from='1@gw.test/home' to='bob@im.test'" + rest + "</presence>");
        return state_of("1@icq");
    };
    // Each entry begins inside the opening tag, hence the leading ">". The order matters: the
    // error arrives while she is online and must leave her so, and the last entry leaves her
    // offline, so that the next report is a change.
    const std::pair<std::string, int> cases[] = {
        {">", presence_online},
        {"><show>away</show>", presence_idle},
        {"><show>dnd</show>", presence_online},
        {" type='error'>", presence_online},
        {"><show>xa</show>", presence_offline},
        {"><show>chat</show>", presence_online},
        {" type='unavailable'>", presence_offline},
    };
    for (const auto& [rest, state] : cases) EXPECT_EQ(report(rest), state) << rest;
    EXPECT_EQ(notices(), "");
    // Six seconds later the changes are announced. The first report takes her from offline to
    // online, the second changes nothing, and so there is one notice.
    wait(6);
    report(">");
    report(">");
    EXPECT_EQ(notices(), "Eve is online\n");
    befriend("Other", "2@icq");
    EXPECT_EQ(state_of("1@icq"), presence_online);
}

TEST_F(JabberContacts, AMessageGoesOutOnlyWhileHeIsConnected) {
    EXPECT_TRUE(jabber_is_jabber_user(bob, "Eve <1@ICQ>"));
    EXPECT_FALSE(jabber_is_jabber_user(bob, "1@icq.example"));
    EXPECT_EQ(send_to("1@icq"), "0 You can't send messages to ICQ users until you have set up your ICQ preferences.");
    enter_account();
    EXPECT_EQ(send_to("1@icq"), "0 You have not been successfully connected to ICQ yet. Reason: Still trying to "
                                "connect. Try again in a minute");
    connect_bob();
    EXPECT_EQ(send_to("1@icq", "", "", 1), "0 Sending attachments to ICQ is not currently supported");
    EXPECT_EQ(send_to("far.test/x@icq"), "0 Unknown user name (far.test/x@icq)");
    // The address is taken out of the angle brackets, & and < are escaped, and the control
    // character, which XML does not allow, becomes U+FFFD.
    EXPECT_EQ(send_to("Eve <1@icq>", "ä & <\1", "Re"), "1 Message sent to icq user");
    EXPECT_EQ(sent(), "<message to='1@gw.test' from='bob@im.test' type='chat'><body>ä &amp; &lt;�</body>"
                      "<subject>Re</subject></message>");
    set_state(presence_offline);
    EXPECT_EQ(send_to("1@icq"), "0 You are not currently connected to ICQ. Reason: ");
}

TEST_F(JabberContacts, AStrangersMessagesWaitInOrderForHisName) {
    befriend("Eve", "1@icq");
    connect_bob();
    // Two messages from one stranger cause a single request, sent to the full address with /home.
    // Eve's name is known from the friends, so her message overtakes both.
    EXPECT_EQ(
        say(message("2", "one") + message("2", "two") + message("1", "&#228; &amp;")),
        "<iq type='get' to='2@gw.test/home' from='bob@im.test' id='lookup_name'><vCard xmlns='vcard-temp'/></iq>");
    EXPECT_EQ(inbox(), lines{"Eve <1@icq>: ä &"});
    // An empty FN gives way to the NICKNAME. The card releases the two waiting messages before
    // "three" is handled, which keeps the order.
    EXPECT_EQ(say(card("2", "<FN/><NICKNAME>Max</NICKNAME>") + message("2", "three")), "");
    EXPECT_EQ(inbox(), (lines{"Max <2@icq>: one", "Max <2@icq>: two", "Max <2@icq>: three"}));

    // No name hides the address, to which a reply goes.
    say(message("3", "a") + card("3", "<FN>\"Ann &lt;ann@x&gt;</FN>"));
    say(message("4", "b") + card("4", "<FN>" + std::string(300, 'n') + "</FN>"));
    // Double quotes become single ones and angle brackets round ones. The 91 letters and the 8
    // characters of " <4@icq>" make 99, so the address survives the cut.
    EXPECT_EQ(inbox(), (lines{"'Ann (ann@x) <3@icq>: a", std::string(91, 'n') + " <4@icq>: b"}));

    say(message("5", "c"));
    wait(4);
    say(message("5", "d") + message("6", "e"));
    EXPECT_EQ(inbox(), lines{});
    // Five seconds after "c" the wait for a name is over, and "d" goes along although it came only
    // a second ago. "e" has waited just that second, and comes out when the queue is emptied by
    // force.
    wait(1);
    EXPECT_EQ(inbox(), (lines{"5@icq <5@icq>: c", "5@icq <5@icq>: d"}));
    jabber_delayed_message_free_all_and_deliver_now();
    EXPECT_EQ(inbox(), lines{"6@icq <6@icq>: e"});
}

TEST_F(JabberContacts, OfManyStrangersAtOnceTheLastDoNotWaitForTheirNames) {
    connect_bob();
    std::string stanzas;
    for (int n = 0; n < 100; n++) stanzas += message(std::to_string(n), "first");
    say(stanzas);
    EXPECT_EQ(inbox(), lines{});
    // With 100 strangers waiting, the next message from 7 releases both of his under his bare
    // address. That makes room for 100, who has to wait.
    say(message("7", "second") + message("100", "first"));
    EXPECT_EQ(inbox(), (lines{"7@icq <7@icq>: first", "7@icq <7@icq>: second"}));
    wait(5);
    // 99 of the first hundred were left without 7, and with number 100 they are 100 again.
    EXPECT_EQ(inbox().size(), 100);
    say(message("101", "first"));
    EXPECT_EQ(inbox(), lines{});
}

TEST_F(JabberContacts, WhatCannotBeDeliveredGoesBackButNeverAnError) {
    // A sender can be refused by address, in any case of letters, or by the name he has among the
    // friends: 8 is caught by "spam".
    configure("jabber_reject_from 7@ICQ, spam");
    for (const char* name : {"1", "7", "8"}) befriend(name[0] == '8' ? "Spam" : "Eve", name + std::string("@icq"));
    connect_bob();
    EXPECT_EQ(say(message("7", "x")),
              "<message from='bob@im.test/' to='7@gw.test/home' type='error'><body>x</body>"
              "<error>Sorry, we don&apos;t deliver messages from &quot;Eve&quot;</error></message>");
    EXPECT_PRED2(contains, say(message("8", "x")), "messages from &quot;Spam&quot;");
    EXPECT_PRED2(contains, say(str_replace(message("1", "x"), "bob", "ann")),
                 "There is no user called &quot;ann@im.test/");
    EXPECT_PRED2(contains, say(message("1", std::string(20'001, 'x'))),
                 "<error>Your message (20,001 bytes) is too long");

    // None of these four may be answered: an error, an empty body, a notice of failure that comes
    // as an ordinary message, and one from the gateway itself. Two servers answering each other's
    // errors would never stop.
    EXPECT_EQ(say(str_replace(message("7", "x"), " to=", " type='error' to=") + message("1", "") +
                  message("1", "Sending message failed, user is not connected.") +
                  "<message from='gw.test' to='bob@im.test'><body>Welcome</body></message>"),
              "");
    EXPECT_EQ(inbox(), lines{});
}

TEST_F(JabberContacts, AMessageThatDoesNotArriveComesBackToItsSender) {
    connect_bob();
    const std::string lost = "1@icq <1@icq>: Your message to 1@icq could not be delivered. ";
    const std::string error = "<message type='error' from='1@gw.test' to='bob@im.test'>";
    // The second error has neither a text nor the original body, so the name of its element,
    // "gone", serves as the reason.
    say(error + "<body>Hi</body><error code='404'>Who?</error></message>" + error + "<error><gone/></error></message>");
    EXPECT_EQ(inbox(),
              (lines{lost + "The server at gw.test gave this error message:\n\n'Who?'\n\nOriginal message:\n\nHi",
                     lost + "The server at gw.test gave this error message:\n\n'gone'"}));

    ours.reset();
    // The sweep has to come first in each round, as the count is to be taken after it.
    ASSERT_TRUE(run_until([] { return chan_sweep(), chan_get_num_chans() == 2; }));
    send_to("1@icq");
    wait(16);  // the gateway takes the call, and says nothing
    EXPECT_EQ(inbox(), lines{lost + "Could not connect to transport server at gw.test (maybe im.test:5269 is not "
                                    "accessible from the internet)\n\nOriginal message:\n\nHi"});
}

}  // namespace

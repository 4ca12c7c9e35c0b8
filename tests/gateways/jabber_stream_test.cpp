/*
 * Plays the gateway gw.test against our server over real sockets, covering dialback, the checks on
 * stanzas and the limits on memory, streams and ports. The gateway's own stream is theirs, on
 * which it makes its claim and sends stanzas; the stream that our server opens is ours, where
 * verdicts come in and answers to a verified gateway go out. The two sockets have no order between
 * them, so a test calls heard() or sent() to be sure that one side has been read before it uses
 * the other. Waiting is done with wait(), since queued work and expiry depend on jabber_idle()
 * being run.
 */
#include "gateways/jabber_site.h"

namespace {

using JabberStream = jabber_site;

const std::string greeting = "<message from='a@gw.test' to='bob@im.test'><body>Hi</body></message>";

TEST_F(JabberStream, AWrongHeaderOrBrokenXmlEndsTheStream) {
    // The header is judged as soon as its tag is complete, so the third case reports the attribute
    // and not the broken XML that follows it. The second has the right xmlns and fails only for
    // want of xmlns:db.
    const std::pair<std::string, std::string> cases[] = {
        {"<stream:stream xmlns='jabber:client'><challenge>cnNwYXV0aD0x</challenge>",
         "expected attribute 'xmlns' to have value 'jabber:server'"},
        {"<stream:stream xmlns='jabber:server'><message/>",
         "expected attribute 'xmlns:db' to have value 'jabber:server:dialback'"},
        {"<stream:stream></b>", "expected attribute 'xmlns' to have value 'jabber:server'"},
        {"<html>", "expected a stream header"},
    };
    for (const auto& [bytes, why] : cases) {
        connection peer = connection::to(port);
        peer.send(bytes);
        // Equality over all bytes shows that a refused peer gets no header of ours before the
        // error.
        EXPECT_EQ(receive_all(peer), "<stream:error>" + why + "; connection closed.</stream:error>\n");
    }
}

TEST_F(JabberStream, APeerIsBelievedOnlyWhenTheDomainThatWeCalledConfirmsHisKey) {
    const std::string id = call();
    // An unverified stanza bounces with 401 on the stream that brought it, unlike the 403 refusals
    // of a verified peer, which go out on our own call.
    const auto refused = [&] {
        theirs->send(greeting);
        return contains(heard(*theirs), "<body>Hi</body><error code='401'>Server dialback authentication must be");
    };
    // The id is that of the stream on which the claim was made, not of the stream that carries the
    // verdict.
    const auto verdict = [](const std::string& stream_id, const std::string& type) {
        return "<db:verify from='gw.test' to='im.test' id='" + stream_id + "' type='" + type + "'/>";
    };
    theirs->send("<db:result from='gw.test' to='im.test'>K</db:result>");
    theirs->send(verdict(id, "valid") + "<db:result type='valid'/>");  // he vouches for himself
    EXPECT_TRUE(refused());

    // Gives the server's loop and jabber_idle() a turn, so that the claim leads to a call to the
    // address configured for gw.test.
    wait(1);
    ours.emplace(accept_from(gateway));
    // The question repeats the peer's id and key K unchanged, and comes ahead of anything else on
    // this call.
    EXPECT_EQ(receive_until(*ours, "</db:verify>"),
              stream_start + "><db:verify to='gw.test' from='im.test' id='" + id + "'>K</db:verify>");
    // This comes from the right domain but names an id that no stream has, so it must prove
    // nothing.
    ours->send(stream_start + " id='S1'>" + verdict("another", "valid"));
    // Read only for its side effect: once the mark is answered, the verdict before it has been
    // handled.
    sent();
    EXPECT_TRUE(refused());

    // A negative verdict is passed on but does not end the stream, and a later positive one for
    // the same id still counts.
    ours->send(verdict(id, "invalid"));
    EXPECT_EQ(receive_until(*theirs, "/>"), "<db:result to='gw.test' from='im.test' type='invalid'/>");
    EXPECT_TRUE(refused());

    ours->send(verdict(id, "valid"));
    EXPECT_EQ(receive_until(*theirs, "/>"), "<db:result to='gw.test' from='im.test' type='valid'/>");
    EXPECT_FALSE(refused());

    // Another claim voids that, and a late answer about the first does not prove the second.
    theirs->send("<db:result from='evil.test' to='im.test'>K</db:result>");
    // The new claim must be read before the old verdict arrives on the other socket, or the test
    // would prove nothing.
    heard(*theirs);
    // Both claims were made on the stream with this id, so the id cannot tell them apart; only the
    // domain in the from field can.
    ours->send(verdict(id, "valid"));
    sent();
    theirs->send("<message from='a@evil.test' to='bob@im.test'/>");
    EXPECT_TRUE(contains(heard(*theirs), "<error code='401'>"));
}

TEST_F(JabberStream, AStrangerCanNeitherReplayAKeyNorChooseWhereWeCall) {
    call();
    // A claim addressed to a domain other than im.test is answered as invalid at once, without a
    // call to ask about it.
    theirs->send("<db:result from='gw.test' to='evil.test'>K</db:result>");
    EXPECT_EQ(heard(*theirs), "<db:result to='gw.test' from='evil.test' type='invalid'/>");
    // The from field holds an address where the test really listens, so a server that used it as a
    // destination would get through and raise the channel count below.
    theirs->send(str_format("<db:result from='127.0.0.1:%d' to='im.test'>K</db:result>", gateway.port()));
    heard(*theirs);
    wait(2);
    EXPECT_EQ(chan_get_num_chans(), 2);  // the listener and his stream
}

TEST_F(JabberStream, WeConfirmOnlyOurOwnKeyForItsOwnStream) {
    // Having something to send makes our server call gw.test; the presence stays queued until that
    // call is accepted.
    jabber_server_send("gw.test", {"presence", {{"id", "first"}}});
    // answer_call() names its stream S1, so this key belongs to gw.test and S1 together.
    const std::string key = answer_call();
    call();
    // Asks as the called domain would, on a separate stream, whether a key is ours; the result is
    // the type in the answer.
    const auto confirms = [&](const std::string& from, const std::string& id, const std::string& shown) {
        theirs->send("<db:verify from='" + from + "' to='im.test' id='" + id + "'>" + shown + "</db:verify>");
        const std::string answer = "^<db:verify to='" + from + "' from='im.test' id='" + id + "' type='(.*)'/>$";
        return match_of(heard(*theirs), answer);
    };
    // Of the four questions only the one with the right domain, id and key is confirmed. Each of
    // the others changes one part, and an empty key counts as a wrong one.
    EXPECT_EQ(confirms("gw.test", "S1", key), "valid");
    EXPECT_EQ(confirms("gw.test", "S2", key), "invalid");
    EXPECT_EQ(confirms("gw.test", "S1", ""), "invalid");
    EXPECT_EQ(confirms("evil.test", "S1", key), "invalid");

    EXPECT_EQ(sent(), "");  // nothing before the gateway believes us, and then in order
    ours->send("<db:result type='valid'/>");
    EXPECT_EQ(sent(), "<presence id='first'/>");
    // Even after an earlier acceptance, an invalid result makes our server close its call.
    ours->send("<db:result type='invalid'/>");
    EXPECT_EQ(sent(), "(closed)");
}

TEST_F(JabberStream, AVerifiedPeerIsRefusedOnOurOwnStream) {
    link();
    const std::pair<std::string, std::string> cases[] = {
        {"<message to='bob@im.test'/>", "You must supply a valid from field"},
        {"<presence from='gw.test'/>", "You must supply a valid to field"},
        {"<iq from='a@evil.test/gw.test' to='im.test'/>",
         "From server name does not match verified host name (evil.test)(gw.test)"},
        {"<iq from='gw.test' to='b@far.test'/>", "To server name does not match our host name (far.test)(im.test)"},
        {"<presence from='gw.test' to='ann@im.test/'/>", "Recipient (ann) does not exist"},
        {"<iq type='result' from='gw.test' to='ann@im.test'/>", "Recipient (ann) does not exist"},
    };
    for (const auto& [stanza, why] : cases)
        EXPECT_PRED2(contains, say(stanza), "><error code='403'>" + why + "</error>");
    // Errors are never answered with errors, or two servers could bounce them for ever; this holds
    // even for one without addresses. An element of unknown name is passed over in silence.
    EXPECT_EQ(say("<message type='error'/><iq type='error' from='gw.test' to='ann@im.test'/><other/>"), "");
}

TEST_F(JabberStream, RefusalsThatAPeerDoesNotTakeFillNoMemory) {
    configure("max_tcp_data_size 20000");
    link();
    ours.reset();
    // Two channels remain, the listener and the gateway's stream, so the server has noticed that
    // its own call is gone and refusals can only queue.
    ASSERT_TRUE(run_until([] { return chan_sweep(), chan_get_num_chans() == 2; }));
    for (int n = 0; n < 10; n++) {
        theirs->send("<message><body>" + std::string(8000, 'x') + "</body></message>");
        heard(*theirs);
    }
    wait(16);
    // A refusal carries its stanza back, over 8,000 bytes here. Two stay under the limit of 20,000
    // and the third goes past it, so the other seven are dropped instead of queued.
    EXPECT_EQ(count_of(dir.log("info"), "*** expire jabber_to_send packet"), 3);

    configure("");
    for (int n = 0; n < 1200; n++) theirs->send("<iq/>");
    heard(*theirs);
    wait(16);
    // The log still holds the 3 from before, so 1,000 of the 1,200 small refusals were queued:
    // their number is limited as well as their size.
    EXPECT_EQ(count_of(dir.log("info"), "*** expire jabber_to_send packet"), 1003);
}

TEST_F(JabberStream, OnlyAGatewayInUseMayLeaveLargeStanzasUnfinishedAndAllTogetherHaveALimit) {
    configure("max_tcp_data_size 500000");
    const auto unfinished = [](size_t bytes) { return "<message><body>" + std::string(bytes, 'x'); };
    link();
    // The gateway is verified, but no user has an account on it yet, so it gets the small limit in
    // spite of the setting.
    theirs->send(unfinished(70'000));
    EXPECT_PRED2(contains, receive_all(*theirs), "<stream:error>the stanza is too large");

    // Opens one more verified stream. The call left open by link() serves for each verdict, and
    // the result is moved out because the next call() replaces theirs.
    const auto call_verified = [&] {
        const std::string id = call();
        theirs->send("<db:result from='gw.test' to='im.test'>K</db:result>");
        heard(*theirs);
        ours->send("<db:verify from='gw.test' to='im.test' id='" + id + "' type='valid'/>");
        receive_until(*theirs, "type='valid'/>");
        return std::move(*theirs);
    };
    enter_account();
    connection smaller = call_verified(), larger = call_verified();
    larger.send(unfinished(480'000));
    // Lets the server take in the larger stanza first, so that it is the second one which brings
    // the total over the limit.
    for (int pieces = 0; pieces < 200; pieces++) chan_run(0);
    smaller.send(unfinished(400'000));
    // Each stanza is below 500,000 bytes, but together they make 880,000. The stream that holds
    // the most is ended, and the other can still finish its stanza.
    EXPECT_PRED2(contains, receive_all(larger), "<stream:error>too many large stanzas are unfinished");
    smaller.send("</body></message>");
    EXPECT_EQ(heard(smaller), "");
}

TEST_F(JabberStream, OneWhoReadsNoAnswersLosesHisStream) {
    call();
    // These are 2,000 stanzas of five bytes, each owed a 401 that is many times longer. Together
    // the answers would exceed 100,000 bytes, so a smaller total shows that the server gave up on
    // the stream.
    std::string stanzas;
    while (stanzas.size() < 10'000) stanzas += "<iq/>";
    theirs->send(stanzas);
    EXPECT_LT(receive_all(*theirs).size(), 100'000);
    EXPECT_EQ(dir.log("error"), "");
}

TEST_F(JabberStream, ThePortFollowsItsSettingAndATakenOneIsLoggedOnce) {
    call();
    // configure() adds its own jabber_server_port line after this one, so the test relies on the
    // first of two lines being the one that counts.
    configure("jabber_server_port " + std::to_string(gateway.port()));
    // Each of the three rounds runs jabber_idle() with the port still taken, yet one line in the
    // log is expected.
    wait(3);
    EXPECT_FALSE(connection::to(port));
    EXPECT_EQ(count_of(dir.log("error"), "Could not listen on jabber port"), 1);
    // A stream that is already open outlives the loss of the port on which it came in.
    EXPECT_EQ(heard(*theirs), "");

    // This also restores the original port, and wait() lets the server listen there again.
    configure("max_chans 2");
    wait(1);
    std::vector<connection> crowd;
    // The listener and the older stream take channels too, so as many callers as are allowed in
    // all must go over the limit, and the last is turned away.
    for (int n = 0; n < chan_max_allowed(); n++) crowd.push_back(connection::to(port));
    EXPECT_EQ(receive_all(crowd.back()), "520 Rejecting connection - too many existing connections\r\n");
}

}  // namespace

// The session of another server's user, with the test in the place of that server.
#include <cstring>

#include "account/cmd_login.h"
#include "base/safe.h"
#include "core/chan_loop.h"
#include "hosts/hosts.h"
#include "support/set_clock.h"
#include "users/remote_users.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/request_site.h"

namespace {

// Prints the current user's display name, then server and user number, then a root mark. A test
// can thus read from the body alone whom the session resolved to.
void tell_who(chan&) {
    hprintf("%s %d:%d%s", cur.user.display.c_str(), cur.user.hid, cur.user.uid, cur.user.isroot2 ? " root" : "");
}

// Both names run the same handler and differ in the chain, so a different answer for the same
// token comes from the chain's check and not from the command.
const command_table commands{
    {chain::any_user, first_test_position, "who", match::exact, tell_who},
    {chain::local_user, first_test_position, "who_of_ours", match::exact, tell_who},
};

class RemoteSession : public request_site {
protected:
    // The reply to the token 2_5_77 when the home server says this.
    static std::string after_answer(const char* text) {
        // Plays the login check of a remote user by hand: the token is decoded, the check must say
        // that an answer is still to come, and then the waiting handler is called directly with
        // the text. No network is involved.
        chan& c = open_chan();
        query_decode("cmd=who&tok=2_5_77");
        cur.is_admin_cmd = true;  // holds back the transport's own answer, which is that it knows no such server
        EXPECT_EQ(cmd_remote_isloggedin(c), session_check::answered);
        // Both flags have to be down again before the handler runs, since it now goes on with the
        // held-back command and its reply is what gets collected.
        cur.is_admin_cmd = c.waiting = false;
        c.wait_handler({.ok = true, .final = true, .text = text});
        const std::string reply = cmd_get_hbuf();
        cmd_request_done();
        return reply;
    }

    static std::string ask(const std::string& query) {
        return body_of(serve(open_chan(), get_request("/parlevo?" + query)));
    }
};

TEST_F(RemoteSession, AHomeServerVouchesOnlyForItsOwnUserAndGivesHimNoRightsHere) {
    // In turn: a failed lookup, a user of server 1 instead of 2, user 6 instead of 5, and a text
    // that is no record. None may leave 2:5 behind as a known user.
    for (const char* text :
         {"0 User lookup failed\r\n", "1 v:4|h:1|u:5|0:ann|4:Ann|\r\n", "1 v:4|h:2|u:6|0:bob|\r\n", "1 x"}) {
        EXPECT_TRUE(contains(after_answer(text), "Could not authenticate you")) << text;
        EXPECT_FALSE(remote_user_get2(2, 5)) << text;
    }
    // The doubled backslash puts an escaped line break into the display name, and f:512 claims
    // flags. The reply shows the first line of the name and no " root".
    EXPECT_EQ(after_answer("1 v:4|h:2|u:5|0:far|4:Far\\nA line of its own|f:512|\r\n"), "Far 2:5");

    // The user is known by now, so the same token is accepted without another question, even with
    // a fourth part behind it. Token 78 differs from 77 and is refused.
    EXPECT_EQ(ask("cmd=who&tok=2_5_77_12345"), "Far 2:5");
    EXPECT_TRUE(contains(ask("cmd=who&tok=2_5_78"), "Could not authenticate you"));
    EXPECT_FALSE(contains(ask("cmd=who_of_ours&tok=2_5_77"), "Far"));
    // Remote users outlast a request, so they are released here lest the next test begin with 2:5
    // already known.
    remote_user_free();
}

TEST_F(RemoteSession, HisHomeServerIsAskedAgainAndEndsItUnlessItIsAway) {
    const time_t start = time(nullptr);
    after_answer("1 v:4|h:2|u:5|0:far|4:Far|\r\n");
    set_clock(start + 300);
    EXPECT_EQ(ask("cmd=who&tok=2_5_77"), "Far 2:5");  // no such server can be reached
    set_clock(start + 600);
    EXPECT_TRUE(contains(after_answer("0 User lookup failed\r\n"), "Could not authenticate you"));
    EXPECT_FALSE(remote_user_get2(2, 5));
}

TEST_F(RemoteSession, HisHomeServerIsAskedAboutOneWhoOnlyListens) {
    after_answer("1 v:4|h:2|u:5|0:far|4:Far|\r\n");
    listener home;
    hosts_set({2, "far.example", "127.0.0.1", home.port(), "/parlevo", ""});
    chan& listening = open_chan();
    listening.user = remote_user_get2(2, 5);
    listening.changes = {{.hid = 1, .gid = 7}};

    const time_t start = time(nullptr);
    // Moves the clock, lets the expiry run and plays the home server for one question. Returns the
    // body of that question, or an empty string if nobody connects within 100 ms.
    const auto question_at = [&](int seconds, const char* answer) {
        set_clock(start + seconds);
        remote_users_expire();
        // The question goes out from the channel loop in this same thread, so the loop has to be
        // turned by hand before accepting, and again after the answer.
        for (int pass = 0; pass < 5; pass++) chan_run(10);
        connection asker = home.accept(100ms);
        if (!asker) return std::string();
        const std::string question = read_reply(asker).body;
        asker.send(str_format("HTTP/1.0 200 OK\r\nContent-Length: %d\r\n\r\n%s", int(strlen(answer)), answer));
        for (int pass = 0; pass < 5; pass++) chan_run(10);
        return question;
    };
    EXPECT_EQ(question_at(60, ""), "");
    // After 60 seconds nothing is asked, after 180 there is a question. A good answer leaves the
    // waiting change in place; the refusal at 360 removes the user and empties the listener's
    // changes.
    EXPECT_TRUE(question_at(180, "1 v:4|h:2|u:5|0:far|4:Far|\r\n").ends_with("uid=5&tok=77&ask_uid=5"));
    EXPECT_EQ(listening.changes.size(), 1u);
    EXPECT_NE(question_at(360, "0 User lookup failed\r\n"), "");
    EXPECT_TRUE(listening.changes.empty() && !remote_user_get2(2, 5));
}

}  // namespace

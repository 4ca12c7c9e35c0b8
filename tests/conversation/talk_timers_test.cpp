// What becomes of talks, of listeners and of a run of transcripts as time passes.
#include <sys/socket.h>

#include "conversation/cmd_talk_start.h"
#include "conversation/listener.h"
#include "conversation/talk.h"
#include "conversation/talk_request.h"
#include "conversation/transcripts.h"
#include "core/chan.h"
#include "core/vars.h"
#include "discussions/group.h"
#include "discussions/item_post.h"
#include "messages/store_site.h"
#include "user_groups/ugroup.h"
#include "users/loggedin_news.h"
#include "users/online.h"

namespace {

// Calls the talk functions directly, without a running server. pass() moves the clock on by
// seconds, the periodic checks are called by hand, and finish_turns() does the work that a check
// has put off.
class TalkTimers : public store_site {
protected:
    static int begin() { return talk_create({1, ann, "Ann"}, request_style::at_once, {1, bob, "Bob"}, "", false); }
    // Reads Bob's lines as Ann sees them. The talk must still exist, or value() throws.
    static std::string about_bob(int id) { return talk_get(id, 1, ann, talk_window::partners).value().lines; }
};

TEST_F(TalkTimers, SilenceIsToldOnceAndEndsTheTalkAfterHalfAnHour) {
    const int id = begin();
    talk_add(id, 1, bob, 0, "hello");
    // After 21 seconds without a sign from Bob the notice is due, and the second check must not
    // repeat it.
    pass(21);
    talk_check_present();
    talk_check_present();
    EXPECT_EQ(count_of(about_bob(id), "[Bob is probably no longer here]"), 1);
    // Bob's own fetching is a sign of life and brings the notice that he is back.
    talk_get_saying(id, 1, bob, talk_window::own);
    for (int twice = 0; twice < 2; twice++) talk_tell_state(1, bob, presence_idle);
    EXPECT_TRUE(about_bob(id).ends_with(
        "here]\n[Bob is here now]\n[Bob has become idle - probably no longer at his/her computer]\n"))
        << about_bob(id);

    // One second short of 1800, the half hour, the talk still exists. With the next second it
    // ends, and each of the two gets a transcript.
    pass(1799);
    talk_idle();
    EXPECT_TRUE(talk_exists(id));
    pass(1);
    talk_idle();
    EXPECT_FALSE(talk_exists(id));
    EXPECT_EQ(ids({}, ann).size() + ids({}, bob).size(), 2u);
    // Bob has no talk left here, and the call has to cope with finding none.
    talk_tell_state(1, bob, presence_online);
}

TEST_F(TalkTimers, ManyTalksEndInTurns) {
    constexpr int many = 400;
    for (int n = 0; n < many; n++) talk_add(begin(), 1, bob, 0, "hello");
    const int last = vars.last_talk_id;
    pass(1800);
    // The second call comes while the run of the first is unfinished. It must not start the work
    // over, as one transcript for each talk is expected at the end.
    for (int twice = 0; twice < 2; twice++) talk_idle();
    EXPECT_TRUE(talk_exists(last));
    finish_turns();
    EXPECT_FALSE(talk_exists(last));
    EXPECT_EQ(ids().size(), size_t(many));
}

TEST_F(TalkTimers, WhenAllHistoriesAreTooLongTheLongestLosesItsOldestLines) {
    // A long transcript is an attachment and a short one is the text of the message, so either
    // place is read.
    const auto transcript = [](int id) {
        const umsg message = umsg_read(bob, talk_leave(id, 1, bob)).value();
        return message.attachments.empty() ? message.text : read_file(file_user_attachment_name(bob, message.mid, 0));
    };
    const int brief = begin();
    talk_add(brief, 1, bob, 0, "first");
    int last = 0;
    // 75 talks of about 900,000 characters make some 67.5 million, more than may be kept. In a
    // long one the first line and the huge one go, three dots stand for them and the newest line
    // stays. The brief talk loses nothing.
    for (int n = 0; n < 75; n++) {
        last = begin();
        for (const std::string& text : {std::string("first"), std::string(900'000, 'x'), std::string("last\nof all")})
            talk_add(last, 1, bob, 0, text);
    }
    const std::string whole = transcript(brief), shortened = transcript(last - 1);
    EXPECT_TRUE(contains(whole, "Bob: first\n")) << whole;
    EXPECT_TRUE(contains(shortened, "\n\n...\nBob: last\n  of all\n")) << shortened.substr(0, 1000);
}

TEST_F(TalkTimers, NoWayLeadsBackToOneWhoseWindowIsClosed) {
    const int id = begin();
    talk_add(id, 1, bob, 0, "hello");
    about_bob(id);
    pass(21);
    talk_check_present();
    EXPECT_EQ(talk_open_ones(1, ann).size(), 1u) << "he may be on another page";
    talk_tell_state(1, bob, presence_offline);
    EXPECT_TRUE(talk_open_ones(1, ann).empty());
}

TEST_F(TalkTimers, WhoTalksToHimselfGetsOneTranscript) {
    // After this id the count begins again at 1.
    vars.last_talk_id = 1'000'000'000;
    ASSERT_EQ(talk_create({1, bob, "Bob"}, request_style::at_once, {1, bob, "Bob"}, "", false), 1);
    talk_add(1, 1, bob, 0, "echo");
    EXPECT_TRUE(contains(talk_get(1, 1, bob, talk_window::partners).value().lines, "echo\n"));
    // Bob is on both sides, so leaving once ends the talk.
    talk_leave(1, 1, bob);
    EXPECT_FALSE(talk_exists(1));
    EXPECT_EQ(ids().size(), 1u);
}

TEST_F(TalkTimers, SupportGoesRoundTheMembersWhoAreFree) {
    const int deaf = 4, away = 5, team = ugroup_next_id();
    add(deaf, "deaf");
    add(away, "away");
    umember_list members;
    // The one called deaf does not receive and away becomes idle below, so the free members are 1,
    // 2 and 3.
    for (const int uid : {ann, deaf, bob, away, carl}) {
        members.add({1, uid, "", uid == deaf ? 0 : umember_flag::receive});
        log_in(uid);
    }
    ASSERT_TRUE(ugroup_add({.name = "Team", .hid = 1, .ugid = team}) && umembers_save(team, members));
    user_state_set(1, away, presence_idle);

    const auto pick = [&](member_pick how) { return cmd_talk_pick_user_group_member({1, 0, "Guest"}, team, how); };
    EXPECT_EQ(pick(member_pick::first), ann);
    int last = pick(member_pick::in_rotation).value();
    // The rotation may begin with any of the three. From there last % 3 + 1 is the next: 2 after
    // 1, and 1 after 3.
    for (int round = 0; round < 4; round++, last = last % 3 + 1)
        EXPECT_EQ(pick(member_pick::in_rotation), last % 3 + 1);
    for (const int uid : {ann, bob, carl}) user_logout2(1, uid);
    EXPECT_FALSE(pick(member_pick::in_rotation));
}

// No loop runs here, so all that is pushed stays queued.
TEST_F(TalkTimers, AListenerIsDroppedWhenMuchWaitsAndNothingHasMoved) {
    chan& c = *chan_new(chan_class::accepted);
    chan_set_socket(c, socket(AF_UNIX, SOCK_STREAM, 0));
    chan_add(c);
    const auto stays_after_push = [&](int seconds) {
        pass(seconds);
        listener_push(c, std::string(40'000, 'x'));
        return c.is_open();
    };
    EXPECT_TRUE(stays_after_push(3600)) << "little is waiting";
    // No write is noted from here on. Ten pushes two seconds apart reach 20 seconds, and he stays.
    // The next comes after 21 seconds, with more than 400,000 characters waiting, and he is
    // dropped.
    c.last_write = now;
    for (int n = 0; n < 10; n++) EXPECT_TRUE(stays_after_push(2)) << "he is slow";
    EXPECT_FALSE(stays_after_push(1));
    chan_exit();
}

TEST_F(TalkTimers, ARunOfTranscriptsGoesInTurnsAndReachesEachUserOnce) {
    constexpr int users = 400;
    for (int uid = carl + 1; uid <= users; uid++) add(uid, "user" + std::to_string(uid));
    group_init();
    const int gid = group_add({{"title", "Lounge"}}).gid;
    ASSERT_TRUE(item_put_tof(gid, "From: Bob\nSubject: hello\n\n", {.from_hid = 1, .from_uid = bob})) << gid;
    set("chat_send_transcripts " + std::to_string(gid) + " 0 1 day");

    online_save_history_all_check();
    // The last user has nothing yet, since the call only begins the run.
    EXPECT_TRUE(ids({}, users).empty());
    finish_turns();
    for (int uid = 1; uid <= users; uid++) ASSERT_EQ(ids({}, uid).size(), 1u) << uid;
}

}  // namespace

// Who is in a chat room, and the transcripts, inside the test's own process.
#include "users/rooms.h"

#include <filesystem>
#include <thread>

#include "base/lib_time.h"
#include "conversation/transcripts.h"
#include "core/chan.h"
#include "messages/umsg.h"
#include "support/set_clock.h"
#include "table_site.h"
#include "users/user_notices.h"
#include "users/user_prefs.h"
#include "web/turns.h"

namespace {

constexpr int room = 3;

class Rooms : public table_site {
protected:
    Rooms() { set_clock(time_now()); }

    // The result is the number of people now in the room, or nothing when the entry is refused.
    // Without a channel the user counts as one who polls.
    static std::optional<int> enter(int uid, chan* push_chan = nullptr, int gid = room) {
        return online_enter(gid, 1, uid, "User " + std::to_string(uid), "", push_chan, true);
    }

    chan first_chan, second_chan;
};

TEST_F(Rooms, AFullRoomAdmitsOnlyItsMembers) {
    set("max_users_per_chat_room 2");
    EXPECT_EQ(enter(1, &first_chan), 1);
    EXPECT_EQ(enter(2), 2);
    EXPECT_EQ(enter(3), std::nullopt);
    EXPECT_EQ(enter(3, nullptr, room + 1), 1);
    EXPECT_EQ(online_start(room), (std::vector<member_id>{{1, 2}, {1, 1}}));

    // User 1 is already inside, so even a full room takes him again and the count stays 2. Without
    // a channel and with false at the end, the call leaves his name and channel as they were.
    EXPECT_EQ(online_enter(room, 1, 1, "Another name", "", nullptr, false), 2);
    EXPECT_EQ(online_display(room, 1, 1), "User 1");
    EXPECT_EQ(online_find(room, 1, 1)->push_chan, &first_chan);
    enter(1, &second_chan);
    EXPECT_EQ(online_find(room, 1, 1)->push_chan, &second_chan);

    // User 1 leaves twice and user 3 was never inside, yet only one place may come free: 3 then
    // enters as the second, beside 2.
    for (const int uid : {1, 1, 3}) online_leave(room, 1, uid);
    EXPECT_EQ(online_display(room, 1, 1), "");
    EXPECT_EQ(enter(3), 2);
    online_leaveall();
    EXPECT_TRUE(online_start(room).empty() && online_start(room + 1).empty());
}

TEST_F(Rooms, OnlyThoseWhoPollAreRemovedForSilenceAndAllWhoMayNotBeThere) {
    enter(1, &first_chan), enter(2), enter(3), enter(2, nullptr, room + 1);
    set_clock(time_now() + 20);
    online_trim();
    EXPECT_EQ(online_start(room).size(), 3u);

    // Entering again is a sign of life. A second later 3 has been silent for 1 second and 2 for
    // 21, one more than is allowed, in both rooms. User 1 has been silent for 21 as well, but he
    // has a channel.
    enter(3);
    set_clock(time_now() + 1);
    online_trim();
    EXPECT_TRUE(online_start(room + 1).empty());
    EXPECT_EQ(online_start(room), (std::vector<member_id>{{1, 3}, {1, 1}}));

    online_trim([](int, int, int uid) { return uid != 1; });
    EXPECT_EQ(online_start(room), (std::vector<member_id>{{1, 3}})) << "he may no longer be there";
}

TEST_F(Rooms, WhoMayStayIsAskedRoomByRoomBetweenOtherRequests) {
    static int asked;
    // This refuses everybody, as the counter rises from 0 and is never negative. The sleep uses up
    // the time that one call may spend on asking.
    const auto is_slow_to_refuse = [](int, int, int) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return ++asked < 0;
    };
    for (const int gid : {room, room + 1, room + 2}) enter(1, &first_chan, gid);
    // The first call deals with one room and leaves two for later turns. The second finds that
    // sweep unfinished and does not start another, hence 1.
    for (int twice = 0; twice < 2; twice++) online_trim(is_slow_to_refuse);
    EXPECT_EQ(asked, 1);
    while (turns_continue()) {
    }
    EXPECT_EQ(asked, 3);
    for (const int gid : {room, room + 1, room + 2}) EXPECT_TRUE(online_start(gid).empty());
    enter(1, &first_chan);
    online_trim(is_slow_to_refuse);
    EXPECT_TRUE(online_start(room).empty());
}

TEST_F(Rooms, IdlingAndIgnoringLastAsLongAsTheVisit) {
    EXPECT_FALSE(online_set_idle_time(room, 1, 1, 60) || online_ignore(room, 1, 1, 2, 5, true));
    enter(1);
    EXPECT_TRUE(online_set_idle_time(room, 1, 1, 600));
    EXPECT_EQ(online_find(room, 1, 1)->idle_since, time_now() - 600);
    EXPECT_TRUE(online_set_idle_time(room, 1, 1, -5));
    EXPECT_EQ(online_find(room, 1, 1)->idle_since, 0);

    // The true comes last so that there is something to forget when he leaves. An explicit no is
    // told apart from never having said anything.
    for (const bool ignoring : {false, true}) {
        EXPECT_TRUE(online_ignore(room, 1, 1, 2, 5, ignoring));
        EXPECT_EQ(online_is_ignoring(room, 1, 1, 2, 5), ignoring ? room_ignoring::yes : room_ignoring::no);
    }
    EXPECT_EQ(online_is_ignoring(room, 1, 1, 1, 5), room_ignoring::not_said);
    online_leave(room, 1, 1);
    enter(1);
    EXPECT_EQ(online_is_ignoring(room, 1, 1, 2, 5), room_ignoring::not_said);
}

TEST_F(Rooms, OfManyWhoLeaveTheLastAreAnnouncedLaterButBeforeTheyComeBack) {
    static std::string heard;
    // These hooks are global, so they must be put back at the end. The checks are EXPECT because
    // an ASSERT would return before that.
    const auto restore = user_notices;
    user_notices.room_presence = [](int, int, int uid, const std::string&, const std::string&, bool present, int) {
        heard += (present ? '+' : '-') + std::to_string(uid);
    };
    user_notices.left_room = [](int, const online_entry&) {
        // The wait makes the first departure use up the time for announcing, so -1 is heard at
        // once while -2 and -3 are put off.
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        return 0;
    };
    for (const int uid : {1, 2, 3}) enter(uid);
    for (const int uid : {1, 2, 3}) online_leave(room, 1, uid);
    EXPECT_EQ(heard, "+1+2+3-1");
    // His own pending departure has to be heard before his arrival, or the others would take him
    // for gone. That of user 2 can go on waiting for a turn.
    enter(3);
    EXPECT_EQ(heard, "+1+2+3-1-3+3");
    while (turns_continue()) {
    }
    EXPECT_EQ(heard, "+1+2+3-1-3+3-2");
    user_notices = restore;
}

class Transcripts : public table_site {
protected:
    Transcripts() { set_clock(time_now()); }

    std::optional<umsg> deliver(const transcript_range& range, std::string_view lines) {
        return umsg_read(1, transcript_deliver(range, {1, 1, "Ann", &ann}, "Lobby", lines));
    }

    const Uinf& ann = add(1, "ann");
    const transcript_range leaving{.start = time_now() - 3600, .mark_read = true};
    const transcript_range automated{.start = time_now(), .automated = true};
};

TEST_F(Transcripts, ALongOneBecomesAnAttachment) {
    const std::optional<umsg> brief = deliver(leaving, "Bob: hello\n");
    ASSERT_TRUE(brief);
    EXPECT_TRUE(brief->text.starts_with("Transcript of chat room session for Lobby between\n")) << brief->text;
    EXPECT_TRUE(brief->text.ends_with("\n\nBob: hello\n")) << brief->text;
    EXPECT_EQ(std::tuple(brief->from_uid, brief->from_display, brief->read), std::tuple(0, "Lobby", 1));

    // With neither flag set the heading says "at" instead of "between", although the automated
    // range starts at the same moment.
    EXPECT_TRUE(deliver({.start = time_now()}, "Bob: hello\n")
                    .value()
                    .text.starts_with("Transcript of chat room session for Lobby at "));

    // The limit of 19,000 bytes holds for heading and lines together, so the length of the heading
    // is taken off to hit it exactly. One byte more moves the whole text into the file and leaves
    // only the heading, less its last newline, in the message.
    const size_t head = brief->text.size() - strlen("Bob: hello\n");
    EXPECT_TRUE(deliver(leaving, std::string(19'000 - head, 'x')).value().attachments.empty());
    const umsg lengthy = deliver(leaving, std::string(19'001 - head, 'x')).value();
    EXPECT_EQ(lengthy.text.size(), head - 1);
    ASSERT_EQ(lengthy.attachments.size(), 1u);
    EXPECT_EQ(lengthy.attachments[0].name, "Transcript.txt");
    const std::string file = file_user_attachment_name(1, lengthy.mid, 0);
    EXPECT_EQ(read_file(file).size(), 19'001u);

    // The second text of x joins the file of the first, which makes two links. The text of y has
    // the same length but other contents, and gets its own file.
    for (const char line : {'x', 'y'}) deliver(leaving, std::string(19'001 - head, line));
    EXPECT_EQ(std::filesystem::hard_link_count(file), 2u) << "those who leave with the same text share its file";
}

TEST_F(Transcripts, AUserCanRefuseAllButAutomatedOnes) {
    ASSERT_TRUE(user_value_set(1, "chat_transcripts", "false"));
    EXPECT_EQ(transcript_deliver(leaving, {1, 1, "Ann", &ann}, "Lobby", "Bob: hello\n"), 0);
    const umsg sent = deliver(automated, "Bob: hello\n").value();
    EXPECT_TRUE(sent.text.starts_with("Automated transcript of chat room session for Lobby between\n"));
    EXPECT_EQ(sent.read, 0);
}

TEST_F(Transcripts, TheScheduleNeedsARoomAndMoreThanAMinute) {
    // A schedule is a group, the mark_read flag and an interval with its unit. Group 0, a missing
    // part and an interval of exactly 60 seconds are all refused.
    for (const char* text : {"", "3", "3 1", "0 1 1 day", "3 1 60", "3 1 1 minute"})
        EXPECT_FALSE(transcript_schedule_parse(text)) << text;
    const transcript_schedule daily = transcript_schedule_parse("3 1 1 day").value();
    EXPECT_EQ(std::tuple(daily.gid, daily.mark_read, daily.interval_s), std::tuple(3, true, 86'400));

    set("chat_send_transcripts 3 0 1 day");
    online_save_history_all_check();
    EXPECT_TRUE(contains(dir.log("error"), "CHAT_SEND_TRANSCRIPTS setting group does not exist (gid=3)"));
}

TEST_F(Transcripts, EachRunGoesOnWhereTheLastEnded) {
    const std::string progress = file_work("chat_save_history.upto");
    // Item 4 was the last one sent and the last run was at 5000, so with an interval of 1000 the
    // next is due at 6000. The 0 gives no start for the range, which then begins one interval
    // before now: 6500 - 1000 = 5500.
    write_file(progress, "4 5000 0\n");
    const transcript_schedule schedule{room, false, 1000};
    const auto run = [&](int last_item, time_t now) {
        const std::optional<transcript_range> range = transcript_begin_run(schedule, last_item, now);
        return range ? std::vector<time_t>{range->first_item, range->last_item, range->start} : std::vector<time_t>();
    };
    EXPECT_FALSE(transcript_run_due(schedule, 5999));
    EXPECT_TRUE(transcript_run_due(schedule, 6000));

    EXPECT_EQ(run(9, 6500), (std::vector<time_t>{5, 9, 5500}));
    EXPECT_TRUE(run(9, 7500).empty());
    // A run without new items still moves the time of the last run, to 7500, but keeps 6500 as the
    // start. The next transcript therefore covers the quiet period too, from 6500 on.
    EXPECT_EQ(read_file(progress), "9 7500 6500\n");
    EXPECT_FALSE(transcript_run_due(schedule, 8000));
    EXPECT_EQ(run(10, 8500), (std::vector<time_t>{10, 10, 6500}));
}

}  // namespace

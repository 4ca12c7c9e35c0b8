// The queue in a real server, with the test in the place of server 2.
#include "hosts/must_tell.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <csignal>

#include "base/lib_misc.h"
#include "core/chan.h"
#include "core/chan_share.h"
#include "hosts/hosts.h"
#include "support/data_dir.h"
#include "support/set_clock.h"
#include "support/test_network.h"

namespace {

const std::string queue_file = "work/host_tell_2.dat";
// Values are percent-encoded down to the underscore, while the names of fields are not.
const std::string lead = "cmd=host%5Fcmd&host_id=1&host_cmd=";

// One line of the queue file, with the time of queueing first; age_s moves that time into the
// past.
std::string entry(const std::string& command, const std::string& data, time_t age_s = 0) {
    return std::to_string(time(nullptr) - age_s) + ":" + command + ":" + data + "\n";
}

class MustTell : public testing::Test {
protected:
    // The members exist before this body runs, so the port is known. The server is not started
    // yet, which lets each test lay out its files first.
    MustTell() {
        server.write("slaves.dat", slave_block(2, peer.port()));
        server.write("hosts.dat", "2 127.0.0.1 127.0.0.1 " + std::to_string(peer.port()) + " /parlevo \n");
    }

    // The next command, after "host_cmd="; its connection stays open for the answer.
    std::string next() {
        // Taking the next connection drops the previous one, so a test must have finished with it.
        asker.emplace(peer.accept());
        const http_reply request = read_reply(*asker);
        head = request.head;
        // The question mark makes a wrong beginning fail the comparison and show up in its
        // message.
        return request.body.starts_with(lead) ? request.body.substr(lead.size()) : "?" + request.body;
    }

    void answer(const std::string& text = "0 no\r\n") {
        // The length lets the server see the end of the answer while the connection stays open.
        asker->send("HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(text.size()) + "\r\n\r\n" + text);
    }

    listener peer;
    test_server server{"ops_on_startup true\ntesting true\nmaster_ip 127.0.0.1"};
    std::optional<connection> asker;
    std::string head;
};

TEST_F(MustTell, CommandsGoOneAtATimeWholeAndInOrder) {
    const std::string long_data = "text=" + std::string(12'000, 'x');
    // The first line is the mark of the format. The entry of 31 days ago is too old to send, and
    // the last one has no line end, as after a write that broke off; neither may arrive.
    server.write(queue_file, "100\n" + entry("too_old", "a=1", 31 * 24 * 3600) +
                                 entry("remote_subscribe2", "gid=3&uid=4") + entry("long", long_data) +
                                 entry("empty", "") + std::to_string(time(nullptr)) + ":torn:gid=");
    ASSERT_TRUE(server.start());

    EXPECT_EQ(next(), "remote%5Fsubscribe2&gid=3&uid=4");
    // The length covers the lead of 34 bytes and the 31 bytes of the command with its data.
    EXPECT_EQ(head, "POST /parlevo HTTP/1.0 200\r\nContent-Length: 65\r\n\r\n");
    server.command("test(2,1,7)");
    // The first command has no answer yet, so the one just queued must wait.
    EXPECT_FALSE(peer.accept(100ms));
    // Line breaks and colons in the data are escaped, because they divide the entries and fields
    // of the file.
    EXPECT_TRUE(server.read(queue_file).ends_with(":cmd_1:data 7\\nmore\\cdata\\n\n"));
    struct stat status = {};
    // The queue holds what users wrote, so only the owner may read it.
    EXPECT_TRUE(stat(server.path(queue_file).c_str(), &status) == 0 && (status.st_mode & 0777) == 0600);

    for (const std::string& expected : {"long&" + long_data, std::string("empty&"), {"cmd%5F1&data 7\nmore:data\n"}}) {
        answer();  // a refusal completes a command too
        EXPECT_EQ(next(), expected);
    }
    answer();
    // An empty queue leaves no file behind.
    EXPECT_TRUE(eventually([&] { return !server.exists(queue_file); }));
    EXPECT_FALSE(peer.accept(100ms));
}

// Long enough for answered commands to be struck out in the file, and for the file to be written anew between.
TEST_F(MustTell, AfterAKillOnlyTheUnansweredCommandComesAgain) {
    // Forty entries of 2,000 bytes make a file of some 80,000.
    const auto data = [](int n) { return "n=" + std::to_string(n) + "&" + std::string(2000, 'x'); };
    std::string file = "100\n";
    for (int n = 0; n < 40; n++) file += entry("count", data(n));
    server.write("work/host_tell_2.old", file);  // as a save that was cut short may leave it
    ASSERT_TRUE(server.start());

    for (int n = 0; n < 40; n++) {
        ASSERT_EQ(next(), "count&" + data(n));
        // Command n has been received but not answered when the server is killed, so it must come
        // again, and none of those before it may.
        if (n == 3 || n == 30) {
            server.end_by(SIGKILL);
            ASSERT_TRUE(server.start());
            ASSERT_EQ(next(), "count&" + data(n));
        }
        if (n == 10) {
            // Ends our side without an answer. The command stays at the head of the queue, ahead
            // of the one that test() adds.
            shutdown(asker->fd(), SHUT_WR);
            asker->read_all();              // so the server has given this try up
            server.command("test(2,1,7)");  // stands for the retry of every five minutes
            ASSERT_EQ(next(), "count&" + data(n));
        }
        answer();
    }
    // Queued when n was 10, this one has waited behind the others and outlived the second kill.
    EXPECT_TRUE(next().starts_with("cmd%5F1&"));
    answer();
    EXPECT_TRUE(eventually([&] { return !server.exists(queue_file) && !server.exists("work/host_tell_2.old"); }));
}

// It has the command, and carries it out once it goes on.
TEST(MustTellRest, AServerThatFallsSilentGetsNoMoreCopiesForAMinute) {
    data_dir dir;
    listener peer;
    set_host_id(1);
    hosts_set({2, "a", "127.0.0.1", peer.port(), "/parlevo", ""});
    hosts_must_tell_init();
    const time_t start = time(nullptr);
    std::vector<connection> unanswered;
    // Moves the clock, queues one more command and returns the request that this brings, or
    // nothing. The connection is kept, so the server sees silence and not a close.
    const auto write_at = [&](int seconds) {
        set_clock(start + seconds);
        chan_idle();
        EXPECT_TRUE(hosts_must_tell(2, "notice", "n=" + std::to_string(seconds)));
        for (int pass = 0; pass < 5; pass++) chan_run(10);
        connection& asker = unanswered.emplace_back(peer.accept(100ms));
        return asker ? read_reply(asker).body : "";
    };
    EXPECT_EQ(write_at(10), lead + "notice&n=10");
    for (const int seconds : {20, 50, 79}) EXPECT_EQ(write_at(seconds), "") << seconds;
    // Seventy seconds after the first request the next try is made, and it brings the oldest
    // command again, not one of those queued since.
    EXPECT_EQ(write_at(80), lead + "notice&n=10");
    hosts_must_tell_free();
    chan_exit();
}

// A server that is too busy says so on a page, and so does one for which a request is too large.
TEST_F(MustTell, APageIsNoAnswerAndFilesThatCannotBeTakenAreNamedInstead) {
    // The names are form-encoded, as they stand in the request: two line breaks and then the
    // sentence.
    const std::string page = "<!DOCTYPE html>Sorry", message = "subject=Hi&message=Look&is_encrypted=",
                      named = "%0A%0AThese+files+could+not+be+delivered%3A+a%2Etxt%2C+b%2Etxt";
    server.write("work/host_file_1.dat", "ABC");
    server.write("work/host_file_3.dat", "DE");
    // Each file is given as number, name and type, after the data. Both messages share file 1, and
    // file 2 does not exist.
    server.write(queue_file, "100\n" + entry("plain", "n=1") +
                                 entry("send_message", message + "0:1|a.txt|x/y:3|b.txt|x/y") +
                                 entry("send_message", message + "1:1|a.txt|x/y:2|gone.txt|x/y"));
    ASSERT_TRUE(server.start());
    ASSERT_EQ(next(), "plain&n=1");
    // For a command without files a page means only that the server is busy, so the same command
    // is tried again later.
    answer(page);
    asker->read_all();
    server.command("test(2,1,7)");  // stands for the retry of every five minutes
    EXPECT_EQ(next(), "plain&n=1");
    answer();

    EXPECT_TRUE(contains(next(), "filename=\"b.txt\"\r\nContent-Type: x/y\r\n\r\nDE\r\n"));
    answer(page);
    // A page in answer to files has two possible reasons, so a small command is sent to tell them
    // apart.
    EXPECT_EQ(next(), "get%5Funame&");  // is it busy?
    // The small one gets a page too, so the server is busy and the files are kept for another try.
    answer(page);
    asker->read_all();
    server.command("test(2,1,7)");
    EXPECT_TRUE(contains(next(), "\r\n\r\nABC\r\n"));
    answer(page);
    EXPECT_EQ(next(), "get%5Funame&");
    // Now the small command is answered, so it was the files that could not be taken, and the
    // message goes without them.
    answer();
    EXPECT_EQ(next(), "send%5Fmessage&subject=Hi&message=Look" + named + "&is_encrypted=0");
    answer("1 ok\r\n");
    // With one file gone the message is not tried with files at all, and both are named. Nothing
    // can be added to an encrypted text, so the names go into the subject.
    EXPECT_EQ(next(), "send%5Fmessage&subject=Hi+%28These+files+could+not+be+delivered%3A+a%2Etxt%2C+gone%2Etxt%29&"
                      "message=Look&is_encrypted=1");
    answer("1 ok\r\n");
    // File 1 may go only after the second message, which names it as well.
    EXPECT_TRUE(eventually([&] { return !server.exists("work/host_file_1.dat"); }));
    EXPECT_FALSE(server.exists("work/host_file_3.dat"));
}

// Or the command that still names it would bring what somebody else has sent.
TEST(MustTellFiles, TheNumberOfALostOneGoesToNoOther) {
    data_dir dir;
    set_host_id(1);
    // Nobody listens on this port, so what is queued stays queued.
    hosts_set({2, "a", "127.0.0.1", free_port(), "/parlevo", ""});
    write_file(dir / queue_file, "100\n" + entry("send_message", "message=Old&is_encrypted=0:7|gone.txt|x/y"));
    hosts_must_tell_init();
    // Equal contents share one file, so three messages need only two, numbered 8 and 9 as the
    // queue still names 7.
    for (const char* bytes : {"AB", "AB", "CD"})
        EXPECT_TRUE(hosts_must_tell(2, "send_message", "message=New&is_encrypted=0", {{"new.txt", "x/y", bytes}}));
    EXPECT_FALSE(file_exists(dir / "work/host_file_7.dat"));
    EXPECT_EQ(read_file(dir / "work/host_file_8.dat") + read_file(dir / "work/host_file_9.dat"), "ABCD");
    hosts_must_tell_free();
    chan_exit();
}

TEST(MustTellFiles, OfNoSenderTakeAllRoomAndWhatFindsNoneIsNamedInstead) {
    data_dir dir;
    set_host_id(1);
    hosts_set({2, "a", "127.0.0.1", free_port(), "/parlevo", ""});
    hosts_must_tell_init();
    const auto send = [](char content) {
        const std::string bytes(5'000'000, content);
        EXPECT_TRUE(hosts_must_tell(2, "send_message", "message=Look&is_encrypted=0", {{"a.txt", "x/y", bytes}}));
    };
    const auto files = [&] { return count_of(read_file(dir / queue_file), "|a.txt|x/y"); };
    char content = 0;
    // Each sender tries five files of 5,000,000 bytes. The more is taken already, the fewer the
    // next one may add, yet even the fourth gets one in.
    for (const auto& [sender, kept] : {std::pair{1, 3}, {2, 2}, {3, 2}, {4, 1}}) {
        // What is queued while this lives is counted against the given caller.
        const chan_charge charge(chan_caller_at(sender));
        const int before = files();
        for (int n = 0; n < 5; n++) send(++content);
        EXPECT_EQ(files() - before, kept) << sender;
        // The first file of sender 1 again: a copy takes no more room, so it goes through even for
        // a sender who has used up his share.
        send(1);  // of which there is a copy already
        EXPECT_EQ(files() - before, kept + 1) << sender;
    }
    // Of twenty different files 8 were kept, and the other 12 messages were queued with the name
    // alone.
    EXPECT_EQ(count_of(read_file(dir / queue_file), "These+files+could+not+be+delivered%3A+a%2Etxt"), 12);
    hosts_must_tell_free();
    chan_exit();
}

TEST(MustTellLimits, TheCallerIsToldWhatWasNotQueued) {
    data_dir dir("log_warning on 1MB 2 flush");
    set_host_id(1);
    for (const int hid : {1, 2, 3}) hosts_set({hid, "a", "127.0.0.1", free_port(), "/parlevo", ""});
    // With 99 in place of 100 the file is not read, but it is left alone until a command for
    // server 3 has to be written.
    write_file(dir / "work/host_tell_3.dat", "99\n" + entry("other_version", ""));
    hosts_must_tell_init();

    EXPECT_FALSE(hosts_must_tell(1, "ourselves", ""));
    EXPECT_FALSE(hosts_must_tell(9, "unknown", ""));
    // Eight of these fill the queue exactly, so after them a single byte is too much.
    const std::string large(hosts_must_tell_max_bytes / 8, 'x');
    for (int n = 0; n < 8; n++) ASSERT_TRUE(hosts_must_tell(2, "fits", large)) << n;
    EXPECT_FALSE(hosts_must_tell(2, "too_many", "x"));
    // The mark of the format and eight commands; the refused one was not written.
    EXPECT_EQ(count_of(read_file(dir / queue_file), "\n"), 9);
    EXPECT_TRUE(
        contains(dir.log("warning"), "Too many pending remote host commands for host 2; too_many is dropped\n"));

    EXPECT_TRUE(contains(read_file(dir / "work/host_tell_3.dat"), "other_version"));
    ASSERT_EQ(mkdir((dir / "work/host_tell_3.new").c_str(), 0700), 0);  // so it cannot be written
    // What cannot be put on disk is refused and not kept in memory either, as the match below
    // finds only the later command.
    EXPECT_FALSE(hosts_must_tell(3, "refused", ""));
    ASSERT_EQ(rmdir((dir / "work/host_tell_3.new").c_str()), 0);
    EXPECT_TRUE(hosts_must_tell(3, "taken", "a=1"));
    EXPECT_EQ(match_of(read_file(dir / "work/host_tell_3.dat"), "^100\n[0-9]+(.*)\n$"), ":taken:a=1");
    hosts_must_tell_free();
    chan_exit();
}

TEST(MustTellLimits, NobodyFillsTheQueueForAllOthers) {
    data_dir dir;
    set_host_id(1);
    hosts_set({2, "a", "127.0.0.1", free_port(), "/parlevo", ""});
    hosts_must_tell_init();
    const std::string large(hosts_must_tell_max_bytes / 8, 'x');
    // In eighths of the limit: the first sender gets half of the 8, the second half of the 4 that
    // are left, and commands of no sender may use up the last 2.
    for (const auto& [sender, taken] : {std::pair{1, 4}, {2, 2}, {0, 2}}) {
        const chan_charge charge(sender ? chan_caller_at(sender) : nullptr);
        for (int n = 0; n < taken; n++) EXPECT_TRUE(hosts_must_tell(2, "fits", large)) << sender;
        EXPECT_FALSE(hosts_must_tell(2, "too_many", large)) << sender;
    }
    hosts_must_tell_free();
    chan_exit();
}

}  // namespace

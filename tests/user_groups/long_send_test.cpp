// A message to a user group that takes many turns, and what can happen between them.
#include <sys/socket.h>

#include "core/chan.h"
#include "hosts/hosts.h"
#include "messages/msg_send.h"
#include "messages/store_site.h"
#include "support/net.h"
#include "user_groups/ugroup.h"
#include "web/cmd.h"

namespace {

// Starts a delivery that cannot finish in one turn, disturbs it, and checks that the recipients
// still end up with exactly one copy. begin() builds the group and stops after the first turn; a
// test then interferes and lets the rest run with finish_turns() or umsg_finish_sends(). The reply
// arrives through a callback into answer, not over a socket. The test for large files skips
// begin() and counts the requests open to another server instead.
class LongSend : public store_site {
protected:
    static constexpr int users = 300;

    ~LongSend() override { chan_exit(); }

    // Ann writes to all others, and the first turn is over. With `and_afar` also to a user of an unknown server.
    chan& begin(bool and_afar) {
        umember_list members;
        for (int uid = bob; uid <= users; uid++) {
            if (uid > carl) add(uid, "user" + std::to_string(uid));
            members.add({1, uid, "", umember_flag::receive});
        }
        if (and_afar) members.add({2, 1, "Far", umember_flag::receive});
        // The id is taken before ugroup_add, which is then given the same one, so recipient, group
        // and member list agree.
        const umsg_recipient group{1, 1, ugroup_next_id(), "All"};
        EXPECT_TRUE(ugroup_add({.name = "All", .hid = 1, .ugid = group.uid}) && umembers_save(group.uid, members));

        chan& c = send(letter("To all", ann), {&group, 1});
        // The last member has nothing yet, which proves that the send really was stopped part way.
        EXPECT_TRUE(c.waiting && ids({}, users).empty());
        return c;
    }

    chan& send(const umessage_parameters& request, std::span<const umsg_recipient> recipients) {
        chan& c = *chan_new(chan_class::accepted);
        // The socket is connected to nobody; the channel needs a descriptor, but the outcome goes
        // to the callback.
        chan_set_socket(c, socket(AF_UNIX, SOCK_STREAM, 0));
        chan_add(c);
        cmd_deliver_messages(c, request, recipients,
                             [this](const auto&, const send_outcome& outcome) { answer = outcome.text; });
        return c;
    }

    // A last_mid of 0 would be a missed member and 2 a second copy.
    static void expect_one_copy_each(int from_uid) {
        for (int uid = from_uid; uid <= users; uid++) ASSERT_EQ(umsg_get_summary(uid).last_mid, 1) << uid;
    }

    std::string answer;
};

TEST_F(LongSend, TheTimeOutForOtherServersDoesNotCutItShort) {
    chan& c = begin(true);
    c.internal = true;  // it has no request to be read again
    wait_command_results(c.id, c.wait_arg, false, true, "No reply from remote server");
    finish_turns();
    expect_one_copy_each(bob);
    EXPECT_EQ(answer, "Far: No such host 2");
}

TEST_F(LongSend, LargeFilesGoToAFewOtherServersAtATime) {
    const listener silent_server;
    // Nothing accepts or answers on this port, so a request to host 7 stays open until the test
    // ends it.
    write_file(dir / "hosts.dat", "7 127.0.0.1 127.0.0.1 " + std::to_string(silent_server.port()) + " /parlevo \n");
    ASSERT_TRUE(hosts_load());
    const auto requests = [] {
        std::vector<chan*> open = chan_getlist();
        std::erase_if(open, [](const chan* c) { return !c->on_result || !c->is_open(); });
        return open;
    };
    const std::pair<size_t, size_t> cases[] = {{1, 7}, {5, 3}, {20, 1}};  // megabytes, and who is asked of seven
    for (const auto& [megabytes, asked] : cases) {
        umessage_parameters request = letter("All of you", ann);
        request.attachments.push_back({"a.bin", "x/y", std::string(megabytes << 20, 'x')});
        std::vector<umsg_recipient> afar;
        for (int uid = 1; uid <= 7; uid++) afar.push_back({0, 7, uid, "Far"});
        answer.clear();
        send(request, afar).internal = true;
        finish_turns();
        // At 5 MB only three of the seven are asked at once, which is 15 MB on its way; at 20 MB
        // there is still one, or nothing would ever be sent.
        EXPECT_EQ(requests().size(), asked);
        for (int n = 0; n < 7 && !requests().empty(); n++) {
            chan_end(*requests().back());
            finish_turns();
            // Each request that ends makes room for the next. With three at a time the count stays
            // 3 for n = 0 to 3, then falls to 2, 1 and 0.
            EXPECT_EQ(requests().size(), std::min<size_t>(asked, 6 - n));
        }
        EXPECT_TRUE(contains(answer, "Far: "));
    }
}

TEST_F(LongSend, ASenderWhoHasGoneKeepsHisCopy) {
    chan_close2(begin(false), {.hard = true});
    finish_turns();
    // Counting from ann takes in the sender's own copy.
    expect_one_copy_each(ann);
}

TEST_F(LongSend, AShutdownFinishesIt) {
    begin(true);
    // No finish_turns() here: this one call has to do all the remaining turns itself.
    umsg_finish_sends();
    expect_one_copy_each(ann);
}

}  // namespace

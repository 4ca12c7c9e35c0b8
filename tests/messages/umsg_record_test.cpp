// The line form of a message, in all its versions.
#include "store_site.h"

namespace {

using Record = store_site;

TEST_F(Record, EveryFieldHasItsPlaceAndComesBack) {
    const std::string line =
        "23|7|4|12|1005|2|3|4|A\\bnn|a\\cb|1,1|2,5|0,1|Su\\\\b|Bob,All|-1|6|1|1|1001|1002|60|1|0|1|8|1|9|"
        "1|-2|1|one\\r\\ntwo|sig|2|a\\b.txt|text/plain|5000000000|||0|";
    // Decoding must stop at the end of the line, whatever follows it.
    const std::optional<umsg> m = umsg_decode(line + "\r\nthe next line");
    ASSERT_TRUE(m);
    EXPECT_EQ(std::tie(m->mid, m->folder_num, m->owner_uid, m->from_hid, m->from_uid), std::tuple(7, 12, 2, 3, 4));
    EXPECT_EQ(std::tie(m->arrival_time, m->send_time, m->second_time, m->repeat), std::tuple(1005, 1001, 1002, 60));
    EXPECT_EQ(std::tie(m->from_display, m->from_username, m->subject, m->to_display, m->text, m->signature),
              std::tuple("A|nn", "a:b", "Su\\b", "Bob,All", "one\r\ntwo", "sig"));
    EXPECT_EQ(std::tie(m->real_to_hid, m->real_to_uid, m->real_to_group), std::tuple("1,1", "2,5", "0,1"));
    EXPECT_EQ(std::tie(m->priority, m->to_filter, m->reminder_mid, m->bid, m->msg_mode), std::tuple(-1, 6, 8, 9, -2));
    EXPECT_EQ(std::tie(m->reminder_of_message, m->is_sent_reminder, m->reminder_created),
              std::tuple(true, false, true));
    ASSERT_EQ(m->attachments.size(), 2u);
    EXPECT_EQ(std::tie(m->attachments[0].name, m->attachments[0].size), std::tuple("a|.txt", 5'000'000'000));
    EXPECT_EQ(umsg_encode(*m), line);
}

TEST_F(Record, OtherVersionsAreReadByTheirOwnLayout) {
    // A version 12 line has no attachment size. The 5 expected below is the length of this file,
    // found by owner 2 and message 7.
    write_file(file_user_attachment_name(bob, 7, 0), "12345");
    // In version 8 the last field is the id of a broadcast instead of a text. 1 is found here and
    // gives "To all"; 2 does not exist and gives the sentence about a deleted broadcast.
    umsg kept = {.owner_uid = broadcast_store_uid, .mid = 1, .read = 2};
    kept.text = "To all";
    ASSERT_TRUE(umsg_write_to_file(kept, broadcast_store_uid));

    const std::string no_lists = "23|7|0|0|0|2|1|3|Ann||||||", rest = "|0|0|0|0|0|0|0|";
    // Each line stands beside its version 23 form. The extra field of version 24 is dropped. An
    // empty result means that the line is refused: a version 12 line one field short, a count of
    // two attachments with just one complete, and an empty line.
    const std::pair<std::string, std::string> cases[] = {
        {"1|2|1|3|Ann|7|1|1001|0|Hi", no_lists + "|0|0|1|0|1001" + rest + "0|0|0|0|Hi||0|"},
        {"5|1|1005|2|1|3|Ann|7|Bob|0|1|1001|0|Hi",
         "23|7|1|0|1005|2|1|3|Ann||||||Bob|0|0|0|1|1001" + rest + "0|0|0|0|Hi||0|"},
        {"24" + no_lists.substr(2) + "Bob|0|0|0|0|1001" + rest + "0|0|0|0|Hi||0|a later field|",
         no_lists + "Bob|0|0|0|0|1001" + rest + "0|0|0|0|Hi||0|"},
        {"12|7|0|0|2|1|3|Ann||||Bob|1|0|0|1001|0|0|1|Hi|a.txt|text/plain",
         no_lists + "Bob|1|0|0|0|1001" + rest + "0|1|0|0|Hi||1|a.txt|text/plain|5|"},
        {"12|7|0|0|2|1|3|Ann||||Bob|0|0|0|1001|0|0|0", no_lists + "Bob|0|0|0|0|1001" + rest + "0|0|0|0|||0|"},
        {"8|7|0|0|2|1|3|Ann||||Bob|0|0|1001|1", no_lists + "Bob|0|0|0|0|1001" + rest + "1|0|0|0|To all||0|"},
        {"8|7|0|0|2|1|3|Ann||||Bob|0|0|1001|2",
         no_lists + "Bob|0|0|0|0|1001" + rest +
             "2|0|0|0|This used to be a broadcast message, but it has been deleted||0|"},
        {"12|7|0|0|2|1|3|Ann||||Bob|0|0|0|1001|0|0", ""},
        {no_lists + "Bob|0|0|0|0|1001" + rest + "0|0|0|0|Hi||2|a|b|1|c|", ""},
        {"", ""},
    };
    for (const auto& [line, rewritten] : cases) {
        const std::optional<umsg> message = umsg_decode(line);
        EXPECT_EQ(message ? umsg_encode(*message) : "", rewritten) << line;
    }
}

TEST_F(Record, AnIdFilterFindsTheIdWhereverItsVersionKeepsIt) {
    // Version 1 has the owner, 2, where version 23 has the message id; its own id, 7, is the sixth
    // field. Asking for 2 must therefore fail, while 0 accepts any id.
    for (const std::string& line : {std::string("1|2|1|3|Ann|7|1|1001|0|Hi"), umsg_encode({.mid = 7})}) {
        EXPECT_TRUE(umsg_decode_want(line, 7) && umsg_decode_want(line, 0));
        EXPECT_FALSE(umsg_decode_want(line, 2));
        // Despite the name, an equal id is accepted: 7 passes for 7.
        EXPECT_TRUE(umsg_decode_want_greater(line, 7));
        EXPECT_FALSE(umsg_decode_want_greater(line, 8));
        EXPECT_TRUE(umsg_decode_want_list(line, id_list{3, 7}));
        EXPECT_FALSE(umsg_decode_want_list(line, id_list{2, 8}));
    }
}

}  // namespace

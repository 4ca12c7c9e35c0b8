/*
 * Checks how articles are stored: an index file of fixed records and a text file for each bucket
 * of a hundred numbers, and the cache and searches on top of them. The tests post through
 * item_site and then either read the files byte by byte or reopen the store and read them back.
 * Some write a file themselves, in an older, unknown or damaged form, to see what the store makes
 * of it. The layout numbers, a head of 36 bytes and records of 448, recur throughout.
 */
#include "discussions/item_find.h"
#include "discussions/item_site.h"

namespace {

using ItemStore = item_site;

TEST_F(ItemStore, EveryFieldLiesAtItsOffset) {
    // Most numbers equal the offset at which they must lie, so two swapped fields show at once.
    const idx_item full{.number = 4,
                        .alias = 8,
                        .flags = 1,
                        .date = 12,
                        .from = "Ann",
                        .subject = "Hi",
                        .message_id = "<a@b>",
                        .poster_name = "Annie",
                        .from_hid = 36,
                        .from_uid = 40,
                        .to_hid = 44,
                        .to_uid = 48,
                        .reply_to = 16,
                        .original = 20,
                        .thread_id = 276,
                        .next = 280,
                        .prev = 284,
                        .length = 24,
                        .offset = 28,
                        .lines = 288,
                        .is_encrypted = true,
                        .fids = {320, 324},
                        .attach_bytes = 292,
                        .files_withheld = true,
                        .ratings = {296, 300, 304, 308, 312}};
    std::string bytes = idx_item_encode(full);
    ASSERT_EQ(bytes.size(), 448u);
    for (const int offset :
         {4, 8, 12, 16, 20, 24, 28, 36, 40, 44, 48, 276, 280, 284, 288, 292, 296, 300, 304, 308, 312, 320, 324})
        EXPECT_EQ(int_at(bytes, offset), offset);
    // 0x65 is the letter e that a live record begins with, and 316 holds how many fids follow from
    // 320 on.
    for (const auto& [offset, value] : {std::pair{0, 0x65010000}, {52, 1}, {316, 2}, {440, 1}, {444, 0}})
        EXPECT_EQ(int_at(bytes, offset), value) << offset;
    // Sender, subject and message id share one field with tabs between them, which is why none of
    // them may contain a tab.
    EXPECT_STREQ(&bytes[56], "Ann\tHi\t<a@b>");
    EXPECT_STREQ(&bytes[360], "Annie");
    EXPECT_EQ(idx_item_decode(bytes), full);

    // With a count of 0 the decoder falls back on the single number at 32.
    put_be32(&bytes[316], 0);
    put_be32(&bytes[32], 7);  // from before there were lists of files
    EXPECT_EQ(idx_item_decode(bytes).fids, number_list{7});
    // A senseless count is cut to 10, the most that fit between 320 and the poster's name at 360.
    EXPECT_EQ(idx_item_decode("e" + std::string(447, '\x7F')).fids.size(), 10u);
    EXPECT_FALSE(item_is_live(idx_item_decode("f" + bytes.substr(1))));
}

TEST_F(ItemStore, APostAndItsReplyLieInTheirBuckets) {
    put(open, "From: Bob\r\nSubject: Hi\r\n\r\nabc");
    reply(1);
    const std::string index = read_file(file_item_idx(open, 100)), texts = read_file(file_item_itm(open, 100));
    // Three records for two articles, as number 0 has a place in the first bucket but is not used.
    ASSERT_EQ(index.size(), 36u + 3 * 448);
    EXPECT_EQ((number_list{int_at(index, 0), int_at(index, 4), int_at(index, 8), int_at(index, 12)}),
              (number_list{103, 448, 2, int(now)}));
    // The text has lost its CRs and gained a last newline, so it is 27 bytes and a NUL. With a
    // head of 28 and a tail of 5 the entry takes 61. The size is passed because the literal
    // contains a NUL.
    EXPECT_EQ(texts.substr(0, 61),
              std::string("#item        1 len       28\nFrom: Bob\nSubject: Hi\n\nabc\n\0#end\n", 61));
    EXPECT_EQ(item(1).length, 61);
    EXPECT_EQ(item(2).offset, 61);

    while (group().max < 100) post(open);
    // Article 100 is the first of the second bucket and has no empty record before it.
    EXPECT_EQ(read_file(file_item_idx(open, 101)).size(), 36u + 448);
    reopen();
    EXPECT_EQ((number_list{group().min, group().max, group().tot}), (number_list{1, 100, 100}));
    EXPECT_EQ(item_get(open, 1), "From: Bob\nSubject: Hi\n\nabc\n");
    for (const int n : {-1, 0, 101, INT32_MAX}) EXPECT_FALSE(idx_read_item2(open, n) || item_get(open, n)) << n;
}

TEST_F(ItemStore, TheCacheKeepsToItsSizeAndFollowsEveryWrite) {
    set("group_index_memory_cache 100 KB");
    // The numbers alternate between two groups, 300 articles each, so both compete for the cache.
    // The read stays within what has been posted: at n = 5 it asks for article 2 of 2, and only n
    // = 1 comes too early.
    for (int n = 1; n <= 600; n++) {
        put(1 + n % 2, "Subject: " + std::to_string(n) + "\n\n", {.reply_to = n / 4, .is_article = true});
        ASSERT_TRUE(idx_read_item(open, 1 + n / 5) || n < 2);
    }
    std::vector<idx_item> cached;
    for (int n = 1; n <= 300; n++) cached.push_back(item(n));
    idx_cache_log(emsg2);
    // 100 KB hold 228 records of 448 bytes. If the log line is missing, 999 makes the check fail.
    EXPECT_LE(std::stoi(match_of(dir.log("error"), "for up to ([0-9]+) items").value_or("999")), 230);
    reopen();
    // Read straight from disk, each record must equal what the cache gave before.
    for (int n = 300; n >= 1; n--) EXPECT_EQ(idx_read_item_no_cache(open, n), cached[n - 1]) << n;
}

TEST_F(ItemStore, OlderIndexFilesAreConvertedAndUnknownOnesKept) {
    post(open);
    // Skips the head and the empty record 0 to get the record of article 1.
    const std::string path = file_item_idx(open, 100), record = read_file(path).substr(36 + 448);
    const auto with_file = [&](const std::string& bytes) {
        write_file(path, bytes);
        reopen();
        return idx_read_item(open, 1).value_or(idx_item()).subject;
    };
    // Moves the clock so that the time in the head shows when the conversion took place.
    pass(50);
    // The older records are 360 bytes long and agree with the first 360 of today's, so a cut
    // record serves as one.
    EXPECT_EQ(with_file(record_head({102, 360, 1}) + std::string(360, '\0') + record.substr(0, 360)), "Hello");
    EXPECT_EQ(read_file(path).size(), 36u + 2 * 448);
    EXPECT_EQ(idx_get_header(open, 100), (idx_header{1, now}));

    // A higher version is neither read nor written: the post is refused and the file keeps its
    // bytes.
    const std::string unknown = record_head({104, 448, 1, 0, 0, 0, 0, 0, 0}) + record + record;
    EXPECT_EQ(with_file(unknown), "");
    EXPECT_FALSE(item_put_tof(open, "text", by(bob)));
    EXPECT_EQ(read_file(path), unknown);

    // The version is known but the record size is not. This file is set aside as _old, and the
    // next post starts a new one without reusing number 1.
    const std::string longer = record_head({103, 500, 1, 0, 0, 0, 0, 0, 0}) + std::string(1000, 'e');
    EXPECT_EQ(with_file(longer), "");
    EXPECT_EQ(post(open), 2);
    EXPECT_EQ(read_file(path + "_old"), longer);
}

TEST_F(ItemStore, ADamagedTextIsReportedAndNeverHandedOut) {
    post(open);
    const std::string path = file_item_itm(open, 100), whole = read_file(path);
    // The false length has as many digits as the true one, so the head keeps its width. The last
    // case ends 12 bytes into the text, after the head of 28.
    const std::pair<std::string, const char*> cases[] = {
        {"X" + whole.substr(1), "Head of item corrupt"},
        {str_replace(whole, "len       3", "len 9999993"), "Head of item corrupt"},
        {str_replace(whole, "#end", "#xnd"), "Tail of item corrupt (#xnd\n) (23 78 6e 64 a )"},
        {whole.substr(0, 40), "Can't read item 1:1"},
    };
    for (const auto& [bytes, reason] : cases) {
        write_file(path, bytes);
        EXPECT_FALSE(item_get(open, 1));
        EXPECT_PRED2(contains, item_err(), reason);
    }
}

TEST_F(ItemStore, AnEditKeepsItsPlaceWhenItFits) {
    put(open, "From: Bob\nSubject: Old\n\n" + std::string(95'000, 'x'));
    post(open);
    // 24 bytes of headers, the 95,000 letters and the newline that was added.
    EXPECT_EQ(item_get(open, 1).value_or("").size(), 95'025u);
    ASSERT_TRUE(item_rewrite(open, 1, "From: Bob\r\nSubject: New\r\n\r\none\r\ntwo"));
    EXPECT_EQ(item(1).offset, 0);
    EXPECT_EQ(item(1).subject, "New");
    EXPECT_EQ(item(1).lines, 2);
    // Longer than the text it replaces, though far shorter than the first one. The room it may use
    // is that of the latest text, so it moves behind article 2.
    ASSERT_TRUE(item_rewrite(open, 1, "From: Bob\nSubject: New\n\nmuch longer than before\n"));
    EXPECT_GT(item(1).offset, item(2).offset);
    EXPECT_EQ(item_body(item_get(open, 1).value_or("")), "much longer than before\n");
    EXPECT_EQ(item_body(item_get(open, 2).value_or("")), "text\n");
    EXPECT_FALSE(item_rewrite(open, 3, "text"));
    EXPECT_EQ(item_err(), "Article already deleted");

    // Headers alone in the chat room live in the index only: the offset is -1, and an edit must
    // not create a text file either.
    put(room, "From: Bob\nSubject: helo\n\n", {});
    ASSERT_TRUE(item_rewrite(room, 1, "From: Bob\nSubject: hello\n\n"));
    EXPECT_EQ(item(1, room).subject, "hello");
    EXPECT_EQ(item(1, room).offset, -1);
    EXPECT_FALSE(file_exists(file_item_itm(room, 100)));
}

TEST_F(ItemStore, HeadersAreReadOnlyFromTheHead) {
    const std::string mid = "<" + std::string(38, 'm') + ">";
    // Header names match in any case and the later Subject wins. Date-Sent must not be taken for
    // Date, nor the lines after the blank one for headers.
    put(open,
        "FROM: " + std::string(120, 'f') + "\nSubject: first\nsubject: a\tb" + std::string(220, 's') +
            "\nMessage-ID: " + mid +
            "\nDate-Sent: no\nDate:  Mon, 5 Jan 2004 09:05:03 GMT\nX-List: one,\n two\nReply: 7\n\nFrom: body\nLate: 1\n");
    EXPECT_EQ(item(1).from.size(), 100u);
    // Sender, subject and id share the 220 bytes from 56 to 276. With 100 for the sender and 40
    // for the id, the subject is cut to 76 so that the id stays whole.
    EXPECT_EQ(item(1).subject, "a b" + std::string(73, 's'));
    EXPECT_EQ(item(1).message_id, mid);
    EXPECT_EQ(item(1).date, jan_5_2004);
    EXPECT_EQ(item(1).reply_to, 7);
    EXPECT_EQ(item_get_header(open, 1, "date"), "Mon, 5 Jan 2004 09:05:03 GMT");
    EXPECT_FALSE(item_get_header(open, 1, "Late:"));

    put(open, "Subject: old\n folded\nX-List: one,\n two\n\nbody");
    const item_header replacement[] = {{"subject", "new\r\nBcc: eve"}};
    // The line break in the new value becomes two spaces, so it cannot add a header of its own.
    // The folded part of the old subject goes with it, while the other folded header stays.
    EXPECT_EQ(item_get_headers_and_replace(open, 2, replacement), "Subject: new  Bcc: eve\r\nX-List: one,\r\n two\r\n");
}

TEST_F(ItemStore, ItemsAreFoundByIdSubjectAndParent) {
    // Subjects repeat after a hundred, so "Topic 7" belongs to articles 7 and 107.
    for (int n = 1; n <= 150; n++)
        put(open, "Subject: Topic " + std::to_string(n % 100) + "\nMessage-ID: <M" + std::to_string(n) + "@far>\n\n");
    reopen();
    EXPECT_EQ(item_find_mid(open, "<m99@FAR>"), 99);
    // A leading "re:" is dropped in any case and the latest match wins, but the rest of the
    // subject must match in case, as the next check shows.
    EXPECT_EQ(item_find_subject(open, "re: Topic 7"), 107);
    EXPECT_EQ(item_find_subject(open, "topic 7"), -1);

    // What changes after the first search is seen by the next.
    put(open, "Subject: RE:Topic 7\nMessage-ID: <new@far>\n\n", by(bob, 7));
    reply(7);
    // The new text has no Message-ID, so the old id must no longer lead to article 99.
    ASSERT_TRUE(item_rewrite(open, 99, "Subject: Changed\n\n"));
    EXPECT_EQ(item_find_mid(open, "<new@far>"), 151);
    EXPECT_EQ(item_find_subject(open, "Topic 7"), 151);
    EXPECT_EQ(item_find_mid(open, "<M99@far>"), -1);
    EXPECT_EQ(item_find_subject(open, "Changed"), 99);
    EXPECT_EQ(item_get_replies_to(open, 7, 10), (number_list{151, 152}));
    ASSERT_TRUE(group_setmin(open, 100));
    EXPECT_EQ(item_find_mid(open, "<M5@far>"), -1);
    EXPECT_EQ(item_find_mid(open, "<M105@far>"), 105);

    EXPECT_EQ(item_get_mid(open, 152), "<1_1_152@test.example>");
    // An id of the server's own form is taken apart, not looked up, so it yields 999 although
    // there is no such article.
    EXPECT_EQ(item_find_mid(open, "<1_1_999@test.example>"), 999);
    for (const char* other :
         {"<2_1_5@test.example>", "<1_1_5@TEST.example>", "<1_1_0@test.example>", "<1_1@test.example>", "<>", ""})
        EXPECT_FALSE(item_parse_mid(other)) << other;
}

}  // namespace

// Items and their index in the real server, with the real indexer beside it.
#include <csignal>
#include <filesystem>
#include <thread>

#include "base/dlib.h"
#include "base/safe.h"
#include "mail_news/mail_site.h"

namespace {

struct search_site : mail_site {
    explicit search_site(const std::string& settings = "", long disk_kb = 0)
        : mail_site("fts_enabled true\n" + settings, disk_kb) {}

    // The pid comes from whoever holds the lock on fwriter.now, so a replaced indexer shows up as
    // a different pid, and the tests take 0 to mean that none is running.
    pid_t indexer() const { return lib_process_lock_holder(server.path("fts/fwriter.now")); }
    // Goes by command lines and not by the lock, so a second indexer that failed to get the lock
    // is counted too.
    long indexers() const {
        return std::ranges::count_if(server.processes(), [](pid_t each) {
            return contains(read_file("/proc/" + std::to_string(each) + "/cmdline"), "parlevofts");
        });
    }
    // The query goes into the URL as it stands: callers write + for a space and %26 for an
    // ampersand, and may append further parameters. It counts the rows of one page only, and
    // leaves that page in user.last for further checks.
    static int rows(test_user& user, const std::string& query) {
        return count_of(user.get("cmd=ft_search&search_string=" + query).body, "cmd=group_item&");
    }
};

TEST(SearchServer, EachFindsWhatHeMayReadAndAnAdministratorDeletesIt) {
    search_site site("fts_page_size 2");
    write_groups(site.server.dir(),
                 {news_group(1, "local.test Tests"), news_group(2, "local.inner Inner", {group_flag::isprivate})});
    write_members(site.server.dir(), 2, {{.hid = 1, .uid = 2, .can_post = true, .subscribed = true}});
    test_user carl(site.server, "carl");
    ASSERT_TRUE(site.start() && site.ann.join() && site.bob.join() && carl.join());
    line_talk bob = site.reader(&site.bob);
    // The markup in this subject is there for the check below that the result page escapes it.
    EXPECT_HAS(bob.post(article("A <b>quagmire</b>", "", "One & all")), "240");
    EXPECT_HAS(bob.post(article("Plans", "", "A quagmire, again", "local.inner")), "240");
    EXPECT_HAS(bob.post(article("More", "", "all of it")), "240");

    // Indexing runs beside the server, so a 240 does not mean that an article can be found yet.
    // This waits for the one posted last, after which the earlier two are expected without
    // waiting.
    ASSERT_TRUE(eventually([&] { return site.rows(site.bob, "more") == 1; })) << site.bob.last.body;
    EXPECT_EQ(site.rows(site.bob, "quagmire"), 2);
    EXPECT_EQ(site.rows(carl, "quagmire"), 1);
    EXPECT_HAS(carl.last.body, "A &lt;b&gt;quagmire");
    // The total counts what Carl may read, so it does not give away that the private group has a
    // match as well.
    EXPECT_HAS(carl.last.body, "1 to 1 of 1<");
    EXPECT_LACKS(carl.last.body, "c_del_1");
    // One article has the word in its subject, the other in its body and in the private group. An
    // unknown match_type finds nothing, a fragment such as "uagmir" needs match_partial_words, a
    // range from 2001 to 2002 excludes articles posted now while one without an end includes them,
    // and a negative start counts as the beginning.
    const std::pair<const char*, int> cases[] = {{"quagmire&match_type=1", 1},
                                                 {"quagmire&match_type=7", 0},
                                                 {"quagmire+again&match_all=on", 1},
                                                 {"uagmir", 0},
                                                 {"uagmir&match_partial_words=on", 2},
                                                 {"quagmire&match_groups=Inn*", 1},
                                                 {"quagmire&f_time=1", 2},
                                                 {"quagmire&date_radio=b&f_year=2001&t_year=2002", 0},
                                                 {"quagmire&date_radio=b&f_year=2001", 2},
                                                 {"quagmire&from=-5", 2}};
    for (const auto& [query, expected] : cases) EXPECT_EQ(site.rows(site.bob, query), expected) << query;

    // Without match_all one word is enough, so all three articles match, and the page size of 2
    // leaves the third for the next page. The encoded ampersand has to survive in the link to that
    // page.
    EXPECT_EQ(site.rows(site.ann, "quagmire+%26+all"), 2);
    const std::string next = match_of(site.ann.last.body, "href=\"([^\"]*)\" rel=\"next\"").value_or("");
    EXPECT_HAS(site.ann.visit(next.substr(next.find("/parlevo"))).body, "3 to 3 of 3<");
    // 2_1 is article 1 of group 2, the one called "Plans". The search string goes along, so the
    // answer is the same search with one match left.
    const std::string after =
        site.ann.send("cmd_delete_multi2", {{"c_i_1", "on"}, {"c_del_1", "2_1"}, {"search_string", "quagmire"}}).body;
    EXPECT_HAS(after, "Successfully deleted 1 articles");
    EXPECT_HAS(after, "1 to 1 of 1<");

    // Taken before the stop, since afterwards nobody holds the lock that the pid is read from.
    const pid_t indexer = site.indexer();
    EXPECT_EQ(site.server.stop(), 0);
    // Checked without waiting: stop() may return only when the indexer is gone and its files are
    // removed.
    EXPECT_FALSE(process_alive(indexer) || site.server.exists("fts/fwriter.active") ||
                 site.server.exists("fts/fwriter.exit"));
    EXPECT_LACKS(site.server.read("log/error.log"), "ERROR");
}

TEST(SearchServer, ADetachedServerIndexesAnewAndComesBackAfterAKill) {
    search_site site("error_auto_restart true");
    // The group's record has to count the article, because its files are written by hand below and
    // not by a post.
    gdat group = news_group(1, "local.test Tests");
    group.min = group.max = group.tot = 1;
    write_groups(site.server.dir(), {group});
    // Nine bytes and then lines of 70 until 95,000 is reached: 1,358 lines, which makes 95,069
    // bytes.
    std::string body = "quagmire\n";
    while (body.size() < 95'000) body += std::string(69, 'x') + "\n";
    // The closing NUL belongs to the stored text and is counted in the length given in the entry's
    // head.
    const std::string text = "From: Sue\nSubject: Large\n\n" + body + '\0';
    const std::string entry = str_format("#item %8d len %8d\n", 1, int(text.size())) + text + "#end\n";
    site.server.write("items/1/i_100.itm", entry);
    // A head of nine numbers, an empty record for the unused number 0, then the record of article
    // 1. Its length is that of the whole entry with head and tail, not of the text alone.
    site.server.write(
        "items/1/i_100.idx",
        record_head({103, 448, 1, INT32_MAX, 0, 0, 0, 0, 0}) + std::string(448, '\0') +
            idx_item_encode(
                {.number = 1, .date = time(nullptr), .from = "Sue", .subject = "Large", .length = int(entry.size())}));

    // Run without arguments, the program returns while the server goes on by itself, so the test
    // must wait for both the indexer's lock and the news port.
    ASSERT_EQ(site.server.tool({}).status, 0);
    ASSERT_TRUE(eventually([&] { return site.indexer() != 0 && connection::to(site.nntp_port); }) && site.ann.join());
    EXPECT_TRUE(site.fetch("BODY 1") == body);
    // The article never passed through a post, so the indexer has not heard of it until everything
    // is indexed anew.
    EXPECT_EQ(site.rows(site.ann, "quagmire"), 0);

    const pid_t first = site.indexer();
    EXPECT_HAS(site.server.tool({"-cmd", "cmd_fts_index_all"}).output, "Starting full text search indexing now");
    const pid_t second = site.indexer();
    // The command answers only after the new indexer has taken over the lock, so no wait is needed
    // here.
    EXPECT_TRUE(second != 0 && second != first);
    EXPECT_EQ(site.indexers(), 1);
    EXPECT_TRUE(eventually([&] { return site.rows(site.ann, "quagmire") == 1; }));

    // The indexer outlives it, and must keep neither its lock nor its ports.
    kill(site.server.pid_on_file(), SIGKILL);
    // Waits for an indexer other than the second one as well as for a page, since an old indexer
    // that kept the lock would otherwise pass for a new one.
    ASSERT_TRUE(eventually(
        [&] { return site.indexer() != 0 && site.indexer() != second && site.server.get("/").status == 200; }, 90s));
    EXPECT_EQ(site.indexers(), 1);
    EXPECT_TRUE(site.server.exists("log/crash") && !std::filesystem::is_empty(site.server.path("log/crash")));
    EXPECT_EQ(site.server.tool({"-stop"}).status, 0);
    EXPECT_TRUE(eventually([&] { return site.server.processes().empty(); }));
}

TEST(SearchServer, AnIndexerThatEndsIsStartedAgainAndAnInterruptedReindexGoesOn) {
    search_site site;
    ASSERT_TRUE(site.start() && site.ann.join());
    kill(site.indexer(), SIGKILL);
    // Posted while the indexer is dead: the article must be kept for the one that is started next.
    EXPECT_HAS(site.reader().post(article("Quagmire")), "240");
    EXPECT_TRUE(site.server.wait_for("log/error.log", "The fts writer has ended"));
    EXPECT_TRUE(eventually([&] { return site.rows(site.ann, "quagmire") == 1; }));

    EXPECT_EQ(site.server.stop(), 0);
    std::filesystem::remove_all(site.server.path("fts"));
    // With the index gone, this file alone tells the server that a reindex was under way and had
    // got nowhere yet. It disappears once the work is done.
    site.server.write("fts/reindex.upto", "0 0\n");
    ASSERT_TRUE(site.start() && site.ann.login());
    EXPECT_TRUE(eventually([&] { return site.rows(site.ann, "quagmire") == 1; }));
    EXPECT_FALSE(site.server.exists("fts/reindex.upto"));

    const pid_t indexer = site.indexer();
    site.server.crash();
    EXPECT_TRUE(eventually([&] { return !process_alive(indexer); }));
}

TEST(SearchServer, FindsAnArticleThatCouldNotBeQueuedAtFirst) {
    search_site site;
    ASSERT_TRUE(site.start() && site.ann.join());
    // A directory under the name of the file makes opening it for writing fail, whatever rights
    // the test runs with.
    std::filesystem::create_directory(site.server.path("fts/add.tmp"));  // refuses a record, as a full disk does
    EXPECT_HAS(site.reader().post(article("Quagmire")), "240");
    std::filesystem::remove(site.server.path("fts/add.tmp"));
    EXPECT_TRUE(eventually([&] { return site.rows(site.ann, "quagmire") == 1; }));
}

TEST(SearchServer, SaysSoWhenItIsOffOrTheIndexerIsMissing) {
    search_site site;
    // Removed before the start, which must succeed all the same and only log the failure.
    std::filesystem::remove(site.server.path("parlevofts"));
    ASSERT_TRUE(site.start() && site.ann.join());
    EXPECT_HAS(site.server.read("log/error.log"), "Could not fts spawn");
    EXPECT_HAS(site.server.command("cmd_fts_index_all"), "could not be restarted");
    site.server.set("fts_enabled false");
    ASSERT_TRUE(site.server.reload());
    EXPECT_HAS(site.ann.get("cmd=ft_search").body, "Full Text Searching is not enabled on this server");
    EXPECT_HAS(site.server.command("cmd_fts_index_all"), "not enabled");
}

// ---- Nothing that was answered as posted is lost

struct poster {
    // Only numbers whose post got a 240, in ascending order. A refused number is used up too, so
    // it leaves a gap here and is never posted twice.
    std::vector<int> answered;
    int next = 1;

    // The text follows from the number alone, so it can be computed again for the comparison.
    // Number 25 gives 925 % 900 = 25 letters x, and its first word "w25" can be searched for.
    static std::string body_of(int id) {
        return "w" + std::to_string(id) + " " + std::string(id * 37 % 900, 'x') + " end\n";
    }

    // Until the server refuses one, or goes.
    std::string post_some(const mail_site& site, size_t count) {
        line_talk talk = site.reader();
        // The number is added in the loop's last part, which runs only after a 240; any other
        // reply returns before it.
        for (const size_t end = answered.size() + count; answered.size() < end; answered.push_back(next - 1)) {
            const int id = next++;
            const std::string text = article(std::to_string(id), "", std::string(str_trim(body_of(id))));
            if (std::string reply = talk.post(text); !reply.starts_with("240")) return reply;
        }
        return "";
    }

    void expect_all_once(const mail_site& site) const {
        line_talk talk = site.reader();
        talk.say("GROUP local.test");
        std::vector<int> stored;
        for (const std::string& line : line_split(talk.fetch("XOVER 1-"))) {
            const lines fields = str_fields(line, '\t');
            stored.push_back(std::stoi(fields.at(1)));
            ASSERT_EQ(talk.fetch("BODY " + fields[0]), body_of(stored.back()));
        }
        // Looks for a neighbour that is not greater than the one before it, so 4 5 5 fails as a
        // duplicate and 5 4 as disorder.
        EXPECT_TRUE(std::ranges::adjacent_find(stored, std::greater_equal()) == stored.end());
        // Needs both lists sorted. More may be stored than was answered, as a kill can fall
        // between the storing and the reply.
        EXPECT_TRUE(std::ranges::includes(stored, answered));
        EXPECT_EQ(site.group().tot, std::ssize(stored));
    }
};

// PARLEVO_KILLS=40 makes it about 10,000 posts.
TEST(ItemServer, KilledWhilePostingItKeepsEveryArticleThatItAnswered) {
    search_site site;
    poster posts;
    const int kills = getenv("PARLEVO_KILLS") ? atoi(getenv("PARLEVO_KILLS")) : 3;
    for (int round = 0; round < kills; round++) {
        ASSERT_TRUE(site.start());
        ASSERT_EQ(posts.post_some(site, 250), "");
        // The delay grows by 777 microseconds a round, 3 ms and then 3.777 ms, so that the kills
        // fall at different points of a post. In odd rounds the indexer dies first.
        std::jthread killer([&] {
            std::this_thread::sleep_for(3ms + round * 777us);
            if (round % 2 == 1) kill(site.indexer(), SIGKILL);
            kill(site.server.pid(), SIGKILL);
        });
        // Far more than fit in before the kill, so the loop ends because the server goes.
        posts.post_some(site, 100'000);
        site.server.wait();
    }
    ASSERT_TRUE(site.start() && site.ann.join());
    posts.expect_all_once(site);
    ASSERT_TRUE(eventually([&] { return site.rows(site.ann, "w" + std::to_string(posts.answered.back())) == 1; }));
    // Every seventh number is enough here. Words match whole, so "w12" does not find "w123".
    for (size_t i = 0; i < posts.answered.size(); i += 7)
        EXPECT_EQ(site.rows(site.ann, "w" + std::to_string(posts.answered[i])), 1);
}

TEST(ItemServer, AFullDiskRefusesPostsAndLosesNone) {
    mail_site site("min_free_disk_space 0", 16'000);
    if (!site.server.disk().mounted()) GTEST_SKIP();
    ASSERT_TRUE(site.start());
    poster posts;
    for (int pages = 0; pages < 8; pages++) {
        site.server.disk().fill(pages * 4096);
        // 441 is the news reply for a failed post. Each round fills the disk with another amount,
        // from 0 to 28,672, so that space runs out at different points.
        EXPECT_HAS(posts.post_some(site, 100'000), "441");
        site.server.disk().free_ballast();
        // Posting must work again as soon as there is room, whatever the refused post had begun to
        // write.
        ASSERT_EQ(posts.post_some(site, 13), "");
    }
    posts.expect_all_once(site);
    // Stricter than after a kill: here each post got its reply, so no refused article may have
    // been stored.
    EXPECT_EQ(site.group().tot, std::ssize(posts.answered));
}

}  // namespace

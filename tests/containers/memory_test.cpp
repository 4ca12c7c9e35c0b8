// The debug allocator, the register of open files, and what is built on them: regions, pools and dbuf.
#include <fcntl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <cstring>

#include <gtest/gtest.h>

#include "base/dfile.h"
#include "base/emsg.h"
#include "containers/dbuf.h"
#include "containers/dmalloc.h"
#include "containers/qmalloc.h"
#include "containers/zmalloc.h"
#include "core/kalto_alert.h"
#include "support/scratch.h"

namespace {

struct Memory : testing::Test {
    Memory() { lib_set_main_thread(); }
};

std::string console_of(auto action) {
    testing::internal::CaptureStdout();
    action();
    return testing::internal::GetCapturedStdout();
}

// For the child of a death test, which must keep books and whose last words are looked for on stderr.
void become_the_server() {
    lib_set_main_thread();
    dmalloc_handle_new(kalto_did_malloc_fail);
    dup2(STDERR_FILENO, STDOUT_FILENO);
    std::signal(SIGSEGV, SIG_DFL);
    const rlimit no_core{};
    setrlimit(RLIMIT_CORE, &no_core);
}

char* bytes(void* block) {
    return static_cast<char*>(block);
}

}  // namespace

TEST_F(Memory, TheBooksFollowEveryBlockAndNameWhatIsLeft) {
    void* nothing = d_malloc(0);
    char* text = bytes(d_realloc(d_strdup("abc"), 100'000));
    EXPECT_STREQ(text, "abc");
    EXPECT_EQ(dmalloc_tot_allocated(), 16 + 100'016);
    EXPECT_EQ(d_strdup(""), d_strdup(""));
    for (void* block : {nothing, static_cast<void*>(text), static_cast<void*>(d_strdup(""))}) d_free(block);
    EXPECT_EQ(dmalloc_peak_allocated(), 16 + 100'016);
    EXPECT_TRUE(contains(console_of(d_check), "All memory correctly freed"));

    void* unterminated = std::memcpy(d_malloc(2), "hi", 2);
    const std::string origin = "memory_test.cpp:" + std::to_string(__LINE__ - 1);
    const std::string report = console_of(d_check);
    EXPECT_TRUE(contains(report, origin + " (guardinghi)\n")) << report;
    EXPECT_TRUE(contains(report, "18 bytes of unfreed memory remains over 1 blocks")) << report;
    d_free(unterminated);
}

TEST_F(Memory, AbsurdSizesAndForeignBlocksAreRefused) {
    char foreign[32];
    const std::string said = console_of([&] {
        EXPECT_FALSE(d_malloc(-1));
        EXPECT_FALSE(d_malloc(104'857'601));
        EXPECT_FALSE(d_realloc(foreign + 16, 8));
    });
    for (auto words : {"called malloc(-1) !!!", "rejecting malloc(104857601)!!!", "on invalid pointer"})
        EXPECT_TRUE(contains(said, words)) << said;
    EXPECT_EQ(dmalloc_num_blocks(), 0);
}

TEST_F(Memory, MisuseEndsTheProgramWithItsOrigin) {
    char* text = d_strdup("abc");
    const testing::KilledBySignal aborts(SIGABRT);
    EXPECT_EXIT(
        (become_the_server(), text[3] = 'd', text[4] = '!', d_free(text)), aborts,
        R"(Overwritten guard memory .* \(4 bytes\) .*memory_test.cpp:[0-9]+ \[guarding\] \[!uarding\] \(abcd\))");
    EXPECT_EXIT((become_the_server(), text[-1] = '!', dmalloc_guard_check()), aborts, R"(\[guardin!\] \[guarding\])");
    EXPECT_EXIT((become_the_server(), d_free(text), d_free(text)), aborts, "Invalid free for pointer");
    d_free(text);
}

TEST_F(Memory, GoingOverTheCapCrashesAndLeavesItsMarker) {
    scratch_dir data;
    write_file(data / "work/keep", "");
    dmalloc_set_max_allow_allocated(1'000'000);
    void* all_there_is = d_realloc(d_malloc(900'000), 1'000'000 - 16);
    EXPECT_EXIT((become_the_server(), chdir(data.path().c_str()) == 0 && d_malloc(1234)),
                testing::KilledBySignal(SIGSEGV),
                R"(intentionally failing malloc\(1,234 bytes\).*using 1,000,000 bytes of memory over 1 blocks)");
    EXPECT_TRUE(file_exists(data / "work/did.mallocfail"));
    d_free(all_there_is);
}

TEST_F(Memory, AFullListIsSwitchedOffForGoodAndTheProgramGoesOn) {
    std::vector<void*> blocks(30'000);
    for (void*& block : blocks) block = d_malloc(1);
    EXPECT_TRUE(d_malloc_list_using());
    EXPECT_TRUE(contains(console_of([&] { blocks.push_back(d_malloc(1)); }), "DMalloc failed"));
    EXPECT_TRUE(contains(console_of([] { dmalloc_use_list(true); }), "must restart server"));
    EXPECT_EQ(dmalloc_tot_allocated(), -1);
    for (void* block : blocks) d_free(block);
    EXPECT_EQ(dmalloc_num_blocks(), 0);
}

TEST_F(Memory, TheRegisterComplainsAboutOpenFilesButHindersNothing) {
    scratch_dir dir;
    FILE* first = my_fopen(dir / "a", "w");
    FILE* second = nullptr;
    EXPECT_TRUE(fcntl(fileno(first), F_GETFD) & FD_CLOEXEC);
    EXPECT_TRUE(contains(console_of([&] { second = my_fopen(dir / "a", "r"); }), "already opened in {"));
    EXPECT_EQ(my_fclose(first), 0);
    EXPECT_EQ(my_fclose(first), 0) << "the handle is null by now";

    const std::string report = console_of(show_open_files);
    EXPECT_TRUE(contains(report, "1 Files are not closed") && contains(report, "/a} mode r opened in")) << report;
    write_file(dir / "b", "");
    EXPECT_TRUE(contains(console_of([&] { EXPECT_EQ(my_rename(dir / "b", dir / "a"), 0); }), "/a} is currently open"));
    EXPECT_TRUE(contains(console_of([&] { EXPECT_EQ(my_remove(dir / "a"), 0); }), "currently opened in"));
    my_fclose(second);
    EXPECT_TRUE(contains(console_of(show_open_files), "All files correctly closed"));

    EXPECT_TRUE(contains(console_of([] { my_fopen("no/such", "r"); }), "should always have path"));
    EXPECT_FALSE(my_fopen(dir / "missing", "r"));
    EXPECT_EQ(errno, ENOENT);
}

TEST_F(Memory, CountingHandlesGivesThemAllBack) {
    const rlimit few{200, 200};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
    const int count = lib_handle_count();
    EXPECT_TRUE(count > 150 && count < 200) << count;
    EXPECT_EQ(lib_handle_count(), count);
}

TEST_F(Memory, ARegionCutsPiecesOffItsNewestChunk) {
    region* r = rmalloc_new(100);
    char* start = bytes(rmalloc(r, 1));
    EXPECT_EQ(rmalloc_aligned(r, 1), start + 4);
    EXPECT_EQ(rmalloc_aligned2(r, 72), start + 8);
    rmalloc(r, 20);
    EXPECT_EQ(r->total, 200) << "a piece that would just fill the chunk starts a new one";
    rmalloc(r, 500);
    char* text = qnstrdup(r, "abcdef", 3);
    EXPECT_EQ(r->total, 1200) << "a large piece raises the chunk size for good";

    rfreestr(r, text);
    rfree_old_data(r);
    EXPECT_STREQ(text, "abc");
    EXPECT_EQ(rstrdup(r, "x"), text + 4);
    EXPECT_EQ(std::pair(r->total, rtotal_leeked(r)), std::pair(500L, 4L));
    rfreedata(r);
    EXPECT_STREQ(rstrdup(r, "again"), "again");
    rfreeall(r);
    EXPECT_EQ(dmalloc_num_blocks(), 0);
}

TEST_F(Memory, TheSelfTestLeavesTheSharedRegionAlone) {
    const char* kept = zstrdup("kept");
    zfree(7);
    zmalloc_test(0);
    EXPECT_STREQ(kept, "kept");
    EXPECT_EQ(ztotal_leeked(), 7);
    zfreeall();
    EXPECT_EQ(dmalloc_num_blocks(), 0);
}

TEST_F(Memory, APoolDoublesItsChunksAndCanBeginAgain) {
    pool* p = qmalloc_new_do(10);
    char* first = bytes(qmalloc_unaligned(p, 1));
    EXPECT_EQ(qmalloc(p, 8), first + 8);
    for (auto [piece, chunk] : {std::pair{1, 2000}, {1999, 4000}, {3000, 8000}, {50'000, 50'000}}) {
        std::memset(qmalloc(p, piece), 'x', piece);
        EXPECT_EQ(p->chunk_size, chunk);
    }
    qmalloc_free_blocks_do(p);
    EXPECT_EQ(qstrdup(p, "a"), first);
    std::memset(qmalloc(p, 1999), 'x', 1999);
    EXPECT_EQ(p->chunk_size, 4000);
    qmalloc_free_all_do(p);
}

TEST_F(Memory, ADbufGrowsFivefoldAndKeepsItsTextWhenItCanGrowNoMore) {
    dbuf* b = dbuf_new_size(4);
    dbuf_addc(dbuf_addf(b, "%d", 123), 0);
    dbuf_addl(b, b->buf, 2);
    EXPECT_EQ(std::string(dbuf_bf(b), b->len), std::string("123\00012", 6));
    EXPECT_EQ(b->capacity, 20);

    const std::string thirty_mb(30 << 20, 'x');
    const std::string said = console_of([&] {
        for (int i = 0; i < 4; i++) dbuf_add(b, thirty_mb);
    });
    EXPECT_EQ(b->len, 6 + (90 << 20));
    EXPECT_EQ(count_of(said, "rejecting malloc"), 1);
    dbuf_free(b);

    char* text = nullptr;
    for (auto more : {"", "ab", "cd"}) EXPECT_TRUE(str_append(text, more));
    EXPECT_STREQ(text, "abcd");
    EXPECT_STREQ(d_strdup(""), "");
    d_free(text);
    EXPECT_EQ(dmalloc_num_blocks(), 0);
}

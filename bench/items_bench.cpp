// The item store: posts per second beside SQLite's inserts of the same rows, and what listing, reading and posting cost
// in a small group and in a large one. Posts pass every check, are queued for the search index, and write the default
// logs of a detached server.
// Aims: 1.2 of SQLite's rate into one group and its rate into 50 in turn; at most 1.5 times the cost in the large
// group, any article's with none of its files open.
#include <unistd.h>

#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "compare.h"
#include "discussions/expire.h"
#include "discussions/group_index.h"
#include "discussions/item_access.h"
#include "discussions/item_find.h"
#include "discussions/item_fts.h"
#include "discussions/item_index.h"
#include "discussions/item_post.h"
#include "discussions/item_text.h"
#include "discussions/thread.h"
#include "sqlite_peer.h"
#include "support/data_dir.h"
#include "support/group_fixture.h"
#include "users/user_table.h"
#include "users/users_file.h"

namespace {

constexpr int author = 1, group_count = 150, page_size = 50;
constexpr int small = 1, large = 2, small_count = 1'000, large_count = 1'000'000;
const std::string text = "From: Ann\nSubject: Lunch\n\n" + std::string(400, 'x') + "\n";

void post(int gid, int uid = author) {
    const item_parameters params{.from_hid = host_id(), .from_uid = uid, .is_article = true, .log_post = true};
    if (!item_put_tof(gid, text, params)) require(false, item_err());
}

// An indexer would take the queue.
void every_second() {
    item_fts_hand_over();
    unlink(file_root("fts/add.fts").c_str());
}

void against_sqlite(const data_dir& dir, const char* what, int first_gid, int groups) {
    sqlite_peer peer(dir / ("peer" + std::to_string(first_gid) + ".db"),
                     "CREATE TABLE item(id INTEGER PRIMARY KEY, gid INT, from_uid INT, date INT, author TEXT,"
                     " subject TEXT, text TEXT); CREATE INDEX by_group ON item(gid, id);");
    sqlite3_stmt* insert = peer.prepare("INSERT INTO item VALUES(NULL, ?, 1, ?, 'Ann', 'Lunch', ?)");
    const auto [ours, theirs] = side_by_side(
        10'000, [&](int i) { post(first_gid + i % groups); },
        [&](int i) {
            peer.run(insert, {first_gid + i % groups, time_now(), text});
        },
        every_second);
    printf("%-44s %9.0f %9.0f %6.2f\n", what, 1e6 / ours, 1e6 / theirs, theirs / ours);
}

void first_page(int gid) {
    const item_viewer viewer = item_viewer_of(gid, host_id(), author);
    thread_list rows;
    for (int n = group_local(gid)->max; rows.size() < page_size; n--)
        if (const std::optional<idx_item> item = idx_read_item(gid, n); item && item_can_see(viewer, *item))
            thread_add(rows, *item, false, false, false);
    thread_sort(rows, {.threaded = true});
}

void compare(const char* what, int steps, const std::function<void(int gid, int n)>& once) {
    const auto scattered = [](int i, int count) { return 1 + int(i * int64_t{7'919} % count); };
    const auto [a, b] = side_by_side(
        steps, [&](int i) { once(small, scattered(i, small_count)); },
        [&](int i) { once(large, scattered(i, large_count)); });
    printf("%-44s %9.1f %9.1f %6.2f\n", what, a, b, b / a);
}

void small_and_large() {
    for (int i = 0; i < small_count; i++) post(small, 0);
    for (int i = 0; i < large_count; i++) {
        post(large, 0);
        if (i % 10'000 == 0) every_second();
    }
    const auto forget = [] { idx_cache_free_all(), idx_close(), item_close(); };
    const auto read = [](int gid, int n) { require(item_get(gid, n).has_value(), "reading"); };
    compare("the first page of the list", 2'000, [](int gid, int) { first_page(gid); });
    compare("  with nothing of the store in memory", 2'000, [&](int gid, int) { forget(), first_page(gid); });
    compare("one of the newest 500 articles", 5'000,
            [&](int gid, int n) { read(gid, group_local(gid)->max - n % 500); });
    compare("any article", 5'000, read);
    compare("  with nothing of the store in memory", 2'000, [&](int gid, int n) { forget(), read(gid, n); });
    compare("a message id that is not there", 20, [](int gid, int) { item_find_mid(gid, "<absent@far>"); });
    compare("posting one", 50, [](int gid, int) { post(gid); });  // few, or the small one would not stay small
}

}  // namespace

int main() {
    imsg_console_gone();
    const data_dir dir("itemspace 20 GB");
    set_host_id(1);
    uinfo_hash_load();
    Uinf user{.hid = host_id(), .uid = author};
    uinfo_sets(user, user_text::user, "ann");
    require(uinfo_save(user, true), "a new user");
    std::vector<gdat> groups;
    for (int gid = 1; gid <= group_count; gid++) groups.push_back(test_group(gid, " Group " + std::to_string(gid)));
    write_groups(dir.path(), groups);
    group_init();
    expire_read_bytes();

    printf("%-44s %9s %9s %6s\n", "articles stored per second", "Parlevo", "SQLite", "ratio");
    against_sqlite(dir, "into one group", 10, 1);
    against_sqlite(dir, "into 50 groups in turn", 100, 50);
    printf("\n%-44s %9s %9s %6s\n", "microseconds in the store alone", "1,000", "1,000,000", "ratio");
    small_and_large();
    users_file_close();
}

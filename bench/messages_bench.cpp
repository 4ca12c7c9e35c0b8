// The message store: deliveries per second beside SQLite's inserts of the same rows, and what listing, reading and
// sending cost in a small mailbox and in a large one. Deliveries pass every check and write the default logs of a
// detached server, and the time includes saving the summaries.
// Aims: twice SQLite's rate for one user and for 20, its rate for 1,000 in turn, and at most 1.5 times the cost in the
// large mailbox. mailbox_bench has the pages.
#include <cstdio>
#include <functional>

#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "messages/umsg_change.h"
#include "messages/umsg_deliver.h"
#include "messages/umsg_list.h"
#include "messages/umsg_summary.h"
#include "sqlite_peer.h"
#include "support/data_dir.h"
#include "users/user_table.h"
#include "users/users_file.h"
#include "web/turns.h"

namespace {

constexpr int sender = 1, user_count = 1'200;
constexpr int page_size = 25;
const std::string text(200, 'x');

void deliver(int uid) {
    umessage_parameters request;
    request.from_hid = request.to_hid = host_id();
    request.from_uid = sender;
    request.from_display = "Ann";
    request.to_uid = uid;
    request.subject = "Lunch";
    request.text = text;
    require(bool(umessage_addf5(request)), "a delivery");
}

void every_second() {
    umsg_idle();
    while (turns_continue()) continue;  // the rest of the saving, which a server does between requests
}

void add_users() {
    uinfo_hash_load();
    for (int uid = 1; uid <= user_count; uid++) {
        Uinf user{.hid = host_id(), .uid = uid};
        uinfo_sets(user, user_text::user, "user" + std::to_string(uid));
        uinfo_sets(user, user_text::display, "Bob");
        require(uinfo_save(user, true), "a new user");
    }
}

void against_sqlite(const data_dir& dir, const char* what, int first_uid, int recipients) {
    // A table that can do what the store does: find a user's message by its id, and list his messages in order.
    sqlite_peer peer(dir / ("peer" + std::to_string(first_uid) + ".db"),
                     "CREATE TABLE message(id INTEGER PRIMARY KEY, owner INT, from_hid INT, from_uid INT, time INT,"
                     " state INT, from_display TEXT, to_display TEXT, subject TEXT, text TEXT);"
                     "CREATE INDEX by_owner ON message(owner, id);");
    sqlite3_stmt* insert = peer.prepare("INSERT INTO message VALUES(NULL, ?, 1, 1, ?, 0, 'Ann', 'Bob', 'Lunch', ?)");
    const auto [ours, theirs] = side_by_side(
        30'000, [&](int i) { deliver(first_uid + i % recipients); },
        [&](int i) {
            peer.run(insert, {first_uid + i % recipients, time_now(), text});
        },
        every_second);
    printf("%-44s %9.0f %9.0f %6.2f\n", what, 1e6 / ours, 1e6 / theirs, theirs / ours);
}

// ---- Small and large mailboxes

constexpr int small = 2, large = 3, small_count = 100, large_count = 100'000;

void fill_mailboxes() {
    for (int i = 0; i < small_count; i++) deliver(small);
    for (int i = 0; i < large_count; i++) deliver(large);
    for (const int uid : {small, large}) umsg_modify_one(uid, 1, {.folder = 1});
    umsg_free_all();
}

// Each step is given one of the newest 50 messages.
void compare(const char* what, int steps, const std::function<void(int uid, int mid)>& once) {
    const auto [a, b] = side_by_side(
        steps, [&](int i) { once(small, small_count - i % 50); }, [&](int i) { once(large, large_count - i % 50); },
        every_second);
    printf("%-44s %9.1f %9.1f %6.2f\n", what, a, b, b / a);
}

void in_the_store() {
    const auto list = [](int uid, int folder) {
        const umsg_query page = {.type = umsg_types::received,
                                 .folder = folder,
                                 .start_mid = umsg_from_newest,
                                 .max = page_size + 1,
                                 .page_size = page_size};
        require(!umsg_get_list(uid, page).messages.empty(), "a list");
    };
    const auto read = [](int uid, int mid) {
        const std::optional<umsg> message = umsg_read(uid, mid);
        require(message && umsg_set_read(uid, mid, !message->read), "reading");
    };
    compare("the first page of the list", 5'000, [&](int uid, int) { list(uid, 0); });
    compare("  with nothing of the store in memory", 5'000, [&](int uid, int) { umsg_forget(uid), list(uid, 0); });
    compare("  of a folder with only the oldest message", 5'000, [&](int uid, int) { list(uid, 1); });
    compare("reading a message and marking it", 20'000, read);
    compare("a search that finds nothing", 1, [](int uid, int) { umsg_get_list(uid, {.words = {"absent"}}); });
    compare("sending one", 50, [](int uid, int) { deliver(uid); });  // few, or the small one would not stay small
}

}  // namespace

int main() {
    imsg_console_gone();
    const data_dir dir;
    set_host_id(1);
    add_users();

    printf("%-44s %9s %9s %6s\n", "messages stored per second", "Parlevo", "SQLite", "ratio");
    against_sqlite(dir, "to one user", 10, 1);
    against_sqlite(dir, "to 20 users in turn", 100, 20);
    against_sqlite(dir, "to 1,000 users in turn", 200, 1'000);
    fill_mailboxes();
    printf("\n%-44s %9s %9s %6s\n", "microseconds in the store alone", "100", "100,000", "ratio");
    in_the_store();
    umsg_free_all();
    users_file_close();
}

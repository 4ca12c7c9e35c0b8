// group_site.h: the groups inside the test's own process, with the users ann (the administrator), bob and carl.
#pragma once

#include "base/bytes.h"
#include "base/lib_time.h"
#include "discussions/expire.h"
#include "discussions/group.h"
#include "discussions/item_index.h"
#include "discussions/item_post.h"
#include "discussions/member.h"
#include "support/group_fixture.h"
#include "support/set_clock.h"
#include "users/table_site.h"
#include "web/turns.h"

class group_site : public table_site {
protected:
    using enum group_flag;
    static constexpr int ann = 1, bob = 2, carl = 3;
    static constexpr int day_s = 86'400;

    group_site() {
        // The clock is set first, so that whatever is made from here on bears the time in now,
        // which has its value before this body runs.
        set_clock(now);
        imsg_console_gone();
        change(add(ann, "ann"), "f_root", "1");
        add(bob, "bob");
        add(carl, "carl");
        expire_read_bytes();
    }

    // Writes the records as a file and reads them back through the normal start, so that the index
    // is built as in a server.
    void start_with(const std::vector<gdat>& groups) {
        write_groups(dir.path(), groups);
        restart();
    }
    // Caches and the open item index go before group_init(), or the tests would read what is
    // remembered and not what is on the disk.
    static void restart() {
        member_cache_free();
        idx_close();
        idx_cache_free_all();
        group_init();
    }
    // Does now the work that the running server would spread over many turns.
    static void finish_turns() {
        while (turns_continue()) {
        }
    }
    void pass(int seconds) { set_clock(now += seconds); }

    // With items 1 to `last` given out.
    static gdat with_items(gdat group, int last) {
        // For a last item of 50: min 1, max 50, tot 50. No items are written.
        group.min = 1;
        group.max = group.tot = last;
        return group;
    }
    static int post(int gid, std::string_view body = "text") {
        const std::string text = "From: Bob\nSubject: Hello\n\n" + std::string(body);
        const item_outcome posted = item_put_tof(gid, text, {.from_hid = 1, .from_uid = bob, .is_article = true});
        EXPECT_TRUE(posted) << item_err();
        return posted.number;
    }

    static int32_t int_at(std::string_view bytes, size_t offset) { return int32_t(get_be32(&bytes.at(offset))); }

    time_t now = time(nullptr);
};

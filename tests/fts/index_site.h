// index_site.h: an index in an empty directory, with the indexer's work done inside the test's own process.
#pragma once

#include <map>

#include <gtest/gtest.h>

#include "core/ini.h"
#include "fts/fts_format.h"
#include "fts/fts_queue.h"
#include "fts/fts_search.h"
#include "fts/fts_work.h"
#include "support/data_dir.h"
#include "support/set_clock.h"

using number_list = std::vector<int>;

// Feeds messages to the indexer and searches the result, all on the calling thread. Texts wait in
// the queue until step passes them on and has the indexer do its work, so a test decides what one
// step gets to see. Searches use the options held by the current work, which start replaces.
class index_site : public testing::Test {
protected:
    index_site() {
        imsg_console_gone();
        // This comes before start(), so that the indexer begins under the test's clock. The member
        // initializer has already filled now.
        set_clock(now);
        start();
    }

    // As a new indexer does. The old one has had no chance to write anything more.
    void start(const std::string& conf = "") {
        // With no argument the fts.conf of an earlier start stays in force.
        if (!conf.empty()) write_file(path("fts.conf"), conf);
        // Compared before it is lowered: 2 answers false, false, then true, while the initial -1
        // only moves away from 0.
        work = fts_main_init(dir.path(), ini_fts_lookup, [this] { return records_until_exit-- == 0; });
    }
    const fts_options& options() const { return work.index.options; }
    std::string path(std::string_view name) const { return dir / "fts/" + std::string(name); }

    void queue_text(int gid, int number, const std::string& text) {
        ASSERT_TRUE(fts_add_queue(options(), queue, {gid, number, text}));
    }
    void queue_body(int number, const std::string& body, int gid = 1) { queue_text(gid, number, "From: x\n\n" + body); }
    void step() {
        fts_add_queue_do(options(), queue);
        fts_step(work);
    }
    void add(int number, const std::string& body, int gid = 1) {
        queue_body(number, body, gid);
        step();
    }
    void remove(const std::string& lines) {
        write_file(path("expire.del"), lines);
        step();
    }

    fts_result search(fts_query query) const {
        // The query is a copy, so these defaults do not reach the caller's.
        if (query.to == 0) query.to = 100'000;
        if (!query.may_search) query.may_search = [](int) { return true; };
        if (!query.is_valid) query.is_valid = [](int, int) { return true; };
        fts_result result;
        const fts_steps steps = fts_search(options(), query, result);
        // The search runs in pieces; result is complete once steps returns false.
        while (steps([] { return true; })) {
        }
        return result;
    }
    number_list ranked(const fts_query& query) const {
        number_list numbers;
        for (const fts_hit& hit : search(query).hits) numbers.push_back(hit.number);
        return numbers;
    }
    number_list found(const std::string& word) const {
        number_list numbers = ranked({{word}});
        // Hits come by rank; sorting lets a test name the numbers alone.
        std::ranges::sort(numbers);
        return numbers;
    }

    void pass(int seconds) { set_clock(now += seconds); }

    data_dir dir;
    time_t now = time(nullptr);
    fts_work work;
    fts_queue queue;
    int64_t records_until_exit = -1;
};

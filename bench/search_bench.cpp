// The full-text index on real English, the dictionary of the package dict-gcide cut into 100,000 articles: indexing and
// searching beside Xapian and SQLite's FTS5, neither of which keeps the texts or the places of words. Before the
// searches are timed, their hits are compared with those of a plain scan.
// Aims: indexing at the rate of the faster peer, 1.2 of its rate for a rare word, and its rate for two words.
#include <xapian.h>

#include <filesystem>
#include <map>
#include <random>

#include "base/lib_text.h"
#include "compare.h"
#include "core/ini.h"
#include "fts/fts_queue.h"
#include "fts/fts_search.h"
#include "sqlite_peer.h"
#include "support/data_dir.h"
#include "support/process.h"

namespace {

// Compares three indexes over the same articles, first in building them and then in searching
// them. Articles are queued for the real indexer program, which is timed as a separate process,
// while Xapian and FTS5 index within this one. A plain scan then maps words to the numbers of the
// articles that hold them; from this map the queries are drawn and the expected hits computed.
// Article numbers run from 1 in the order of the vector, and the scan and the queue must agree on
// them, since check compares hits by number.
constexpr int article_count = 100'000, page_size = 20, query_count = 300;

using number_list = std::vector<int>;

// Each has the number of its place, from 1.
std::vector<std::string> read_articles() {
    const std::string all = run({"/bin/gzip", "-dc", "/usr/share/dictd/gcide.dict.dz"}).output;
    require(all.size() > 30'000'000, "reading the dictionary");
    std::vector<std::string> articles;
    for (size_t at = 0; articles.size() < article_count;) {
        // Cuts at the first line end at or after the next of 100,001 equal steps. With 40,000,000
        // bytes a step is 399, so the first article ends at the first newline from byte 399 on,
        // the second from 798 on. The one step too many leaves text behind the last mark in which
        // its newline can be found. Starting no earlier than at keeps an article from being empty
        // when a long line has run past its mark.
        const size_t end = all.find('\n', std::max(at, all.size() / (article_count + 1) * (articles.size() + 1))) + 1;
        std::string body = all.substr(at, end - at);
        // Without the bytes above 127 the articles are plain ASCII, so what counts as a letter
        // does not depend on an encoding.
        std::erase_if(body, [](char c) { return c & 0x80; });
        articles.push_back("\n" + body);
        at = end;
    }
    return articles;
}

// Counts regular files in subfolders too, in units of a million bytes.
double megabytes_in(const std::string& folder) {
    double bytes = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.is_regular_file()) bytes += double(entry.file_size());
    return bytes / 1e6;
}

// ---- Indexing

// The real program, from its start to its end. Its peak memory in MB.
double run_indexer(const data_dir& dir) {
    std::vector<std::string> line = {program_path("parlevofts"), "bstart", dir.path()};
    // Hands over the options as pairs of number and value, from the same lookup that main uses to
    // fill the queue, so both sides work with equal settings.
    for (int option = 0; option < fts_option_count; option++)
        line.insert(line.end(), {std::to_string(option), ini_fts_lookup(option)});
    process indexer(line);
    // The appearance of this file is taken as the end of the indexing.
    require(eventually([&] { return file_exists(dir / "fts/switch.fts"); }, 600s), "indexing");
    // Must be read while the process object still exists. VmHWM is the peak of the resident memory
    // in kB, so 250000 becomes 250 MB.
    const std::string status = read_file("/proc/" + std::to_string(indexer.pid()) + "/status");
    return std::stod(match_of(status, "VmHWM:[^0-9]*([0-9]+)").value_or("0")) / 1e3;
}

void index_with_xapian(const std::string& path, const std::vector<std::string>& articles) {
    // No syncing to disk and no term lists, which a search does not need. As no stemmer is set
    // either, words are indexed as they are written, apart from their case.
    Xapian::WritableDatabase db(path, Xapian::DB_CREATE | Xapian::DB_NO_SYNC | Xapian::DB_NO_TERMLIST);
    Xapian::TermGenerator words;
    for (const std::string& text : articles) {
        Xapian::Document document;
        words.set_document(document);
        words.index_text_without_positions(text);
        db.add_document(document);
    }
    db.commit();
}

void index_with_fts5(sqlite_peer& db, const std::vector<std::string>& articles) {
    sqlite3_stmt* insert = db.prepare("INSERT INTO article(body) VALUES(?)");
    // One transaction around all the inserts; otherwise each would be committed by itself.
    db.execute("BEGIN");
    for (const std::string& text : articles) db.run(insert, {text});
    // The checkpoint moves the log into the database file and empties it, so this work is in the
    // measured time and the size on disk does not count pages twice.
    db.execute("COMMIT; PRAGMA wal_checkpoint(TRUNCATE)");
}

// ---- The plain scan, which shares no code with the index

// The articles of each word that has only letters.
std::map<std::string, number_list> scan(const std::vector<std::string>& articles) {
    std::map<std::string, number_list> holders;
    for (int number = 1; number <= article_count; number++) {
        for (const std::string& token : token_split(articles[number - 1], " \n\t\r,:\\/;!|$%*()@[]\"<>", 1002)) {
            // Cuts at the first question mark or apostrophe: "Dog's" becomes "dog", and ended is
            // then true.
            std::string word = str_lower(str_until(token, "?'"));
            const bool ended = word.size() < token.size();
            if (word.size() + ended > 25) continue;
            // Takes off one trailing mark, so "end." becomes "end", but not from a word that was
            // cut above.
            if (!ended && word.size() > 2 && str_contains("._-", word.substr(word.size() - 1))) word.pop_back();
            // Longer words share the entry of their first 12 letters: "international" is listed as
            // "internationa".
            word = word.substr(0, 12);
            if (word.size() < 2 || !std::ranges::all_of(word, ascii_isalpha)) continue;
            // The articles come in ascending order, so comparing with the last number is enough to
            // list each article once. The lists stay sorted, as the set_intersection in main
            // requires.
            if (number_list& numbers = holders[word]; numbers.empty() || numbers.back() != number)
                numbers.push_back(number);
        }
    }
    return holders;
}

// Asks for articles that hold all the terms, with callbacks that turn nothing away. The range is
// given by its last place, so 20 hits mean .to = 19.
fts_result search(const fts_options& options, std::vector<std::string> terms, int hits) {
    fts_result result;
    fts_search(options,
               {.terms = std::move(terms),
                .match_all = true,
                .to = hits - 1,
                .may_search = [](int) { return true; },
                .is_valid = [](int, int) { return true; }},
               result)([] { return false; });
    return result;
}

// Of a word that has more articles than a search reads, the hits must be the oldest, and nearly as many as that.
void check(const fts_options& options, const std::vector<std::string>& terms, const number_list& expected) {
    number_list found;
    for (const fts_hit& hit : search(options, terms, article_count).hits) found.push_back(hit.number);
    // Sorted by number, since the comparison below is with an ascending list.
    std::ranges::sort(found);
    // With a wtotal of 1,000, a word in 500 articles must give all 500. For one in 5,000, 990 hits
    // must be exactly the 990 lowest numbers, while 900 hits fail, because at least 980 are
    // wanted.
    const size_t wanted = std::ssize(expected) < options.wtotal - 20
                              ? expected.size()
                              : std::max<size_t>(found.size(), options.wtotal - 20);
    require(wanted <= expected.size() && found == number_list(expected.begin(), expected.begin() + wanted),
            "the hits for " + str_join(terms, " "));
}

using query_list = std::vector<std::vector<std::string>>;

// Draws 300 queries from the words whose number of articles lies between least and most, both
// included. The fixed seed gives the same queries in each run. Within a query the words differ, as
// sample takes none twice, but there must be at least as many words as terms, or the query comes
// out shorter.
query_list pick(const std::map<std::string, number_list>& holders, size_t least, size_t most, size_t terms) {
    std::vector<std::string> words;
    for (const auto& [word, numbers] : holders)
        if (numbers.size() >= least && numbers.size() <= most) words.push_back(word);
    std::mt19937 random(1);
    query_list queries(query_count);
    for (auto& query : queries) std::ranges::sample(words, std::back_inserter(query), terms, random);
    return queries;
}

}  // namespace

int main() {
    imsg_console_gone();
    const data_dir dir;
    const std::vector<std::string> articles = read_articles();
    for (const char* folder : {"fts", "fts5"}) std::filesystem::create_directory(dir / folder);
    // The folders must exist before this point; Xapian creates its own.
    const fts_options options = fts_read_ini(dir / "fts", ini_fts_lookup);
    fts_queue queue;
    for (int number = 1; number <= article_count; number++)
        fts_add_queue(options, queue, {1, number, articles[number - 1]});
    // Finishes the queue before any clock starts, so the time for Parlevo covers the indexer
    // program and not the queueing.
    fts_add_queue_do(options, queue);

    double peak_mb = 0;
    sqlite_peer fts5(dir / "fts5/db", "CREATE VIRTUAL TABLE article USING fts5(body, content='', detail=column)");
    const double ours_s = seconds_for([&] { peak_mb = run_indexer(dir); });
    const double xapian_s = seconds_for([&] { index_with_xapian(dir / "xapian", articles); });
    const double fts5_s = seconds_for([&] { index_with_fts5(fts5, articles); });
    printf("%-44s %9s %9s %9s %6s\n", "", "Parlevo", "Xapian", "FTS5", "ratio");
    // The ratio is the faster peer's time over ours: 10 s and 12 s against 8 s give 1.25, and more
    // than 1 means that Parlevo is faster.
    printf("%-44s %9.2f %9.2f %9.2f %6.2f\n", "seconds to index", ours_s, xapian_s, fts5_s,
           std::min(xapian_s, fts5_s) / ours_s);
    printf("%-44s %9.1f %9.1f %9.1f\n", "MB of the index", megabytes_in(dir / "fts"), megabytes_in(dir / "xapian"),
           megabytes_in(dir / "fts5"));
    printf("%-44s %9.1f\n\n%s\n", "MB of the indexer's memory at its peak", peak_mb, "microseconds for the best 20");

    std::map<std::string, number_list> holders = scan(articles);
    Xapian::Enquire xapian{Xapian::Database(dir / "xapian")};
    // The limit is written out here and has to stay equal to page_size, or FTS5 would be asked for
    // a different number of hits.
    sqlite3_stmt* select = fts5.prepare("SELECT rowid FROM article WHERE article MATCH ? ORDER BY rank LIMIT 20");
    const std::pair<const char*, query_list> kinds[] = {
        {"a word in 1 to 9 articles", pick(holders, 1, 9, 1)},
        {"a word in 10 to 999", pick(holders, 10, 999, 1)},
        {"a word in 1,000 or more", pick(holders, 1'000, article_count, 1)},
        {"both of two words in 500 to 4,000", pick(holders, 500, 4'000, 2)},
    };
    for (const auto& kind : kinds) {
        const query_list& queries = kind.second;
        for (const auto& terms : queries) {
            number_list expected;
            // For a query of one word, front and back are the same, and a list intersected with
            // itself is the list.
            std::ranges::set_intersection(holders[terms.front()], holders[terms.back()], std::back_inserter(expected));
            check(options, terms, expected);
        }
        // The remainder keeps the index within the queries, however many turns are asked for.
        const step ours = [&](int i) { search(options, queries[i % query_count], page_size); };
        const auto [ours_us, xapian_us] = side_by_side(query_count, ours, [&](int i) {
            const auto& terms = queries[i % query_count];
            xapian.set_query(Xapian::Query(Xapian::Query::OP_AND, terms.begin(), terms.end()));
            xapian.get_mset(0, page_size);
        });
        // side_by_side takes two steps, so FTS5 is measured in a second call beside an empty one.
        // Words joined by a space mean to FTS5 that an article must hold them all, like OP_AND
        // above.
        const double fts5_us =
            side_by_side(
                query_count, [](int) {}, [&](int i) { fts5.run(select, {str_join(queries[i % query_count], " ")}); })
                .second;
        printf("%-44s %9.0f %9.0f %9.0f %6.2f\n", kind.first, ours_us, xapian_us, fts5_us,
               std::min(xapian_us, fts5_us) / ours_us);
    }
    printf("\nThe hits of all %d queries equal those of the plain scan.\n", int(std::size(kinds)) * query_count);
}

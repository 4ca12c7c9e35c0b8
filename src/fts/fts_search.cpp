#include "fts/fts_search.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "base/bytes.h"
#include "base/emsg.h"
#include "base/lib_time.h"
#include "base/safe_file.h"
#include "fts/fts_format.h"
#include "fts/fts_words.h"

namespace {

constexpr size_t piece_bytes = 2'730 * fts_word_record_bytes;  // of the list of words, in one step
constexpr int postings_per_step = 100;
constexpr size_t word_at = fts_word_record_bytes - fts_word_bytes;

// ---- The files

struct stat status_of(const disk_file& file) {  // all 0 when it is not open
    struct stat status = {};
    return fstat(file.fd(), &status) == 0 ? status : (struct stat){};
}

bool is_at(const std::string& path, const disk_file& file) {
    const struct stat held = status_of(file);
    struct stat found;
    return stat(path.c_str(), &found) == 0 && found.st_ino == held.st_ino && found.st_dev == held.st_dev;
}

std::string read_hash1(const fts_options& options) {
    const disk_file file(fts_dir(options, "hash1.fts"), open_for::reading);
    return file ? file.read_up_to(0, 4 * fts_buckets).value_or("") : "";
}

// None are while the two files are missing, or do not belong together because one has just been replaced. No word falls
// into the last bucket, so its list is the last four bytes of hash2.fts.
int64_t count_hashed(const std::string& hash1, const disk_file& hash2) {
    const int64_t size = hash2 ? hash2.size() : 0;
    const bool belong = hash1.size() == 4 * fts_buckets && get_be32(&hash1[4 * (fts_buckets - 1)]) == size - 4;
    return belong ? std::max<int64_t>(size / 4 - fts_buckets, 0) : 0;
}

struct index_files {
    explicit index_files(const fts_options& options)
        : dir(options.dir), with_days(options.index_time), hash1(read_hash1(options)),
          hash2(fts_dir(options, "hash2.fts"), open_for::reading),
          words(fts_dir(options, "words.fts"), open_for::reading), points(fts_point_path(options), open_for::reading) {}

    const std::string dir;
    const bool with_days;
    const std::string hash1;
    const disk_file hash2, words, points;
    const struct stat hash2_status = status_of(hash2);
    const int64_t hashed = count_hashed(hash1, hash2);  // the first so many of words.fts are in the hash files
    // Those records, as far as they have been read. Only their words hold for long. A mapping would save the copy, but
    // whoever looks at a page that has been cut off, or that the disk cannot read, is killed.
    std::string known;
    bool is_read = false;
    time_t looked_at = time_now();
};

// Goes on with `known`; false when that is complete.
bool read_known(index_files& files) {
    if (files.is_read) return false;
    const size_t size = size_t(files.hashed) * fts_word_record_bytes;
    files.known.reserve(size);
    const std::string piece =
        files.words.read_up_to(int64_t(files.known.size()), std::min(piece_bytes, size - files.known.size()))
            .value_or("");
    files.known += piece;
    files.is_read = piece.empty() || files.known.size() == size;
    return !files.is_read;
}

// The indexer replaces words, postings and hash files in this order, so a new hash2.fts tells of them all. Only a kill
// between them leaves the old one, and then it is enough to look once a second.
bool are_current(index_files& files, const fts_options& options) {
    const struct stat hash2_now = status_of(files.hash2);
    if (hash2_now.st_nlink == 0 || hash2_now.st_size != files.hash2_status.st_size ||
        hash2_now.st_mtime != files.hash2_status.st_mtime || files.dir != options.dir ||
        files.with_days != options.index_time)
        return false;
    const time_t now = time_now();
    return std::exchange(files.looked_at, now) == now ||
           (is_at(fts_dir(options, "words.fts"), files.words) && is_at(fts_point_path(options), files.points));
}

std::shared_ptr<index_files> open_files;  // from one search to the next

std::shared_ptr<index_files> open_index(const fts_options& options) {
    if (!open_files || !are_current(*open_files, options)) open_files = std::make_shared<index_files>(options);
    return open_files;
}

// ---- Words

// Hands `visit` the records in the piece at `offset` whose word holds `part`, until it says false. The next piece's
// offset; nothing when there is none, or no need of it.
template <class visitor>
std::optional<int64_t> scan_words(const disk_file& words, int64_t offset, std::string_view part, visitor visit) {
    const std::string bytes = words.read_up_to(offset, piece_bytes).value_or("");
    const char* const end = bytes.data() + bytes.size() - bytes.size() % fts_word_record_bytes;
    for (const char* at = bytes.data();
         (at = static_cast<const char*>(memmem(at, end - at, part.data(), part.size())));) {
        const char* const stored = at - (at - bytes.data()) % fts_word_record_bytes;
        const fts_word_record record = fts_word_record_decode(stored);
        if (fts_word_text(record.word).find(part) != part.npos && !visit(record)) return {};
        at = stored + fts_word_record_bytes;
    }
    return bytes.size() == piece_bytes ? std::optional(offset + int64_t(piece_bytes)) : std::nullopt;
}

// The offsets of the words in one bucket.
std::string read_bucket(const index_files& files, int bucket) {
    if (files.hashed == 0) return "";
    const int64_t begin = get_be32(&files.hash1[4 * bucket]),
                  end = int64_t{get_be32(&files.hash1[4 * (bucket + 1)])} - 4;
    return begin <= end ? files.hash2.read_at(begin, size_t(end - begin)).value_or("") : "";
}

std::optional<fts_word_record> find_hashed(const index_files& files, const fts_word& word) {
    const std::string list = read_bucket(files, fts_hash(word));
    for (size_t at = 0; at + 4 <= list.size(); at += 4) {
        const size_t offset = get_be32(&list[at]);
        if (offset + fts_word_record_bytes > files.known.size() ||
            memcmp(&files.known[offset + word_at], word.data(), word.size()) != 0)
            continue;
        char bytes[fts_word_record_bytes];  // whole, although the indexer may be writing it
        if (!files.words.read_at(int64_t(offset), bytes, sizeof bytes)) continue;
        const fts_word_record record = fts_word_record_decode(bytes);
        if (record.word == word) return record;
    }
    return {};
}

// ---- Items

bool sort_point(const fts_hit& a, const fts_hit& b) {
    return std::tie(a.gid, a.number) < std::tie(b.gid, b.number);
}

// Of matches in the order of sort_point, makes one of each item.
template <class adder>
void merge_same_items(std::vector<fts_hit>& matches, adder add) {
    size_t kept = 0;
    for (const fts_hit& each : matches)
        if (kept > 0 && !sort_point(matches[kept - 1], each))
            add(matches[kept - 1], each);
        else
            matches[kept++] = each;
    matches.resize(kept);
}

// Leaves those that have the further term too.
void keep_common(std::vector<fts_hit>& matches, const std::vector<fts_hit>& of_term, int for_further_term) {
    auto other = of_term.begin();
    std::erase_if(matches, [&](fts_hit& each) {
        while (other != of_term.end() && sort_point(*other, each)) ++other;
        if (other == of_term.end() || sort_point(each, *other)) return true;
        each.score += for_further_term + other->score;
        return false;
    });
}

class posting_filter {
public:
    posting_filter(const fts_options& options, const fts_query& query) : options_(options), query_(query) {}
    posting_filter(const posting_filter&) = delete;

    bool passes(const fts_posting& posting) {
        if (options_.index_time && query_.before > 0 && posting.day > query_.before / fts_day_s) return false;
        if (options_.index_time && query_.since > 0 && posting.day < query_.since / fts_day_s) return false;
        if (posting.gid == last_gid_) return last_passes_;  // they come in runs
        const auto [known, is_new] = mask_.try_emplace(posting.gid);
        if (is_new) known->second = fts_validgid(options_, posting.gid) && query_.may_search(posting.gid);
        last_gid_ = posting.gid;
        return last_passes_ = known->second;
    }

private:
    const fts_options& options_;
    const fts_query& query_;
    std::unordered_map<int, bool> mask_;
    int last_gid_ = -1;
    bool last_passes_ = false;
};

// The greatest comes first. The number settles what is equal otherwise, so that pages neither repeat nor skip an item.
std::tuple<int, int, int, int> rank_key(const fts_hit& hit, fts_order order) {
    if (order == fts_order::date) return {hit.day, hit.score, -hit.gid, hit.number};
    if (order == fts_order::group) return {-hit.gid, hit.score, hit.day, hit.number};
    return {hit.score, hit.day, -hit.gid, hit.number};
}

// ---- The search

// A term's way to its items.
struct running_term {
    fts_word word;
    bool substring;
    int slots_left;
    std::optional<int64_t> scan_offset = {};  // of the words that are still to be looked at
    std::vector<fts_posting> postings = {};
    size_t num_filtered = 0;
    std::vector<fts_hit> hits = {};
};

struct running_search {
    running_search(const fts_options& its_options, fts_query its_query, fts_result& its_result)
        : options(its_options), query(std::move(its_query)), result(its_result) {}

    const fts_options options;
    const fts_query query;
    fts_result& result;
    // To the end, even if the indexer replaces them between two steps: words and postings fit only each other.
    const std::shared_ptr<index_files> files = open_index(options);
    const fts_xtable table = fts_table_init(options);
    const int num_terms = int(std::min(query.terms.size(), fts_max_terms));
    posting_filter filter{options, query};

    int next_term = 0;
    std::optional<running_term> term;
    std::vector<fts_hit> matches;
    bool is_ranking = false;
    int rank = 0;
};

// The words that have come since the hash files were written stand at the end of words.fts, and are found there.
void begin_term(running_search& search) {
    const fts_word word = fts_fix_word(search.table, search.query.terms[search.next_term]).word;
    const std::string_view text = fts_word_text(word);
    running_term& term = search.term.emplace(running_term{
        word, search.query.substring && text.size() >= search.options.min_substring_length, search.options.wtotal});
    if (text.empty()) return;
    if (term.substring)
        term.scan_offset = 0;
    else if (const std::optional<fts_word_record> record = find_hashed(*search.files, word))
        fts_read_chain(search.files->points, search.options.index_time, *record, term.slots_left, term.postings);
    else
        term.scan_offset = search.files->hashed * int64_t{fts_word_record_bytes};
}

void scan_for_term(const running_search& search, running_term& term) {
    const auto read = [&](const fts_word_record& record) {
        if (!term.substring && record.word != term.word) return true;
        fts_read_chain(search.files->points, search.options.index_time, record, term.slots_left, term.postings);
        return term.substring && term.slots_left > 0;
    };
    term.scan_offset = scan_words(search.files->words, *term.scan_offset, fts_word_text(term.word), read);
    if (!term.scan_offset && term.postings.empty())
        imsg("Word %s not in index\n", std::string(fts_word_text(term.word)).c_str());
}

void filter_postings(running_search& search, running_term& term) {
    const size_t end = std::min(term.postings.size(), term.num_filtered + postings_per_step);
    for (; term.num_filtered < end; term.num_filtered++) {
        const fts_posting& each = term.postings[term.num_filtered];
        if (search.filter.passes(each))
            term.hits.push_back({each.gid, each.number, each.score * (search.num_terms - search.next_term), each.day});
    }
}

void end_term(running_search& search) {
    std::vector<fts_hit> of_term = std::move(search.term->hits), &all = search.matches;
    search.term.reset();
    if (!std::ranges::is_sorted(of_term, sort_point)) std::ranges::sort(of_term, sort_point);
    merge_same_items(of_term, [](fts_hit& kept, const fts_hit& again) {
        kept.score = std::min(kept.score + again.score, fts_score_max);
    });
    const int for_further_term = fts_score_max * search.num_terms;
    const bool is_first = search.next_term++ == 0;
    if (search.query.match_all && !is_first) return keep_common(all, of_term, for_further_term);
    if (!is_first) all.reserve(size_t(search.num_terms) * search.options.wtotal);  // moving many would outlast a step
    const auto middle = all.insert(all.end(), of_term.begin(), of_term.end());
    std::inplace_merge(all.begin(), middle, all.end(), sort_point);
    merge_same_items(all,
                     [=](fts_hit& kept, const fts_hit& further) { kept.score += for_further_term + further.score; });
}

void rank_next(running_search& search) {
    std::vector<fts_hit>& matches = search.matches;
    const auto ranks_lower = [&](const fts_hit& a, const fts_hit& b) {
        return rank_key(a, search.query.order) < rank_key(b, search.query.order);
    };
    if (!std::exchange(search.is_ranking, true)) {
        std::ranges::make_heap(matches, ranks_lower);  // most are never looked at
        search.result.num_matches = int(matches.size());
    }
    if (matches.empty()) return;
    std::ranges::pop_heap(matches, ranks_lower);
    const fts_hit hit = matches.back();
    matches.pop_back();
    if (!search.query.is_valid(hit.gid, hit.number))
        search.result.num_matches--;
    else if (search.rank++ >= search.query.from)
        search.result.hits.push_back(hit);
}

// False when there is nothing left to do. No step may grow with the index: `wtotal` bounds what is read of a word, and
// so the sorting of it.
bool take_step(running_search& search) {
    if (!search.files->words || !search.files->points) return false;
    if (read_known(*search.files)) return true;
    if (running_term* term = search.term ? &*search.term : nullptr) {
        if (term->scan_offset)
            scan_for_term(search, *term);
        else if (term->num_filtered < term->postings.size())
            filter_postings(search, *term);
        else
            end_term(search);
        return true;
    }
    if (search.next_term < search.num_terms) return begin_term(search), true;
    rank_next(search);
    return search.rank <= search.query.to && !search.matches.empty();
}

}  // namespace

void fts_search_release() {
    open_files.reset();
}

fts_steps fts_search(const fts_options& options, fts_query query, fts_result& result) {
    const auto search = std::make_shared<running_search>(options, std::move(query), result);
    return [search](const std::function<bool()>& is_over) {
        while (take_step(*search))
            if (is_over()) return true;
        return false;
    };
}

#include "fts/fts_search.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <tuple>
#include <unordered_map>

#include "base/bytes.h"
#include "base/emsg.h"
#include "base/safe_file.h"
#include "fts/fts_format.h"
#include "fts/fts_words.h"

namespace {

constexpr size_t records_per_read = 2'730;
constexpr size_t word_at = fts_word_record_bytes - fts_word_bytes;

struct index_files {
    explicit index_files(const fts_options& options)
        : hash1(fts_dir(options, "hash1.fts"), open_for::reading),
          hash2(fts_dir(options, "hash2.fts"), open_for::reading),
          words(fts_dir(options, "words.fts"), open_for::reading), points(fts_point_path(options), open_for::reading) {}

    disk_file hash1, hash2, words, points;
};

// ---- Words

// Hands `visit` the records from `first` on whose word holds `part`, until it says false.
template <class visitor>
void scan_words(const disk_file& words, int64_t first, std::string_view part, visitor visit) {
    const int64_t size = words.size();
    for (int64_t offset = first * int64_t{fts_word_record_bytes}; offset < size;
         offset += records_per_read * fts_word_record_bytes) {
        const std::string bytes =
            words.read_up_to(offset, std::min<size_t>(records_per_read * fts_word_record_bytes, size - offset))
                .value_or("");
        const char* const end = bytes.data() + bytes.size() - bytes.size() % fts_word_record_bytes;
        for (const char* at = bytes.data();
             (at = static_cast<const char*>(memmem(at, end - at, part.data(), part.size())));) {
            const char* const stored = at - (at - bytes.data()) % fts_word_record_bytes;
            const fts_word_record record = fts_word_record_decode(stored);
            if (fts_word_text(record.word).find(part) != part.npos && !visit(record)) return;
            at = stored + fts_word_record_bytes;
        }
    }
}

struct hashed_words {
    int64_t count = 0;  // the first so many of words.fts are in the hash files
    std::string list;   // the offsets of those in one bucket
};

// None are hashed while the two files are missing, or do not belong together because one has just been replaced.
// No word falls into the last bucket, so its list is the last four bytes of hash2.fts.
hashed_words read_bucket(const index_files& files, int bucket) {
    const int64_t size = files.hash2.size();
    char last_start[4], bounds[8];
    if (!files.hash1.read_at(4 * (fts_buckets - 1), last_start, 4) || get_be32(last_start) != size - 4) return {};
    if (!files.hash1.read_at(4 * bucket, bounds, 8)) return {};
    const int64_t begin = get_be32(bounds), end = int64_t{get_be32(bounds + 4)} - 4;
    std::optional<std::string> list = begin <= end ? files.hash2.read_at(begin, size_t(end - begin)) : std::nullopt;
    if (!list) return {};
    return {size / 4 - fts_buckets, std::move(*list)};
}

// The words that have come since the hash files were written stand at the end of words.fts, and are found there.
std::optional<fts_word_record> fts_index_find(const index_files& files, const fts_word& word) {
    const hashed_words hashed = read_bucket(files, fts_hash(word));
    for (size_t at = 0; at + 4 <= hashed.list.size(); at += 4) {
        char bytes[fts_word_record_bytes];
        if (files.words.read_at(get_be32(&hashed.list[at]), bytes, sizeof bytes) &&
            memcmp(bytes + word_at, word.data(), word.size()) == 0)
            return fts_word_record_decode(bytes);
    }
    std::optional<fts_word_record> found;
    scan_words(files.words, std::max<int64_t>(hashed.count, 0), fts_word_text(word), [&](const fts_word_record& each) {
        if (each.word == word) found = each;
        return !found;
    });
    return found;
}

std::vector<fts_posting> read_term(const fts_options& options, const index_files& files, const fts_word& word,
                                   bool substring, int slots_left) {
    std::vector<fts_posting> postings;
    const auto read = [&](const fts_word_record& record) {
        fts_read_chain(files.points, options.index_time, record, slots_left, postings);
        return slots_left > 0;
    };
    const std::string_view text = fts_word_text(word);
    if (text.empty()) return postings;
    if (substring && text.size() >= options.min_substring_length)
        scan_words(files.words, 0, text, read);
    else if (const std::optional<fts_word_record> record = fts_index_find(files, word))
        read(*record);
    else
        imsg("Word %s not in index\n", std::string(text).c_str());
    return postings;
}

// ---- Items

struct match {
    fts_hit hit;
    int terms = 1;  // that it has
};

bool sort_point(const match& a, const match& b) {
    return std::tie(a.hit.gid, a.hit.number) < std::tie(b.hit.gid, b.hit.number);
}

// Of matches in the order of sort_point, makes one of each item.
template <class adder>
void merge_same_items(std::vector<match>& matches, adder add) {
    size_t kept = 0;
    for (const match& each : matches)
        if (kept > 0 && !sort_point(matches[kept - 1], each))
            add(matches[kept - 1], each);
        else
            matches[kept++] = each;
    matches.resize(kept);
}

class posting_filter {
public:
    posting_filter(const fts_options& options, const fts_query& query) : options_(options), query_(query) {}

    bool passes(const fts_posting& posting) {
        if (options_.index_time && query_.before > 0 && posting.day > query_.before / fts_day_s) return false;
        if (options_.index_time && query_.since > 0 && posting.day < query_.since / fts_day_s) return false;
        const auto [known, is_new] = mask_.try_emplace(posting.gid);
        if (is_new) known->second = fts_validgid(options_, posting.gid) && query_.may_search(posting.gid);
        return known->second;
    }

private:
    const fts_options& options_;
    const fts_query& query_;
    std::unordered_map<int, bool> mask_;
};

std::vector<match> gather(const fts_options& options, const fts_query& query) {
    const index_files files(options);
    if (!files.words || !files.points) return {};
    const fts_xtable table = fts_table_init(options);
    posting_filter filter(options, query);
    const int nterms = int(std::min(query.terms.size(), fts_max_terms));

    std::vector<match> all;
    for (int j = 0; j < nterms; j++) {
        const fts_word word = fts_fix_word(table, query.terms[j]).word;
        std::vector<match> of_term;
        for (const fts_posting& each : read_term(options, files, word, query.substring, options.wtotal / nterms))
            if (filter.passes(each)) of_term.push_back({{each.gid, each.number, each.score * (nterms - j), each.day}});
        if (!std::ranges::is_sorted(of_term, sort_point)) std::ranges::sort(of_term, sort_point);
        merge_same_items(of_term, [](match& kept, const match& again) {
            kept.hit.score = std::min(kept.hit.score + again.hit.score, fts_score_max);
        });
        const auto middle = all.insert(all.end(), of_term.begin(), of_term.end());
        std::inplace_merge(all.begin(), middle, all.end(), sort_point);
    }
    merge_same_items(all, [&](match& kept, const match& further) {
        kept.hit.score += fts_score_max * nterms + further.hit.score;
        kept.terms++;
    });
    if (query.match_all) std::erase_if(all, [&](const match& each) { return each.terms < nterms; });
    return all;
}

// The greatest comes first. The number settles what is equal otherwise, so that pages neither repeat nor skip an item.
std::tuple<int, int, int, int> rank_key(const fts_hit& hit, fts_order order) {
    if (order == fts_order::date) return {hit.day, hit.score, -hit.gid, hit.number};
    if (order == fts_order::group) return {-hit.gid, hit.score, hit.day, hit.number};
    return {hit.score, hit.day, -hit.gid, hit.number};
}

}  // namespace

fts_result fts_search(const fts_options& options, const fts_query& query) {
    std::vector<match> matches = gather(options, query);
    const auto ranks_lower = [&](const match& a, const match& b) {
        return rank_key(a.hit, query.order) < rank_key(b.hit, query.order);
    };
    fts_result result{.num_matches = int(matches.size())};
    std::ranges::make_heap(matches, ranks_lower);  // most are never looked at
    for (int rank = 0; rank <= query.to && !matches.empty(); matches.pop_back()) {
        std::ranges::pop_heap(matches, ranks_lower);
        const fts_hit& hit = matches.back().hit;
        if (!query.is_valid(hit.gid, hit.number))
            result.num_matches--;
        else if (rank++ >= query.from)
            result.hits.push_back(hit);
    }
    return result;
}

#include "fts/fts_search.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstring>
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

constexpr size_t records_per_read = 2'730;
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
    // Those records. Only their words hold for long. A mapping would save the copy, but whoever looks at a page that
    // has been cut off, or that the disk cannot read, is killed.
    const std::string known = words ? words.read_up_to(0, size_t(hashed) * fts_word_record_bytes).value_or("") : "";
    time_t looked_at = time_now();
};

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

std::optional<index_files> open_files;  // from one search to the next

const index_files& open_index(const fts_options& options) {
    if (!open_files || !are_current(*open_files, options)) open_files.emplace(options);
    return *open_files;
}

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

// The offsets of the words in one bucket.
std::string read_bucket(const index_files& files, int bucket) {
    if (files.hashed == 0) return "";
    const int64_t begin = get_be32(&files.hash1[4 * bucket]),
                  end = int64_t{get_be32(&files.hash1[4 * (bucket + 1)])} - 4;
    return begin <= end ? files.hash2.read_at(begin, size_t(end - begin)).value_or("") : "";
}

// The words that have come since the hash files were written stand at the end of words.fts, and are found there.
std::optional<fts_word_record> fts_index_find(const index_files& files, const fts_word& word) {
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
    std::optional<fts_word_record> found;
    scan_words(files.words, files.hashed, fts_word_text(word), [&](const fts_word_record& each) {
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

std::vector<fts_hit> gather(const fts_options& options, const fts_query& query) {
    const index_files& files = open_index(options);
    if (!files.words || !files.points) return {};
    const fts_xtable table = fts_table_init(options);
    posting_filter filter(options, query);
    const int nterms = int(std::min(query.terms.size(), fts_max_terms));

    std::vector<fts_hit> all;
    for (int j = 0; j < nterms; j++) {
        const fts_word word = fts_fix_word(table, query.terms[j]).word;
        std::vector<fts_hit> of_term;
        for (const fts_posting& each : read_term(options, files, word, query.substring, options.wtotal / nterms))
            if (filter.passes(each)) of_term.push_back({each.gid, each.number, each.score * (nterms - j), each.day});
        if (!std::ranges::is_sorted(of_term, sort_point)) std::ranges::sort(of_term, sort_point);
        merge_same_items(of_term, [](fts_hit& kept, const fts_hit& again) {
            kept.score = std::min(kept.score + again.score, fts_score_max);
        });
        const int for_further_term = fts_score_max * nterms;
        if (query.match_all && j > 0) {
            keep_common(all, of_term, for_further_term);
        } else {
            const auto middle = all.insert(all.end(), of_term.begin(), of_term.end());
            std::inplace_merge(all.begin(), middle, all.end(), sort_point);
            merge_same_items(
                all, [=](fts_hit& kept, const fts_hit& further) { kept.score += for_further_term + further.score; });
        }
    }
    return all;
}

// The greatest comes first. The number settles what is equal otherwise, so that pages neither repeat nor skip an item.
std::tuple<int, int, int, int> rank_key(const fts_hit& hit, fts_order order) {
    if (order == fts_order::date) return {hit.day, hit.score, -hit.gid, hit.number};
    if (order == fts_order::group) return {-hit.gid, hit.score, hit.day, hit.number};
    return {hit.score, hit.day, -hit.gid, hit.number};
}

}  // namespace

void fts_search_release() {
    open_files.reset();
}

fts_result fts_search(const fts_options& options, const fts_query& query) {
    std::vector<fts_hit> matches = gather(options, query);
    const auto ranks_lower = [&](const fts_hit& a, const fts_hit& b) {
        return rank_key(a, query.order) < rank_key(b, query.order);
    };
    fts_result result{.num_matches = int(matches.size())};
    std::ranges::make_heap(matches, ranks_lower);  // most are never looked at
    for (int rank = 0; rank <= query.to && !matches.empty(); matches.pop_back()) {
        std::ranges::pop_heap(matches, ranks_lower);
        const fts_hit& hit = matches.back();
        if (!query.is_valid(hit.gid, hit.number))
            result.num_matches--;
        else if (rank++ >= query.from)
            result.hits.push_back(hit);
    }
    return result;
}

#include "fts/fts_expire.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <unordered_map>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/safe_file.h"

namespace {

constexpr int64_t min_word_max = 100;  // a word in no more items than this is never forgotten
constexpr size_t write_piece_bytes = 1 << 20;

// The removed items, and whether a posting of each was found.
using deletion_set = std::unordered_map<uint64_t, bool>;

uint64_t deletion_key(int gid, int number) {
    return uint64_t(gid) << 32 | uint32_t(number);
}

bool myrename(const std::string& from, const std::string& to) {
    if (rename(from.c_str(), to.c_str()) == 0) return true;
    emsg("Unable to rename {%s} {%s} %s\n", from.c_str(), to.c_str(), strerror(errno));
    return false;
}

std::optional<deletion_set> take_list(const fts_options& options) {
    const std::string handed_over = fts_dir(options, "expire.del"), taken = fts_dir(options, "expire.do");
    if (!lib_exists(taken) && lib_exists(handed_over) && !myrename(handed_over, taken)) return {};
    deletion_set removed;
    line_reader lines(taken);
    while (const std::optional<std::string_view> line = lines.next())
        if (int gid = 0, number = 0; parse_line2(*line, gid, number) && gid > 0 && fts_validgid(options, gid))
            removed[deletion_key(gid, number)] = false;
    if (lines.failed()) return {};
    return removed;
}

struct rewrite {
    std::vector<fts_word_record> words;  // those that are still in an item
    int total_items;
};

// What is left of a word's postings.
void sift(const fts_index& index, deletion_set& removed, const fts_word_record& word,
          std::vector<fts_posting>& postings) {
    const int64_t word_max = std::max(int64_t{index.options.word_max} * index.total_items / 100, min_word_max);
    if (std::ssize(postings) > word_max) {
        imsg("Forgetting word {%s} used %d/%d times max=%d\n", std::string(fts_word_text(word.word)).c_str(),
             int(postings.size()), index.total_items, int(word_max));
        postings.clear();
    }
    std::erase_if(postings, [&](const fts_posting& each) {
        const auto found = removed.find(deletion_key(each.gid, each.number));
        if (found != removed.end()) found->second = true;
        return found != removed.end() || !fts_validgid(index.options, each.gid) || each.number < 0;
    });
}

// Writes point_n.fts.
std::optional<rewrite> fts_expire_point(const fts_index& index, deletion_set& removed,
                                        const std::function<bool()>& is_exit) {
    const disk_file old_file(fts_point_path(index.options), open_for::creating);
    disk_file new_file(fts_dir(index.options, "point_n.fts"), open_for::starting);
    if (!old_file || !new_file) return {};

    rewrite result{{}, index.total_items};
    std::vector<fts_posting> postings;
    std::string unwritten;
    int64_t written = 0;
    const auto write = [&] {
        if (!new_file.write_at(written, unwritten, written)) return false;
        written += std::ssize(unwritten);
        unwritten.clear();
        return !is_exit();
    };
    for (const fts_word_entry& entry : index.words.entries) {
        postings.clear();
        int slots_left = index.options.wtotal;
        fts_read_chain(old_file, index.options.index_time, entry.record, slots_left, postings);
        sift(index, removed, entry.record, postings);
        if (postings.empty()) continue;
        fts_word_record& word = result.words.emplace_back(fts_word_record{.word = entry.record.word});
        fts_append_block(unwritten, written + std::ssize(unwritten), word, postings, index.options.index_time);
        if (unwritten.size() >= write_piece_bytes && !write()) return {};
    }
    if (!write() || written > INT32_MAX || !new_file.close()) return {};
    const auto found = std::ranges::count_if(removed, [](const auto& each) { return each.second; });
    result.total_items = std::max(index.total_items - int(found), 0);
    return result;
}

bool write_words_and_total(const fts_options& options, const rewrite& result) {
    std::string bytes;
    for (const fts_word_record& word : result.words) fts_word_record_append(bytes, word);
    return file_replace(fts_dir(options, "words_n.fts"), bytes) &&
           file_replace(fts_dir(options, "groups_n.fts"), fts_total_line(result.total_items));
}

// Once a word is gone, those behind it change their places, and the old hash files would lead astray. Without them a
// search reads the whole list of words, and a start writes them anew.
bool drop_hash_files(const fts_options& options) {
    const std::string path = fts_dir(options, "hash2.fts");
    if (unlink(path.c_str()) == 0 || errno == ENOENT) return true;
    emsg("Could not remove (%s) %s\n", path.c_str(), strerror(errno));
    return false;
}

// The words go first. So while words_n.fts is there the old files hold, and once it is gone the new ones do.
// A file in use is never without its name.
bool fts_rename_both(const fts_options& options) {
    const std::pair<std::string, std::string> files[] = {{fts_dir(options, "words"), fts_dir(options, "words.fts")},
                                                         {fts_dir(options, "groups"), fts_dir(options, "groups.fts")},
                                                         {fts_dir(options, "point"), fts_point_path(options)}};
    for (const auto& [stem, current] : files) {
        const std::string newer = stem + "_n.fts", older = stem + "_o.fts";
        if (!lib_exists(newer)) continue;
        unlink(older.c_str());
        if (link(current.c_str(), older.c_str()) != 0) imsg("Warning only, Unable to keep {%s}\n", current.c_str());
        if (!myrename(newer, current)) return false;
    }
    return true;
}

// The words go last here: without them the others would be taken for the rest of a switch.
void discard_new_files(const fts_options& options) {
    for (const char* name : {"point_n.fts", "groups_n.fts", "words_n.fts"}) unlink(fts_dir(options, name).c_str());
}

}  // namespace

bool fts_expire_waiting(const fts_options& options) {
    return lib_exists(fts_dir(options, "expire.do")) || lib_exists(fts_dir(options, "expire.del"));
}

bool fts_expire(fts_index& index, const std::function<bool()>& is_exit) {
    const fts_options& options = index.options;
    pmsg("FTS: Expire starts\n");
    std::optional<deletion_set> removed = fts_cache_write(index) ? take_list(options) : std::nullopt;
    if (!removed) return false;
    for (const char* name : {"words_o.fts", "groups_o.fts", "point_o.fts"}) unlink(fts_dir(options, name).c_str());

    if (!file_replace(fts_dir(options, "words_n.fts"), "")) return false;  // see fts_rename_both
    const std::optional<rewrite> result = fts_expire_point(index, *removed, is_exit);
    const bool words_have_gone = result && result->words.size() < index.words.entries.size();
    if (!result || !write_words_and_total(options, *result) || (words_have_gone && !drop_hash_files(options))) {
        discard_new_files(options);
        return false;
    }
    if (!fts_rename_both(options)) {
        emsg("Rename failed, you must rename the file by hand then restart parlevofts\n");
        index.failed = true;
        return false;
    }
    index.words = {};
    for (const fts_word_record& word : result->words) index.words.add(word);
    index.total_items = index.total_stored = result->total_items;

    // Only now, since a list that is applied again after a kill finds nothing more to remove.
    const std::string list = fts_dir(options, "expire.do");
    if (unlink(list.c_str()) == 0 || errno == ENOENT) return true;
    emsg("Couldn't remove file {%s} \n", list.c_str());
    return false;
}

bool fts_finish_switch(const fts_options& options) {
    if (!lib_exists(fts_dir(options, "words_n.fts"))) return fts_rename_both(options);
    discard_new_files(options);
    return true;
}

#include "discussions/item_fts.h"

#include <unistd.h>

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <utility>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"
#include "discussions/fts_writer.h"
#include "discussions/group.h"
#include "discussions/item_index.h"
#include "discussions/item_text.h"
#include "fts/fts_queue.h"
#include "fts/fts_search.h"
#include "web/turns.h"

namespace {

constexpr int items_per_step = 5;
constexpr int64_t daily_bytes_of_author = 1'000'000;
constexpr int64_t max_counted_bytes = 10'000;  // of one text: the index takes only its first words

struct reindex_walk {
    int gid = 0;
    int next = 0, last = -1;  // of that group; what is posted to it later is queued as usual
};

std::optional<fts_options> options;
fts_queue queue;
std::optional<reindex_walk> walk;
time_t walk_saved = 0;
bool removals_due = false;

struct item_place {
    int gid, number;
};
std::vector<item_place> missed;  // by the queue, on a full disk

std::map<std::pair<int, int>, int64_t> queued_today;  // bytes of the author with that host id and user id

// late.new, between the first line of a second and the next hand-over. Its size is kept because asking for it makes the
// next write a dear one: the system then stores a new time for the file.
struct {
    disk_file file;
    int64_t size = 0;
} late_items;

bool is_enabled() {
    return ini_true(setting::fts_enabled);
}

void add_to_queue(const fts_queue_record& record) {
    if (fts_add_queue(item_fts_options(), queue, record)) return;
    imsg("fts_add_queue(%d,%d) failed\n", record.gid, record.number);
    if (fts_validgid(item_fts_options(), record.gid) && !record.text.empty())
        missed.push_back({record.gid, record.number});
}

// So that the next start can go on from there. What was queued since is then queued again, which does no harm.
std::string walk_path() {
    return file_root("fts/reindex.upto");
}

void save_walk() {
    walk_saved = time_now();
    if (!file_replace(walk_path(), str_format("%d %d\n", walk->gid, walk->next)))
        wmsg("Where the full text indexing has come to is not saved\n");
}

bool item_fts_all_next_group() {
    while (walk->gid < group_last_gid()) {
        const gdat* group = group_local(++walk->gid);
        if (!group || group_ischat(*group)) continue;
        tmsg("FTS Indexing Group %d (%s)\n", group->gid, group->title.c_str());
        *walk = {group->gid, std::max(group->min, 1), group->max};
        return true;
    }
    return false;
}

void item_fts_do(int gid, int n) {
    const std::optional<idx_item> item = idx_read_item_no_cache(gid, n);
    if (const std::optional<std::string> text = item ? item_get_item(gid, *item) : std::nullopt)
        add_to_queue({gid, n, *text});
}

void queue_missed_items() {
    for (int done = 0; done < items_per_step && !missed.empty(); done++) {
        const item_place item = missed.back();
        missed.pop_back();
        const size_t others = missed.size();
        item_fts_do(item.gid, item.number);
        if (missed.size() > others) return;  // the disk is still full
    }
}

// ---- Authors of very much. The index keeps the words of what is deleted until the next day's rewrite, so one who
// posted and deleted without end would fill the disk with them. What exceeds his share waits for that day, if it lasts.

std::string late_path(const char* stage) {
    return file_root("fts/late.") + stage;
}

bool is_within_share(const idx_item& item, std::string_view text) {
    if (item.from_hid <= 0 || item.from_uid <= 0) return true;
    int64_t& queued = queued_today[{item.from_hid, item.from_uid}];
    queued += std::min(std::ssize(text), max_counted_bytes);
    return queued <= daily_bytes_of_author;
}

// Each line is written at once, so that a kill loses none. Only the opening is shared, by all of a second.
bool put_off(int gid, int number) {
    if (!late_items.file) {
        late_items.file = disk_file(late_path("new"), open_for::creating);
        late_items.size = late_items.file.size();
    }
    const std::string line = str_format("%d %d\n", gid, number);
    if (!late_items.file.write_at(late_items.size, line, late_items.size)) return false;
    late_items.size += std::ssize(line);
    return true;
}

void queue_late_items() {
    queued_today.clear();
    late_items = {};  // what comes from now on belongs to the next day

    const std::string path = late_path("do");  // there already when a stop has cut it short
    if (!lib_exists(path) && rename(late_path("new").c_str(), path.c_str()) != 0) return;
    turns_begin([path, lines = std::make_shared<line_reader>(path),
                 done = std::set<std::pair<int, int>>()](const turn& time) mutable {
        while (const std::optional<std::string_view> line = lines->next()) {
            if (int gid = 0, n = 0; parse_line2(*line, gid, n) && done.emplace(gid, n).second) item_fts_do(gid, n);
            if (time.is_over()) return true;
        }
        unlink(path.c_str());
        return false;
    });
}

}  // namespace

const fts_options& item_fts_options() {
    if (!options) {
        lib_mkdir_real(file_root("fts"));
        options = fts_read_ini(file_root("fts"), ini_fts_lookup);
    }
    return *options;
}

void item_fts_queue(int gid, const idx_item& item, std::string_view text) {
    const bool walk_will_come = walk && gid > walk->gid;
    if (!is_enabled() || walk_will_come) return;
    if (is_within_share(item, text) || !put_off(gid, item.number)) add_to_queue({gid, item.number, text});
}

void expire_log(int gid, int n) {
    if (is_enabled()) fts_log_removal(item_fts_options(), gid, n);
}

bool item_fts_index_all() {
    if (!fts_writer_end()) return false;
    item_fts_free();
    const fts_options& fresh = item_fts_options();
    wmsg("Begining full text search indexing\n");
    walk = reindex_walk();
    save_walk();  // before the old index goes, or a kill right then would leave none
    fts_del_all_files(fresh);
    kalto_continue_begin();
    return fts_writer_init();
}

void item_fts_resume() {
    line_reader lines(walk_path());
    const std::vector<std::string> place = str_fields(lines.next().value_or(""), ' ');
    if (!is_enabled() || place.size() != 2) return;
    const int gid = str_to_int(place[0]);
    const gdat* group = group_local(gid);
    walk = reindex_walk{gid, str_to_int(place[1]), group ? group->max : -1};
    wmsg("Full text search indexing goes on at group %d\n", gid);
    kalto_continue_begin();
}

void item_fts_hand_over() {
    late_items = {};
    if (is_enabled()) queue_missed_items();
    if (is_enabled() || queue.file) fts_add_queue_do(item_fts_options(), queue);
}

void fts_doswitch() {
    if (!is_enabled() || unlink(file_root("fts/switch.fts").c_str()) != 0) return;
    imsg("FTS: Time to switch to the new .fts files\n");
    options.reset();
    fts_search_release();
}

void expire_log_check() {
    if (removals_due && is_enabled() && fts_hand_over_removals(item_fts_options())) removals_due = false;
}

void expire_log_do() {
    removals_due = is_enabled();
    expire_log_check();
    if (is_enabled()) queue_late_items();
}

bool item_fts_all_continue() {
    if (!walk || !kalto_disk_space_ok()) return false;  // it goes on with the next background work
    if (walk->next > walk->last && !item_fts_all_next_group()) {
        walk.reset();
        unlink(walk_path().c_str());
        add_to_queue(fts_write_index_command);
        wmsg("Finished Full Text Search Indexing Queueing\n");
        return true;
    }
    for (int done = 0; done < items_per_step && walk->next <= walk->last; done++) item_fts_do(walk->gid, walk->next++);
    if (walk_saved != time_now()) save_walk();
    return true;
}

void item_fts_free() {
    if (walk) save_walk();
    walk.reset();
    queue = {};
    late_items = {};
    options.reset();
    fts_search_release();
}

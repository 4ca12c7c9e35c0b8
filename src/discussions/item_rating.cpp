/*
 * Keeps the star counts in an item's index record and carries their effect over to four totals in
 * the record of its local author. A rating reads the item, alters one counter, writes the item
 * back, and then hands the old and the new version to count_change, which adds the difference.
 * Posting and deletion take the same road with an empty item as the other version; it is not live
 * and so weighs nothing.
 */
#include "discussions/item_rating.h"

#include <algorithm>
#include <numeric>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/ini.h"
#include "discussions/item_index.h"
#include "users/user_table.h"

namespace {

constexpr int max_stars = 5;
constexpr int max_automatic_ratings = 1'000;  // whatever the setting says

// Summed in 64 bits, since five int counters together can exceed an int.
int64_t num_ratings(const idx_item& item) {
    return std::accumulate(item.ratings.begin(), item.ratings.end(), int64_t{0});
}

// ratings[0] holds the one-star count, so counters of 1, 0, 0, 0, 2 make 1 + 10 = 11 stars.
int64_t total_stars(const idx_item& item) {
    int64_t total = 0;
    for (int stars = 1; stars <= max_stars; stars++) total += int64_t{stars} * item.ratings[stars - 1];
    return total;
}

Uinf* local_author(const idx_item& item) {
    return item.from_hid == host_id() ? uinfo_find(item.from_hid, item.from_uid) : nullptr;
}

// Brings the counts of the author up to date with a change of one item. One that is not live counts for nothing.
void count_change(const idx_item& before, const idx_item& after) {
    // One side may be the empty item, which names no author, so he is taken from the live one.
    Uinf* author = local_author(item_is_live(after) ? after : before);
    if (!author) return;
    const auto add = [&](user_int field, auto worth) {
        // With the difference, a first star raises total_posts_rated by 1 and a second by 0.
        const int64_t change = (item_is_live(after) ? worth(after) : 0) - (item_is_live(before) ? worth(before) : 0);
        uinfo_seti(*author, field, std::clamp<int64_t>(uinfo_geti(author, field) + change, 0, INT32_MAX));
    };
    add(user_int::total_posts, [](const idx_item&) { return 1; });
    add(user_int::total_posts_rated, [](const idx_item& item) { return int(num_ratings(item) > 0); });
    add(user_int::total_rating_count, num_ratings);
    add(user_int::total_rating_value, total_stars);
    uinfo_save2(*author);
}

int& counter_of(idx_item& item, int64_t stars) {
    return item.ratings[std::clamp<int64_t>(stars, 1, max_stars) - 1];
}

bool change_rating(int gid, int n, int stars, int by) {
    const std::optional<idx_item> before = idx_read_item(gid, n);
    if (!before) return false;
    idx_item after = *before;
    int& counter = counter_of(after, stars);
    // Taking a star from a counter at 0 leaves both versions equal, and the author's totals do not
    // move.
    counter = int(std::clamp<int64_t>(int64_t{counter} + by, 0, INT32_MAX));
    // The item goes first: if it cannot be written, the author's totals stay as they were.
    if (!idx_write_item(gid, after)) return false;
    count_change(*before, after);
    return true;
}

// The setting is "a b c": an author with a rated posts, which b people rated on average, gets c ratings that come as
// near to his average as whole stars can.
void item_submit_user_average_rating(const Uinf& author, idx_item& item) {
    int min_posts = 0, min_raters = 0, copies = 0;
    if (!parse_line3(ini_get(setting::submit_average_user_rating), min_posts, min_raters, copies)) return;
    if (min_posts <= 0 || min_raters <= 0 || copies <= 0) return;
    const int64_t posts = uinfo_geti(author, user_int::total_posts_rated);
    const int64_t count = uinfo_geti(author, user_int::total_rating_count);
    // Since min_posts and min_raters are positive here, passing this test also means that count is
    // above 0 for the division below.
    if (posts < min_posts || count < posts * min_raters) return;

    copies = std::min(copies, max_automatic_ratings);
    // With 90 stars from 20 ratings and 3 copies, 13.5 is rounded to 14. The loop then gives 14 /
    // 3 = 4, 10 / 2 = 5 and 5 / 1 = 5.
    int64_t left = int64_t(double(uinfo_geti(author, user_int::total_rating_value)) * copies / double(count) + 0.5);
    for (; copies > 0; copies--) {
        const int64_t stars = left / copies;
        left -= stars;
        counter_of(item, stars)++;
    }
}

}  // namespace

double item_get_rating(const idx_item& item) {
    const int64_t count = num_ratings(item);
    if (count <= 0 || count < ini_get_int(setting::min_ratings_before_average)) return -1;
    const double average = double(total_stars(item)) / double(count);
    return average < 0.5 ? -1 : average;
}

bool item_add_rating(int gid, int n, int stars) {
    return change_rating(gid, n, stars, 1);
}

bool item_del_rating(int gid, int n, int stars) {
    return change_rating(gid, n, stars, -1);
}

void item_count_for_author(int gid, const idx_item& item) {
    const Uinf* author = local_author(item);
    if (!author) return;
    idx_item rated = item;
    item_submit_user_average_rating(*author, rated);
    const bool is_rated = rated.ratings != item.ratings && idx_write_item(gid, rated);
    // If the starting stars could not be written, the item counts without them, as it is stored.
    count_change({}, is_rated ? rated : item);
}

// Needs the record with its length from before the deletion; with length 0 nothing would be taken
// off.
void item_uncount_for_author(const idx_item& item) {
    count_change(item, {});
}

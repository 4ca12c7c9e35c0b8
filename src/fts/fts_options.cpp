/*
 * Turns fts.conf into an fts_options, with the program's own settings filling the gaps. All values
 * are first collected as text, indexed by fts_option, and only then converted and forced into
 * their ranges, so file and program settings go through the same limits. The path helpers at the
 * end need no more than `dir` and, for the postings, `index_time`.
 */
#include "fts/fts_options.h"

#include <algorithm>
#include <array>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "fts/fts_format.h"

namespace {

// In fts.conf, in the order of fts_option.
constexpr std::array<std::string_view, fts_option_count> fini_names = {
    "headers",
    "item_words",
    "word_max",
    "word_total",
    "index_time",
    "max_groups",
    "index_numbers",
    "index_asian",
    "index_all",
    "log_level",
    "min_substring_lengths",
    "substring_lengths",
};

constexpr size_t max_headers = 40, max_substring_lengths = 20;
constexpr int wtotal_min = 100, wtotal_max = 10'000;
// Even the highest keeps group ids below 0xFFFE and 0xFFFF, which mark empty slots and links in
// the posting file.
constexpr int default_max_groups = 60'000, highest_max_groups = 65'500;  // a posting has 16 bits for it

using option_values = std::array<std::string, fts_option_count>;

size_t fts_ini_find(std::string_view key) {  // fts_option_count when there is none
    return std::ranges::find(fini_names, key) - fini_names.begin();
}

// The first token of a line is the key, in any case, and the rest its value. A key without a value
// is skipped, and of several lines with the same key the last one wins.
option_values read_values(const std::string& path, const fts_lookup& lookup) {
    option_values values;
    for (line_reader lines(path); const std::optional<std::string_view> line = lines.next();) {
        std::string_view value = *line;
        const text_piece key = token_next(value, " \t");
        if (!key || key->starts_with('#') || value.empty()) continue;
        if (const size_t n = fts_ini_find(str_lower(*key)); n < values.size())
            values[n] = value;
        else
            emsg("Unknown fts.conf key word {%s}\n", std::string(*key).c_str());
    }
    for (int n = 0; n < fts_option_count; n++) {
        // An option that the file leaves empty is asked of the program by its number.
        if (values[n].empty()) values[n] = lookup(n);
        dmsg("FTS:%d=[%s]\n", n, values[n].c_str());
    }
    return values;
}

}  // namespace

fts_options fts_read_ini(const std::string& dir, const fts_lookup& lookup) {
    fts_options options{dir};
    // fts_dir can be used already, as it needs only `dir`.
    const option_values values = read_values(fts_dir(options, "fts.conf"), lookup);
    const auto text = [&](fts_option which) -> const std::string& { return values[size_t(which)]; };
    const auto number = [&](fts_option which) { return str_to_int(text(which)); };
    const auto is_on = [&](fts_option which) { return strstri(text(which), "true").has_value(); };
    using enum fts_option;

    options.headers = token_split(text(headers), ", \t\n", max_headers + 1);
    options.item_words = number(item_words);
    options.word_max = number(word_max);
    // 0 stands for the maximum, not for the minimum: 0 gives 10,000, 50 gives 100, and 20,000
    // gives 10,000.
    options.wtotal = number(word_total) == 0 ? wtotal_max : std::clamp(number(word_total), wtotal_min, wtotal_max);
    options.index_time = is_on(index_time);
    options.max_groups =
        number(max_groups) <= 0 ? default_max_groups : std::min(number(max_groups), highest_max_groups);
    options.index_numbers = is_on(index_numbers);
    options.index_asian = is_on(index_asian);
    options.min_substring_length = std::max(number(min_substring_lengths), 1);
    // Lengths that no stored word can have are dropped, as is everything after the first twenty:
    // "0, 4, 13" leaves only 4.
    for (const std::string& each : token_split(text(substring_lengths), " \t,\r\n"))
        if (const int length = str_to_int(each); length > 0 && length <= int(fts_word_bytes))
            if (options.substring_lengths.size() < max_substring_lengths) options.substring_lengths.push_back(length);
    return options;
}

std::string fts_dir(const fts_options& options, std::string_view name) {
    return (options.dir + "/").append(name);
}

// Slots with a day take 9 bytes and those without 7, so the two kinds have separate files and a
// changed setting never reads one as the other.
std::string fts_point_path(const fts_options& options) {
    return fts_dir(options, options.index_time ? "pointx.fts" : "point.fts");
}

/*
 * Compares two sets of text files and writes a report of the lines that differ. Files are paired
 * by their bare name; those on one side only are listed as removed or added, and each pair is
 * walked line by line. Where two files part, a search ahead finds the place at which they agree
 * again, and what lies between is one change. The texts gather in a change_report, and the report
 * file is written in one go at the end.
 */
#include "admin/install_changes.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <span>

#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_file.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/kalto_alert.h"

namespace {

constexpr size_t default_look_ahead = 200, default_match_lines = 2;
constexpr const char* rule = "----------------------------------------\n";

using lines = std::span<const std::string>;

// Gives nothing if the file cannot be opened or reading breaks off, so that half a file is not
// taken for one whose end was deleted. An empty file gives an empty list.
std::optional<std::vector<std::string>> lib_read_file_lines(const std::string& path) {
    std::vector<std::string> all;
    line_reader file(path);
    while (const auto line = file.next()) all.emplace_back(lib_chop_eol(*line));
    return file.is_open() && !file.failed() ? std::optional(all) : std::nullopt;
}

// How many lines to pass over on each side to reach the next agreement.
struct skip {
    size_t old_lines, new_lines;
};

// The nearest place at which the two agree again; else their ends.
skip find_agreement(lines before, lines after, change_tuning tuning) {
    const size_t reach = tuning.look_ahead > 0 ? tuning.look_ahead : default_look_ahead;
    const size_t run = tuning.match_lines > 0 ? tuning.match_lines : default_match_lines;
    // The larger of the two distances grows outermost, so the closest agreement wins, and at equal
    // distance dropping old lines is tried before adding new ones. Old x,b,c against new y,b,c
    // gives {1,1}, since b,c follows on both sides.
    for (size_t far = 1; far < std::min(reach, std::max(before.size(), after.size())); far++)
        for (size_t near = 0; near <= far; near++)
            for (const skip each : {skip{far, near}, skip{near, far}})
                if (each.old_lines + run <= before.size() && each.new_lines + run <= after.size() &&
                    std::ranges::equal(before.subspan(each.old_lines, run), after.subspan(each.new_lines, run)))
                    return each;
    return {before.size(), after.size()};
}

struct file_changes {
    int count = 0;
    std::string details;

    void list(const char* word, lines all, size_t from, size_t many) {
        for (size_t n = from; n < from + many; n++)
            str_appendf(details, "%s %d:%s\n", word, int(n + 1), all[n].c_str());
    }
};

// Each round either steps over an equal pair or passes over at least one line, as find_agreement
// does not return two zeros while a line is left; so the loop ends. Old a,b,c against new a,x,b,c
// gives "Added 2:x" and a count of 1.
file_changes check_file_changes(lines before, lines after, change_tuning tuning) {
    file_changes found;
    for (size_t i = 0, j = 0; i < before.size() || j < after.size();) {
        if (i < before.size() && j < after.size() && before[i] == after[j]) {
            i++, j++;
            continue;
        }
        const auto [dropped, added] = find_agreement(before.subspan(i), after.subspan(j), tuning);
        // One line replaced by one needs no heading; from three lines in total the ranges are
        // announced.
        const bool is_block = dropped > 0 && added > 0 && dropped + added > 2;
        if (is_block)
            str_appendf(found.details, "Lines %d to %d replaced with lines %d to %d\n", int(i + 1), int(i + dropped),
                        int(j + 1), int(j + added));
        found.list(added ? "Was" : "Removed", before, i, dropped);
        if (is_block) found.details += '\n';
        // "Appended" is for new lines after the old file has ended. With nothing dropped, i still
        // stands where the old side goes on.
        found.list(dropped ? "Now" : i == before.size() ? "Appended" : "Added", after, j, added);
        found.details += '\n';
        // A replacement counts by its longer side: 3 lines that become 5 are 5 changes.
        found.count += int(std::max(dropped, added));
        i += dropped, j += added;
    }
    return found;
}

file_changes check_file_changes2(const std::string& old_path, const std::string& new_path, change_tuning tuning) {
    const auto before = lib_read_file_lines(old_path), after = lib_read_file_lines(new_path);
    return before && after ? check_file_changes(*before, *after, tuning) : file_changes();
}

using paths_by_name = std::map<std::string, std::string>;

// The map sorts by name, which sets the order of the report, and emplace keeps the first of two
// paths with the same name. Names containing "changes.txt" are left out, which also keeps out a
// report saved under such a name.
paths_by_name files_of(const std::string& pattern) {
    paths_by_name files;
    for (const std::string& path : wild_find(pattern).names)
        if (!lib_is_dir(path) && !str_contains(lib_file_name(path), "changes.txt"))
            files.emplace(lib_file_name(path), path);
    return files;
}

// Summary, unchanged files and details are gathered apart, because they are filled in together but
// stand in separate parts of the report.
struct change_report {
    bool verbose;
    std::string summary = {}, unchanged = {}, details = {};
    int changes = 0, files = 0;

    // Called once for each direction with the sides swapped. A file without a partner counts as
    // one change, however long it is.
    void note_unpaired(const char* word, const paths_by_name& side, const paths_by_name& other) {
        for (const auto& [name, path] : side) {
            if (other.contains(name)) continue;
            str_appendf(summary, "%s:[%s]\n", word, name.c_str());
            if (verbose) printf("%s:[%s]\n", word, name.c_str());
            changes++, files++;
        }
    }

    void note_pair(const std::string& name, const file_changes& found) {
        if (verbose) printf("Checking [%s]... %d changes\n", name.c_str(), found.count);
        // Unchanged pairs are not counted in files, so the total speaks of the files that differ.
        if (found.count == 0) return str_appendf(unchanged, "No Changes:[%s]\n", name.c_str());
        str_appendf(summary, "%d Changes:[%s]\n", found.count, name.c_str());
        str_appendf(details, "%s------------  %s   -----------\n%s%d Changes:\n\n%s%s\n\n", rule, name.c_str(), rule,
                    found.count, found.details.c_str(), rule);
        changes += found.count, files++;
    }
};

}  // namespace

bool check_dir_changes(const std::string& old_side, const std::string& new_side, const std::string& report_path,
                       change_tuning tuning, bool verbose) {
    // A directory stands for everything directly in it; anything else is taken as a pattern as it
    // is.
    const auto as_pattern = [](const std::string& side) { return lib_is_dir(side) ? side + "/*" : side; };
    const std::string old_pattern = as_pattern(old_side), new_pattern = as_pattern(new_side);
    imsg("Comparing [%s] to [%s]\n", old_pattern.c_str(), new_pattern.c_str());
    imsg("Saving changes to [%s] (%d,%d)\n", report_path.c_str(), tuning.look_ahead, tuning.match_lines);

    const paths_by_name before = files_of(old_pattern), after = files_of(new_pattern);
    change_report report{verbose};
    report.note_unpaired("Removed", before, after);
    report.note_unpaired("Added", after, before);
    for (const auto& [name, path] : before)
        if (after.contains(name)) report.note_pair(name, check_file_changes2(path, after.at(name), tuning));

    const std::string total = str_format("Total: %d changes over %d files\n", report.changes, report.files);
    imsg("%s", total.c_str());
    std::string text =
        str_format("Changes between %s and %s\nGenerated at %s by %s\n\nSummary Of Changes:\n\n", old_pattern.c_str(),
                   new_pattern.c_str(), get_time(time_now()).c_str(), kalto_server_info().c_str());
    text += report.summary + total + report.unchanged + "\nEnd Of Summary Of Changes\n\n\n";
    if (!report.details.empty())
        text += "The following contains a list of individual changes.\n"
                "Each line begins with the line number within the file.\n\n\n" +
                report.details;
    if (!file_replace(report_path, text)) {
        emsg("Can't write to [%s]\n", report_path.c_str());
        return false;
    }
    if (verbose) printf("Changes saved to %s\n", report_path.c_str());
    return true;
}

#include "web/changes.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <vector>

#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/parsedate.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini_docs.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/tpl.h"

namespace {

constexpr const char* history_begins_after = "2.0b";
constexpr std::string_view name_variable = "||program_name||";

enum class change_area { server, client, both };

struct change_line {
    std::string version;
    change_area area;
    bool is_fix;
    std::string text;
};

struct change_date {
    std::string version;
    std::string text;
    bool is_release;
};

// What the help page shows of a run of lines with the same version. The texts name the program by name_variable.
struct change_version {
    std::string version;
    std::vector<std::string> features, fixes;
};

struct history {
    std::vector<change_line> changes;
    std::vector<change_date> dates;
    std::vector<change_version> versions;
};

constexpr std::pair<change_area, const char*> area_titles[] = {
    {change_area::server, "Server / Web Browser"},
    {change_area::both, "Windows Client & Web Browser"},
    {change_area::client, "Windows Client Only"},
};

std::optional<history> known;
const change_version* shown = nullptr;  // the row that the help page is at

void take_line(history& into, std::string_view line) {
    const text_halves first = str_cut(str_until(line, "\r"), ' '), second = str_cut(first.after, ' ');
    if (line.starts_with('#') || !second.found) return;
    if (line.starts_with('d') || line.starts_with('x')) {
        into.dates.push_back({std::string(second.before), std::string(second.after), line.starts_with('d')});
    } else if (const text_halves third = str_cut(second.after, ' '); third.found) {
        const change_area area = second.before.starts_with('s')   ? change_area::server
                                 : second.before.starts_with('w') ? change_area::client
                                                                  : change_area::both;
        into.changes.push_back(
            {std::string(first.before), area, lib_stri_begins_with(third.before, "f"), std::string(third.after)});
    }
}

std::vector<change_version> by_version(const std::vector<change_line>& changes) {
    std::vector<change_version> versions;
    for (const change_line& change : changes) {
        if (versions.empty() || versions.back().version != change.version) versions.push_back({change.version});
        if (change.area == change_area::server || change.text.empty()) continue;
        (change.is_fix ? versions.back().fixes : versions.back().features)
            .push_back(str_replace(change.text, "Parlevo", name_variable));
    }
    return versions;
}

const history& the_history() {
    changes_init();
    return *known;
}

std::optional<std::string> date_of(std::string_view version) {
    std::optional<std::string> last;
    for (const change_date& date : the_history().dates)
        if (date.version == version) last = date.text;
    return last;
}

// ---- The table of releases

std::string today_text() {
    const mydate today = lib_mydate_now();
    return str_format("%d %s %d", today.day, lib_month_name(today.month), today.year);
}

std::string column(const std::string& since, const std::string& up_to, bool fixes) {
    const int after = lib_version_to_int(since), last = lib_version_to_int(up_to);
    std::string text;
    for (const auto& [area, title] : area_titles) {
        std::string items;
        for (const change_line& change : the_history().changes) {
            const int version = lib_version_to_int(change.version);
            if (version > after && version <= last && change.area == area && change.is_fix == fixes &&
                !change.text.empty())
                items += "<li>" + change.text + "</li>\n";
        }
        if (!items.empty()) str_appendf(text, "%s:<br><ul>\n%s</ul>\n", title, items.c_str());
    }
    return text;
}

std::string release_section(const std::string& since, const std::string& version) {
    const std::string cell = "<td ALIGN=\"LEFT\" VALIGN=\"TOP\"><small>";
    const std::string date = date_of(version).value_or(today_text());
    printf("Do version %s (%s) since ver %s\n", version.c_str(), date.c_str(), since.c_str());

    std::string text = "<!-- Version " + version + " -->\n<tr>";
    text += cell + "<b>" + version + "<br>" + date + "</b><br>\nNew Settings:<br>\n\n";
    text += ini_make_changes2(since, version) + "</small></td>";
    text += cell + "\n" + column(since, version, false) + "&nbsp;</small></td>";
    text += cell + "\n" + column(since, version, true) + "&nbsp;</small></td>";
    return text + "</tr>\n<!-- End of Version " + version + " -->\n\n\n";
}

// ---- The help page

void show_texts(const std::vector<std::string>& texts) {
    if (texts.empty()) {
        tpl_set("text", lang_get("None"));
        tpl_show_cb();
    }
    for (const std::string& text : texts) {
        tpl_set("text", str_replace(lang_oget(text), name_variable, kalto_program_name()));
        tpl_show_cb();
    }
}

}  // namespace

void changes_init() {
    if (known) return;
    known.emplace();
    for (line_reader lines(file_root("changes.txt")); const auto line = lines.next();) take_line(*known, *line);
    known->versions = by_version(known->changes);
}

void changes_free() {
    shown = nullptr;
    known.reset();
}

bool changes_do() {
    const char* path = "changes.htm";
    pmsg("Creating changes file [%s] ...\n", path);
    std::vector<std::string> releases;  // the newest first
    for (const change_date& date : the_history().dates)
        if (date.is_release) releases.push_back(date.version);
    releases.emplace_back(history_begins_after);

    std::string page;
    for (size_t i = 1; i < releases.size(); i++) page += release_section(releases[i], releases[i - 1]);
    if (!file_replace(path, page)) {
        pmsg("Can't create file [%s]\n", path);
        return false;
    }
    pmsg("Created changes file [%s]\n", path);
    return true;
}

void changes_lang_do(const std::function<void(const std::string& text)>& each) {
    for (const change_version& version : the_history().versions) {
        std::ranges::for_each(version.features, each);
        std::ranges::for_each(version.fixes, each);
    }
}

void changes_cb_begin() {
    shown = nullptr;
}

void changes_cb1() {
    for (const change_version& version : the_history().versions) {
        if (version.features.empty() && version.fixes.empty()) continue;
        shown = &version;
        tpl_set("version", version.version);
        tpl_set("version_date", lib_date_string(parsedate(date_of(version.version).value_or(""))));
        tpl_show_cb();
    }
}

void changes_cb2() {
    if (shown) show_texts(shown->features);
}

void changes_cb3() {
    if (shown) show_texts(shown->fixes);
}

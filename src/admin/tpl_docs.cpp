#include "admin/tpl_docs.h"

#include <algorithm>
#include <array>

#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "users/pref_table.h"

namespace {

constexpr size_t max_templates = 999;
constexpr size_t max_usage_length = 4999;
constexpr const char* cell_start = "<td align=\"left\" valign=\"top\"><small>";
constexpr const char* cell_end = "</small></td>";
constexpr const char* sample_link = "parlevo?tok=1_23_456789";

void add_cell(std::string& out, const std::string& text) {
    str_appendf(out, "%s\n%s\n%s", cell_start, text.c_str(), cell_end);
}

// ---- The list of templates

// A template is of the first class that has one of its marks in a line before its <html>; every one is of the last.
// Those that another template includes need no mark for that.
struct page_class {
    std::string_view mark, other_mark;
    const char *colour, *plural;
};

constexpr page_class page_classes[] = {
    {"Contains no content visible", "||include||admin_area.htm||", "purple", "administrator pages"},
    {"Contains no visible", "Contains no visible", "green", "non visible pages"},
    {"included", "included", "black", "included pages"},
    {"", "", "black", "normal pages"},
};
constexpr size_t normal_page = std::size(page_classes) - 1, included_page = normal_page - 1;

struct page_summary {
    std::string usage;
    size_t page_class = normal_page;
};

bool is_template(const std::string& path) {
    const auto has = [&path](std::string_view part) { return str_contains(path, part); };
    return !lib_is_dir(path) && !has("pile.dat") && !has("cvsignore") && (has(".htm") || has(".js") || has(".txt"));
}

page_summary summarize(const std::string& path) {
    constexpr std::string_view usage_mark = "# -- ";
    page_summary summary;
    for (line_reader lines(path); const auto line = lines.next();) {
        if (line->starts_with("<html>")) break;
        if (line->starts_with(usage_mark)) summary.usage.append(line->substr(usage_mark.size())).append("\n");
        for (size_t i = 0; i < summary.page_class; i++)
            if (str_contains(*line, page_classes[i].mark) || str_contains(*line, page_classes[i].other_mark))
                summary.page_class = i;
    }
    summary.usage = stringwidth(summary.usage, max_usage_length);
    return summary;
}

void add_page_head(std::string& out) {
    out += "<html>\n"
           "<body bgcolor=\"#000033\" text=\"#FFFFFF\" link=\"#FFff00\" vlink=\"#ff8000\" alink=\"#FFFFFF\" "
           "style=\"font-family: Verdana\">\n"
           "<table cellpadding=\"2\" cellspacing=\"0\" border=\"1\">\n"
           "<tr>\n";
    for (const char* title : {"Filename", "Usage"})
        str_appendf(out,
                    "<th align=\"left\" valign=\"top\" bgcolor=\"#666666\" width=\"20%%\" height=\"13\">"
                    "<small><font face=\"Verdana, Arial\">%s</font></small></th>\n",
                    title);
    out += "</tr>\n";
}

void add_page_row(std::string& out, const std::string& path, const page_summary& summary) {
    std::string name(lib_file_name(path));
    if (summary.page_class == normal_page) name = "<b>" + name + "</b>";
    str_appendf(out, "<tr>%s<font color=\"%s\">%s</font>%s\n", cell_start, page_classes[summary.page_class].colour,
                name.c_str(), cell_end);
    add_cell(out, summary.usage.empty() ? "&nbsp;" : summary.usage);
    out += "</tr>\n";
}

// ---- The list of variables

void tpl_var_head(std::string& out, const std::string& heading) {
    str_appendf(out, "<tr><th colspan=3 align=\"left\" valign=\"top\">%s\n</th></tr>\n", heading.c_str());
}

void tpl_var_line(std::string& out, const std::string& name, const std::string& example,
                  const std::string& description) {
    str_appendf(out, "<tr>%s<font color=\"purple\">%s</font>%s\n", cell_start, name.c_str(), cell_end);
    add_cell(out, example.starts_with('&') ? sample_link + example : example);
    out += "\n";
    add_cell(out, description);
    out += "</tr>\n";
}

std::string test_example(const std::string& variable) {
    return "||ifdef||" + variable + "||...";
}

std::string without_first_blank(std::string_view text) {
    return std::string(text.substr(text.starts_with(' ')));
}

std::string without_last_blank(std::string_view text) {
    return std::string(text.substr(0, text.size() - text.ends_with(' ')));
}

// A line of vars.txt: "*Heading" or "name * example * description".
void add_listed_variable(std::string& out, std::string_view line) {
    if (line.starts_with('#')) return;
    if (line.starts_with('*')) return tpl_var_head(out, std::string(line.substr(1)) + "\n");

    const text_halves first = str_cut(line, '*');
    const text_halves second = str_cut(first.after, '*');
    if (!second.found) return;
    const std::string name = without_last_blank(first.before);
    const std::string example = without_first_blank(without_last_blank(second.before));
    tpl_var_line(out, name, example == "x" ? test_example(name) + "||endif||" : example,
                 without_first_blank(second.after) + "\n");
}

// A field is a line "FIELD_name Title" and, directly behind it, a line "FIELD_help Text".
void add_user_fields(std::string& out) {
    constexpr std::string_view title_key = "_name", help_key = "_help";
    line_reader lines("user_fields.eg");
    if (!lines.is_open()) return;

    tpl_var_head(out, "User Detail and Permission Values (from the Parlevo server user_fields.dat file.)");
    std::string variable, title;
    while (const auto line = lines.next()) {
        if (line->empty() || line->starts_with('#')) continue;
        const text_halves parts = str_cut(*line, ' ');
        if (parts.before.ends_with(title_key)) {
            variable = "user_" + std::string(parts.before.substr(0, parts.before.size() - title_key.size()));
            title = parts.after;
            continue;
        }
        if (parts.before.ends_with(help_key) && !variable.empty())
            tpl_var_line(out, variable, variable.starts_with("user_f_") ? test_example(variable) : "value",
                         title + " - " + std::string(parts.after));
        variable.clear();
    }
    tpl_var_line(out, "user_f_is_guest", test_example("user_f_is_guest"), "If this user using a guest login");
}

void add_preferences(std::string& out) {
    tpl_var_head(out, "User Preference Values (versions 1.4k and later only)");
    user_for_each_pref([&out](std::string_view name, std::string_view title, bool is_flag, std::string_view built_in) {
        const std::string variable = "pref_value_" + std::string(name);
        const std::string value(built_in.empty() ? " &nbsp;" : built_in);
        tpl_var_line(out, variable, is_flag ? test_example(variable) : value, std::string(title));
    });
}

void add_settings(std::string& out) {
    tpl_var_head(out, "Configuration (initialisation) File Settings");
    tpl_var_line(out, "ini_*", test_example("ini_*"),
                 "Replace the * by the name of any configuration setting flag value. "
                 "For example ||ifdef||ini_smtp_listen||");
    tpl_var_line(out, "ini_*", "value",
                 "Replace the * by the name of any configuration setting non-flag value. For example ||ini_manager||");
}

bool cannot_open(const std::string& path) {
    emsg("Can't open [%s]\n", path.c_str());
    return false;
}

}  // namespace

bool tpl_make_docs(bool full_page) {
    const std::string path = "tpldocs.htm";
    imsg_set_install(true);

    std::string out;
    if (full_page) add_page_head(out);
    std::vector<std::string> files = wild_find("tpl/*.*", max_templates).names;
    std::sort(files.begin(), files.end());
    std::erase_if(files, [](const std::string& file) { return !is_template(file); });
    std::string all_text;
    for (const std::string& file : files) all_text += lib_file_read(file).value_or("");
    std::array<int, std::size(page_classes)> counts{};
    for (const std::string& file : files) {
        page_summary summary = summarize(file);
        if (str_contains(all_text, "||include||" + std::string(lib_file_name(file)) + "||"))
            summary.page_class = std::min(summary.page_class, included_page);
        add_page_row(out, file, summary);
        counts[summary.page_class]++;
    }
    out += "</table><p>\n";
    for (size_t i = 0; i < counts.size(); i++)
        str_appendf(out, "There are %d %s<br>\n", counts[i], page_classes[i].plural);
    if (full_page) out += "</body></html>\n";

    if (!file_replace(path, out)) return cannot_open(path);
    pmsg("Created template docs in [%s]\n", path.c_str());
    return true;
}

bool tpl_make_var_docs() {
    const std::string list_path = "vars.txt", path = "docs/tplvars.htm";
    line_reader listed(list_path);
    if (!listed.is_open()) return cannot_open(list_path);

    std::string out = lib_file_read("docs/tplvars1.htm").value_or("");
    while (const auto line = listed.next()) add_listed_variable(out, *line);
    add_user_fields(out);
    add_preferences(out);
    add_settings(out);
    out += lib_file_read("docs/tplvars2.htm").value_or("");
    return !listed.failed() && file_replace(path, out);
}

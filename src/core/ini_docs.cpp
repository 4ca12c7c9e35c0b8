#include "core/ini_docs.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/kalto.h"

namespace {

constexpr const char* coloured_row = "  <tr BGCOLOR=\"#77AADD\">\n";

bool is_heading(const ini_row& row) {
    return row.type == ini_type::heading;
}

bool write_page(const char* path, std::string_view page) {
    const bool written = file_replace(path, page);
    if (written)
        pmsg("Create file [%s]\n", path);
    else
        pmsg("Can't create file [%s]\n", path);
    return written;
}

// ---- The settings reference

std::string ini_doc_line(const char* open, const char* close, const std::string& text) {
    return str_format("    %s%s%s\n", open, text.empty() ? "&nbsp;" : text.c_str(), close);
}

std::string header_cell(const char* text) {
    return ini_doc_line("<th>", "</th>", text);
}

std::string data_cell(const std::string& text) {
    return ini_doc_line("<td>", "</td>", text);
}

std::string ini_make_tag2(const char* name, const char* text) {
    return str_format("<a name=\"i_%s\">%s</a>", name, *text ? text : "&nbsp;");
}

// A section is known by the first three letters of its title.
std::string ini_make_tag3(const char* title) {
    return str_format("<a name=\"section_%.3s\">%s</a>", title, title);
}

std::string section_index() {
    std::string text = "Settings are separated into the following sections:<br>\n";
    const std::span<const ini_row> table = ini_table();
    for (auto row = table.begin(); row != table.end(); ++row) {
        if (!is_heading(*row)) continue;
        const int count = static_cast<int>(std::find_if(row + 1, table.end(), is_heading) - (row + 1));
        if (count > 0)
            str_appendf(text, "<a href=\"#section_%.3s\">%s</a> (%d settings)<br>\n", row->name, row->name, count);
    }
    return text;
}

std::string table_row(const ini_row& row) {
    if (is_heading(row)) {
        std::string text = coloured_row + data_cell(ini_make_tag3(row.name));
        for (int i = 0; i < 5; i++) text += data_cell("");
        return text + "  </tr>\n";
    }
    std::string example = row.example;
    // This one is so long that it would squeeze the descriptions.
    if (const size_t cut = example.find(" /usr"); row.index == setting::auto_login && cut != example.npos)
        example.insert(cut, "<br>");
    return "  <tr>\n" + data_cell(row.name) + data_cell(ini_type_name(row.type)) + data_cell(row.default_value) +
           data_cell(example) + data_cell(ini_make_tag2(row.name, row.help)) + data_cell(row.version) + "  </tr>\n";
}

// ---- Questions and answers

// The questions as links (the index), or with their answers.
std::string misc_pass(const std::vector<std::string>& lines, bool index) {
    enum class part { preface, question, answer };
    part within = part::preface;
    int number = 1;
    std::string text;
    for (const std::string& line : lines) {
        if (within != part::question && lib_stri_begins_with(line, "Q:")) {
            if (!index && within == part::answer) text += "</li>\n";
            text += index ? str_format("<li>\n<a href=\"#q%d\">\n", number)
                          : str_format("<li>\n<a name=\"q%d\">\n<font color='purple'>\n", number);
            number++;
            within = part::question;
        } else if (within == part::question && lib_stri_begins_with(line, "A:")) {
            text += index ? "</a>\n</li>\n" : "</a>\n</font>\n";
            within = part::answer;
        } else if (within != part::answer) {
            text += line + "\n";
        } else if (!index) {
            text += line.empty() ? "\n<br><br>\n" : line + "\n";
        }
    }
    return text;
}

}  // namespace

bool ini_make_docs() {
    imsg_set_install(true);
    pmsg("Creating ini doc file [%s] ...\n", "inidocs.htm");
    std::string page = section_index();
    page += "<table CELLPADDING=\"1\" CELLSPACING=\"0\" BORDER=\"1\" width=\"100%\" style=\"font-size:13px\">\n";
    page += coloured_row + header_cell("Name") + header_cell("Type") + header_cell("Default") + header_cell("Example") +
            ini_doc_line("<th WIDTH=\"100%\">", "</th>", "Description") + header_cell("Version Added") + "  </tr>\n";
    for (const ini_row& row : ini_table()) page += table_row(row);
    return write_page("inidocs.htm", page + "</table>\n");
}

bool ini_make_changes(std::string_view previous_version) {
    pmsg("Creating ini changes file [%s] ...\n", "inichanges.htm");
    return write_page("inichanges.htm", ini_make_changes2(previous_version, kalto_program_version()));
}

std::string ini_make_changes2(std::string_view since, std::string_view up_to) {
    const int after = lib_version_to_int(since), last = lib_version_to_int(up_to);
    std::string links;
    for (const ini_row& row : ini_table()) {
        const int version = lib_version_to_int(row.version);
        if (is_heading(row) || version <= after || version > last) continue;
        str_appendf(links, "%s<a href=\"configs.htm#i_%s\">%s</a>\n", links.empty() ? "" : ", ", row.name, row.name);
    }
    return links.empty() ? "None\n" : links;
}

std::string ini_make_tag(const char* name) {
    return ini_make_tag2(name, name);
}

bool docs_create_misc() {
    imsg_set_install(true);
    const std::optional<std::string> source = lib_file_read("misc.txt");
    if (!source) {
        emsg("Can't read misc.txt");
        return false;
    }
    const std::vector<std::string> lines = line_split(*source);

    const std::string page =
        "<!-- This file is automatically generated by parlevosvr -docs_create_misc -->\n"
        "Below are some answers to various questions we have been asked that we haven't put the answers to anywhere "
        "else in the manual.\n"
        "<ol>\n\n" +
        misc_pass(lines, true) + "</ol><ol>\n" + misc_pass(lines, false) + "</ol>\n";
    if (!file_replace("docs/misc.htm", page)) {
        emsg("Failed to write to docs/misc.htm");
        return false;
    }
    printf("Created docs/misc.htm from misc.txt\n");
    return true;
}

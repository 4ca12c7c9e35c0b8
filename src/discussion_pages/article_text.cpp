/*
 * Writes the text of an article into the reply: for reading, for editing or as a quotation. A
 * browser gets HTML or the contents of a text field, and the desktop client gets an encoded
 * string, so each writer chooses by the kind of client. For reading, the body is followed by the
 * article's files. Line breaks that were put in for mail are taken out before a browser sees the
 * body, to read or to edit.
 */
#include "discussion_pages/article_text.h"

#include <utility>

#include "base/lib_encode.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "discussions/ifile.h"
#include "discussions/item_index.h"
#include "discussions/item_text.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr size_t wrapped_width = 80;

bool is_quotation(std::string_view line) {
    return line.starts_with('>');
}

// A long line was broken for mail and news, behind a blank and where the next word had no room. A page has a width of
// its own, so those breaks are taken out again.
std::string unwrapped(std::string_view body) {
    std::string text;
    while (const text_piece line = line_next(body)) {
        // line_next has moved body past the line, so this is the start of the following one. It is
        // empty at the end, before an empty line and before an indented one, and then the break
        // stays.
        const std::string_view next_word = str_until(body, white_space);
        const bool goes_on = line->ends_with(' ') && !next_word.empty() && !is_quotation(next_word) &&
                             line->size() + next_word.size() + 1 >= wrapped_width;
        text.append(*line).append(goes_on ? "" : "\n");
    }
    return text;
}

// Quoted lines are set off, and lose their first mark.
std::string body_as_html(std::string_view body) {
    const std::string text = unwrapped(body);
    std::string html, run;
    bool quoting = false;
    const auto end_run = [&] {
        // Takes the run and leaves it empty for the next. The text is converted before the tags go
        // round it, and a run of nothing but empty lines gives no element.
        const std::string lines = lib_html_replace(str_trim(std::exchange(run, {}), "\n"));
        if (!lines.empty()) html += quoting ? "<blockquote>" + lines + "</blockquote>" : "<p>" + lines + "</p>";
    };
    for (std::string_view rest = text; const text_piece line = line_next(rest);) {
        // The run must end before quoting changes, since end_run chooses the element by its old
        // value.
        if (is_quotation(*line) != quoting) end_run();
        quoting = is_quotation(*line);
        // One mark goes, with a blank behind it if there is one, so a quotation within a quotation
        // still shows its inner mark.
        run.append(line->substr(!quoting ? 0 : line->starts_with("> ") ? 2 : 1)).push_back('\n');
    }
    // The last run has no change after it that would end it.
    end_run();
    return html;
}

void write_file(int gid, const idx_item& item, int place, const ifile_rec& file) {
    const int64_t size = ifile_size(gid, file.fid);
    const std::string size_text = lib_bytes_string(size);
    tpl_set("attachment_winname", cmd_winname(file.name));
    // Newer clients get the file as a line of its own, with name and size encoded. Older ones get
    // the variables alone, and a browser also gets a link unless the files are withheld.
    if (cur.zelvik_client_version >= lib_version_to_int("2.4a")) {
        hprintf("\r\nattach%d %d:%s:%s", place, file.fid, lib_string_encode(file.name).c_str(),
                lib_string_encode(size_text).c_str());
        return;
    }
    tpl_set_int("attach_fid", file.fid);
    tpl_set("attach_name", file.name);
    tpl_set_if("attach_size", size > 0, size_text);
    if (cur.is_zelvik_client || item.files_withheld) return;
    hprintf("\r\n<br>\r\n%s: <a target=\"attach\" href=\"%s\">%s</a> (%s)\r\n\r\n", lang_get("Attachment"),
            article_file_ref(gid, file.fid).c_str(), lib_html_encode(file.name).c_str(), size_text.c_str());
}

}  // namespace

void article_set_head_vars(std::string_view text) {
    while (const text_piece line = line_next(text)) {
        // An empty line ends the headers; what follows is the body, where a colon means nothing.
        if (line->empty()) return;
        const text_halves header = str_cut(*line, ':');
        if (!header.found) continue;
        // Drops at most one blank after the colon, by using the test's 0 or 1 as the offset. Names
        // are put in lower case, so a template finds them however the sender wrote them.
        const std::string name = str_lower(header.before), value(header.after.substr(header.after.starts_with(' ')));
        tpl_set2("h_", name, value);
        if (name == "date") tpl_set("h_date2", lang_covert_datetime(value));
    }
}

void article_write(int gid, const idx_item& item) {
    const std::optional<std::string> text = item_get_item(gid, item);
    if (!text) {
        // The failure takes the place of the article, and its files are not written either.
        const std::string failure =
            str_format("%s %d:%d %s\n", lang_get("Message not found"), gid, item.number, item_err().c_str());
        hprint(cur.is_zelvik_client ? lib_string_encode(failure) + "\r\n" : lib_html_encode(failure));
        return;
    }
    hprint(cur.is_zelvik_client ? lib_string_encode(item_body(*text)) : body_as_html(item_body(*text)));
    for (int place = 0; const int fid : item.fids) {
        // Counted before the file is looked up, so a file that is gone leaves a gap: of three with
        // the second missing, the others keep places 1 and 3.
        place++;
        if (const std::optional<ifile_rec> file = ifile_get(gid, fid)) write_file(gid, item, place, *file);
    }
    hprint("\r\n");
}

void article_write_for_editing(std::string_view text) {
    const std::string_view body = item_body(text);
    hprint(cur.is_zelvik_client ? lib_string_encode(body) : lib_textarea_encode(unwrapped(body)));
}

void article_write_quoted(std::string_view text) {
    const std::string date = item_text_header(text, "Date").value_or(""),
                      signature = item_text_header(text, "From").value_or("");
    // A missing date and one that cannot be shown both end in the vague wording below.
    const std::string shown_date = date.empty() ? "" : lang_covert_datetime(date);
    const std::string when = shown_date.empty() ? lang_get("Some time ago") : lang_stringf("On %s", shown_date.c_str());
    // The name alone: visitors of the public forum read this too, and collectors of addresses.
    const std::string from(str_trim(str_until(lib_extract_email_name(signature), "@")));
    std::string quotation = str_format("%s, %s %s:\n", when.c_str(),
                                       from.empty() ? lang_get("an anonymous person") : from.c_str(), lang_get("said"));
    const std::string_view mark = lang_get(">");
    // Each line gets a mark, also an empty one or one that is already quoted, so marks add up with
    // each reply.
    for (std::string_view rest = item_body(text); const text_piece line = line_next(rest);)
        quotation.append(mark).append(*line).push_back('\n');
    hprint(cur.is_zelvik_client ? lib_string_encode(quotation) : lib_textarea_encode(quotation));
}

std::string article_file_ref(int gid, int fid) {
    const std::string address = ifile_ref2(gid, fid, cur.user.token);
    // For a browser the address is already encoded to stand in an attribute, so callers must not
    // encode it again.
    return cur.is_zelvik_client ? address : lib_textarea_encode(address);
}

// The files of a group or chat room: the list, newest first, and each of them.
#include <algorithm>
#include <memory>

#include "account/cmd_user.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "discussion_pages/article_rows.h"
#include "discussion_pages/article_text.h"
#include "discussion_pages/cmd_group_items.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussions/group_index.h"
#include "discussions/item_text.h"
#include "messages/msg_page.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/routes.h"
#include "web/tpl.h"

namespace {

// Pages through the files of a group, deletes one, and sends one to a member or a visitor. The
// list commands meet in r_files_search, which reckons the position to start from and gives
// show_files to article_scan_make as the function that shows the rows. Deleting and sending fetch
// the record of the file first, then ask has_feature and the rights to the file itself; root skips
// both questions in cmd_delete_file and cmd_read_file.
constexpr size_t max_search_bytes = 1000;

// A group that cannot be found counts as one without the feature, so its files are refused.
bool has_feature(int gid) {
    const gdat* group = group_local(gid);
    return group && group_feature_allowed(*group, cmd_cur_inf());
}

bool may_delete(int gid, const ifile_rec& file) {
    return cur.user.isroot || (has_feature(gid) && user_can_delete_ifile(gid, file, cmd_cur_hid(), cmd_cur_uid()));
}

// Fills the variables for one row and then has the template write it. The row must carry a file,
// as its pointer is followed without a test.
void show_row(int gid, const thread_node& row) {
    const ifile_rec& file = *row.file;
    tpl_set_int("rec_num", file.fid);
    tpl_set_int("item_num", file.item);
    tpl_set("fname", file.name);
    tpl_set("file_size", lib_bytes_string(ifile_size(gid, file.fid)));
    tpl_set("file_ref", article_file_ref(gid, file.fid));
    tpl_set("item_ref", article_ref({gid}, file.item));
    tpl_set_alt("subject", file.message, lang_get("(No Subject)"));
    tpl_set("date", item_get_header(gid, file.item, "date").value_or(lang_get("unknown")));
    tpl_set("file_time", msg_when(row.item.date));
    tpl_set("from", file.from_name);
    tpl_set("author", article_author(row.item));
    // Host, user and name in one value: hid 1, uid 42 and the name Ann give 1:42:Ann.
    tpl_setf("from_full", "%d:%d:%s", file.from_hid, file.from_uid, file.from_name.c_str());
    tpl_set("from_ref", cmd_user_ref(file.from_hid, file.from_uid, file.from_name));
    tpl_set_if("delete_ref", may_delete(gid, file), cmd_ref("cmd_delete_file", "&gid=%d&fid=%d", gid, file.fid));
    tpl_show_cb();
}

// Carries the search along, so that turning a page keeps it. The text is cut before it is encoded,
// since a cut afterwards could split an escape such as %20.
std::string files_ref(int gid, int top) {
    return cmd_ref("r_files_search", "&gid=%d&page_top=%d&search_string=%s%s", gid, top,
                   ref_encode(utf8_cut(form_find("search_string"), max_search_bytes)).c_str(),
                   form_def("ismatchall") ? "&ismatchall=on" : "");
}

void show_files(article_scan& scan) {
    const article_query& query = scan.query;
    const int gid = query.gid, lowest = scan.rows.empty() ? 0 : article_position(scan.rows.front());
    cmd_tpl_set_group_page(gid);
    tpl_set("search_string", form_find("search_string"));
    tpl_reset("ismatchall");
    tpl_set_on("isless", scan.isless);
    tpl_set_on("ismore", scan.ismore);
    tpl_set_on("no_items", scan.rows.empty());
    tpl_set_int("page_top", query.start);
    // A first value, for whatever the template writes before the rows: start 100 with 20 to a page
    // gives 81, and start 5 gives 1.
    tpl_set_int("page_end", std::max(query.start - query.page_size + 1, 1));
    tpl_set("newer_ref", files_ref(gid, query.start + query.page_size));
    // The older page begins right below the lowest row shown, not a fixed number of positions
    // down, because a search may have passed over files in between.
    tpl_set("older_ref", files_ref(gid, lowest - 1));
    tpl_set_callback([&] {
        // The lowest position stands in front, so the rows are walked backwards to put the newest
        // on top.
        std::for_each(scan.rows.rbegin(), scan.rows.rend(), [gid](const thread_node& row) { show_row(gid, row); });
        // From here on the template sees the position really reached, in place of the value
        // reckoned from the page size.
        tpl_set_int("page_end", lowest);
    });
    tpl_show2("files.htm");
}

template <int pages_up>
void r_files_search(chan& c) {
    const int gid = form_find_int("gid"), size = article_page_size();
    if (!disc_check(gid)) return;
    const int64_t newest = group_local(gid)->fmax, top = form_find_int("page_top");
    // A page_top of 0 stands for the newest. With newest 500 and pages of 20, going up from 495
    // gives 515, cut to 500, and going down from 10 gives -10, raised to 0. The sum is made in 64
    // bits, so a huge page_top cannot overflow before it is clamped.
    const int start = int(std::clamp<int64_t>((top == 0 ? newest : top) + pages_up * size, 0, newest));
    const article_filter filter{.show_ignored = true,
                                .search = cmd_search_start(form_find("search_string"), form_def("ismatchall"))};
    article_scan_make(c, {gid, cmd_item_viewer(gid), filter, true, start, false, size}, show_files);
}

void r_files_menu(chan&) {
    const int gid = form_find_int("gid");
    if (!disc_check(gid)) return;
    tpl_set_on("isfiles", true);
    cmd_g_menu(gid);
}

void cmd_delete_file(chan&) {
    const int gid = form_find_int("gid"), fid = form_find_int("fid");
    const std::optional<ifile_rec> file = ifile_get(gid, fid);
    // When the file is missing, all but root get the same refusal as for a file they may not
    // delete, so the answer does not tell them which it was. Root goes on and learns that the
    // deletion failed.
    if (file ? !may_delete(gid, *file) : !cur.user.isroot)
        return cmd_ok_lang(false, "You aren't allowed to delete that file");
    if (!file || !ifile_delete(gid, fid)) return cmd_ok_lang(false, "Could not delete file");
    const char* text = lang_get("File successfully deleted");
    if (!cmd_go_back(text, files_ref(gid, form_find_int("page_top")))) cmd_ok(true, text);
}

// ---- One of them

void send_group_file(chan& c, int gid, int fid, const ifile_rec& file) {
    // The stored type is sent only as far as cmd_harmless_type gives one back; otherwise the file
    // goes out as download_type.
    cmd_web_file2(c, file_ifile_n(gid, fid), cmd_harmless_type(file.content_type).value_or(download_type), false);
}

// files/<group>/<file>[/name], for visitors.
void serve_group_file(chan& c) {
    const std::string& path = c.head->path;
    imsg("request of file (%s)\n", path.c_str());
    // Either of the two settings is enough to open this way.
    if (!ini_true(setting::direct_discussion_group_access) && !ini_true(setting::direct_discussion_group_file_access))
        return cmd_plain(
            "Unauthenticated access to discussion group files is not available unless the administrator turns on the direct_discussion_group_file_access setting\r\n");
    const text_halves ids = str_cut(str_cut(path, '/').after, '/');
    if (!ids.found)
        return cmd_plain(str_format("%s (%s)\n", lang_get("Invalid request"), lib_script_fix(path).c_str()));
    const int gid = str_to_int(ids.before), fid = str_to_int(ids.after);
    const std::optional<ifile_rec> file = ifile_get(gid, fid);
    if (!file)
        return cmd_plain(str_format(
            "%s\n", lang_get("That attachment has been deleted - either intentionally, or because it was too old.")));
    // The right to read is asked for hid and uid -1, whoever is asking, so this path gives out
    // only what a visitor may have.
    if (!has_feature(gid) || !user_can_read_ifile(gid, *file, -1, -1))
        return cmd_plain(lang_get("That attachment is not available to unauthenticated users\n"));
    dmsg("Found files entry %d %d\n", gid, fid);
    send_group_file(c, gid, fid, *file);
}

void cmd_read_file(chan& c) {
    const int gid = form_find_int("gid"), fid = form_find_int("fid");
    const std::optional<ifile_rec> file = ifile_get(gid, fid);
    if (!file)
        cmd_plain(
            cur.is_zelvik_client
                ? lang_get("That attachment is has been deleted - either intentionally, or because it was too old.\n")
                : lang_get("That attachment has been deleted - either intentionally, or because it was too old.\n"));
    else if (!cur.user.isroot && (!has_feature(gid) || !user_can_read_ifile(gid, *file, cur.user.hid, cur.user.uid)))
        cmd_plain(lang_get("You don't have permission to view that attachment\n"));
    else
        send_group_file(c, gid, fid, *file);
}

// The three ways of paging are one function with 0, 1 or -1 pages to go up; cmd_chat_files is the
// same list under another name.
const command_table commands{
    {chain::any_user, 62, "r_files_search", match::either, r_files_search<0>},
    {chain::any_user, 63, "r_files_up", match::either, r_files_search<1>},
    {chain::any_user, 64, "r_files_down", match::either, r_files_search<-1>},
    {chain::any_user, 65, "r_files_menu", match::either, r_files_menu},
    {chain::any_user, 66, "cmd_delete_file", match::either, cmd_delete_file, sent_from::own_form},
    {chain::any_user, 67, "cmd_chat_files", match::either, r_files_search<0>},
    {chain::any_user, 81, "cmd_read_file", match::either, cmd_read_file},
};

const route_table routes{{"files/#", serve_group_file}};

}  // namespace

// The lists of messages: which there are, searching and paging, their rows.
#include <algorithm>
#include <memory>
#include <utility>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "messages/msg_page.h"
#include "messages/msg_recipients.h"
#include "messages/sendmsg.h"
#include "messages/umsg_broadcast.h"
#include "messages/umsg_list.h"
#include "messages/umsg_summary.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/user_create.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

constexpr int max_page = 1'000'000;
constexpr int max_rows = 100;
constexpr size_t max_search_bytes = 200;
constexpr size_t preview_bytes = 120;

struct list_kind {
    msg_page type;
    const char* name;
    umsg_query query;
};

// In the order in which they are offered.
const list_kind list_kinds[] = {
    {msg_page::all, lang_mark("Inbox"), {.type = umsg_types::received_or_sent, .folder = 0}},
    {msg_page::news, lang_mark("New"), {.unread_only = true, .marked_only = true}},
    {msg_page::received, lang_mark("Received"), {.type = umsg_types::received}},
    {msg_page::sent, lang_mark("Sent"), {.type = umsg_types::sent}},
    {msg_page::marked, lang_mark("Marked"), {.marked_only = true}},
    {msg_page::drafts, lang_mark("Drafts"), {.type = umsg_types::draft}},
    {msg_page::reminders, lang_mark("Reminders"), {.type = umsg_types::reminder}},
    {msg_page::trash, lang_mark("Trash"), {.trash = umsg_place::in_trash}},
    {msg_page::broadcasts, lang_mark("Broadcasts"), {}},
};

struct offered_list {
    msg_page type;
    std::string name;
};

std::vector<offered_list> offered_lists(const std::vector<msg_folder>& folders) {
    std::vector<offered_list> lists;
    for (const list_kind& each : list_kinds)
        if (each.type != msg_page::broadcasts || cur.user.isroot) lists.push_back({each.type, lang_oget(each.name)});
    for (const msg_folder& each : folders) lists.push_back({msg_page(msg_page_of_folder(each.number)), each.name});
    return lists;
}

bool is_search(const msg_view& view) {
    return !view.words.empty() || !view.person.empty();
}

int rows_on_page() {
    return std::min(user_message_page_size(cmd_cur_uid()), max_rows);
}

// For the ids up to the first of the next page. A search in the inbox goes through everything outside the trash.
umsg_query query_of(const msg_view& view) {
    const list_kind* kind = std::ranges::find(list_kinds, view.type, &list_kind::type);
    umsg_query query =
        kind != std::end(list_kinds) ? kind->query : umsg_query{.folder = msg_folder_of_page(int(view.type))};
    if (view.type == msg_page::all && is_search(view)) query = {};
    query.words = token_split(view.words, white_space);
    query.all_words = view.all_words;
    query.in_subject_too = true;
    query.person = view.person;
    query.start_mid = umsg_from_newest;
    query.page_size = 0;
    query.max = (view.page + 1) * rows_on_page() + 1;
    return query;
}

struct list_page {
    msg_view view;
    std::vector<int> mids;  // newest first
    bool has_older;
};

// A page beyond the end, as when its last message has just been deleted, gives way to the last one.
list_page page_among(const std::vector<int>& ascending, msg_view view) {
    const int size = rows_on_page();
    const int last_page = std::max(int(ascending.size()) - 1, 0) / size;
    view.page = std::min(view.page, last_page);
    const auto first = ascending.rbegin() + view.page * size;
    return {view, {first, view.page < last_page ? first + size : ascending.rend()}, view.page < last_page};
}

std::vector<umsg> messages_of(const list_page& list) {
    std::vector<umsg> messages;
    for (const int mid : list.mids)
        if (std::optional<umsg> message = umsg_read(msg_store_of(list.view), mid))
            messages.push_back(std::move(*message));
    return messages;
}

list_page whole_list_page(const msg_view& view) {
    return page_among(umsg_get_list(msg_store_of(view), query_of(view)).mids, view);
}

// ---- Searches. One reads every message that it passes, so it is made in turns, and the session keeps what it found.

void search(chan& c, const msg_view& view, const std::function<void(const list_page&)>& show) {
    const auto listing = std::make_shared<umsg_listing>(umsg_listing{msg_store_of(view), query_of(view)});
    const auto done = [&c, listing, view, show] {
        if (!msg_user_check()) return;
        const list_page found = page_among(listing->list.mids, view);
        if (c.loggedin) c.loggedin->found_page = {msg_view_query(found.view), found.mids, found.has_older};
        show(found);
    };
    cmd_search_in_turns(
        c, [listing](const turn& time) { return umsg_list_turn(*listing, time); }, done);
}

std::optional<list_page> found_before(const msg_view& view) {
    const loggedin_entry* session = cur.chan->loggedin;
    if (!session || session->found_page.query != msg_view_query(view)) return std::nullopt;
    return list_page{view, session->found_page.mids, session->found_page.has_older};
}

list_page page_without_searching(const msg_view& view) {
    if (!is_search(view)) return whole_list_page(view);
    const std::optional<list_page> found = found_before(view);
    return found ? *found : whole_list_page({view.type});
}

// ---- Rows

std::string preview_of(const umsg& message) {
    if (!message.subject.empty()) return stringwidth(message.subject, preview_bytes);
    if (message.is_encrypted) return lang_get("Encrypted message");
    const std::string words = str_join(token_split(utf8_cut(message.text, preview_bytes), white_space), " ");
    return words.empty() && !message.attachments.empty() ? message.attachments[0].name : words;
}

// The other side: who has sent it, or to whom it goes.
void set_row_person(const umsg& message) {
    umsg_recipient other{0, message.from_hid, message.from_uid, msg_sender_name(message)};
    std::string names = other.display;
    if (message.owner_uid == broadcast_store_uid) {
        names = user_broadcast_type_name(message.read);
    } else if (msg_is_own(message)) {
        const recipient_list recipients = umsg_addressees(message);
        other = recipients.empty() ? umsg_recipient{} : recipients[0];
        names = recipients.empty() ? lang_get("No recipient yet")
                                   : lang_stringf("To %s", msg_recipient_names(recipients).c_str());
    }
    tpl_set("row_face", other.display);
    tpl_set("row_name", names);
    tpl_set_int("row_state", other.group == 0 && other.uid > 0 ? user_state_get(other.hid, other.uid) : 0);
}

void show_row(const umsg& message, const std::string& query, int open_mid) {
    const bool is_reminder = message.type == umsg_type::reminder;
    set_row_person(message);
    tpl_set_int("row_mid", message.mid);
    tpl_set_cmd("row_ref", "show_msg", "&mid=%d%s", message.mid, query.c_str());
    tpl_set("row_time", msg_short_when(is_reminder ? message.arrival_time : message.send_time));
    tpl_set("row_text", preview_of(message));
    tpl_set_on("row_is_open", message.mid == open_mid);
    tpl_set_on("row_is_unread", !message.read);
    tpl_set_on("row_is_marked", message.marked);
    tpl_set_on("row_is_urgent", message.priority > 0);
    tpl_set_on("row_is_draft", message.type == umsg_type::draft);
    tpl_set_on("row_is_delayed", is_reminder && !message.reminder_of_message);
    tpl_set_on("row_is_reminder", message.reminder_of_message || message.reminder_created);
    tpl_set_on("row_has_files", !message.attachments.empty());
    tpl_show_cb();
}

// ---- Around the rows

void set_view_vars(const list_page& list, int open_mid) {
    const msg_view& view = list.view;
    const auto set_page_ref = [&](const char* name, bool exists, int step) {
        msg_view other = view;
        other.page += step;
        tpl_set(name, exists ? msg_view_ref(other) : "");
    };
    tpl_set_int("page_type", int(view.type));
    tpl_set_int("page", view.page);
    tpl_set_int("page_number", view.page + 1);
    tpl_set("message_search", view.words);
    tpl_set("message_search_person", view.person);
    tpl_set_on("message_search_match_all", view.all_words);
    tpl_set_on("is_search", is_search(view));
    tpl_set_on("is_folder", view.type >= msg_page::first_folder);
    tpl_set_on("has_rows", !list.mids.empty());
    tpl_set_on("isless", view.page > 0);
    tpl_set_on("ismore", list.has_older);
    set_page_ref("newer_ref", view.page > 0, -1);
    set_page_ref("older_ref", list.has_older, 1);
    tpl_set("list_ref", msg_view_ref(view));
    tpl_set("rows_ref", msg_view_ref(view) + "&rows_beside=" + std::to_string(open_mid));
    tpl_set("whole_list_ref", msg_view_ref({view.type}));
}

void set_store_vars(const std::string& query) {
    const int uid = cmd_cur_uid();
    const umsg_summary& summary = umsg_get_summary(uid);
    const int64_t quota = user_get_quota(uid);
    tpl_set_int("total_messages", summary.num_tot);
    tpl_set_int("unread_messages", summary.num_unread);
    tpl_set("quota", quota > 0 ? lib_bytes_string(quota) : "");
    tpl_set("quota_used", lib_bytes_string(summary.quota_used));
    tpl_set_on("can_write", user_can_use_instant_messages(cmd_cur_inf()));
    tpl_set_cmd("compose_ref", "send_message_to", "%s", query.c_str());
    if (user_can_broadcast(uid)) tpl_set_cmd("broadcast_ref", "cmd_broadcast", "%s", query.c_str());
}

void show_with_list(const std::string& page, const list_page& list, int open_mid) {
    const msg_view& view = list.view;
    const std::string query = msg_view_query(view);
    const std::vector<msg_folder> folders = msg_folders();
    const std::vector<offered_list> lists = offered_lists(folders);
    for (const offered_list& each : lists)
        if (each.type == view.type) tpl_set("list_name", each.name);
    tpl_set_on("has_list", true);
    set_view_vars(list, open_mid);
    set_store_vars(query);
    msg_take_note();

    tpl_set_callback_msg([&] {
        for (const umsg& each : messages_of(list)) show_row(each, query, open_mid);
    });
    const auto show_choices = [&](msg_page lowest) {
        for (const offered_list& each : lists) {
            if (each.type < lowest) continue;
            tpl_set_int("choice", int(each.type));
            tpl_set("choice_name", each.name);
            tpl_set_on("is_chosen", each.type == view.type);
            tpl_show_cb();
        }
    };
    tpl_set_callback1([&] { show_choices(msg_page::news); });
    tpl_set_callback2([&] { show_choices(msg_page::first_folder); });
    tpl_show2(page);
}

void write_for_client(const list_page& list) {
    cmd_hprint_success();
    hprintf("msg_page %d:%d:%d\r\n", int(list.view.type), list.view.page, list.has_older);
    for (const umsg& each : messages_of(list))
        if (!hprint(umsg_client_lines(each))) {
            hclear();
            return cmd_ok_lang(false, "The page is too large. Choose fewer messages on a page.");
        }
}

void show_page(const list_page& list) {
    if (cur.is_zelvik_client) return write_for_client(list);
    show_with_list("messages.htm", list, form_find_int("rows_beside"));
}

void show_list(chan& c, const msg_view& view) {
    is_search(view) ? search(c, view, show_page) : show_page(whole_list_page(view));
}

bool has_news() {
    const umsg_summary& summary = umsg_get_summary(cmd_cur_uid());
    return summary.num_unread + summary.num_marked + summary.num_drafts + summary.num_reminders > 0;
}

template <int step>
void cmd_read_old_messages(chan& c) {
    msg_view view = msg_view_from_form();
    view.page = std::max(view.page + step, 0);
    if (view.type == msg_page::news && form_def("try_others") && !has_news()) view.type = msg_page::all;
    if (user_value_int(cmd_cur_uid(), "web_show_page") != 1 && !cur.is_zelvik_client && !form_def("rows_beside"))
        user_value_set(cmd_cur_uid(), "web_show_page", "1");
    show_list(c, view);
}

void cmd_list_broadcasts(chan& c) {
    if (cmd_root_check()) show_list(c, {msg_page::broadcasts});
}

const command_table commands{
    {chain::local_user, 51, "read_old_messages", match::either, for_user<cmd_read_old_messages<0>>},
    {chain::local_user, 60, "cmd_messages_page_down", match::either, for_user<cmd_read_old_messages<1>>},
    {chain::local_user, 61, "cmd_messages_page_up", match::either, for_user<cmd_read_old_messages<-1>>},
    {chain::local_user, 62, "cmd_list_broadcasts", match::either, for_user<cmd_list_broadcasts>, sent_from::any_page},
};

}  // namespace

// A list that he does not have, or not any more, is the inbox.
msg_view msg_view_from_form() {
    msg_view view;
    const msg_page type = msg_page(form_find_int("page_type"));
    if (form_def("page_type") && std::ranges::count(offered_lists(msg_folders()), type, &offered_list::type) > 0)
        view.type = type;
    view.page = std::clamp(form_find_int("page"), 0, max_page);
    view.words = utf8_cut(str_trim(form_find("message_search")), max_search_bytes);
    view.person = utf8_cut(str_trim(form_find("message_search_person")), max_search_bytes);
    view.all_words = view.words.empty() || form_def("message_search_match_all");
    return view;
}

std::string msg_view_query(const msg_view& view) {
    std::string query = "&page_type=" + std::to_string(int(view.type));
    if (view.page > 0) query += "&page=" + std::to_string(view.page);
    if (!view.words.empty()) query += "&message_search=" + ref_encode(view.words);
    if (!view.words.empty() && view.all_words) query += "&message_search_match_all=checked";
    if (!view.person.empty()) query += "&message_search_person=" + ref_encode(view.person);
    return query;
}

std::string msg_view_ref(const msg_view& view, int open_mid) {
    const std::string query = msg_view_query(view);
    return open_mid > 0 ? cmd_ref("show_msg", "&mid=%d&no_set_read=true%s", open_mid, query.c_str())
                        : cmd_ref("read_old_messages", "%s", query.c_str());
}

int msg_store_of(const msg_view& view) {
    return view.type == msg_page::broadcasts ? broadcast_store_uid : cmd_cur_uid();
}

void msg_show_with_list(const std::string& page, const msg_view& view, int open_mid) {
    show_with_list(page, page_without_searching(view), open_mid);
}

void msg_after_search(chan& c, const msg_view& view, const std::function<void(const msg_view&)>& show) {
    if (!is_search(view) || found_before(view)) return show(view);
    search(c, view, [show](const list_page& found) { show(found.view); });
}

void cmd_read_old_messages2(chan& c, msg_page page) {
    if (msg_user_check()) show_list(c, {page});
}

#include "account/cmd_search.h"

#include <algorithm>
#include <span>

#include "account/account_form.h"
#include "account/cmd_user.h"
#include "account/outcome.h"
#include "account/user_search.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/ini.h"
#include "hosts/hosts.h"
#include "users/friends.h"
#include "users/online.h"
#include "users/user_table.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

using variables = std::vector<std::pair<const char*, std::string>>;

// What a search is for, as its caller has set it or as the last page has sent it.
variables search_purpose() {
    const auto value = [](const char* name) { return tpl_get(name).empty() ? form_find(name) : tpl_get(name); };
    const std::string& sent = form_find("adding");
    const char* adding = !tpl_get("add_members").empty() || sent == "members"     ? "members"
                         : !tpl_get("add_umembers").empty() || sent == "umembers" ? "umembers"
                                                                                  : "";
    variables purpose{{"adding", adding}, {"admin_search", form_def("admin_search") ? "true" : ""}};
    if (*adding)
        for (const char* name : {"gid", "ugid", "group_title"}) purpose.emplace_back(name, value(name));
    return purpose;
}

void set_purpose(const variables& purpose) {
    for (const auto& [name, value] : purpose) tpl_set(name, value);
    const std::string adding = tpl_get("adding");
    tpl_set_on("add_members", adding == "members");
    tpl_set_on("add_umembers", adding == "umembers");
    tpl_set_on("add_either_members", !adding.empty());
}

// Handed over while the program starts, in any order; hence made on first use.
std::vector<search_button>& registered_buttons() {
    static std::vector<search_button> buttons;
    return buttons;
}

// ---- Rows

void show_rows(std::span<const found_user> users, bool as_admin) {
    const int viewer = cmd_cur_local_uid();
    const friend_list friends = viewer > 0 ? user_friends_current(viewer) : friend_list();
    int row = 0;
    for (const found_user& user : users) {
        const Uinf* record = as_admin ? uinfo_find(user.hid, user.uid) : nullptr;
        tpl_set_int("c_i", ++row);
        tpl_set_int("hid", user.hid);
        tpl_set_int("uid", user.uid);
        tpl_set("display", user.display);
        tpl_set("user", user.user);
        tpl_set("name", user.name);
        tpl_set_on("name_differs",
                   !user.name.empty() && user.name != user.display && !equal_nocase(user.name, user.user));
        tpl_set("email", user.email);
        tpl_set("other_server", user.hid == host_id() ? "" : hosts_getname(user.hid));
        tpl_set_int("state", user.state);
        tpl_set("state_name", user_state_string(user.state));
        tpl_set("pgroup", record ? cmd_pgroup_text(*record) : "");
        tpl_set_on("is_friend", user_list_find(friends, user.hid, user.uid, user.email));
        if (as_admin)
            tpl_set_cmd("user_ref", "admin_user_modify", "&uid=%d", user.uid);
        else
            tpl_set("user_ref", user.uid > 0 ? cmd_user_ref(user.hid, user.uid, user.display) : "");
        tpl_show_cb();
    }
}

// ---- The search

int page_size() {
    return std::max(ini_get_int(setting::search_page_size), 1);
}

user_search form_search(bool as_admin) {
    user_search search;
    search.text = stringwidth(account_clean_text(form_find("search_text")), search_text_max_bytes);
    search.order = search_order(form_find_int(form_def("sort_by") ? "sort_by" : "default_sort_by"));
    search.hid = cur.user.hid;
    search.uid = cur.user.uid;
    search.as_admin = as_admin;
    return search;
}

void show_page(const user_search& search, const variables& purpose, int64_t wanted_from) {
    const int total = int(search.found.size()), last_page = std::max(total - 1, 0) / page_size() * page_size();
    const int from = int(std::clamp<int64_t>(wanted_from, 0, wanted_from < total ? total : last_page));
    const int count = std::min(page_size(), total - from);
    set_purpose(purpose);
    tpl_set("search_text", search.text);
    tpl_set_int("sort_by", int(search.order));
    tpl_set_int("from", from);
    tpl_set_int("first", from + 1);
    tpl_set_int("last", from + count);
    tpl_set_int("total", total);
    tpl_set_on("isless", from > 0);
    tpl_set_on("ismore", from + count < total);
    tpl_set_on("is_cut", search.cut);
    tpl_set_on("can_add_user", cur.user.isroot || cur.is_admin_cmd);

    std::string query =
        str_format("&search_text=%s&sort_by=%d&from=%d", ref_encode(search.text).c_str(), int(search.order), from);
    for (const auto& [name, value] : purpose)
        if (!value.empty()) str_appendf(query, "&%s=%s", name, ref_encode(value).c_str());
    tpl_set_cmd("page_up_ref", "r_search_user_up", "%s", query.c_str());
    tpl_set_cmd("page_down_ref", "r_search_user_down", "%s", query.c_str());
    tpl_set_callback([&] { show_rows(std::span(search.found).subspan(from, count), search.as_admin); });
    tpl_show("search_user.htm");
}

void search_and_show(chan& c, bool run, int pages_on) {
    const bool as_admin = form_def("admin_search");
    if (as_admin ? !cmd_root_check() : !people_check()) return;
    const variables purpose = search_purpose();
    const int64_t from = form_find_int("from") + int64_t(pages_on) * page_size();
    if (!run && !form_value_specified("search_text")) {
        tpl_set("only_form", "true");
        return show_page(form_search(as_admin), purpose, 0);
    }
    const variables notes{{"notice", tpl_get("notice")}, {"message", tpl_get("message")}};
    user_search_run(c, form_search(as_admin), [=](const user_search& search) {
        for (const auto& [name, text] : notes) tpl_set(name, text);
        show_page(search, purpose, from);
    });
}

void r_search_user_up(chan& c) {
    search_and_show(c, true, -1);
}

void r_search_user_down(chan& c) {
    search_and_show(c, true, 1);
}

void search_of_a_user(chan& c) {
    r_search_user_cmd(c, true, false);
}

const command_table commands{
    {chain::any_user, 83, "r_search_user_up", match::either, r_search_user_up, sent_from::any_page},
    {chain::any_user, 84, "r_search_user_down", match::either, r_search_user_down, sent_from::any_page},
    {chain::any_user, 85, "r_search_user", match::either, search_of_a_user, sent_from::any_page},
    {chain::any_user, 86, "r_search_user2", match::either, search_of_a_user, sent_from::any_page},
    {chain::local_user, 36, "cmd_search_friends", match::either, cmd_search_friends},
};

}  // namespace

search_buttons::search_buttons(std::initializer_list<search_button> buttons) {
    registered_buttons().insert(registered_buttons().end(), buttons);
}

void r_search_user(chan& c, bool run, bool as_admin) {
    if (as_admin) form_add("admin_search", "true");
    search_and_show(c, run, 0);
}

// Buttons that are named like a command, such as r_friends_add, are the chains' to find.
void r_search_user_cmd(chan& c, bool run, bool as_admin) {
    as_admin |= form_def("admin_search");
    if (as_admin && !cmd_root_check()) return;
    for (const search_button& button : registered_buttons()) {
        if (!ispressed(button.name)) continue;
        if (own_form_check()) button.pressed(c, as_admin);
        return;
    }
    if (as_admin) form_add("admin_search", "true");
    search_and_show(c, run, ispressed("r_search_user_down") - ispressed("r_search_user_up"));
}

void cmd_search_friends(chan&) {
    const Uinf* user = own_account();
    if (!user) return;
    const user_search viewer = form_search(false);
    std::vector<found_user> friends;
    for (const friend_entry& entry : user_get_sorted_friends(user->uid, true)) {
        const Uinf* record = uinfo_find(entry.hid, entry.uid);
        found_user row = record ? user_search_result(viewer, *record) : found_user();
        row.hid = entry.hid;
        row.uid = entry.uid;
        row.display = entry.display;
        row.state = friend_state_get(user->uid, entry.hid, entry.uid, entry.address);
        (entry.uid == outside_uid ? row.email : row.user) = entry.address;
        friends.push_back(std::move(row));
    }
    set_purpose(search_purpose());
    tpl_set_int("total", friends.size());
    tpl_set_callback([&] { show_rows(friends, false); });
    tpl_show("search_friends.htm");
}

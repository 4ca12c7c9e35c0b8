// A user as others see him: his page, the links to it, and his record as a line. Declared in cmd_user.h.
//
// Nothing that the viewer may not see becomes a variable, so no template of a site can give it away.
#include "account/cmd_friends.h"
#include "account/cmd_user.h"
#include "account/outcome.h"
#include "account/todo.h"
#include "base/lib_date.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "hosts/hosts.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/pgroups.h"
#include "users/user_fields.h"
#include "users/user_line.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

struct presence {
    int state;
    int seconds_ago;
    std::string message;
};

struct detail {
    std::string name, title, value;
};

// ---- His details

std::string option_text(const std::vector<user_option>& options, const std::string& value) {
    for (const user_option& option : options)
        if (option.value == value) return option.text;
    return value;
}

// "" for a field that is empty, private, the server's own, or hidden by him.
std::string public_value(const Uinf& user, const user_field& field) {
    const user_field_def& def = *field.def;
    if (!def.is_public || def.change == field_change::server || def.change == field_change::never_shown) return "";
    const std::string value = uinfo_field_text(user, field);
    if (field.kind == field_kind::text) {
        const user_text text = user_text(field.number);
        if (uflag_is_set(user.hide_strs, field.number) || text == user_text::user || text == user_text::display)
            return "";
        return text == user_text::language && lang_num_languages() == 1 ? ""
                                                                        : option_text(user_string_options(text), value);
    }
    if (field.kind != field_kind::integer || uflag_is_set(user.hide_ints, field.number) || value == "0") return "";
    if (user_int(field.number) == user_int::birthday)
        return lang_stringf("%s (%d years old)", lib_int_to_date(str_to_int(value)).c_str(), uinfo_age(user));
    return def.is_options == field_input::text ? value : option_text(user_options(user_int(field.number)), value);
}

std::string program_in_use(const Uinf& user, int state) {
    const loggedin_entry* session = loggedin_user_find(user.hid, user.uid);
    if (!session || state == presence_offline || ini_get_int(setting::show_using) == 0) return "";
    if (session->client_version == 0) return lang_get("Web browser");
    return lang_stringf("Desktop client %s", lib_int_to_version(session->client_version).c_str());
}

std::vector<detail> details_of(const Uinf& user, int state) {
    std::vector<detail> details;
    for (const user_field& field : user_fields_in_order())
        details.push_back({std::string(field.def->name), user_field_title(*field.def), public_value(user, field)});
    details.push_back({"using", lang_get("Using"), program_in_use(user, state)});
    std::erase_if(details, [](const detail& each) { return each.value.empty(); });
    return details;
}

// ---- The page

void set_relation(const Uinf& user) {
    const int viewer = cmd_cur_local_uid();
    const friend_list friends = viewer > 0 ? user_friends_current(viewer) : friend_list();
    const friend_entry* entry = user_list_find(friends, user.hid, user.uid);
    tpl_set_on("is_friend", entry);
    tpl_set_if("friend_display", entry && entry->flags & friend_renamed, entry ? entry->display : "");
    tpl_set_on("tell_online", entry && entry->flags & friend_tell_online);
    tpl_set_on("tell_offline", entry && entry->flags & friend_tell_offline);
    tpl_set_on("is_ignored", viewer > 0 && user_is_ignoring(viewer, user.hid, user.uid, ""));
    tpl_set_on("is_own", user.hid == cur.user.hid && user.uid == cur.user.uid);
}

void set_links(const Uinf& user, const std::string& display, int state) {
    const std::string who = str_format("&hid=%d&uid=%d&display=%s", user.hid, user.uid, ref_encode(display).c_str());
    if (user_can_use_instant_messages(cur.user.inf)) tpl_set_cmd("send_ref", "send_message_to", "%s", who.c_str());
    if (presence_is_there(state)) tpl_set_cmd("talk_ref", "u_talk", "%s", who.c_str());
    tpl_set_cmd("add_ref", "u_friends_add", "%s", who.c_str());
    if (ini_true(setting::ignore_users_enabled)) tpl_set_cmd("ignore_ref", "u_ignore_add", "%s", who.c_str());
    if (!uinfo_is_local(user)) return;
    if (cur.user.isroot) tpl_set_cmd("modify_ref", "u_modify", "%s", who.c_str());
    if (todo_can_view(user) && !todo_read(user.uid).value_or("").empty())
        tpl_set_cmd("his_todo_ref", "todo", "&uid=%d", user.uid);
}

void show_user(const Uinf& user, const presence& now) {
    const std::string display = uinfo_display_guest_translate(user);
    tpl_set_int("hid", user.hid);
    tpl_set_int("uid", user.uid);
    tpl_set("display", display);
    tpl_set("full_name", cmd_full_username2(user));
    tpl_set_int("state", now.state);
    tpl_set("state_name", user_state_string(now.state));
    tpl_set("status_message", now.message);
    tpl_set_int("online_ago_seconds", now.seconds_ago);
    tpl_set("online_ago", friend_absence_text(user, now.state, now.seconds_ago));
    set_relation(user);
    set_links(user, display, now.state);
    if (cur.is_zelvik_client) cmd_tpl_set_user_details3("details", user, cur.zelvik_client_version);

    const bool may_see = cur.is_admin_cmd || uinfo_can_view_details(user, cur.user.hid, cur.user.uid);
    tpl_set_on("details_hidden", !may_see);
    if (may_see) tpl_set("from_user_average_rating_information", cmd_user_post_rating_info(user));
    tpl_set_callback([details = may_see ? details_of(user, now.state) : std::vector<detail>()] {
        for (const detail& each : details) {
            tpl_set("field_name", each.name);
            tpl_set("field_title", each.title);
            tpl_set("field_value", each.value);
            tpl_show_cb();
        }
    });
    tpl_show("user.htm");
}

void show_known_user(const Uinf& user) {
    show_user(user, {user_state_get(user.hid, user.uid), user_state_get_online_ago(user.hid, user.uid),
                     user_state_get_status_message(user.hid, user.uid, true)});
}

// ---- A user of another server: his own server is asked, and failing that the master

// The answer is "1", his presence and his record's line; or "0" and a reason.
void show_answer(int hid, int uid, const wait_answer& answer) {
    if (!answer.ok) {
        const Uinf* known = uinfo_find(hid, uid);
        return known ? show_known_user(*known) : outcome_answer({false, answer.text});
    }
    const numbered_reply status = ok_split(str_until(answer.text, "\r\n")), state = ok_split(status.rest);
    std::optional<Uinf> user = status.number == 1 ? uinfo_parse_from_peer(state.rest) : std::nullopt;
    if (!user || user->hid != hid || user->uid != uid) return outcome_answer(outcome_no_such_user());
    const int seconds_ago = uinfo_online_ago_restore(*user);
    show_user(*user, {state.number, seconds_ago, uinf_status_message(*user, false, false)});
}

void ask_master(chan& c, int hid, int uid) {
    const tm now = lib_localtime(time_now());
    master_wait_command(c, 0, "user_list",
                        str_format("%d %d %d %d %d %d\n", hid, uid, now.tm_mday, now.tm_hour, now.tm_min, now.tm_sec),
                        [hid, uid](const wait_answer& answer) { show_answer(hid, uid, answer); });
}

void ask_home_server(chan& c, int hid, int uid) {
    host_wait_command(c, 0, hid, "user_list", str_format("uid=%d&ask_uid=%d", uid, cur.user.uid),
                      [&c, hid, uid](const wait_answer& answer) {
                          if (!answer.ok && kalto_isslave()) return ask_master(c, hid, uid);
                          show_answer(hid, uid, answer);
                      });
}

// On the viewer's own server, which alone takes this command from him.
std::string page_address(int hid, int uid, std::string_view display) {
    const std::string home = cur.user.hid == host_id() ? hosts_get_local() : hosts_get(cur.user.hid);
    return str_format("%s?cmd=user_list&hid=%d&uid=%d&tok=%s&display=%s", home.c_str(), hid, uid,
                      cur.user.token.c_str(), ref_encode(display).c_str());
}

const command_table commands{
    {chain::local_user, 47, "user_list", match::either, cmd_user_list},
};

}  // namespace

void cmd_user_list(chan& c) {
    if (!people_check()) return;
    const int hid = form_def("hid") ? form_find_int("hid") : host_id(), uid = form_find_int("uid");
    if (hid != host_id() && uid > 0) return ask_home_server(c, hid, uid);
    const Uinf* user = uinfo_find(hid, uid);
    if (!user || !user_can_communicate_with(cmd_cur_local_uid(), uid)) return outcome_answer(outcome_no_such_user());
    show_known_user(*user);
}

std::string cmd_user_ref(int hid, int uid, std::string_view display) {
    if (cur.is_zelvik_client) return str_format("%d:%d:", hid, uid).append(display);
    return uid == 0 ? "" : page_address(hid, uid, display);
}

std::string cmd_user_html_ref(int hid, int uid, std::string_view display) {
    return "<a target=\"kalto\" href=\"" + page_address(hid, uid, display) + "\">" + lib_html_encode(display) + "</a>";
}

void cmd_tpl_set_user_details3(std::string_view variable, const Uinf& user, int client_version, int time_adjust) {
    tpl_set(variable,
            uinfo_to_file_for(user, cur.user.hid, cur.user.uid, client_version >= version_24c(), time_adjust));
}

std::string cmd_user_post_rating_info(const Uinf& user) {
    const int ratings = uinfo_geti(user, user_int::total_rating_count);
    if (ratings < std::max(1, ini_get_int(setting::min_ratings_before_average))) return "";
    return lang_stringf("Average rating %.1f, from %d ratings of %d articles", user_get_rating(user), ratings,
                        uinfo_geti(user, user_int::total_posts_rated));
}

std::string cmd_pgroup_text(const Uinf& user) {
    const Uinf* group = user_pgroup_find(uinfo_geti(user, user_int::permissions));
    const std::string name = group ? lang_oget(uinfo_display(group)) : lang_get("None");
    return uinfo_isroot(user) && !uinfo_getf(group, user_flag::root) ? lang_stringf("%s (Admin)", name.c_str()) : name;
}

int cmd_online_ago_real(maybe_user user) {
    if (!user) return online_ago_unknown;
    const time_t last = uinfo_geti(user, user_int::last_online_real);
    return last < 1 ? 0 : int(std::max<time_t>(time_now() - last, 1));
}

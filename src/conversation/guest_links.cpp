/*
 * Offers visitors who are not logged in the chat rooms, discussions and private talks that the
 * settings list. cmd_login_set_guest_to_group_refs registers two row callbacks, for the login page
 * as well as the sample page, and the settings are read when those callbacks run. Each talk goes
 * through cmd_login_set_guest_to_talk_refs_do, which resolves a target to a user or user group and
 * sets its template variables.
 */
#include "conversation/guest_links.h"

#include "account/cmd_login.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "conversation/cmd_talk_start.h"
#include "conversation/talk_request.h"
#include "core/ini.h"
#include "discussions/group_index.h"
#include "user_groups/ugroup_rights.h"
#include "users/guest.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/user_login.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/tpl.h"

namespace {

// What a target resolves to. is_group tells whether id is that of a user group or of a user.
struct talk_target {
    bool is_group;
    int id;
    std::string name;
    bool available;
    int state;
};

// "g12" is user group 12, "12" is the user with that id, and anything else, "guest" included, is
// looked up as a login. Empty when nothing is found or the group is not known to user 0.
std::optional<talk_target> find_target(std::string_view target) {
    const talk_requester guest{host_id(), 0, lang_get("Guest")};
    if (target.starts_with('g') && lib_is_number(target.substr(1))) {
        const int ugid = str_to_int(target.substr(1));
        if (!ugroup_is_known_to(ugid, 0, 0)) return {};
        // A group has no presence of its own: it counts as online when at least one member can be
        // picked for a guest.
        const bool available = cmd_talk_pick_user_group_member(guest, ugid, member_pick::first).has_value();
        return talk_target{true, ugid, ugroup_display(ugid), available, available ? presence_online : presence_offline};
    }
    const Uinf* user = lib_is_number(target) ? uinfo_find(host_id(), str_to_int(target)) : user_find_login(target);
    if (!user) return {};
    return talk_target{false, user->uid, uinfo_display(user),
                       user_can_accept_request_talk(guest, user->hid, user->uid, false).ok,
                       user_state_get(user->hid, user->uid)};
}

void group_rows() {
    for (const setting listed : {setting::guest_login_chat_rooms, setting::guest_login_discussions}) {
        for (const std::string& gid : token_split(ini_get(listed), " ,")) {
            // Ids without a stored group are passed over, so an outdated setting shows no empty
            // row.
            const std::optional<gdat> group = group_getrec(host_id(), str_to_int(gid));
            if (!group) continue;
            tpl_set_int("guest_login_gid", str_to_int(gid));
            tpl_set("guest_login_title", gdat_just_title(*group));
            tpl_set_on("guest_login_is_chat", listed == setting::guest_login_chat_rooms);
            tpl_show_cb();
        }
    }
}

void talk_rows() {
    // A target that cannot be resolved gets no row; otherwise the previous row's values would
    // appear twice.
    for (const std::string& target : token_split(ini_get(setting::guest_login_private_talks), " ,"))
        if (cmd_login_set_guest_to_talk_refs_do(target, "")) tpl_show_cb();
}

void cmd_login_sample(chan&) {
    cmd_login_set_guest_to_group_refs();
    cmd_show_web_page("login_sample.htm");
}

// Nobody is logged in here, so the page repeats the id that it is given and does not say whose it is.
void cmd_online_support_setup(chan&) {
    const std::string& target = form_find("target");
    tpl_set("target", target);
    tpl_set_on("guests_allowed", ini_get_int(setting::guest_logins) > 0);
    cmd_show_web_page("online_support_setup.htm");
}

const command_table commands{
    {chain::no_user, 4, "cmd_login_sample", match::either, cmd_login_sample},
    {chain::no_user, 5, "cmd_online_support_setup", match::either, cmd_online_support_setup},
};

const login_part on_the_login_page(login_place::guest_links, [](chan&) { cmd_login_set_guest_to_group_refs(); });

}  // namespace

void cmd_login_set_guest_to_group_refs() {
    tpl_set_on("guest_free", user_guest_choose_test());
    tpl_set_callback3(group_rows);
    tpl_set_callback4(talk_rows);
}

// The suffix keeps several targets apart on one page: "2" gives guest_login_talk_id2. When it
// returns false no variable has been touched, so earlier values remain.
bool cmd_login_set_guest_to_talk_refs_do(std::string_view target, std::string_view suffix) {
    const std::optional<talk_target> found = find_target(target);
    if (!found) return false;
    const auto named = [&](const char* part) { return "guest_login_talk_" + (part + std::string(suffix)); };
    tpl_set_on(named("isgroup"), found->is_group);
    tpl_set_int(named("id"), found->id);
    tpl_set(named("name"), found->name);
    tpl_set_on(named("available"), found->available);
    tpl_set(named("state"), user_state_string(found->state));
    tpl_set(named("online_message"), lang_stringf("Talk to %s", found->name.c_str()));
    tpl_set(named("offline_message"), lang_stringf("%s is not available", found->name.c_str()));
    return true;
}

#include "conversation/cmd_chat_new.h"

#include "account/outcome.h"
#include "base/lib_misc.h"
#include "conversation/cmd_chat.h"
#include "core/chan.h"
#include "discussion_pages/cmd_group_lib.h"
#include "discussion_pages/cmd_group_new.h"
#include "discussion_pages/cmd_group_search.h"
#include "discussions/group.h"
#include "discussions/group_texts.h"
#include "discussions/member_rights.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// These would make a discussion of it, or send its lines to the news servers.
constexpr const char* not_for_rooms[] = {"isgroup", "isnntp", "ispull", "ispullonly", "isnntpname", "usenet"};

bool may_share(bool as_admin) {
    return as_admin || user_can_create_global_chats(cur.user.inf);
}

bool may_change(int gid, bool as_admin) {
    return as_admin || member_can_mod(gid, cur.user.hid, cur.user.uid);
}

void cmd_show_newchat(bool as_admin) {
    tpl_set_on("f_create_global_chats", may_share(as_admin));
    tpl_set_on("can_autosub", as_admin || cur.user.isroot);
    cmd_tpl_set_group_categories();
    tpl_set("help_location", "chatrooms.htm");
    tpl_set_on("is_admin_newchat", as_admin);
    tpl_show2(as_admin ? "config_newchat.htm" : "newchat.htm");
}

void cmd_newchat_fail(const chan& c, int gid, const std::string& error, bool as_admin) {
    if (c.client) return cmd_okf(false, "%s - %s", lang_get("Create New Chat Room Failed"), error.c_str());
    if (gid != new_group) cmd_tpl_set_group_page(gid);
    cmd_tpl_group_reset();
    tpl_set("error", error);
    cmd_show_newchat(as_admin);
}

const char* saved_text(const chan& c, bool is_new) {
    if (c.client) return is_new ? lang_get("Create new chat room succeeded") : lang_get("Modify chat room succeeded");
    return is_new ? lang_get("The room has been created") : lang_get("The room has been saved");
}

// Answers when he may not.
bool may_save(int gid, bool as_admin) {
    if (gid == new_group) {
        if (as_admin || (user_can_use_chat_rooms(cur.user.inf) && user_can_create_chats(cur.user.inf))) return true;
        cmd_ok_lang(false, "You aren't allowed to create chat rooms");
    } else {
        if (may_change(gid, as_admin)) return chat_kind_check(gid);
        cmd_ok_lang(false, "You don't have permission to modify this chat room");
    }
    return false;
}

const command_table commands{
    {chain::any_user, 42, "cmd_chat_config", match::either,
     [](chan& c) { cmd_chat_config_num(c, form_find_int("gid"), false); }},
    {chain::local_user, 131, "cmd_newchat", match::either, [](chan& c) { cmd_newchat(c, false); }},
    {chain::local_user, 137, "r_newchat", match::either, [](chan& c) { r_newchat(c, false); }, sent_from::own_form},
    {chain::local_user, 146, "r_random_chat", match::either,
     [](chan&) { cmd_ok(false, "Random Chat not implemented"); }},
};

}  // namespace

void cmd_newchat(chan&, bool as_admin) {
    tpl_set_on("iscreate", true);
    tpl_set_on("is_new_chat", true);
    tpl_set_checked2("defaultpost", true);
    tpl_set_checked2("ispersistent", true);
    cmd_tpl_set_ugroup_options(cmd_cur_local_uid(), 0);
    cmd_show_newchat(as_admin);
}

void cmd_chat_config_num(chan&, int gid, bool as_admin) {
    if (!chat_kind_check(gid)) return;
    if (!may_change(gid, as_admin)) return cmd_ok_lang(false, "You aren't allowed to modify that chat room");
    cmd_tpl_set_group_page(gid);
    const gdat& room = *group_local(gid);
    cmd_tpl_set_group(room);
    tpl_set("intro", group_get_intro(gid));
    cmd_tpl_set_ugroup_options(cmd_cur_local_uid(), room.ugroup);
    cmd_show_newchat(as_admin);
}

void r_newchat(chan& c, bool as_admin) {
    const int asked = form_find_int("gid") > 0 ? form_find_int("gid") : new_group;
    if (!may_save(asked, as_admin)) return;
    group_options options = cmd_group_options_from_form();
    for (const char* option : not_for_rooms) options.erase(option);
    if (!may_share(as_admin)) options.erase("isworld");

    if (refusal why = cmd_group_restriction_refusal(asked)) return cmd_newchat_fail(c, asked, *why, as_admin);
    const group_add_result saved = group_add(options, asked);
    if (saved.gid < 0) return cmd_newchat_fail(c, asked, saved.error, as_admin);
    const bool is_new = asked == new_group;
    if (!cmd_group_save_rest(saved.gid, is_new)) {
        form_add("gid", std::to_string(saved.gid));  // it exists now
        return cmd_newchat_fail(c, saved.gid, outcome_not_saved().text, as_admin);
    }
    const char* done = saved_text(c, is_new);
    const bool can_go_in = is_new && !as_admin && !gdat_is_encrypted(*group_local(saved.gid));
    if (can_go_in && cmd_go_back(done, cmd_group_ref(host_id(), saved.gid))) return;
    tpl_set("msg", done);
    cmd_chat_config_num(c, saved.gid, as_admin);
}

#include "conversation/cmd_talk.h"

#include <algorithm>
#include <climits>

#include "account/cmd_login.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "conversation/cmd_chat_push.h"
#include "conversation/talk.h"
#include "core/chan.h"
#include "hosts/host_request.h"
#include "messages/cmd_msg.h"
#include "shell/main_frame.h"
#include "users/loggedin.h"
#include "users/user_prefs.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/sent_once.h"
#include "web/tpl.h"

namespace {

constexpr size_t line_max_bytes = 999;
constexpr const char* page_texts[] = {"title_message", "leave_message", "heading_message", "alt_message"};

int asked_talk() {
    return form_find_int("tid");
}

std::string_view typed(std::string_view field) {
    return utf8_cut(form_find(field), line_max_bytes);
}

int next_this_id() {
    return std::min(form_find_int("this_id"), INT_MAX - 1) + 1;
}

void keep_show_typing() {
    if (const int uid = cmd_cur_local_uid(); uid > 0)
        user_value_set(uid, "talk_show_typing", form_find("talk_show_typing"));
}

// ---- Variables and rows

void cmd_set_leave_and_title_messages() {
    for (const char* text : page_texts) tpl_set(text, form_find(text));
    if (!form_def("title_message")) tpl_set("title_message", lang_get("Private Conversation"));
    if (!form_def("leave_message")) tpl_set("leave_message", lang_get("Leave Conversation"));
}

// He leaves by way of his own server, which shows him his transcript or his start page.
void set_talk_vars(int id) {
    cmd_tpl_reset();
    tpl_set_int("tid", id);
    tpl_set("display", talk_display(id, cur.user.hid, cur.user.uid, talk_window::partners));
    tpl_set_cmd2(cur.user.hid, "leave_talk_ref", "cmd_talk_leave", "&hid=%d&tid=%d", host_id(), id);
    cmd_set_leave_and_title_messages();
}

void set_refresh_ref(std::string_view variable, int id, int from) {
    tpl_set_cmd(variable, "cmd_talk_refresh", "&talk_from_him=%d&hid=%d&tid=%d", from, host_id(), id);
}

// Gives the number of the next line.
int show_lines(int id, talk_window whose, int from) {
    while (const std::optional<talk_line> line = talk_get_line(id, cur.user.hid, cur.user.uid, whose, from)) {
        tpl_set_int("line_num", line->number);
        tpl_set_int("line_order", line->order);
        tpl_set("line", line->text);
        tpl_set_on("is_notice", line->is_notice);
        tpl_show_cb();
        from = line->number + 1;
    }
    return from;
}

void set_own_rows(int id) {
    tpl_set("saying", talk_get_saying(id, cur.user.hid, cur.user.uid, talk_window::own));
    tpl_set_callback([id] { show_lines(id, talk_window::own, form_find_int("talk_from_me")); });
}

void set_partner_rows(int id) {
    tpl_set("saying", talk_get_saying(id, cur.user.hid, cur.user.uid, talk_window::partners));
    tpl_set_on("is_over", talk_is_over_for(id, cur.user.hid, cur.user.uid));
    tpl_set_callback([id] {
        const int next = show_lines(id, talk_window::partners, form_find_int("talk_from_him"));
        set_refresh_ref("next_ref", id, next);
        tpl_set_int("next_talk_from", next);
    });
}

void set_window(int id, talk_window whose, std::string_view prefix) {
    const std::optional<talk_view> view = talk_get(id, cur.user.hid, cur.user.uid, whose);
    tpl_set2(prefix, "_said", view ? view->lines : lang_get("That talk session doesn't exist anymore"));
    tpl_set2(prefix, "_saying", view ? view->typing : "");
}

// ---- Commands

void cmd_talk(chan&) {
    if (talk_check(asked_talk())) cmd_show_talk(talk_to_join(asked_talk(), cur.user.hid, cur.user.uid));
}

void cmd_talk_me(chan&) {
    const int id = asked_talk();
    if (!talk_check(id)) return;
    set_talk_vars(id);
    tpl_set_int("this_id", next_this_id());
    set_window(id, talk_window::own, "me");
    tpl_show2("t_me.htm");
}

void cmd_talk_him(chan&) {
    const int id = asked_talk();
    if (!talk_check(id)) return;
    set_talk_vars(id);
    set_window(id, talk_window::partners, "him");
    tpl_set_on("is_talk_him", true);
    tpl_show2("t_him.htm");
}

void answer_saying(chan& c) {
    if (!c.client)
        cmd_talk_me(c);
    else if (form_value_specified("no_data_response"))
        cmd_ok(true, "OK");
    else
        cmd_talk_data(c);
}

void cmd_talk_say(chan& c) {
    if (form_value_specified("is_talk_show_typing")) keep_show_typing();
    if (!talk_check(asked_talk())) return;
    if (!c.client && talk_is_over_for(asked_talk(), cur.user.hid, cur.user.uid))
        return cmd_ok_lang(false, "This talk is over.");
    if (sent_already(c, cmd_talk_say)) return;
    const int sequence = c.client ? form_find_int("this_id") : next_this_id();
    if (!talk_add(asked_talk(), cur.user.hid, cur.user.uid, sequence, typed("message"))) return answer_saying(c);
    sent_reply(c, answer_saying);
}

void cmd_talk_saying(chan&) {
    if (!talk_check(asked_talk())) return;
    talk_saying(asked_talk(), cur.user.hid, cur.user.uid, form_find_int("this_id"), typed("message"));
    cmd_ok(true, cmd_echo(typed("message")));
}

void cmd_talk_refresh(chan&) {
    const int id = asked_talk();
    if (!talk_check(id)) return;
    if (form_def("web_id") && is_from_own_form()) {
        talk_saying(id, cur.user.hid, cur.user.uid, form_find_int("web_id"), typed("saying"));
        if (form_value_specified("talk_show_typing")) keep_show_typing();
    }
    set_partner_rows(id);
    tpl_show2("t_refresh.htm");
}

void cmd_talk_listen(chan& c) {
    if (!talk_check(asked_talk())) return;
    if (!c.client)
        cmd_ok(false, "Must be a Zelvik client to talk_listen");
    else if (c.client_listens)
        cmd_changes(c);
    else
        cmd_talk_data(c);
}

void cmd_talk_leave(chan& c) {
    if (!local_check()) return;
    const int hid = form_find_int("hid"), id = asked_talk();
    if (hid != host_id()) {
        hosts_tell(hid, "talk_leave", sform_fields({{"tid", id}, {"uid", cur.user.uid}}));
        return cmd_main(c);
    }
    const int transcript = talk_leave(id, cur.user.hid, cur.user.uid);
    if (c.loggedin && c.loggedin->hide_menu)
        return transcript > 0 ? cmd_show_msg_content_mid(c, transcript) : cmd_call_logout();
    if (transcript == 0) return cmd_main(c);
    cmd_okf(true, "%s <a href=\"%s\">%s</a>",
            c.client ? lang_get("A talk transcript has been automatically saved in your old instant messages list")
                     : lang_get("What was said is saved among your messages."),
            cmd_ref("show_msg", "&mid=%d", transcript).c_str(), lang_get("View transcript"));
}

const command_table commands{
    {chain::update, 3, "cmd_talk_refresh", match::exact, cmd_talk_refresh},
    {chain::any_user, 1, "cmd_talk", match::either, cmd_talk},
    {chain::any_user, 2, "cmd_talk_refresh", match::either, cmd_talk_refresh},
    {chain::any_user, 8, "cmd_talk_him", match::either, cmd_talk_him},
    {chain::any_user, 9, "cmd_talk_me", match::either, cmd_talk_me},
    {chain::any_user, 10, "cmd_talk_say", match::either, cmd_talk_say, sent_from::own_form},
    {chain::any_user, 11, "cmd_talk_data", match::either, cmd_talk_data},
    {chain::any_user, 12, "cmd_talk_listen", match::either, cmd_talk_listen},
    {chain::any_user, 13, "cmd_talk_saying", match::either, cmd_talk_saying, sent_from::own_form},
    {chain::local_user, 148, "cmd_talk_leave", match::either, cmd_talk_leave},
};

}  // namespace

bool talk_check(int id) {
    if (!talk_exists(id))
        cmd_ok(false, cur.is_zelvik_client
                          ? lang_get("That talk session doesn't exist anymore. The server has probably "
                                     "been restarted")
                          : lang_get("This talk is over."));
    else if (!talk_can_access(id, cur.user.hid, cur.user.uid))
        cmd_ok_lang(false, "You aren't allowed to see that talk session");
    else
        return true;
    return false;
}

void cmd_talk_data(chan&) {
    const int id = asked_talk();
    if (!talk_check(id)) return;
    set_talk_vars(id);
    set_own_rows(id);
    tpl_show("t_me.htm");
    set_partner_rows(id);
    tpl_show("t_him.htm");
}

void cmd_show_talk(int id) {
    set_talk_vars(id);
    tpl_set_int("hid", host_id());
    set_refresh_ref("refresh_ref", id, 0);
    std::string texts;
    for (const char* text : page_texts)
        if (form_def(text)) texts.append("&").append(text).append("=").append(ref_encode(form_find(text)));
    tpl_set_cmd("talk_ref", "cmd_talk", "&tid=%d%s", id, texts.c_str());
    tpl_set_on("stands_alone", cur.chan->loggedin && cur.chan->loggedin->hide_menu);
    const int uid = cmd_cur_local_uid();
    tpl_set_on("talk_show_typing", user_value_true(uid > 0 ? uid : site_defaults_uid, "talk_show_typing"));
    tpl_show2("t_frame.htm");
}

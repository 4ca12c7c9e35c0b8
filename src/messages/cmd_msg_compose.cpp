// The composer: empty, or filled for a reply, a forward, a draft or a second attempt. Sending is cmd_msg_send.cpp.
#include "messages/cmd_msg_compose.h"

#include <algorithm>

#include "base/lib_date.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussion_pages/cmd_group_post.h"
#include "messages/msg_page.h"
#include "messages/sendmsg.h"
#include "messages/umsg_broadcast.h"
#include "messages/umsg_change.h"
#include "user_groups/ugroup_rights.h"
#include "users/friends.h"
#include "users/user_create.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr size_t max_suggested_friends = 200;
constexpr int offered_repeats_s[] = {24 * 3600, 7 * 24 * 3600};

struct composition {
    recipient_list recipients = {};
    std::string subject = {}, text = {};
    int priority = 0;
    int reply_mid = 0, draft_mid = 0;
    int files_mid = 0;  // the stored message whose attachments go along
    std::string time_local = {};
    int repeat = 0;
    int broadcast_type = 0;
};

composition composition_from_form() {
    composition form{.subject = form_find("subject"),
                     .text = form_find("message"),
                     .priority = form_find_int("priority"),
                     .reply_mid = form_find_int("reply_mid"),
                     .draft_mid = form_find_int("draft_mid"),
                     .files_mid = form_find_int("attachf"),
                     .time_local = form_find("time_local"),
                     .repeat = form_find_int("repeat"),
                     .broadcast_type = form_find_int("broadcast_type")};
    const umsg_recipient as_typed{0, host_id(), outside_uid, form_find("to")};
    form.recipients = cmd_parse_incoming_form_recipients().value_or(recipient_list{as_typed});
    return form;
}

// ---- The page

// Users and groups stand in hidden lists, and are shown by name. Addresses and unknown names can be edited.
void set_recipient_vars(recipient_list recipients) {
    std::vector<std::string> typed;
    for (const umsg_recipient& each : recipients)
        if (each.uid == outside_uid) typed.push_back(each.display);
    std::erase_if(recipients, [](const umsg_recipient& each) { return each.uid == outside_uid; });
    tpl_set("to", str_join(typed, ", "));
    tpl_set_on("has_recipients", !recipients.empty());
    if (recipients.empty()) return;

    umsg_export_recipients(recipients, tpl_set);
    const auto group = std::ranges::find_if(recipients, [](const umsg_recipient& each) { return each.group > 0; });
    if (group != recipients.end()) tpl_set_int("to_filter", group->group - 1);
    tpl_set_callback5([recipients] {
        for (int n = 0; const umsg_recipient& each : recipients) {
            tpl_set_int("recipient", n++);
            tpl_set("recipient_name", each.display);
            tpl_show_cb();
        }
    });
}

// Whom a name means that two have, for him to choose.
void set_unsettled_names(const recipient_list& recipients) {
    const std::vector<unsettled_name> unsettled = cmd_unsettled_recipients(recipients);
    tpl_set_on("has_shared_names", !unsettled.empty());
    tpl_set_callback([unsettled] {
        for (int n = 0; const unsettled_name& each : unsettled) {
            tpl_set_int("shared_name", n++);
            tpl_set("shared_name_text", typed_name_shared(each.name));
            for (const name_bearer& bearer : each.bearers) {
                tpl_set_on("is_first_bearer", &bearer == &each.bearers.front());
                tpl_set("bearer", recipient_choice(each.name, bearer));
                name_bearer_set_vars(bearer);
                tpl_show_cb();
            }
        }
    });
}

void show_option(int value, std::string_view name, int chosen) {
    tpl_set_int("option", value);
    tpl_set("option_name", name);
    tpl_set_on("is_chosen", value == chosen);
    tpl_show_cb();
}

void set_choices(const composition& what) {
    tpl_set_callback6([kind = what.broadcast_type] {
        for (int each = int(broadcast_kind::logged_in); each <= int(broadcast_kind::future); each++)
            show_option(each, user_broadcast_type_name(each), kind);
    });
    tpl_set_callback7([repeat = what.repeat] {
        show_option(offered_repeats_s[0], lang_get("Every day"), repeat);
        show_option(offered_repeats_s[1], lang_get("Every week"), repeat);
        if (repeat > 0 && !lib_int_in_list(repeat, offered_repeats_s))
            show_option(repeat, lang_stringf("Every %s", lib_time_approx3(repeat).c_str()), repeat);
    });
    tpl_set_callback8([] {
        const int chosen = str_to_int(tpl_get("to_filter"));
        for (int each = 0; each <= ugroup_max_filter; each++) show_option(each, ugroup_filter(each), chosen);
    });
    tpl_set_callback_sub([] {
        const friend_list* friends = user_friends_read2(cmd_cur_local_uid());
        for (size_t n = 0; friends && n < std::min(friends->size(), max_suggested_friends); n++) {
            const friend_entry& each = (*friends)[n];
            if (friend_is_gone(each)) continue;
            tpl_set("suggested", each.address.empty() ? each.display : each.address);
            tpl_set("suggested_name", each.display);
            tpl_show_cb();
        }
    });
}

void write_for_client(const composition& what) {
    cmd_hprint_success();
    hprintf("compose %d:%d:%d:%d\r\n", what.reply_mid, what.draft_mid, what.files_mid, what.priority);
    hprint(umsg_client_recipient_lines(what.recipients));
    hprintf("subject %s\r\n", lib_string_encode(what.subject).c_str());
    hprint("message " + lib_string_encode(what.text) + "\r\n");
}

void show_composer(const composition& what) {
    if (!user_can_use_instant_messages(cmd_cur_inf()))
        return cmd_ok_lang(false, "You may not use the instant message feature");
    if (cur.is_zelvik_client) return write_for_client(what);
    const int uid = cmd_cur_local_uid();
    set_recipient_vars(what.recipients);
    set_unsettled_names(what.recipients);
    set_choices(what);
    msg_set_text(what.text);
    msg_set_limit_vars();
    tpl_set("subject", what.subject);
    tpl_set("time_local", what.time_local);
    tpl_set_int("priority", what.priority);
    tpl_set_on("has_options", what.priority != 0 || !what.time_local.empty() || what.repeat != 0);
    tpl_set_on("is_broadcast", what.broadcast_type > 0);
    tpl_set_on("can_mail", kalto_users_can_send_email());
    for (const auto& [name, mid] :
         {std::pair{"reply_mid", what.reply_mid}, {"draft_mid", what.draft_mid}, {"attachf", what.files_mid}})
        tpl_set(name, mid > 0 ? std::to_string(mid) : "");
    tpl_set_int("compose_height", user_value_int(uid > 0 ? uid : site_defaults_uid, "compose_height"));
    if (uid <= 0) return tpl_show2("send.htm");

    if (const auto files = what.files_mid > 0 ? umsg_read(uid, what.files_mid) : std::nullopt)
        msg_set_attachments(*files);
    const msg_view view = msg_view_from_form();
    tpl_set("next_ref", msg_view_ref(view));
    msg_show_with_list("send.htm", view, what.draft_mid ? what.draft_mid : what.reply_mid);
}

// ---- What it is filled with

std::string with_prefix(std::string_view prefix, const std::string& subject) {
    if (subject.empty() || lib_stri_begins_with(subject, prefix)) return subject;
    return std::string(prefix) + " " + subject;
}

// Room for his own words, his signature, and the other message.
std::string text_above(const umsg& original, bool quoted) {
    if (original.is_encrypted || str_trim(original.text).empty()) return msg_signature();
    std::string below = "\n\n" + lang_stringf("%s wrote on %s:", original.from_display.c_str(),
                                              lib_datetime_string(original.send_time).c_str());
    for (const std::string& line : line_split(str_trim_right(original.text))) below += (quoted ? "\n> " : "\n") + line;
    return user_value_true(cmd_cur_uid(), "signature_below_original") ? below + msg_signature()
                                                                      : msg_signature() + below;
}

void cmd_send_message_to(chan& c) {
    const int uid = form_find_int("uid");
    if (uid > 0)
        cmd_set_special_user(0, form_def("hid") ? form_find_int("hid") : host_id(), uid, form_find("display"));
    else if (!form_def("to"))
        form_add("to", std::string(form_find(form_def("email") ? "email" : "display")));
    cmd_user_show2(c);
}

void cmd_reply_msg_do(const umsg& original) {
    show_composer({.recipients = cmd_reply_recipients(original, form_def("reply_all")),
                   .subject = msg_reply_subject(original),
                   .text = text_above(original, true),
                   .reply_mid = original.mid});
}

void cmd_reply_msg(chan&) {
    if (const auto original = msg_read_or_answer(cmd_cur_uid(), form_find_int("mid"))) cmd_reply_msg_do(*original);
}

// From the message check, which may have shown it without making it read.
void cmd_msg_respond(chan& c) {
    umsg_set_read(cmd_cur_uid(), form_find_int("mid"), true);
    cmd_reply_msg(c);
}

void cmd_forward_msg(chan&) {
    const std::optional<umsg> original = msg_read_or_answer(cmd_cur_uid(), form_find_int("mid"));
    if (!original) return;
    show_composer({.subject = with_prefix(lang_get("Fwd:"), original->subject),
                   .text = text_above(*original, user_value_true(cmd_cur_uid(), "quote_forward")),
                   .files_mid = original->attachments.empty() ? 0 : original->mid});
}

void cmd_resend_message(chan&) {
    show_composer(composition_from_form());
}

void cmd_broadcast(chan&) {
    if (!user_can_broadcast(cmd_cur_uid())) return cmd_ok_lang(false, "You aren't allowed to broadcast messages");
    if (!cur.is_zelvik_client)
        return show_composer({.text = msg_signature(), .broadcast_type = int(broadcast_kind::existing)});
    cmd_hprint_success();
    for (int kind = int(broadcast_kind::logged_in); kind <= int(broadcast_kind::future); kind++)
        hprintf("broadcast_type %d:%s\r\n", kind, lib_string_encode(user_broadcast_type_name(kind)).c_str());
}

const command_table commands{
    {chain::local_user, 67, "cmd_resend_message", match::either, for_user<cmd_resend_message>},
    {chain::local_user, 84, "cmd_reply_msg", match::either, for_user<cmd_reply_msg>},
    {chain::local_user, 85, "cmd_forward_msg", match::either, for_user<cmd_forward_msg>},
    {chain::local_user, 128, "r_msg_respond", match::either, for_user<cmd_msg_respond>},
    {chain::local_user, 142, "send_message_to", match::either, for_user<cmd_send_message_to>},
    {chain::local_user, 147, "cmd_broadcast", match::either, for_user<cmd_broadcast>},
};

}  // namespace

void cmd_set_special_user(int kind, int hid, int id, std::string_view display) {
    umsg_export_recipients(recipient_list{{kind, hid, id, std::string(display)}}, form_add);
}

void cmd_user_show2(chan&) {
    composition what = composition_from_form();
    what.text += msg_signature();
    show_composer(what);
}

void msg_compose_again(std::string_view problem, const recipient_list* rest) {
    composition what = composition_from_form();
    if (rest) what.recipients = *rest;
    tpl_set("problem", problem);
    tpl_set_on("is_partly_sent", rest != nullptr);
    tpl_set_on("has_lost_files", form_find("attach") == attach_fname(0) && !attach_name("attach").empty());
    show_composer(what);
}

void cmd_show_draft(const umsg& draft) {
    const recipient_list recipients = umsg_addressees(draft);
    if (!recipients.empty() && recipients[0].group < 0) return cmd_show_article_draft(draft);
    const bool waits = draft.type == umsg_type::reminder && draft.arrival_time > time_now();
    show_composer({.recipients = recipients,
                   .subject = draft.subject,
                   .text = draft.text,
                   .priority = draft.priority,
                   .draft_mid = draft.mid,
                   .files_mid = draft.attachments.empty() ? 0 : draft.mid,
                   .time_local = waits ? msg_time_field(draft.arrival_time) : "",
                   .repeat = waits ? draft.repeat : 0});
}

std::string msg_reply_subject(const umsg& original) {
    return stringwidth(with_prefix(lang_get("Re:"), original.subject), msg_max_subject_bytes);
}

std::string msg_signature() {
    std::string signature = cmd_cur_local_uid() > 0 ? user_value_get(cmd_cur_uid(), "message_signature") : "";
    convert_crlf(signature);
    return signature.empty() ? "" : "\n\n" + signature;
}

void msg_set_limit_vars() {
    const int64_t one = cmd_max_file_bytes(), all = cmd_max_files_bytes();
    tpl_set_int("max_file_bytes", one);
    tpl_set_int("max_files_bytes", all);
    tpl_set("max_file_text", lib_bytes_string(one));
    tpl_set("max_files_text", lib_bytes_string(all));
}

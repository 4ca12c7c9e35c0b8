// Reading: one message beside its list, the unread ones in turn, and attachments.
#include "base/dlib.h"
#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "core/chan.h"
#include "hosts/hosts.h"
#include "messages/cmd_msg_compose.h"
#include "messages/msg_form.h"
#include "messages/msg_page.h"
#include "messages/sendmsg.h"
#include "messages/umsg_change.h"
#include "messages/umsg_list.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/user_prefs.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/visit_pass.h"

namespace {

// Shared by the three message pages, show_msg.htm, msg.htm and msg_content.htm. A detail that does
// not apply is set to empty text: with second_time 0, for example, "first_sent" is empty.
void set_message_vars(const umsg& message) {
    tpl_set_int("mid", message.mid);
    tpl_set("subject", message.subject);
    tpl_set_int("from_hid", message.from_hid);
    tpl_set_int("from_uid", message.from_uid);
    tpl_set("from_display", message.from_display);
    tpl_set("from_name", msg_sender_name(message));
    // Only a sender with a positive uid gets a link into the user list. For others "from_ref" is
    // not set here.
    if (message.from_uid > 0)
        tpl_set_cmd("from_ref", "user_list", "&hid=%d&uid=%d", message.from_hid, message.from_uid);
    tpl_set("to_display", msg_recipient_names(umsg_addressees(message)));
    tpl_set("sent", msg_when(message.send_time));
    tpl_set("first_sent", message.second_time ? msg_when(message.second_time) : "");
    tpl_set("due", message.type == umsg_type::reminder ? msg_when(message.arrival_time) : "");
    tpl_set("repeats", message.repeat > 0 ? lib_time_approx3(message.repeat) : "");
    tpl_set_on("is_own", msg_is_own(message));
    tpl_set_on("is_read", message.read);
    tpl_set_on("is_marked", message.marked);
    tpl_set_on("is_replied", message.replied);
    tpl_set_on("is_trash", message.trash);
    tpl_set_on("is_urgent", message.priority > 0);
    tpl_set_on("is_encrypted", message.is_encrypted);
    tpl_set_on("is_broadcast", message.owner_uid == broadcast_store_uid);
    // A copy of a broadcast (bid above 0) has its files in the broadcast store, where
    // umsg_attachment_path finds them. So neither such a copy nor the stored broadcast itself
    // counts as owner of its files.
    tpl_set_on("owns_files", message.bid == 0 && message.owner_uid != broadcast_store_uid);
    // An encrypted text is withheld from the page, and "is_encrypted" tells the template why the
    // text is empty.
    msg_set_text(message.is_encrypted ? "" : message.text);
    msg_set_attachments(message);
}

// The preference "delete_after_reply" decides here which message is open after the reply, and in
// mark_original whether the original goes to the trash. The two must agree: when the original will
// be gone, open_mid is 0 and next_ref names no message.
void set_reply_vars(const umsg& message, const msg_view& view) {
    const std::string query = "&mid=" + std::to_string(message.mid) + msg_view_query(view);
    const recipient_list recipients = cmd_reply_recipients(message, false);
    const bool stays = !user_value_true(cmd_cur_uid(), "delete_after_reply");
    tpl_set("reply_to", msg_recipient_names(recipients));
    // Replying to all is offered only when it reaches more people. If the plain reply has 1
    // recipient and the full one 3, it is offered; with 1 and 1 it is not.
    tpl_set_on("can_reply_all", cmd_reply_recipients(message, true).size() > recipients.size());
    tpl_set("reply_subject", msg_reply_subject(message));
    tpl_set("reply_signature", msg_signature());
    tpl_set_int("open_mid", stays ? message.mid : 0);
    tpl_set("next_ref", msg_view_ref(view, stays ? message.mid : 0));
    tpl_set_cmd("reply_ref", "cmd_reply_msg", "%s", query.c_str());
    tpl_set_cmd("forward_ref", "cmd_forward_msg", "%s", query.c_str());
    msg_set_limit_vars();
}

// The notice of an article is addressed to its group, with the article's number, negated, as the kind of recipient.
// It is answered there, and a moderator who is asked for his verdict gives it there.
void set_article_vars(const umsg& message) {
    const recipient_list addressees = umsg_addressees(message);
    // A notice has exactly one addressee, whose group is negative. The user's own messages are
    // left out, as there is nothing for him to answer.
    if (addressees.size() != 1 || addressees[0].group >= 0 || msg_is_own(message)) return;
    const int hid = addressees[0].hid, gid = addressees[0].uid;
    // Widened before it is negated, so that even the lowest int could not overflow. A group of
    // -1234 means article 1234.
    const long long item = -(long long)addressees[0].group;
    // Without a link to the article the remaining article variables stay unset too.
    if (!tpl_set_cmd2(hid, "article_ref", "group_item", "&gid=%d&item=%lld", gid, item)) return;
    tpl_set_cmd2(hid, "article_reply_ref", "cmd_reply", "&gid=%d&item=%lld", gid, item);
    tpl_set("article_action_ref", hosts_get(hid) + visit_pass_field('?', hid));
    tpl_set_int("article_gid", gid);
    tpl_set_int("article_item", item);
    tpl_set_on("asks_moderation", umsg_get_request_moderate(message));
}

// The message in memory is changed only after the store has accepted the change, so the page or
// the client lines built from it show what is stored. The preference asked is that of the
// message's owner.
void set_read_unless_told(umsg& message) {
    if (message.read || form_def("no_set_read") || !user_value_true(message.owner_uid, "set_read_on_open")) return;
    if (umsg_set_read(message.owner_uid, message.mid, true)) message.read = 1;
}

// The success line has to come first, before the lines of the message.
void write_for_client(const umsg& message) {
    cmd_hprint_success();
    hprint(umsg_client_lines(message));
}

// The order matters: the message is marked as read before anything is written, so that client and
// page both see the new state. If the message cannot be read, msg_read_or_answer has already
// answered, and nothing more may be sent.
void show_message(const msg_view& view) {
    const int uid = msg_store_of(view);
    std::optional<umsg> message = msg_read_or_answer(uid, form_find_int("mid"));
    if (!message) return;
    if (uid > 0) set_read_unless_told(*message);
    if (cur.is_zelvik_client) return write_for_client(*message);
    // An unsent message opens in the composer. Once it is in the trash it is shown like any other
    // message.
    if (msg_is_unsent(*message) && !message->trash) return cmd_show_draft(*message);
    set_message_vars(*message);
    set_reply_vars(*message, view);
    set_article_vars(*message);
    msg_show_with_list("show_msg.htm", view, message->mid);
}

// The client's answer contains no list, so it skips msg_after_search. For a browser, show_message
// is handed over as the step that follows the search.
void cmd_show_msg(chan& c) {
    const msg_view view = msg_view_from_form();
    cur.is_zelvik_client ? show_message(view) : msg_after_search(c, view, show_message);
}

void cmd_show_msg_content(chan& c) {
    cmd_show_msg_content_mid(c, form_find_int("mid"));
}

// ---- The message check

void cmd_messages(chan& c) {
    cmd_readmsg(c);
}

// The number of the changed message is passed on, so the search for the next unread one starts
// just behind it: after 12 it starts at 13. Without that, a message put off with cmd_msg_later
// would come straight back.
void change_and_show_next(chan& c, const umsg_change& change) {
    const int mid = form_find_int("mid");
    if (!umsg_modify_one(cmd_cur_uid(), mid, change)) return cmd_ok_lang(false, "The change could not be saved");
    cmd_readmsg(c, mid);
}

// The message is only moved to the trash, not deleted.
void cmd_msg_delete(chan& c) {
    change_and_show_next(c, {.trash = true});
}

// Takes back what set_read_unless_told may have done when the message was shown. A check that
// starts below its number finds it again.
void cmd_msg_later(chan& c) {
    change_and_show_next(c, {.read = false});
}

// ---- Attachments

void send_attachment(chan& c, int uid) {
    // The message is looked up in the store of uid alone, so the caller decides whose files can be
    // reached. The checks build on each other: aid must be a valid index, 0 or 1 for two
    // attachments, before a path is made from it.
    const std::optional<umsg> message = umsg_read(uid, form_find_int("mid"));
    const int aid = form_find_int("aid");
    if (!message) return cmd_file_failed(lang_get("That message no longer exists"));
    if (aid < 0 || aid >= std::ssize(message->attachments)) return cmd_file_failed(lang_get("No such attachment"));
    const std::string path = umsg_attachment_path(*message, aid);
    if (!lib_exists(path)) return cmd_file_failed(lang_get("That attachment has been deleted"));

    const umsg_attachment& file = message->attachments[aid];
    const bool strip_signature = !message->signature.empty() && !cur.is_zelvik_client;  // which only the client reads
    cur.reply.filename = file.name;
    // The content type came with the message. One for which cmd_harmless_type gives nothing is
    // replaced by download_type.
    cmd_web_file2(c, path, cmd_harmless_type(file.content_type).value_or(download_type), strip_signature);
}

void cmd_msg_attachment(chan& c) {
    send_attachment(c, cmd_cur_uid());
}

// Everybody else reaches these files through his copy, and so only those of broadcasts that he was given.
void cmd_broadcast_attachment(chan& c) {
    if (cmd_root_check()) send_attachment(c, broadcast_store_uid);
}

// show_msg_content and cmd_messages do without for_user because the functions they end in call
// msg_user_check themselves. The two commands that trash a message or make it unread are bound to
// own_form.
const command_table commands{
    {chain::local_user, 86, "show_msg", match::either, for_user<cmd_show_msg>},
    {chain::local_user, 87, "show_msg_content", match::either, cmd_show_msg_content},
    {chain::local_user, 88, "msg_attachment", match::either, for_user<cmd_msg_attachment>},
    {chain::local_user, 89, "broadcast_attachment", match::either, for_user<cmd_broadcast_attachment>,
     sent_from::any_page},
    {chain::local_user, 104, "cmd_messages", match::either, cmd_messages},
    {chain::local_user, 126, "r_msg_delete", match::either, for_user<cmd_msg_delete>, sent_from::own_form},
    {chain::local_user, 127, "r_msg_later", match::either, for_user<cmd_msg_later>, sent_from::own_form},
};

}  // namespace

// request.uid has two meanings: for a chat it goes into the link as the group's gid, otherwise the
// link uses the request's id as tid. Both links are built for the host the request came from.
void cmd_tpl_set_request(const user_request& request) {
    tpl_set_on("is_chat", request.is_chat);
    tpl_set_int("request_hid", request.hid);
    tpl_set_int("request_uid", request.uid);
    tpl_set_int("request_tid", request.id);
    tpl_set("request_display", request.display);
    tpl_set("request_inviter", request.inviter);
    if (request.is_chat)
        tpl_set_cmd2(request.hid, "request_ref", "chat_list", "&gid=%d&hid=%d", request.uid, request.hid);
    else
        tpl_set_cmd2(request.hid, "request_ref", "cmd_talk", "&tid=%d", request.id);
    cmd_tpl_host_set(request.hid);
}

// A waiting talk or chat request goes before the messages. The messages are not touched then, and
// a later check still finds them.
void cmd_readmsg(chan& c, int after_mid) {
    if (!msg_user_check()) return;
    if (const auto request = c.loggedin ? user_getrequest(*c.loggedin) : std::nullopt) {
        cmd_tpl_set_request(*request);
        return tpl_show2("talk_request.htm");
    }
    const int uid = cmd_cur_uid();
    // after_mid is the last number already dealt with. INT_MAX is caught first because adding 1 to
    // it would overflow; it counts as having no further messages.
    std::optional<umsg> message = after_mid < INT_MAX ? umsg_read_next(uid, after_mid + 1, true) : std::nullopt;
    if (!message) return cmd_ok_close(true, "%s", lang_get("No more new messages"));
    set_read_unless_told(*message);
    if (cur.is_zelvik_client) return write_for_client(*message);
    set_message_vars(*message);
    tpl_set_on("can_reply", !cmd_reply_recipients(*message, false).empty());
    // The search starts behind this message, since it may itself still be unread and would
    // otherwise be found again.
    tpl_set_on("more", umsg_read_next(uid, message->mid + 1, true).has_value());
    tpl_show2("msg.htm");
}

// Unlike show_message and cmd_readmsg, this leaves the read state as it is.
void cmd_show_msg_content_mid(chan&, int mid) {
    if (!msg_user_check()) return;
    const std::optional<umsg> message = umsg_read(cmd_cur_uid(), mid);
    if (!message) return cmd_ok_lang(false, "That message no longer exists");
    if (cur.is_zelvik_client) return write_for_client(*message);
    set_message_vars(*message);
    tpl_show2("msg_content.htm");
}

// The send command: checks what the composer has sent, and delivers it, keeps it as a draft or has it wait for its
// time. Whatever fails, the sender gets his text back with the reason.
#include <algorithm>

#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "messages/cmd_msg_compose.h"
#include "messages/msg_form.h"
#include "messages/msg_page.h"
#include "messages/msg_send.h"
#include "messages/umsg_broadcast.h"
#include "messages/umsg_change.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/sent_once.h"
#include "web/turns.h"

namespace {

// ---- Answers

void refuse(std::string_view reason) {
    // A client or an admin command has no composer to return to, so it gets the bare reason as a
    // failure.
    if (cur.is_zelvik_client || cur.is_admin_cmd) return cmd_ok(false, str_trim(reason));
    msg_compose_again(str_trim(reason));
}

// A form that stands beside no list gets a page of its own.
void confirm(std::string_view text, bool all_well = true) {
    // open_mid comes from set_reply_vars and is 0 when the original is to be trashed after the
    // reply, so that no vanished message is opened.
    if (form_def("page_type") || cur.is_zelvik_client) return msg_answer(all_well, text, form_find_int("open_mid"));
    // The text can contain display names, so it is encoded before it goes into the page.
    cmd_ok(all_well, lib_html_encode(text));
}

// ---- Reading the form

std::optional<umsg> stored_message(std::string_view field) {
    const int uid = cmd_cur_local_uid(), mid = form_find_int(field);
    // Only the current user's own store is read. Someone without a local account, or a number of 0
    // or less, gives nothing.
    return uid > 0 && mid > 0 ? umsg_read(uid, mid) : std::nullopt;
}

// The form below a message names nobody: its recipients are that message's, from now on also in the form.
void address_short_reply() {
    const bool names_nobody = !form_value_specified("to") && !form_value_specified("to_uid");
    const std::optional<umsg> original = names_nobody ? stored_message("reply_mid") : std::nullopt;
    const recipient_list recipients =
        original ? cmd_reply_recipients(*original, form_def("reply_all")) : recipient_list{};
    // This must happen before send_do calls cmd_parse_incoming_form_recipients, which then finds
    // these recipients as if the form had named them.
    if (!recipients.empty()) umsg_export_recipients(recipients, form_add);
}

// Forwarded files are put into free upload fields first, so the last call collects them together
// with the real uploads. Swapping the two would lose them. Line ends are converted before the
// check, which thus measures the text in the form in which it goes on.
refusal read_contents(umessage_parameters& request) {
    cmd_parse_incoming_message_parameters(request);
    request.text = form_find("message");
    convert_crlf(request.text);
    if (refusal why = umessage_text_check(request.text)) return why;
    // The limit counts bytes, not characters: a letter that takes two bytes in UTF-8 counts twice.
    if (request.subject.size() > msg_max_subject_bytes)
        return lang_stringf("The subject (%s bytes) is too long (maximum allowed is %s bytes)",
                            lib_number(request.subject.size()).c_str(), lib_number(msg_max_subject_bytes).c_str());
    if (refusal why = cmd_parse_incoming_forwarded_attachments()) return why;
    return cmd_parse_incoming_attachments(request);
}

// The subject of a reply and the signature are there before he has written anything.
bool says_nothing(const umessage_parameters& request) {
    // A reply with only its "Re" subject and the signature is therefore empty, while a new message
    // with just a subject is not. One attachment is enough in either case.
    const std::string_view text = str_trim(request.text);
    const bool has_own_subject = !request.subject.empty() && !form_def("reply_mid");
    return request.attachments.empty() && !has_own_subject && (text.empty() || text == str_trim(msg_signature()));
}

// ---- What follows a send

// A line to add to the answer when it stays: a delayed message would go out twice.
std::string remove_old_draft() {
    const std::optional<umsg> draft = stored_message("draft_mid");
    // Nothing is added when there is no draft, when the stored message is no longer an unsent one,
    // or when the deletion succeeds. The deletion is tried only after the first two have been
    // ruled out.
    if (!draft || !msg_is_unsent(*draft) || umsg_delete2(draft->owner_uid, draft->mid, true)) return "";
    return "\n" + std::string(lang_get("The earlier version could not be deleted. Please delete it yourself."));
}

// Runs only after somebody has been reached. An answer to one's own message leaves that message
// unmarked.
void mark_original() {
    const std::optional<umsg> original = stored_message("reply_mid");
    if (!original || msg_is_own(*original)) return;
    const int uid = original->owner_uid, mid = original->mid;
    umsg_modify_one(uid, mid, {.read = true, .replied = true});
    if (user_value_true(uid, "delete_after_reply")) umsg_trash2(uid, mid, true);
}

// The draft stays while somebody is missing, since the second attempt may take its attachments from there.
void finish_send(const umessage_parameters& request, const send_outcome& outcome) {
    // With nobody reached the send counts as failed: no copy is kept, the original is not marked
    // and the draft stays.
    if (outcome.reached.empty()) return refuse(outcome.text);
    std::string text = outcome.text;
    if (!cur.is_zelvik_client && (outcome.code == delivery::online || outcome.code == delivery::offline))
        text = lang_stringf("Sent to %s", msg_recipient_names(outcome.reached).c_str());
    // The text so far, with the reasons, follows the names on a line of its own.
    if (outcome.code == delivery::partial)
        text = lang_stringf("Sent to %s, but not to everybody:", msg_recipient_names(outcome.reached).c_str()) + "\n" +
               text;

    // Starts as a success, so that a sender without a local store, or a repeated send that needs
    // no second copy, is not told of a failure.
    umessage_result copy{delivery::online, ""};
    if (cmd_cur_local_uid() > 0) {
        if (!outcome.is_repeated) copy = umsg_keep_sent_copy(request, outcome.reached);
        if (!copy)
            text +=
                "\n" + lang_stringf("Your own copy could not be kept - %s", std::string(str_trim(copy.text)).c_str());
        mark_original();
        if (outcome.missed.empty()) text += remove_old_draft();
    }

    if (cur.is_zelvik_client) {
        cmd_ok(outcome.code != delivery::partial, text);
        hprintf("delivery %d\r\nmid %d\r\n", int(outcome.code), copy.mid);
    } else if (outcome.code == delivery::partial && !outcome.missed.empty()) {
        // The composer gets only those who were missed, so a second attempt does not reach the
        // others twice.
        msg_compose_again(text, &outcome.missed);
    } else {
        // A message that went out but could not be kept as a copy is still confirmed, though not
        // as all well.
        confirm(text, copy && outcome.code != delivery::partial);
    }
}

// ---- The four things that can become of it. Each answers the request, unless it refuses.

umessage_result store_for_sender(umessage_parameters& request, umsg_type type) {
    // The message is addressed to the sender himself, which puts it into his own store, and marked
    // as read so that it does not turn up as new mail. The callers' real recipients are set
    // beforehand by umsg_set_recipients.
    request.type = type;
    request.to_hid = cmd_cur_hid();
    request.to_uid = cmd_cur_uid();
    request.is_read = true;
    return umessage_addf5(request);
}

// With "attachments" the draft is opened, for one more file.
void confirm_stored(chan& c, const std::string& text, int mid) {
    // The answer is handed over as a function. It holds its own copies of text and mid, so it does
    // not depend on this call still running.
    sent_reply(c, [text, mid](chan&) {
        if (form_find("save_draft") == "attachments")
            msg_answer(true, text, mid);
        else
            confirm(text);
        if (cur.is_zelvik_client) hprintf("mid %d\r\n", mid);
    });
}

// Time and repetition are checked before anything is stored. The old draft is removed only after
// the new version is stored, so a failure leaves the sender with what he had.
refusal send_later(chan& c, umessage_parameters request) {
    request.reminder_time = msg_form_due_time();
    request.repeat = form_find_int("repeat");
    request.is_sent_reminder = true;
    if (refusal why = msg_reminder_check(request.reminder_time, request.repeat)) return why;
    const umessage_result stored = store_for_sender(request, umsg_type::reminder);
    if (!stored) return stored.text;
    confirm_stored(
        c, lang_stringf("The message will be sent: %s", msg_when(request.reminder_time).c_str()) + remove_old_draft(),
        stored.mid);
    return {};
}

// It is confirmed when the last of those who are logged in has his copy.
refusal send_broadcast(chan& c, umessage_parameters request) {
    const int kind = form_find_int("broadcast_type");
    // The number comes from the form, so its range is checked before it is used for a name or
    // turned into a broadcast_kind.
    if (kind < int(broadcast_kind::logged_in) || kind > int(broadcast_kind::future))
        return lang_get("Say whom the message is for.");
    request.to_hid = host_id();
    request.to_uid = broadcast_store_uid;
    // Commas separate the names in to_display, so one inside the name would make it look like two
    // recipients.
    request.to_display = str_without(user_broadcast_type_name(kind), ",");
    request.broadcast_type = broadcast_kind(kind);
    const umessage_result result = local_send_messagef(request);
    if (!result) return result.text;
    sent_remember(sent_mark_of_request(), [text = result.text](chan&) { confirm(text); });
    cmd_change_in_turns(c, umsg_broadcast_turn, [text = result.text] { confirm(text); });
    return {};
}

// Declared ahead because send_do hands this command to sent_already, while the command itself
// calls send_do.
void cmd_send_message(chan& c);

// An empty result means that the request is answered or will be by a later step; a reason means
// that nothing has been answered yet, and cmd_send_message does it through refuse. The check for a
// repeated form comes before any field is read or anything stored.
refusal send_do(chan& c) {
    if (cmd_cur_uid() <= 0 || !user_can_use_instant_messages(cmd_cur_inf()))
        return lang_get("You may not use the instant message feature");
    if (sent_already(c, cmd_send_message)) return {};
    address_short_reply();
    umessage_parameters request;
    if (refusal why = read_contents(request)) return why;

    const bool is_draft = form_def("save_draft"), is_broadcast = form_def("broadcast_type");
    const bool waits = msg_form_due_time() != msg_no_time || form_find_int("repeat") != 0;
    // Drafts and delayed messages wait in the sender's own store, so they need a local account. A
    // broadcast can be neither.
    if ((is_draft || waits) && (is_broadcast || cmd_cur_local_uid() <= 0))
        return lang_get("This message can only be sent at once.");
    if (!is_draft && says_nothing(request)) return lang_get("The message is empty.");
    if (is_broadcast) return send_broadcast(c, std::move(request));

    const std::optional<recipient_list> recipients = cmd_parse_incoming_form_recipients();
    if (!recipients) return lang_get("Invalid recipient list");
    umsg_set_recipients(request, *recipients);
    // A draft is saved before cmd_recipients_check, so it may still lack valid recipients. The
    // list only has to be readable.
    if (is_draft) return cmd_save_draft(c, std::move(request));
    if (refusal why = cmd_recipients_check(*recipients)) return why;
    if (waits) return send_later(c, std::move(request));
    // finish_send gets the outcome and writes the answer, so nothing may be answered here.
    cmd_deliver_messages(c, std::move(request), *recipients, finish_send);
    return {};
}

void cmd_send_message(chan& c) {
    if (refusal why = send_do(c)) refuse(*why);
}

// Both names run the same command; they differ in the chain of users they belong to.
const command_table commands{
    {chain::any_user, 96, "u_send_message", match::either, cmd_send_message, sent_from::own_form},
    {chain::local_user, 144, "u_send_message2", match::either, cmd_send_message, sent_from::own_form},
};

}  // namespace

// As in send_later, the new draft is stored before the earlier one is deleted.
refusal cmd_save_draft(chan& c, umessage_parameters request) {
    const umessage_result stored = store_for_sender(request, umsg_type::draft);
    if (!stored) return lang_stringf("Message draft could not be saved - %s", stored.text.c_str());
    confirm_stored(c, lang_get("Draft message saved") + remove_old_draft(), stored.mid);
    return {};
}

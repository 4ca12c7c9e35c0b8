// What the logs say of a delivery.
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "messages/cmd_msg.h"
#include "messages/msg_recipients.h"
#include "messages/umsg_deliver.h"
#include "users/user_create.h"
#include "users/user_table.h"

namespace {

// Lets the contents be logged once for a run of deliveries, while each delivery still gets its
// heading.
struct {
    bool on = false;
    bool text_logged = false;
} only_once;

bool umsg_deliver_log_contents() {
    // The exchange hands back the old value, so the first call while on is true and later ones are
    // false. While off, text_logged stays untouched.
    return !only_once.on || !std::exchange(only_once.text_logged, true);
}

void log_heading(const umsg& m) {
    const std::string owner = umsg_log_user_short(m.owner_uid), to = cmd_get_msg_recipients_for_logging(m);
    if (m.type == umsg_type::received) {
        gmsg(umsg_logs, "%sInstant Message. Deliver to: %s (#%d) from %s to %s\n",
             m.reminder_created ? "Reminder " : "", owner.c_str(), m.mid,
             umsg_log_user(m.from_hid, m.from_uid, m.from_display).c_str(), to.c_str());
        return;
    }
    // A record that was not received has its owner as the sender, on this host; the empty display
    // makes umsg_log_user look up his name.
    const std::string from = umsg_log_user(host_id(), m.owner_uid, "");
    if (m.type == umsg_type::sent)
        gmsg(umsg_logs, "Instant Message. Record sent: %s (#%d) %s from %s to %s\n", owner.c_str(), m.mid,
             m.from_display.c_str(), from.c_str(), to.c_str());
    else
        gmsg(umsg_logs, "%s Instant Message. Create: %s (#%d) from %s to %s\n",
             m.type == umsg_type::draft ? "Save Draft" : "Reminder", owner.c_str(), m.mid, from.c_str(), to.c_str());
}

}  // namespace

// With text_logged already true no contents are logged at all until the next call.
void umsg_deliver_log_only1(bool on, bool text_logged) {
    only_once = {on, text_logged};
}

void umsg_log_delivery(const umsg& message) {
    // The order matters: the one permission is used up by this call even when the messages log is
    // off.
    const bool with_contents = umsg_deliver_log_contents() && gmsg_log_enabled(log_id::messages);
    if (gmsg_log_enabled(log_id::actions) || gmsg_log_enabled(log_id::messages)) log_heading(message);
    if (!with_contents) return;
    // The text of a received message that came from a reminder is left out, as is a draft's, but
    // the attachment names are still listed.
    const bool logged_before = message.type == umsg_type::received && message.reminder_created;
    if (message.type != umsg_type::draft && !logged_before) gmsg_text(log_id::messages, message.text);
    for (const umsg_attachment& each : message.attachments)
        gmsg_data(log_id::messages, "Attachment:%s\n", each.name.c_str());
}

std::string umsg_log_user_short(int uid) {
    return cmd_full_username(host_id(), uid);
}

std::string umsg_log_user(int hid, int uid, std::string_view display) {
    std::string text = "\"";
    text.append(display.empty() ? user_display(hid, uid) : display).append("\" (");
    // An outside sender has no username, so the line reads like "Ann" (email).
    text.append(uid == outside_uid ? "email" : cmd_full_username(hid, uid)).append(")");
    return text;
}

std::string umsg_log_group(int hid, int gid, std::string_view display) {
    return str_format("\"%s\" (Group %d:%d)", std::string(display).c_str(), hid, gid);
}

std::string cmd_get_msg_recipients_for_logging(const umsg& message) {
    std::string text;
    for (const umsg_recipient& each : umsg_first_addressees(message)) {
        if (!text.empty()) text += ", ";
        // For a group the uid field carries the group's id, which is why both functions can be
        // called with the same arguments.
        text += (each.group == 0 ? umsg_log_user : umsg_log_group)(each.hid, each.uid, each.display);
    }
    return text;
}

#include "messages/umsg_deliver.h"

#include <algorithm>

#include "base/disk_use.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "core/tcplib.h"
#include "messages/msg_host.h"
#include "messages/msg_recipients.h"
#include "messages/reminder.h"
#include "messages/sendmsg.h"
#include "messages/umsg_broadcast.h"
#include "messages/umsg_change.h"
#include "messages/umsg_files.h"
#include "messages/umsg_forward.h"
#include "messages/umsg_summary.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/user_create.h"
#include "users/user_login.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/visit_pass.h"

namespace {

constexpr size_t max_sent_copy_display_bytes = 999;

umessage_result refused(std::string why) {
    return {delivery::failed, std::move(why)};
}

umessage_result not_saved(std::string why) {
    return {.text = std::move(why), .disk_full = true};
}

bool sender_is_local(const umessage_parameters& request) {
    return request.from_hid == host_id() && !request.remote;
}

// By the ids at the end another server knows that his account is gone (docs/formats.md).
std::string no_such_user(int hid, int uid) {
    return lang_stringf("No such user (%d:%d)", hid, uid);
}

// ---- What is asked of every request

refusal check_recipient(const umessage_parameters& request) {
    if (request.to_hid != host_id()) {
        imsg("Message to wrong host %d (we are %d)\n", request.to_hid, host_id());
        return lang_stringf("Wrong host-id %d", request.to_hid);
    }
    if (request.to_uid == broadcast_store_uid || request.to_uid == outside_uid) return {};
    if (request.to_uid > 0 && uinfo_find(request.to_hid, request.to_uid)) return {};
    if (request.to_uid > 0)
        imsg("Message recipient (%d,%d) does not exists\n", request.to_hid, request.to_uid);
    else
        imsg("Message to nonexistant user %d:%d\n", request.to_hid, request.to_uid);
    return no_such_user(request.to_hid, request.to_uid);
}

refusal check_broadcast(const umessage_parameters& request) {
    if (request.to_uid != broadcast_store_uid) return {};
    if (!sender_is_local(request) || !user_can_broadcast(request.from_uid))
        return lang_get("You aren't allowed to broadcast messages");
    const int socket = cmd_cur_chan() ? cmd_cur_chan()->fd : -1;
    if (lib_ip_from_match(socket, ini_get(setting::broadcasts_from))) return {};
    return lang_stringf("You aren't allowed to broadcast messages from your current ip address (%s)\n",
                        tcp_remoteip(socket).c_str());
}

refusal check_transcript(const umessage_parameters& request) {
    if (request.to_uid <= 0) return {};
    if (request.transcript_type == transcript_kind::talk && !user_value_true(request.to_uid, "talk_transcripts"))
        return "User does not want private conversation transcripts";
    if (request.transcript_type == transcript_kind::chat_room && !user_value_true(request.to_uid, "chat_transcripts"))
        return "User does not want chat room transcripts";
    return {};
}

refusal check_lengths(const umessage_parameters& request) {
    if (refusal why = umessage_text_check(request.text)) return why;
    if (request.attachments.size() > umsg_max_attachments)
        return lang_stringf("A message can have at most %d attachments", static_cast<int>(umsg_max_attachments));
    size_t name_bytes = 0;
    for (const umessage_attachment& each : request.attachments) name_bytes += each.name.size();
    if (name_bytes <= umessage_max_attachment_name_bytes) return {};
    return lang_stringf("The attachment filenames (%s bytes) are too long (maximum allowed is %s bytes)",
                        lib_number(name_bytes).c_str(), lib_number(umessage_max_attachment_name_bytes).c_str());
}

// Their order decides which refusal the sender reads.
constexpr refusal (*request_checks[])(const umessage_parameters&) = {
    check_recipient,
    check_broadcast,
    check_transcript,
    check_lengths,
};

// ---- What is asked of one to a user

// Anybody gets what was said in a room while he was there. Of another server's rooms only he can have been in one who
// has visited it.
bool is_from_his_room(const umessage_parameters& request, int uid) {
    return request.transcript_type == transcript_kind::chat_room &&
           (!request.remote || visit_is_noted(uid, request.from_hid));
}

refusal check_rights(const umessage_parameters& request, int uid) {
    if (request.type != umsg_type::received || is_from_his_room(request, uid)) return {};
    const char* recipient = uinfo_display(uinfo_find(host_id(), uid)).c_str();
    if (request.transcript_type == transcript_kind::none) {
        const Uinf* sender = uinfo_find(request.from_hid, request.from_uid);
        // Who has himself reminded of a message may have lost its sender by then.
        if (sender && !request.reminder_created && !user_can_use_instant_messages(sender))
            return lang_get("You may not use the instant message feature");
        if (request.from_uid != 0 && !user_value_true(uid, "use_instant_messages"))
            return lang_stringf("%s does not use the instant message feature", recipient);
    }
    if (user_is_not_accepting(uid, request.from_hid, request.from_uid, request.from_display, sender_is_local(request)))
        return lang_stringf("%s does not accept messages from you", recipient);
    if (user_is_ignoring(uid, request.from_hid, request.from_uid, request.from_display))
        return lang_stringf("%s is ignoring you", recipient);
    if (request.from_hid != host_id() || request.from_uid <= 0) return {};
    if (user_is_ignoring(request.from_uid, host_id(), uid, request.to_display))
        return lang_get("you can't send messages to users you are ignoring");
    if (!user_can_communicate_with(request.from_uid, uid))
        return lang_stringf("You do not have permission to communicate with %s", recipient);
    return {};
}

int64_t attached_bytes(const umsg& message) {  // as the quota counts them
    int64_t size = 0;
    for (const umsg_attachment& each : message.attachments) size += disk_use_of(each.size);
    return size;
}

void tell_of_missed_message(umsg notice, int64_t size, int64_t quota, int64_t used) {
    const lang_scope his_language(uinfo_gets(uinfo_find(host_id(), notice.owner_uid), user_text::language));
    notice.attachments.clear();
    notice.is_encrypted = false;
    notice.signature.clear();
    notice.text = lang_stringf("%s tried to send you a message of size %s which would have exceeded your message "
                               "quota of %s (you are currently using %s). You should delete some old instant messages "
                               "so that you can receive new ones.",
                               notice.from_display.c_str(), lib_bytes_string(size).c_str(),
                               lib_bytes_string(quota).c_str(), lib_bytes_string(used).c_str());
    if (umsg_has_disk_room(notice, std::ssize(notice.text))) umsg_add(notice, notice.owner_uid);
}

refusal check_quota(const umessage_parameters& request, const umsg& message, int64_t size) {
    const int uid = message.owner_uid;
    const int64_t quota = uid == broadcast_store_uid ? 0 : user_get_quota(uid);
    if (quota <= 0) return {};
    const int64_t used = user_get_quota_used(uid);
    if (used + size <= quota) return {};
    if (sender_is_local(request) && user_isroot(request.from_hid, request.from_uid)) {
        wmsg("Allowing admin user (%d) to send message to user (%d) who is %s quota limit\n", request.from_uid, uid,
             used >= quota ? "over" : "going over");
        return {};
    }
    const bool own_copy = message.type != umsg_type::received;
    if (used >= quota && own_copy)
        return lang_get("Your message quota has been exceeded. You should delete some old instant messages so that "
                        "you can receive new ones.");
    if (used >= quota) {
        imsg("Message can't be sent to user - their quota is exceeded\n");
        return lang_get("The user's message quota has been exceeded");
    }

    imsg("Message can't be sent to user - their quota would be exceeded\n");
    const std::string needed = lib_bytes_string(size), left = lib_bytes_string(quota - used);
    if (own_copy)
        return lang_stringf("Your message quota would have been exceeded with this message (Message is %s and you "
                            "only have %s left). You should delete some old instant messages so that you can receive "
                            "new ones.",
                            needed.c_str(), left.c_str());
    tell_of_missed_message(message, size, quota, used);
    return lang_stringf("The user's message quota would have been exceeded with this message (Your message is %s and "
                        "they only have %s left)",
                        needed.c_str(), left.c_str());
}

// ---- Storing

umsg new_record(const umessage_parameters& request, int uid, int mid) {
    const auto fill_list = [](std::string& list, int alone) {
        if (list.empty() || list == "0") list = std::to_string(alone);
    };
    umsg m{umsg_contents(request), umsg_details(request)};
    m.owner_uid = uid;
    m.mid = mid;
    m.from_display = utf8_cut(m.from_display, m.type == umsg_type::sent ? max_sent_copy_display_bytes
                                                                        : umessage_max_sender_display_bytes);
    fill_list(m.real_to_hid, request.to_hid);
    fill_list(m.real_to_uid, uid);
    fill_list(m.real_to_group, 0);
    if (m.to_display.empty()) m.to_display = user_display(host_id(), uid);
    for (const umessage_attachment& each : request.attachments)
        m.attachments.push_back({each.name, each.content_type, std::ssize(each.data)});
    m.flags = request.set_request_moderate ? umsg_flag_request_moderate : 0;

    if (m.send_time == 0) m.send_time = time_now();
    m.read = request.is_read;
    m.arrival_time = request.is_read ? time_now() : 0;
    if (m.type == umsg_type::reminder && request.reminder_time > 0) {
        m.arrival_time = request.reminder_time;
        m.read = 1;
    }
    if (uid == broadcast_store_uid) m.read = static_cast<int>(request.broadcast_type);
    return m;
}

void note_contact(const umsg& message) {
    if (message.type != umsg_type::sent)
        return user_friend_contacted(message.owner_uid, message.from_hid, message.from_uid, message.from_display,
                                     time_now());
    for (const umsg_recipient& each : umsg_first_addressees(message))
        if (each.group == 0) user_friend_contacted(message.owner_uid, each.hid, each.uid, each.display, time_now());
}

umessage_result store(const umessage_parameters& request, int uid) {
    const int mid = umsg_nextid(uid);
    if (mid < 0) {
        imsg("Message failed (mid=%d)\n", mid);
        return not_saved(lang_stringf("Message creation failed (id=%d)", mid));
    }
    imsg("umessage_add from=%d:%d, to=%d:%d\n", request.from_hid, request.from_uid, request.to_hid, uid);
    umsg message = new_record(request, uid, mid);

    const int64_t size = std::ssize(umsg_encode(message)) + 1 + attached_bytes(message);
    if (refusal why = check_quota(request, message, size)) return refused(*why);
    if (!umsg_has_disk_room(message, size))
        return not_saved(lang_get("Server free disk space is too low for this message. Try again later."));
    umsg_new_files files(uid, message.mid);
    for (const umessage_attachment& each : request.attachments)
        if (!files.add(each.data, each.stored_at)) return not_saved(lang_get("Failed to save attachment file\n"));

    const delivery code = umsg_add(message, uid);
    if (code == delivery::failed)
        return not_saved(std::string(lang_get("Failed to append to user message file")) + " \n");
    files.keep();
    umsg_log_delivery(message);

    if (uid == broadcast_store_uid) {
        if (request.broadcast_type != broadcast_kind::future) umsg_give_broadcast_to_loggedin_users(message);
        return {delivery::broadcast, "", message.mid};
    }
    if (request.type == umsg_type::reminder && request.reminder_time > 0)
        reminder_add(uid, message.mid, request.reminder_time);
    note_contact(message);
    return {code, "", message.mid};
}

// Who may not write to him does not reach him by mail either; a full mailbox is no reason not to.
umessage_result deliver_to_user(const umessage_parameters& request, int uid) {
    if (refusal why = check_rights(request, uid)) return refused(*why);
    if (const std::optional<delivery> instead = umsg_forward_copy(request, uid)) return {*instead, ""};
    return store(request, uid);
}

}  // namespace

umessage_result umessage_addf5(const umessage_parameters& request) {
    if (!kalto_disk_space_ok()) return not_saved(lang_get("Server free disk space is too low. Try again later."));
    for (const auto check : request_checks)
        if (refusal why = check(request)) return refused(*why);
    if (request.to_uid == broadcast_store_uid) return store(request, broadcast_store_uid);
    if (request.to_uid != outside_uid) return deliver_to_user(request, request.to_uid);
    const Uinf* named = user_find_login(request.address);
    return named ? deliver_to_user(request, named->uid) : umsg_send_outside(request);
}

refusal umessage_text_check(std::string_view text) {
    if (text.size() <= umessage_max_text_bytes) return {};
    return lang_stringf("Your message (%s bytes) is too long (maximum allowed is %s bytes)",
                        lib_number(std::ssize(text)).c_str(), lib_number(umessage_max_text_bytes).c_str());
}

umessage_result umessage_add(int from_hid, int from_uid, std::string_view from_display, int to_hid, int to_uid,
                             std::string_view text) {
    umessage_parameters request;
    request.from_hid = from_hid;
    request.from_uid = from_uid;
    request.from_display = from_display;
    request.to_hid = to_hid;
    request.to_uid = to_uid;
    request.text = text;
    return umessage_addf5(request);
}

umessage_result umessage_add_local_or_remote(const umessage_parameters& request) {
    if (request.to_hid == host_id()) return umessage_addf5(request);
    if (remote_send_messagef_background(request)) return {delivery::offline, ""};
    return refused(lang_stringf("Wrong host-id %d", request.to_hid));
}

bool umsg_has_disk_room(const umsg& message, int64_t size) {
    return kalto_disk_space_ok_to_add(size + umsg_new_files_use(message.owner_uid, message.mid));
}

delivery umsg_add(umsg& message, int uid) {
    if (!umsg_write_to_file(message, uid)) return delivery::failed;
    const push_result pushed = send_updates_messages(message, host_id(), uid);
    if (pushed == push_result::displayed) umsg_set_read(uid, message.mid, true);
    const bool online = pushed == push_result::none ? loggedin_user_find(host_id(), uid) != nullptr
                                                    : user_state_get(host_id(), uid) != presence_offline;
    return online ? delivery::online : delivery::offline;
}

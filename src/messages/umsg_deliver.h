// umsg_deliver.h: the one way by which a message reaches a user of this server, whoever wrote it: the checks, the copy
// by mail, the attachments, the store, the push to his clients and the logs. Sent copies, drafts and reminders come
// this way too, with their owner as the recipient.
#pragma once

#include <memory>

#include "base/emsg.h"
#include "base/refusal.h"
#include "base/stored_file.h"
#include "messages/umsg.h"

constexpr size_t umessage_max_text_bytes = 20'000;
constexpr size_t umessage_max_attachment_name_bytes = 1'000;  // all names of one message together
constexpr size_t umessage_max_sender_display_bytes = 99;      // a longer one is cut

enum class broadcast_kind { none = 0, logged_in = 1, existing = 2, existing_and_future = 3, future = 4 };
enum class transcript_kind { none = 0, talk = 1, chat_room = 2, automated = 3 };

struct umessage_attachment {
    std::string name, content_type, data;
    // Where it is stored already, as in somebody's store, for the next one's to share. Copies of the request know it
    // too.
    std::shared_ptr<stored_file> stored_at = std::make_shared<stored_file>();
};

// One message to one recipient. An empty to_display is the recipient's own, and a send_time of 0 is now.
struct umessage_parameters : umsg_contents, umsg_details {
    umessage_parameters() { real_to_hid = real_to_uid = real_to_group = "0"; }  // the recipient alone

    bool remote = false;         // it came from another server
    int to_hid = 0, to_uid = 0;  // a user, broadcast_store_uid or outside_uid
    std::string address;         // for outside_uid: a user name, a mail address or a phone number
    broadcast_kind broadcast_type = broadcast_kind::none;
    bool is_ugroup = false;  // for the sender, who expands groups: delivery does not look at it

    std::vector<umessage_attachment> attachments;
    int email_count = 0;  // how often it has passed through mail
    transcript_kind transcript_type = transcript_kind::none;

    bool is_read = false, set_request_moderate = false;
    time_t reminder_time = 0;  // when a reminder is due
};

// The numbers travel between servers and to the desktop client.
enum class delivery {
    failed = 0,
    online = 1,   // stored for a user who is logged in
    partial = 2,  // only the sender of a message to several recipients finds this, and not_in_state
    offline = 3,
    broadcast = 4,
    not_in_state = 5,
    emailed = 6,  // instead of being stored
    phoned = 7,   // the same
};

struct umessage_result {
    delivery code = delivery::failed;
    std::string text;        // for the sender: why it failed, or to which outside address it went
    int mid = 0;             // when it was stored
    bool disk_full = false;  // it failed for want of room, and may be taken later

    explicit operator bool() const { return code != delivery::failed; }
};

umessage_result umessage_addf5(const umessage_parameters& request);
umessage_result umessage_add(int from_hid, int from_uid, std::string_view from_display, int to_hid, int to_uid,
                             std::string_view text);  // a plain notice
// For a user of another server it is queued, and counts as delivered to one who is offline.
umessage_result umessage_add_local_or_remote(const umessage_parameters& request);
refusal umessage_text_check(std::string_view text);  // of one that is too long

// To be asked before umsg_add: whether the disk takes so many bytes, and the files with which a store begins.
bool umsg_has_disk_room(const umsg& message, int64_t size);

// The last step alone: stores a finished record, whose mid is umsg_nextid's, and then pushes it to the user's clients.
delivery umsg_add(umsg& message, int uid);

// ---- The logs

constexpr log_list umsg_logs{log_id::messages, log_id::actions};

void umsg_log_delivery(const umsg& message);
// While it is on, only the first delivery writes its text into the messages log: for one send to many recipients.
void umsg_deliver_log_only1(bool on, bool text_logged = false);

// How the logs name people. An empty display is looked up.
std::string umsg_log_user_short(int uid);
std::string umsg_log_user(int hid, int uid, std::string_view display);
std::string umsg_log_group(int hid, int gid, std::string_view display);
std::string cmd_get_msg_recipients_for_logging(const umsg& message);

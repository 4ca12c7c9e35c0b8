// umsg.h: one stored instant message, its line in a bucket file, and storing and fetching one by its id.
//
// Every local user has a store of his own, and broadcasts have one more. A message is written once; what changes
// later (read, marked, trash, replied, folder, time) is kept in the bucket's index, see umsg_change.h.
// New messages go through umsg_deliver.h.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/reserved_ids.h"

constexpr int umsg_version = 23;
constexpr size_t umsg_max_attachments = 10;
constexpr int umsg_max_folder = 99;

enum class umsg_type { received = 0, sent = 1, draft = 3, reminder = 4 };

struct umsg_attachment {
    std::string name, content_type;  // as the sender gave them
    int64_t size = 0;
};

// What every copy of a message has in common, on whatever server.
//
// A request for a delivery (umessage_parameters) begins with the same two records, which are copied whole. So a new
// field has its place here, in the record line (umsg_record.cpp) and, if other servers are to hear of it, in the host
// command (each_host_field in msg_host.cpp). In the line it comes last, behind the attachments, with a umsg_version of
// its own: older versions do not look there, but among the head's fields it would move the text away from them.
struct umsg_contents {
    int from_hid = 0, from_uid = 0;  // user id 0 is the system
    std::string from_display, from_username;
    // Parallel lists, joined by ",", of everybody whom the sender addressed. A group entry is 0 for a user, above 0
    // for a user group and below 0 for a discussion group.
    std::string real_to_hid, real_to_uid, real_to_group, to_display;
    bool sender_not_in_recipients = false;

    std::string subject, text;
    int priority = 0;  // above 0 high, below 0 low

    bool is_encrypted = false;  // these three are the desktop client's
    std::string signature;
    int8_t msg_mode = 0;
};

// What is one copy's own, and known when it is delivered.
struct umsg_details {
    umsg_type type = umsg_type::received;
    int folder_num = 0;  // 0 is the default folder
    bool replied = false, marked = false;
    int to_filter = 0;  // the presence filter of a send to a user group

    time_t send_time = 0;
    time_t second_time = 0;  // of a message that a reminder delivered: the time of the one it was made from

    int repeat = 0;                    // seconds between the repetitions of a reminder; 0: once
    bool reminder_of_message = false;  // a reminder about a stored message, not a message whose sending waits
    bool is_sent_reminder = false;     // a reminder that is listed among the sent messages
    bool reminder_created = false;     // a reminder delivered this message
    int reminder_mid = 0;              // that reminder, when it repeats
};

struct umsg : umsg_contents, umsg_details {
    int version = umsg_version;  // of the line that it was decoded from
    int owner_uid = 0;
    int mid = 0;   // counted from 1 in each store
    int read = 0;  // 0 or 1; in the broadcast store, the broadcast_kind
    bool trash = false;
    time_t trash_time = 0;    // of a sent copy that is or was in the trash: its index time; else 0
    time_t arrival_time = 0;  // a reminder's due time; else that of the last change, and 0 once made unread again

    std::vector<umsg_attachment> attachments;
    uint32_t flags = 0;
    int bid = 0;  // of a copy of a broadcast: its id in the broadcast store, which holds the attachment files
};

constexpr uint32_t umsg_flag_request_moderate = 1;

inline bool umsg_get_request_moderate(const umsg& message) {
    return message.flags & umsg_flag_request_moderate;
}

// ---- The record line

std::string umsg_encode(const umsg& message);  // without a line end; of any length
// Reads versions 1 to 23, up to the first CR or LF. Nothing when a field is missing.
std::optional<umsg> umsg_decode(std::string_view line);
// Nor when the line is another message's, which is seen without decoding it. An id of 0 or less asks for any.
std::optional<umsg> umsg_decode_want(std::string_view line, int mid);
std::optional<umsg> umsg_decode_want_greater(std::string_view line, int lowest_mid);
std::optional<umsg> umsg_decode_want_list(std::string_view line, std::span<const int> mids);

// ---- In the store

std::optional<umsg> umsg_read(int uid, int mid);  // with its present state; nothing when it is gone

// The id for the user's next message, which is spent only when that is written. -1 when the store cannot be read.
int umsg_nextid(int uid);
// What the disk needs besides the record when it begins a file of the store; else 0.
int64_t umsg_new_files_use(int uid, int mid);
// Appends the message under its mid and counts it in the summary. Once this is true, killing the server does not
// lose it. False when the disk refuses or the id is taken; the store is then as it was. Fills in a missing time.
[[nodiscard]] bool umsg_write_to_file(umsg& message, int uid);

std::string file_user_attachment_name(int uid, int mid, int n);  // n counts from 0

bool umsg_testing();  // a switch for tests, off in a release

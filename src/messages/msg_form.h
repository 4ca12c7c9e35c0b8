// msg_form.h: a message as a request's fields bring it: its small parts, uploads and files carried over from a stored
// message. The forms of articles use the same fields.
#pragma once

#include "messages/umsg_deliver.h"

std::string cmd_attach_var(int k);  // the field of upload k, from 0: "attach", "attach2", ...

// The sender, who is the current user, and the fields subject, priority, signature, is_encrypted, msg_mode and
// sender_not_in_recipients.
void cmd_parse_incoming_message_parameters(umessage_parameters& request);
void cmd_tidy_message_parameters(umessage_parameters& request);  // brings what outsiders say into its range

// Presents the files of the user's message "attachf" as further uploads, less those with a field attachf_drop_N.
[[nodiscard]] refusal cmd_parse_incoming_forwarded_attachments();
[[nodiscard]] refusal cmd_parse_incoming_attachments(umessage_parameters& request);

// ---- Stored messages

std::string umsg_attachment_path(const umsg& message, int n);  // for a copy of a broadcast, in the broadcast store
// Sender, recipient lists and contents, with the files that are still there: for storing or sending it once more.
umessage_parameters umsg_as_request(const umsg& message);

// msg_recipients.h: to whom a message goes: recipients as forms name them, as requests and records list them, and the
// members behind a user group. A recipient who is only an address has outside_uid, and the address as his display.
#pragma once

#include <span>

#include "account/typed_name.h"
#include "messages/umsg_deliver.h"

struct umsg_recipient {
    int group, hid, uid;  // group is 0 for a user
    std::string display;
};

using recipient_list = std::vector<umsg_recipient>;

constexpr size_t ugroup_max_recipients = 1000;

// ---- Lists

// Splits four lists in step; nothing when their lengths differ. Without groups all are users.
std::optional<recipient_list> cmd_parse_msg_recipients(std::string_view hids, std::string_view uids,
                                                       std::string_view groups, std::string_view displays);
void umsg_set_recipients(umessage_parameters& request, std::span<const umsg_recipient> recipients);  // its four lists
// The same lists under the names that forms have for them, for form_add or tpl_set.
void umsg_export_recipients(std::span<const umsg_recipient> recipients,
                            void (*set)(std::string_view name, std::string_view value));
// Those of a record, whose lists need not fit together. None for a draft that names nobody.
recipient_list umsg_addressees(const umsg& message);
recipient_list umsg_first_addressees(const umsg& message);  // at most 100: for the logs and the lists of friends
// For one who was named some time ago. An address still means itself, and not a user who has taken it for his name
// since.
umsg_recipient umsg_as_named(umsg_recipient who);

// ---- Of the current user

// The lists to_hid, to_uid, to_group and to_display, less those with a field to_drop_N, and then the names in the field
// "to". Nobody comes twice. Names stay as typed when there are more than may be written to, whom cmd_recipients_check
// refuses. Nothing when the lists do not fit together.
std::optional<recipient_list> cmd_parse_incoming_form_recipients();
// Names that two have stay as typed too. The composer shows those, and takes the answer for the Nth of the names from
// the field to_choice_N, as recipient_choice writes it.
struct unsettled_name {
    std::string name;
    std::vector<name_bearer> bearers;
};
std::vector<unsettled_name> cmd_unsettled_recipients(std::span<const umsg_recipient> recipients);
std::string recipient_choice(std::string_view name, const name_bearer& bearer);
recipient_list cmd_reply_recipients(const umsg& message, bool to_all);
refusal cmd_recipients_check(std::span<const umsg_recipient> recipients);

// ---- User groups of this server

refusal ugroup_send_check(int ugid, int hid, int uid);  // whether that user may send to it
// Adds the members who receive and are not in the list yet, also those of groups within it. False when they are more
// than `most`, or the groups are too large or too deep to be walked; the list then has the first.
bool ugroup_add_recipients(int ugid, recipient_list& recipients, size_t most = ugroup_max_recipients);

// msg_send.h: one message on its way to all its recipients: users here and on other servers, members of user groups,
// contacts behind gateways, mail addresses. Each gets a copy of the request; umsg_deliver.h takes those that stay here.
#pragma once

#include <functional>
#include <initializer_list>
#include <optional>
#include <span>

#include "messages/msg_recipients.h"
#include "web/turns.h"

struct chan;

// ---- To one

// umessage_addf5, if the recipient's presence passes the request's to_filter. The result always has a text.
umessage_result local_send_messagef(const umessage_parameters& request);

// ---- To all

struct send_outcome {
    delivery code = delivery::failed;  // partial when only some have it
    std::string text;                  // for the sender; of failures, a line for each

    // The recipients as they were addressed. A group counts as reached when one of its members was.
    std::vector<umsg_recipient> reached, missed;

    bool is_repeated = false;  // it was sent before, and its sender has his own copy; the request is empty
};

using send_done = std::function<void(const umessage_parameters& request, const send_outcome& outcome)>;

// The request brings the lists that the recipients are to see (umsg_set_recipients).
// Parks the request of `c` until all have their copy and the other servers have answered, so `done` may run later; it
// writes the reply, and once more for whoever tries again what has reached somebody (sent_once.h). Refused while too
// much of that user's, or from his address, is still on its way.
void cmd_deliver_messages(chan& c, umessage_parameters request, std::span<const umsg_recipient> recipients,
                          send_done done);
// The same without a request. For a server that does not answer it is queued.
void umsg_deliver_in_background(umessage_parameters request, std::span<const umsg_recipient> recipients,
                                send_done done);
void umsg_finish_sends();  // at shutdown: those who have not had their turn get their copy

// ---- Through gateways

// Another messaging network, for addresses of our users' contacts there. The first row that takes an address has it:
//
//     const message_gateway_table gateways{
//         {takes_example, example_send},
//     };
struct message_gateway {
    bool (*takes)(int from_uid, std::string_view address);
    // Nothing when the result follows by cmd_send_icq_message_cb, for the request that is parked under `chan_id`. With
    // 0 there nobody waits for it.
    std::optional<umessage_result> (*send)(const umessage_parameters& request, int chan_id, int delivery_id);
    bool may_take_time = false;  // to find out whether it has arrived: the request is then parked
};

struct message_gateway_table {
    message_gateway_table(std::initializer_list<message_gateway> rows);
};

void cmd_send_icq_message_cb(int chan_id, int delivery_id, bool success, std::string_view text);

// ---- Afterwards

// Stores the sender's own copy of what has reached these recipients, with the files if he keeps those.
umessage_result umsg_keep_sent_copy(umessage_parameters request, std::span<const umsg_recipient> recipients);

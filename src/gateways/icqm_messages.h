// icqm_messages.h: instant messages to and from ICQ.
//
// Owns the sends whose result a request is waiting for, the names of the last strangers who wrote, and the messages
// that wait a few seconds for such a name.
#pragma once

#include "gateways/icq.h"
#include "messages/umsg_deliver.h"

// When it has gone out, cmd_send_icq_message_cb tells the waiting request within 15 seconds whether it has arrived.
// Where none waits any more, the sender gets a message if it has not.
umessage_result icqm_send_message(int uid, int number, const umessage_parameters& request, int chan_id,
                                  int delivery_id);

// ---- Callbacks of icq.h

void icqm_notify_message_result(icq_session& session, bool delivered, icq_message_key key);
void icqm_notify_message(icq_session& session, uint32_t sender, const std::string& text, time_t time);
void icqm_info_reply(const icq_user_info& info);

// ---- Timers, and the end

void icqm_pending_sends_expire();
void icqm_pending_message_process();
void icqm_lookup_cache_clear();
void icqm_messages_free();  // delivers those that wait

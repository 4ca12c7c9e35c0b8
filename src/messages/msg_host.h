// msg_host.h: an instant message between servers, which is the host command "send_message". Both sides of its form are
// here: what we tell another server, and what we read when one tells us.
#pragma once

#include <string_view>

#include "hosts/host_request.h"
#include "messages/msg_recipients.h"

struct wait_answer;

constexpr std::string_view msg_host_command = "send_message";

// ---- To another server

void msg_host_ask(const umessage_parameters& request, int request_id, int arg, const web_result_callback& on_result);
umessage_result msg_host_result(const wait_answer& answer);
bool remote_send_messagef_background(const umessage_parameters& request);  // queues it for the recipient's server

// ---- From another server: the message in the fields of the current request, and its answer

umessage_parameters msg_host_request();
// Only a user group's server may say that a member of yet another one has written, or one of ours who has. To be called
// once the request has its files.
void msg_host_name_member(umessage_parameters& request);
refusal msg_host_check(const umessage_parameters& request, const umsg_recipient& to);
void msg_host_answer(delivery code, std::string_view text);

// sub_request.h: what the two host commands of a membership have in common: remote_member_default2, to the server of
// the group, and remote_subscribe2, to that of the user.
#pragma once

#include <string>

#include "discussions/member_record.h"

std::string sub_request_fields(const group_choices& choices);  // "sendmail=1&send_im=0&auto_open=0&delete_it=0"
group_choices sub_request_choices();                           // of the current request
void sub_request_answer(bool stored);

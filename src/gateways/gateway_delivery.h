// gateway_delivery.h: how both gateways bring one of our users what his contacts on another network say and do.
#pragma once

#include <ctime>

#include "messages/umsg_deliver.h"

struct gateway_message {
    std::string name, address;  // of the sender, who chose the name himself; the address is such as "12345@icq"
    std::string subject, text;
    time_t time;
};

// What a sender is told later, of a message that has counted as sent. The original may be empty.
std::string gateway_failure_notice(const std::string& address, const std::string& why, const std::string& original);

umessage_result gateway_deliver(int uid, const gateway_message& message);
std::string gateway_friend_name(int uid, std::string_view address);  // what he calls that contact; "" for a stranger

// What a network reports in the first seconds after a login is how things stand, and worth no notice.
bool gateway_is_news(time_t connected_at);
void gateway_tell_contact_state(int uid, const std::string& address, int state, bool is_news);

const std::string& gateway_language_of(int uid);  // for a lang_scope: what a gateway sends is part of no request

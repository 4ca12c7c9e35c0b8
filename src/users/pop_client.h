// pop_client.h: asking a POP3 server whether a password is right. One connection for each check, and one at a time.
// Only popauth.cpp queues checks; the main loop's calls, pop_open and pop_idle, are declared with its own.
#pragma once

#include <string_view>

bool pop_check_que(std::string_view name, std::string_view password, int request_id);  // false when too many wait
void pop_exit();  // forgets all checks, without answers

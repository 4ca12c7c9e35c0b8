// umsg_broadcast.h: hands out broadcasts. One is stored once, by a delivery to broadcast_store_uid; each user who is
// to see it gets a copy when it is sent, when he logs in or when his account is made. He is considered only once.
#pragma once

#include "messages/umsg.h"

struct turn;

std::string user_broadcast_type_name(int kind);  // translated; kinds beyond 1 to 4 count as the nearest

int umsg_give_broadcast_to_loggedin_users(const umsg& broadcast);  // how many they are; it is done in turns
bool umsg_broadcast_turn(const turn& time);  // one of those turns; false when all have their copies

void user_loggedin_now_give_broadcasts(int uid);
void user_created_now_give_broadcasts(int uid);

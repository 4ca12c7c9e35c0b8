// master.h: the role of a master: it lets its slaves log in, watches their links and gives up the users of one that
// is lost. Who the slaves are is in slaves.h.
#pragma once

#include <functional>
#include <string_view>

struct chan;

void master_read(chan& link);  // a complete message from a slave
void master_idle();            // once a second

chan* master_link_to(int hid);  // null unless that slave is logged in
void master_for_each_link(const std::function<void(chan&)>& visit);
bool master_tellslave(int hid, std::string_view name, std::string_view data);  // false: the message is lost
void master_tellhosts(chan& link);
bool slave_disconnect(int hid);  // false when it had no link
void master_drop_strangers();    // gives up the slaves that have left the table

bool slaves_resend_all();  // every slave is to send all its users, now or when it is back

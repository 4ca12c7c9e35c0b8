// link_groups.h: world-wide groups and rooms on the link between master and slave (docs/formats.md). Only its home
// server speaks for a group; the master passes that on, and every other server keeps a copy of the record.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "discussions/group_record.h"
#include "federation/link.h"

// ---- For the group store. A group that is not world-wide is not sent.

void send_group(const gdat& group);
void send_group_update(const gdat& group);  // only its counters, and whether it is up to date or deleted

int get_max_groups_for(int hid);  // how many world-wide groups that server may own
void slaves_check_max_groups();   // tells each slave its allowance, and deletes what it has above it

// ---- The text form of a record

std::string slave_encode_group(const gdat& group);  // with its line end
std::optional<gdat> slave_decode_group(std::string_view line);

// ---- The messages. Each handler takes both forms, which the message's name tells apart.

void slave_send_groups();  // after a login

void toboth_group_details(chan& link, const link_message& message);
void toboth_full_group_details(chan& link, const link_message& message);
void toboth_group_update(chan& link, const link_message& message);
void toslave_group_rejected(chan& link, const link_message& message);
void toslave_max_groups(chan& link, const link_message& message);

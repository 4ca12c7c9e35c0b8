// reserved_ids.h: user ids that stand for no account. They are stored in messages, friends lists and user groups, and
// go to other servers, so their numbers stay. 0 is nobody, or the server itself.
#pragma once

constexpr int broadcast_store_uid = -2;  // the store of the messages to all
constexpr int outside_uid = -3;          // somebody who is known only by an address
// The administrator's console has the outsiders' number. It owns nothing by that: its rights are cur.is_admin_cmd.
constexpr int console_uid = outside_uid;
constexpr int site_defaults_uid = -4;  // whose preferences are the site's defaults

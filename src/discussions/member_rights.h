// member_rights.h: what a user may do in one of this server's groups, and what he has chosen there.
//
// Every road to a group asks here: pages, chat, mail, news and search. Administrators may do everything; a ban takes
// away whatever the member record gives, but no right of the user's permission group. A temporary record, which only
// holds somebody's marks, counts as none.
#pragma once

#include <string_view>

struct gdat;
struct member_struct;

bool member_is_banned(int gid, int hid, int uid);
bool member_can_read(int gid, int hid, int uid);  // false for an unknown group
// For another server's group only the record decides: we do not know its members.
bool member_can_read2(const gdat& group, int hid, int uid);
bool member_can_post(int gid, int hid, int uid);
bool member_can_moderate(int gid, int hid, int uid);  // accept and refuse articles; his own do not wait
bool member_can_add(int gid, int hid, int uid);       // change the members
bool member_can_mod(int gid, int hid, int uid);       // change the group
bool member_is_author(int gid, int n, int hid, int uid);
// When it is only his daily allowance of deletions that lets him, `count` are taken off it.
bool member_can_del_item(int gid, int n, int hid, int uid, int count);

// By the record alone, which may be null: for senders of mail.
bool member2_can_post(int gid, const member_struct* member);
bool member2_can_moderate(const member_struct* member);
bool member_email_can_post(int gid, std::string_view from_line);  // false for an address that no member has

// His choices. All but the last are false for one who is banned.
bool member_issub(int gid, int hid, int uid);
bool member_sendmail(int gid, int hid, int uid);
bool member_send_im(int gid, int hid, int uid);
bool member_auto_open(int gid, int hid, int uid);
bool member_is_auto_open(int gid, int hid, int uid);

// member_notice.h: sends articles and notices to the members of a local group who asked for them, first by instant
// message and then by mail. Small groups are served before the call returns; the rest goes on in turns, one notice
// after the other. One that waits is for those who are members when its turn comes. Nobody is sent what he may not see
// (item_access.h), and no address the same mail twice.
#pragma once

#include <string>

struct idx_item;

struct notice_options {
    bool skip_moderator_im = false;  // they have had it already, while it waited
    std::string note = {};           // goes ahead of the body
};
// An item that waits goes to the moderators only, with the lines that accept or delete it. Whoever is sent the item
// has it marked as read and as his last one seen. False when the group or the item cannot be read.
bool member_email(int gid, int n, const notice_options& options = {});
bool member_email(int gid, const idx_item& item, const notice_options& options = {});

// A text of the caller's. It marks nothing.
void member_email_tell(int gid, const std::string& subject, const std::string& text, int from_hid, int from_uid,
                       const std::string& from_display);

void member_notices_resume();  // at the start: goes on with what a kill has cut short, but for texts of a caller's
void member_notices_finish();  // at shutdown: sends at once what is still to be sent

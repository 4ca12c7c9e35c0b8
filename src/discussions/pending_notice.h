// pending_notice.h: which articles are being sent to members, and how far that has come, in work/notices.dat. So a
// start after a kill goes on with them. Only member_notice.cpp uses it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

struct pending_notice {
    int gid = 0, item = 0;
    int served = 0;                                 // so many of its addressees
    bool skip_moderator_im = false, waits = false;  // the second: for a moderator, so only moderators get it
    std::string note = {};                          // 239 bytes are kept
    int64_t place = -1;                             // in the file; below 0: it could not be written
};

void pending_notice_add(pending_notice& notice);
void pending_notice_served(const pending_notice& notice);
void pending_notice_done(const pending_notice& notice, bool was_last);
std::vector<pending_notice> pending_notices_take();  // what the last run has left, which is forgotten

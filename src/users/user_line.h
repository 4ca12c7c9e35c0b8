// user_line.h: a user as one line of text (docs/formats.md): the whole of him for users.dat and
// permission_groups.dat, the public part for desktop clients and other servers.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "users/uinfo.h"

struct user_line_form {
    bool public_only = false;  // without the password, the private fields and those that he hides
    bool detailed = false;     // with his age; needs all_fields
    bool all_fields = true;    // else only his names, status message, update_num and last_online
    bool as_deleted = false;
    bool online_ago = false;  // last_online as seconds before now, for a reader whose clock differs
    int time_adjust = 0;      // taken off time_diff
    uint32_t marked = 0;  // texts that the line has, though it says that he hides them: its reader shows them to nobody
};

// Without a line end.
std::string uinfo_to_file2(const Uinf& u, const user_line_form& form);
std::string uinfo_to_file(const Uinf& u, bool public_only);
// As much of the public line as that viewer may see.
std::string uinfo_to_file_for(const Uinf& u, int viewer_hid, int viewer_uid, bool online_ago, int time_adjust);

// Nothing for a line of fewer than two tokens. A token that makes no sense is dropped.
std::optional<Uinf> uinfo_parse(std::string_view line);
// What another server sent: its texts are cut to our lengths, and those that are one line here to their first.
std::optional<Uinf> uinfo_parse_from_peer(std::string_view text);

// After parsing a line of the online_ago form: turns last_online back into a time. Gives the seconds, -1 for never.
int uinfo_online_ago_restore(Uinf& u);

// group_fixture.h: groups and members, written into a data directory before the server starts.
//
//     write_groups(server.dir(), {test_group(1, "comp.misc General", {group_flag::isgroup, group_flag::defaultpost}),
//                                 test_group(2, " Lounge", {})});  // a chat room without a news name
//     write_members(server.dir(), 1, {{.hid = 1, .uid = 2, .can_post = true, .subscribed = true}});
#pragma once

#include <vector>

#include "discussions/group_record.h"
#include "discussions/member_record.h"
#include "discussions/record_file.h"
#include "support/scratch.h"

// The title is the news name, a blank and the plain title.
inline gdat test_group(int gid, std::string title, std::initializer_list<group_flag> flags = {group_flag::isgroup},
                       int hid = 1) {
    gdat group{.hid = hid, .gid = gid, .days = 10, .fdays = 10, .title = std::move(title)};
    for (const group_flag flag : flags) group.flags.set(flag);
    group.flags.set(group_flag::isnntpname);
    group.flags.set(group_flag::uptodate);
    return group;
}

inline void write_groups(const std::string& data_dir, const std::vector<gdat>& groups) {
    std::string bytes = record_head({100});
    for (const gdat& group : groups) bytes += gdat_encode(group);
    write_file(data_dir + "/groups.dat", bytes);
}

// For a gid below 100: higher ones lie deeper (file_members).
inline void write_members(const std::string& data_dir, int gid, const std::vector<member_struct>& members) {
    std::string bytes = record_head({member_size});
    for (const member_struct& member : members) bytes += member_encode(member);
    write_file(data_dir + "/items/" + std::to_string(gid) + "/members.dat", bytes);
}

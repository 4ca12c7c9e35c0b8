// ugroup_search.h: finding user groups by their names: in a user's own list, and among those of this server.
#pragma once

#include <string_view>

#include "users/friends.h"

// Which of this server's groups are looked at.
enum class ugroup_scope {
    findable = 0,  // by strangers
    all = 1,
    official = 2,  // without an owner, or owned by an administrator
    console = 3,   // those, and the public ones
};

struct ugroup_query {
    std::string_view words = "";  // each a part of the name or the id; none matches all
    bool match_all = true;
    int uid = 0;  // for `findable` and `all`: first come the groups of his own list that he may find and has not joined
    bool members_only = false;  // only those
    ugroup_scope scope = ugroup_scope::findable;
    int skip = 0, max = 100;
};

struct ugroup_hits {
    friend_list groups;  // as in a user's own list; without flags when they are not from there
    bool more = false;
};

ugroup_hits ugroup_do_search(const ugroup_query& query);  // the newest groups first

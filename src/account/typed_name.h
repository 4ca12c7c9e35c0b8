// typed_name.h: whom a name means that the current user has typed: the recipient of a message, or somebody for one of
// his lists.
//
// Anybody may sign up, or call a user group, as somebody else is called. So a name that two have is never settled here:
// the user is shown both. Two names that differ in the case of letters only, in any alphabet, are one.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "users/friends.h"

struct name_bearer {
    friend_entry who;  // as on a list of friends, or on that of his user groups
    bool is_ugroup = false;
};

// Those whom the current user knows: his friends with their names of today, and the user groups that he sees.
struct known_names {
    friend_list friends, ugroups;
    std::vector<std::string> shown;                           // of each friend, beside the name on the list
    std::vector<std::pair<std::string, std::string>> folded;  // both names
};

known_names typed_name_known(bool with_ugroups);

// Whoever logs in with that name, and those in `known` who have it. If none of them is a friend who logs in so or
// stands so on the list, also others who are displayed so or have that full name; but only one, where nobody else has
// the name. The master also knows those who log in with it on another server, and takes them where nobody does here.
// The desktop client and scripts cannot be asked whom they mean. For them a login name is its owner's, whatever
// strangers call themselves; only another whom the user's own lists call so still counts. An address means the user who
// logs in with it, or has it as his full user name: without one, the address itself, which is also among them if a
// stranger has taken it. Nobody comes twice, and no more than a few.
std::vector<name_bearer> typed_name_bearers(const known_names& known, std::string_view name, bool is_address);

// Whether a user logs in with that address or phone number who need not be its owner: where people sign up, they
// choose such names themselves.
bool typed_address_is_taken(std::string_view address);

// For a row: bearer_hid, bearer_uid, bearer_name, bearer_detail (what tells him from the others), bearer_is_friend.
void name_bearer_set_vars(const name_bearer& bearer);
std::string typed_name_shared(std::string_view name);  // "There is more than one Chris."
// "There is more than one Chris. Did you mean: chris (Chris), cmiller (Chris)?"
std::string typed_name_question(std::string_view name, const std::vector<name_bearer>& bearers);

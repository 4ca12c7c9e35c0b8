// cmd_search.h: the pages on which users are picked: the search, and one's own friends.
//
// A ticked row N sends c_i_N, c_hid_N, c_uid_N, c_display_N and c_email_N. They become friends, unless the caller has
// set the variable add_members (with gid) or add_umembers (with ugid): then they go to that group. The pages carry
// this along from one request to the next, with group_title.
#pragma once

#include <initializer_list>
#include <string_view>

struct chan;

// Searches for the field "search_text", and shows the page that begins at the field "from". Without `run`, and before
// anything has been asked, it is only the form. An administrator's search finds all of this server's users, and links
// to their accounts.
void r_search_user(chan& c, bool run, bool as_admin = false);
void r_search_user_cmd(chan& c, bool run, bool as_admin);  // the same, or what the pressed button says
void cmd_search_friends(chan& c);

// The buttons by which a search ends elsewhere, such as with the members of a group. Who has such a place names them in
// a static object in his file.
struct search_button {
    std::string_view name;
    void (*pressed)(chan& c, bool as_admin);
};
struct search_buttons {
    search_buttons(std::initializer_list<search_button> buttons);
};

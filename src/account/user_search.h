// user_search.h: finding users by a part of their names: the search, running it without holding up the server, and
// the text in which it travels between a slave and the master (docs/formats.md). The pages are in cmd_search.h.
//
// What a user hides from the searcher is neither shown nor searched: he is then found by user and display name only.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/lib_active.h"
#include "web/request.h"
#include "web/turns.h"

struct chan;
struct Uinf;

constexpr size_t search_text_max_bytes = 100;

// The field "sort_by". Any other number is `best`: whole names first, then those who are there, then by display name.
enum class search_order { display = 1, user = 2, best = 6 };

struct found_user {
    int hid = 0, uid = 0;
    int state = 0;
    std::string display, user;
    std::string name, email;  // empty when the searcher may not see them
};

struct user_search {
    std::string text;  // empty: everybody
    search_order order = search_order::best;
    int hid = -1, uid = -1;  // the searcher; -1 for nobody in particular
    bool as_admin = false;   // all of our own users, also guests, and none of other servers

    std::vector<found_user> found;  // in that order
    bool cut = false;               // there are more than the setting max_search_size
};

found_user user_search_result(const user_search& search, const Uinf& user);  // as much as the searcher may see

// A search of our table, to be given its turns; the last of them calls `done`.
turn_work user_search_local(user_search search, std::function<void(const user_search&)> done);
// The same for a request; on a slave the master is asked first. When it takes longer than a moment
// the request is parked, and its variables are gone when `done` is called.
void user_search_run(chan& c, user_search search, const std::function<void(const user_search&)>& done);

// For a name that somebody has typed. With user_search_in_time they find nothing once the request has taken too much of
// everybody's time.
// Those whom the current user may find, and sees under that display or full name; the first few.
std::vector<found_user> user_displayed_as(std::string_view name);
// Whom one that nobody has may mean, or how to search. For the one answer: it is a search, which ends early when it
// takes too long.
std::string user_name_advice(std::string_view name);
template <class result>
result user_search_in_time(std::string_view name, result (*search)(std::string_view)) {
    constexpr int64_t longest_ms = 20;  // for all names of one request
    if (cur.name_search_ms >= longest_ms) return {};
    const int64_t start_ms = lib_milli_time();
    result found = search(name);
    cur.name_search_ms += lib_milli_time() - start_ms;
    return found;
}

std::string user_search_tobf(const user_search& search, bool newer_form);  // the older has no name and address
// On the master, with for_server, only the question is taken. Of those found, no more than one above the setting
// max_search_size. Nothing when the text is no search.
std::optional<user_search> user_search_parse(std::string_view text, bool for_server);

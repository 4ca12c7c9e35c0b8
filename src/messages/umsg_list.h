// umsg_list.h: lists and searches of a user's messages, for the pages and for the desktop client.
// A list costs what it holds, not what the store holds; only a search reads every message that it passes.
#pragma once

#include <climits>
#include <functional>

#include "messages/umsg.h"

struct turn;

// Reminders count as received or as sent too, by their is_sent_reminder.
enum class umsg_types { received_or_sent = -2, any = -1, received = 0, sent = 1, draft = 3, reminder = 4 };
enum class umsg_place { anywhere = -1, outside_trash = 0, in_trash = 1 };
constexpr int umsg_any_folder = -1;
constexpr int umsg_from_newest = -1;

struct umsg_query {
    umsg_types type = umsg_types::any;
    int folder = umsg_any_folder;
    umsg_place trash = umsg_place::outside_trash;
    // Both together ask for what wants attention: the unread or marked, and every draft and reminder.
    bool unread_only = false, marked_only = false;

    // In any case. Words are looked for in both display names, the text and the names of the attachments.
    std::vector<std::string> words = {};
    bool all_words = false, in_subject_too = false;
    std::string person = {};  // in from_display of a received message, in to_display of any other

    int start_mid = 0;  // the walk goes up from this id, or down with umsg_from_newest
    int max = INT_MAX;  // and ends with that many matches
    // The matches whose records are wanted, counted from 0 along the walk.
    // To learn whether another page follows, set max to page_start + page_size + 1.
    int page_start = 0, page_size = INT_MAX;
};

struct umsg_list {
    std::vector<int> mids;       // of all matches, ascending whichever way the walk went
    std::vector<umsg> messages;  // those of the page, ascending too

    int received = 0, unread_received = 0, sent = 0, with_attachments = 0;  // among all matches
};

umsg_list umsg_get_list(int uid, const umsg_query& query);

// The same in turns (web/turns.h), as a search needs it. The store may change between them.
struct umsg_listing {
    int uid;
    umsg_query query;
    umsg_list list = {};
    int next_mid = 0;  // once it has begun
};
bool umsg_list_turn(umsg_listing& listing, const turn& time);  // false when the list is complete

std::optional<umsg> umsg_read_next(int uid, int mid, bool unread_only);  // the first from mid on, outside the trash
std::optional<umsg> umsg_read_last(int uid);                             // the newest, wherever it lies

// Every message, by id; how many. The visitor may change the store.
int umsg_for_each(int uid, const std::function<void(const umsg&)>& visit);

// For a desktop client that holds these ids as they were at valid_at: a line "message_status" or "messages_deleted"
// for each bucket that has changed since.
std::string umsg_give_message_status(int uid, int first_mid, int last_mid, time_t valid_at);

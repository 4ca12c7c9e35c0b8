// msg_page.h: what the message pages share: which list stands beside them, how a message is put into words, and how a
// command that has changed something answers. All is for the current user, who is one of this server.
#pragma once

#include <functional>
#include <span>

#include "messages/cmd_msg.h"
#include "messages/msg_recipients.h"

struct page_note;

// ---- Handlers

bool msg_user_check();  // false, and answered, for the console, which has no messages

template <void (*handler)(chan&)>
void for_user(chan& c) {
    if (msg_user_check()) handler(c);
}

// A browser is sent back to the list that it came from, with that message open, and finds the text there as a note.
void msg_answer(bool success, std::string_view text, int open_mid = 0);
void msg_take_note();        // for the page that shows it: note, note_is_bad
page_note* msg_page_note();  // where it waits; null for a desktop client, and for one who is not logged in
std::optional<umsg> msg_read_or_answer(int uid, int mid);  // says so when it is gone

// ---- The list. Every link and form of these pages carries it along, in the fields named here.

struct msg_view {
    msg_page type = msg_page::all;  // page_type
    int page = 0;                   // page, from 0 for the newest
    std::string words = {};         // message_search
    bool all_words = true;          // message_search_match_all
    std::string person = {};        // message_search_person
};

msg_view msg_view_from_form();
int msg_store_of(const msg_view& view);            // his own, or that of the broadcasts
std::string msg_view_query(const msg_view& view);  // to be put behind a command, in a link
std::string msg_view_ref(const msg_view& view, int open_mid = 0);
// Shows a page that includes msg_list.htm, with that message marked in the list. It does not search: the list of any
// search but his last one gives way to the whole list.
void msg_show_with_list(const std::string& page, const msg_view& view, int open_mid);
// Makes the search of that view, if it has one, his last. The request may be parked before `show` is called.
void msg_after_search(chan& c, const msg_view& view, const std::function<void(const msg_view&)>& show);

struct msg_folder {
    int number;  // as messages know it, from 1
    std::string name;
};
std::vector<msg_folder> msg_folders();

constexpr int msg_page_of_folder(int number) {
    return int(msg_page::first_folder) + number - 1;
}
constexpr int msg_folder_of_page(int page_type) {  // below 1 for a list that is no folder
    return page_type - int(msg_page::first_folder) + 1;
}

// ---- Words

bool msg_is_own(const umsg& message);     // he has written it
bool msg_is_unsent(const umsg& message);  // a draft, or a message that waits for its time
std::string msg_sender_name(const umsg& message);
std::string msg_recipient_names(std::span<const umsg_recipient> recipients);  // "you, Bob and Dana"
std::string msg_when(time_t time);                                            // "Today at 10:42"
std::string msg_short_when(time_t time);                                      // today the time, else the date

// Sets "message", and rows (line3) with message_piece. Encoded as a whole, a text could outgrow a template's value.
void msg_set_text(const std::string& text);
// Rows (line4) for its attachments.
void msg_set_attachments(const umsg& message);

// ---- Times in forms

constexpr time_t msg_no_time = 0, msg_bad_time = -1;
// The field "time" in seconds since 1970, or time_local ("2030-12-31T23:59") by his clock, or "delay" in seconds.
time_t msg_form_due_time();
std::string msg_time_field(time_t time);  // as time_local
refusal msg_reminder_check(time_t due, int repeat_s);

// talk.h: private talks between two users, held in memory on the server of the one who began.
//
// Each side has a window of its last lines and what it is typing; both sides' lines go into one history, which each
// gets as a transcript when he leaves or the talk ends. When all histories together become too long, the longest loses
// its oldest lines. A participant is named by host id and user id. For a talk that does not exist, or somebody who is
// not in it, nothing happens and the result is false or empty.
// Reading counts as being there. cmd_talk.cpp has the pages, cmd_talk_start.cpp the requests.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "web/turns.h"

struct chan;

constexpr size_t talk_max_before_split = 19'000;  // bytes; a longer transcript becomes an attachment

// When the partner is asked. The numbers are the field talk_request_style, and any other counts as first_line.
enum class request_style { at_once = 0, first_typing = 1, first_line = 2 };

enum class talk_window { own, partners };

struct talk_party {
    int hid = 0, uid = 0;
    std::string display;
};

struct talk_line {
    int number = 0;  // within its side, from 0
    int order = 0;   // among the lines of both sides
    std::string text;
    bool is_notice = false;  // the server's, in square brackets
};

struct talk_view {
    std::string lines;  // the last talk_lines of them, each with its LF
    std::string typing;
};

// ---- Beginning

int talk_next_id();                     // also numbers the invitations to chat rooms
bool talk_may_begin(int hid, int uid);  // false while too many that he has begun are held in memory

// The new talk's id. With at_once, and for a partner on another server, the caller sends the request himself. The name
// of the latter comes with the answer.
int talk_create(const talk_party& starter, request_style style, const talk_party& partner,
                std::string_view partner_language, bool check_state);
void talk_check_other_users_state(int id);  // says so if the partner is idle or offline
void talk_set_his_display(int id, std::string_view display);
int talk_request_style(int id);  // 0 also when there is no such talk

bool talk_exists(int id);
bool talk_can_access(int id, int hid, int uid);   // the two, and administrators
bool talk_is_over_for(int id, int hid, int uid);  // his partner has left or declined, and will read nothing more

// ---- Writing. A sequence number above 0 is refused when a higher one has come from that side before.

bool talk_add(int id, int hid, int uid, int sequence, std::string_view text);
// A talk in which no line was by a user leaves no transcript.
bool talk_add2(int id, int hid, int uid, int sequence, std::string_view text, bool by_user);
// What the page on which the talk began says in the partner's place. He has not said it: it is a notice, without his
// name in the transcripts.
void talk_greet(int id, std::string_view greeting);
bool talk_saying(int id, int hid, int uid, int sequence, std::string_view typing);

// ---- Reading

std::optional<talk_view> talk_get(int id, int hid, int uid, talk_window whose);
std::string talk_get_saying(int id, int hid, int uid, talk_window whose);
// The line of that number, or the oldest one that is still kept when that has gone.
std::optional<talk_line> talk_get_line(int id, int hid, int uid, talk_window whose, int number);
std::string talk_display(int id, int hid, int uid, talk_window whose);

// Those to which he can go back: he is in them, and his partner has not gone, or only after lines that he has not read.
struct open_talk {
    int id = 0;
    std::string partner;
    int unread = 0;  // his partner's lines; 0 while he has the talk before him
};
std::vector<open_talk> talk_open_ones(int hid, int uid);

// The latest talk between the two that neither has left; 0 for none.
int talk_between(int hid, int uid, int partner_hid, int partner_uid);
// Where he belongs who opens this one: whoever asked him may have left before he came, and asked again.
int talk_to_join(int id, int hid, int uid);
bool talk_partner_is_there(int id, int hid, int uid);
bool talk_is_going_on(int hid, int uid);  // in one of his talks both are there

// ---- Coming and going

void talk_set_listening(int id, int hid, int uid, chan& c);
void talk_lost_connection(int id, int hid, int uid, const chan& c);  // unless he listens on another by now
int talk_leave(int id, int hid, int uid);                            // the message id of his transcript; 0 for none
void talk_decline(int id, int hid, int uid);
[[nodiscard]] turn_work talk_end_all_of(int hid, int uid);
void talk_tell_state(int hid, int uid, int state);  // his presence has changed

// ---- For the timers and the shutdown

void talk_check_present();  // says who has been silent for chat_timeout
void talk_idle();           // ends the talks that nobody has touched for half an hour
void talk_free_all();

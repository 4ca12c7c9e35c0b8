// current_user.h: the user of the current request (`cur` in web/request.h), as his record and preferences tell of him.
#pragma once

#include <string>
#include <string_view>

struct chan;
struct Uinf;

// ---- Who he is

std::string cmd_cur_user();            // "display (full name hid:uid)", for logs
std::string cmd_cur_full_user_name();  // "" without a session

bool cmd_user_prefers(std::string_view preference, bool if_not_ours);  // only our own users have preferences here
// Whether he may use the feature, and has not switched it off.
bool cmd_use_instant_messages();
bool cmd_use_discussions();
bool cmd_use_chat_rooms();

// ---- Whose request it is

void cmd_set_chan_user(chan& c, Uinf& user, int token_num);  // the session, kept for a reply that comes later
void cmd_set_cur_chan(chan& c);         // the connection's user becomes current, with his rights; none: nobody is
void cmd_set_cur_inf(Uinf* user);       // the record, with its language, template set and time offset
void cmd_reload_inf(int hid, int uid);  // makes the stored record current again, in the same way
void cmd_reload_cur_inf();
// Stores the fields set_user_pref_NAME as the current user's preferences, unless another site's page has sent them.
void cmd_user_check_input_vars();

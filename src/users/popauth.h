// popauth.h: passwords that are checked elsewhere, by a POP3 server (setting auth_pop_host) or else by external
// programs (setting authent_process). Owns the checks that are under way.
//
// The request id is the id of the connection that wants to know. Queue the check, then park the connection with
// wait_park (web/cmd.h): the answer never comes before the caller has returned, and only to that very wait.
//
//     accepted by    the answer's text
//     POP3           the password
//     check, lookup  the user's fields, as name="value" pairs; perhaps none
//     cookie         the user name, a blank and the password
//
// The text of a refusal is its reason, translated but not encoded. A password that the other side has refused, and not
// failed to check, has been counted as a failed login already.
#pragma once

#include <string>
#include <string_view>

// ---- Who checks

void auth_ini_loaded();  // follows the settings; when the programs change, their open requests are refused
void auth_free();

bool auth_is_pop();
bool auth_is_external();
bool auth_using();  // either

std::string authent_get_process();  // the programs' command line; "" when there are none
int authent_get_num();
bool authent_is_tollmere();  // they are the companion mail server's

// ---- Asking. False, and no answer will come, when too many are waiting or a word is not fit to be sent.

bool auth_word_ok(std::string_view name_or_password);  // it has neither blanks nor control characters

// The address is the client's, and may be empty.
bool auth_check_que(std::string_view name, std::string_view password, int request_id, std::string_view address);

// These are for the external programs only.
bool auth_ex_check_que(std::string_view name, std::string_view password, int request_id, std::string_view address);
bool auth_ex_cookie_check(std::string_view cookie, int request_id, std::string_view address);
bool auth_ex_lookup(std::string_view name, int request_id);
// Whether a refusal is the program's own "no", and not that it failed, was stopped or never answered.
bool auth_is_programs_refusal(std::string_view text);
// A ready "set" line about that user, and the form of it that may be logged.
bool auth_ex_cmd(std::string line, std::string shown, std::string_view name);

// ---- The main loop's calls

void auth_run();      // every pass: feeds the programs and delivers their answers
bool auth_waiting();  // one of them owes an answer
void pop_idle();      // every second: ends a POP3 conversation that has what it wants, or that nobody waits for
void pop_open();      // every 10 seconds: tries again to reach the POP3 server, when checks are waiting

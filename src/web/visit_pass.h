// visit_pass.h: passes with which a user of ours enters another server of the installation.
//
// That server knows him by a token that stands in every link, and asks us whether it may come from where it came.
// Behind a proxy, which many people share, no address can tell; so there our links to another server carry a pass for
// it. Each is good for one user, one session and one server, once, and for a few minutes.
#pragma once

#include <string>

int visit_pass_give(int uid, int token, int hid);
bool visit_pass_take(int uid, int token, int hid, int number);  // true if it was good; now it no longer is

// Where he has been, for as long as this server runs: a server that he has visited may send him what was said there.
void visit_note(int uid, int hid);
bool visit_is_noted(int uid, int hid);

// What a link to that server needs besides the token: mostly nothing, else "&link_pass=NUMBER", with that character
// first. The field visit_pass is another: with that a browser comes that we have sent on.
std::string visit_pass_field(char before, int hid);

// remote_users.h: users of other servers who work here with the token of their home server. That server is asked
// once; the record that it sends is kept here, apart from the user table, until it has not been used for half of the
// setting relogin_expire. A pointer to one lasts until remote_users_expire next runs.
#pragma once

struct page_note;
struct Uinf;

Uinf& remote_user_set(const Uinf& user, int token);  // in place of what was kept of him
Uinf* remote_user_get(int hid, int uid, int token);  // counts as a use
Uinf* remote_user_get2(int hid, int uid);
page_note* remote_user_note(int hid, int uid);  // he has no session here that could keep it
void remote_users_expire();
void remote_user_free();

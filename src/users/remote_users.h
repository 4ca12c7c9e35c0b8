// remote_users.h: users of other servers who work here with the token of their home server. That server is asked
// about him; the record that it sends is kept here, apart from the user table, until it has not been used for half of
// the setting relogin_expire, or until 10,000 others of his server have been used since. It admits him from one
// address, and every few minutes his server is asked again, since only that one knows when he logs out, is banned or is
// deleted. A pointer to one lasts until remote_users_expire next runs, or he is forgotten.
#pragma once

#include <cstdint>
#include <string_view>

struct page_note;
struct Uinf;

// Confirmed now; in place of what was kept of him. Behind a proxy it has to name him too (forwarded_for in
// core/head.h).
Uinf& remote_user_set(const Uinf& user, int token, uint32_t address, std::string_view forwarded_for = {});
Uinf* remote_user_get(int hid, int uid, int token);  // counts as a use

bool remote_user_is_from(int hid, int uid, uint32_t address, std::string_view forwarded_for);
bool remote_user_is_due(int hid, int uid);  // to be asked about again
void remote_user_forget(int hid, int uid);

Uinf* remote_user_get2(int hid, int uid);
page_note* remote_user_note(int hid, int uid);  // he has no session here that could keep it
void remote_users_expire();  // every minute; also has their servers asked about those who only listen
void remote_user_free();

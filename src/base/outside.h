// outside.h: what is done with text from outside before it goes into a header, a path or a log.
#pragma once

#include <span>
#include <string>
#include <string_view>

// For the value of a mail, news or HTTP header: every control character but the tab becomes a blank, so that the
// value can neither end its line nor add one.
std::string outside_header_value(std::string_view value);

// Whether a name stays below the directory it is put behind: no "..", no leading "/", no "\", no control character.
bool outside_path_ok(std::string_view name);
bool outside_name_ok(std::string_view name);  // the same for one component: besides, not empty, not "." and no "/"

// Takes as long wherever they differ, so that the time of an answer tells nothing of a password.
bool secret_equal(std::string_view given, std::string_view secret);

// Whether a form field, cookie or setting of this name holds a secret: its name has "pass" or "pwd" in it. So may
// p_N and c_value_N, in which the desktop client sends any preference.
bool secret_field_name(std::string_view name);
// Overwrites with "*" the values of such fields and of a session's tokens in queries, forms and cookies, and the
// credentials of HTTP, mail and news logins. True when there was one. The logs do this to every line by themselves.
bool secret_mask(std::span<char> text);
std::string secret_masked(std::string text);
void secret_set_login_cookie(std::string_view name);  // a cookie of the site's own that logs in is masked too

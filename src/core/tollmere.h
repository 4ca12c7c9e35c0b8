// tollmere.h: the companion mail server. Where it is installed on the same machine, its settings file overrules
// some of ours, so the SMTP and authentication settings below are read through these functions and never directly.
// Its file is read on first use and again after it has changed.
#pragma once

#include <string>
#include <string_view>

constexpr const char* tollmere_ini_name() {
    return "/etc/tollmere.ini";
}

std::string tollmere_get_setting(std::string_view name);  // "" when it or the whole file is missing
std::string tollmere_path();                              // its home directory without a final slash; "" when unknown
bool tollmere_is_valid_domain(std::string_view domain);   // one of its mail domains
void tollmere_read_ini();                                 // a file that cannot be opened changes nothing
void tollmere_free();

bool kalto_every_10();          // true when the file has changed since the last call
bool tollmere_authenticates();  // the setting authent_process asks it about logins

bool ini_authent_tollmere_defaults();  // logins are checked by the mail server, and its ways apply
bool ini_first_user_admin();
bool ini_authent_uses_full_email_address();
std::string ini_authent_valid_domains();
bool kalto_is_valid_domain(std::string_view domain);  // a login "name@domain" belongs to this server

std::string ini_smtp_host();  // the relay; it may end in ":port"
bool ini_def_smtp_host();
bool ini_smtp_listen();
int ini_smtp_port();
std::string ini_smtp_user_base();  // what the mailbox names of our users begin with

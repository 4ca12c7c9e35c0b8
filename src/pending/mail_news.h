// mail_news.h: stand-ins for outgoing and incoming mail, news and mailbox checks.
// Until they are built, no mail can be sent.
#pragma once

#include <string>

bool email_manager(const std::string& subject, const std::string& body);
bool email_manager_with_file(const std::string& subject, const std::string& body, const std::string& file);
void email_idle();
void email_recheck_ini_vals();
void smtp_recheck_ini_vals();
void smtp_idle();
void nntp_ini_loaded();
void nntp_idle();
void nntp_free();
void pull_idle();
void pull_clear_wait();
void pull_free();
void check_email_ini_loaded();
void check_email_do();
void check_email_free_all();

// What the mailbox checks hear of presence and preferences, and their part of the preference page
struct pref_set;
void check_email_state_change(int uid, int old_state, int new_state);
void check_email_prefs_updated(int uid, int state);
void check_email_tpl_set(int uid, bool for_client);
void check_email_tpl_get(pref_set& prefs);

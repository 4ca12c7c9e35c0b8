// mail_news.h: stand-ins for incoming mail, news and mailbox checks.
// Until they are built, no mail or article comes in.
#pragma once

#include <string>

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
// At every login: the first mailbox to check, for a user who has none.
void check_email_apply_default(int uid, const std::string& name, const std::string& password, const std::string& email);

/*
 * Takes the calls for incoming mail, news and mailbox checks and does nothing with them, so no
 * state is kept and no order of calls is needed.
 */
#include "pending/mail_news.h"

void smtp_recheck_ini_vals() {}
void smtp_idle() {}
void nntp_ini_loaded() {}
void nntp_idle() {}
void nntp_free() {}
void pull_idle() {}
void pull_clear_wait() {}
void pull_free() {}
void pull_start() {}
void pull_set_renumber_now() {}
void check_email_ini_loaded() {}
void check_email_do() {}
void check_email_free_all() {}

void check_email_state_change(int, int, int) {}
void check_email_prefs_updated(int, int) {}
void check_email_tpl_set(int, bool) {}
void check_email_tpl_get(pref_set&) {}

void check_email_apply_default(int, const std::string&, const std::string&, const std::string&) {}

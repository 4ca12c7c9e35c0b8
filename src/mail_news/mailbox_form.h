// mailbox_form.h: a user's mailbox accounts on the preference page and in the desktop client. Both number them from 1
// without gaps, and get a row of "#" for each password.
#pragma once

struct pref_set;

void check_email_tpl_set(int uid, bool for_client);  // the page's variables, or the client's lines
void check_email_tpl_get(pref_set& prefs);           // from the request's fields ce_NAME_N; the caller saves

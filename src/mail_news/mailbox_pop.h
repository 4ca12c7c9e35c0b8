// mailbox_pop.h: one look into one mailbox, by POP3. It announces the mails behind the last one that it knows, saves
// their ids with the account, and changes nothing on the server.
#pragma once

#include "mail_news/mailbox_account.h"

struct chan;

struct mailbox_check {
    int uid, slot;
    check_email_account account;
    bool record_only;  // what is there now is noted, but not announced; goes off once that is done
};

// On a new channel. `done` is called once, however the check ends and perhaps at once, unless the channel is abandoned.
void mailbox_check_begin(chan& c, mailbox_check check, void (*done)(const mailbox_check&));

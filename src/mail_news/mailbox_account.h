// mailbox_account.h: a user's mailboxes on other servers, of which he wants to hear when mail arrives: their records,
// the form in which they stand in his preferences check_email_1 to check_email_5 (docs/formats.md), the site's
// defaults for them, and the rules that choose among their mails. The checks themselves are in check_email.h.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct mail_text;

constexpr int check_email_slots = 5;
constexpr size_t max_seen_uidls = 100, max_uidl_bytes = 199;
constexpr std::string_view removed_account = "x";  // in a slot, it keeps the default account from coming back

struct check_email_account {
    bool enabled = false;
    bool from_defaults = false, imap = false;  // only kept
    int interval_s = 0;
    bool notify_offline = false;     // also of what came while he was offline
    bool send_full_message = false;  // else only a notice
    std::string host;                // may end in ":port"
    std::string user, password;
    std::string rules;
    std::vector<std::string> seen;  // the unique ids of the mails that have been dealt with, oldest first

    bool operator==(const check_email_account&) const = default;
};

std::string check_email_slot_name(int slot);  // from 1
// Texts are cut to their limits, and at a line end, which would add a command to what the mail server is told.
std::string check_email_to_pref(const check_email_account& account);
check_email_account check_email_from_pref(std::string_view value);  // what it lacks stays empty

// ---- Defaults

check_email_account default_ce();  // what the form for a new account begins with
// The first account of a user who has just logged in; nothing when the settings and his address suggest none.
std::optional<check_email_account> check_email_first_account(std::string_view name, std::string_view password,
                                                             std::string_view address);

// ---- Rules (mailbox_rules.cpp), such as "(From: boss) or (Subject: urgent)". Their words may be translated.

bool check_email_match_msg(std::string_view rules, const mail_text& mail);

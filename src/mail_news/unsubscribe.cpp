/*
 * Decides whether a mail to a discussion group is a request to end the copies by mail, and carries
 * that out. mail_asks_to_unsubscribe looks for the unsubscribe word in the subject or in the first
 * line of the text, then holds it against the article that the mail answers, since a reply may
 * only be repeating a word from there. mail_unsubscribe switches the copies off for the members
 * with that address and tells the address by mail what was done. The helpers before them recognise
 * what mail programs add around the word: reply prefixes, signatures and quotations.
 */
#include "mail_news/unsubscribe.h"

#include <algorithm>

#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/identity.h"
#include "discussions/group_find.h"
#include "discussions/item_find.h"
#include "discussions/item_index.h"
#include "discussions/item_text.h"
#include "discussions/member.h"
#include "discussions/sub.h"
#include "outbox/email.h"
#include "outbox/smtp_words.h"
#include "web/lang.h"

namespace {

// ---- The subject

constexpr std::string_view reply_prefixes[] = {"re", "aw", "antw", "antwort", "sv", "vs", "r", "rif", "res", "odp"};

// "AW: Re: [Group] remove" is "remove": our copies have that tag, and mail programs put their prefix before it.
bool is_remove_subject(std::string_view subject, const std::string& tag) {
    // Each round returns or takes the tag or one known prefix off the front, so the loop ends.
    // "Re: Budget: remove" loses "Re:" and then fails, because "Budget" is no reply prefix.
    for (;;) {
        subject = str_trim(subject);
        if (smtp_is_remove_line(subject)) return true;
        const text_halves prefix = str_cut(subject, ':');
        if (subject.starts_with(tag))
            subject.remove_prefix(tag.size());
        else if (prefix.found && std::ranges::any_of(reply_prefixes, [&](std::string_view each) {
                     return equal_nocase(each, str_trim(prefix.before));
                 }))
            subject = prefix.after;
        else
            return false;
    }
}

// ---- What he answers

std::optional<idx_item> answered_article(int gid, const mail_text& mail) {
    const std::vector<std::string> ids =
        token_split(mail_header(mail, "References") + " " + mail_header(mail, "In-Reply-To"), " \t,");
    const int n = ids.empty() ? -1 : item_find_mid(gid, ids.back());
    return n > 0 ? idx_read_item(gid, n) : std::nullopt;
}

// Drops line breaks and quote marks, so that a footer is found however it was wrapped or quoted.
std::string on_one_line(std::string_view quoted) {
    return str_join(token_split(quoted, " \t\r\n>"), " ");
}

// "Keep or remove the old page?" Not what our copies say at their end, which somebody may have quoted, nor "removed".
bool has_word(int gid, const idx_item& article, std::string_view word) {
    // If the stored text can't be read, the subject alone is searched.
    const std::string stored = item_get_item(gid, article).value_or("");
    // The space in front gives the first word a character before it, which the search below looks
    // at.
    std::string text = " " + on_one_line(article.subject + "\n" + std::string(item_body(stored)));
    // The footer is removed in every language, as a quoted copy may have been sent in another one
    // than is set now.
    lang_for_each([&](int) { text = str_replace(text, on_one_line(str_trim(smtp_send_footer(), "-\n")), ""); });
    text = str_lower(text);
    const std::string lower = str_lower(word);
    for (size_t at = 0; (at = text.find(lower, at + 1)) != text.npos;)
        if (!ascii_isalnum(text[at - 1]) && !ascii_isalnum(text[at + lower.size()])) return true;
    return false;
}

// ---- The text. What follows the word must be nothing that he has written to the group.

constexpr size_t most_closing_words = 4, min_name_bytes = 3;
constexpr std::string_view closing_words[] = {"Grüße", "Grüßen", "Gruß",   "Grüsse",  "Grüssen", "Gruss",  "MfG",
                                              "LG",    "VG",     "Danke",  "Dank",    "regards", "wishes", "thanks",
                                              "thank", "cheers", "saludo", "saludos", "gracias"};

// "Sent from my telephone", or "Von meinem Telefon gesendet."
bool is_of_program(std::string_view line) {
    constexpr std::string_view beginnings[] = {
        "sent from ",     "sent with ",       "get outlook ",           "gesendet ",
        "enviado desde ", "obtener outlook ", "holen sie sich outlook "};
    // Final dots go first, so that "Von meinem Telefon gesendet." ends with " gesendet".
    const std::string lower = str_lower(line);
    return str_trim_right(lower, ".").ends_with(" gesendet") ||
           std::ranges::any_of(beginnings, [&](std::string_view each) { return lower.starts_with(each); });
}

// "Kind regards", or his name.
bool begins_signature(std::string_view line, const std::vector<std::string>& names) {
    const std::vector<std::string> words = token_split(line, " \t,.!");
    return words.size() <= most_closing_words && std::ranges::any_of(words, [&](const std::string& word) {
               const auto is_word = [&](std::string_view each) { return equal_nocase(each, word); };
               return std::ranges::any_of(closing_words, is_word) || std::ranges::any_of(names, is_word);
           });
}

// True for a colon between two digits, as in "10:15". The search starts at index 1, so there is
// always a character before the colon.
bool names_a_time(const std::string& text) {
    for (size_t at = 0; (at = text.find(':', at + 1)) != text.npos;)
        if (ascii_isdigit(text[at - 1]) && ascii_isdigit(text[at + 1])) return true;
    return false;
}

// "From: Ann"; some mail programs put stars around the name.
bool is_header(std::string_view line) {
    const text_halves halves = str_cut(line, ':');
    // "*From:* Ann" is cut into "*From" and "* Ann", so the stars have to be trimmed before the
    // value is tested for being empty.
    return halves.found && !str_contains(halves.before, " ") && !str_trim(halves.after, "* ").empty();
}

// "On 3 May 2026 at 10:15 Ann <ann@example.org> wrote:", on up to three lines, or the headers of what is quoted.
bool begins_quotation(std::string_view line, std::string_view rest) {
    const std::string_view second = str_trim(line_next(rest).value_or("")),
                           third = second.empty() ? "" : str_trim(line_next(rest).value_or(""));
    const std::string two_lines = std::string(line) + " " + std::string(second);
    if (!names_a_time(two_lines) && !str_contains(two_lines, "@")) return false;
    return line.ends_with(':') || second.ends_with(':') || third.ends_with(':') ||
           (is_header(line) && is_header(second));
}

// Judges the first line after the word that is not blank; what comes below it is not looked at. If
// nothing follows, the line is empty and the answer is yes.
bool is_only_added(std::string_view rest, const std::string& from) {
    std::vector<std::string> names = token_split(str_until(from, "@"), " \t,.\"<_-");
    std::erase_if(names, [](const std::string& name) { return name.size() < min_name_bytes; });
    rest = str_trim_left(rest);
    const std::string_view line = str_trim(line_next(rest).value_or(""));
    return line.empty() || line.starts_with('>') || line.starts_with("--") || line.starts_with("__") ||
           is_of_program(line) || begins_signature(line, names) || begins_quotation(line, rest);
}

// ---- The answers

void smtp_reply_unsubscribe(const std::string& address, const std::string& title) {
    email_answer(
        address, lang_stringf("You have been unsubscribed from %s", title.c_str()),
        lang_stringf("An email was received from you requesting an unsubscription to the\ndiscussion group "
                     "\"%s\".\n\nYou will no longer receive any email copies of articles posted to this group.",
                     title.c_str()));
}

void smtp_reply_unsubscribe_failed(const std::string& address, const std::string& title) {
    email_answer(address, lang_stringf("Request to unsubscribe from %s", title.c_str()),
                 lang_stringf("An email was received from you requesting an unsubscription to the\ndiscussion group "
                              "\"%s\".\n\nHowever, your email address (%s) is not currently registered for receiving "
                              "email from this discussion.",
                              title.c_str(), address.c_str()));
}

}  // namespace

bool mail_asks_to_unsubscribe(int gid, const mail_text& mail) {
    const std::string tag = "[" + group_just_title(host_id(), gid) + "]";
    // line_next moves `rest` past the line it returns, so is_only_added below gets just what
    // follows the first line.
    std::string_view rest = str_trim_left(mail.body);
    const std::string_view first_line = str_trim(line_next(rest).value_or(""));
    const bool by_subject = is_remove_subject(mail_header(mail, "Subject"), tag);
    const bool by_text = smtp_is_remove_line(first_line) && is_only_added(rest, mail_header(mail, "From"));
    if (!by_subject && !by_text) return false;

    // Somebody may have posted such a word, and others answer him.
    const std::optional<idx_item> answered = answered_article(gid, mail);
    // Without a known parent article the word is enough. Otherwise one of the two ways must hold
    // by itself: "Re: remove" does not count if the article's own subject is "remove", and a word
    // in the text does not count if the article contains it.
    return !answered || (by_subject && !is_remove_subject(answered->subject, tag)) ||
           (by_text && !has_word(gid, *answered, first_line));
}

post_result mail_unsubscribe(int gid, const std::string& address) {
    const std::string title = group_just_title(host_id(), gid);
    // The members are compared with the address stored for the one found here, not with the
    // address as it was sent. If none is found, the list stays empty.
    const std::optional<member_struct> first = member_find_email_fix(gid, address);
    std::vector<member_struct> members = member_list(gid, [&](const member_struct& each) {
        return first && each.sendmail && equal_nocase(each.email, first->email);
    });
    // Also the case when the copies were already switched off. The sender is told, and the mail
    // counts as dealt with.
    if (members.empty()) {
        smtp_reply_unsubscribe_failed(address, title);
        return {};
    }
    for (member_struct& member : members) {
        member.sendmail = false;
        // Set only for a member of this server; for one with another hid it becomes false.
        member.declined = member.hid == host_id();
        // Stops at the first failure without a confirmation. Members already saved stay
        // unsubscribed, and a repeated mail passes over them because their sendmail is off.
        if (!member_add(gid, member)) return post_not_saved(lang_get("The change could not be saved"));
        // The user's own subscription record is changed along with the member list, so that the
        // two agree.
        if (member.hid == host_id()) sub_set_email(member.uid, host_id(), gid, false);
    }
    smtp_reply_unsubscribe(address, title);
    return {};
}

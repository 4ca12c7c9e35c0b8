#include "discussions/member_notice.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <memory>
#include <unordered_set>
#include <utility>

#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/lib_wrap.h"
#include "base/outside.h"
#include "base/safe.h"
#include "core/chan_share.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussions/group_find.h"
#include "discussions/group_index.h"
#include "discussions/ifile.h"
#include "discussions/item_access.h"
#include "discussions/item_find.h"
#include "discussions/item_index.h"
#include "discussions/item_moderation.h"
#include "discussions/item_text.h"
#include "discussions/member.h"
#include "discussions/member_marks.h"
#include "discussions/member_rights.h"
#include "discussions/nntp_article.h"
#include "discussions/pending_notice.h"
#include "discussions/sub.h"
#include "messages/umsg_deliver.h"
#include "outbox/email.h"
#include "outbox/mime_writer.h"
#include "outbox/smtp_words.h"
#include "users/user_create.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/turns.h"

namespace {

constexpr size_t im_text_max_bytes = 19'990;
constexpr int64_t unlinkable_include_bytes = 10'000'000;  // for files that a link in a mail would not reach
constexpr int no_item_number = 999'999'999;               // in a message that is about no article

enum class road { instant_message, mail };

struct addressee {
    int hid, uid;
    road by;
    std::string email;
};

struct notice {
    int gid = 0;
    std::optional<idx_item> item;  // none for a text of the caller's
    std::deque<addressee> to;      // still to be served
    umessage_parameters message;   // without its recipient
    std::string mail;              // without its To line
    int payer = system_pays;       // for the mails
    addressee author = {};         // who hears when they find no room
    refusal files_left_out = {};   // of the mails, and why
    std::unordered_set<std::string, text_hash_nocase, text_equal_nocase> mailed = {};  // the addresses that have it
    pending_notice stored = {};                          // of an article: what a start after a kill finds
    std::shared_ptr<chan_caller> caller = chan_payer();  // whose address has caused it
};

// Of an article only its number: many may wait, each with large files for thousands of members.
struct waiting_notice {
    pending_notice article;
    std::unique_ptr<notice> told = {};  // a text of a caller's, in place of an article
    std::shared_ptr<chan_caller> caller = chan_payer();
};

std::optional<notice> current;  // being sent
std::deque<waiting_notice> waiting;
bool sending = false;  // turns are being taken

// ---- Who

// The instant messages first, then the mails.
std::deque<addressee> addressees(int gid, const std::function<bool(const member_struct&, road)>& wanted) {
    const bool may_mail = ini_true(setting::allow_discussion_email);
    std::deque<addressee> to, by_mail;
    member_each(gid, [&](const member_struct& each) {
        if (each.banned) return;
        // Whoever is no user gets no message: the other ids mean the store of broadcasts, and the like.
        if (each.send_im && each.uid > 0 && wanted(each, road::instant_message))
            to.push_back({each.hid, each.uid, road::instant_message, ""});
        if (may_mail && each.sendmail && wanted(each, road::mail))
            by_mail.push_back({each.hid, each.uid, road::mail, each.email});
    });
    std::ranges::move(by_mail, std::back_inserter(to));
    return to;
}

bool any_by(const notice& n, road by) {
    return !n.to.empty() && (n.to.front().by == by || n.to.back().by == by);
}

// ---- The texts

// "Ann <ann@example.org>" gives "Ann".
std::string member_remove_email(std::string_view display) {
    const size_t bracket = display.find('<'), at = display.find('@');
    if (bracket == display.npos || at == display.npos || bracket < 2 || bracket > at) return std::string(display);
    return std::string(display.substr(0, bracket - (display[bracket - 1] == ' ')));
}

// Stands in a mail for the code of the moderator who gets it.
int64_t any_code(int gid, const idx_item& item) {
    return item_make_code(gid, item.number, item.date, 0, 0);
}

std::string member_add_moderator_header(const gdat& group, const idx_item& item, road by) {
    const std::string title = gdat_just_title(group);
    std::string lines;
    if (by == road::mail) {
        const int64_t code = any_code(group.gid, item);
        lines =
            lang_stringf("The following article has been posted to %s.\nPlease either accept or reject it by "
                         "replying to this\nmessage with the first line of your response as either:\n\n%s\nor\n%s\n",
                         title.c_str(), item_accept_msg(group.gid, item.number, code).c_str(),
                         item_reject_msg(group.gid, item.number, code).c_str());
    } else {
        lines = lang_stringf("The following article has been posted to %s.\nPlease either accept or reject it.\n",
                             title.c_str());
    }
    lines += "\n";
    if (group_isnntp(group) && item.number != group.first_not_accepted)
        lines
            .append(lang_get("NOTE: This is not the first un-moderated article in this discussion.\nEven if you "
                             "accept this article it will not be visible to NNTP\nusers until all prior articles are "
                             "either accepted or deleted.\n"))
            .append("\n");
    return lines + "--------------------------------\n";
}

std::string article_body(const gdat& group, const idx_item& item, std::string_view text, const std::string& note,
                         road by) {
    std::string body = item_is_accepted(item) ? "" : member_add_moderator_header(group, item, by);
    if (!note.empty() && !item_body(text).empty()) body += note + "\n\n";
    return body.append(item_body(text));
}

std::string sender_with_address(int gid, int from_hid, int from_uid, const std::string& from) {
    if (str_contains(from, "@") || from_uid <= 0) return from;
    const member_struct* member = member_peek(gid, from_hid, from_uid);
    std::string address = member ? member->email : "";
    if (address.empty() && from_hid == host_id()) address = user_email(from_hid, from_uid);
    return address.empty() ? from : from + " <" + address + ">";
}

std::string sender_text(int gid, int from_hid, int from_uid, const std::string& from) {
    // Another server's user may have given his address for his own mails only.
    if (from_hid != host_id() && from_uid > 0 && !str_contains(from, "@")) {
        const Uinf* known = uinfo_find(from_hid, from_uid);
        const std::string shown = known ? uinfo_email_for(*known, 0, 0) : "";
        return lib_format_email(from, shown.empty() ? user_site_sends_from() : shown);
    }
    const std::string sender = sender_with_address(gid, from_hid, from_uid, from);
    if (from_hid != host_id() || from_uid <= 0) return sender;
    const Uinf* user = uinfo_find(from_hid, from_uid);
    const bool hides_it = user && !str_contains(from, "@") && !uinfo_email(user).empty() &&
                          uinfo_email_for(*user, 0, 0).empty();  // from somebody unknown
    const std::string address = lib_extract_email(sender),
                      his = hides_it ? user_site_sends_from() : user_sends_from(from_uid, address);
    return his == address ? sender : lib_format_email(lib_extract_email_name(sender), his);
}

std::string member_get_email_headers(const gdat& group, int from_hid, int from_uid, const std::string& subject,
                                     const std::string& from) {
    const std::string title = gdat_just_title(group);
    std::string reply_to;
    if (kalto_accepts_email())
        reply_to = str_format("%s %s - %s <%s>", kalto_program_name().c_str(), lang_get("Discussion"), title.c_str(),
                              group_email_address(group.gid).c_str());
    std::string sender = ini_get(setting::discussion_email_from);
    if (sender == "1") sender = std::exchange(reply_to, "");
    if (sender.empty()) {
        sender = sender_text(group.gid, from_hid, from_uid, from);
        const Uinf* author = from_hid == host_id() ? uinfo_find(from_hid, from_uid) : nullptr;
        if (reply_to.empty() && author && !uinfo_email_for(*author, 0, 0).empty())
            reply_to = user_is_answered_at(from_uid, lib_extract_email(sender));
    }
    if (!str_contains(sender, "@")) sender = lib_format_email(sender, user_site_sends_from());

    std::string headers = mime_address_header("From", sender) + "\n";
    headers += mime_text_header("Subject", "[" + title + "] " + subject) + "\n";
    if (!reply_to.empty()) headers += mime_address_header("Reply-To", reply_to) + "\n";
    return headers;
}

std::string thread_headers(int gid, const idx_item& item) {
    std::string headers, references;
    if (!item.message_id.empty()) headers = "Message-ID: " + outside_header_value(item_get_mid2(item, gid)) + "\n";
    if (item.original > 0) references = item_get_mid(gid, item.original);
    if (item.reply_to > 0 && item.reply_to != item.original)
        references.append(references.empty() ? "" : " ").append(item_get_mid(gid, item.reply_to));
    if (!references.empty()) headers += "References: " + outside_header_value(references) + "\n";
    return headers;
}

int64_t include_limit(const gdat& group) {
    const int64_t limit = ini_get_bytes64(setting::smtp_include_attachments);
    const bool linkable = !group_isprivate(group) && ini_true(setting::direct_discussion_group_file_access);
    return linkable ? limit : std::max(limit, unlinkable_include_bytes);
}

std::string article_mail(const gdat& group, const idx_item& item, std::string_view text, const std::string& note,
                         int64_t files_limit) {
    // Telephones write a paragraph as one line.
    const std::string body =
        lib_break_long_lines(article_body(group, item, text, note, road::mail)) + smtp_send_footer();
    const item_sender sender = item_sender_of(item);
    const std::string head = member_get_email_headers(group, sender.hid, sender.uid, item.subject, sender.name) +
                             thread_headers(group.gid, item);
    return nntp_add_mime_attachment(group.gid, item, head + "\n" + body, {.limit = files_limit, .for_sending = true});
}

int64_t bytes_of_mails(const notice& n) {
    return std::ranges::count(n.to, road::mail, &addressee::by) * mail_room_bytes(std::ssize(n.mail));
}

// The reason is for the author to read.
refusal check_room_for_mails(const notice& n) {
    const lang_scope his_language(uinfo_gets(uinfo_find(n.author.hid, n.author.uid), user_text::language));
    return mail_room_check(n.payer, bytes_of_mails(n));
}

// Whom the mails of an article or a notice are counted for.
int payer_of(int gid, int hid, int uid) {
    return hid == host_id() && uid > 0 ? uid : -gid;
}

// Whoever posts by mail is known by his address alone. A stranger has asked for no mail of ours.
addressee author_of(int gid, const item_sender& sender) {
    if (sender.uid > 0) return {sender.hid, sender.uid, road::instant_message, ""};
    const std::optional<member_struct> member = member_find_email_fix(gid, sender.name);
    if (!member || member->delete_it) return {};
    return {member->hid, member->uid, member->uid > 0 ? road::instant_message : road::mail, member->email};
}

umessage_parameters group_message(const gdat& group, int n, int from_hid, int from_uid) {
    umessage_parameters message;
    message.from_hid = from_hid;
    message.from_uid = from_uid;
    message.to_display = gdat_just_title(group);
    message.real_to_hid = std::to_string(group.hid);
    message.real_to_uid = std::to_string(group.gid);
    message.real_to_group = std::to_string(-n);
    message.priority = -1;
    return message;
}

umessage_parameters article_message(const gdat& group, const idx_item& item, std::string_view text,
                                    const std::string& note) {
    const item_sender sender = item_sender_of(item);
    umessage_parameters message = group_message(group, item.number, sender.hid, sender.uid);
    message.from_display = sender.uid > 0 ? member_remove_email(sender.name) : sender.name;
    message.send_time = item.date;
    message.subject = item.subject;
    message.text = utf8_cut(article_body(group, item, text, note, road::instant_message), im_text_max_bytes);
    message.set_request_moderate = !item_is_accepted(item);
    if (item.files_withheld) return message;
    for (const int fid : item.fids) {
        const std::optional<ifile_rec> file = ifile_get(group.gid, fid);
        const std::string path = file_ifile_n(group.gid, fid);
        std::optional<std::string> data = file ? lib_file_read(path) : std::nullopt;
        if (data)
            message.attachments.push_back(
                {file->name, file->content_type, std::move(*data), std::make_shared<stored_file>(path)});
    }
    return message;
}

// ---- Sending

std::string mail_to(const notice& n, const addressee& to) {
    const std::string mail = mime_address_header("To", to.email) + "\n" + n.mail;
    if (!n.item || item_is_accepted(*n.item)) return mail;
    const std::string number = str_format("-%d-", n.item->number);
    return str_replace(mail, number + std::to_string(any_code(n.gid, *n.item)),
                       number + std::to_string(item_make_code(n.gid, n.item->number, n.item->date, to.hid, to.uid)));
}

// Whoever enters members, as another server does, gives their addresses, and may give somebody else's for all of them.
bool member_email_one(notice& n, const addressee& to) {
    if (to.email.empty()) {
        imsg("No email address for %d:%d\n", to.hid, to.uid);
        return true;
    }
    if (!n.mailed.insert(lib_extract_email(str_trim(to.email))).second) return true;
    return email_queue(
        mail_to(n, to),
        {.give_bounces = ini_true(setting::give_email_bounces), .recipient = to.email, .payer = n.payer});
}

bool send_message_to(const addressee& to, umessage_parameters& message) {
    message.to_hid = to.hid;
    message.to_uid = to.uid;
    return bool(umessage_add_local_or_remote(message));
}

// What the member's records keep of an article that he is sent. False when it is not for him after all.
bool note_article(int gid, const idx_item& item, const addressee& to) {
    const std::optional<member_struct> member = member_find(gid, to.hid, to.uid);
    if (!member || !item_can_see(item_viewer_of(gid, to.hid, to.uid), item)) return false;
    if (to.uid > 0) sub_do(to.hid, to.uid, host_id(), gid, member_choices(*member), item.number);
    if (to.hid == host_id() && item_is_from(item, to.hid, to.uid) && user_value_true(to.uid, "group_no_self_messages"))
        return false;
    member_set_read(gid, to.hid, to.uid, item.number, true);
    return true;
}

void serve(notice& n, const addressee& to) {
    if (const Uinf* user = uinfo_find(to.hid, to.uid); user && !user_can_use_discussions(user)) return;
    if (n.item ? !note_article(n.gid, *n.item, to) : !member_can_read(n.gid, to.hid, to.uid)) return;
    const bool is_sent = to.by == road::mail ? member_email_one(n, to) : send_message_to(to, n.message);
    if (!is_sent && n.item) member_set_read(n.gid, to.hid, to.uid, n.item->number, false);  // he finds it in the group
}

void tell_author(notice& n, const std::string& text) {
    if (n.author.by == road::mail) {
        email_answer(n.author.email, n.item ? n.item->subject : group_just_title(host_id(), n.gid), text);
    } else if (n.author.uid > 0) {
        umessage_parameters message;
        message.from_hid = host_id();
        message.from_display = kalto_program_name();
        message.text = text;
        send_message_to(n.author, message);
    }
}

// The author is told that nobody gets it by mail, or not its files.
void leave_out_mails_without_room(notice& n) {
    if (!any_by(n, road::mail)) return;
    const refusal no_room = check_room_for_mails(n), why = no_room ? no_room : n.files_left_out;
    if (!why) return;
    const std::string title = group_just_title(host_id(), n.gid);
    wmsg("No room for the %s to the members of %s\n", no_room ? "mails" : "files in the mails", title.c_str());
    if (no_room) std::erase_if(n.to, [](const addressee& each) { return each.by == road::mail; });
    const lang_scope his_language(uinfo_gets(uinfo_find(n.author.hid, n.author.uid), user_text::language));
    tell_author(
        n, (no_room ? lang_stringf("Your article was not mailed to the members of %s:", title.c_str())
                    : lang_stringf("Your article was mailed to the members of %s without its files:", title.c_str())) +
               "\n" + *why);
}

std::deque<addressee> all_addressees(int gid) {
    return addressees(gid, [](const member_struct&, road) { return true; });
}

// Nothing when it cannot be read, or is not for those members any more.
std::optional<notice> article_notice(const pending_notice& pending, const idx_item& item) {
    const int gid = pending.gid;
    const gdat* group = group_local(gid);
    const bool is_accepted = item_is_accepted(item);
    if (!group || (!is_accepted && !pending.waits)) return {};
    notice article{gid, item};
    const item_sender sender = item_sender_of(item);
    article.payer = payer_of(gid, sender.hid, sender.uid);
    article.author = author_of(gid, sender);
    article.stored = pending;
    article.to = addressees(gid, [&](const member_struct& member, road by) {
        if (pending.waits && !member.moderator) return false;
        // Accepted since, it has a notice of its own, which brings all but these messages.
        if (pending.waits && is_accepted && by == road::mail) return false;
        if (pending.skip_moderator_im && member.moderator && by == road::instant_message) return false;
        return !member_struct_get_ignoring(member, item_thread_id(item));
    });
    article.to.erase(article.to.begin(), article.to.begin() + std::min<long>(pending.served, std::ssize(article.to)));
    if (article.to.empty()) return article;

    const std::optional<std::string> text = item_get_item(gid, item);
    if (!text) {
        imsg("member: Could not read item %d:%d\n", gid, item.number);
        return {};
    }
    const lang_scope site_language(0);  // one text for all, whatever the poster speaks
    if (any_by(article, road::instant_message)) article.message = article_message(*group, item, *text, pending.note);
    if (any_by(article, road::mail)) {
        article.mail = article_mail(*group, item, *text, pending.note, include_limit(*group));
        if (refusal why = check_room_for_mails(article)) {
            std::string with_links = article_mail(*group, item, *text, pending.note, 0);
            if (with_links.size() < article.mail.size()) article.files_left_out = std::move(why);
            article.mail = std::move(with_links);
        }
    }
    return article;
}

void begin(notice n) {
    leave_out_mails_without_room(n);
    current = std::move(n);
}

void begin_next() {
    const waiting_notice next = std::move(waiting.front());
    waiting.pop_front();
    const chan_charge charge(next.caller);
    if (next.told) {
        next.told->to = all_addressees(next.told->gid);
        return begin(std::move(*next.told));
    }
    const std::optional<idx_item> item = idx_read_item_no_cache(next.article.gid, next.article.item);
    std::optional<notice> article = item ? article_notice(next.article, *item) : std::nullopt;
    if (article) return begin(std::move(*article));
    pending_notice_done(next.article, waiting.empty());
}

// An article that is deleted meanwhile goes to nobody else.
void go_on(notice& n) {
    if (n.to.empty() || (n.item && !item_is_valid(n.gid, n.item->number))) {
        if (n.item) pending_notice_done(n.stored, waiting.empty());
        current.reset();
        return;
    }
    const addressee to = std::move(n.to.front());
    n.to.pop_front();
    const chan_charge charge(n.caller);  // the turns are those of whoever came first
    serve(n, to);
    n.stored.served++;
    if (n.item) pending_notice_served(n.stored);
}

bool send_notices(const turn& time) {
    while (current || !waiting.empty()) {
        current ? go_on(*current) : begin_next();
        if (time.is_over()) break;
    }
    return sending = current || !waiting.empty();
}

void send(notice n) {
    begin(std::move(n));
    sending = true;
    turns_begin(send_notices);
}

bool send_article(pending_notice pending, const idx_item& item) {
    if (sending) {
        pending_notice_add(pending);
        waiting.push_back({std::move(pending)});
        return true;
    }
    std::optional<notice> article = article_notice(pending, item);
    if (!article || article->to.empty()) return article.has_value();
    pending_notice_add(article->stored);
    send(std::move(*article));
    return true;
}

}  // namespace

bool member_email(int gid, int n, const notice_options& options) {
    const std::optional<idx_item> item = idx_read_item_no_cache(gid, n);
    return item && member_email(gid, *item, options);
}

bool member_email(int gid, const idx_item& item, const notice_options& options) {
    return send_article({gid, item.number, 0, options.skip_moderator_im, !item_is_accepted(item), options.note}, item);
}

void member_notices_resume() {
    for (const pending_notice& each : pending_notices_take())
        if (const std::optional<idx_item> item = idx_read_item_no_cache(each.gid, each.item)) send_article(each, *item);
}

void member_email_tell(int gid, const std::string& subject, const std::string& text, int from_hid, int from_uid,
                       const std::string& from_display) {
    const gdat* group = group_local(gid);
    if (!group) return;
    notice told{gid};
    told.payer = payer_of(gid, from_hid, from_uid);
    told.author = author_of(gid, {from_hid, from_uid, from_display});
    told.message = group_message(*group, no_item_number, from_hid, from_uid);
    told.message.from_display = from_display;
    told.message.send_time = time_now();
    told.message.subject = subject;
    told.message.text = utf8_cut(text, im_text_max_bytes);
    told.mail = member_get_email_headers(*group, from_hid, from_uid, subject, from_display) +
                mime_charset_headers(text) + "\n" + text;
    if (sending) return void(waiting.push_back({.told = std::make_unique<notice>(std::move(told))}));
    told.to = all_addressees(gid);
    send(std::move(told));
}

void member_notices_finish() {
    send_notices(turn());
}

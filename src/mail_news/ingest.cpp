#include "mail_news/ingest.h"

#include <algorithm>

#include "base/disk_use.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/parsedate.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "discussions/expire.h"
#include "discussions/group.h"
#include "discussions/group_find.h"
#include "discussions/ifile.h"
#include "discussions/item_delete.h"
#include "discussions/item_find.h"
#include "discussions/item_index.h"
#include "discussions/item_post.h"
#include "discussions/item_text.h"
#include "discussions/member_rights.h"
#include "discussions/nntp_article.h"
#include "mail_news/pull_queue.h"
#include "messages/umsg.h"
#include "outbox/smtp_words.h"
#include "users/user_rights.h"
#include "web/lang.h"
#include "web/request.h"

namespace {

constexpr size_t room_for_headers_bytes = 5000;  // that are added later
constexpr size_t shortened_body_bytes = 69'000;

struct new_article {
    const gdat& group;
    const article_sender& sender;
    mail_text text;
    std::vector<const mail_attachment*> files = {};
    mail_attachment whole_body = {};  // among the files when the text is too long
};

std::string peer_address(const article_sender& sender) {
    return sender.from ? chan_remote_ip(*sender.from) : "";
}

// ---- The headers

// Where and when it came in is for us to say, unless a news server has said it already.
void smtp_post_fix_headers(mail_text& text, const article_sender& sender) {
    std::erase_if(text.headers, [](const std::string& header) {
        return header_name(header).empty() || nntp_is_tracing_header(header_name(header));
    });
    // The store makes its record from these, and needs each once and on one line. "Reply" is its own.
    for (const char* name : {"Subject", "Message-ID", "Date"})
        if (mail_has_header(text, name)) mail_set_header(text, name, mail_header(text, name));
    mail_drop_header(text, "Reply");

    const std::string date = mail_header(text, "Date");
    if (sender.from || date.empty() || parsedate(date) > time_now()) mail_set_header(text, "Date", lib_nntp_date());
    if (!sender.from) return;
    mail_drop_header(text, "NNTP-Posting-Host");
    if (peer_address(sender) != "127.0.0.1") mail_set_header(text, "NNTP-Posting-Host", peer_address(sender));
}

// The upstream server obeys these headers in the site's name, so they stay only as far as we have checked them.
void drop_unchecked_orders(mail_text& text, const article_sender& sender) {
    if (sender.source == article_source::pull) return;
    if (sender.source == article_source::mail)
        mail_drop_header(text, "Newsgroups");
    else
        mail_set_header(text, "Newsgroups", mail_header(text, "Newsgroups"));
    if (sender.cancel.empty())
        mail_drop_header(text, "Control");
    else
        mail_set_header(text, "Control", "cancel " + sender.cancel);
}

// News servers refuse an article with any other. It must be ours before it is stored, or the article would come back as
// another one.
bool is_news_id(std::string_view id) {
    constexpr size_t max_id_bytes = 250;
    if (!id.starts_with('<') || !id.ends_with('>') || id.size() > max_id_bytes) return false;
    const text_halves halves = str_cut(id.substr(1, id.size() - 2), '@');
    return halves.found && lib_is_local_part(halves.before) && lib_is_local_part(halves.after);
}

// Our mails to the members have "[Title] " in their subject, and so have the answers.
void remove_group_tag(mail_text& text, const gdat& group) {
    const std::string subject = mail_header(text, "Subject"), re = lang_get("Re:") + std::string(" ");
    for (const std::string& title : {group.title, gdat_just_title(group)}) {
        const std::string tag = "[" + title + "] ";
        const size_t at = subject.find(tag);
        if (at == subject.npos) continue;
        std::string_view rest = std::string_view(subject).substr(at + tag.size());
        if (lib_stri_begins_with(rest, re)) rest.remove_prefix(re.size());
        return mail_set_header(text, "Subject", subject.substr(0, at).append(rest));
    }
}

std::string sender_line(const std::string& from, const article_sender& sender) {
    if (sender.user) {
        const bool may_choose = !ini_true(setting::nntp_fix_from_line) || user_is_exempt(sender.user);
        return may_choose ? from : user_posts_from(sender.user, uinfo_display(sender.user));
    }
    if (sender.source == article_source::pull) return from;
    const std::string& mark = ini_get(sender.source == article_source::mail ? setting::smtp_from_append
                                                                            : setting::nntp_anonymous_from_append);
    if (mark.empty()) return from;
    const text_halves halves = str_cut(from, '<');
    return std::string(halves.before) + " " + mark + (halves.found ? " <" : "") + std::string(halves.after);
}

// ---- What is asked of it

post_result check_headers(const mail_text& text, const gdat& group) {
    const std::string id = mail_header(text, "Message-ID");
    if (!id.empty() && item_find_mid(group.gid, id) >= 0)
        return post_refused(str_format("Article rejected - already have that message-id (%s)", id.c_str()));
    if (mail_header(text, "Subject").empty()) return post_refused("Must specify a subject");
    if (mail_header(text, "From").empty()) return post_refused("Must specify a from field");
    const time_t date = parsedate(mail_header(text, "Date"));
    if (date >= expire_get_expire_time(group.days, 0)) return {};
    imsg("Smtp item too old (%s)\n", get_time(date).c_str());
    return post_refused("Item is too old (" + get_time(date) + ")");
}

post_result count_against_daily_limit(int gid, const article_sender& sender) {
    if (sender.source == article_source::pull) return {};
    if (sender.user && member_can_moderate(gid, sender.user->hid, sender.user->uid)) return {};
    const post_permission permission =
        user_can_post_article(sender.user, peer_address(sender), sender.source == article_source::nntp);
    return permission.allowed ? post_result() : post_refused(permission.reason);
}

// ---- Cancels

bool may_cancel(int gid, int n, const article_sender& sender) {
    if (sender.user && member_can_del_item(gid, n, sender.user->hid, sender.user->uid, 1)) return true;
    return ini_true(setting::nntp_cancel_from_matching_ip) &&
           item_get_header(gid, n, "NNTP-Posting-Host") == peer_address(sender);
}

post_result cancel(const new_article& request) {
    const article_sender& sender = request.sender;
    const int gid = request.group.gid, n = item_find_mid(gid, sender.cancel);
    if (!item_is_valid(gid, n)) return post_refused("That article has been deleted");
    if (!may_cancel(gid, n, sender))
        return post_refused(sender.user ? "You may not cancel that article. You can only cancel articles that were "
                                          "posted while you were authenticated with the user name and password you "
                                          "are currently using."
                                        : "You must provide your user name and password to your news reading program "
                                          "in order to be able to cancel posts.");
    if (sender.user)
        cmd_set_cur_user(sender.user->hid, sender.user->uid, uinfo_display(sender.user));
    else
        cmd_set_cur_user(0, 0, mail_header(request.text, "From"));
    const bool deleted = item_del_with_files(gid, n);
    cmd_free();
    if (!deleted) return post_not_saved(item_err());
    if (group_ispull(request.group)) pull_article(gid, {}, mail_join(request.text));
    return {};
}

// ---- The body and the files

std::string without_quoted_footers(std::string_view body) {
    std::string kept;
    kept.reserve(body.size());
    while (const text_piece line = line_next(body)) {
        std::string_view after_next = body;
        if (is_smtp_footer_line1(*line) && is_smtp_footer_line2(line_next(after_next).value_or("")))
            body = after_next;
        else
            kept.append(*line).append("\n");
    }
    return kept;
}

void shorten_if_too_long(new_article& article) {
    if (mail_join(article.text).size() + room_for_headers_bytes <= item_max_bytes) return;
    std::string& body = article.text.body;
    if (body.size() <= shortened_body_bytes) return;
    if (article.files.size() < item_max_fids) {
        article.whole_body = {"text/plain; charset=utf-8", mail_body_file_name(), body};
        article.files.push_back(&article.whole_body);
    }
    body = stringwidth(body, shortened_body_bytes).append(mail_truncated_note);
}

// Those that were stored are in `params`, also after a failure.
post_result store_files(new_article& article, int number, item_parameters& params) {
    for (const mail_attachment* file : article.files) {
        if (!expire_fcan_add(disk_use_of(std::ssize(file->data)), article.group.gid)) {
            article.text.body +=
                lang_stringf("Attachment (%s) discarded - would use too much disk space\n", file->name.c_str());
            continue;
        }
        const int fid = ifile_add_bytes(article.group.gid, file->data,
                                        {.item = number,
                                         .from_hid = host_id(),
                                         .from_uid = -1,
                                         .from_name = mail_header(article.text, "From"),
                                         .message = mail_header(article.text, "Subject"),
                                         .name = file->name,
                                         .content_type = file->type});
        if (fid < 1) return post_not_saved(lang_get("Failed to save attachment file\n"));
        params.fids.push_back(fid);
        params.attach_bytes += static_cast<int>(file->data.size());
    }
    return {};
}

// ---- Storing

int find_parent(int gid, const mail_text& text) {
    for (const char* header : {"References", "In-Reply-To"}) {
        const std::vector<std::string> ids = token_split(mail_header(text, header), " \t,");
        if (ids.empty()) continue;
        const int n = item_find_mid(gid, ids.back());
        return item_is_valid(gid, n) ? n : 0;
    }
    return ini_true(setting::subject_threading) ? item_find_subject(gid, mail_header(text, "Subject")) : 0;
}

item_parameters parameters_for(const new_article& article) {
    const Uinf* user = article.sender.user;
    const bool is_pulled = article.sender.source == article_source::pull;
    return {.from_hid = user ? user->hid : host_id(),
            .from_uid = user ? user->uid : outside_uid,
            .reply_to = find_parent(article.group.gid, article.text),
            .add_footer = !is_pulled || ini_true(setting::pull_add_footers),
            .is_article = true,
            .pull_tell = !is_pulled && group_ispull(article.group),
            .log_post = true,
            .moderate = true,
            .tell_servers = !is_pulled};
}

post_result store_text(const new_article& article, int number, const item_parameters& params) {
    const int gid = article.group.gid;
    const item_outcome stored =
        item_put_tof(gid, nntp_add_headers(mail_join(article.text), gid, {.number = number}), params);
    if (stored) return {};
    imsg("Unable to write item %s\n", item_err().c_str());
    return {.ok = false,
            .try_later = stored.disk_full,
            .error = str_format("%s - %s", lang_get("Unable to write item"), item_err().c_str())};
}

post_result store(new_article& article) {
    const int gid = article.group.gid, number = group_get_next_id(gid);
    if (number < 0) {
        emsg("Failed to add item to group %d\n", gid);
        return post_not_saved(str_format("Failed to add item to group %d", gid));
    }
    imsg("Storing message for group %d as item %d\n", gid, number);
    if (!article.files.empty())
        mail_set_header(article.text, "X-Attachment", lib_file_name_only(article.files.front()->name));

    item_parameters params = parameters_for(article);
    post_result result = store_files(article, number, params);
    if (result) result = store_text(article, number, params);
    if (!result && !params.fids.empty()) ifile_delete_all(gid, params.fids);
    return result;
}

}  // namespace

post_result smtp_check_file_size(std::string_view file) {
    const int64_t limit = ini_get_bytes(setting::max_file_size);
    if (std::ssize(file) <= limit) return {};
    return post_refused(lang_stringf("Attachment is too large - maximum size is %s", lib_bytes_string(limit).c_str()));
}

post_result smtp_post_file2(const received_mail& mail, int gid, const article_sender& sender) {
    const std::optional<gdat> group = group_getrec(host_id(), gid);
    if (!group || group_ischat(*group)) return post_refused(str_format("No such group (%d,%d)", host_id(), gid));

    new_article article{*group, sender, {mail.text.headers, without_quoted_footers(mail.text.body)}};
    smtp_post_fix_headers(article.text, sender);
    drop_unchecked_orders(article.text, sender);
    if (group_ispull(*group) && sender.source != article_source::pull &&
        !is_news_id(mail_header(article.text, "Message-ID")))
        mail_drop_header(article.text, "Message-ID");
    remove_group_tag(article.text, *group);
    mail_set_header(article.text, "From", sender_line(mail_header(article.text, "From"), sender));
    if (post_result checked = check_headers(article.text, *group); !checked) return checked;
    if (post_result counted = count_against_daily_limit(gid, sender); !counted) return counted;
    if (!sender.cancel.empty()) return cancel(article);

    for (const mail_attachment& file : mail.attachments) article.files.push_back(&file);
    shorten_if_too_long(article);
    for (const mail_attachment* file : article.files)
        if (post_result checked = smtp_check_file_size(file->data); !checked) return checked;
    return store(article);
}

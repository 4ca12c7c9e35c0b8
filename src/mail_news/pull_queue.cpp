#include "mail_news/pull_queue.h"

#include <algorithm>
#include <set>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/repeated_trouble.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/ini.h"
#include "discussions/group_find.h"
#include "discussions/item_record.h"
#include "discussions/nntp_article.h"
#include "messages/umsg_deliver.h"
#include "outbox/email_queue.h"
#include "outbox/mail_room.h"
#include "outbox/mail_text.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

constexpr int64_t included_files_limit = 2'097'152;
constexpr size_t max_line_bytes = 900;  // the protocol allows 998
constexpr mode_t queue_mode = 0600;     // the group may be private

int64_t unsaved_upto = 0;  // progress that the disk refused; without it a full disk would repeat one article for ever

std::string progress_path() {
    return file_work("pull.upto");
}

void forget_progress() {
    unsaved_upto = 0;
    if (lib_exists(progress_path())) mem_remove(progress_path());
}

int64_t pull_get_upto() {
    return std::max(unsaved_upto, str_to_int64(line_reader(progress_path()).next().value_or("")));
}

// What a news server does because an article says so. It obeys in the site's name, so an article that is no cancel,
// which has been checked, must not say it. An old form of the order is a subject that begins with "cmsg".
void limit_orders(mail_text& mail, bool is_cancel) {
    constexpr std::string_view orders[] = {"Supersedes", "Replaces", "Also-Control", "Approved"};
    constexpr std::string_view old_form = "cmsg ";
    mail_drop_headers(mail, orders);
    if (is_cancel) return mail_set_header(mail, "Subject", std::string(old_form) + mail_header(mail, "Control"));
    mail_drop_header(mail, "Control");
    std::string subject = mail_header(mail, "Subject");
    if (!lib_stri_begins_with(subject, old_form)) return;
    while (lib_stri_begins_with(subject, old_form)) subject = str_trim_left(subject.substr(old_form.size()));
    mail_set_header(mail, "Subject", subject);
}

// Broken after blanks where it has them. The lines but the first begin with the indent.
std::string in_lines(std::string_view text, std::string_view indent) {
    std::string lines;
    while (text.size() > max_line_bytes) {
        const size_t blank = text.rfind(' ', max_line_bytes - 1);
        const std::string_view line =
            blank == text.npos || blank == 0 ? utf8_cut(text, max_line_bytes) : text.substr(0, blank + 1);
        lines.append(str_trim_right(line)).append("\n").append(indent);
        text.remove_prefix(line.size());
    }
    return lines.append(text);
}

// Mailers write headers that no news server takes: empty or repeated ones, some without the blank after the colon, and
// lines that are none at all. Others only a server may write.
void make_acceptable(mail_text& mail) {
    constexpr std::string_view the_servers_own[] = {"Injection-Info", "Injection-Date", "Date-Received", "Path"};
    std::vector<std::string> headers;
    std::set<std::string> seen;
    for (const std::string& header : mail.headers) {
        const std::string_view name = header_name(header);
        const std::string value = header_value(header);
        const bool is_word = !name.empty() && std::ranges::all_of(name, [](char c) { return c > ' ' && c <= '~'; });
        if (is_word && !value.empty() && !header_is_one_of(header, the_servers_own) &&
            seen.insert(str_lower(name)).second)
            headers.push_back(std::string(name) + ": " + in_lines(value, " "));
    }
    mail.headers = std::move(headers);

    std::string body;
    for (std::string_view rest = mail.body; const text_piece line = line_next(rest);)
        body += in_lines(*line, "") + "\n";
    mail.body = std::move(body);
}

// It is in its group all the same.
void tell_of_no_room(int gid, const idx_item& item) {
    static repeated_trouble trouble;
    if (is_new_trouble(trouble, "room"))
        wmsg("Too many articles wait for the news server (%s), so new ones are not sent there\n",
             ini_get(setting::pull_host).c_str());
    const Uinf* author = item.from_uid > 0 ? uinfo_find(item.from_hid, item.from_uid) : nullptr;
    if (!author || author->hid != host_id()) return;
    const lang_scope his_language(uinfo_gets(author, user_text::language));
    umessage_add(host_id(), 0, kalto_program_name(), author->hid, author->uid,
                 lang_stringf("Your article in %s is not sent to other news servers, as too many are waiting for them",
                              group_just_title(host_id(), gid).c_str()));
}

}  // namespace

bool pull_article(int gid, const idx_item& item, std::string_view text) {
    mail_text mail = nntp_complete(text, gid, item);
    limit_orders(mail, item.number <= 0);
    make_acceptable(mail);
    // News servers refuse an author without an address, or with one of a local network.
    const std::string from = mail_header(mail, "From");
    if (!str_contains(str_cut(lib_extract_email(from), '@').after, "."))
        mail_set_header(mail, "From", mail_quote_name(str_without(from, "<>") + " <nobody@" + kalto_domain() + ">"));
    // That server may be away for long. Files become links before the texts of others find no room.
    const int64_t waiting = lib_file_size(pull_queue_path()), left = mail_room_left(waiting);
    const int64_t files_limit = std::clamp<int64_t>((left - waiting) / 2, 0, included_files_limit);
    const std::string article =
        nntp_add_mime_attachment(gid, item, mail_join(mail), {.limit = files_limit, .for_sending = true});
    if (std::ssize(article) <= left) return pull_file(article);
    tell_of_no_room(gid, item);
    return false;
}

bool pull_file(std::string_view article) {
    std::string record;
    while (const text_piece line = line_next(article))
        record.append(line->starts_with('.') ? "." : "").append(*line).append("\n");
    record += "\n.\n";

    disk_file queue(pull_queue_path(), open_for::creating, queue_mode);
    if (!queue || !queue_cut_unfinished_record(queue)) return false;
    if (queue.size() == 0) forget_progress();  // one that was left behind would skip this article
    return queue.append(record) && queue.close();
}

std::string pull_queue_path() {
    return file_work("pull.que");
}

std::optional<int64_t> pull_getone() {
    if (!lib_exists(pull_queue_path())) return {};
    disk_file queue(pull_queue_path(), open_for::updating);
    if (!queue || !queue_cut_unfinished_record(queue)) return {};
    const int64_t upto = pull_get_upto(), size = queue.size();
    if (upto < size) return upto;
    // In this order: a queue that outlived its progress would be sent all over again.
    if (size >= 0 && mem_remove(pull_queue_path())) forget_progress();
    return {};
}

void pull_write_upto(int64_t offset) {
    dmsg("pull Saving upto point %ld\n", offset);
    unsaved_upto = file_replace(progress_path(), std::to_string(offset) + "\n") ? 0 : offset;
}

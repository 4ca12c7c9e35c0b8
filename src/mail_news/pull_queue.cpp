#include "mail_news/pull_queue.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "discussions/nntp_article.h"
#include "outbox/email_queue.h"
#include "outbox/mail_text.h"

namespace {

constexpr int64_t included_files_limit = 2'097'152;
constexpr mode_t queue_mode = 0600;  // the group may be private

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

}  // namespace

bool pull_article(int gid, const idx_item& item, std::string_view text) {
    mail_text mail = mail_parse(nntp_add_headers(text, gid, item));
    // News servers refuse an author without an address.
    if (const std::string from = mail_header(mail, "From"); !str_contains(from, "@"))
        mail_set_header(mail, "From", mail_quote_name(str_without(from, "<>") + " <nobody@" + kalto_domain() + ">"));
    return pull_file(
        nntp_add_mime_attachment(gid, item, mail_join(mail), {.limit = included_files_limit, .for_sending = true}));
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
    if (size >= 0 && mem_remove(pull_queue_path())) forget_progress();
    return {};
}

void pull_write_upto(int64_t offset) {
    dmsg("pull Saving upto point %ld\n", offset);
    unsaved_upto = file_replace(progress_path(), std::to_string(offset) + "\n") ? 0 : offset;
}

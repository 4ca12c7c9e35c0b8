#include "outbox/email_queue.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <map>
#include <utility>
#include <vector>

#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_file.h"
#include "base/lib_mail.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "outbox/email.h"
#include "outbox/mime_writer.h"
#include "outbox/smtp_words.h"

namespace {

constexpr const char *queue_name = "email.que", *progress_name = "email.upto", *later_name = "email.later";
constexpr const char* later_word = "later";  // in the progress file
constexpr mode_t queue_mode = 0600;          // it holds private texts, and passwords
constexpr size_t write_bytes = 8192;         // few enough for one call of the log
constexpr size_t max_envelope_chars = 200;
constexpr time_t shortest_rest_s = 10, longest_rest_s = 600;  // of the records that have stepped back
constexpr time_t patience_s = 60;                             // of theirs with a queue that does not end
constexpr int most_joining_at_once = 20, most_joining_bytes = 1 << 20;
constexpr size_t most_gaps = 500;  // then the first record comes out of turn, as all gaps are saved with every record

// What the sender needs to know of a record. These lines are never transmitted.
constexpr std::string_view no_bounces_line = "X-Parlevo-Give-Bounces: false";
constexpr std::string_view recipient_prefix = "X-Parlevo-RCPT-TO: ";
constexpr std::string_view sender_prefix = "X-Parlevo-Sender: ";
constexpr std::string_view copy_line = "X-Parlevo-Forwarded: copy", instead_line = "X-Parlevo-Forwarded: instead";
constexpr std::string_view secret_line = "X-Parlevo-Secret: true";
constexpr std::string_view queued_prefix = "X-Parlevo-Queued: ";
constexpr std::string_view refused_prefix = "X-Parlevo-Refused-Since: ";

time_t wait_until = 0;
time_t later_retry_at = 0;
int64_t in_hand = 0;        // the record that was given last
int64_t handled_bytes = 0;  // at the queue's beginning; after a start, known from the next mail on

// What has been handled: all before `upto`, and of what lies behind it the records of senders who had their turn.
struct queue_progress {
    int64_t upto = 0;
    std::map<int64_t, int64_t> ahead;  // begins and ends
    // Of email.later. Behind it stands a record that was about to step back, and is still in the queue.
    std::optional<int64_t> later_bytes = {};
};
std::optional<queue_progress> unsaved;  // the disk refused it; without it a full disk would repeat one mail for ever

bool is_private(std::string_view line) {
    return line == no_bounces_line || line == secret_line || line == copy_line || line == instead_line ||
           line.starts_with(recipient_prefix) || line.starts_with(sender_prefix) || line.starts_with(queued_prefix) ||
           line.starts_with(refused_prefix);
}

bool is_continuation(std::string_view line) {
    return line.starts_with(' ') || line.starts_with('\t');
}

// Older producers end lines with CR CR LF.
std::string_view without_line_end(std::string_view line) {
    return str_trim_right(line, "\r\n");
}

// Providers refuse mail without one, and a relay need not add it.
std::string new_message_id() {
    return str_format("<%ld.%s@%s>", time_now(), lib_pass_new2(12).c_str(), lib_host_name().c_str());
}

void forget_progress() {
    unsaved.reset();
    handled_bytes = 0;
    mem_remove(file_work(progress_name));
}

queue_progress read_progress() {
    if (unsaved) return *unsaved;
    queue_progress progress;
    line_reader lines(file_work(progress_name));
    const std::optional<std::string_view> first = lines.next();
    progress.upto = lines.failed() ? handled_bytes : str_to_int64(first.value_or(""));  // from 0 on, all would go again
    while (const auto line = lines.next()) {
        const text_halves words = str_cut(*line, ' ');
        if (words.before == later_word)
            progress.later_bytes = str_to_int64(words.after);
        else
            progress.ahead[str_to_int64(words.before)] = str_to_int64(words.after);
    }
    return progress;
}

void save_progress(const queue_progress& progress) {
    std::string text = std::to_string(progress.upto) + "\n";
    for (const auto& [begin, end] : progress.ahead) str_appendf(text, "%ld %ld\n", begin, end);
    if (progress.later_bytes) str_appendf(text, "%s %ld\n", later_word, *progress.later_bytes);
    unsaved.reset();
    handled_bytes = progress.upto;
    if (!file_replace(file_work(progress_name), text)) unsaved = progress;
}

void add_handled(queue_progress& progress, int64_t record, int64_t end) {
    progress.ahead[record] = end;
    std::map<int64_t, int64_t> joined;
    for (const auto& [begin, its_end] : progress.ahead)
        if (begin <= progress.upto)
            progress.upto = std::max(progress.upto, its_end);
        else if (!joined.empty() && joined.rbegin()->second == begin)
            joined.rbegin()->second = its_end;
        else
            joined[begin] = its_end;
    progress.ahead = std::move(joined);
}

// A server that was killed between the two files has left the record in both.
void cut_unfinished_step_back(const queue_progress& progress) {
    const std::string path = file_work(later_name);
    if (!progress.later_bytes || lib_file_size(path) <= *progress.later_bytes) return;
    disk_file later(path, open_for::updating);
    if (!later || !later.truncate(*progress.later_bytes)) wmsg("An email may be sent twice\n");
}

// ---- Appending

// Adds one record to a file, piece by piece: all of it or nothing.
class record_appender {
public:
    record_appender(const char* name, bool logged)
        : file_(file_work(name), open_for::creating, queue_mode), logged_(logged) {
        ok_ = file_ && queue_cut_unfinished_record(file_);
        start_ = ok_ ? file_.size() : -1;
    }
    record_appender(const record_appender&) = delete;
    ~record_appender() {
        if (file_ && start_ >= 0) (void)file_.truncate(start_);  // if that fails too, the next one cuts it off
    }

    int64_t start() const { return start_; }
    int64_t end() const { return start_ + written_ + std::ssize(buffered_); }

    void write(std::string_view text) {
        buffered_ += text;
        if (buffered_.size() >= write_bytes && buffered_.ends_with('\n')) flush();
    }

    [[nodiscard]] bool commit() {
        flush();
        return ok_ && file_.close();
    }

private:
    void flush() {
        ok_ = ok_ && file_.append(buffered_);
        written_ += std::ssize(buffered_);
        if (ok_ && logged_ && gmsg_log_enabled(log_id::email_out))
            gmsg_data({log_id::email_out}, "%s", buffered_.c_str());
        buffered_.clear();
    }

    disk_file file_;
    std::string buffered_;
    int64_t start_, written_ = 0;
    bool logged_, ok_;
};

// Turns the lines of a mail into those of its record.
class record_writer {
public:
    explicit record_writer(const email_options& options)
        : options_(options), out_(queue_name, options.privacy == email_privacy::ordinary) {
        if (out_.start() == 0) {
            forget_progress();  // one that was left behind would skip this mail
            mail_room_free_all();
        }
        gmsg_data2({log_id::email_out}, ".******** New Email Message ********\n");
    }

    // The mail may come in pieces of any size.
    void write(std::string_view piece) {
        for (size_t end; (end = piece.find('\n')) != piece.npos; piece.remove_prefix(end + 1)) {
            add(line_.append(piece.substr(0, end + 1)));
            line_.clear();
        }
        line_ += piece;
    }

    [[nodiscard]] bool commit() {
        if (!line_.empty()) add(line_);
        add_own_lines_when_due();
        out_.write("\n.\n");
        if (!out_.commit()) return false;
        mail_room_take(options_.payer, out_.start(), out_.end() - out_.start());

        std::string to = to_.value_or("");
        if (!options_.recipient.empty()) to = "\"" + to + "\" (" + std::string(options_.recipient) + ")";
        gmsg({log_id::actions, log_id::email_out}, "Queued email for sending to [%s] from [%s]\n", to.c_str(),
             from_.value_or("").c_str());
        email_clear_wait();
        return true;
    }

private:
    // With its line end, if it has one.
    void add(std::string_view line) {
        if (!in_header_ || !is_continuation(line)) {
            add_own_lines_when_due();
            dropping_ =
                in_header_ && (lib_stri_begins_with(line, "X-Parlevo-") || lib_stri_begins_with(line, "X-Parlevo:"));
        }
        if (dropping_) return;
        if (in_header_ && without_line_end(line).empty()) {
            in_header_ = false;
            if (!has_date_) out_.write("Date: " + lib_email_date() + "\n");
            if (!has_id_) out_.write("Message-ID: " + new_message_id() + "\n");
        }
        has_date_ |= in_header_ && lib_stri_begins_with(line, "date:");
        has_id_ |= in_header_ && lib_stri_begins_with(line, "message-id:");
        note_first(line, "from:", from_);
        note_first(line, "to:", to_);

        if (line.starts_with('.')) out_.write(".");
        out_.write(line);
        line_open_ = !line.ends_with('\n');
    }

    static void note_first(std::string_view line, std::string_view name, std::optional<std::string>& value) {
        if (!value && lib_stri_begins_with(line, name)) value = str_trim(line.substr(name.size()));
    }

    // They follow the later of From and To, and its continuation lines.
    void add_own_lines_when_due() {
        if (!from_ || !to_ || std::exchange(has_own_lines_, true)) return;
        std::string lines = line_open_ ? "\n" : "";
        if (!options_.give_bounces) lines.append(no_bounces_line).append("\n");
        if (!options_.recipient.empty()) lines.append(recipient_prefix).append(options_.recipient).append("\n");
        if (options_.give_bounces && options_.sender_uid)
            lines.append(sender_prefix).append(std::to_string(*options_.sender_uid)).append("\n");
        if (options_.forwarded != email_forwarded::no)
            lines.append(options_.forwarded == email_forwarded::copy ? copy_line : instead_line).append("\n");
        if (options_.privacy == email_privacy::secret) lines.append(secret_line).append("\n");
        str_appendf(lines, "%s\n%s: %d\n", mime_text_header("X-Parlevo", kalto_server_info()).c_str(),
                    smtp_parlevo_count_header(), options_.passes);
        lines.append(queued_prefix).append(std::to_string(time_now())).append("\n");
        out_.write(lines);
    }

    const email_options& options_;
    record_appender out_;
    std::string line_;  // what has come of the next one
    std::optional<std::string> from_, to_;
    bool in_header_ = true, has_date_ = false, has_id_ = false, has_own_lines_ = false, line_open_ = false;
    bool dropping_ = false;  // a header that only we may write
};

bool recipient_ok(std::string_view recipient) {
    if (outside_header_value(recipient) == recipient) return true;
    wmsg("Not sending email to an address with control characters (%s)\n", outside_header_value(recipient).c_str());
    return false;
}

bool has_room(std::string_view mail, const email_options& options, std::span<const email_attachment> files) {
    int64_t file_bytes = 0;
    for (const email_attachment& each : files) file_bytes += std::ssize(each.data);
    if (!mail_room_check(options.payer, mail_room_bytes(std::ssize(mail), file_bytes))) return true;
    imsg("The queue has no room for another email of %d\n", options.payer);
    return false;
}

// ---- Reading

std::string envelope_address(std::string_view value) {
    return outside_header_value(utf8_cut(lib_fix_email(str_trim(value)), max_envelope_chars));
}

// Nothing when the file cannot be read.
std::optional<queued_mail> read_envelope(const std::string& path, int64_t offset) {
    queued_mail mail{.offset = offset};
    std::string from, to, explicit_to;
    std::string* folded = nullptr;  // the value to which a continuation line belongs
    for (line_reader lines(path, offset); const auto raw = lines.next();) {
        const std::string_view line = without_line_end(*raw), value = str_cut(line, ':').after;
        if (line.empty() || *raw == ".") {
            mail.sender = envelope_address(from);
            mail.recipient = envelope_address(explicit_to.empty() ? to : explicit_to);
            return mail;
        }
        if (is_continuation(line)) {
            if (folded) *folded += line;
            continue;
        }
        folded = lib_stri_begins_with(line, "from:") ? &from : lib_stri_begins_with(line, "to:") ? &to : nullptr;
        if (folded) *folded = value;
        if (line.starts_with(recipient_prefix)) explicit_to = value;
        if (line.starts_with(sender_prefix)) mail.sender_uid = str_to_int(value);
        if (line.starts_with(queued_prefix)) mail.queued = str_to_int64(value);
        if (line.starts_with(refused_prefix)) mail.refused_since = str_to_int64(value);
        if (line == no_bounces_line) mail.give_bounces = false;
        if (line == copy_line) mail.forwarded = email_forwarded::copy;
        if (line == instead_line) mail.forwarded = email_forwarded::instead;
        if (line == secret_line) mail.secret = true;
    }
    return std::nullopt;
}

// The records that have stepped back become the queue, when it is gone and they have rested.
bool take_up_later_records(const std::string& queue_path) {
    const std::string path = file_work(later_name);
    if (time_now() < later_retry_at || !lib_exists(path)) return false;
    forget_progress();
    mail_room_take_up_later();
    return mem_rename(path, queue_path);
}

// Copies one record, and gives where it ends.
std::optional<int64_t> copy_record(int64_t record, record_appender& out) {
    for (line_reader lines(file_work(queue_name), record); const auto line = lines.next();) {
        out.write(*line);
        out.write("\n");
        if (*line == ".") return lines.line_end();
    }
    return {};
}

// Adds the record to those that are tried again later, and then the first that wait, until they are `most`. False when
// it has to stay. A server that is killed between the two files must not find one in both (cut_unfinished_step_back).
bool move_to_later(int64_t record, std::string_view first_line, int most = 1) {
    record_appender out(later_name, false);
    if (out.start() < 0) return false;
    queue_progress progress = read_progress();
    if (progress.later_bytes != out.start()) {
        progress.later_bytes = out.start();
        save_progress(progress);
    }
    const int64_t size = lib_file_size(file_work(queue_name));
    std::vector<std::pair<int64_t, int64_t>> moved;  // from where, and to where
    while (std::ssize(moved) < most && record < size && out.end() - out.start() < most_joining_bytes) {
        moved.emplace_back(record, out.end());
        if (moved.size() == 1) out.write(first_line);
        const std::optional<int64_t> end = copy_record(record, out);
        if (!end) return false;
        add_handled(progress, record, *end);
        record = progress.upto;
    }
    if (!out.commit()) return false;
    for (const auto& [from, to] : moved) mail_room_step_back(from, to);
    progress.later_bytes = out.end();
    save_progress(progress);
    return true;
}

// Sought from behind, as much may wait before it. 0 when there is none; nothing when the file cannot be read.
std::optional<int64_t> last_record_end(const disk_file& file, int64_t size) {
    constexpr int64_t piece_bytes = 1 << 20, longest_end = 4;
    for (int64_t begin = size; begin > 0;) {
        const int64_t end = std::min(begin + longest_end, size);  // one may lie across two pieces
        begin = std::max<int64_t>(begin - piece_bytes, 0);
        const auto piece = file.read_at(begin, end - begin);
        if (!piece) return {};
        const auto behind = [&](std::string_view mark) {
            const size_t at = piece->rfind(mark);
            return at == piece->npos ? 0 : at + mark.size();
        };
        if (const size_t found = std::max(behind("\n.\n"), behind("\n.\r\n"))) return begin + int64_t(found);
    }
    return 0;
}

// Somebody whose mails the relay takes slowly could keep the queue from ever ending. Then its records join those that
// have rested, some with each that is sent, until they are the queue.
void join_later_records(const std::string& queue_path) {
    if (later_retry_at == 0) later_retry_at = time_now();
    if (time_now() < later_retry_at + patience_s || !lib_exists(file_work(later_name))) return;
    const int64_t first = read_progress().upto;
    if (first < lib_file_size(queue_path)) (void)move_to_later(first, "", most_joining_at_once);
}

}  // namespace

bool queue_cut_unfinished_record(disk_file& file) {
    constexpr int64_t end_bytes = 4;
    const int64_t size = file.size();
    const auto tail = file.read_up_to(std::max<int64_t>(size - end_bytes, 0));
    if (!tail) return false;
    if (tail->empty() || tail->ends_with("\n.\n") || tail->ends_with("\n.\r\n")) return true;

    const std::optional<int64_t> complete = last_record_end(file, size);
    if (!complete) return false;
    wmsg("Dropping an unfinished email of %ld bytes from the end of %s\n", size - *complete, file.path().c_str());
    return file.truncate(*complete);
}

bool email_queue(std::string_view mail, const email_options& options, std::span<const email_attachment> files) {
    if (!recipient_ok(options.recipient) || !has_room(mail, options, files)) return false;
    record_writer record(options);
    if (files.empty())
        record.write(mail);
    else if (!nntp_to_mime([&](std::string_view piece) { record.write(piece); }, mail, files))
        return false;
    return record.commit();
}

bool email_file2(const std::string& path, int passes, bool give_bounces, std::string_view recipient) {
    const std::optional<std::string> mail = lib_file_read(path);
    if (!mail) imsg("Unable to open %s %s\n", path.c_str(), strerror(errno));
    return mail && email_queue(*mail, {passes, give_bounces, recipient});
}

bool email_file(const std::string& path) {
    return email_file2(path, 0, ini_true(setting::give_email_bounces), "");
}

std::optional<queued_mail> email_getone(mail_order order) {
    const std::string path = file_work(queue_name);
    if (!lib_exists(path) && !take_up_later_records(path)) return std::nullopt;
    disk_file file(path, open_for::updating);
    if (!file || !queue_cut_unfinished_record(file)) return std::nullopt;

    cut_unfinished_step_back(read_progress());
    if (order == mail_order::in_turn) join_later_records(path);
    const queue_progress progress = read_progress();
    const int64_t size = file.size();
    if (size >= 0 && progress.upto >= size) {
        if (!mem_remove(path)) return std::nullopt;
        forget_progress();
        return email_getone(order);  // before another mail begins a queue, or the later ones would wait for its end too
    }
    const int64_t next = mail_room_next(progress.upto);
    const bool in_turn = order == mail_order::in_turn && progress.ahead.size() < most_gaps && next < size;
    in_hand = in_turn ? next : progress.upto;
    dmsg("email seek to %ld\n", in_hand);
    std::optional<queued_mail> mail = read_envelope(path, in_hand);
    if (mail) dmsg("From [%s], to [%s] \n", mail->sender.c_str(), mail->recipient.c_str());
    return mail;
}

record_reader::record_reader(const queued_mail& mail) : lines_(file_work(queue_name), mail.offset) {}

std::optional<std::string_view> record_reader::next() {
    while (!ended_) {
        const auto raw = lines_.next();
        if (!raw || (ended_ = *raw == ".")) break;
        const std::string_view line = without_line_end(*raw);
        if (line.empty()) in_header_ = false;
        if (!in_header_ || !is_private(line)) return line;
    }
    return std::nullopt;
}

std::optional<int64_t> record_reader::end() const {
    return ended_ ? std::optional(lines_.line_end()) : std::nullopt;
}

std::optional<int64_t> email_eat_message(const queued_mail& mail) {
    record_reader record(mail);
    while (record.next()) {
    }
    return record.end();
}

void email_write_upto(int64_t end) {
    imsg("email Saving upto point %ld\n", end);
    queue_progress progress = read_progress();
    add_handled(progress, in_hand, end);
    save_progress(progress);
    mail_room_free(end, in_hand);
}

int64_t email_queue_bytes() {
    return std::max<int64_t>(lib_file_size(file_work(queue_name)) - handled_bytes, 0) +
           lib_file_size(file_work(later_name));
}

// They wait in a file of their own. At the end of the queue they would keep it from ever being removed, and every
// further step back would make it longer. All rest as long as the first of them has been refused.
bool email_step_back(const queued_mail& mail, time_t refused_since) {
    const bool is_first = lib_file_size(file_work(later_name)) == 0;
    const std::string mark = std::string(refused_prefix) + std::to_string(refused_since) + "\n";
    if (!move_to_later(mail.offset, mail.refused_since == 0 ? mark : "")) return false;
    const time_t now = time_now();
    if (is_first) later_retry_at = now + std::clamp(now - refused_since, shortest_rest_s, longest_rest_s);
    return true;
}

void email_take_up_later_records_now() {
    later_retry_at = 0;
}

void email_wait(int seconds) {
    wait_until = time_now() + seconds;
}

void email_clear_wait() {
    wait_until = 0;
}

int email_wait_left() {
    return static_cast<int>(std::max<time_t>(wait_until - time_now(), 0));
}

/*
 * Keeps the text of each item as a framed entry in a file per group and bucket, and takes header
 * lines and bodies out of such texts. Writing puts a fixed-size head, the text, a zero byte and a
 * tail at an offset that is noted in the item's record. Reading starts from that record and checks
 * the frame before it hands the text out. The header functions work on the text alone and share
 * one line reader, which stops at the first empty line.
 */
#include "discussions/item_text.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "base/parsedate.h"
#include "base/safe.h"
#include "discussions/item_files.h"
#include "discussions/item_index.h"
#include "web/lang.h"

namespace {

constexpr std::string_view entry_begin = "#item ", entry_tail = "#end\n";
// "#item " (6), a number padded to 8, " len " (5), another padded to 8 and LF (1) make 28. The
// format in item_write_data must agree, as reading cuts at this fixed place.
constexpr size_t entry_head_bytes = 28;
constexpr size_t entry_frame_bytes = entry_head_bytes + entry_tail.size();

constexpr size_t from_max = 100;
// The other two take at most 100 each, so at least 16 remain for the subject and the subtraction
// in item_readhead cannot wrap.
constexpr size_t names_max = 216;  // those two and the subject together

bucket_files files;

bucket_file* item_open(int gid, int bucket, bool create) {
    // A file that is open already is used whatever `create` says.
    if (bucket_file* open = files.find(gid, bucket)) return open;
    return files.open(gid, bucket, file_item_itm(gid, bucket), create);
}

std::nullopt_t unreadable(std::string reason) {
    imsg("%s\n", reason.c_str());
    item_set_err(std::move(reason));
    return std::nullopt;
}

std::string showhex(std::string_view bytes) {
    std::string text;
    for (const char byte : bytes) str_appendf(text, "%x ", int(byte));
    return text;
}

// The entry's own head says how long it is. That is less than its record says when the server was killed between
// writing a shorter text and the record.
std::optional<std::string> text_of_entry(std::string entry) {
    const std::string head = entry.substr(0, entry_head_bytes);
    const int64_t data_bytes = str_to_int64(std::string_view(head).substr(head.find("len") + 3));
    if (!head.starts_with(entry_begin) || data_bytes < 1 || data_bytes + entry_frame_bytes > entry.size())
        return unreadable(str_format("%s - Head of item corrupt (%s)", lang_get("Can't read item"), head.c_str()));

    // The tail is sought where the head's length ends, not at the end of the entry. If an entry of
    // 134 bytes was written over one of 200 and the record still says 200, the head's 101 leads to
    // the tail at 28 + 101 = 129.
    const std::string tail = entry.substr(entry_head_bytes + data_bytes, entry_tail.size());
    if (tail != entry_tail)
        return unreadable(str_format("%s - Tail of item corrupt (%s) (%s)", lang_get("Can't read item"), tail.c_str(),
                                     showhex(tail).c_str()));
    entry.erase(0, entry_head_bytes);
    // The stored length counts the closing zero byte; cutting at the first zero drops that byte
    // and the tail.
    entry.resize(strnlen(entry.data(), data_bytes));
    return entry;
}

// Takes the next line off a text until the empty one that ends its headers.
text_piece header_next(std::string_view& rest) {
    // The empty line is taken off too, though it is not returned: item_body relies on this to be
    // left with the body alone.
    const text_piece line = line_next(rest);
    return line && !line->empty() ? line : std::nullopt;
}

// A tab parts the names in the record.
std::string name_field(std::string_view value, size_t max) {
    // The cut comes first, and a tab becomes one space, so the field stays within `max`.
    std::string field(utf8_cut(value, max));
    std::ranges::replace(field, '\t', ' ');
    return field;
}

}  // namespace

std::optional<std::string> item_get_item(int gid, const idx_item& item) {
    const auto cannot_read = [&](const char* why) {
        return str_format("%s %d:%d %s", lang_get("Can't read item"), gid, item.number, why);
    };
    // An entry is longer than its frame of 33 bytes. The cast keeps the comparison signed, so that
    // a negative length is refused as well.
    if (item.length <= int(entry_frame_bytes) || item.offset < 0) {
        item_set_err(cannot_read("- it has no text"));
        return {};
    }
    const bucket_file* file = item_open(gid, item_bucket_of(item.number), false);
    if (!file) return unreadable(item_err());
    std::optional<std::string> entry = file->file.read_up_to(item.offset, size_t(item.length));
    if (!entry) return unreadable(cannot_read(strerror(errno)));
    // The read may give fewer bytes than asked for without failing.
    if (std::ssize(*entry) < item.length) return unreadable(cannot_read("- its file ends too early"));
    return text_of_entry(std::move(*entry));
}

std::optional<std::string> item_get(int gid, int n) {
    if (const std::optional<idx_item> item = idx_read_item_no_cache(gid, n)) return item_get_item(gid, *item);
    imsg("No index entry for %d:%d\n", gid, n);
    return {};
}

std::string_view item_body(std::string_view text) {
    while (header_next(text)) {
    }
    return text;
}

int item_num_lines(std::string_view text) {
    return int(std::ranges::count(item_body(text), '\n'));
}

std::string item_to_lf(std::string_view text) {
    std::string plain;
    plain.reserve(text.size() + 1);
    plain = text;
    // A zero byte inside would end the text early when it is read back. "a\r\nb" becomes "a\nb\n";
    // an empty text stays empty.
    for (const char unwanted : {'\r', '\0'})
        if (plain.find(unwanted) != plain.npos) std::erase(plain, unwanted);
    if (!plain.empty() && plain.back() != '\n') plain += '\n';
    return plain;
}

std::optional<std::string> item_text_header(std::string_view text, std::string_view name) {
    name = str_until(name, ":");
    // The first match wins, and of a header that runs over several lines only the first line is
    // given.
    while (const text_piece line = header_next(text))
        if (const text_halves header = str_cut(*line, ':'); header.found && equal_nocase(header.before, name))
            return std::string(str_trim_left(header.after, " \t"));
    return {};
}

std::optional<std::string> item_get_header(int gid, int n, std::string_view name) {
    const std::optional<std::string> text = item_get(gid, n);
    return text ? item_text_header(*text, name) : std::nullopt;
}

std::optional<std::string> item_get_headers_and_replace(int gid, int n, std::span<const item_header> replacements) {
    const std::optional<std::string> text = item_get(gid, n);
    if (!text) return {};
    std::string headers;
    bool replaced = false;  // the header before this line
    for (std::string_view rest = *text; const text_piece line = header_next(rest);) {
        if (lib_isspace(line->front())) {  // it continues that one
            // The further lines of a replaced header go with its old value.
            if (!replaced) headers.append(*line).append("\r\n");
            continue;
        }
        const text_halves header = str_cut(*line, ':');
        if (!header.found) break;
        std::string_view value = str_trim_left(header.after, " ");
        replaced = false;
        // Only headers that the text has are replaced; none is added. Of several replacements with
        // one name, the last counts.
        for (const item_header& each : replacements) {
            if (!equal_nocase(each.name, header.before)) continue;
            value = each.value;
            replaced = true;
        }
        headers.append(header.before).append(": ").append(outside_header_value(value)).append("\r\n");
    }
    return headers;
}

void item_readhead(std::string_view text, idx_item& item) {
    std::string_view from, subject, date, reply, message_id;
    const std::pair<std::string_view, std::string_view&> wanted[] = {
        {"From: ", from}, {"Subject: ", subject}, {"Date: ", date}, {"Reply: ", reply}, {"Message-ID: ", message_id}};
    // Of repeated headers the last one counts here, unlike in item_text_header.
    while (const text_piece line = header_next(text))
        for (const auto& [name, value] : wanted)
            if (lib_stri_begins_with(*line, name)) value = line->substr(name.size());

    item.from = name_field(from, from_max);
    item.message_id = name_field(message_id, item_message_id_max);
    // Must follow the other two names: it gets what they leave. With 20 and 40 bytes used, 156
    // remain.
    item.subject = name_field(subject, names_max - item.from.size() - item.message_id.size());
    if (!reply.empty()) item.reply_to = str_to_int(reply);
    const time_t stated = date.empty() ? 0 : parsedate(date);
    // A date that is not positive or exceeds 32 bits gives way to the present time.
    item.date = stated > 0 && stated <= INT32_MAX ? stated : time_now();
}

void item_close() {
    files.close_all();
}

int item_entry_length(std::string_view text) {
    return int(text.size() + 1 + entry_frame_bytes);
}

bool item_write_data(int gid, idx_item& item, std::string_view text) {
    bucket_file* file = item_open(gid, item_bucket_of(item.number), true);
    if (!file) return false;
    std::string entry = str_format("#item %8d len %8d\n", item.number, int(text.size() + 1));
    entry.reserve(item_entry_length(text));
    entry.append(text).append(1, '\0').append(entry_tail);

    // An old place is reused only if the new entry is no longer than the recorded length, which
    // then shrinks with it.
    const int64_t offset = item.offset >= 0 && std::ssize(entry) <= item.length ? item.offset : file->size;
    // A number of more than 8 digits would widen the head beyond 28 bytes; the size then differs
    // and the write is refused with EFBIG, as is an entry that would end beyond INT32_MAX.
    const bool fits = entry.size() == size_t(item_entry_length(text)) && offset + std::ssize(entry) <= INT32_MAX;
    if (!fits || !file->write_at(offset, entry)) {
        item_set_err(
            str_format("%s %d:%d %s", lang_get("Can't write item"), gid, item.number, strerror(fits ? errno : EFBIG)));
        return false;
    }
    // Set only after the write has succeeded, so after a failure the item still points to its old
    // entry.
    item.offset = int(offset);
    item.length = int(entry.size());
    return true;
}

void item_delete_texts(int gid, int bucket) {
    files.remove(gid, bucket, file_item_itm(gid, bucket));
}

// The line form of a message (docs/formats.md).
#include <algorithm>
#include <charconv>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "messages/umsg.h"
#include "web/lang.h"

namespace {

// From these versions on the layout differs in more than one added head field, so the code below
// tests them by name.
constexpr int leading_mid_since = 7, own_broadcast_text_since = 10, attachment_list_since = 15, signature_since = 17;
constexpr size_t usual_head_bytes = 256;

// The fields between the version and the text, in their order, each with the first version that has it.
template <class record, class visitor>
void each_head_field(record& m, int version, visitor visit) {
    // A field younger than the version is not visited at all: it takes nothing from the line, and
    // the member keeps its default. Writing and reading share this list, so its order is the
    // format.
    const auto field = [&](int since, auto& value) {
        if (version >= since) visit(value);
    };
    // The id stands here or, before version 7, after from_display, but not in both places. Up
    // front it lets decode_if turn a line down early.
    field(leading_mid_since, m.mid);
    field(4, m.type);
    field(21, m.folder_num);
    field(5, m.arrival_time);
    field(0, m.owner_uid);
    field(0, m.from_hid);
    field(0, m.from_uid);
    field(0, m.from_display);
    if (version < leading_mid_since) visit(m.mid);
    field(17, m.from_username);
    field(6, m.real_to_hid);
    field(6, m.real_to_uid);
    field(6, m.real_to_group);
    field(20, m.subject);
    field(3, m.to_display);
    field(9, m.priority);
    field(18, m.to_filter);
    field(0, m.read);
    field(3, m.replied);
    field(0, m.send_time);
    field(14, m.second_time);
    field(12, m.repeat);
    field(13, m.reminder_of_message);
    field(13, m.is_sent_reminder);
    field(16, m.reminder_created);
    field(19, m.reminder_mid);
    field(17, m.is_encrypted);
    field(0, m.bid);
    field(11, m.flags);
    field(22, m.msg_mode);
    field(23, m.sender_not_in_recipients);
}

void put(std::string& line, const std::string& text) {
    if (!text.empty()) line += lib_string_encode(text);
    line += '|';
}

template <class number>
void put(std::string& line, number value) {
    // The longest int64_t takes 20 characters with its sign, so the separator fits behind it.
    char digits[24];
    char* end = std::to_chars(digits, digits + sizeof digits - 1, static_cast<int64_t>(value)).ptr;
    *end++ = '|';
    line.append(digits, end - digits);
}

// Both are false at the end of the line.
bool take(std::string_view& rest, std::string& text) {
    // An empty field counts as present but leaves the text as it was; only a missing one is false.
    const text_piece field = strtok_alt2(rest, '|');
    if (field && !field->empty()) text = lib_string_decode(*field);
    return field.has_value();
}

template <class number>
bool take(std::string_view& rest, number& value) {
    if (rest.empty()) return false;
    int64_t found = 0;
    // Where no number can be read, or one too large for 64 bits, found stays 0. What is left of
    // the field is skipped below: "12x|5|" gives 12 and leaves "5|".
    rest.remove_prefix(std::from_chars(rest.data(), rest.data() + rest.size(), found).ptr - rest.data());
    value = static_cast<number>(found);
    if (rest.starts_with('|'))
        rest.remove_prefix(1);
    else
        strtok_alt2(rest, '|');
    return true;
}

// Early copies of a broadcast only pointed to it.
void borrow_broadcast_text(umsg& copy) {
    // A message in the broadcast store is not looked up, or reading a broadcast could lead back to
    // itself without end.
    std::optional<umsg> broadcast =
        copy.owner_uid == broadcast_store_uid ? std::nullopt : umsg_read(broadcast_store_uid, copy.bid);
    if (!broadcast) {
        copy.text = lang_get("This used to be a broadcast message, but it has been deleted");
        return;
    }
    copy.text = std::move(broadcast->text);
    copy.attachments = std::move(broadcast->attachments);
}

bool take_attachments(std::string_view rest, umsg& message) {
    // Such a line has no count and at most one attachment, without a size, which is taken from the
    // file on disk. A missing name means no attachment and is no failure.
    if (message.version < attachment_list_since) {
        umsg_attachment only;
        if (!take(rest, only.name)) return true;
        take(rest, only.content_type);
        only.size = lib_disk_file_size(file_user_attachment_name(message.owner_uid, message.mid, 0));
        message.attachments.push_back(std::move(only));
        return true;
    }
    int count = 0;
    take(rest, count);
    // The count comes from the line, so it is bounded before memory is taken: -3 becomes 0. A
    // missing count is 0 too.
    message.attachments.resize(std::clamp<int>(count, 0, umsg_max_attachments));
    return std::ranges::all_of(message.attachments, [&](umsg_attachment& each) {
        return take(rest, each.name) && take(rest, each.content_type) && take(rest, each.size);
    });
}

bool take_message(std::string_view rest, umsg& message) {
    bool whole = take(rest, message.version);
    // After the first missing field, whole stays false and nothing more is taken.
    each_head_field(message, message.version, [&](auto& value) { whole = whole && take(rest, value); });
    if (!whole) return false;
    if (message.bid > 0 && message.version < own_broadcast_text_since) {
        borrow_broadcast_text(message);
        return true;
    }
    // Only the head must be complete. A line that ends after it decodes to a message with empty
    // text and no attachments.
    take(rest, message.text);
    if (message.version >= signature_since) take(rest, message.signature);
    return take_attachments(rest, message);
}

template <class id_test>
std::optional<umsg> decode_if(std::string_view line, id_test wanted) {
    std::string_view head = line;
    int version = 0, mid = 0;
    // Looks ahead on a copy of the view, so an unwanted line costs two numbers instead of a full
    // decoding. Older lines have their id further in and are tested after it.
    if (take(head, version) && version >= leading_mid_since && take(head, mid) && !wanted(mid)) return std::nullopt;
    std::optional<umsg> message = umsg_decode(line);
    if (message && !wanted(message->mid)) message.reset();
    return message;
}

}  // namespace

std::string umsg_encode(const umsg& message) {
    std::string line;
    line.reserve(usual_head_bytes + message.text.size());
    // The newest version is written whatever message.version says, so an old record changes its
    // form when it is stored again.
    put(line, umsg_version);
    each_head_field(message, umsg_version, [&](const auto& value) { put(line, value); });
    put(line, message.text);
    put(line, message.signature);
    put(line, message.attachments.size());
    for (const umsg_attachment& each : message.attachments) {
        put(line, each.name);
        put(line, each.content_type);
        put(line, each.size);
    }
    return line;
}

std::optional<umsg> umsg_decode(std::string_view line) {
    // The line may come with its line end, of either kind; everything from there on is dropped.
    line = line.substr(0, line.find('\n'));
    line = line.substr(0, line.find('\r'));
    std::optional<umsg> message(std::in_place);
    if (!take_message(line, *message)) {
        // The id is 0 here if the line broke off before it.
        dmsg("fail decode %d\n", message->mid);
        message.reset();
    }
    return message;
}

std::optional<umsg> umsg_decode_want(std::string_view line, int mid) {
    return decode_if(line, [&](int found) { return mid <= 0 || found == mid; });
}

std::optional<umsg> umsg_decode_want_greater(std::string_view line, int lowest_mid) {
    // Despite the name, lowest_mid itself is wanted: with 7, id 7 passes and 6 does not. Zero or
    // less takes every message.
    return decode_if(line, [&](int found) { return lowest_mid <= 0 || found >= lowest_mid; });
}

std::optional<umsg> umsg_decode_want_list(std::string_view line, std::span<const int> mids) {
    // An empty list takes every message; otherwise an id of 0 is refused even if the list holds a
    // 0.
    return decode_if(line, [&](int found) { return mids.empty() || (found != 0 && std::ranges::count(mids, found)); });
}

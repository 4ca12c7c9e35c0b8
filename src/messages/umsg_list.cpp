/*
 * Answers queries over one user's store in two steps: a walk over the ids tests the short state of
 * a message, and its record is read only where the page, a search word, a person or a reminder
 * calls for it. The listing carries the matches and the next id from turn to turn, so a long
 * search can pause and go on. The whole list, the single reads and the visit to every message use
 * the same walk with other limits. The status for a desktop client goes by the bucket times
 * instead.
 */
#include "messages/umsg_list.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "messages/umsg_bucket.h"
#include "messages/umsg_summary.h"

namespace {

bool wants_attention(const umsg_query& query) {
    return query.unread_only && query.marked_only;
}

// Only its record tells whether a reminder belongs to the received or to the sent.
bool record_decides(const umsg_query& query, umsg_type type) {
    // Such a reminder passes the state test provisionally and is settled in record_matches, so it
    // is read even when it lies off the page.
    return type == umsg_type::reminder && !wants_attention(query) &&
           (query.type == umsg_types::received || query.type == umsg_types::sent);
}

bool type_matches(const umsg_query& query, umsg_type type) {
    // The value -2 stands for two types at once, so it is handled before the comparison of numbers
    // below, which needs both enums to number their types alike.
    if (query.type == umsg_types::received_or_sent) return type == umsg_type::received || type == umsg_type::sent;
    return query.type == umsg_types::any || static_cast<int>(query.type) == static_cast<int>(type) ||
           record_decides(query, type);
}

bool state_matches(const umsg_query& query, const umsg_state& message) {
    if (query.trash != umsg_place::anywhere && message.trash != (query.trash == umsg_place::in_trash)) return false;
    if (query.folder >= 0 && message.folder_num != query.folder) return false;
    // Trash and folder still bind here, but a draft or reminder passes whatever query.type says.
    // With type sent, a sent message that is read and unmarked fails, while a draft passes.
    if (wants_attention(query))
        return message.type == umsg_type::draft || message.type == umsg_type::reminder ||
               (type_matches(query, message.type) && (!message.read || message.marked));
    return type_matches(query, message.type) && !(query.unread_only && message.read) &&
           !(query.marked_only && !message.marked);
}

bool holds_word(const umsg& message, std::string_view word) {
    const auto holds = [&](const std::string& text) { return strstrnc(text, word).has_value(); };
    return holds(message.from_display) || holds(message.to_display) || holds(message.text) ||
           std::ranges::any_of(message.attachments, holds, &umsg_attachment::name);
}

bool record_matches(const umsg_query& query, const umsg& message) {
    if (record_decides(query, message.type) && message.is_sent_reminder != (query.type == umsg_types::sent))
        return false;
    if (!strstrnc(message.type == umsg_type::received ? message.from_display : message.to_display, query.person))
        return false;
    const auto holds = [&](const std::string& word) {
        return holds_word(message, word) || (query.in_subject_too && strstrnc(message.subject, word));
    };
    // Without words everything must match: all_of is true for an empty list, any_of would be
    // false.
    return query.all_words || query.words.empty() ? std::ranges::all_of(query.words, holds)
                                                  : std::ranges::any_of(query.words, holds);
}

// No match has a lower id.
int lowest_candidate(const umsg_query& query, const umsg_summary& summary) {
    // An id of 0 means that there is no such message, so the lower end goes up to INT_MAX and the
    // walk has nothing to look at.
    const auto from = [](int first_id) { return first_id > 0 ? first_id : INT_MAX; };
    if (query.trash == umsg_place::in_trash) return from(summary.first_trash_id);
    // This comes before the unread test because first_unread_id leaves out the trash, and because
    // a marked message or a draft may lie below the first unread one.
    if (query.trash == umsg_place::anywhere || wants_attention(query)) return umsg_summary_first_mid(summary);
    if (query.unread_only) return from(summary.first_unread_id);
    if (query.type == umsg_types::draft || query.type == umsg_types::reminder) return from(summary.first_other_id);
    return umsg_summary_first_mid(summary);
}

void add_if_it_matches(umsg_list& list, const umsg_query& query, const umsg_bucket& bucket, int mid) {
    const umsg_slot slot = bucket.slot(mid);
    // The index that this match would get. With page_start 20 and 20 ids in the list it is 0, the
    // first of the page; with 19 it is -1, and the match is only counted.
    const int64_t place = std::ssize(list.mids) - query.page_start;
    const bool on_page = place >= 0 && place < query.page_size;
    if (on_page || !query.words.empty() || !query.person.empty() || record_decides(query, slot.type)) {
        std::optional<umsg> message = bucket.read(mid);
        if (!message || !record_matches(query, *message)) return;
        if (on_page) list.messages.push_back(std::move(*message));
    }
    list.mids.push_back(mid);
    list.received += slot.type == umsg_type::received;
    list.unread_received += slot.type == umsg_type::received && !slot.read;
    list.sent += slot.type == umsg_type::sent;
    list.with_attachments += slot.num_attachments > 0;
}

std::optional<umsg> first_match(int uid, umsg_query query) {
    query.max = 1;
    umsg_list list = umsg_get_list(uid, query);
    if (list.messages.empty()) return std::nullopt;
    return std::move(list.messages[0]);
}

// A byte of flags, then the index time with its least significant byte first.
void append_status(std::string& data, const umsg_slot& slot) {
    // A live, read and replied message gives 1 + 2 + 16 = 19.
    data += static_cast<char>(slot.live | slot.read << 1 | slot.marked << 2 | slot.trash << 3 | slot.replied << 4);
    append_le32(data, static_cast<uint32_t>(slot.time));
}

std::string status_line(int uid, int first_mid, int last_mid) {
    const bucket_ptr bucket = umsg_bucket_open(uid, first_mid);
    // A bucket that is there but cannot be opened yields no line, so that the client does not take
    // its messages for deleted.
    if (!bucket)
        return umsg_bucket_exists(uid, first_mid) ? "" : str_format("messages_deleted %d %d\r\n", first_mid, last_mid);
    std::string data;
    for (int mid = first_mid; mid <= last_mid; mid++) append_status(data, bucket->slot(mid));
    return str_format("message_status %d %d %s\r\n", first_mid, last_mid, encode_base64(data).c_str());
}

}  // namespace

bool umsg_list_turn(umsg_listing& listing, const turn& time) {
    const umsg_query& query = listing.query;
    umsg_list& list = listing.list;
    int& next = listing.next_mid;
    // visit compares with max only after adding, so a limit of 0 has to be caught before the walk.
    if (query.max <= 0) return false;
    const umsg_summary& summary = umsg_get_summary(listing.uid);
    const auto wanted = [&](const umsg_state& message) { return state_matches(query, message); };
    const auto visit = [&](const umsg_bucket& bucket, int mid) {
        add_if_it_matches(list, query, bucket, mid);
        return std::ssize(list.mids) < query.max;
    };
    const int lowest = std::max(query.start_mid, lowest_candidate(query, summary));
    if (query.start_mid != umsg_from_newest) {
        // On the first turn next is 0 and lowest wins; later next wins, unless the lower end has
        // moved up in the meantime.
        next = umsg_walk_up(listing.uid, std::max(lowest, next), summary.last_mid, wanted, visit, time);
        return next != 0;
    }
    next = umsg_walk_down(listing.uid, lowest, next != 0 ? next : summary.last_mid, wanted, visit, time);
    if (next != 0) return true;
    // Only the last turn may reverse, since earlier ones still append in descending order. After
    // false, next_mid is 0 again, and another call would start the walk anew on top of the
    // finished list.
    std::ranges::reverse(list.mids);
    std::ranges::reverse(list.messages);
    return false;
}

umsg_list umsg_get_list(int uid, const umsg_query& query) {
    umsg_listing listing{uid, query};
    umsg_list_turn(listing, turn());
    return std::move(listing.list);
}

std::optional<umsg> umsg_read_next(int uid, int mid, bool unread_only) {
    // A negative mid is raised to 0, as -1 would mean umsg_from_newest and turn the walk round.
    return first_match(uid, {.unread_only = unread_only, .start_mid = std::max(mid, 0)});
}

std::optional<umsg> umsg_read_last(int uid) {
    return first_match(uid, {.trash = umsg_place::anywhere, .start_mid = umsg_from_newest});
}

int umsg_for_each(int uid, const std::function<void(const umsg&)>& visit) {
    int count = 0;
    // The ids are gathered first, without records, so the visitor can change the store. What he
    // deletes ahead of the loop is skipped and not counted; what he adds is not visited.
    for (const int mid : umsg_get_list(uid, {.trash = umsg_place::anywhere, .page_size = 0}).mids)
        if (const std::optional<umsg> message = umsg_read(uid, mid)) {
            visit(*message);
            count++;
        }
    return count;
}

std::string umsg_give_message_status(int uid, int first_mid, int last_mid, time_t valid_at) {
    const std::vector<time_t>& times = umsg_get_summary(uid).bucket_times;
    std::string lines;
    for (int from = std::max(first_mid, 0); from <= last_mid && from / bucket_slots < std::ssize(times);) {
        // Each step ends at a bucket's border. If a bucket had 100 slots, ids 150 to 320 would be
        // asked for as 150-199, 200-299 and 300-320.
        const int next = bucket_first_mid(from) + bucket_slots;
        if (times[from / bucket_slots] > valid_at) lines += status_line(uid, from, std::min(next - 1, last_mid));
        from = next;
    }
    return lines;
}

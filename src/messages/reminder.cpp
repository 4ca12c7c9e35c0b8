// The list is a map in memory, and an array of slots on disk of which a change writes one (docs/formats.md).
#include "messages/reminder.h"

#include <algorithm>
#include <map>
#include <unordered_map>

#include "base/bytes.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "messages/msg_form.h"
#include "messages/msg_recipients.h"
#include "messages/msg_send.h"
#include "messages/umsg_change.h"
#include "messages/umsg_list.h"
#include "messages/umsg_summary.h"
#include "users/guest.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/turns.h"

namespace {

// The first four bytes of the file hold one of these. Incomplete means that the slots may lack
// reminders, so the next start searches the stores as well.
constexpr uint32_t version_complete = 1, version_incomplete = 0;
// Slot n begins at 4 + 12 * n, so slot 2 is at byte 28.
constexpr size_t head_bytes = 4, slot_bytes = 12;
constexpr int users_searched_at_once = 20;

// The order of the fields matters: comparison goes by due first, which puts the earliest at the
// start of the map. uid and mid tell apart those due in the same second.
struct reminder_key {
    time_t due;
    int uid, mid;

    auto operator<=>(const reminder_key&) const = default;
};

// Each slot below slot_count is either in slot_of or in free_slots. count_of holds the number of
// keys of a user and has no entry for zero.
struct reminder_list {
    disk_file file;
    std::map<reminder_key, size_t> slot_of;  // earliest first
    std::unordered_map<int, int> count_of;   // by user
    std::vector<size_t> free_slots;
    size_t slot_count = 0;
    int next_uid_to_search = 0;  // while the list is being gathered from the stores
    // Stays set until the next reminder_init, and keeps gather_some from declaring a file complete
    // that lacks a write.
    bool has_lost_a_write = false;
    bool is_at_work = false;  // in turns
    bool is_sending = false;  // a delayed message is on its way, perhaps to other servers
} reminders;

// ---- The file

void write_version(uint32_t version) {
    std::string bytes;
    append_be32(bytes, version);
    if (reminders.file && !reminders.file.write_at(0, bytes)) reminders.has_lost_a_write = true;
}

// When the disk refuses, the next start gathers the list anew.
void write_slot(size_t slot, const reminder_key& key) {
    std::string bytes;
    // The order on disk is uid, mid, due, unlike that in the key. An empty key writes uid 0, by
    // which read_slots knows a free slot.
    for (const int64_t number : {int64_t{key.uid}, int64_t{key.mid}, int64_t{key.due}})
        append_be32(bytes, uint32_t(number));
    if (!reminders.file || reminders.file.write_at(head_bytes + slot * slot_bytes, bytes)) return;
    reminders.has_lost_a_write = true;
    write_version(version_incomplete);
}

// False when reminders may be missing from it.
bool read_slots(std::string_view bytes) {
    if (bytes.size() < head_bytes) return false;
    reminders.slot_count = (bytes.size() - head_bytes) / slot_bytes;
    for (size_t slot = 0; slot < reminders.slot_count; slot++) {
        const char* at = bytes.data() + head_bytes + slot * slot_bytes;
        const reminder_key key{.due = get_be32(at + 8), .uid = int(get_be32(at)), .mid = int(get_be32(at + 4))};
        if (key.uid > 0 && reminders.slot_of.emplace(key, slot).second)
            reminders.count_of[key.uid]++;
        else
            reminders.free_slots.push_back(slot);
    }
    return get_be32(bytes.data()) == version_complete && (bytes.size() - head_bytes) % slot_bytes == 0;
}

// Searches the next few users and remembers where to go on; 0 means that all have been searched.
// Reminders already read from the file are met again here, which does no harm, since reminder_add
// ignores a key it has.
void gather_some() {
    const auto gather = [](Uinf& user) {
        if (umsg_get_summary(user.uid).num_reminders == 0) return true;
        for (const umsg& each : umsg_get_list(user.uid, {.type = umsg_types::reminder}).messages)
            reminder_add(user.uid, each.mid, each.arrival_time);
        return true;
    };
    int& next = reminders.next_uid_to_search;
    next = user_for_each_local(gather, false, next, users_searched_at_once);
    if (next == 0 && !reminders.has_lost_a_write) write_version(version_complete);
}

// ---- When one is due

struct reminder_result {
    bool delivered;  // to anybody
    std::string trouble;
};

reminder_result remind_owner(const umsg& reminder, umessage_parameters request) {
    request.to_hid = host_id();
    request.to_uid = reminder.owner_uid;
    request.second_time = reminder.second_time ? reminder.second_time : reminder.send_time;
    const umessage_result result = umessage_addf5(request);
    return {bool(result), result ? "" : result.text};
}

// Reports in a message from the program itself, cut to the size a message may have. If even that
// cannot be stored, the trouble goes to the log.
void tell_owner(const umsg& reminder, const reminder_result& result) {
    const std::string due = lib_datetime_string_no_adjust(reminder.arrival_time);
    const std::string heading =
        result.delivered
            ? lang_stringf("Your message to %s, due %s, was sent, but not all went well:", reminder.to_display.c_str(),
                           due.c_str())
            : lang_stringf("A message that was due %s could not be delivered. It is still among your reminders.",
                           due.c_str());
    const std::string text = heading + "\n" + result.trouble;
    if (!umessage_add(host_id(), 0, kalto_program_name(), host_id(), reminder.owner_uid,
                      utf8_cut(text, umessage_max_text_bytes)))
        wmsg("Reminder %d of user %d: %s\n", reminder.mid, reminder.owner_uid, result.trouble.c_str());
}

// 0 means that it comes once. Shorter intervals are raised to the minimum, so 5 becomes 60, and
// repeat_later, which is called only for a result above 0, can divide by it.
int repeat_of(const umsg& reminder) {
    return reminder.repeat > 0 ? std::max(reminder.repeat, reminder_min_repeat_s) : 0;
}

// Whichever way, the list changes last: a crash in between repeats it rather than losing it.

// In its slot, since a full list takes none.
void move_to(const reminder_key& key, time_t due) {
    // Inserting under a key that exists would fail and lose the slot, so the old entry is simply
    // removed.
    if (reminders.slot_of.contains({due, key.uid, key.mid})) return reminder_del(key.uid, key.mid, key.due);
    // Taking the node out and putting it back keeps its slot, and count_of stays right without a
    // change.
    auto entry = reminders.slot_of.extract(key);
    if (!entry) return;
    entry.key().due = due;
    write_slot(entry.mapped(), entry.key());
    reminders.slot_of.insert(std::move(entry));
}

// Repetitions that fell due while the server was down are sent as one.
void repeat_later(const reminder_key& key, const umsg& reminder) {
    const int repeat = repeat_of(reminder);
    // The next time on the grid that starts at arrival_time, and later than now. With arrival
    // 1000, repeat 300 and now 1750, 150 seconds of the current interval have passed, which gives
    // 1750 + 300 - 150 = 1900.
    const time_t next = time_now() + repeat - (time_now() - reminder.arrival_time) % repeat;
    umsg_set_read_time(key.uid, key.mid, next);  // should that fail, the old time gives the same grid
    move_to(key, next);
}

// Ends one attempt, whatever came of it. A repeating one moves on even after a failure. A single
// one is deleted from the store only if somebody got it; otherwise it stays there but leaves the
// list, so it is not tried every second.
void finish(const reminder_key& key, const umsg& reminder, const reminder_result& result) {
    if (!result.delivered || !result.trouble.empty()) tell_owner(reminder, result);
    if (repeat_of(reminder)) return repeat_later(key, reminder);
    if (result.delivered && !umsg_delete2(key.uid, key.mid, true))
        wmsg("Reminder %d of user %d was sent but could not be deleted, and may be sent again\n", key.mid, key.uid);
    // The store may have taken it off the list when it deleted the message; then this finds
    // nothing and returns.
    reminder_del(key.uid, key.mid, key.due);
}

// The owner may have been banned since. He is told of a single one, but not again and again of each repetition.
void leave_out(const reminder_key& key, const umsg& reminder) {
    if (repeat_of(reminder)) return repeat_later(key, reminder);
    finish(key, reminder, {false, lang_get("You may not use the instant message feature")});
}

// Sends a delayed message in the background and leaves the rest to done. Whatever ends it earlier
// goes through finish too, so that the entry does not stay at the head of the list.
void send_delayed(const reminder_key& key, const umsg& reminder, umessage_parameters request) {
    recipient_list recipients = umsg_addressees(reminder);
    // Drops users who had no account when the message was written, so that a later holder of the
    // same uid does not get it. Groups are not tested here.
    const bool some_gone = std::erase_if(recipients, [&](const umsg_recipient& each) {
                               return each.group <= 0 && !user_had_account(each.hid, each.uid, reminder.send_time);
                           }) > 0;
    if (recipients.empty()) return finish(key, reminder, {false, lang_get("No such user")});
    std::ranges::transform(recipients, recipients.begin(), umsg_as_named);
    // One group of this host that refuses the owner stops the whole message, before anybody has a
    // copy.
    for (const umsg_recipient& each : recipients) {
        if (each.group <= 0 || each.hid != host_id()) continue;
        if (refusal why = ugroup_send_check(each.uid, host_id(), reminder.owner_uid))
            return finish(key, reminder, {false, *why});
    }
    // Captures copies, because it may run after send_delayed and its caller have returned.
    const auto done = [key, reminder, some_gone](const umessage_parameters& sent, const send_outcome& outcome) {
        // Cleared before any of the exits below, since send_first sends nothing while it is set.
        reminders.is_sending = false;
        if (outcome.reached.empty()) return finish(key, reminder, {false, outcome.text});
        std::vector<std::string> troubles;
        if (some_gone) troubles.push_back(lang_get("No such user"));
        if (outcome.code == delivery::partial) troubles.push_back(outcome.text);
        // The request can carry fewer files than the reminder lists; the owner is told, though the
        // message itself went out.
        if (sent.attachments.size() < reminder.attachments.size())
            troubles.push_back(lang_get("Original message attachment has been deleted"));
        // The sender's copy names only those who were reached.
        if (const umessage_result copy = umsg_keep_sent_copy(sent, outcome.reached); !copy)
            troubles.push_back(copy.text);
        finish(key, reminder, {true, str_join(troubles, "\n")});
    };
    // Set before the call: should done run before that returns, setting it afterwards would block
    // the list for good.
    reminders.is_sending = true;
    umsg_deliver_in_background(std::move(request), recipients, done);
}

// The list says only when to look; what happens is decided by the record in the store. An entry
// whose owner, message or type no longer fits is dropped, and one whose time was put off is moved.
void send_reminder(const reminder_key& key) {
    const Uinf* owner = uinfo_find(host_id(), key.uid);
    const std::optional<umsg> reminder = owner ? umsg_read(key.uid, key.mid) : std::nullopt;
    const bool is_live = reminder && reminder->type == umsg_type::reminder && !reminder->trash;
    if (!is_live) return reminder_del(key.uid, key.mid, key.due);
    if (reminder->arrival_time > time_now()) return move_to(key, reminder->arrival_time);

    // Refusals and reports made during this call come in the owner's language.
    const lang_scope language(uinfo_gets(owner, user_text::language));
    if (!user_can_use_instant_messages(owner)) return leave_out(key, *reminder);
    umessage_parameters request = umsg_as_request(*reminder);
    request.reminder_created = reminder->reminder_of_message;
    // Set only for a repeating reminder about a stored message; otherwise 0.
    request.reminder_mid = repeat_of(*reminder) && reminder->reminder_of_message ? key.mid : 0;
    if (reminder->reminder_of_message)
        finish(key, *reminder, remind_owner(*reminder, std::move(request)));
    else
        send_delayed(key, *reminder, std::move(request));
}

// False when none is due, or one is still on its way.
bool send_first() {
    // Looking at the first key is enough, since the map is sorted by due. While a delayed message
    // is on its way the others wait.
    if (reminders.is_sending || reminders.slot_of.empty() || reminders.slot_of.begin()->first.due > time_now())
        return false;
    // A copy, because the entry it comes from is moved or erased before send_reminder is done with
    // the key.
    send_reminder(reminder_key(reminders.slot_of.begin()->first));
    return true;
}

// Takes at least one step in each turn and goes on until its time is over. Gathering and sending
// alternate, so a long search does not hold up what is already due. The result says whether
// another turn is needed.
bool reminder_turn(const turn& time) {
    do {
        if (reminders.next_uid_to_search > 0) gather_some();
        reminders.is_at_work = send_first() || reminders.next_uid_to_search > 0;
    } while (reminders.is_at_work && !time.is_over());
    return reminders.is_at_work;
}

}  // namespace

void reminder_init() {
    reminders = {};
    reminders.file = disk_file(file_work("reminders.dat"), open_for::creating);
    const std::optional<std::string> bytes = reminders.file ? reminders.file.read_up_to(0) : std::nullopt;
    if (bytes && read_slots(*bytes)) return;
    // Marked before the search begins, so that a crash in the middle of it leads to a new search
    // at the next start.
    write_version(version_incomplete);
    reminders.next_uid_to_search = 1;
}

void reminder_exit() {
    reminders = {};
}

refusal reminder_list_full(int uid) {
    if (reminders.slot_of.size() >= reminder_max_count) return lang_get("The server cannot keep any more reminders.");
    const auto his = reminders.count_of.find(uid);
    if (his == reminders.count_of.end() || his->second < reminder_max_of_user) return {};
    return lang_stringf("You cannot have more than %d reminders.", reminder_max_of_user);
}

void reminder_add(int uid, int mid, time_t due) {
    const reminder_key key{due, uid, mid};
    // Returns without a word when the list is full; who needs the reason asks reminder_list_full
    // first.
    if (reminders.slot_of.contains(key) || reminder_list_full(uid)) return;
    // Freed slots are used again, and the file grows only when there are none.
    if (reminders.free_slots.empty()) reminders.free_slots.push_back(reminders.slot_count++);
    const size_t slot = reminders.free_slots.back();
    reminders.free_slots.pop_back();
    reminders.slot_of.emplace(key, slot);
    reminders.count_of[uid]++;
    write_slot(slot, key);
}

// All three values must match the entry. With another due nothing is removed.
void reminder_del(int uid, int mid, time_t due) {
    const auto found = reminders.slot_of.find({due, uid, mid});
    if (found == reminders.slot_of.end()) return;
    // Overwrites the slot with an empty key, or the reminder would be back after a restart.
    write_slot(found->second, {});
    reminders.free_slots.push_back(found->second);
    reminders.slot_of.erase(found);
    if (--reminders.count_of[uid] == 0) reminders.count_of.erase(uid);
}

void reminder_process() {
    // While a series of turns is at work, no second one is begun beside it.
    if (!reminders.is_at_work) turns_begin(reminder_turn);
}

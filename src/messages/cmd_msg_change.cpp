// The commands that change stored messages: flags, trash, folders, attachments, reminders about them.
#include <algorithm>
#include <memory>

#include "base/dlib.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "messages/msg_form.h"
#include "messages/msg_page.h"
#include "messages/umsg_change.h"
#include "users/folders.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/turns.h"

namespace {

// How many messages are changed between two looks at the clock.
constexpr size_t mids_at_once = 100;

// The rows that are ticked (c_i_ID), and the ids in the field "mid", between commas.
std::vector<int> chosen_mids() {
    std::vector<int> mids = form_row_numbers();
    for (const std::string& each : token_split(form_find("mid"), ",")) mids.push_back(str_to_int(each));
    std::ranges::sort(mids);
    mids.erase(std::ranges::unique(mids).begin(), mids.end());
    return mids;
}

// A failed save comes before the count, so a change that was only partly saved is reported as
// failed. A count of 0 without a failure means that nothing was chosen or that the messages are
// gone; the request's fields are read again to tell which.
void answer_outcome(const umsg_outcome& outcome, const std::string& done, int open_mid = 0) {
    if (!outcome) return msg_answer(false, lang_get("The change could not be saved"), open_mid);
    if (outcome.count > 0) return msg_answer(true, done, open_mid);
    msg_answer(false, chosen_mids().empty() ? lang_get("No messages were selected")
                                            : lang_get("That message no longer exists"));
}

// Goes through all his messages; `done` gives the text for when all went well.
void sweep_and_answer(chan& c, const std::function<bool(umsg_sweep&, const turn&)>& work,
                      const std::function<std::string(const umsg_sweep&)>& done) {
    const auto sweep = std::make_shared<umsg_sweep>(cmd_cur_uid());
    const auto answer = [sweep, done] {
        // `done` is called only after success, when the totals in the sweep are final.
        msg_answer(sweep->outcome.ok, sweep->outcome ? done(*sweep) : lang_get("The change could not be saved"));
    };
    cmd_change_in_turns(
        c, [sweep, work](const turn& time) { return work(*sweep, time); }, answer);
}

// ---- Flags and trash

// A message that leaves its list, or is to be read later, does not stay open.
void change_messages(chan& c, const umsg_change& change, const std::string& done) {
    if (!msg_user_check()) return;
    // `read == false` is tested by itself: setting as unread closes the message, setting as read
    // leaves it open.
    const bool closes = change.remove || change.trash || change.folder || change.read == false;
    // Shared by the work, which adds to it, and the answer, which reads it after the last turn.
    const auto total = std::make_shared<umsg_outcome>();
    const auto work = [total, change, uid = cmd_cur_uid(), mids = chosen_mids(),
                       next = size_t(0)](const turn& time) mutable {
        // The time is looked at after a batch, so every turn gets at least one done and the work
        // can't stand still. 250 ids go as 100, 100 and 50. An empty list makes one call with
        // nothing in it and ends with a count of 0.
        do {
            const std::span<const int> some = std::span(mids).subspan(next, std::min(mids.size() - next, mids_at_once));
            const umsg_outcome outcome = umsg_modify_list(uid, some, change);
            // One failed batch marks the whole change as failed, but the batches after it are
            // still tried.
            total->ok &= outcome.ok;
            total->count += outcome.count;
            next += some.size();
        } while (next < mids.size() && !time.is_over());
        return next < mids.size();
    };
    cmd_change_in_turns(c, work, [=] { answer_outcome(*total, done, closes ? 0 : form_find_int("open_mid")); });
}

void cmd_delete_msgs(chan& c) {
    change_messages(c, {.remove = true}, lang_get("Deleted"));
}

void cmd_trash_msgs(chan& c) {
    change_messages(c, {.trash = true}, lang_get("Moved to the trash"));
}

void cmd_restore_msgs(chan& c) {
    change_messages(c, {.trash = false}, lang_get("Restored from the trash"));
}

void cmd_delete_msg(chan& c) {
    // The trash is the default; only the field "no_trash" deletes at once.
    form_def("no_trash") ? cmd_delete_msgs(c) : cmd_trash_msgs(c);
}

// A template, so that the command table can hold a plain function for each of the two values.
template <bool on>
void cmd_messages_set_marked(chan& c) {
    change_messages(c, {.marked = on}, on ? lang_get("Marked") : lang_get("No longer marked"));
}

template <bool on>
void cmd_messages_set_read(chan& c) {
    change_messages(c, {.read = on}, on ? lang_get("Set as read") : lang_get("Set as unread"));
}

template <bool on>
void cmd_msg_set_replied(chan& c) {
    change_messages(c, {.replied = on}, on ? lang_get("Set as replied to") : lang_get("Set as not replied to"));
}

template <bool on>
void cmd_msg_set_read(chan& c) {
    const int mid = form_find_int("mid");
    const umsg_outcome outcome = umsg_set_read(cmd_cur_uid(), mid, on);
    const bool done = outcome && outcome.count > 0;
    if (done && cur.is_zelvik_client) return cmd_okf(true, "%d %d", mid, int(outcome.time));
    if (done && form_def("close_window")) return cmd_close(c);
    answer_outcome(outcome, on ? lang_get("Set as read") : lang_get("Set as unread"));
}

void cmd_empty_trash(chan& c) {
    sweep_and_answer(c, umsg_empty_trash, [](const umsg_sweep&) { return lang_get("The trash has been emptied"); });
}

void cmd_delete_broadcasts(chan&) {
    if (!cmd_root_check()) return;
    // Set before answering, so that the request names the list of broadcasts whatever page type it
    // came with.
    form_add("page_type", std::to_string(int(msg_page::broadcasts)));
    // Works on the broadcast store and not on the administrator's own messages, hence the rights
    // check above.
    answer_outcome(umsg_modify_list(broadcast_store_uid, chosen_mids(), {.remove = true}), lang_get("Deleted"));
}

// ---- Folders. The field "folder" names one as page_type does.

std::optional<msg_folder> form_folder() {
    const int page_type = std::max(form_find_int("folder"), 0);
    for (msg_folder& each : msg_folders())
        if (each.number == msg_folder_of_page(page_type)) return std::move(each);
    return std::nullopt;
}

void move_to(chan& c, const msg_folder& folder) {
    change_messages(c, {.folder = folder.number}, lang_stringf("Moved to %s", folder.name.c_str()));
}

// A new name takes precedence over a chosen folder. Each refusal keeps the open message open.
void cmd_move_messages(chan& c) {
    const auto refuse = [](std::string_view reason) { msg_answer(false, reason, form_find_int("open_mid")); };
    const std::string name(str_trim(outside_header_value(form_find("new_folder"))));
    // Comes before the name is added, so that no folder is made when there is nothing to move.
    if (chosen_mids().empty()) return refuse(lang_get("No messages were selected"));
    if (name.size() > max_folder_name_bytes)
        return refuse(
            lang_stringf("The folder's name is too long (maximum allowed is %d bytes)", int(max_folder_name_bytes)));
    if (!name.empty()) {
        const int position = user_folder_names_add(cmd_cur_uid(), name);
        // Positions count from 0 and folder numbers from 1, as 0 is the inbox: the name at
        // position 2 is folder 3.
        if (position >= 0) return move_to(c, {position + 1, name});
        // A negative position does not say why the name was not added, so the reason is taken from
        // the number of folders.
        return refuse(msg_folders().size() >= max_folders
                          ? lang_stringf("Too many folders. Maximum allowed is %d", int(max_folders))
                          : lang_get("The change could not be saved"));
    }
    // Here the page type "all" stands for the inbox, so it is dealt with before form_folder looks
    // for a folder of that number.
    if (form_find_int("folder") == int(msg_page::all)) return move_to(c, {0, lang_get("Inbox")});
    if (const std::optional<msg_folder> folder = form_folder()) return move_to(c, *folder);
    refuse(lang_get("Choose a folder, or name a new one."));
}

// Its messages go first: they would turn up in the next folder that is made.
void cmd_delete_folder(chan& c) {
    const std::optional<msg_folder> folder = form_folder();
    if (!folder) return msg_answer(false, lang_get("No such folder"));
    // Number and name are copied into the lambdas, because `folder` is gone when a later turn
    // runs.
    const auto work = [number = folder->number](umsg_sweep& sweep, const turn& time) {
        if (umsg_empty_folder(sweep, number, time)) return true;
        // Reached only when no messages are left to move. If one of them could not be saved the
        // name stays, so the folder can still be opened and deleted again. Folder 3 has its name
        // at position 2.
        sweep.outcome.ok = sweep.outcome && user_folder_name_delete(sweep.uid, number - 1);
        return false;
    };
    sweep_and_answer(c, work, [name = folder->name](const umsg_sweep&) {
        return lang_stringf("The folder %s has been deleted. Its messages are in the inbox.", name.c_str());
    });
}

// ---- Attachments

std::string freed_text(int64_t bytes) {
    return lang_stringf("%s of attachments deleted", lib_bytes_string(bytes).c_str());
}

void cmd_del_msg_attachment(chan&) {
    const std::optional<umsg> message = msg_read_or_answer(cmd_cur_uid(), form_find_int("mid"));
    if (!message) return;
    const int aid = form_find_int("aid");
    const auto refuse = [&](const char* reason) { msg_answer(false, reason, message->mid); };
    // Must come before the path is made, since the number is taken from the request.
    if (aid < 0 || aid >= std::ssize(message->attachments)) return refuse(lang_get("No such attachment"));
    if (message->bid > 0) return refuse(lang_get("The attachments of a broadcast take up none of your space"));
    const std::string path = umsg_attachment_path(*message, aid);
    if (!lib_exists(path)) return refuse(lang_get("That attachment has been deleted"));
    const int64_t freed = umsg_del_attachment(cmd_cur_uid(), message->mid, aid);
    // The call returns the bytes it freed, not whether it succeeded, so the file's absence is what
    // proves the deletion.
    if (lib_exists(path)) return refuse(lang_get("The change could not be saved"));
    msg_answer(true, freed_text(freed), message->mid);
}

void cmd_del_all_msg_attachments(chan& c) {
    // The text is made after the last turn, when `freed` holds the sum for all messages.
    sweep_and_answer(c, umsg_del_all_attachments, [](const umsg_sweep& sweep) { return freed_text(sweep.freed); });
}

// ---- Reminders

void cmd_remind_msg(chan&) {
    const std::optional<umsg> message = msg_read_or_answer(cmd_cur_uid(), form_find_int("mid"));
    if (!message) return;
    const time_t due = msg_form_due_time();
    const int repeat = form_find_int("repeat");
    // Checked before anything is stored, so a refused time or repetition leaves no copy behind.
    if (refusal why = msg_reminder_check(due, repeat)) return msg_answer(false, *why, message->mid);

    umessage_parameters copy = umsg_as_request(*message);
    copy.to_hid = cmd_cur_hid();
    copy.to_uid = cmd_cur_uid();
    copy.type = umsg_type::reminder;
    // The copy keeps the times of the original, and when it is due stands apart in reminder_time.
    copy.send_time = message->send_time;
    copy.second_time = message->second_time;
    copy.reminder_time = due;
    copy.repeat = repeat;
    copy.reminder_of_message = true;
    // The copy is addressed to the user in any case, so this records whether the original was one
    // he had sent.
    copy.is_sent_reminder = msg_is_own(*message);
    const umessage_result stored = umessage_addf5(copy);
    if (!stored) return msg_answer(false, stored.text, message->mid);
    msg_answer(true, lang_stringf("You will be reminded: %s", msg_when(due).c_str()), message->mid);
    // Comes after the answer, and only for a desktop client, which learns the id of the new
    // reminder from it.
    if (cur.is_zelvik_client) hprintf("mid %d\r\n", stored.mid);
}

constexpr chain local = chain::local_user;

// Commands without for_user all go through change_messages, which checks the user itself.
// cmd_move_messages has it although it ends there too, because it may add a folder name before
// that. Several names for a single message share the function of the list.
const command_table commands{
    {local, 4, "cmd_remind_msg", match::either, for_user<cmd_remind_msg>, sent_from::own_form},
    {local, 56, "del_all_msg_attachments", match::exact, for_user<cmd_del_all_msg_attachments>, sent_from::own_form},
    {local, 57, "del_msg_attachment", match::exact, for_user<cmd_del_msg_attachment>, sent_from::own_form},
    {local, 63, "cmd_delete_msgs", match::either, cmd_delete_msgs, sent_from::own_form},
    {local, 64, "cmd_trash_msgs", match::either, cmd_trash_msgs, sent_from::own_form},
    {local, 65, "cmd_restore_msgs", match::either, cmd_restore_msgs, sent_from::own_form},
    {local, 66, "cmd_empty_trash", match::either, for_user<cmd_empty_trash>, sent_from::own_form},
    {local, 68, "cmd_move_messages", match::either, for_user<cmd_move_messages>, sent_from::own_form},
    {local, 69, "delete_folder", match::either, for_user<cmd_delete_folder>, sent_from::own_form},
    {local, 70, "cmd_messages_set_marked", match::either, cmd_messages_set_marked<true>, sent_from::own_form},
    {local, 71, "cmd_messages_set_not_marked", match::either, cmd_messages_set_marked<false>, sent_from::own_form},
    {local, 72, "cmd_messages_set_read", match::either, cmd_messages_set_read<true>, sent_from::own_form},
    {local, 73, "cmd_messages_set_not_read", match::either, cmd_messages_set_read<false>, sent_from::own_form},
    {local, 74, "cmd_delete_broadcasts", match::either, for_user<cmd_delete_broadcasts>},
    {local, 78, "cmd_delete_msg", match::either, cmd_delete_msg, sent_from::own_form},
    {local, 79, "cmd_restore_msg", match::either, cmd_restore_msgs, sent_from::own_form},
    {local, 80, "cmd_mark_msg", match::either, cmd_messages_set_marked<true>, sent_from::own_form},
    {local, 81, "cmd_unmark_msg", match::either, cmd_messages_set_marked<false>, sent_from::own_form},
    {local, 82, "cmd_msg_set_replied", match::either, cmd_msg_set_replied<true>, sent_from::own_form},
    {local, 83, "cmd_msg_set_not_replied", match::either, cmd_msg_set_replied<false>, sent_from::own_form},
    {local, 105, "cmd_msg_set_read", match::either, for_user<cmd_msg_set_read<true>>, sent_from::own_form},
    {local, 106, "cmd_msg_set_not_read", match::either, for_user<cmd_msg_set_read<false>>, sent_from::own_form},
};

}  // namespace

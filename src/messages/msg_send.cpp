#include "messages/msg_send.h"

#include <algorithm>
#include <deque>
#include <map>
#include <memory>
#include <set>
#include <utility>

#include "base/disk_use.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "hosts/must_tell.h"
#include "messages/msg_form.h"
#include "messages/msg_host.h"
#include "messages/umsg_files.h"
#include "messages/umsg_forward.h"
#include "user_groups/ugroup_rights.h"
#include "user_groups/ugroup_sync.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/user_login.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/lang.h"
#include "web/sent_once.h"

namespace {

constexpr int max_hosts_asked = 50;                   // at once for one send, each on a connection of its own
constexpr size_t max_bytes_asked = 16 * 1024 * 1024;  // likewise, since each holds a copy of the files; one always may

const char* delivery_text(delivery code) {
    switch (code) {
    case delivery::online: return lang_get("Sent to online user");
    case delivery::broadcast: return lang_get("Broadcast Message Sent");
    case delivery::emailed: return lang_get("Sent to email account");
    case delivery::phoned: return lang_get("Sent to mobile phone");
    default: return lang_get("Sent to offline user");
    }
}

umessage_result failure(std::string reason) {
    return {.code = delivery::failed, .text = std::move(reason)};
}

bool has_arrived(const umessage_result& result) {
    return result && result.code != delivery::not_in_state;
}

// ---- Through gateways

std::vector<message_gateway>& gateways() {
    static std::vector<message_gateway> rows;
    return rows;
}

const message_gateway* gateway_for(int from_uid, std::string_view address) {
    const auto takes = [&](const message_gateway& each) { return each.takes(from_uid, address); };
    const auto found = std::ranges::find_if(gateways(), takes);
    return found == gateways().end() ? nullptr : &*found;
}

// ---- One send

// Somebody who gets a copy, or a user group of another server.
struct send_target {
    umsg_recipient who;
    size_t addressed;  // which of the send's recipients he is, or belongs to
    int filter = 0;
    std::optional<umessage_result> result = {};  // none while it is under way
};

// A message on its way, in one of three lives:
// - Everybody is here (neither chan_id nor is_background): the request delivers it in turns, and then answers
//   (deliver_and_answer). What other servers bring goes this way too.
// - Somebody may take time, on another server or behind a gateway (chan_id): the request is parked, and each answer
//   wakes it (take_answer). If its sender leaves, his own copy is kept all the same (end_without_answer).
// - Nobody waits for it (is_background): end_background sees to its end.
struct send_run {
    umessage_parameters request;
    recipient_list recipients;
    send_done done;
    std::string language = lang_current();
    std::deque<send_target> targets = {};  // up to 10,000, which growing must not move
    size_t next_target = 0;
    int chan_id = 0;             // of the request that is parked for the answers of other servers, while it is
    bool is_background = false;  // it waits for those answers without a request
    int unanswered = 0;          // how many of them are still to come
    bool is_held = false;        // until one of them has come
    std::shared_ptr<const sent_mark> mark = {};  // while it is under way

    bool awaits_answers() const { return chan_id || is_background; }

    bool has_served_all() const { return next_target == targets.size(); }
};

std::set<std::shared_ptr<send_run>> under_way;  // those that a shutdown must finish

bool wants_no_own_copy(const umessage_parameters& request, const umsg_recipient& member) {
    return member.hid == request.from_hid && member.uid == request.from_uid && member.hid == host_id() &&
           user_value_true(member.uid, "ugroup_no_self_messages");
}

// Who is named himself comes first, so that no group's filter keeps the message from him.
void find_targets(send_run& run) {
    const auto is_our_group = [](const umsg_recipient& who) { return who.group > 0 && who.hid == host_id(); };
    recipient_list served;
    for (size_t n = 0; n < run.recipients.size(); n++) {
        const umsg_recipient& who = run.recipients[n];
        if (is_our_group(who)) continue;
        served.push_back(who);
        run.targets.push_back({who, n, who.group > 0 ? who.group - 1 : run.request.to_filter});
    }
    for (size_t n = 0; n < run.recipients.size(); n++) {
        const umsg_recipient& group = run.recipients[n];
        if (!is_our_group(group)) continue;
        const size_t before = served.size();
        if (!ugroup_add_recipients(group.uid, served, ugroup_max_members)) {
            served.resize(before);
            const std::string reason =
                lang_stringf("The user group is too large. Maximum allowed is %d", int(ugroup_max_members));
            run.targets.push_back({group, n, 0, failure(reason)});
        }
        for (const umsg_recipient& member : std::span(served).subspan(before))
            if (!wants_no_own_copy(run.request, member)) run.targets.push_back({member, n, group.group - 1});
    }
}

void address_to(umessage_parameters& request, const send_target& target) {
    request.to_hid = target.who.hid;
    request.to_uid = target.who.uid;
    request.address = target.who.uid == outside_uid ? target.who.display : "";
    request.is_ugroup = target.who.group > 0;
    request.to_filter = target.filter;
}

bool becomes_mail(const send_target& target, int from_uid) {
    return target.who.uid == outside_uid && !target.result && !gateway_for(from_uid, target.who.display) &&
           !user_find_login(target.who.display);
}

// All or none: who sends again what has reached half of a list would bring it to that half twice.
void check_room_for_mails(send_run& run) {
    const auto mails = std::ranges::count_if(
        run.targets, [&](const send_target& each) { return becomes_mail(each, run.request.from_uid); });
    if (mails == 0) return;
    refusal why = umsg_check_room(run.request, mails);
    const Uinf* sender = uinfo_find(run.request.from_hid, run.request.from_uid);
    if (!why && uinfo_is_local(sender) && uinfo_is_guest(sender)) why = user_guest_mail_check(*sender, int(mails));
    if (why) run.targets = {{run.recipients[0], 0, 0, failure(*why)}};
}

// The copies of one message may take a quarter of the room that is left. All or none here too.
void check_room_for_copies(send_run& run) {
    const auto is_stored = [](const send_target& each) { return each.who.hid == host_id() && each.who.uid > 0; };
    const auto copies = std::ranges::count_if(run.targets, is_stored);
    if (copies < 2) return;
    int64_t bytes = std::ssize(umsg_encode({umsg_contents(run.request), umsg_details(run.request)}));
    if (!umsg_files_are_shared())
        for (const umessage_attachment& each : run.request.attachments) bytes += disk_use_of(std::ssize(each.data));
    if (!kalto_disk_space_ok_to_add(4 * copies * bytes))
        run.targets = {{run.recipients[0], 0, 0,
                        failure(lang_get("Server free disk space is too low for this message. Try again later."))}};
}

umessage_result queue_for_host(const umessage_parameters& request) {
    return remote_send_messagef_background(request)
               ? umessage_result{delivery::offline, delivery_text(delivery::offline)}
               : failure(lang_get("The message could not be queued for the other server"));
}

size_t bytes_of_files(const umessage_parameters& request) {
    size_t bytes = 0;
    for (const umessage_attachment& each : request.attachments) bytes += each.data.size();
    return bytes;
}

void take_host_answer(const std::shared_ptr<send_run>& run, const web_result& result);

// One with files is not queued while somebody waits: it is asked as soon as another answer has come (must_wait).
std::optional<umessage_result> deliver_elsewhere(const std::shared_ptr<send_run>& run, int delivery_id) {
    const bool has_no_place = run->request.attachments.empty() && run->unanswered >= max_hosts_asked;
    // Nobody's next reminder is sent before this one's answer has come.
    const bool would_hold_up_others = run->is_background && hosts_must_tell_is_stuck(run->request.to_hid);
    if (!run->awaits_answers() || has_no_place || would_hold_up_others) return queue_for_host(run->request);
    run->unanswered++;
    msg_host_ask(run->request, run->chan_id, delivery_id,
                 [run](const web_result& result) { take_host_answer(run, result); });
    return std::nullopt;
}

// Nothing when the result comes later.
std::optional<umessage_result> deliver_one(const std::shared_ptr<send_run>& run, int delivery_id) {
    const umessage_parameters& request = run->request;
    if (request.to_hid != host_id()) return deliver_elsewhere(run, delivery_id);
    if (request.to_uid != outside_uid || request.from_hid != host_id()) return local_send_messagef(request);
    const message_gateway* gateway = gateway_for(request.from_uid, request.address);
    return gateway ? gateway->send(request, run->chan_id, delivery_id) : local_send_messagef(request);
}

bool is_member_of_ours(const send_run& run, const send_target& target) {
    const umsg_recipient& to = run.recipients[target.addressed];
    return to.group > 0 && to.hid == host_id() && target.who.group == 0;
}

// He has deleted his account. His server says so in its own language, but always with his ids at the end.
bool is_gone(const send_target& target) {
    return target.who.group == 0 && !*target.result &&
           str_trim(target.result->text).ends_with(str_format("(%d:%d)", target.who.hid, target.who.uid));
}

// Why one target got nothing. Of a user group whose members the sender may not view, it names none.
std::string failure_line(const send_run& run, const send_target& missed) {
    const umsg_recipient& to = run.recipients[missed.addressed];
    if (is_member_of_ours(run, missed) && !ugroup_can_view_members(to.uid, run.request.from_hid, run.request.from_uid))
        return lang_stringf("%s: not all members could be reached", ugroup_display(to.uid).c_str());
    const std::string reason(str_trim(missed.result->text));
    return run.targets.size() == 1 ? reason : missed.who.display + ": " + reason;
}

send_outcome outcome_of(const send_run& run) {
    std::vector<bool> reached(run.recipients.size());
    std::vector<std::string> failures;
    const umessage_result *success = nullptr, *filtered = nullptr;
    for (const send_target& each : run.targets) {
        const umessage_result& result = *each.result;
        if (has_arrived(result)) reached[each.addressed] = true;
        if (has_arrived(result) && (!success || result.code == delivery::online)) success = &result;
        if (result.code == delivery::not_in_state) filtered = &result;
        if ((result && result.code != delivery::partial) || (is_gone(each) && is_member_of_ours(run, each))) continue;
        std::string line = failure_line(run, each);
        if (failures.empty() || failures.back() != line) failures.push_back(std::move(line));
    }

    send_outcome outcome;
    for (size_t n = 0; n < reached.size(); n++)
        (reached[n] ? outcome.reached : outcome.missed).push_back(run.recipients[n]);
    if (!failures.empty()) {
        outcome.code = success ? delivery::partial : delivery::failed;
        outcome.text = str_join(failures, "\n");
    } else if (const umessage_result* told = success ? success : filtered) {
        outcome.code = told->code;
        outcome.text = told->text;
    } else {
        outcome.text = lang_get("Nobody in the user group receives its messages");
    }
    return outcome;
}

// Servers tell only their master when an account of theirs is deleted. So memberships and friendships end with this
// answer: he may be back with the same names, and would be one of two.
void forget_gone(const send_run& run) {
    std::map<int, std::set<user_id>> gone;  // by user group
    for (const send_target& each : run.targets) {
        if (!is_gone(each)) continue;
        if (is_member_of_ours(run, each)) gone[run.recipients[each.addressed].uid].emplace(each.who.hid, each.who.uid);
        if (each.who.hid != host_id()) loggedin_tell_friend_deleted(each.who.hid, each.who.uid);
    }
    for (auto& [ugid, users] : gone) ugroup_forget_users(ugid, std::move(users));
}

// ---- How much may be under way for those who wait for it

// Each send holds its files, and mostly the sender's connection, until everybody has his copy.
constexpr int max_sends_of_user = 10;
constexpr size_t max_bytes_of_address = 64 * 1024 * 1024;  // since one person may have many accounts
constexpr size_t min_counted_bytes = 256 * 1024;           // for the connection, one of max_chans

struct awaited_send {
    std::weak_ptr<send_run> run;
    user_id sender;
    std::string address;
    size_t bytes;
};
std::vector<awaited_send> awaited_sends;

bool has_room_for_send(user_id sender, std::string_view address) {
    std::erase_if(awaited_sends, [](const awaited_send& each) { return each.run.expired(); });
    int sends = 0;
    size_t bytes = 0;
    for (const awaited_send& each : awaited_sends) {
        if (each.sender == sender) sends++;
        if (each.address == address) bytes += each.bytes;
    }
    return sends < max_sends_of_user && bytes < max_bytes_of_address;
}

void count_send(const std::shared_ptr<send_run>& run, user_id sender, std::string address) {
    const size_t bytes =
        run->request.text.size() + run->targets.size() * sizeof(send_target) + bytes_of_files(run->request);
    awaited_sends.push_back({run, sender, std::move(address), std::max(bytes, min_counted_bytes)});
}

// ---- The end

constexpr size_t max_remembered_bytes = 10'000;  // of the reasons why some members of a group have nothing

void remember(send_run& run, send_outcome outcome) {
    const std::shared_ptr<const sent_mark> mark = std::exchange(run.mark, nullptr);
    if (!mark || outcome.reached.empty()) return;
    outcome.text = utf8_cut(outcome.text, max_remembered_bytes);
    outcome.is_repeated = true;
    sent_remember(*mark, [done = run.done, outcome = std::move(outcome)](chan&) { done({}, outcome); });
}

void finish(send_run& run) {
    forget_gone(run);
    const send_outcome outcome = outcome_of(run);
    run.done(run.request, outcome);
    remember(run, outcome);
}

bool is_complete(const send_run& run) {
    return std::ranges::all_of(run.targets, [](const send_target& each) { return each.result.has_value(); });
}

constexpr int every_target = -1;  // for whom the time-out answers

void take_answer(chan& c, const std::shared_ptr<send_run>& run, const wait_answer& answer) {
    // The time-out is for other servers: a long send here takes as long as it takes.
    const bool is_early = answer.arg == every_target && !run->has_served_all();
    for (int n = 0; send_target & each : run->targets)
        if ((answer.arg == n++ || answer.arg == every_target) && !each.result && !is_early)
            each.result = msg_host_result(answer);
    if (is_early || !is_complete(*run))
        return wait_park_again(c, ini_get_time(setting::remote_server_timeout), every_target,
                               [&c, run](const wait_answer& next) { take_answer(c, run, next); });
    run->chan_id = 0;
    finish(*run);
}

void await_answers(chan& c, const std::shared_ptr<send_run>& run) {
    wait_park(c, ini_get_time(setting::remote_server_timeout), every_target, "",
              [&c, run](const wait_answer& answer) { take_answer(c, run, answer); });
}

bool may_take_time(const send_target& target, int from_uid) {
    if (target.who.hid != host_id()) return true;
    const message_gateway* gateway =
        target.who.uid == outside_uid ? gateway_for(from_uid, target.who.display) : nullptr;
    return gateway && gateway->may_take_time;
}

std::shared_ptr<send_run> begin_run(umessage_parameters request, std::span<const umsg_recipient> recipients,
                                    send_done done) {
    const auto run = std::make_shared<send_run>(
        send_run{std::move(request), recipient_list(recipients.begin(), recipients.end()), std::move(done)});
    find_targets(*run);
    check_room_for_mails(*run);
    check_room_for_copies(*run);
    return run;
}

bool must_wait(const send_run& run) {
    if (!run.awaits_answers() || run.unanswered == 0 || run.request.attachments.empty() ||
        run.targets[run.next_target].who.hid == host_id())
        return false;
    return run.unanswered >= max_hosts_asked || (run.unanswered + 1) * bytes_of_files(run.request) > max_bytes_asked;
}

// False when every target has been served or asked, or when it is held.
bool deliver_some(const std::shared_ptr<send_run>& run, const turn& time) {
    const lang_scope language(run->language);
    umsg_deliver_log_only1(true, run->next_target > 0);
    run->is_held = false;
    while (!run->has_served_all()) {
        run->is_held = must_wait(*run);
        if (run->is_held) break;
        const int n = int(run->next_target++);
        send_target& target = run->targets[n];
        if (target.result) continue;
        address_to(run->request, target);
        if (std::optional<umessage_result> result = deliver_one(run, n)) target.result = std::move(result);
        if (time.is_over()) break;
    }
    umsg_deliver_log_only1(false);
    if (run->has_served_all() && !run->is_background)
        under_way.erase(run);
    else
        under_way.insert(run);
    return !run->has_served_all() && !run->is_held;
}

// With nobody left to answer, `done` will not run. The sender is to find the message among those that he has sent, or
// he would send it again.
void end_without_answer(send_run& run) {
    run.chan_id = 0;
    const bool keeps_copies = run.request.from_hid == host_id();
    if (!keeps_copies && !run.mark) return;
    for (send_target& each : run.targets)
        if (!each.result) each.result = umessage_result{delivery::offline};
    const send_outcome outcome = outcome_of(run);
    if (keeps_copies && !outcome.reached.empty() && !umsg_keep_sent_copy(run.request, outcome.reached))
        wmsg("User %d has no copy of a message that he has sent\n", run.request.from_uid);
    remember(run, outcome);
}

void deliver_and_answer(chan& c, const std::shared_ptr<send_run>& run) {
    const auto work = [run, asker = wait_ticket_for(c.id)](const turn& time) {
        const bool is_parked = run->next_target > 0;
        if (deliver_some(run, time)) return true;
        if (is_parked && !wait_ticket_holder(asker)) end_without_answer(*run);
        return false;
    };
    cmd_change_in_turns(c, work, [run] { finish(*run); });
}

// With or without a parked request: `done` is called when the last result is there.
void end_background(const std::shared_ptr<send_run>& run) {
    if (!run->is_background || !run->has_served_all() || !is_complete(*run)) return;
    run->is_background = false;
    under_way.erase(run);
    const lang_scope language(run->language);
    finish(*run);
}

bool has_asker(const send_run& run) {
    return run.chan_id && wait_ticket_holder(wait_ticket_for(run.chan_id));
}

// The connection of the parked request has closed.
void end_unheard(send_run& run) {
    if (run.chan_id && !has_asker(run) && run.has_served_all() && run.unanswered == 0) end_without_answer(run);
}

bool send_turn(const std::shared_ptr<send_run>& run, const turn& time) {
    if (deliver_some(run, time)) return true;
    if (run->is_held) return false;  // the next answer goes on
    end_background(run);
    if (!run->chan_id) return false;  // the last answer has come at once
    end_unheard(*run);
    if (has_asker(*run) && is_complete(*run)) wait_command_results(run->chan_id, every_target, false, false, "");
    return false;
}

void send_in_turns(const std::shared_ptr<send_run>& run) {
    turns_begin([run](const turn& time) { return send_turn(run, time); });
}

// With nobody there to try again, it is queued for a server that does not answer.
umessage_result background_result(const send_run& run, const send_target& target, const web_result& result) {
    if (result.ok && hosts_is_answer(result.text))
        return msg_host_result({.ok = true, .final = true, .arg = 0, .text = std::string(result.text)});
    umessage_parameters request = run.request;
    address_to(request, target);
    umessage_result queued = queue_for_host(request);
    hosts_must_tell_unanswered(request.to_hid);
    return queued;
}

void take_host_answer(const std::shared_ptr<send_run>& run, const web_result& result) {
    run->unanswered--;
    if (has_asker(*run)) {
        wait_command_results(run->chan_id, result.arg, result.ok, result.final, result.text);
    } else if (run->chan_id) {  // what has failed he will try again
        const lang_scope language(run->language);
        run->targets[result.arg].result = msg_host_result(
            {.ok = result.ok, .final = result.final, .arg = result.arg, .text = std::string(result.text)});
        end_unheard(*run);
    } else if (run->is_background) {  // else its time is over, and he knows
        run->targets[result.arg].result = background_result(*run, run->targets[result.arg], result);
        end_background(run);
    }
    if (std::exchange(run->is_held, false)) send_in_turns(run);
}

// ---- From another server

// Members of a group who live on yet other servers are not waited for: the sender's server would give up first.
void cmd_remote_send_message(chan& c) {
    umessage_parameters request = msg_host_request();
    const umsg_recipient to{request.is_ugroup ? request.to_filter + 1 : 0, host_id(), request.to_uid, ""};
    refusal why = msg_host_check(request, to);
    if (!why) why = cmd_parse_incoming_attachments(request);
    if (why) return msg_host_answer(delivery::failed, *why);
    msg_host_name_member(request);
    const auto answer = [](const auto&, const send_outcome& outcome) { msg_host_answer(outcome.code, outcome.text); };
    deliver_and_answer(c, begin_run(std::move(request), {&to, 1}, answer));
}

const host_command_table host_commands{
    {msg_host_command, cmd_remote_send_message},
};

}  // namespace

umessage_result local_send_messagef(const umessage_parameters& request) {
    const int filter = request.to_filter;
    if (filter != 0 && !ugroup_state_filter_match(user_state_get(request.to_hid, request.to_uid), filter))
        return {delivery::not_in_state,
                lang_stringf("Not sending - user is not in that state (%s)", ugroup_filter(filter).c_str())};
    umessage_result result = umessage_addf5(request);
    if (result) result.text = delivery_text(result.code);
    return result;
}

void cmd_deliver_messages(chan& c, umessage_parameters request, std::span<const umsg_recipient> recipients,
                          send_done done) {
    const user_id sender{request.from_hid, request.from_uid};
    std::string address = pass_fail_address(c);
    if (!has_room_for_send(sender, address))
        return done(request, {.text = lang_get("Your earlier messages are still being sent. Try again later"),
                              .missed = {recipients.begin(), recipients.end()}});

    const std::shared_ptr<send_run> run = begin_run(std::move(request), recipients, std::move(done));
    run->mark = sent_begin();
    count_send(run, sender, std::move(address));
    const auto is_slow = [&](const send_target& each) { return may_take_time(each, run->request.from_uid); };
    if (std::ranges::none_of(run->targets, is_slow)) return deliver_and_answer(c, run);

    run->chan_id = c.id;
    await_answers(c, run);  // before anybody is asked, since an answer may come at once
    send_in_turns(run);
}

void umsg_deliver_in_background(umessage_parameters request, std::span<const umsg_recipient> recipients,
                                send_done done) {
    const std::shared_ptr<send_run> run = begin_run(std::move(request), recipients, std::move(done));
    run->is_background = true;
    send_in_turns(run);
}

void umsg_finish_sends() {
    for (const std::shared_ptr<send_run>& run : std::exchange(under_way, {})) {
        const bool is_background = std::exchange(run->is_background, false);
        run->chan_id = 0;  // what is left for other servers is queued
        deliver_some(run, turn());
        if (!is_background) {
            end_without_answer(*run);
            continue;
        }
        for (send_target& each : run->targets)
            if (!each.result) each.result = failure(lang_get("No reply from remote server"));
        run->is_background = true;
        end_background(run);
    }
    under_way.clear();
}

message_gateway_table::message_gateway_table(std::initializer_list<message_gateway> rows) {
    gateways().insert(gateways().end(), rows);
}

void cmd_send_icq_message_cb(int chan_id, int delivery_id, bool success, std::string_view text) {
    wait_command_results(chan_id, delivery_id, success, true, (success ? "1 " : "") + std::string(text));
}

umessage_result umsg_keep_sent_copy(umessage_parameters request, std::span<const umsg_recipient> recipients) {
    umsg_set_recipients(request, recipients);
    request.type = umsg_type::sent;
    request.to_hid = request.from_hid;
    request.to_uid = request.from_uid;
    request.is_ugroup = false;
    request.is_read = true;
    if (!user_value_true(request.from_uid, "sent_attachments")) request.attachments.clear();
    return umessage_addf5(request);
}

/*
 * Carries messages between users here and ICQ. An outgoing message is sent at once and then waits
 * in pending_sends until the protocol reports its result or the deadline passes; either way it is
 * answered once. An incoming message is delivered at once when its sender has a name, from the
 * contacts or the cache; otherwise it waits in pending_messages while the server is asked for one.
 * The timers in icqm.cpp end both kinds of waiting.
 */
#include "gateways/icqm_messages.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "base/lib_time.h"
#include "base/refusal.h"
#include "gateways/gateway_delivery.h"
#include "gateways/icqm.h"
#include "messages/msg_send.h"
#include "web/cmd.h"
#include "web/lang.h"

namespace {

constexpr int result_wait_s = 10;
constexpr int name_wait_s = 5;
constexpr size_t most_pending_messages = 1000;  // more come with their sender's number
constexpr size_t max_cached_names = 20;
constexpr time_t oldest_believed_s = 500 * 24 * 60 * 60;

// ---- Going out

struct icqm_pending_send {
    // The text is kept so that a notice of failure can quote it. The request is a ticket and no
    // pointer, since the request may be gone before the result comes.
    int uid, number;
    std::string text;
    icq_message_key key;
    wait_ticket request;
    int delivery_id;
    time_t deadline;
};

std::deque<icqm_pending_send> pending_sends;  // oldest first

// The notice is delivered as a message from the contact himself, so it shows up in the
// conversation that it concerns.
void tell_of_failure(const icqm_pending_send& send, const std::string& why) {
    const std::string address = icqm_create_email(send.number), name = gateway_friend_name(send.uid, address);
    const umessage_result result = gateway_deliver(send.uid, {.name = name.empty() ? address : name,
                                                              .address = address,
                                                              .text = gateway_failure_notice(address, why, send.text),
                                                              .time = time_now()});
    if (!result) imsg("User %d could not be told of a lost ICQ message: %s\n", send.uid, result.text.c_str());
}

// The request goes on from here, and may do anything: so the send has left the list. Where none waits, the message has
// counted as sent.
void answer(const icqm_pending_send& send, bool delivered, const char* phrase) {
    const bool is_awaited = wait_ticket_holder(send.request);
    std::string text;
    {
        // The scope ends before the request is resumed below, so that his language does not stay
        // in force for whatever that does.
        const lang_scope his_language(gateway_language_of(send.uid));
        text = lang_get(phrase);
        // With nobody waiting, only a failure needs telling.
        if (!is_awaited && !delivered) tell_of_failure(send, text);
    }
    if (is_awaited) cmd_send_icq_message_cb(send.request.chan_id, send.delivery_id, delivered, text);
}

// An empty refusal means that the message may go. The gateway is asked about first because
// icqm_find_user also gives null while it is off, and the user would wrongly be told to set up his
// account. The session may be used only after the check for a connection.
refusal send_check(const icqm_user* user, const umessage_parameters& request) {
    if (!icqm_running()) return lang_get("ICQ Not enabled");
    if (!user) return lang_get("You have not set up your icq account and password in your preferences");
    if (user->password_wrong)
        return lang_get("You have not been successfully connected to icq since your password was wrong");
    if (!icqm_is_connected(*user))
        return lang_get("You have not been successfully connected to icq yet. Try again in a few minutes");
    if (!request.attachments.empty()) return lang_get("ICQ messages with attachments are not currently supported");
    return {};
}

// ---- Coming in

struct cached_name {
    uint32_t number;
    std::string name;
};

struct icqm_pending_message {
    time_t arrival;
    int uid;
    uint32_t sender;
    std::string text;
    time_t time;
};

std::vector<cached_name> icq_user_cache;             // one that is used moves to the front
std::vector<icqm_pending_message> pending_messages;  // oldest first

std::string* icqm_lookup_user_cache(uint32_t number) {
    const auto found = std::ranges::find(icq_user_cache, number, &cached_name::number);
    if (found == icq_user_cache.end()) return nullptr;
    // Moves the entry to the front and shifts those before it by one: with C found, A B C becomes
    // C A B. The least recently used name thus drifts to the back, where icqm_info_reply removes
    // it.
    std::rotate(icq_user_cache.begin(), found, found + 1);
    return &icq_user_cache.front().name;
}

// The name that the user gave the contact himself goes before the cached one. The pointer leads
// into the contacts or the cache, so use it before either changes.
const std::string* sender_name(int uid, uint32_t sender) {
    const icqm_user* user = icqm_find_user(uid);
    return user && user->contacts.contains(sender) ? &user->contacts.at(sender).display
                                                   : icqm_lookup_user_cache(sender);
}

void icqm_incoming_message(const icqm_pending_message& message, const std::string* name) {
    const lang_scope his_language(gateway_language_of(message.uid));
    const time_t now = time_now();
    // A time in the future, or more than 500 days back, is replaced by the present. That also
    // covers the 0 of a stored message without a date.
    const umessage_result result = gateway_deliver(
        message.uid, {.name = name ? *name : lang_stringf("icq number %d", int(message.sender)),
                      .address = icqm_create_email(message.sender),
                      .text = message.text,
                      .time = message.time > now || message.time < now - oldest_believed_s ? now : message.time});
    if (!result) imsg("An ICQ message to user %d was not delivered: %s\n", message.uid, result.text.c_str());
}

// Those whose sender has a name by now, and those that arrived before that time.
void deliver_pending(time_t arrived_before) {
    // The list is moved out first, so those that must go on waiting can be put back during the
    // loop, in their old order.
    for (icqm_pending_message& each : std::exchange(pending_messages, {})) {
        const std::string* name = sender_name(each.uid, each.sender);
        if (name || each.arrival < arrived_before)
            icqm_incoming_message(each, name);
        else
            pending_messages.push_back(std::move(each));
    }
}

}  // namespace

umessage_result icqm_send_message(int uid, int number, const umessage_parameters& request, int chan_id,
                                  int delivery_id) {
    imsg("icqm_send_message(%d,%d)\n", uid, number);
    const icqm_user* user = icqm_find_user(uid);
    if (refusal why = send_check(user, request)) return {.text = std::move(*why)};
    // send_check has made sure that there is a user with a connected session.
    const icq_send_result sent = icq_send_icq_message(*user->session, number, request.text);
    if (sent.error) return {.text = sent.error};
    // Noted only after a successful send, because the result is matched by the key that the send
    // returns.
    pending_sends.push_back(
        {uid, number, request.text, sent.key, wait_ticket_for(chan_id), delivery_id, time_now() + result_wait_s});
    // This answer is provisional; the real result reaches the waiting request through answer().
    return {delivery::online, lang_stringf("Message sent to %s user", "icq")};
}

// ---- Callbacks

void icqm_notify_message_result(icq_session& session, bool delivered, icq_message_key key) {
    imsg("icq_notify_message_result(%u,%d,%u,%d)\n", session.number, delivered, key.client, int(key.sequence));
    // Both the user and the key must match, as sessions number their packets separately. A result
    // that comes after the timeout finds nothing and is ignored.
    const auto found = std::ranges::find_if(
        pending_sends, [&](const icqm_pending_send& each) { return each.uid == session.owner && each.key == key; });
    if (found == pending_sends.end()) return;
    const icqm_pending_send send = *found;
    pending_sends.erase(found);
    // A key with client 0 was confirmed by the login server, any other by the recipient's own
    // client. The phrases are only marked here; answer() translates them into the user's language.
    answer(send, delivered,
           !delivered   ? lang_mark("Failed to deliver ICQ message")
           : key.client ? lang_mark("Successfully delivered ICQ message to ICQ client")
                        : lang_mark("Successfully delivered ICQ message to ICQ server"));
}

void icqm_notify_message(icq_session& session, uint32_t sender, const std::string& text, time_t time) {
    imsg("icq_notify_message(to=%u from=%u)\n", session.number, sender);
    if (text.empty()) return;
    icqm_pending_message message{time_now(), session.owner, sender, text, time};
    const std::string* name = sender_name(session.owner, sender);
    const bool may_wait = icqm_running() && pending_messages.size() < most_pending_messages;  // else no timer ends it
    if (name || !may_wait) return icqm_incoming_message(message, name);
    // The reply comes to icqm_info_reply. If there is none, the message goes out under the
    // sender's number once its time is up.
    icq_info_req(session, sender);
    pending_messages.push_back(std::move(message));
}

void icqm_info_reply(const icq_user_info& info) {
    const bool has_both = !info.first_name.empty() && !info.last_name.empty();
    // The full name counts only when both parts are there; with one missing the nickname is used.
    // If that is empty too, the waiting messages are left to the timer.
    const std::string name = has_both ? info.first_name + " " + info.last_name : info.nickname;
    if (name.empty()) return;
    if (std::string* known = icqm_lookup_user_cache(info.number)) {
        *known = name;
        return;
    }
    if (icq_user_cache.size() == max_cached_names) icq_user_cache.pop_back();
    // A new name enters at the back. If a message is waiting for it, the lookup during the
    // delivery below moves it to the front.
    icq_user_cache.push_back({info.number, name});
    icqm_pending_message_process();
}

// ---- Timers, and the end

void icqm_pending_sends_expire() {
    // Every send waits the same 10 seconds, so the front one is due first and the loop can stop at
    // the first that is not. The front is read afresh each round because answer() may change the
    // list.
    while (!pending_sends.empty() && pending_sends.front().deadline <= time_now()) {
        const icqm_pending_send send = pending_sends.front();
        pending_sends.pop_front();
        imsg("timeout on ICQ message from user-id %d\n", send.uid);
        answer(send, false,
               send.key.client ? lang_mark("No response from remote ICQ client")
                               : lang_mark("No response from ICQ server"));
    }
}

void icqm_pending_message_process() {
    // The comparison is strict and in whole seconds: a message that arrived at second 100 goes out
    // without a name from second 106 on.
    deliver_pending(time_now() - name_wait_s);
}

void icqm_lookup_cache_clear() {
    icq_user_cache.clear();
}

void icqm_messages_free() {
    // One second ahead, so that messages which arrived in this very second are delivered too. The
    // cache must still be filled here, since it supplies names; sends that are still open are
    // dropped without an answer.
    deliver_pending(time_now() + 1);
    pending_sends.clear();
    icqm_lookup_cache_clear();
}

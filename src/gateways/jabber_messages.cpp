#include "gateways/jabber_messages.h"

#include <algorithm>
#include <list>
#include <unordered_map>
#include <utility>

#include "base/lib_mail.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/refusal.h"
#include "base/safe.h"
#include "core/ini.h"
#include "gateways/gateway_delivery.h"
#include "gateways/jabber_contacts.h"
#include "gateways/jabber_register.h"
#include "gateways/jabber_stanza.h"
#include "gateways/jabber_transports.h"
#include "web/lang.h"

namespace {

constexpr int name_wait_s = 5;
constexpr int most_delayed = 100;             // for one user, whose gateway may send from ever new addresses
constexpr size_t most_delayed_bytes = 65536;  // of one message
constexpr int name_buckets = 1000;
constexpr size_t names_per_bucket = 10, max_name_bytes = 200;
constexpr std::string_view pointless_notice = "Sending message failed, user is not connected.";

// ---- The names of strangers, by their full Jabber address. An empty one says that asking again is no use.

struct display_name {
    std::string address, name;
};

std::unordered_map<int, std::vector<display_name>> display_name_cache;  // in a bucket, the last used first

std::string* jabber_display_name_cache_lookup(std::string_view address) {
    std::vector<display_name>& bucket = display_name_cache[str_hash(address, name_buckets)];
    const auto found = std::ranges::find(bucket, address, &display_name::address);
    if (found == bucket.end()) return nullptr;
    std::rotate(bucket.begin(), found, found + 1);
    return &bucket.front().name;
}

void jabber_display_name_cache_set(const std::string& address, std::string_view name) {
    name = utf8_cut(name, max_name_bytes);
    if (std::string* known = jabber_display_name_cache_lookup(address)) {
        if (!name.empty()) *known = name;
        return;
    }
    std::vector<display_name>& bucket = display_name_cache[str_hash(address, name_buckets)];
    if (bucket.size() == names_per_bucket) bucket.pop_back();
    bucket.insert(bucket.begin(), {address, std::string(name)});
}

// ---- Messages that wait for a name

struct delayed_message {
    int uid;
    xml_element stanza;
};
struct delayed_sender {
    time_t deadline;
    std::string address;
    std::vector<delayed_message> messages;
};

std::list<delayed_sender> delayed_senders;  // oldest first
text_map<std::list<delayed_sender>::iterator> delayed_by_address;
std::unordered_map<int, int> delayed_count;  // by uid

// With the name in the cache, none of his messages is delayed again.
void jabber_lookup_user_name_cb(const std::string& address, std::string_view name) {
    jabber_display_name_cache_set(address, name);
    const auto known = delayed_by_address.find(address);
    if (known == delayed_by_address.end()) return;
    const delayed_sender sender = std::move(*known->second);
    delayed_senders.erase(known->second);
    delayed_by_address.erase(known);
    for (const delayed_message& each : sender.messages) {
        if (--delayed_count[each.uid] == 0) delayed_count.erase(each.uid);
        jabber_server_message(each.stanza, stanza_origin::peer);
    }
}

void give_up_oldest() {
    jabber_lookup_user_name_cb(std::string(delayed_senders.front().address), "");
}

void ask_for_name(const transport_user& entry, const std::string& address) {
    jabber_server_send(entry.domain, {"iq",
                                      {{"type", "get"},
                                       {"to", address},
                                       {"from", jabber_username_to_full(entry.user_name)},
                                       {"id", std::string(jabber_id_lookup_name)}},
                                      "",
                                      {{"vCard", {{"xmlns", "vcard-temp"}}}}});
}

// False when he has enough of them, or this one is too large to keep.
bool delayed_message_add(const transport_user& entry, int uid, const xml_element& message) {
    const auto waiting = delayed_count.find(uid);
    if (waiting != delayed_count.end() && waiting->second >= most_delayed) return false;
    if (xml_to_text(message).size() > most_delayed_bytes) return false;
    const std::string& address = xml_attribute(message, "from");
    const auto [known, is_new] = delayed_by_address.try_emplace(address);
    if (is_new) {
        known->second = delayed_senders.insert(delayed_senders.end(), {time_now() + name_wait_s, address, {}});
        ask_for_name(entry, address);
    }
    known->second->messages.push_back({uid, message});
    delayed_count[uid]++;
    return true;
}

// ---- Delivering

// Early versions had only one of the default's two addresses.
bool jabber_reject_from(std::string_view name) {
    constexpr std::string_view separators = " ,\r\n";
    const std::string& value = ini_get(setting::jabber_reject_from);
    std::vector<std::string> rejected = token_split(ini_get_default(setting::jabber_reject_from), separators);
    if (std::ranges::count(rejected, value) == 0) rejected = token_split(value, separators);
    return std::ranges::any_of(rejected, [&](std::string_view each) { return equal_nocase(each, name); });
}

// Nothing while it has still to be asked for.
std::optional<std::string> sender_name(int uid, const std::string& address, const xml_element& message) {
    if (std::string name = gateway_friend_name(uid, address); !name.empty()) return name;
    const std::string* cached = jabber_display_name_cache_lookup(xml_attribute(message, "from"));
    if (!cached && !jabber_is_error(message)) return {};
    return cached && !cached->empty() ? *cached : address;
}

// Today's servers do not send the message back with their error.
std::string failure_notice(int uid, const std::string& address, const xml_element& error, stanza_origin origin) {
    const lang_scope his_language(gateway_language_of(uid));
    const std::string gateway = jabber_from(error).server;
    const std::string why = origin == stanza_origin::unreached
                                ? jabber_unreachable_text(gateway)
                                : lang_stringf("The server at %s gave this error message:", gateway.c_str()) + "\n\n'" +
                                      jabber_error_text(error) + "'";
    return gateway_failure_notice(address, why, xml_child_text(error, "body"));
}

// A refused message goes back. One that is delivered, delayed or of no interest is done with.
refusal jabber_server_message_do(const xml_element& message, stanza_origin origin) {
    transport_user* entry = jabber_entry_addressed(message);
    const int uid = entry ? jabber_user_to_uid(*entry) : 0;
    if (uid == 0) return lang_stringf("There is no user called \"%s\"", xml_attribute(message, "to").c_str());
    const bool is_error = jabber_is_error(message);
    if (is_error && jabber_error_code(message) == jabber_registration_required) {
        imsg("Jabber transport user not registered\n");
        jabber_registration_lost(*entry);
        return {};
    }
    imsg("jabber_incoming_message(%s)\n", entry->user_name.c_str());
    const std::string& body = xml_child_text(message, "body");
    if (jabber_from(message).user.empty() || body == pointless_notice || (body.empty() && !is_error)) return {};

    const std::string address = jabber_sender_address(*entry, message);
    std::optional<std::string> name = sender_name(uid, address, message);
    if (!name) {
        if (delayed_message_add(*entry, uid, message)) return {};
        jabber_lookup_user_name_cb(xml_attribute(message, "from"), "");  // his earlier ones come first
        name = address;
    }
    if (jabber_reject_from(*name) || jabber_reject_from(address))
        return str_format("Sorry, we don't deliver messages from \"%s\"", name->c_str());
    const umessage_result result =
        gateway_deliver(uid, {*name, address, xml_child_text(message, "subject"),
                              is_error ? failure_notice(uid, address, message, origin) : body, time_now()});
    if (!result) return result.text;
    return {};
}

// ---- Going out

refusal send_check(int uid, const transport_user* entry, std::string_view address) {
    const std::string suffix(jabber_suffix_of(address));
    if (!jabber_enabled()) return "Jabber is disabled on this server";
    if (suffix.empty()) return "Must be an @ symbol in recipient name";
    if (!entry) {
        const jabber_transport* gateway = jabber_transport_find_suffix(suffix);
        if (!gateway) return str_format("Transport user %d,%s not found", uid, suffix.c_str() + 1);
        return lang_stringf("You can't send messages to %s users until you have set up your %s preferences.",
                            gateway->name.c_str(), gateway->name.c_str());
    }
    const std::string reason = jabber_transport_user_fail_login_msg(*entry);
    if (!entry->registered)
        return lang_stringf("You have not been successfully connected to %s yet. Reason: %s", entry->name.c_str(),
                            reason.c_str());
    if (entry->status != transport_status::connected)
        return lang_stringf("You are not currently connected to %s. Reason: %s", entry->name.c_str(), reason.c_str());
    if (jabber_contact_address(*entry, address).empty())
        return lang_stringf("Unknown user name (%s)", std::string(address).c_str());
    return {};
}

}  // namespace

// ---- Going out

bool jabber_is_jabber_user(int uid, std::string_view address) {
    const std::string suffix(jabber_suffix_of(lib_extract_email(address)));
    return jabber_enabled() && !suffix.empty() &&
           (jabber_transport_find_suffix(suffix) || jabber_transport_find_uid_by_suffix(uid, suffix));
}

umessage_result jabber_send_message(int uid, std::string_view address, const umessage_parameters& request) {
    const std::string bare = lib_extract_email(address);
    const transport_user* entry = jabber_transport_find_uid_by_suffix(uid, jabber_suffix_of(bare));
    if (refusal why = send_check(uid, entry, bare)) return {.text = std::move(*why)};
    if (!request.attachments.empty())
        return {.text = lang_stringf("Sending attachments to %s is not currently supported", entry->name.c_str())};
    if (!jabber_has_room(entry->domain)) return {.text = jabber_unreachable_text(entry->domain)};

    xml_element message{"message",
                        {{"to", jabber_contact_address(*entry, bare)},
                         {"from", jabber_username_to_full(entry->user_name)},
                         {"type", "chat"}}};
    xml_add(message, "body", request.text);
    if (!request.subject.empty()) xml_add(message, "subject", request.subject);
    jabber_server_send(entry->domain, std::move(message));
    return {delivery::online, lang_stringf("Message sent to %s user", entry->suffix.c_str() + 1)};
}

// ---- Coming in

void jabber_server_message(xml_element message, stanza_origin origin) {
    const refusal why = jabber_server_message_do(message, origin);
    if (!why || jabber_is_error(message)) return;  // two servers must not pass an error to and fro
    const std::string gateway = jabber_from(message).server;
    jabber_server_send(gateway, jabber_error_reply(std::move(message), 0, *why));
}

void jabber_lookup_name_result(const xml_element& iq) {
    const xml_element* card = xml_find(iq, "vCard");
    if (!card) return;
    const std::string& full_name = xml_child_text(*card, "FN");
    jabber_lookup_user_name_cb(xml_attribute(iq, "from"),
                               full_name.empty() ? xml_child_text(*card, "NICKNAME") : full_name);
}

void delayed_messages_expire() {
    while (!delayed_senders.empty() && delayed_senders.front().deadline <= time_now()) give_up_oldest();
}

void jabber_delayed_message_free_all_and_deliver_now() {
    while (!delayed_senders.empty()) give_up_oldest();
}

void jabber_display_name_cache_clear() {
    display_name_cache.clear();
}

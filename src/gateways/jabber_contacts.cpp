#include "gateways/jabber_contacts.h"

#include <algorithm>
#include <utility>

#include "base/emsg.h"
#include "base/lib_mail.h"
#include "base/lib_text.h"
#include "gateways/gateway_delivery.h"
#include "gateways/jabber_names.h"
#include "gateways/jabber_stanza.h"
#include "gateways/jabber_stream.h"
#include "users/friends.h"

namespace {

jabber_contact* jabber_find_contact(transport_user& entry, std::string_view name) {
    const auto found = entry.contact_at.find(jabber_fold(name));
    return found == entry.contact_at.end() ? nullptr : &entry.contacts[found->second];
}

// "" for a friend who is not behind that gateway.
std::string contact_name(const transport_user& entry, const friend_entry& each) {
    if (each.uid != outside_uid) return "";
    std::string name = lib_extract_email(each.address);
    return equal_nocase(jabber_suffix_of(name), entry.suffix) ? name : "";
}

// Saves his friends, if that changes a mark. It may load the entry's contacts anew.
void mark_friends(const transport_user& entry, int mark, const std::function<bool(const std::string&)>& is_meant) {
    const auto needs_it = [&](const friend_entry& each) {
        const std::string name = each.subscribed == mark ? "" : contact_name(entry, each);
        return !name.empty() && is_meant(name);
    };
    const int uid = jabber_user_to_uid(entry);
    const friend_list* friends = user_friends_read2(uid);
    if (!friends || std::ranges::none_of(*friends, needs_it)) return;
    const bool saved = user_friends_change(uid, [&](friend_list& list) {
        for (friend_entry& each : list)
            if (needs_it(each)) each.subscribed = mark;
    });
    if (!saved) wmsg("The subscriptions of user %d at %s could not be noted\n", uid, entry.domain.c_str());
}

void set_me_subscribed_to_them(transport_user& entry, const std::string& address) {
    jabber_contact* contact = jabber_find_contact(entry, address);
    if (contact && !std::exchange(contact->subscribed, true))
        mark_friends(entry, 1,
                     [folded = jabber_fold(address)](const std::string& name) { return jabber_fold(name) == folded; });
}

void jabber_transport_contact_state_change(transport_user& entry, const std::string& address, int state) {
    jabber_transport_user_check_contacts_loaded(entry);
    jabber_contact* contact = jabber_find_contact(entry, address);
    if (!contact) return;
    if (std::exchange(contact->state, state) != state)
        gateway_tell_contact_state(jabber_user_to_uid(entry), contact->name, state,
                                   gateway_is_news(entry.connected_at));
    set_me_subscribed_to_them(entry, address);  // his presence proves it
}

}  // namespace

void jabber_transport_user_load_contacts(transport_user& entry) {
    const std::vector<jabber_contact> old = std::exchange(entry.contacts, {});
    const text_map<size_t> old_at = std::exchange(entry.contact_at, {});
    const friend_list* friends = user_friends_read2(jabber_user_to_uid(entry));
    if (!friends) return;
    for (const friend_entry& each : *friends) {
        const std::string name = contact_name(entry, each);
        if (name.empty()) continue;
        const auto [at, is_new] = entry.contact_at.try_emplace(jabber_fold(name), entry.contacts.size());
        if (is_new) {
            const auto known = old_at.find(at->first);
            entry.contacts.push_back(known == old_at.end() ? jabber_contact{name} : old[known->second]);
        }
        entry.contacts[at->second].subscribed |= each.subscribed != 0;
    }
}

void jabber_transport_user_check_contacts_loaded(transport_user& entry) {
    if (!std::exchange(entry.contacts_loaded, true)) jabber_transport_user_load_contacts(entry);
}

void jabber_transport_contacts_lost(transport_user& entry) {
    for (jabber_contact& contact : entry.contacts)
        if (std::exchange(contact.state, presence_unknown) != presence_unknown)
            gateway_tell_contact_state(jabber_user_to_uid(entry), contact.name, presence_unknown, false);
    entry.contacts_subscribed = false;
}

void jabber_transport_subscribe_contacts_now(const transport_user& entry) {
    if (!entry.registered) return;
    const std::string from = jabber_username_to_full(entry.user_name);
    for (const jabber_contact& contact : entry.contacts) {
        const std::string to = jabber_contact_address(entry, contact.name);
        if (to.empty() || (contact.subscribed && !entry.subscribe_all)) continue;
        dmsg("**** jabber_transport_user_subscribe_presence(%s,%s)\n", from.c_str(), to.c_str());
        jabber_server_send(entry.domain, {"presence", {{"to", to}, {"from", from}, {"type", "subscribe"}}});
    }
}

void jabber_transport_clear_all_friends_subscribed_status(transport_user& entry) {
    for (jabber_contact& contact : entry.contacts) contact.subscribed = false;
    mark_friends(entry, 0, [](const std::string&) { return true; });
}

void jabber_contact_presence(transport_user& entry, xml_element presence) {
    const std::string address = jabber_sender_address(entry, presence), type = xml_attribute(presence, "type");
    if (type == "subscribe")
        jabber_server_send(entry.domain, jabber_reply(std::move(presence), "subscribed"));
    else if (type == "subscribed")
        set_me_subscribed_to_them(entry, address);
    else
        jabber_transport_contact_state_change(entry, address, jabber_presence_pak_to_state(presence));
}

int jabber_presence_pak_to_state(const xml_element& presence) {
    const std::string& show = xml_child_text(presence, "show");
    if (!xml_attribute(presence, "type").empty() || show == "xa") return presence_offline;
    return show == "away" ? presence_idle : presence_online;
}

int jabber_get_state(int uid, std::string_view address) {
    if (!jabber_enabled()) return presence_unknown;
    for (transport_user* entry : jabber_get_transports_for_user(uid))
        if (const jabber_contact* contact = jabber_find_contact(*entry, lib_extract_email(address)))
            return contact->state;
    return presence_unknown;
}

std::string_view jabber_suffix_of(std::string_view address) {
    return address.substr(lib_first_pos_in(address, "@"));
}

std::string jabber_contact_address(const transport_user& entry, std::string_view address) {
    const std::string name(str_until(address, "@"));
    return jabber_user_part_ok(name) ? name + "@" + entry.domain : "";
}

std::string jabber_sender_address(const transport_user& entry, const xml_element& stanza) {
    return jabber_from(stanza).user + entry.suffix;
}

#include "gateways/jabber_register.h"

#include <algorithm>
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "base/safe.h"
#include "gateways/gateway_delivery.h"
#include "gateways/jabber_contacts.h"
#include "gateways/jabber_prefs.h"
#include "gateways/jabber_stanza.h"
#include "users/loggedin_news.h"
#include "users/user_create.h"
#include "users/user_table.h"
#include "web/lang.h"

namespace {

constexpr int unregister_wait_s = 5;
constexpr int logout_wait_s = 8;  // also after a change of the account
constexpr int logout_confirmed_wait_s = 5;
constexpr int reg_request_interval_s = 10;
constexpr int correction_interval_s = 5;
constexpr int first_retry_s = 11, longest_retry_s = 300;
constexpr int answer_wait_s = 60;
constexpr size_t max_failure_bytes = 1000;
constexpr size_t most_accounts = 30;  // of one user, with those whose removal is under way

constexpr const char* id_form = "reg_req";
constexpr const char* id_register = "reg";
constexpr const char* id_unregister = "unreg_request";

bool is_waiting(const transport_user& entry) {
    return entry.wait_end != 0;
}

int jabber_transport_user_get_state(const transport_user& entry) {
    const int uid = jabber_user_to_uid(entry);
    return uid ? user_state_get(host_id(), uid) : presence_unknown;
}

void jabber_transport_send_user_state(transport_user& entry) {
    const int state = jabber_transport_user_get_state(entry);
    if (state != presence_unknown) jabber_transport_user_state_changed(entry, state);
}

void send_state_if_there(transport_user& entry) {
    if (presence_is_there(jabber_transport_user_get_state(entry))) jabber_transport_send_user_state(entry);
}

// ---- The status that the user sees

// The desktop client gets the new number with the text that went with the old one.
void set_status(transport_user& entry, transport_status status) {
    if (status == transport_status::connected) entry.retry_interval_s = 0;
    if (status == transport_status::connecting && entry.status != status) entry.connecting_since = time_now();
    const int uid = jabber_user_to_uid(entry);
    const lang_scope his_language(gateway_language_of(uid));
    user_xmsg_add(
        host_id(), uid, "transport_status",
        str_format("%d %s %s", int(status), entry.suffix.c_str(), jabber_transport_user_fail_login_msg(entry).c_str()));
    entry.status = status;
    if (status == transport_status::connected) entry.failure.reset();
}

void set_disconnected(transport_user& entry, std::string_view why) {
    entry.failure = outside_header_value(utf8_cut(why, max_failure_bytes));  // it becomes part of a pushed line
    set_status(entry, transport_status::not_connected);
    jabber_transport_contacts_lost(entry);
}

void set_failed(transport_user& entry, const xml_element& error, stanza_origin origin) {
    const lang_scope his_language(gateway_language_of(jabber_user_to_uid(entry)));
    set_disconnected(entry, origin == stanza_origin::unreached
                                ? jabber_unreachable_text(entry.domain)
                                : lang_stringf("%s said: %s", entry.domain.c_str(), jabber_error_text(error).c_str()));
}

void jabber_server_user_connected_ok(transport_user& entry) {
    set_status(entry, transport_status::connected);
    entry.connected_at = time_now();
    jabber_transport_user_check_contacts_loaded(entry);
    if (!std::exchange(entry.contacts_subscribed, true)) jabber_transport_subscribe_contacts_now(entry);
}

// ---- Requests

xml_element register_query() {
    return {"query", {{"xmlns", "jabber:iq:register"}}};
}

void jabber_transport_send_reg_request(transport_user& entry) {
    if (entry.password.empty()) return;
    set_status(entry, transport_status::connecting);
    const std::string from = jabber_username_to_full(entry.user_name);
    jabber_server_send(
        entry.domain,
        {"iq", {{"type", "get"}, {"to", entry.domain}, {"from", from}, {"id", id_form}}, "", {register_query()}});
}

void jabber_transport_send_unreg_request(transport_user& entry) {
    set_disconnected(entry, "");
    xml_element query = register_query();
    xml_add(query, "remove", "");
    const std::string from = jabber_username_to_full(entry.user_name);
    jabber_server_send(
        entry.domain,
        {"iq", {{"type", "set"}, {"id", id_unregister}, {"to", entry.domain}, {"from", from}}, "", {query}});
    entry.wait_end = time_now() + unregister_wait_s;
}

void begin_removal(transport_user& entry) {
    entry.removal_pending = true;
    jabber_transport_send_unreg_request(entry);
    jabber_transport_user_save(entry);
}

void send_presence(transport_user& entry, int state) {
    xml_element presence{"presence",
                         {{"from", jabber_username_to_full(entry.user_name)},
                          {"to", entry.domain + "/registered"},
                          {"id", "initial_state_send"}}};
    const bool available = presence_is_there(state);
    if (state == presence_idle) xml_add(presence, "show", "away");
    if (!available) xml_set(presence, "type", "unavailable");
    jabber_server_send(entry.domain, std::move(presence));

    if (std::exchange(entry.available_sent, available) != available) jabber_transport_user_save(entry);
    if (!available) {
        entry.contacts_subscribed = false;
        entry.wait_end = time_now() + logout_wait_s;
        set_disconnected(entry, "");
    } else if (entry.status != transport_status::connected) {
        set_status(entry, transport_status::connecting);
    }
}

// ---- The preference

// Null when another user has that name there.
transport_user* jabber_set_transport_user(std::string_view user_name, const jabber_account& wanted) {
    transport_user* old = jabber_transport_find_user(user_name, wanted.domain);
    if (old && !equal_nocase(old->user_name, user_name)) return nullptr;
    transport_user& entry = old ? *old : jabber_transport_user_add(user_name, wanted.domain);
    entry.name = wanted.name;
    entry.subscribe_all = wanted.subscribe_all;
    // The gateway may have forgotten one whose removal was under way.
    if (old && !entry.removal_pending && equal_nocase(entry.suffix, wanted.suffix) && entry.account == wanted.account &&
        entry.password == wanted.password)
        return &entry;

    entry.suffix = wanted.suffix;
    entry.account = wanted.account;
    entry.password = wanted.password;
    entry.removal_pending = entry.registered = entry.available_sent = false;
    entry.offline_pending = entry.contacts_subscribed = false;
    entry.failure.reset();
    jabber_transport_clear_all_friends_subscribed_status(entry);
    if (old) {
        jabber_transport_send_unreg_request(entry);
        entry.wait_end = time_now() + logout_wait_s;
    }
    jabber_transport_user_save(entry);
    jabber_transport_send_user_state(entry);
    return &entry;
}

// A gateway that does not answer may never have existed.
void forget_oldest_removals(int uid) {
    const std::vector<transport_user*> entries = jabber_get_transports_for_user(uid);
    size_t surplus = entries.size() - std::min(entries.size(), most_accounts);
    for (transport_user* entry : entries) {
        if (surplus == 0) return;
        if (!entry->removal_pending) continue;
        surplus--;
        jabber_transport_user_delete_entry(*entry);
    }
}

// ---- Answers

void set_registered(transport_user& entry) {
    entry.registered = true;
    jabber_transport_user_save(entry);
}

// The form goes back with what it held, such as a key. It is filled in even when it says "registered": the account
// that the gateway knows may be an older one.
void fill_in_form(transport_user& entry, xml_element iq) {
    if (entry.registered) return imsg("ignoring jabber:iq:register since user already registered\n");
    if (iq.children.empty()) return;
    xml_element& query = iq.children[0];
    if (xml_find(query, "registeredxx")) {
        imsg("User %s already registered with %s\n", entry.user_name.c_str(), entry.domain.c_str());
        set_registered(entry);
        return jabber_transport_send_user_state(entry);
    }
    for (const char* field : {"username", "password", "instructions"}) xml_remove(query, field);
    xml_add(query, "username", entry.account);
    xml_add(query, "password", entry.password);
    if (xml_remove(query, "nick")) xml_add(query, "nick", user_display(host_id(), jabber_user_to_uid(entry)));
    xml_set(iq, "id", id_register);
    jabber_server_send(entry.domain, jabber_reply(std::move(iq), "set"));
}

// One failure may bring several errors: the wait grows only with the next attempt.
void retry_later(transport_user& entry) {
    if (is_waiting(entry)) return;
    entry.retry_interval_s = std::clamp(2 * entry.retry_interval_s, first_retry_s, longest_retry_s);
    imsg("*** Will retry jabber transport login in %d seconds\n", entry.retry_interval_s);
    entry.wait_end = time_now() + entry.retry_interval_s;
}

void on_login_error(transport_user& entry, const xml_element& error, stanza_origin origin) {
    set_failed(entry, error, origin);
    if (jabber_error_code(error) == jabber_registration_required) jabber_registration_lost(entry);
    retry_later(entry);
}

void on_silence(transport_user& entry) {
    const lang_scope his_language(gateway_language_of(jabber_user_to_uid(entry)));
    set_disconnected(entry, lang_stringf("%s does not answer", entry.domain.c_str()));
    retry_later(entry);
}

// The gateway says how it has him. One that never agrees with us is not corrected again at every answer.
void on_reported_state(transport_user& entry, int reported) {
    const time_t now = time_now();
    if (reported == presence_offline && is_waiting(entry))
        entry.wait_end = std::max(entry.wait_end, now + logout_confirmed_wait_s);
    if (reported != jabber_transport_user_get_state(entry) && now >= entry.last_correction + correction_interval_s) {
        imsg("Transport user %s out of sync with server (%s) state. Sending state now\n", entry.user_name.c_str(),
             entry.domain.c_str());
        entry.last_correction = now;
        jabber_transport_send_user_state(entry);
    }
    if (presence_is_there(reported)) jabber_server_user_connected_ok(entry);
}

}  // namespace

// ---- From the user's side

void jabber_transport_parse_prefs(int uid) {
    const Uinf* user = uinfo_find(host_id(), uid);
    if (!user) return;
    std::vector<transport_user*> unwanted = jabber_get_transports_for_user(uid);
    for (const jabber_account& wanted : jabber_get_user_prefs(uid))
        std::erase(unwanted, jabber_set_transport_user(uinfo_user(user), wanted));
    for (transport_user* entry : unwanted) begin_removal(*entry);
    forget_oldest_removals(uid);
}

void jabber_transport_user_state_changed(transport_user& entry, int state) {
    if (!jabber_enabled() || entry.removal_pending || is_waiting(entry)) return;
    if (entry.registered) {
        if (!entry.offline_pending) send_presence(entry, state);
    } else if (presence_is_there(state) && time_now() > entry.last_reg_request + reg_request_interval_s) {
        entry.last_reg_request = time_now();
        jabber_transport_send_reg_request(entry);
    } else if (presence_is_there(state) && entry.status != transport_status::connecting) {
        entry.wait_end = entry.last_reg_request + reg_request_interval_s + 1;  // as after a corrected password
    }
}

std::string jabber_transport_user_fail_login_msg(const transport_user& entry) {
    if (entry.status == transport_status::connected) return "";
    return entry.failure.value_or(lang_get("Still trying to connect. Try again in a minute"));
}

// ---- From the gateway's

transport_user* jabber_entry_addressed(const xml_element& stanza) {
    return jabber_transport_find_user(jabber_user_at_restore(jabber_to(stanza).user), jabber_from(stanza).server);
}

void jabber_refuse_unknown_recipient(xml_element stanza) {
    const std::string why = str_format("Recipient (%s) does not exist", jabber_to(stanza).user.c_str());
    jabber_refuse(std::move(stanza), why);
}

void jabber_registration_iq(transport_user& entry, xml_element iq, stanza_origin origin) {
    const std::string id = xml_attribute(iq, "id");
    if (entry.removal_pending) {
        if (id == id_unregister) jabber_transport_user_delete_entry(entry);
    } else if (jabber_is_error(iq)) {
        if (id == id_form || id == id_register) set_failed(entry, iq, origin);
        if (origin == stanza_origin::unreached) retry_later(entry);
    } else if (id == id_form) {
        fill_in_form(entry, std::move(iq));
    } else if (id == id_register) {
        entry.available_sent = true;
        set_registered(entry);
        jabber_server_user_connected_ok(entry);
    }
}

void jabber_gateway_presence(transport_user& entry, xml_element presence, stanza_origin origin) {
    const std::string type = xml_attribute(presence, "type");
    if (type == "error") return on_login_error(entry, presence, origin);
    if (type.empty() || type == "unavailable") return on_reported_state(entry, jabber_presence_pak_to_state(presence));
    if (type == "subscribe") jabber_server_send(entry.domain, jabber_reply(std::move(presence), "subscribed"));
    if (type == "subscribe" || type == "probe") jabber_transport_send_user_state(entry);
}

void jabber_registration_lost(transport_user& entry) {
    entry.registered = false;
    jabber_transport_user_save(entry);
    jabber_transport_send_user_state(entry);
}

// ---- Timers

void jabber_each_user_every_5_seconds() {
    jabber_transport_remove_invalid_entries();
    jabber_transport_users_for_each([now = time_now()](transport_user& entry) {
        // He may have lost the right. And whoever is given a deleted user's name must not get his account with it.
        if (!entry.removal_pending && !jabber_user_allowed(jabber_user_to_uid(entry))) return begin_removal(entry);
        if (entry.status == transport_status::connecting && now >= entry.connecting_since + answer_wait_s)
            on_silence(entry);
        if (!is_waiting(entry) || now < entry.wait_end) return;
        entry.wait_end = 0;
        if (entry.available_sent)
            jabber_transport_send_user_state(entry);  // he may have gone offline meanwhile
        else
            send_state_if_there(entry);
    });
}

void jabber_send_offline_after_restart() {
    imsg("sending offline state to transports for all offline users\n");
    jabber_transport_users_for_each([](transport_user& entry) {
        if (std::exchange(entry.offline_pending, false) && entry.registered)
            jabber_transport_user_state_changed(entry, presence_offline);
    });
}

void jabber_send_online_for_all_users() {
    jabber_transport_users_for_each([](transport_user& entry) {
        if (entry.registered) send_state_if_there(entry);
    });
}

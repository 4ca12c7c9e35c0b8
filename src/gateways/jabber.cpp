#include "gateways/jabber.h"

#include <utility>

#include "base/lib_time.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "gateways/jabber_contacts.h"
#include "gateways/jabber_messages.h"
#include "gateways/jabber_register.h"
#include "gateways/jabber_stanza.h"
#include "gateways/jabber_transports.h"

namespace {

constexpr int pass_interval_s = 5;
constexpr int after_start_s = 4;

struct {
    time_t started = 0, last_pass = 0;
    bool after_start_done = false;
    int minutes = 0;
} timers;

// We offer no services, so only answers are of interest.
void jabber_server_iq(xml_element iq, stanza_origin origin) {
    const bool is_result = xml_attribute(iq, "type") == "result";
    if (!is_result && !jabber_is_error(iq)) return;
    transport_user* entry = jabber_entry_addressed(iq);
    if (!entry)
        jabber_refuse_unknown_recipient(std::move(iq));
    else if (is_result && xml_attribute(iq, "id") == jabber_id_lookup_name)
        jabber_lookup_name_result(iq);
    else if (jabber_from(iq).user.empty())  // a contact must not be able to ask for the password with a form
        jabber_registration_iq(*entry, std::move(iq), origin);
}

void jabber_server_presence(xml_element presence, stanza_origin origin) {
    transport_user* entry = jabber_entry_addressed(presence);
    if (!entry)
        jabber_refuse_unknown_recipient(std::move(presence));
    else if (jabber_from(presence).user.empty())
        jabber_gateway_presence(*entry, std::move(presence), origin);
    else if (!jabber_is_error(presence))
        jabber_contact_presence(*entry, std::move(presence));
}

void handle_stanza(xml_element stanza, stanza_origin origin) {
    if (stanza.name == "iq")
        jabber_server_iq(std::move(stanza), origin);
    else if (stanza.name == "presence")
        jabber_server_presence(std::move(stanza), origin);
    else
        jabber_server_message(std::move(stanza), origin);
}

}  // namespace

// ---- For the shell

void jabber_init() {
    jabber_transports_init();
    jabber_transport_users_load();
    jabber_streams_init(handle_stanza);
}

void jabber_ini_loaded() {
    jabber_transports_init();
}

void jabber_idle() {
    const time_t now = time_now();
    if (timers.started == 0) timers.started = now;
    if (!jabber_enabled()) return;
    if (now >= timers.last_pass + pass_interval_s) {
        timers.last_pass = now;
        jabber_each_user_every_5_seconds();
    }
    if (now > timers.started + after_start_s && !std::exchange(timers.after_start_done, true))
        jabber_send_offline_after_restart();
    delayed_messages_expire();
    jabber_streams_idle();
}

void jabber_every_minute() {
    const int interval = ini_get_time(setting::jabber_resend_status_interval) / 60;
    timers.minutes++;
    if (interval > 0 && timers.minutes % interval == interval - 1 && timers.after_start_done)
        jabber_send_online_for_all_users();
}

void jabber_free_all() {
    jabber_streams_free();
    jabber_free_transport_users();
    jabber_display_name_cache_clear();
    jabber_transports_free();
    timers = {};
}

// ---- For gateways.h

void jabber_user_login(int uid) {
    if (!jabber_enabled()) return;
    jabber_transport_parse_prefs(uid);
    for (transport_user* entry : jabber_get_transports_for_user(uid)) jabber_transport_user_load_contacts(*entry);
}

void jabber_user_state_set(int uid, int state) {
    if (main_is_exiting()) return;
    for (transport_user* entry : jabber_get_transports_for_user(uid))
        jabber_transport_user_state_changed(*entry, state);
}

void jabber_user_prefs_changed(int uid) {
    if (!jabber_enabled()) return;
    jabber_transport_parse_prefs(uid);
    for (transport_user* entry : jabber_get_transports_for_user(uid)) entry->retry_interval_s = 0;
}

void jabber_user_friends_changed(int uid) {
    if (!jabber_enabled()) return;
    for (transport_user* entry : jabber_get_transports_for_user(uid)) {
        jabber_transport_user_load_contacts(*entry);
        jabber_transport_subscribe_contacts_now(*entry);
    }
}

#include "gateways/gateways.h"

#include "gateways/icqm.h"
#include "gateways/icqm_messages.h"
#include "gateways/jabber.h"
#include "gateways/jabber_contacts.h"
#include "gateways/jabber_messages.h"
#include "gateways/jabber_prefs.h"
#include "gateways/jabber_stanza.h"
#include "gateways/jabber_transports.h"
#include "messages/msg_send.h"
#include "users/user_prefs.h"
#include "web/tpl.h"

namespace {

bool takes_icq(int, std::string_view address) {
    return icqm_num_from_email(address) != 0;
}

std::optional<umessage_result> send_jabber(const umessage_parameters& request, int, int) {
    return jabber_send_message(request.from_uid, request.address, request);
}

std::optional<umessage_result> send_icq(const umessage_parameters& request, int chan_id, int delivery_id) {
    const int number = icqm_num_from_email(request.address);
    const umessage_result begun = icqm_send_message(request.from_uid, number, request, chan_id, delivery_id);
    return begun && chan_id ? std::nullopt : std::optional(begun);
}

const message_gateway_table message_gateways{
    {jabber_is_jabber_user, send_jabber},
    {takes_icq, send_icq, true},
};

}  // namespace

void gateways_user_login(int uid) {
    icqm_user_login(uid);
    jabber_user_login(uid);
}

// Jabber gateways go by his presence alone.
void gateways_user_logout(int uid) {
    icqm_user_logout(uid);
}

void gateways_user_state_set(int uid, int state) {
    icqm_user_set_state(uid, state);
    jabber_user_state_set(uid, state);
}

void gateways_user_friends_changed(int uid) {
    icqm_user_friends_changed(uid);
    jabber_user_friends_changed(uid);
}

void gateways_user_prefs_changed(int uid) {
    icqm_user_prefs_changed(uid);
    jabber_user_prefs_changed(uid);
}

int gateways_contact_state(int uid, std::string_view address) {
    if (const int state = jabber_get_state(uid, address); state != presence_unknown) return state;
    const int icq_number = icqm_num_from_email(address);
    return icq_number ? icqm_get_state(uid, icq_number) : presence_offline;
}

void gateways_prefs_tpl_set(int uid) {
    tpl_set_on("has_jabber_gateways", jabber_enabled() && !jabber_transports().empty() && jabber_user_allowed(uid));
    tpl_set_callback([uid] { jabber_transports_tpl_cb(uid); });
    tpl_set_on("has_icq_gateway", icq_enabled());
    tpl_set_on("has_icq_password", !user_value_get(uid, "icq_password").empty());
}

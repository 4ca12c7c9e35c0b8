#include "gateways/gateways.h"

#include "gateways/icqm.h"
#include "gateways/jabber.h"
#include "gateways/jabber_contacts.h"
#include "gateways/jabber_prefs.h"
#include "gateways/jabber_stanza.h"
#include "gateways/jabber_transports.h"
#include "users/user_prefs.h"
#include "web/tpl.h"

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

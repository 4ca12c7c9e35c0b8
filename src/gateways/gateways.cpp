#include "gateways/gateways.h"

#include "core/identity.h"
#include "gateways/icqm.h"
#include "gateways/icqm_messages.h"
#include "gateways/jabber.h"
#include "gateways/jabber_contacts.h"
#include "gateways/jabber_messages.h"
#include "gateways/jabber_prefs.h"
#include "gateways/jabber_stanza.h"
#include "gateways/jabber_transports.h"
#include "messages/msg_send.h"
#include "users/pref_form.h"
#include "users/pref_sections.h"
#include "users/user_prefs.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/tpl.h"

namespace {

// ---- Messages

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

// ---- On the preferences page

void set_texts() {
    const std::string program = kalto_program_name();
    const char* name = program.c_str();
    const std::string friends_ref = cmd_ref("cmd_friends2", "&is_changing=true");
    // clang-format off
    tpl_set("jabber_intro_msg1", lang_stringf("You can use %s to communicate with users using other instant messaging applications. However, in order to do so you must have an existing account with each of the servers you wish to communicate with. By supplying your name and password here, the %s server will automatically connect you to the relevant server whenever you connect to %s. In this way, you will be able to see when your friends using these other protocols are online and send and receive instant messages from them.", name, name, name));
    tpl_set("jabber_intro_msg2", lang_stringf("The reason you need to supply an existing name and password for each of these protocols is that these protocols are not openly available to anyone. So %s must pretend to be a client for each of protocols by logging in to your existing account.", name));
    tpl_set("jabber_intro_msg3", lang_get("Once you have entered your name and password below, click 'Save Changes' to connect. The status of your connection will be displayed on this page."));
    tpl_set("jabber_intro_msg4", lang_get("Friend Notes"));
    tpl_set("jabber_intro_msg5", lang_stringf("1) After you have specified your account name and password below, then you can add gateway friends (ICQ, MSN, etc) from the <a href=\"%s\">Change Friends</a> page. To import your existing contact lists you must use the %s Windows client.", friends_ref.c_str(), name));
    tpl_set("jabber_intro_msg6", lang_stringf("2) When adding gateway friends is it possible that their online status may not show up correctly when you first add them if they were already on your friends list in the previous application you used. In this case log out and log in to %s and their correct status should show up within a few seconds.", name));
    // clang-format on
}

// The variables and rows of prefs_gateways.htm. The desktop client takes its gateways from other commands.
void show_prefs(int uid, bool for_client) {
    if (for_client) return;
    tpl_set_on("has_jabber_gateways", jabber_enabled() && !jabber_transports().empty() && jabber_user_allowed(uid));
    tpl_set_callback([uid] { jabber_transports_tpl_cb(uid); });
    tpl_set_on("has_icq_gateway", icq_enabled());
    tpl_set_on("has_icq_password", !user_value_get(uid, "icq_password").empty());
    set_texts();
}

// That client names each preference by itself.
void take_prefs(pref_set& prefs, bool from_client) {
    if (from_client) return;
    if (icq_enabled())
        for (const char* name : {"icq_enabled", "icq_number", "icq_password"}) cmd_get_pref_from_form(prefs, name);
    if (form_def("is_jabber_gateways_listed")) user_pref_set(prefs, "jabber_gateways", jabber_parse_form_values());
}

const preference_section_row preferences({.show = show_prefs, .take = take_prefs, .saved = nullptr});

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

/*
 * Answers for the Jabber and ICQ gateways as if no user had a contact there. Events of start-up,
 * sessions, presence and preferences are dropped and no state is kept, so these calls may come in
 * any order. States come back as presence_unknown, and a message is refused with a sentence from
 * not_built that names the gateway.
 */
#include "pending/federation.h"

#include "base/lib_misc.h"
#include "base/safe.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "discussions/group_index.h"
#include "pending/not_built.h"
#include "users/online.h"
#include "web/reply.h"

void jabber_init() {}
void jabber_ini_loaded() {}
void jabber_idle() {}
void jabber_every_minute() {}
void jabber_delayed_message_free_all_and_deliver_now() {}
void jabber_free_all() {}
void icqm_init() {}
void icqm_init_test() {}
void icqm_ini_loaded() {}
void icqm_every_second() {}
void icqm_lookup_cache_clear() {}
void icqm_free_all() {}
void jabber_user_friends_changed(int) {}
void icqm_user_friends_changed(int) {}
int jabber_get_state(int, std::string_view) {
    return presence_unknown;
}
int icqm_get_state(int, int) {
    return presence_unknown;
}
int icqm_num_from_email(std::string_view) {
    return 0;
}

bool jabber_is_jabber_user(int, std::string_view) {
    return false;
}
// Only text is set; the other members of the result keep their defaults, so a change of those
// defaults changes what the sender is told.
umessage_result jabber_send_message(int, std::string_view, const umessage_parameters&) {
    return {.text = not_built("the Jabber gateway")};
}
umessage_result icqm_send_message(int, int, const umessage_parameters&, int, int) {
    return {.text = not_built("the ICQ gateway")};
}

bool icq_enabled() {
    return false;
}
void icqm_user_set_state(int, int) {}
void icqm_user_prefs_changed(int) {}
void jabber_user_state_set(int, int) {}
void jabber_user_prefs_changed(int) {}
void jabber_transports_tpl_cb(int) {}
std::string jabber_parse_form_values() {
    return "";
}

void icqm_user_login(int) {}
void icqm_user_logout(int) {}
void jabber_user_login(int) {}
void jabber_user_logout(int) {}

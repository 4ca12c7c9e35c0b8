#include "pending/federation.h"

void slave_read(chan&) {}
void master_read(chan&) {}
void slave_idle() {}
void master_idle() {}
void slave_recheck_ini_vals() {}
void slaves_load() {}
void slaves_free() {}
bool slaves_exist() {
    return false;
}
void slaves_check_max_groups() {}

void hosts_load() {}
void hosts_free() {}
void hosts_reload_from_slaves() {}
void hosts_check_reload() {}
void hosts_must_tell_init() {}
void hosts_must_tell_retry() {}
void hosts_must_tell_free() {}
void remote_users_expire() {}
void remote_user_free() {}
void dns_init() {}
void dns_free() {}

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

#include "pending/federation.h"

#include "base/lib_misc.h"
#include "base/safe.h"
#include "core/identity.h"
#include "pending/not_built.h"
#include "users/online.h"
#include "web/reply.h"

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
bool slaves_resend_all() {
    return false;
}

void hosts_load() {}
void hosts_free() {}
void hosts_reload_from_slaves() {}
void hosts_check_reload() {}
std::string hosts_get_local_full_append(std::string_view suffix) {
    return kalto_ref().append(suffix);
}
bool hosts_must_tell(int, std::string_view, std::string_view) {
    return false;
}
void hosts_must_tell_init() {}
void hosts_must_tell_retry() {}
void hosts_must_tell_free() {}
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

std::string hosts_get_local() {
    return kalto_iprogram();
}
bool jabber_is_jabber_user(int, std::string_view) {
    return false;
}
umessage_result jabber_send_message(int, std::string_view, const umessage_parameters&) {
    return {.text = not_built("the Jabber gateway")};
}
umessage_result icqm_send_message(int, int, const umessage_parameters&, int, int) {
    return {.text = not_built("the ICQ gateway")};
}

std::string hosts_getname(int hid) {
    return hid == host_id() ? kalto_domain() : std::to_string(hid);
}
std::string hosts_get(int hid) {
    return hid == host_id() ? hosts_get_local() : "";
}
std::string hosts_get_local_full() {
    return hosts_get_local_full_append(hosts_get_local());
}
std::string hosts_self_ref(bool ssl) {
    ssl = ssl && kalto_ssl_port() > 0;
    const int port = ssl ? kalto_ssl_port() : kalto_port();
    const std::string address = (ssl ? "https://" : "http://") + kalto_domain();
    return port == (ssl ? 443 : 80) ? address : address + ":" + std::to_string(port);
}
std::string hosts_get_data(int hid) {
    if (hid != host_id()) return "";
    return str_format("%d:%s:%d:%s", hid, kalto_domain().c_str(), kalto_port(), hosts_get_local().c_str());
}
bool host_from_ip_ok(int hid, int socket, std::string& reason) {
    const std::string address = lib_ip(socket);
    if (address == "127.0.0.1") return true;
    reason =
        str_format("Invalid originating ip address %s for host %d (expected %s)", address.c_str(), hid, "127.0.0.1");
    return false;
}
void hosts_request(int request_id, int arg, int hid, std::string_view, std::string_view,
                   const web_result_callback& on_result) {
    on_result({.request_id = request_id, .arg = arg, .text = str_format("No such host %d", hid)});
}
void hosts_mime_request(int request_id, int arg, int hid, std::string_view command, std::string_view,
                        std::string_view data, const web_result_callback& on_result) {
    hosts_request(request_id, arg, hid, command, data, on_result);
}
void slave_send_user_details(const Uinf&) {}
chan* get_master_chan() {
    return nullptr;
}
bool slave_send_dataid(chan&, std::string_view, int, std::string_view) {
    return false;
}
void tomaster_login_request(chan& c) {
    cmd_not_built(c);
    hsend(c);
}
void tomaster_login_now(chan& c) {
    tomaster_login_request(c);
}

bool slave_send_data(chan&, std::string_view, std::string_view) {
    return false;
}
void slave_tellusabout(int, int, bool) {}
void slave_usertomaster(int, int, int, int, std::string_view) {}
void master_usertoslave(int, int, int, int, int, std::string_view) {}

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

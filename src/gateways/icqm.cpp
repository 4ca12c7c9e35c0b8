/*
 * Keeps one record for each user who is logged in to ICQ and steers its session. The shell calls
 * in once a second, the user code calls on login, logout and changed friends or preferences, and
 * the protocol reports back through the callbacks table. A login attempt creates the session, a
 * login reply makes it connected, and a refusal removes it and sets the time of the next attempt.
 * Contact states are kept in the record and passed on when they change. icqm_init must have opened
 * the socket before any of this works.
 */
#include "gateways/icqm.h"

#include <optional>
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/ini.h"
#include "core/tcplib.h"
#include "gateways/gateway_delivery.h"
#include "gateways/icq.h"
#include "gateways/icqm_channels.h"
#include "gateways/icqm_messages.h"
#include "users/loggedin.h"
#include "users/online.h"
#include "users/user_create.h"
#include "users/user_prefs.h"

namespace {

constexpr std::string_view icq_suffix = "@icq";
constexpr int retry_soon_s = 10, retry_later_s = 120, retry_spread_s = 10;
constexpr int pass_interval_s = 5;

// Set once the UDP socket is open and the protocol is initialised. Where that failed it stays
// false, and icqm_running holds back whatever asks it.
bool started = false;
int seconds = 0;
// References and pointers to a record survive the adding of others, but not the user's own logout
// or next login.
std::unordered_map<int, icqm_user> users;  // by user id

// Offline is compared as a whole value before the single bits are looked at. Of the rest, either
// the away or the not-available bit makes him idle.
int icqm_icq_status_to_parlevo_status(int32_t status) {
    if (status == icq_status_offline) return presence_offline;
    return status & (icq_status_away | icq_status_not_available) ? presence_idle : presence_online;
}

// Someone who is offline here but still has a session is shown as invisible; each state other than
// online and offline becomes away.
int32_t icqm_parlevo_status_to_icq_status(int state) {
    if (state == presence_offline) return icq_status_invisible;
    return state == presence_online ? icq_status_online : icq_status_away;
}

// Empty unless the gateway is enabled in his preferences, the number is positive and there is a
// password. The display name is part of the account, so a change of it also counts in
// icqm_user_prefs_changed.
std::optional<icqm_account> icqm_get_user_icqm_prefs(int uid) {
    icqm_account account{str_to_int(user_value_get(uid, "icq_number")), user_value_get(uid, "icq_password"),
                         user_display(host_id(), uid)};
    if (!user_value_true(uid, "icq_enabled") || account.number <= 0 || account.password.empty()) return {};
    return account;
}

// ---- Contacts

void load_contacts(icqm_user& user) {
    // The list is built anew, but a contact that was there before keeps its state; otherwise a
    // changed friend list would make everybody unknown until the server's next report. New
    // contacts start as unknown.
    const auto old = std::exchange(user.contacts, {});
    const friend_list* friends = user_friends_read2(user.uid);
    if (!friends) return;
    for (const friend_entry& each : *friends) {
        // 0 marks a friend who has no ICQ address, and he is left out below.
        const int number = each.uid == outside_uid ? icqm_num_from_email(each.address) : 0;
        const auto known = old.find(number);
        if (number) user.contacts[number] = {each.display, known == old.end() ? presence_unknown : known->second.state};
    }
}

// Without a connection this does nothing, and nothing is lost: icqm_notify_connect sends the whole
// list once the login succeeds.
void icqm_send_contacts(icqm_user& user) {
    if (!icqm_is_connected(user)) return;
    for (const auto& [number, contact] : user.contacts) icq_add_contact(*user.session, number);
    icq_contact_list(*user.session);
}

void set_contact_state(icqm_user& user, unsigned number, int state, bool is_news) {
    const auto contact = user.contacts.find(number);
    // exchange stores the new state and yields the old one, so a repeated report of the same state
    // tells the user nothing. Numbers that are not among his contacts are ignored.
    if (contact != user.contacts.end() && std::exchange(contact->second.state, state) != state)
        gateway_tell_contact_state(user.uid, icqm_create_email(number), state, is_news);
}

void set_all_contacts(icqm_user& user, int state) {
    for (const auto& [number, contact] : user.contacts) set_contact_state(user, number, state, false);
}

// ---- Logging in

// Not all at once, when the server has thrown many out together.
time_t icqm_retry_time(bool soon) {
    // A soon retry comes after 10 seconds plus a random share, any other after 120 plus such a
    // share.
    return time_now() + (soon ? retry_soon_s : retry_later_s) + lib_randn(retry_spread_s);
}

void icqm_send_login(icqm_user& user) {
    imsg("icqm_send_login(%d,%d,%s)\n", user.uid, user.account.number, user.account.display.c_str());
    if (!user.session) {
        // Two users may have entered the same ICQ number, and the first one keeps it. next_attempt
        // is not moved here, so the five-second pass tries again until the number is free.
        if (icq_find_local_user(user.account.number)) return imsg("icq num already logged in as another user\n");
        user.session = &icq_add_local_user(user.account.number);
        // The callbacks find the record by this owner, with at(), which throws when there is none.
        user.session->owner = user.uid;
    }
    user.password_wrong = false;
    // Set before any answer is in, so that a login which stays unanswered is repeated; the session
    // is then used again.
    user.next_attempt = icqm_retry_time(false);
    icq_login(*user.session, user.account.password, icq_status_online);
}

void icqm_send_state(icqm_user& user, int state) {
    if (icqm_is_connected(user)) icq_status_change(*user.session, icqm_parlevo_status_to_icq_status(state));
}

// ---- What the protocol reports. Every session has its record, also while a reload has the gateway switched off.

void icqm_notify_connect(icq_session& session) {
    icqm_user& user = users.at(session.owner);
    imsg("sending contact list for user %d now\n", user.account.number);
    user.connected_since = time_now();
    // From unknown to offline as the starting point; later status reports raise those who are
    // there.
    set_all_contacts(user, presence_offline);
    icqm_send_contacts(user);
    // The login announced him as online, so his state needs sending only when it is another.
    if (const int state = user_state_get(host_id(), user.uid); state != presence_online) icqm_send_state(user, state);
}

void icqm_notify_disconnect(icq_session& session, icq_refusal why) {
    icqm_user& user = users.at(session.owner);
    user.password_wrong = why == icq_refusal::wrong_password;
    // Where the server has lost the session or asks for another try, the retry is soon. After a
    // wrong password or an order to go away it waits the longer time.
    user.next_attempt = icqm_retry_time(why == icq_refusal::not_connected || why == icq_refusal::try_again);
    // The record lets go of the pointer before the session is removed, so icqm_is_connected cannot
    // follow a dead one.
    icq_remove_session_hash(*std::exchange(user.session, nullptr));
    set_all_contacts(user, presence_unknown);
}

void icqm_notify_status_change(icq_session& session, uint32_t number, int32_t status) {
    icqm_user& user = users.at(session.owner);
    set_contact_state(user, number, icqm_icq_status_to_parlevo_status(status), gateway_is_news(user.connected_since));
}

constexpr icq_callbacks callbacks{
    .listen = icqm_create_listen_socket,
    .connect = icqm_create_outgoing_socket,
    .write = icqm_tcp_write_cb,
    .close = icqm_tcp_close_cb,
    .user_info = icqm_info_reply,
    .connected = icqm_notify_connect,
    .disconnected = icqm_notify_disconnect,
    .message = icqm_notify_message,
    .message_result = icqm_notify_message_result,
    .status_change = icqm_notify_status_change,
};

void icqm_every_5_seconds() {
    for (auto& [uid, user] : users)
        if (!icqm_is_connected(user) && user.next_attempt <= time_now()) icqm_send_login(user);
    icqm_pending_sends_expire();
}

}  // namespace

bool icq_enabled() {
    return ini_true(setting::icq_enabled) && !ini_true(setting::jabber_gateways_enabled);
}

int icqm_num_from_email(std::string_view address) {
    if (!icq_enabled()) return 0;
    if (const text_halves halves = str_cut(address, '<'); halves.found) address = halves.after;
    const size_t at = address.find(icq_suffix);
    if (at == address.npos) return 0;
    const std::string_view rest = address.substr(at + icq_suffix.size());
    return rest.empty() || rest == ">" ? std::max(str_to_int(address.substr(0, at)), 0) : 0;
}

std::string icqm_create_email(unsigned number) {
    return std::to_string(number).append(icq_suffix);
}

// ---- For the shell

void icqm_init() {
    if (!icq_enabled()) return;
    const uint32_t server_ip = lib_ip_to_int(icq_login_server.host);
    const int socket = icqm_open_udp_socket(server_ip);
    if (socket < 0) return emsg("ICQ listening failed\n");
    const std::string local_address = tcp_my_ip();
    imsg("init icq ip=%s\n", local_address.c_str());
    icq_init({.socket = socket,
              .server_ip = server_ip,
              .server_port = icq_login_server.port,
              .local_ip = lib_ip_to_int(local_address),
              .tell = callbacks});
    started = true;
}

void icqm_every_second() {
    if (!icqm_running()) return;
    // The counter moves only while the gateway runs, so each fifth running second makes a pass.
    if (++seconds % pass_interval_s == 0) icqm_every_5_seconds();
    icq_process_queue();
    icq_do_keep_alive();
    icqm_pending_message_process();
}

void icqm_free_all() {
    // Messages go first, while the records can still supply the senders' names, which also needs
    // started to be true. The records point to sessions, so they are cleared before the protocol
    // shuts down.
    icqm_messages_free();
    users.clear();
    icq_shutdown();
    started = false;
}

// ---- For gateways.h

void icqm_user_login(int uid) {
    // An earlier session must go first, or its number would look taken in icqm_send_login and
    // replacing the record would lose the pointer to it. It goes even when there is no account any
    // more.
    icqm_user_logout(uid);
    const std::optional<icqm_account> account = icqm_running() ? icqm_get_user_icqm_prefs(uid) : std::nullopt;
    if (!account) return;
    imsg("icqm_user_login(%d)\n", uid);
    icqm_user& user = users[uid] = {uid, *account};
    load_contacts(user);
    icqm_send_login(user);
}

// Also while the gateway is switched off, or he would be back on ICQ when it is switched on again.
void icqm_user_logout(int uid) {
    // extract takes the record out of the map at once but keeps it alive until this function
    // returns.
    const auto gone = users.extract(uid);
    if (!gone) return;
    imsg("icqm_user_logout(%d)\n", uid);
    const icqm_user& user = gone.mapped();
    // The logout packet needs the session, so it is sent before the removal.
    if (icqm_is_connected(user)) icq_send_logout_packet(*user.session);
    if (user.session) icq_remove_session_hash(*user.session);
}

void icqm_user_set_state(int uid, int state) {
    if (icqm_user* user = icqm_find_user(uid)) icqm_send_state(*user, state);
}

void icqm_user_friends_changed(int uid) {
    icqm_user* user = icqm_find_user(uid);
    if (!user) return;
    load_contacts(*user);
    icqm_send_contacts(*user);
}

void icqm_user_prefs_changed(int uid) {
    if (!icqm_running() || !user_find_online(uid)) return;
    const icqm_user* user = icqm_find_user(uid);
    // When the preferences no longer make an account, the optional is empty and differs from any
    // account; icqm_user_login then does no more than log him out.
    if (!user || user->account != icqm_get_user_icqm_prefs(uid)) icqm_user_login(uid);
}

int icqm_get_state(int uid, int number) {
    const icqm_user* user = icqm_find_user(uid);
    return user && user->contacts.contains(number) ? user->contacts.at(number).state : presence_unknown;
}

// ---- For icqm_messages.h

bool icqm_running() {
    return started && icq_enabled();
}

icqm_user* icqm_find_user(int uid) {
    const auto found = users.find(uid);
    return found != users.end() && icqm_running() ? &found->second : nullptr;
}

// A session alone is not enough: it exists from the first login attempt on, before the server has
// answered.
bool icqm_is_connected(const icqm_user& user) {
    return user.session && user.session->connected;
}

/*
 * Keeps a slave's single link to its master. slave_idle opens a connection when there is none,
 * slave_write begins it with a login request, and slave_read passes the replies to the login
 * functions until `loggedin` is set, and after that to the table of link messages. A successful
 * login makes the slave report its users and groups and ask anew for those it watches. slave_close
 * resets the state of the link and notes the time of a loss, from which slave_idle counts until
 * the other servers' users are expired. slave_recheck_ini_vals handles a change of master.
 */
#include "federation/slave.h"

#include <string>
#include <utility>

#include "account/cmd_login.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/vars.h"
#include "core/web.h"
#include "core/web_out.h"
#include "discussions/group.h"
#include "federation/link.h"
#include "federation/link_groups.h"
#include "federation/link_users.h"
#include "federation/slaves.h"
#include "federation/user_registration.h"
#include "hosts/host_request.h"
#include "hosts/hosts.h"
#include "users/online_servers.h"
#include "web/cmd.h"
#include "web/form.h"

namespace {

constexpr int wait_after_failure_s = 30;
constexpr int wait_after_refusal_s = 120;
constexpr size_t remembered_master_bytes = 127;

// An id instead of a pointer: when the channel is gone, chan_find just does not find it.
int master_chan_id = 0;   // 0 while there is no link
std::string master_name;  // the setting with which the link was last opened
bool sent_login_request = false;
bool loggedin = false;
bool given_error = false;
time_t slave_wait = 0;                // no connection is tried before it
time_t last_master_contact_time = 0;  // of the loss of a link; 0 once the other servers' users have been expired
time_t last_update_send_time = 0;

// ---- The connection

void slave_close(chan& link) {
    imsg("slave_close\n");
    // A connection that could not be made is tried again after 30 seconds. After the loss of a
    // working link slave_wait is left as it is, so slave_idle may reconnect at its next call.
    if (link.connect_failed && !loggedin) {
        imsg("Failed to connect to master - waiting %d seconds to try again\n", wait_after_failure_s);
        slave_wait = time_now() + wait_after_failure_s;
    } else {
        imsg("lost master connection\n");
    }
    // Must come before `loggedin` is cleared. An attempt that never got as far as a login leaves
    // the time alone, so failed retries do not prolong the grace of the remote users.
    if (loggedin) last_master_contact_time = time_now();
    loggedin = sent_login_request = false;
    master_chan_id = 0;
}

// Without waiting for the peer's end, which would put off the close callback.
void give_up_link(chan& link) {
    chan_abandon(link);
    slave_close(link);
}

void slave_login(chan& link) {
    imsg("slave login chan %d\n", link.id);
    std::string form;
    sform_encode(form, "cmd", "tomaster_login_request");
    sform_encode(form, "thishid", std::to_string(host_id()));
    sform_encode(form, "my_version", kalto_program_version());
    sform_encode(form, "master_version_required", kalto_master_version_required());
    // Stays false when the post fails, and slave_write then tries again at its next call.
    sent_login_request = slave_post(link, form);
    imsg(sent_login_request ? "Sent login request to master\n" : "Failed to send login request to master\n");
}

// slave_close clears the flag, so every new connection starts with a login request before anything
// else is written.
void slave_write(chan& link) {
    if (!sent_login_request) slave_login(link);
    chan_write(link);
}

void open_link() {
    if (const time_t left_s = slave_wait - time_now(); left_s > 0)
        return dmsg("Waiting for %d seconds before attempting master connection again\n", int(left_s));
    imsg("new master chan\n");
    chan& link = *chan_new(chan_class::always);
    link.type = chan_type::to_master;
    link.on_read = web_read;
    link.on_request = slave_read;
    link.on_write = slave_write;
    link.on_close = slave_close;
    link.keep_alive = true;
    chan_add(link);
    imsg("new master socket\n");
    // Noted before the attempt, whether or not it succeeds, so that slave_recheck_ini_vals can
    // tell when the setting has changed since.
    master_name = ini_get(setting::master);
    // The id is kept when the connection has been started. Otherwise the channel is freed, and
    // slave_idle, finding none, calls here again.
    if (chan_tcp_openx(link, master_name, slave_default_port, false))
        master_chan_id = link.id;
    else
        chan_free(link);
}

void expire_remote_users() {
    imsg("expiring remote users\n");
    // 0 keeps slave_idle from expiring the same users at every call.
    last_master_contact_time = 0;
    user_state_expire_remote();
    group_remote_clear_up_to_date();
}

// ---- The login

void toslave_login_now(chan& link) {
    // The clock difference is set here alone; toslave_login_status later renews just the version.
    // slave_send_user_details shifts its times by it.
    link_peer_of(link) = {lib_version_to_int(form_find("my_version")), form_get_time_diff()};
    imsg("Sending login now data to master server version %s\n", form_find("my_version").c_str());
    std::string form;
    sform_encode(form, "cmd", "tomaster_login_now");
    sform_encode(form, "thishid", std::to_string(host_id()));
    // Answers the challenge: the master computes slave_hash of the code it gave out and compares.
    sform_encode(form, "pass", std::to_string(slave_hash(form_find_int("code"))));
    sform_encode(form, "pwd", ini_get(setting::slave_pass));
    imsg(slave_post(link, form) ? "Successfully sent login_now to master\n"
                                : "Failed to send login request to master\n");
}

void toslave_cant_login(chan& link) {
    // The first refusal is reported as an error, and repeated ones, which may come every two
    // minutes, go through imsg2.
    const print_fn log = std::exchange(given_error, true) ? imsg2 : emsg2;
    log("Master server login failed - Master server said \"%s\"\n", form_find("reason").c_str());
    imsg("Waiting for 2 minutes before attempting master login again\n");
    slave_wait = time_now() + wait_after_refusal_s;
    give_up_link(link);
}

// After a refusal the link stays open and silent, and is closed for that in a minute: so we ask no more often.
void toslave_login_status(chan& link) {
    const std::string& status = form_find("status");
    link_peer_of(link).version = lib_version_to_int(form_find("version"));
    tmsg("slave-login got server ver=%s\n", form_find("version").c_str());
    imsg("Login status (%s)\n", status.c_str());
    // The master's good status begins with "OK" and its bad ones with "ERR"; case is ignored.
    if (!lib_stri_begins_with(status, "ok"))
        return emsg("Master %s server login failed {%s}\n", kalto_program_name().c_str(), status.c_str());

    // Set before the calls below, because get_master_chan returns null until then and whatever
    // sends through it would be dropped.
    loggedin = true;
    // Back within the time of grace, the slave keeps the presence of remote users, and the pending
    // expiry is called off.
    last_master_contact_time = 0;
    imsg("slave login success chan %d\n", link.id);
    slave_ask_for_lost_users(link);
    user_register_all_begin();
    // The master takes the first user_states after a login as the full list and expires those of
    // our users it had as present and does not find named.
    user_state_send_all_with_hid(link, host_id());
    // The master dropped our watches when this login began, so they have to be asked for again.
    user_state_request_updates(&link);
    slave_send_groups();
}

// Login replies are web forms, unlike the link's later messages. The form fields are shared by the
// whole program, so they are cleared before the decoding and again at the end.
void slave_process(chan& link) {
    query_clear();
    form_decode_body("application/x-www-form-urlencoded", link.body);
    const std::string cmd = form_find("cmd");
    if (cmd == "toslave_login_now")
        toslave_login_now(link);
    else if (cmd == "toslave_cant_login")
        toslave_cant_login(link);
    else if (cmd == "toslave_login_status")
        toslave_login_status(link);
    else
        imsg("Unknown cmd to slave (%s)\n", cmd.c_str());
    form_and_query_clear();
}

// ---- The master's messages

constexpr int most_hosts = slave_max_hid + 1;  // the slaves and their master

void toslave_hosts_data(chan&, const link_message& message) {
    hosts_delete_all();
    std::string_view rest = message.data;
    // The bound counts lines, also those that do not parse. If slave_max_hid were 99, a hundred
    // lines would be read, and text after them is reported and ignored.
    for (int n = 0; n < most_hosts; n++) {
        const text_piece line = line_next(rest);
        if (!line) break;
        if (std::optional<hosts> entry = hosts_from_line(*line)) hosts_set(std::move(*entry));
    }
    if (!str_trim(rest).empty()) wmsg("The master has sent too long a table of hosts\n");
    hosts_save();
    hosts_show();
}

void toslave_answer(chan& link, const link_message& message) {
    // Ids below no_request_id are those of ask_for_lost_users, where nobody waits for the answer.
    // The others belong to a request that master_wait_results can match.
    if (message.request_id < no_request_id) return toslave_lost_user(link, message);
    master_wait_results(message.request_id, message.data);
}

constexpr link_row messages[] = {
    {"hosts_data", toslave_hosts_data},
    {"update", toboth_update},
    {"user_details_confirm", toslave_user_details_confirm},
    {"user_search_results", toslave_answer},
    {"reply_user_list", toslave_answer},
    {"user_name", toslave_user_name},
    {"user_states", toslave_user_states},
    {"resend_users", toslave_resend_users},
    {"group_details", toboth_group_details},
    {"group_details2", toboth_group_details},
    {"group_update", toboth_group_update},
    {"group_rejected", toslave_group_rejected},
    {"max_groups", toslave_max_groups},
    {"full_group_details", toboth_full_group_details},
    {"full_group_details2", toboth_full_group_details},
};

}  // namespace

void slave_read(chan& link) {
    link.keep_alive = true;
    dmsg("slave read on chan %d\n", link.id);
    // The same callback serves both stages: until the login has succeeded the body is a form,
    // afterwards a named link message.
    if (!loggedin) return slave_process(link);
    const std::optional<link_message> message = parse_body("slave_read", link.body);
    if (message && !link_dispatch(link, *message, messages))
        imsg("unknown slave cmd {%s}\n", std::string(message->name).c_str());
}

void slave_idle() {
    const time_t now = time_now();
    // A link that is shutting down is given up at once. That resets master_chan_id, so the next
    // line can open a new connection in the same call.
    if (chan* link = chan_find(master_chan_id); link && link->shutting_down) give_up_link(*link);
    if (!chan_find(master_chan_id)) open_link();
    // Runs whether or not a new connection is under way; only a successful login, or the expiry
    // itself, stops the count.
    if (last_master_contact_time != 0 && last_master_contact_time + link_grace_s < now) expire_remote_users();

    if (chan* link = get_master_chan(); link && link_update_is_due(last_update_send_time))
        slave_send_data(*link, "update", "Slave still here");
}

void slave_recheck_ini_vals() {
    const std::string& master = ini_get(setting::master);
    if (master_name != master) {
        if (chan* link = chan_find(master_chan_id)) give_up_link(*link);
        // The wait was earned with the old master, and the new one may be tried right away.
        slave_wait = 0;
        // give_up_link has just set the time if we were logged in, and a loss still in its time of
        // grace counts too. With no master left, those users are expired now.
        if (master.empty() && last_master_contact_time != 0) expire_remote_users();  // slave_idle runs no more
    }
    // vars keeps at most 127 bytes of the name, so the setting is cut in the same way. Otherwise a
    // longer name would look changed at every call.
    if (utf8_cut(master, remembered_master_bytes) == vars.last_master) return;
    wmsg("Master Server has changed from [%s] to [%s]\n", vars.last_master.c_str(), master.c_str());
    if (!users_register(true)) return;  // it is tried again at the next start or reload
    vars.last_master = utf8_cut(master, remembered_master_bytes);
    vars_save();
}

bool slave_isloggedin() {
    return kalto_isslave() && loggedin;
}

// Null until the login is complete and again once the link closes, so callers need no other check
// before they send. The login functions use the channel they are handed instead.
chan* get_master_chan() {
    chan* link = loggedin ? chan_find(master_chan_id) : nullptr;
    return link && link->is_open() ? link : nullptr;
}

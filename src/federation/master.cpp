/*
 * Runs the master's end of the links to its slaves. A slave logs in with two requests:
 * tomaster_login_request compares versions and leaves a random code on the connection, and
 * tomaster_login_now checks the hash of that code, the password and the address. begin_link then
 * turns the connection into a link, whose messages master_read hands to the table of functions.
 * master_idle sends signs of life, notices links that are gone and, after a time of grace, gives
 * up the users behind them. The slaves' connected and last_contact, together with `present`, carry
 * the state between these steps.
 */
#include "federation/master.h"

#include <algorithm>
#include <set>
#include <string>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/refusal.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "discussions/group.h"
#include "federation/hosts_rebuild.h"
#include "federation/link.h"
#include "federation/link_groups.h"
#include "federation/link_users.h"
#include "federation/slaves.h"
#include "hosts/host_request.h"
#include "hosts/hosts.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/request.h"

namespace {

constexpr const char* login_ok = "OK, Login successful";

std::set<int> present;  // the slaves whose users have not been expired since their login
time_t last_update_send_time = 0;

// ---- The login

refusal check_versions(const std::string& theirs, const std::string& required) {
    const char* ours = kalto_program_version();
    if (lib_version_to_int(theirs) < lib_version_to_int(kalto_slave_version_required())) {
        imsg("Slave version %s tried to login, but slaves must be at least version %s\n", theirs.c_str(),
             kalto_slave_version_required());
        return str_format("Your version (%s) is to old. Need at least version %s", theirs.c_str(),
                          kalto_slave_version_required());
    }
    if (lib_version_to_int(ours) >= lib_version_to_int(required)) return {};
    imsg("Slave version %s tried to login and required master version %s, but we are verson %s\n", theirs.c_str(),
         required.c_str(), ours);
    return str_format("This master server (version %s) is to old. Your version %s requires a master server of at least "
                      "version %s",
                      ours, theirs.c_str(), required.c_str());
}

// Besides the code, the slave gets our local day and time, from which it works out how far the two
// clocks differ.
std::string challenge_form(int code) {
    const tm now = lib_localtime(time_now());
    return sform_fields({{"cmd", "toslave_login_now"},
                         {"code", code},
                         {"my_version", kalto_program_version()},
                         {"u_day", now.tm_mday},
                         {"u_hour", now.tm_hour},
                         {"u_min", now.tm_min},
                         {"u_sec", now.tm_sec}});
}

// Without a password the address is all that a slave shows. So it must be one that its entry names, not just this
// machine's or one that fits a pattern.
bool shows_enough(const slaves& slave, int socket) {
    const std::string peer = tcp_remoteip(socket);
    return !slave.password.empty() || peer == hosts_getip(slave.hid) ||
           (!str_contains(slave.match_ip, "*") && lib_match(slave.match_ip, peer));
}

// The first check that fails gives the reason. Their order matters: slaves_find is dereferenced on
// the strength of slaves_valid before it, and a code of 0 means that no challenge is open.
std::string login_status(const chan& c, int hid) {
    if (c.code == 0) return "ERR, login_request not sent\n";
    std::string reason;
    if (form_find_int("pass") != slave_hash(c.code))
        reason = "Bad hash code";
    else if (!slaves_valid(hid, form_find("pwd")))
        reason = "Bad Host-id/password";
    else if (!shows_enough(*slaves_find(hid), c.fd))
        reason = "It has no password, so it must come from the address of its host";
    else if (host_from_ip_ok(hid, c.fd, reason))
        return login_ok;
    return "ERR, Slave login failed (" + reason + ")";
}

void slave_request_resends(const slaves& slave) {
    imsg("slave_request_resends(%d)\n", slave.hid);
    // The mark stays until the slave replies that it is done. If the link breaks halfway, the next
    // login asks again.
    if (slave.resend) master_tellslave(slave.hid, "resend_users", "");
}

void begin_link(chan& c, slaves& slave) {
    slave_disconnect(slave.hid);  // it has lost a link whose end has not reached us
    c.server_link = true;
    c.type = chan_type::to_slave;
    c.on_request = master_read;
    // From here on master_link_to can find the link by host id. The old link has to be closed
    // before this, and slave_request_resends below depends on it, because it looks the link up by
    // that id.
    chan_sethost(c, slave.hid);
    slave.connected = true;
    slave.last_contact = time_now();
    present.insert(slave.hid);
    // Comes before any message of the new link is read, so that the first user_states is compared
    // with those who were present before this login.
    master_users_begin(slave.hid);

    slave_send_data(c, "max_groups", std::to_string(slave.max_groups));
    master_tellhosts(c);
    slave_request_resends(slave);
}

// ---- The slaves' messages

void tomaster_reply_resend_users(chan& link, const link_message&) {
    if (const slaves* slave = slaves_find(link.peer_hid); slave && slave->resend) slave_setresend(slave->hid, false);
}

// The group messages with a 2 at the end lead to the same functions as those without, so a slave
// may use either name.
constexpr link_row messages[] = {
    {"user_states", master_set_user_states},
    {"update", toboth_update},
    {"user_details", tomaster_user_details},
    {"user_search", tomaster_user_search},
    {"user_list", tomaster_user_list},
    {"user_updates", tomaster_user_updates},
    {"reply_resend_users", tomaster_reply_resend_users},
    {"group_details", toboth_group_details},
    {"group_details2", toboth_group_details},
    {"group_update", toboth_group_update},
    {"full_group_details", toboth_full_group_details},
    {"full_group_details2", toboth_full_group_details},
};

// ---- The watch

void watch_link(slaves& slave) {
    // `connected` is what we last knew, master_link_to what is true now. Acting on the difference
    // makes this happen once for each loss. The users stay as they are; last_contact starts their
    // time of grace.
    if (!slave.connected || master_link_to(slave.hid)) return;
    imsg("lost connection to slave %d - logging them out\n", slave.hid);
    host_clear_up_to_date(slave.hid);
    slave.connected = false;
    slave.last_contact = time_now();
}

void expire_users_of(int hid) {
    imsg("expiring users on slave %d\n", hid);
    present.erase(hid);
    master_users_forget(hid);
}

void slaves_expire() {
    dmsg("slaves_expire\n");
    for (slaves& slave : slaves_list()) {
        // A last_contact of 0 means that there is nothing left to expire. If link_grace_s were 60,
        // a link lost at second 1000 would keep its users through 1060 and lose them at 1061.
        if (slave.connected || slave.last_contact == 0 || slave.last_contact + link_grace_s >= time_now()) continue;
        expire_users_of(slave.hid);
        slave.last_contact = 0;
    }
}

// Both answer on the connection itself, in the link's own form.

void tomaster_login_request(chan& c) {
    // Tells the web code that the reply is taken care of, as master_respond writes it.
    cur.reply.sent = true;
    const std::string version = form_find("my_version");
    tmsg("slave-login got slave ver=%s\n", version.c_str());
    const refusal why = check_versions(version, form_find("master_version_required"));
    // A refused version must not get in with the challenge of an earlier request.
    c.code = why ? 0 : std::max(lib_rand(), 1);
    link_peer_of(c).version = lib_version_to_int(version);
    if (!why) imsg("Received login request from slave version %s\n", version.c_str());

    const std::string form =
        why ? sform_fields({{"cmd", "toslave_cant_login"}, {"reason", *why}}) : challenge_form(c.code);
    imsg(master_respond(c, form + "&") ? "Successfully sent login request data to slave\n"
                                       : "Failed to send login request data to slave\n");
}

void tomaster_login_now(chan& c) {
    cur.reply.sent = true;
    const int hid = form_find_int("thishid");
    const std::string status = login_status(c, hid);
    if (status != login_ok) imsg("%s\n", status.c_str());
    const std::string form =
        sform_fields({{"cmd", "toslave_login_status"}, {"status", status}, {"version", kalto_program_version()}});
    // The status must go out before begin_link sends anything. Until the slave has read it, it
    // takes whatever arrives for a login form and would not understand a link message. If the
    // status cannot be sent, no link is begun.
    if (!master_respond(c, form + "&")) return imsg("Failed to send login status data to slave\n");
    imsg("Successfully sent login status %s to slave\n", status.c_str());
    if (status == login_ok) begin_link(c, *slaves_find(hid));
}

const command_table commands{
    {chain::no_user, "tomaster_login_request", match::exact, tomaster_login_request},
    {chain::no_user, "tomaster_login_now", match::exact, tomaster_login_now},
};

}  // namespace

void master_read(chan& link) {
    link.keep_alive = true;
    const std::optional<link_message> message = parse_body("master_read", link.body);
    if (message && !link_dispatch(link, *message, messages))
        emsg("unknown master cmd {%s}\n", std::string(message->name).c_str());
}

void master_idle() {
    dmsg("slaves_idle()\n");
    if (link_update_is_due(last_update_send_time))
        master_for_each_link([](chan& link) { slave_send_data(link, "update", "Master still here"); });
    // Links are checked before slaves_expire, which counts from the last_contact set here.
    for (slaves& slave : slaves_list()) watch_link(slave);
    slaves_expire();
    hosts_check_reload();
}

// A channel that is already closing may still be found under its host id; is_open keeps it from
// being used as a link.
chan* master_link_to(int hid) {
    chan* link = chan_findhost(hid);
    return link && link->is_open() ? link : nullptr;
}

void master_for_each_link(const std::function<void(chan&)>& visit) {
    chan_for_each_slave([&visit](chan& link) {
        if (link.is_open()) visit(link);
    });
}

bool master_tellslave(int hid, std::string_view name, std::string_view data) {
    imsg("Telling slave %d cmd=%s data=%s\n", hid, std::string(name).c_str(), std::string(data).c_str());
    chan* link = master_link_to(hid);
    return link && slave_send_data(*link, name, data);
}

// Sends the whole table each time, because the slave deletes its own before it reads this one. A
// part of it would make the slave forget the other hosts.
void master_tellhosts(chan& link) {
    std::string text;
    for (const hosts& entry : hosts_list()) text += hosts_to_line(entry);
    slave_send_data(link, "hosts_data", text + "\r\n");
}

bool slave_disconnect(int hid) {
    chan* link = master_link_to(hid);
    if (link) chan_do_close(*link);
    return link;
}

void master_drop_strangers() {
    // Walks a copy, since expire_users_of erases from `present`. The set still names slaves whose
    // entries have left the table, which slaves_list no longer can.
    for (const int hid : std::set(present)) {
        if (slaves_find(hid)) continue;
        slave_disconnect(hid);
        host_clear_up_to_date(hid);
        expire_users_of(hid);
    }
}

bool slaves_resend_all() {
    // All marks are set before any slave is told. If one cannot be set, nothing is sent, though
    // marks already made remain. A slave without a link is asked by begin_link when it is back.
    for (const slaves& slave : slaves_list())
        if (!slave_setresend(slave.hid, true)) return false;
    imsg("slaves_request_resends()\n");
    for (const slaves& slave : slaves_list()) slave_request_resends(slave);
    return true;
}

/*
 * Hands lines of text to clients that are online, and writes the feed by which they fetch what is
 * stored. A push tries the port on which the client listens, then a connection that it holds open.
 * Calls to one address are limited in number; the surplus waits in a queue, which moves on as
 * calls end. The feed gives counters, folders and messages, and a line saying where to go on when
 * not all fit. Chat lines take the same push to users here and a host request to users elsewhere.
 */
#include "messages/sendmsg.h"

#include <algorithm>
#include <deque>
#include <memory>
#include <unordered_map>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan_share.h"
#include "core/web_out.h"
#include "hosts/host_request.h"
#include "hosts/hosts.h"
#include "messages/msg_page.h"
#include "messages/msg_recipients.h"
#include "messages/umsg_list.h"
#include "messages/umsg_summary.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/user_create.h"
#include "users/user_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/reply.h"
#include "web/request.h"

namespace {

constexpr int max_port = 65535;
constexpr int last_displaying_client = 406;  // 0.4f
constexpr int feed_max_messages = 100;
constexpr size_t feed_max_bytes = 256 * 1024;  // of messages, but for a single one that is longer
constexpr size_t feed_spare_bytes = 100;       // of the reply, for the line that says where the feed goes on
constexpr size_t chat_line_max_bytes = 4000;
constexpr int most_unanswered = 10;               // calls to one address
constexpr size_t most_waiting_bytes = 1'000'000;  // behind those

// Times, sizes and enumerations are not of type int, which the %d in the format strings requires.
int number(auto value) {
    return static_cast<int>(value);
}

std::string text_line(std::string_view key, std::string_view text) {
    return std::string(key) + " " + lib_string_encode(text) + "\r\n";
}

// ---- Calls to clients that listen on a port of their own

struct client_call {
    int uid;
    std::string text;
    std::shared_ptr<chan_caller> caller;  // who has caused it
};
// A client that takes calls and says nothing costs ten seconds for each, so only a few are under way.
struct called_address {
    int unanswered = 0;
    std::deque<client_call> waiting = {};
    size_t waiting_bytes = 0;
};
std::unordered_map<std::string, called_address> called;

// The answer may come long after the call. Only if the user still offers the same port with the
// same token is it marked as failed; a newer offer is left alone.
void push_done(const web_result& result, int token) {
    loggedin_entry* entry = user_find_online(result.request_id);
    if (result.ok || !entry || entry->listen_port != result.arg || entry->listen_token != token) return;
    imsg("Could not call the client of user %d on port %d: %s\n", entry->uid, result.arg,
         std::string(result.text).c_str());
    entry->listen_port = listen_failed;
}

// Refills the free places at an address. Each push may raise unanswered again, which ends the loop
// at the limit; a user who has gone offline takes no place.
void call_those_who_wait(const std::string& address) {
    called_address& there = called[address];
    while (!there.waiting.empty() && there.unanswered < most_unanswered) {
        // Taken off the queue before the push, which may itself add to the queue of this address.
        const client_call next = std::move(there.waiting.front());
        there.waiting.pop_front();
        there.waiting_bytes -= next.text.size();
        // The work is charged to whoever caused this text, not to the one whose answer made room
        // for it.
        const chan_charge charge(next.caller);
        sendmsg_push(next.uid, next.text);  // he may listen in another way by now
    }
    // No calls under way means that the queue is empty too, for the loop leaves texts behind only
    // at the limit.
    if (there.unanswered == 0) called.erase(address);
}

void call_client(const loggedin_entry& entry, std::string_view text) {
    // Address and token are copied for the callback, since the entry may be gone or changed by
    // then.
    const std::string address = entry.listen_address;
    const int token = entry.listen_token;
    // Counted before the request starts; the callback takes it back.
    called[address].unanswered++;
    // Users choose much of the text, and who offers a port may have named another server's.
    web_request_text(entry.uid, entry.listen_port,
                     {address, entry.listen_port, entry.listen_ssl, most_line_reply_bytes},
                     str_format("ctok %d\r\n", token).append(text), [token, address](const web_result& result) {
                         push_done(result, token);
                         called[address].unanswered--;
                         if (result.final) call_those_who_wait(address);
                     });
}

// ---- The feed

// A client that says 0 has no copy yet, and gets a number by which to learn later whether another one has come since.
void write_login_id(int uid) {
    if (form_find_int("login_id") == 0) umsg_change_summary(uid).last_login_id++;
    const umsg_summary& summary = umsg_get_summary(uid);
    hprintf("login_id %d:%d\r\n", summary.last_login_id, number(summary.account_creation_time));
    // Only what is later than this counts as changed, and the present second is not over.
    hprintf("valid_at_time %d\r\n", number(time_now() - 1));
}

void write_counters_and_folders(int uid) {
    const umsg_summary& summary = umsg_get_summary(uid);
    hprintf("msg_counts %d:%d:%d:%d:%d:%d:%d\r\n", summary.last_mid, summary.num_tot, summary.num_unread,
            summary.num_marked, summary.num_drafts, summary.num_reminders, summary.num_trash);
    for (const msg_folder& each : msg_folders())
        hprintf("msg_folder %d:%s\r\n", each.number, lib_string_encode(each.name).c_str());
}

// Writes one page of messages, beginning with from_mid. When it stops early, more_messages names
// the first message that was not written, and the client asks again from there.
void write_messages(int uid, int from_mid) {
    const umsg_list list = umsg_get_list(uid, {.trash = umsg_place::anywhere,
                                               .start_mid = std::max(from_mid, 0),
                                               .max = feed_max_messages + 1,
                                               .page_size = feed_max_messages});
    size_t written = 0;
    for (const umsg& each : list.messages) {
        const std::string lines = umsg_client_lines(each);
        // A first message passes however long it is, or the feed could not get beyond it. After
        // that, 200 KB written and 100 KB to come exceed the 256 KB, and the page ends.
        const bool is_enough = written > 0 && written + lines.size() > feed_max_bytes;
        // This limit holds for the first message too. The spare bytes leave room for the
        // more_messages line.
        if (is_enough || lines.size() + feed_spare_bytes > hprintf_bytes_left()) {
            hprintf("more_messages %d\r\n", each.mid);
            return;
        }
        hprint(lines);
        written += lines.size();
    }
    // Reached only when the whole page was written; the last mid is then the extra one.
    if (std::ssize(list.mids) > feed_max_messages) hprintf("more_messages %d\r\n", list.mids.back());
}

void cmd_all_messages(chan& c) {
    // A browser gets the page of messages, the client program gets the feed.
    if (!cur.is_zelvik_client) return cmd_read_old_messages2(c, msg_page::all);
    cmd_hprint_success();
    cmd_get_messages(c, form_find_int("msg_from"));
}

// ---- Lines typed in a message-chat window, which are shown and never stored

struct chat_line {
    int from_hid, from_uid;
    int ugid;  // 0 when it is for one user
    std::string_view text;
};

// False when the recipient does not accept or ignores the sender, or cannot be reached now; the
// line is then gone. Whether the two may communicate is tested only for senders of this host.
bool push_chat_line(const chat_line& line, int uid) {
    const bool from_local = line.from_hid == host_id();
    const std::string& display = user_display(line.from_hid, line.from_uid);
    if (user_is_not_accepting(uid, line.from_hid, line.from_uid, display, from_local) ||
        user_is_ignoring(uid, line.from_hid, line.from_uid, display) ||
        (from_local && !user_can_communicate_with(line.from_uid, uid)))
        return false;
    return sendmsg_push(uid, str_format("TYPE msg_chat %d:%d:%d\r\n", line.from_hid, line.from_uid, line.ugid) +
                                 text_line("DATA", line.text));
}

// Another server believes us only about our own users.
bool relay_chat_line(const chat_line& line, int hid, int id) {
    if (hid != host_id()) {
        // A line that came from another host is therefore not passed on to a third one.
        if (line.from_hid != host_id() || hosts_get(hid).empty()) return false;
        const std::string fields = str_format("to_uid=%d&from_uid=%d&hid=%d&to_ugroup=%d&data=", id, line.from_uid,
                                              line.from_hid, line.ugid != 0 && id == line.ugid);
        hosts_request(-1, 0, hid, "remote_chat_msg_say", fields + lib_encode(line.text), [](const web_result&) {});
        return true;
    }
    if (line.ugid == 0) return push_chat_line(line, id);

    recipient_list members;
    // ugroup_send_check gives a refusal, so a result that counts as true means no.
    if (ugroup_send_check(id, line.from_hid, line.from_uid) || !ugroup_add_recipients(id, members)) return false;
    // Members elsewhere get the line as single users. With the group number left in, user 7 as a
    // member of group 7 would go out with to_ugroup=1 and be taken for the group.
    const chat_line direct{line.from_hid, line.from_uid, 0, line.text};
    for (const umsg_recipient& each : members) {
        if (each.hid == line.from_hid && each.uid == line.from_uid) continue;
        // Members who cannot be reached do not change the result; the line counts as passed on
        // once the group accepts it.
        each.hid == host_id() ? push_chat_line(line, each.uid) : relay_chat_line(direct, each.hid, each.uid);
    }
    return true;
}

// to_ugroup decides whether to_uid is a user or a group. A text of 4000 bytes still passes, one of
// 4001 is refused before anything is sent.
bool relay_form_line(int from_hid, int from_uid, int to_hid) {
    const int id = form_find_int("to_uid");
    const std::string& text = form_find("data");
    return text.size() <= chat_line_max_bytes &&
           relay_chat_line({from_hid, from_uid, form_find_int("to_ugroup") ? id : 0, text}, to_hid, id);
}

void cmd_msg_chat_saying(chan&) {
    // Without the field the recipient is on this host.
    const int hid = form_def("hid") ? form_find_int("hid") : host_id();
    if (user_can_use_instant_messages(cmd_cur_inf()) && relay_form_line(cmd_cur_hid(), cmd_cur_uid(), hid))
        cmd_ok_lang(true, "OK");
    else
        cmd_ok_lang(false, "The line could not be passed on");
}

void cmd_msg_chat_saying_remote(chan&) {
    const int from_hid = form_find_int("host_id");
    // Lines in the name of this host's own users are refused here; those come through
    // cmd_msg_chat_saying.
    const bool passed = from_hid != host_id() && relay_form_line(from_hid, form_find_int("from_uid"), host_id());
    hprint(passed ? "1 ok\r\n" : "0 The line could not be passed on\r\n");
}

const command_table commands{
    {chain::any_user, 4, "msg_chat_saying", match::exact, cmd_msg_chat_saying, sent_from::own_form},
    {chain::local_user, 108, "cmd_all_messages", match::either, for_user<cmd_all_messages>},
};

const host_command_table host_commands{
    {"remote_chat_msg_say", cmd_msg_chat_saying_remote},
};

}  // namespace

// ---- Pushing

std::optional<listen_offer> sendmsg_form_find_lport() {
    const bool ssl = form_find_int("lport") <= 0;
    const int port = form_find_int(ssl ? "slport" : "lport");
    if (port <= 0 || port > max_port) return std::nullopt;
    return listen_offer{port, ssl};
}

bool sendmsg_match(const loggedin_entry& entry, listen_offer offer, int token, std::string_view ips) {
    return entry.listen_port == offer.port && entry.listen_ssl == offer.ssl && entry.listen_token == token &&
           std::ranges::count(token_split(ips, " "), entry.listen_address) > 0;
}

// True means that a call was begun or queued, not that the client has the text.
bool sendmsg_user(int uid, std::string_view text) {
    const loggedin_entry* entry = user_find_online(uid);
    if (!entry || entry->listen_port <= 0) return false;
    called_address& there = called[entry->listen_address];
    if (there.unanswered < most_unanswered) {
        call_client(*entry, text);
    } else {
        // With the queue full the text is turned away, and sendmsg_push can still try the held
        // connection.
        if (there.waiting_bytes + text.size() > most_waiting_bytes) return false;
        there.waiting_bytes += text.size();
        // Whoever pays at this moment is stored with the text, for call_those_who_wait runs on
        // behalf of somebody else.
        there.waiting.push_back({uid, std::string(text), chan_payer()});
    }
    return true;
}

bool sendmsg_push(int uid, std::string_view text) {
    if (sendmsg_user(uid, text)) return true;
    loggedin_entry* entry = user_find_online(uid);
    chan* held = entry ? entry->listen_chan : nullptr;
    // The connection must still wait for updates and belong to this very login.
    if (!held || !held->update_listener || held->loggedin != entry) return false;
    // The text goes in as an argument, so that percent signs in it are not read as formats.
    return uprintf("%s", std::string(text).c_str()) && uprintf_send(*held);
}

push_result send_updates_messages(const umsg& message, int hid, int uid) {
    const loggedin_entry* entry = loggedin_user_find(hid, uid);
    // Users who are not online, or whose client has no version, give 0 and get no push.
    const int version = entry ? entry->client_version : 0;
    if (version == 0 || !sendmsg_push(uid, "TYPE msg2\r\n" + umsg_client_lines(message))) return push_result::none;
    return version <= last_displaying_client ? push_result::displayed : push_result::pushed;
}

// ---- The feed

std::string umsg_client_recipient_lines(std::span<const umsg_recipient> recipients) {
    std::string lines;
    for (const umsg_recipient& each : recipients)
        lines +=
            str_format("msg_to %d:%d:%d:", each.group, each.hid, each.uid) + lib_string_encode(each.display) + "\r\n";
    return lines;
}

// Turns a message into the lines of the feed, which pushes use too. Numbers are told apart only by
// their place in the line, so their order must stay as clients expect it.
std::string umsg_client_lines(const umsg& m) {
    const time_t send_time = m.trash_time != 0 ? m.trash_time : m.send_time;  // as in the status lines: it ages by this
    std::string lines = str_format("msg_info %d:%d:%d:%d:%d:%d:%d:%d:%d:%d:%d\r\n", m.mid, number(m.type), m.folder_num,
                                   m.read, m.marked, m.replied, m.trash, m.priority, number(send_time),
                                   number(m.arrival_time), number(m.second_time));
    str_appendf(lines, "msg_more %d:%d:%d:%d:%d:%d:%d:%d:%d:%d:%d\r\n", m.bid, m.to_filter, number(m.flags),
                m.is_encrypted, m.msg_mode, m.sender_not_in_recipients, m.repeat, m.reminder_of_message,
                m.is_sent_reminder, m.reminder_created, m.reminder_mid);
    str_appendf(lines, "msg_from %d:%d:%s:%s\r\n", m.from_hid, m.from_uid, lib_string_encode(m.from_username).c_str(),
                lib_string_encode(m.from_display).c_str());
    lines += umsg_client_recipient_lines(umsg_addressees(m));
    // Attachments are numbered from 0 in the order in which they are stored.
    for (int aid = 0; const umsg_attachment& each : m.attachments)
        str_appendf(lines, "msg_attach %d:%d:%s:%s\r\n", aid++, number(each.size), lib_string_encode(each.name).c_str(),
                    lib_string_encode(each.content_type).c_str());
    if (!m.subject.empty()) lines += text_line("subject", m.subject);
    if (!m.signature.empty()) lines += text_line("signature", m.signature);
    // Unlike subject and signature, the text has its line even when it is empty.
    return lines + text_line("message", m.text);
}

void cmd_get_messages(chan&, int from_mid) {
    const int uid = cmd_cur_local_uid();
    // Without a local user nothing is written.
    if (!uid) return;
    if (form_value_specified("login_id")) write_login_id(uid);
    write_counters_and_folders(uid);
    const int first = form_find_int("first_mid"), last = form_find_int("last_mid");
    // Reports on messages that the client already has, and only if it names both ends of the
    // range. valid_at_time is meant to be the value that write_login_id gave it earlier.
    if (first > 0 && last > 0) hprint(umsg_give_message_status(uid, first, last, form_find_int("valid_at_time")));
    write_messages(uid, from_mid);
}

// Users and other servers: the session of a user whose account is elsewhere, what other servers may ask about ours,
// and the certificates by which users encrypt for each other.
//
// A token stands in every link, so by itself it admits nobody elsewhere either. Another server admits it from the
// address that his own server knows him by. From any other, and where a proxy stands before one of the two, it takes a
// pass (web/visit_pass.h). A link without a good one sends his browser by way of his own server, whose check it passes,
// and which sends it back with a new one.
#include "account/cmd_login.h"
#include "account/command_route.h"
#include "account/outcome.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/identity.h"
#include "hosts/hosts.h"
#include "users/loggedin.h"
#include "users/remote_users.h"
#include "users/user_line.h"
#include "users/user_login.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/visit_pass.h"

namespace {

// The first line of another server's answer; a failure on the way has the status 0.
numbered_reply peer_reply(const wait_answer& answer) {
    return answer.ok ? ok_split(str_until(answer.text, "\r\n")) : numbered_reply{0, answer.text};
}

// The status of an answer: the token is good, but not from that address. Behind it stands where to send him.
constexpr int lookup_by_way_of_home = 2;

// ---- Their users here

uint32_t address_of(chan& c) {
    return lib_ip_to_int(chan_remote_ip(c));
}

std::string forwarded_for(const chan& c) {
    return c.head ? c.head->forwarded_for : "";
}

Uinf& keep_visitor(chan& c, const Uinf& user, session_token token) {
    return remote_user_set(user, token.number, address_of(c), forwarded_for(c));
}

// One whom we know with this token and from this address.
Uinf* known_visitor(chan& c, session_token token) {
    Uinf* user = remote_user_get(token.hid, token.uid, token.number);
    return user && remote_user_is_from(token.hid, token.uid, address_of(c), forwarded_for(c)) ? user : nullptr;
}

void serve_visitor(chan& c, Uinf& user, session_token token) {
    session_enter(c, user, nullptr, token.number);
    const std::string cmd = form_find("cmd");
    if (!process_any_user_commands(c, cmd) && !process_no_or_any_user_commands(c, cmd)) process_no_cmd(c);
}

void refuse_visitor(const std::string& why) {
    cmd_ok_langf(false, "Could not authenticate you with your home %s server - %s", kalto_program_name().c_str(),
                 cmd_echo(why).c_str());
}

void send_by_way_of_home(const chan& c, session_token token, const std::string& home) {
    if (!c.head || c.head->post || c.client || c.update_request || form_def("visit_pass"))
        return refuse_visitor(lang_get("It knows you from another address. Please follow a link from there."));
    cur.reply.location = str_format("%s?cmd=visit_server&tok=%d_%d_%d&server=%d&query=%s", home.c_str(), token.hid,
                                    token.uid, token.number, host_id(), lib_encode(c.head->query).c_str());
}

// A server speaks only for the user that it was asked about.
void remote_user_lookup_cb(chan& c, session_token token, const wait_answer& answer) {
    const numbered_reply reply = peer_reply(answer);
    Uinf* known = known_visitor(c, token);
    if (known && !answer.ok) {  // while his server is away he may go on
        const Uinf same = *known;
        return serve_visitor(c, keep_visitor(c, same, token), token);
    }
    if (reply.number == lookup_by_way_of_home) return send_by_way_of_home(c, token, reply.rest);
    std::optional<Uinf> user = reply.number != 0 ? uinfo_parse_from_peer(reply.rest) : std::nullopt;
    if (!user || user->hid != token.hid || user->uid != token.uid) {
        if (known) {
            cur.user = {};  // which has his record
            remote_user_forget(token.hid, token.uid);
        }
        return refuse_visitor(reply.number == 0 ? reply.rest : lang_get("No such user"));
    }
    user_set_is_cached(*user, false);  // for this one request it is fresh, and worth no second question
    serve_visitor(c, keep_visitor(c, *user, token), token);
}

constexpr const char* shared_address = "0.0.0.0";  // nobody's, so that it never is the one that his server knows

// His address is given only when it is new to us. A server of an earlier version does not look at it, or lets a desktop
// client in from any until it hears that he is "elsewhere".
void ask_home_server(chan& c, session_token token) {
    std::string question = str_format("uid=%d&tok=%d&ask_uid=%d", token.uid, token.number, token.uid);
    if (!known_visitor(c, token)) {
        const std::string address = forwarded_for(c).empty() ? chan_remote_ip(c) : shared_address;
        const int pass = form_find_int(form_def("visit_pass") ? "visit_pass" : "link_pass");
        str_appendf(question, "&address=%s&elsewhere=on&visit_pass=%d", address.c_str(), pass);
    } else if (form_def("link_pass")) {
        str_appendf(question, "&link_pass=%d", form_find_int("link_pass"));
    }
    host_wait_command(c, token.hid, token.hid, "user_lookup", question,
                      [&c, token](const wait_answer& answer) { remote_user_lookup_cb(c, token, answer); });
}

// ---- Our users there

// Whether the asking server may take the token from where it came. The desktop client cannot be sent by way of us: if
// it has another address there, the user follows a link first, which makes that address known.
bool may_visit(const loggedin_entry& session) {
    const bool same_address = session.forwarded_for.empty() && lib_ip_to_int(form_find("address")) == session.client_ip;
    return !form_def("address") || same_address ||
           visit_pass_take(session.uid, session.token, form_find_int("host_id"), form_find_int("visit_pass"));
}

void cmd_visit_server(chan& c) {
    const int hid = form_find_int("server");
    if (!c.loggedin || !hosts_find(hid)) return cmd_ok_lang(false, "No such server");
    cur.reply.location = str_format("%s?%s&visit_pass=%d", hosts_get(hid).c_str(), form_find("query").c_str(),
                                    visit_pass_give(c.loggedin->uid, c.loggedin->token, hid));
}

// ---- What other servers ask. The field host_id has been checked to be the sender's.

// Null also for one who has chosen to be seen on this server only.
const Uinf* shown_to_others(const Uinf* user) {
    return uinfo_getf(user, user_flag::local_visible) ? nullptr : user;
}

// That server needs his address for the mails that he orders there. But whatever it shows, anybody may see.
std::string line_for_visited_server(const Uinf& user) {
    constexpr uint32_t shown_there = flag_bit(int(user_text::email)) | flag_bit(int(user_text::name));
    return uinfo_to_file2(
        user, {.public_only = true, .detailed = true, .marked = uinfo_can_view_details(user, 0, 0) ? 0 : shown_there});
}

void cmd_remote_user_lookup(chan&) {
    const int uid = form_find_int("uid");
    // It was not needed, but the address with it may be copied.
    if (const int followed = form_find_int("link_pass"))
        visit_pass_take(uid, form_find_int("tok"), form_find_int("host_id"), followed);
    bool from_elsewhere = false;
    loggedin_entry* session =
        user_find_loggedin(host_id(), uid, form_find_int("tok"), [&](const loggedin_entry& found) {
            from_elsewhere = !may_visit(found);
            return !from_elsewhere;
        });
    const Uinf* user = uinfo_find(host_id(), uid);
    if (session && user && !user_is_banned(*user)) {
        loggedin_contacted_now(*session);
        visit_note(uid, form_find_int("host_id"));
        hprintf("1 %s\r\n", line_for_visited_server(*user).c_str());
    } else if (from_elsewhere) {
        hprintf("%d %s\r\n", lookup_by_way_of_home, hosts_get_local_full().c_str());  // through our proxy, if any
    } else {
        hprintf("0 %s\r\n", lang_get("User lookup failed (either invalid user, not loggedin, or invalid token)"));
    }
}

void cmd_remote_host_user_list(chan&) {
    const int uid = form_find_int("uid"), asker_hid = form_find_int("host_id");
    // From this machine any host id passes, also ours: but none of our users asks this way.
    const int asker_uid = asker_hid == host_id() ? 0 : form_find_int("ask_uid");
    if (const Uinf* user = shown_to_others(uinfo_find(host_id(), uid)))
        hprintf("1 %d %s\r\n", user->state, uinfo_to_file_for(*user, asker_hid, asker_uid, true, 0).c_str());
    else
        hprintf("0 %s (%d:%d)\r\n", lang_get("No such user"), host_id(), uid);
}

void answer_about(const Uinf* user, user_text field) {
    if (shown_to_others(user))
        hprintf("1 %d %s\r\n", user->uid, lib_string_encode(uinfo_gets(user, field)).c_str());
    else
        hprint("0 No such user\r\n");
}

void cmd_remote_host_get_certificate(chan&) {
    answer_about(user_find_login(form_find("uname")), user_text::certificate);
}

void cmd_remote_host_get_uname(chan&) {
    const std::string& wanted = form_find("uname_or_uid");
    const Uinf* user = user_find_login(wanted);
    if (!user && lib_is_number(wanted)) user = uinfo_find(host_id(), str_to_int(wanted));
    answer_about(user, user_text::user);
}

// ---- Certificates

void cmd_set_my_certificate(chan&) {
    const Uinf* user = own_account();
    if (!user) return;
    Uinf changed = *user;
    const std::string& certificate = form_find("certificate");
    uinfo_sets(changed, user_text::certificate, certificate);
    if (uinfo_gets(changed, user_text::certificate) != certificate)
        cmd_ok_lang(false, "That certificate is too long");
    else if (uinfo_save(changed, true))
        cmd_ok_lang(true, "OK");
    else
        cmd_ok_lang(false, "Your certificate could not be saved");
}

void show_certificate(std::string_view certificate) {
    if (certificate.empty()) return cmd_ok_lang(false, "That user has no certificate");
    cmd_ok(true, cmd_echo(certificate));
}

void remote_certificate_cb(const wait_answer& answer) {
    const numbered_reply reply = peer_reply(answer);
    if (reply.number == 0) return cmd_ok(false, cmd_echo(reply.rest));
    // An older server says "1 No such user".
    const text_halves found = str_cut(reply.rest, ' ');
    if (str_to_int(found.before) <= 0) return cmd_ok_lang(false, "No such user");
    show_certificate(lib_string_decode(found.after));
}

void cmd_get_certificate(chan& c) {
    if (!people_check()) return;
    const std::string& name = form_find("user");
    if (const int hid = form_find_int("hid"); hid > 0 && hid != host_id())
        return host_wait_command(c, hid, hid, "get_certificate", "uname=" + lib_encode(name), remote_certificate_cb);
    const Uinf* user = user_find_login(name);
    if (!user || !user_can_communicate_with(cmd_cur_uid(), user->uid)) return cmd_ok_lang(false, "No such user");
    show_certificate(uinfo_gets(user, user_text::certificate));
}

const command_table commands{
    {chain::local_user, "visit_server", match::exact, cmd_visit_server},
    {chain::local_user, 58, "set_my_certificate", match::exact, cmd_set_my_certificate, sent_from::own_form},
    {chain::local_user, 59, "get_certificate", match::exact, cmd_get_certificate},
};

const host_command_table host_commands{
    {"user_lookup", cmd_remote_user_lookup},
    {"user_list", cmd_remote_host_user_list},
    {"get_certificate", cmd_remote_host_get_certificate},
    {"get_uname", cmd_remote_host_get_uname},
};

}  // namespace

session_check cmd_remote_isloggedin(chan& c) {
    const session_token token = cmd_request_token();
    if (token.hid <= 0 || token.hid == host_id() || token.uid <= 0 || token.number <= 0) return session_check::none;
    Uinf* user = known_visitor(c, token);
    if (!user || remote_user_is_due(token.hid, token.uid) || form_def("link_pass")) {
        ask_home_server(c, token);
        return session_check::answered;
    }
    user_set_is_cached(*user, true);
    session_enter(c, *user, nullptr, token.number);
    return session_check::logged_in;
}

void cmd_remote_user_refetch_details(chan& c) {
    ask_home_server(c, {cmd_cur_hid(), cmd_cur_uid(), c.token_num});
}

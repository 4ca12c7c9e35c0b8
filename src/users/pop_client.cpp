#include "users/pop_client.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/web_out.h"
#include "users/check_line.h"
#include "users/popauth.h"
#include "users/user_login.h"
#include "web/cmd.h"
#include "web/lang.h"

namespace {

constexpr int pop_port = 110;
constexpr size_t max_queued = 50;  // one more is still taken
constexpr int greeting_wait_s = 1, quit_wait_s = 1;
constexpr int late_refusal_s = 4;  // servers hold back the refusal of a password, but hardly longer

struct pop_check {
    std::string name, password;
    wait_ticket asker;
    std::string address;
};

// What the server's next line answers. `confirm` is QUIT after an accepted password: had a line too many come before,
// as with a greeting of two, the answer to USER would have looked like that to PASS, whose own one comes now, and that
// to QUIT after it.
enum class step { greeting, user, pass, confirm, quit };

struct conversation {
    int chan_id;
    step at = step::greeting;
    pop_check check = {};    // it leaves the queue only once the server has greeted us
    std::string error = {};  // behind an accepted password: of QUIT, unless one more line comes
    bool is_greeted = false;
};

std::deque<pop_check> queue;
std::vector<pop_check> pushed_out;  // of the full queue; another request is current then, so pop_idle tells them
std::optional<conversation> pop;
bool has_said_too_much = false;  // the server, ever: an error after an accepted password may then be the true answer
// It has hung up behind such an error, which leaves that open. Since then a second line of its greeting is waited for,
// so that the error can only be that of QUIT.
bool awaits_whole_greeting = false;

// The password of somebody who has stopped waiting is not sent later.
void drop_abandoned_checks() {
    std::erase_if(queue, [](const pop_check& check) { return !wait_ticket_holder(check.asker); });
}

pop_check take_next() {
    const line_shares shares = line_shares_of(queue);
    const auto share = [&](const pop_check& check) { return shares.at(check.address); };
    const auto next = std::ranges::min_element(queue, {}, share);
    pop_check check = std::move(*next);
    queue.erase(next);
    return check;
}

bool make_room(const std::string& newcomer) {
    if (queue.size() <= max_queued) return true;
    const line_shares shares = line_shares_of(queue);
    const auto share = [&](const pop_check& check) { return shares.at(check.address); };
    const auto most = std::ranges::max_element(queue, {}, share);
    if (!line_gives_way(shares, newcomer, share(*most))) return false;
    pushed_out.push_back(std::move(*most));
    queue.erase(most);
    return true;
}

// A server that never greeted us is left alone until the next check or pop_open.
void hang_up() {
    chan* c = chan_find(pop->chan_id);
    const bool was_greeted = pop->at != step::greeting;
    pop.reset();
    if (c) chan_abandon(*c);
    if (was_greeted) pop_open();
}

void tell(const pop_check& check, bool ok, std::string_view text) {
    if (ok)
        imsg("pop_user_ok(%s,%d)\n", check.name.c_str(), check.asker.chan_id);
    else
        imsg("pop_user_fail(%s,%d,%s)\n", check.name.c_str(), check.asker.chan_id, std::string(text).c_str());
    wait_ticket_results(check.asker, 0, ok, true, text);
}

void send_quit(chan& c, step next = step::quit) {
    if (pop->at != step::confirm) e_printf(c, "QUIT\r\n");
    pop->at = next;
}

void refuse(chan& c, const std::string& line) {
    const pop_check check = std::exchange(pop->check, {});
    send_quit(c);
    tell(check, false, lang_get("authentication server said:") + (" " + line));
}

void let_in() {
    const pop_check check = std::exchange(pop->check, {});
    hang_up();
    tell(check, true, check.password);
}

void send_user(chan& c) {
    drop_abandoned_checks();
    if (queue.empty()) return send_quit(c);
    pop->check = take_next();

    const std::string &name = pop->check.name, &suffix = ini_get(setting::auth_append);
    e_printf(c, "USER %s%s\r\n", name.c_str(), strstri(name, suffix) ? "" : suffix.c_str());
    pop->at = step::user;
}

void send_password(chan& c) {
    e_printf(c, "PASS %s\r\n", pop->check.password.c_str());
    pop->at = step::pass;
}

// A server that names one of these reasons could not check it, or has found it right.
bool is_wrong_password(std::string_view line) {
    constexpr std::string_view others[] = {"-ERR [SYS/", "-ERR [IN-USE]", "-ERR [LOGIN-DELAY]"};
    return std::ranges::none_of(
        others, [&](std::string_view reason) { return equal_nocase(line.substr(0, reason.size()), reason); });
}

void on_bad_line(chan& c, const std::string& line) {
    if (pop->at == step::greeting) {
        emsg("pop welcome bad (%s)\n", line.c_str());
        return hang_up();
    }
    if (pop->at == step::user) {
        emsg("pop user %s bad (%s)\n", pop->check.name.c_str(), line.c_str());
    } else {
        imsg("pop pass for %s bad (%s)\n", pop->check.name.c_str(), line.c_str());
        chan* asker = wait_ticket_holder(pop->check.asker);
        if (asker && is_wrong_password(line)) user_login_failed(*asker);
    }
    refuse(c, line);
}

// The last line that has come before the next question; "" for none.
std::string take_surplus(chan& c) {
    std::string last;
    chan_lines(c, [&](chan&, const std::string& line) {
        last = line;
        has_said_too_much |= pop->at != step::quit;
        return true;
    });
    return last;
}

void on_accepted(chan& c, std::string line) {
    if (const std::string later = take_surplus(c); !later.empty()) line = later;
    if (line.starts_with('+'))
        send_quit(c, step::confirm);
    else
        on_bad_line(c, line);
}

// An error of QUIT is nothing to the password.
void on_confirm(chan& c, const std::string& line) {
    const bool is_first = pop->error.empty();
    if (is_first && line.starts_with('+')) return let_in();
    if (is_first) pop->error = line;
    has_said_too_much |= !is_first;
    if (has_said_too_much || lib_stri_begins_with(line, "-ERR [AUTH]")) on_bad_line(c, std::exchange(pop->error, {}));
}

bool pop_read_line(chan& c, const std::string& line) {
    dmsg("pop < %s\n", line.c_str());
    if (pop->at == step::quit)
        hang_up();
    else if (pop->at == step::confirm)
        on_confirm(c, line);
    else if (!line.starts_with('+'))
        on_bad_line(c, line);
    else if (pop->at == step::greeting && awaits_whole_greeting)
        pop->is_greeted = true;  // pop_idle goes on
    else if (pop->at == step::greeting)
        send_user(c);
    else if (pop->at == step::user)
        send_password(c);
    else
        on_accepted(c, line);
    if (!pop || pop->chan_id != c.id) return false;
    // What has come before the question is no answer to it. Behind an accepted password it may be the true one.
    if (pop->at != step::confirm) take_surplus(c);
    return true;
}

void pop_read(chan& c) {
    kalto_set_cmd("pop_read");
    if (chan_readin(c)) chan_lines(c, pop_read_line);
}

bool check_is_under_way() {
    return pop->at == step::user || pop->at == step::pass;
}

void pop_close(chan& c) {
    dmsg("pop_close\n");
    if (c.connect_failed) wmsg("Could not connect to pop server (%s)\n", c.remote_host.c_str());
    if (pop->at == step::confirm) {  // it left QUIT without an answer
        if (pop->error.empty() || std::exchange(awaits_whole_greeting, true)) return let_in();
        queue.push_front(std::exchange(pop->check, {}));
        return hang_up();
    }
    const std::optional<pop_check> broken_off = check_is_under_way() ? std::optional(pop->check) : std::nullopt;
    hang_up();
    if (broken_off) tell(*broken_off, false, lang_get("No reply from remote server"));
}

// Before the login has waited too long.
bool is_confirmed_by_silence(const chan& c) {
    const int wait_s = std::min(late_refusal_s, ini_get_time(setting::auth_pop_timeout) / 2);
    return pop->at == step::confirm && !has_said_too_much &&
           time_now() > c.last_read + (pop->error.empty() ? wait_s : quit_wait_s);
}

bool somebody_waits_for(const chan& c) {
    if (pop->at == step::greeting) return !queue.empty();
    if (pop->at == step::quit) return time_now() <= c.last_read + quit_wait_s;
    return wait_ticket_holder(pop->check.asker) != nullptr;
}

}  // namespace

bool pop_check_que(std::string_view name, std::string_view password, int request_id) {
    drop_abandoned_checks();
    const wait_ticket asker = wait_ticket_for(request_id);
    const std::string address = line_address(wait_ticket_holder(asker));
    if (!make_room(address)) {
        wmsg("Overloading of pop server authentication requests - failing a request\n");
        return false;
    }
    queue.push_back({std::string(name), std::string(password), asker, address});
    pop_open();
    return true;
}

void pop_open() {
    drop_abandoned_checks();
    if (pop || queue.empty() || !auth_is_pop()) return;

    chan& c = *chan_new(chan_class::always);
    c.type = chan_type::email_pop_auth;
    c.on_read = pop_read;
    c.on_close = pop_close;
    c.keep_alive = true;
    chan_add(c);
    pop = conversation{.chan_id = c.id};

    const std::string& host = ini_get(setting::auth_pop_host);
    imsg("Opening connection to pop server (%s)\n", host.c_str());
    if (!chan_tcp_openx(c, host, pop_port, false)) chan_connect_failed(c);
}

// Else a server that falls silent in one conversation would hold up all logins for minutes.
void pop_idle() {
    for (const pop_check& check : std::exchange(pushed_out, {}))
        tell(check, false, lang_get("Too many pending authentications"));
    if (!pop) return;
    drop_abandoned_checks();
    chan* c = chan_find(pop->chan_id);
    if (c && is_confirmed_by_silence(*c)) return let_in();
    if (c && pop->at == step::greeting && pop->is_greeted && time_now() > c->last_read + greeting_wait_s)
        return send_user(*c);
    if (!c || !somebody_waits_for(*c)) hang_up();
}

void pop_exit() {
    queue.clear();
    pushed_out.clear();
    if (pop) hang_up();
}

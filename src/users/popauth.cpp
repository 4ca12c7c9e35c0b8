// Which checker is in use, and the requests to the external programs. The POP3 conversation is in pop_client.cpp.
#include "users/popauth.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <list>
#include <optional>
#include <ranges>
#include <thread>
#include <utility>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/lib_active.h"
#include "core/tollmere.h"
#include "users/check_line.h"
#include "users/ex_auth.h"
#include "users/ex_pool.h"
#include "users/pop_client.h"
#include "users/user_login.h"
#include "web/cmd.h"
#include "web/lang.h"
#include "web/request.h"

namespace {

constexpr const char* aborted_reply = "-ERR Aborted";
constexpr int max_requests = 100;
constexpr int max_process_setting = 100;
constexpr int free_process_wait_ms = 500;

enum class purpose { check, cookie, lookup, write_back };

struct auth_request {
    purpose kind;
    std::string line, shown;  // to be sent, and to be logged
    std::string subject;      // what an accepting reply must name first: the user, or a cookie's request id
    wait_ticket asker;        // nobody, for a write-back
    std::string address = {};

    int number = 0;  // from when a process has it
    std::optional<std::string> reply;
    bool overloaded = false;

    bool is_done() const { return reply || overloaded; }
    bool needs_process() const { return number == 0 && !is_done(); }
};

struct verdict {
    bool ok;
    std::string text;
};

bool pop_active = false;
std::string authent_process;  // as the pool was started
int authent_num = 0;
std::list<auth_request> requests;  // oldest first
int last_number = 0;
std::optional<int64_t> give_up_ms;  // while all processes are busy and a check waits

// ---- Asking

// Also those that a process has.
line_shares open_shares() {
    return line_shares_of(std::views::filter(requests, [](const auth_request& request) { return !request.is_done(); }));
}

auth_request* next_in_line(const line_shares& shares) {
    auth_request* next = nullptr;
    for (auth_request& request : requests)
        if (request.needs_process() && (!next || shares.at(request.address) < shares.at(next->address)))
            next = &request;
    return next;
}

// The oldest check of the address with most; null when all of those are with a process. A write-back has nobody to try
// it again, and waits as long as it takes.
auth_request* first_to_fail(const line_shares& shares) {
    const int most = shares.empty() ? 0 : std::ranges::max(std::views::values(shares));
    const auto found = std::ranges::find_if(requests, [&](const auth_request& request) {
        return request.needs_process() && request.kind != purpose::write_back && shares.at(request.address) == most;
    });
    return found == requests.end() ? nullptr : &*found;
}

void fail_overloaded(auth_request& request) {
    request.overloaded = true;
    wmsg("Overloading of authentication requests - failing a request (%s)\n", request.shown.c_str());
}

// Only one check at a time runs out of patience, so a crowd is served as long as the processes keep answering.
void await_process(const line_shares& shares) {
    auth_request* first = first_to_fail(shares);
    if (!first) return give_up_ms.reset();
    if (!give_up_ms) give_up_ms = lib_milli_time() + free_process_wait_ms;
    if (lib_milli_time() < *give_up_ms) return;
    fail_overloaded(*first);
    give_up_ms.reset();
}

void hand_out() {
    const line_shares shares = open_shares();
    while (auth_request* next = next_in_line(shares)) {
        const int number = last_number % INT32_MAX + 1;
        if (!ex_cmd2(number, next->line, next->shown)) return await_process(shares);
        next->number = last_number = number;
        give_up_ms.reset();
    }
    give_up_ms.reset();
}

bool make_room(const std::string& newcomer) {
    if (std::ranges::count_if(requests, std::not_fn(&auth_request::is_done)) < max_requests) return true;
    const line_shares shares = open_shares();
    auth_request* first = first_to_fail(shares);
    if (!first || !line_gives_way(shares, newcomer, shares.at(first->address))) return false;
    fail_overloaded(*first);
    return true;
}

void drop_abandoned_requests() {
    requests.remove_if([](const auth_request& request) {
        return request.needs_process() && request.kind != purpose::write_back && !wait_ticket_holder(request.asker);
    });
}

bool enqueue(auth_request request) {
    if (!auth_is_external()) return false;
    drop_abandoned_requests();
    request.address =
        line_address(request.kind == purpose::write_back ? cmd_cur_chan() : wait_ticket_holder(request.asker));
    if (!make_room(request.address)) {
        wmsg("Overloading of external authentication requests - failing a %s (%s)\n",
             request.kind == purpose::write_back ? "uinfo-save" : "request", request.shown.c_str());
        return false;
    }
    dmsg("send=[%s]\n", request.shown.c_str());
    requests.push_back(std::move(request));
    hand_out();
    return true;
}

bool ask(purpose kind, std::string line, std::string subject, int request_id, std::string_view address) {
    if (!address.empty()) line.append(" ").append(address);
    return enqueue({kind, line, ex_auth_remove_password(line), std::move(subject), wait_ticket_for(request_id)});
}

bool words_ok(std::string_view name, std::string_view password = "") {
    if (!auth_word_ok(name))
        imsg("User name contains invalid characters\n");
    else if (!auth_word_ok(password))
        imsg("Password contains invalid characters\n");
    else
        return true;
    return false;
}

// ---- Answering

// "+OK <user> <word> [<word> <fields>]" or "+OK <request id> <word> <user> <password>"
verdict judge_accepting(const auth_request& request) {
    const bool is_cookie = request.kind == purpose::cookie;
    const std::string shown = ex_auth_mask_reply(*request.reply);
    const text_halves subject = str_cut(str_cut(*request.reply, ' ').after, ' ');
    const text_halves second = str_cut(subject.after, ' ');

    if (subject.found && !equal_nocase(subject.before, request.subject)) {
        emsg("Authentication %smodule out of sync [%s][%s]\n", is_cookie ? "cookie " : "", shown.c_str(),
             request.subject.c_str());
        return {false, lang_get("Authentication module out of sync")};
    }
    if (!subject.found || (is_cookie && !second.found)) {
        emsg("Invalid authentication response [%s]\n", shown.c_str());
        return {false, lang_get("Invalid authentication response")};
    }
    return {true, std::string(is_cookie ? second.after : str_cut(second.after, ' ').after)};
}

verdict judge(const auth_request& request) {
    if (request.overloaded) return {false, lang_get("Too many pending authentications")};
    const std::string& reply = *request.reply;
    dmsg("auth request %d done [%s]\n", request.number, ex_auth_mask_reply(reply).c_str());
    if (reply.starts_with("+OK ")) return judge_accepting(request);

    if (request.kind == purpose::write_back)
        wmsg("The authentication process did not take (%s): %s\n", request.shown.c_str(),
             ex_auth_mask_reply(reply).c_str());
    const std::string reason = lang_oget(reply);
    // While a program is out of order nobody has typed a wrong password.
    if (chan* asker = wait_ticket_holder(request.asker);
        asker && request.kind != purpose::lookup && auth_is_programs_refusal(reason))
        user_login_failed(*asker);
    return {false, reason};
}

void auth_done(const auth_request& request) {
    const verdict result = judge(request);
    if (!wait_ticket_holder(request.asker)) return;
    kalto_time_cmd_start(true, request.asker.chan_id);
    kalto_set_cmd("auth_done");
    wait_command_results(request.asker.chan_id, 0, result.ok, true, result.text);
    kalto_time_cmd_end();
}

void take_replies() {
    for (ex_reply& reply : ex_poll()) {
        const auto request = std::ranges::find(requests, reply.number, &auth_request::number);
        if (request != requests.end()) request->reply = std::move(reply.line);
    }
}

// ---- Stopping the programs

// Changes made a moment ago get a short chance to reach them. All other requests are refused by the next auth_run,
// when the settings are whole again.
void stop_pool() {
    for (auth_request& request : requests)
        if (request.kind != purpose::write_back && !request.is_done()) request.reply = aborted_reply;
    const int64_t limit_ms = lib_milli_time() + free_process_wait_ms;
    while (!std::ranges::all_of(requests, &auth_request::is_done) && lib_milli_time() < limit_ms) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        take_replies();
        hand_out();
    }
    ex_shutdown();
    for (auth_request& request : requests)
        if (!request.is_done()) request.reply = aborted_reply;
}

}  // namespace

void auth_ini_loaded() {
    secret_set_login_cookie(ini_get(setting::auth_check_cookie));
    pop_active = ini_def(setting::auth_pop_host);
    const std::string command = authent_get_process();
    const int count = authent_get_num();
    if (command == authent_process && count == authent_num) return;

    stop_pool();
    authent_process = command;
    authent_num = count;
    if (!command.empty()) ex_init(count, command);
}

void auth_free() {
    stop_pool();
    for (const auth_request& request : std::exchange(requests, {}))
        if (request.kind == purpose::write_back) judge(request);  // for the warning about one that is lost
    pop_exit();
    authent_process.clear();
    authent_num = 0;
}

bool auth_is_pop() {
    return pop_active;
}

bool auth_is_external() {
    return !pop_active && ex_n() > 0;
}

bool auth_using() {
    return auth_is_pop() || auth_is_external();
}

// While the mail server rewrites its settings they may seem to name no program; the last one stays in use then.
std::string authent_get_process() {
    static std::string of_tollmere;
    if (pop_active) return "";
    if (!authent_is_tollmere()) return ini_get(setting::authent_process);
    if (std::string command = tollmere_get_setting("g_authent_process"); !command.empty()) of_tollmere = command;
    dmsg("get [%s]=[%s]\n", "g_authent_process", of_tollmere.c_str());
    return of_tollmere;
}

int authent_get_num() {
    return std::min(ini_get_int(setting::authent_process_num), max_process_setting);
}

bool authent_is_tollmere() {
    return !pop_active && equal_nocase(ini_get(setting::authent_process), "tollmere");
}

bool auth_word_ok(std::string_view name_or_password) {
    return std::ranges::none_of(name_or_password, [](unsigned char c) { return c <= ' ' || c == 0x7f; });
}

bool auth_check_que(std::string_view name, std::string_view password, int request_id, std::string_view address) {
    dmsg("auth_check_que(%s,%s,%d,%s)\n", std::string(name).c_str(), "*******", request_id,
         std::string(address).c_str());
    if (!auth_is_pop()) return auth_ex_check_que(name, password, request_id, address);
    return words_ok(name, password) && pop_check_que(name, password, request_id);
}

bool auth_ex_check_que(std::string_view name, std::string_view password, int request_id, std::string_view address) {
    if (!words_ok(name, password)) return false;
    const std::string user = ext_auth_translate_name(name, true);
    return ask(purpose::check, "check " + user + " " + std::string(password), user, request_id, address);
}

bool auth_ex_cookie_check(std::string_view cookie, int request_id, std::string_view address) {
    if (!words_ok(cookie)) return false;
    const std::string id = std::to_string(request_id);
    return ask(purpose::cookie, "cookie_check " + id + " " + ext_auth_translate_name(cookie, true), id, request_id,
               address);
}

bool auth_ex_lookup(std::string_view name, int request_id) {
    if (!words_ok(name)) return false;
    const std::string user = ext_auth_translate_name(name, true);
    return ask(purpose::lookup, "lookup " + user, user, request_id, "");
}

bool auth_is_programs_refusal(std::string_view text) {
    return text.starts_with("-ERR") && text != lang_oget(aborted_reply) && text != lang_oget(ex_failure_reply);
}

bool auth_ex_cmd(std::string line, std::string shown, std::string_view name) {
    return enqueue({purpose::write_back, std::move(line), std::move(shown), ext_auth_translate_name(name, true)});
}

void auth_run() {
    if (!auth_waiting()) return;
    take_replies();
    drop_abandoned_requests();
    hand_out();

    // An answer runs the rest of its request, which may ask again or replace the programs.
    std::list<auth_request> done;
    for (auto request = requests.begin(); request != requests.end();)
        if (const auto current = request++; current->is_done()) done.splice(done.end(), requests, current);
    for (const auth_request& request : done) auth_done(request);
}

bool auth_waiting() {
    return !requests.empty() || ex_busy();
}

/*
 * Plays the receiving side of SMTP on a thread of its own, one connection after another. For each
 * command talk asks reply_to, which records it and picks a scripted or a usual reply; a mail is
 * stored once its final "." is accepted. The test's thread reads the results meanwhile, so
 * script_, commands_ and mails_ are touched only under mutex_, and the readers hand out copies.
 */
#include "support/test_relay.h"

#include <algorithm>

namespace {

constexpr auto look_up_interval = 50ms;  // how soon the thread notices that it is to end

std::string usual_reply(std::string_view command) {
    if (command == "(connect)") return "220-relay.example\r\n220 ready";
    if (command == "DATA") return "354 go ahead";
    return command == "QUIT" ? "221 bye" : "250 ok";
}

}  // namespace

std::string relayed_mail::header(std::string_view name) const {
    // The leading line end stands where an HTTP reply has its status line, so that the header
    // lookup for HTTP can serve for mail.
    return http_reply{.head = "\r\n" + text.substr(0, text.size() - body().size())}.header(name);
}

std::string relayed_mail::body() const {
    const size_t gap = text.find("\r\n\r\n");
    return gap == text.npos ? "" : text.substr(gap + 4);
}

test_relay::test_relay() {
    thread_ = std::thread([this] {
        while (!ending_)
            if (connection server = listener_.accept(look_up_interval)) talk(server);
    });
}

test_relay::~test_relay() {
    // Must come before the join: the accept loop and read_line both look at this flag to find
    // their end.
    ending_ = true;
    thread_.join();
}

std::string test_relay::settings() const {
    return "smtp_host 127.0.0.1:" + std::to_string(listener_.port()) + "\n";
}

void test_relay::answer(std::string command, std::string reply, int times) {
    const std::lock_guard lock(mutex_);
    script_.push_back({std::move(command), std::move(reply), times});
}

relayed_mail test_relay::wait_for(std::string_view part, std::chrono::milliseconds limit) const {
    relayed_mail found;
    const auto has_come = [&] {
        const std::lock_guard lock(mutex_);
        // The lock is held only for one look, so the relay's thread can store mails between two
        // polls.
        const auto mail = std::ranges::find_if(
            mails_, [&](const relayed_mail& each) { return contains(each.to, part) || contains(each.text, part); });
        if (mail != mails_.end()) found = *mail;
        return bool(found);
    };
    eventually(has_come, limit);
    return found;
}

std::vector<relayed_mail> test_relay::mails() const {
    const std::lock_guard lock(mutex_);
    return mails_;
}

std::vector<std::string> test_relay::commands() const {
    const std::lock_guard lock(mutex_);
    return commands_;
}

bool test_relay::wait_for_command(std::string_view command, int times) const {
    return eventually([&] { return std::ranges::count(commands(), command) >= times; });
}

// With its line end; "" when the conversation is over.
std::string test_relay::read_line(connection& server) const {
    std::string line;
    while (!line.ends_with('\n')) {
        const std::string more = server.read_line();
        // An empty piece alone may just mean that the short patience ran out; a line that has
        // begun is then kept and continued.
        if (more.empty() && (server.ended() || ending_)) return "";
        line += more;
    }
    return line;
}

std::string test_relay::reply_to(const std::string& command) {
    const std::lock_guard lock(mutex_);
    commands_.push_back(command);
    // The earliest entry with uses left wins. After answer("RCPT", "550 no", 2), two recipients
    // are refused and the third gets "250 ok", unless a later entry fits.
    for (scripted_reply& scripted : script_)
        if (scripted.times > 0 && command.starts_with(scripted.command)) {
            scripted.times--;
            return scripted.reply;
        }
    return usual_reply(command);
}

void test_relay::talk(connection& server) {
    server.patience = look_up_interval;
    relayed_mail mail;
    for (std::string command = "(connect)";;) {
        const std::string reply = reply_to(command);
        // A new sender starts an empty mail, so a second mail on the same connection inherits no
        // text.
        if (command.starts_with("MAIL FROM:")) mail = {.from = command.substr(command.find(':') + 1)};
        if (command.starts_with("RCPT TO:")) mail.to = command.substr(command.find(':') + 1);
        if (command == "." && reply.starts_with('2')) {
            // Taken only here, after reply_to has released it: the mutex is not recursive.
            const std::lock_guard lock(mutex_);
            mails_.push_back(mail);
        }
        if (reply.empty() || !server.send(reply + "\r\n") || command == "QUIT") return;

        std::string line = read_line(server);
        // Text lines are gathered without being recorded as commands. The closing "." ends the
        // loop and becomes the next command, so it can have a scripted reply too.
        for (; reply.starts_with("354") && !line.empty() && line != ".\r\n"; line = read_line(server))
            mail.text += line;
        if (line.empty()) return;
        command = line.substr(0, line.find_first_of("\r\n"));
    }
}

// chat_site.h: a running server with ann (the administrator, 1), bob (2) and cid (3) at desktop clients and dan (4) at
// a browser. The test plays server 2 (`peer`).
#pragma once

#include "base/lib_text.h"
#include "messages/message_site.h"
#include "support/group_fixture.h"

// A desktop client's connection that stays open for pushes.
class pushes {
public:
    pushes(const test_server& server, const test_user& user) : user_(user), held_(connection::to(server.port)) {}

    // The answer; what is pushed before it is kept for next().
    std::string send(const std::string& command, form_fields fields) {
        fields.insert(fields.end(),
                      {{"cmd", command}, {"tok", user_.token}, {"v1", user_.version}, {"zelvik_listen", "true"}});
        held_.send(post_request("/parlevo", form_text(fields), "Connection: keep-alive\r\nPragma: no-cache\r\n"));
        return answer();
    }
    std::string fetch(const std::string& path) {
        held_.send(get_request(path, "Connection: keep-alive\r\n"));
        return answer();
    }

    std::string next() {
        if (early_.empty()) return read_reply(held_).body;
        const std::string first = early_.front();
        early_.erase(early_.begin());
        return first;
    }

    // All that has been pushed since the last look. The answer to a question comes behind it, so nothing is waited for.
    std::string all() {
        send("login_check", {});
        std::string text;
        while (!early_.empty()) text += next();
        return text;
    }

    void close() { held_.close(); }

private:
    std::string answer() {
        for (;;) {
            const http_reply reply = read_reply(held_);
            if (reply.header("KaltoMessage") != "true") return reply.body;
            early_.push_back(reply.body);
        }
    }

    const test_user& user_;
    connection held_;
    std::vector<std::string> early_;
};

class chat_site : public testing::Test {
protected:
    [[nodiscard]] bool start(const std::string& settings = "") {
        server.set(settings + "chat_timeout 1 hour\n");  // however slow the machine, nobody is taken to have gone
        server.write("hosts.dat", "2 far.example 127.0.0.1 " + std::to_string(peer.port()) + " /parlevo\n");
        return server.start() && sign_up(ann) && sign_up(bob) && sign_up(cid) && sign_up(dan);
    }

    static bool sign_up(test_user& user) {
        user.post({{"cmd", "r_newuser"},
                   {"user", user.name},
                   {"display", ascii_upper(user.name[0]) + user.name.substr(1)},
                   {"email", user.name + "@test.example"},
                   {"pass", user.password},
                   {"pass2", user.password}});
        return user.login();
    }

    std::string from_peer(const std::string& command, form_fields fields) const {
        fields.insert(fields.end(), {{"cmd", "host_cmd"}, {"host_id", "2"}, {"host_cmd", command}});
        return server.post(fields).body;
    }

    // The fields of the next host command that comes to the peer.
    std::string peer_answers(const std::string& line) {
        connection call = peer.accept();
        const std::string fields = read_reply(call).body;
        call.send("HTTP/1.0 200 OK\r\nContent-Length: " + std::to_string(line.size()) + "\r\n\r\n" + line);
        return fields;
    }

    test_server server;
    listener peer;
    test_user ann{server, "ann", desktop_client}, bob{server, "bob", desktop_client},
        cid{server, "cid", desktop_client}, dan{server, "dan"};
};

inline std::string message_of(test_user& user, int mid) {
    return user.send("show_msg_content", {{"mid", std::to_string(mid)}}).body;
}

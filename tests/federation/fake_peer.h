// fake_peer.h: the test as one end of the link between a master and a slave.
#pragma once

#include <gtest/gtest.h>

#include "base/lib_encode.h"
#include "core/kalto.h"
#include "federation/link.h"
#include "support/test_network.h"

inline const std::string our_version = lib_encode(kalto_program_version());  // as in a form

struct fake_peer {
    connection socket;

    // ---- The login

    std::string post(const std::string& form) {
        socket.send("POST /parlevo HTTP/1.0 200\r\nConnection: keep-alive\r\n" + form_rest(form));
        return next_body();
    }

    void respond(const std::string& form) { socket.send("HTTP/1.0 200 OK\r\n" + form_rest(form)); }

    // As a slave; the status.
    std::string log_in(int hid, const std::string& password = "pw", const std::string& version = "2.9e") {
        const std::string challenge = post("cmd=tomaster_login_request&my_version=" + version);
        const int code = std::stoi(match_of(challenge, "&code=([0-9]+)").value_or("0"));
        const std::string status = post("cmd=tomaster_login_now&thishid=" + std::to_string(hid) +
                                        "&pass=" + std::to_string(slave_hash(code)) + "&pwd=" + password);
        return match_of(status, "&status=([^&]*)").value_or(status);
    }

    // As a master.
    void let_in(const std::string& version = "2.9e") {
        next_body();
        respond("cmd=toslave_login_now&code=5&my_version=" + version);
        next_body();
        respond("cmd=toslave_login_status&status=oK&version=" + version);
    }

    // ---- Data messages

    static std::string message(const std::string& name, const std::string& data, int id = -1) {
        const std::string body = "cmd " + name + " " + std::to_string(id) + "\r\n" + data;
        return "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body + "\r\n";
    }

    void send(const std::string& name, const std::string& data, int id = -1) { socket.send(message(name, data, id)); }

    // "name id|data" of the next message that is no sign of life; "" when the link has ended.
    std::string next() {
        std::string body;
        do body = next_body();
        while (body.starts_with("cmd update "));
        const size_t end = body.find("\r\n");
        return end == body.npos ? body : body.substr(4, end - 4) + "|" + body.substr(end + 2);
    }

    // The data of the next message of that name.
    std::string await(const std::string& name) {
        for (std::string each; !(each = next()).empty();)
            if (each.starts_with(name + " ")) return each.substr(each.find('|') + 1);
        return "(the link has ended)";
    }

    // As a slave: all that the master sends until it has dealt with what it was sent, a line for each message.
    std::string all_so_far() {
        send("user_list", "0 0 0 0 0 0\n", 999);
        std::string all;
        for (std::string each; !(each = next()).empty() && !each.starts_with("reply_user_list 999");)
            all += each + (each.ends_with('\n') ? "" : "\n");
        return all;
    }

    std::string next_body() {
        head = socket.read_until("\r\n\r\n");
        const std::string body = socket.read(std::stoul(match_of(head, "Content-Length: ([0-9]+)").value_or("0")));
        EXPECT_TRUE(socket.read(2) == "\r\n" || socket.ended());
        return body;
    }

    std::string head = {};  // of the last that was read

private:
    static std::string form_rest(const std::string& form) {
        return "Content-Type: application/x-www-form-urlencoded\r\nContent-Length: " + std::to_string(form.size() + 3) +
               "\r\n\r\n" + form + "&\r\n\r\n";
    }
};

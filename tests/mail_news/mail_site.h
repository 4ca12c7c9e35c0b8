// mail_site.h: a server that takes mail and serves news, the clients that talk to it, and a look at what it has stored.
#pragma once

#include <gtest/gtest.h>

#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "discussions/item_record.h"
#include "messages/umsg.h"
#include "support/group_fixture.h"
#include "support/test_relay.h"
#include "support/test_user.h"

#define EXPECT_HAS(text, part) EXPECT_PRED2(contains, text, part)
#define EXPECT_LACKS(text, part) EXPECT_PRED2(std::not_fn(contains), text, part)

using lines = std::vector<std::string>;

// Either end of a conversation in lines.
struct line_talk {
    connection peer;

    std::string hear() { return std::string(str_trim_right(peer.read_line(), "\r\n")); }
    // Its LFs become CR LF.
    void tell(const std::string& text) { peer.send(str_replace(text, "\n", "\r\n") + "\r\n"); }
    std::string say(const std::string& text) { return tell(text), hear(); }

    // Up to the final dot, with LF line ends and the doubled dots as they came.
    std::string hear_text() {
        std::string text;
        for (std::string line; (line = hear()) != "." && !peer.ended();) text.append(line).append("\n");
        return text;
    }
    // The text behind a good reply; else that reply.
    std::string fetch(const std::string& command) {
        const std::string reply = say(command);
        return reply.starts_with('2') || reply.starts_with('1') ? hear_text() : reply;
    }
    std::string post(const std::string& article) {
        const std::string reply = say("POST");
        return reply.starts_with("340") ? say(article + "\n.") : reply;
    }
    std::string mail(const std::string& from, const lines& recipients, const std::string& text) {
        say("MAIL FROM:<" + from + ">");
        for (const std::string& to : recipients)
            if (std::string reply = say("RCPT TO:<" + to + "@x>"); !reply.starts_with("250")) return reply;
        say("DATA");
        return say(text + "\n.");
    }
};

struct exchange {
    std::string said, answer;
};
inline void expect_answers(line_talk& talk, const std::vector<exchange>& script) {
    for (const exchange& each : script) EXPECT_EQ(talk.say(each.said), each.answer) << each.said;
}

inline std::string article(const std::string& subject, const std::string& headers = "",
                           const std::string& body = "text", const std::string& groups = "local.test") {
    return "From: Sue <sue@far.example>\nNewsgroups: " + groups + "\nSubject: " + subject + "\n" + headers + "\n" +
           body;
}

// The last headers, and the body, of a mail with a text and files named f1.bin and so on.
constexpr const char* with_files_header = "MIME-Version: 1.0\nContent-Type: multipart/mixed; boundary=cut\n";
inline std::string with_files(const std::string& text, const lines& files) {
    std::string body = "--cut\nContent-Type: text/plain\n\n" + text + "\n";
    for (size_t i = 0; i < files.size(); i++)
        body += "--cut\nContent-Type: application/x-test; name=f" + std::to_string(i + 1) +
                ".bin\nContent-Transfer-Encoding: base64\n\n" + encode_base64(files[i]) + "\n";
    return body + "--cut--";
}

inline gdat news_group(int gid, const std::string& title, std::initializer_list<group_flag> more_flags = {}) {
    gdat group = test_group(gid, title, {group_flag::isgroup, group_flag::isnntp, group_flag::defaultpost});
    for (const group_flag flag : more_flags) group.flags.set(flag);
    return group;
}

struct mail_site {
    // It has the group 1, local.test, unless the test writes others.
    explicit mail_site(const std::string& settings = "", long disk_kb = 0)
        : server(relay.settings() + "email_from robot@test.example\nsmtp_listen true\nnntp_listen true\nsmtp_port " +
                     std::to_string(smtp_port) + "\nnntp_port " + std::to_string(nntp_port) +
                     "\nnntp_must_auth false\nmax_daily_anonymous_nntp_posts_per_ip -1\nlog_error on 10MB 2 flush\n",
                 disk_kb) {
        server.set(settings);
        write_groups(server.dir(), {news_group(1, "local.test Tests")});
    }

    [[nodiscard]] bool start() {
        return server.start() && eventually([&] { return bool(connection::to(nntp_port)); });
    }

    line_talk smtp(const char* from_address = "127.0.0.1") const {
        line_talk talk{connection::to(smtp_port, from_address)};
        talk.hear();
        talk.say("HELO a");
        return talk;
    }

    // Logged in, when a user is given.
    line_talk reader(const test_user* user = nullptr, const char* from_address = "127.0.0.1") const {
        line_talk talk{connection::to(nntp_port, from_address)};
        talk.hear();
        if (user)
            expect_answers(talk, {{"AUTHINFO USER " + user->name, "381 Password Required"},
                                  {"AUTHINFO PASS " + user->password, "281 OK"}});
        return talk;
    }

    std::string fetch(const std::string& command, const std::string& group = "local.test") const {
        line_talk talk = reader();
        talk.say("GROUP " + group);
        return talk.fetch(command);
    }

    std::vector<umsg> messages_of(int uid) const {
        constexpr size_t first_record_at = 17009;
        const std::string bucket = server.read("users/u0/" + std::to_string(uid) + "/m0/m0.dat");
        std::vector<umsg> messages;
        for (const std::string& line : line_split(bucket.substr(std::min(bucket.size(), first_record_at))))
            if (const std::optional<umsg> message = umsg_decode(line); message && message->from_uid == outside_uid)
                messages.push_back(*message);
        return messages;
    }
    umsg last_message_of(int uid) const {
        const std::vector<umsg> messages = messages_of(uid);
        return messages.empty() ? umsg() : messages.back();
    }

    gdat group(int position = 0) const {
        return gdat_decode(server.read("groups.dat").substr(4 + position * gdat_size));
    }
    idx_item item(int n) const {  // of group 1, below 100
        return idx_item_decode(server.read("items/1/i_100.idx").substr(36 + n * idx_item_bytes, idx_item_bytes));
    }

    const int smtp_port = free_port(), nntp_port = smtp_port + 1;
    test_relay relay;
    test_server server;
    test_user ann{server, "ann"}, bob{server, "bob"};  // the first who is created is the administrator
};

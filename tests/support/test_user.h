// test_user.h: somebody at a browser or a desktop client, with his token and his cookies.
//
//     test_user ann(server, "ann"), bob(server, "bob", desktop_client);
//     ASSERT_TRUE(ann.join() && bob.join());  // the first account is the administrator
//     EXPECT_TRUE(contains(ann.send("cmd_friends").body, "Bob"));
//     ann.upload("u_send_message", {{"message", "Look"}}, {{"file_1", "a.txt", "text/plain", "ABC"}});
#pragma once

#include <map>

#include "support/test_server.h"

constexpr const char* desktop_client = "2.9e";  // a version; a browser has none

struct uploaded_file {
    std::string field, name, type, bytes;
};

class test_user {
public:
    test_user(const test_server& server, std::string user_name, std::string client_version = "");

    std::string name, password = "abcdefgh";
    std::string version;
    std::string address = "127.0.0.1";  // where his requests come from: any of 127.*
    std::map<std::string, std::string> cookies;
    std::string site_cookie(std::string_view name) const;  // the name of one that is for this server
    std::string extra_headers;                             // of each request: "Referer: ...\r\n"

    // From the last login that succeeded
    int hid = 0, uid = 0;
    std::string token;

    bool create();                               // makes the account, or sets its password
    bool login(const form_fields& fields = {});  // false when the reply has no token, which leaves the old one
    bool join() { return create() && login(); }
    void logout();  // the token stays, for a test to try

    // These add the token, and a desktop client's version.
    http_reply send(std::string_view command, form_fields fields = {});  // as a form does
    http_reply get(std::string_view query);                              // as a link does: "cmd=user_list&uid=2"
    http_reply upload(std::string_view command, form_fields fields, const std::vector<uploaded_file>& files);
    // A desktop client's connection for pushed messages, after the reply to cmd_updates: read each with read_reply.
    connection listen();

    // These add only the cookies.
    http_reply visit(std::string_view target);
    http_reply post(const form_fields& fields);
    std::string headers() const;  // of each: his cookies and extra_headers

    bool take_token(const http_reply& reply);  // of a login that came about in another way
    // The same user, as he follows a link to another server of the installation (test_network.h).
    test_user visiting(const test_server& other) const;
    http_reply last;  // the reply to his last request

private:
    form_fields with_session(std::string_view command, form_fields fields) const;
    http_reply exchange(const std::string& request);

    const test_server& server_;
};

// message_site.h: a running server with ann (the administrator) and bob at browsers, and cid at a desktop client.
#pragma once

#include <gtest/gtest.h>

#include "support/test_user.h"

struct message_site {
    explicit message_site(const std::string& settings = "") : server(settings) {}

    [[nodiscard]] bool start() { return server.start() && ann.join() && bob.join() && cid.join(); }

    test_server server;
    test_user ann{server, "ann"}, bob{server, "bob"}, cid{server, "cid", desktop_client};
};

#define EXPECT_HAS(text, part) EXPECT_PRED2(contains, text, part)
#define EXPECT_LACKS(text, part) EXPECT_PRED2(std::not_fn(contains), text, part)

// The page that a command ends on, after a redirect too.
inline std::string page_after(test_user& user, std::string_view command, const form_fields& fields = {}) {
    const std::string location = user.send(command, fields).header("Location");
    return location.empty() ? user.last.body : user.visit(location).body;
}

inline std::string write_to(test_user& from, const std::string& to, const std::string& text, form_fields more = {}) {
    more.insert(more.end(), {{"to", to}, {"message", text}});
    return page_after(from, "u_send_message", more);
}

inline void prefer(test_user& user, const std::string& name, const std::string& value) {
    user.send("cmd_save_prefs", {{"is_" + name, "1"}, {name, value}});
}

// The ids on a page of his list, from the top: "3 2 1".
inline std::string listed(test_user& user, const std::string& query = "") {
    const std::string page = user.get("cmd=read_old_messages&" + query).body;
    const std::string mark = user.version.empty() ? "name=\"c_i_" : "msg_info ";
    std::string ids;
    for (size_t at = page.find(mark); at != page.npos; at = page.find(mark, at + 1))
        ids += (ids.empty() ? "" : " ") + std::to_string(std::atoi(page.c_str() + at + mark.size()));
    return ids;
}

inline std::string opened(test_user& user, int mid) {
    return page_after(user, "show_msg", {{"mid", std::to_string(mid)}});
}

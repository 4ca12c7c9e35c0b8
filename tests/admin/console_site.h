// console_site.h: a running server whose console has a password, and the forms of its pages as a browser sends them.
#pragma once

#include <gtest/gtest.h>

#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "support/test_user.h"

// Plays the browser for a console that asks for a password. A page fetched by show() goes through
// form_of(), which reads its fields out of the HTML, with() lays the changes over them, and send()
// posts the result to /admin; save() does all of this in one call. SetUp() stores the password
// before the server starts, and login holds the matching header, ended by its own line break so
// that more headers can follow it.
inline std::string basic(const std::string& credentials) {
    return "Authorization: Basic " + encode_base64(credentials) + "\r\n";
}

// The fields of the page's form with that command: no box that is not ticked, and of a list the chosen entry.
inline form_fields form_of(const std::string& page, const std::string& command) {
    const size_t within = page.find("name=\"cmd\" value=\"" + command + '"');
    if (within == page.npos) return {};
    const auto attribute = [](std::string_view tag, const std::string& name) -> std::optional<std::string> {
        const size_t at = tag.find(' ' + name + "=\"");
        if (at == tag.npos) return {};
        std::string value(str_until(tag.substr(at + name.size() + 3), "\""));
        // &amp; comes last. Decoded first, it would turn "&amp;lt;" into "&lt;" and then into "<",
        // where "&lt;" is right.
        for (const auto& [from, to] : {std::pair{"&quot;", "\""}, {"&lt;", "<"}, {"&gt;", ">"}, {"&amp;", "&"}})
            value = str_replace(value, from, to);
        return value;
    };
    form_fields fields;
    // Goes from tag to tag, from the last "<form" before the command to the end of that form, so
    // other forms on the page are left out.
    for (size_t at = page.rfind("<form", within); at < page.find("</form>", within); at = page.find('<', at + 1)) {
        const std::string_view tag = str_until(std::string_view(page).substr(at), ">");
        const auto name = attribute(tag, "name");
        const bool is_box = contains(tag, "\"checkbox\"") || contains(tag, "\"radio\"");
        // A select enters the list with "?" as its value. The first option replaces that, and a
        // later one only if it is marked as selected.
        if (tag.starts_with("<option") && (fields.back().second == "?" || tag.ends_with(" selected")))
            fields.back().second = attribute(tag, "value").value_or("");
        else if (name && (!is_box || tag.ends_with(" checked")))
            fields.emplace_back(*name, attribute(tag, "value").value_or(is_box ? "on" : tag[1] == 's' ? "?" : ""));
    }
    return fields;
}

inline form_fields with(form_fields fields, const form_fields& changes) {
    for (const auto& change : changes) {
        // All earlier fields of that name go, so of two changes with the same name the last one
        // holds. Changed fields end up at the end.
        std::erase_if(fields, [&](const auto& field) { return field.first == change.first; });
        fields.push_back(change);
    }
    return fields;
}

class console_site : public testing::Test {
protected:
    explicit console_site(std::string_view settings = "") : server(settings) {}

    void SetUp() override {
        ASSERT_EQ(server.tool({"-set_admin", "sesame"}).status, 0);
        ASSERT_TRUE(server.start());
    }

    std::string show(const std::string& query) const { return server.get("/admin?" + query, login).body; }
    std::string send(const form_fields& fields, const std::string& headers = "") const {
        return http_exchange(server.port, post_request("/admin", form_text(fields), login + headers)).body;
    }
    // Opens a page and sends its form back, with these changes.
    std::string save(const std::string& page, const std::string& command, const form_fields& changes = {}) const {
        const form_fields fields = form_of(show("cmd=" + page), command);
        // Without the form, only the changes would be sent, and the test would go on with a
        // request that no browser makes.
        EXPECT_FALSE(fields.empty()) << page;
        return send(with(fields, changes));
    }

    test_server server;
    const std::string login = basic("zovav:sesame");
};

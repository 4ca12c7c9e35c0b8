// answers.h: what the account commands answer a browser or a desktop client, in a form that is easy to compare.
#pragma once

#include <gtest/gtest.h>

#include "support/test_user.h"

// The note of a page, or the message of a desktop client's answer, behind "+" for success and "-" for failure.
inline std::string outcome_of(const http_reply& reply) {
    if (const auto result = match_of(reply.body, "^result ([a-z]+)"))
        return (*result == "success" ? "+" : "-") + match_of(reply.body, "^message ([^\r]*)").value_or("");
    if (const auto bad = match_of(reply.body, "class=\"note bad\" role=\"alert\">([^<]*)")) return "-" + *bad;
    if (const auto good = match_of(reply.body, "class=\"note good\" role=\"status\">([^<]*)")) return "+" + *good;
    return "";
}

inline testing::AssertionResult answers(const http_reply& reply, std::string_view beginning) {
    const std::string outcome = outcome_of(reply);
    if (outcome.starts_with(beginning)) return testing::AssertionSuccess();
    return testing::AssertionFailure() << (outcome.empty() ? reply.body : outcome);
}

// One field of each line of a desktop client's answer that begins with the word, joined by blanks.
inline std::string column_of(const http_reply& reply, const std::string& word, int field) {
    const std::string pattern = "^" + word + " ([^:\r]*:){" + std::to_string(field) + "}[^:\r]*";
    std::string column, rest = reply.body;
    while (const auto start = match_of(rest, "(" + pattern + ")")) {
        column += (column.empty() ? "" : " ") + start->substr(field ? start->rfind(':') + 1 : word.size() + 1);
        rest.erase(0, rest.find('\n', rest.find(*start)) + 1);
    }
    return column;
}

// His line in users.dat.
inline std::string record_of(const test_server& server, const std::string& name) {
    return match_of(server.read("users.dat"), "^(v:[^\n]*\\|0:" + name + "\\|[^\n]*)").value_or("");
}

inline form_fields operator+(form_fields fields, const form_fields& more) {
    fields.insert(fields.end(), more.begin(), more.end());
    return fields;
}

inline form_fields sign_up_form(const std::string& name) {
    return {{"user", name}, {"display", "Somebody"}, {"pass", "abcdefgh"}, {"pass2", "abcdefgh"}};
}

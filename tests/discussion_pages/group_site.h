// group_site.h: a running server with ann (the administrator), bob and cid at browsers, and dan at a desktop client.
#pragma once

#include <gtest/gtest.h>

#include "base/lib_text.h"
#include "support/test_user.h"

// EXPECT_PRED2 prints both texts when the check fails, so the page that disappointed can be read
// in the test's output.
#define EXPECT_HAS(text, part) EXPECT_PRED2(contains, text, part)
#define EXPECT_LACKS(text, part) EXPECT_PRED2(std::not_fn(contains), text, part)

// Appends without replacing: {{"title", "Chess"}} + {{"title", "Lounge"}} holds two titles, and
// the tests count on the server taking the later one. A bare braced list cannot stand beside +,
// hence the form_fields{...} at the calls.
inline form_fields operator+(form_fields fields, const form_fields& more) {
    fields.insert(fields.end(), more.begin(), more.end());
    return fields;
}

// Ids are texts here, as forms have them.
inline form_fields article(const std::string& gid, int n) {
    return {{"gid", gid}, {"item", std::to_string(n)}};
}

struct group_site {
    // The daily line follows the settings, so each setting needs its own newline. A test that
    // wants a limit sets it after the start and reloads.
    explicit group_site(const std::string& settings = "") : server(settings + "max_daily_posts_per_user -1\n") {}

    // The order of joining gives the user numbers that tests write out: bob is 2, cid 3, dan 4.
    [[nodiscard]] bool start() { return server.start() && ann.join() && bob.join() && cid.join() && dan.join(); }

    // The command's page, with this template in place of its own.
    std::string probe(test_user& user, std::string_view command, const form_fields& fields, const std::string& page) {
        // Named by the hash of its text, so a different page gets a different file.
        const std::string name = "probe" + std::to_string(std::hash<std::string>()(page)) + ".htm";
        // On failure the message alone comes out, so one EXPECT_EQ can compare a result or a
        // refusal. The file must lie in the folder for the user's kind of client.
        server.write((user.version.empty() ? "tpl/" : "tplzk/") + name,
                     "||ifdef||is_failure||||message||||else||" + page + "||endif||\\\n");
        return user.send(command, fields + form_fields{{"tpl_page", name}}).body;
    }

    // Options given replace the default instead of adding to it: with only isprivate, members
    // cannot post unless they get that right.
    std::string create(test_user& owner, const std::string& title,
                       const form_fields& options = {{"defaultpost", "on"}}) {
        return probe(owner, "r_newgroup", form_fields{{"title", title}} + options, "||gid||");
    }

    // Its number, or the refusal.
    std::string post(test_user& author, const std::string& gid, const std::string& subject,
                     const form_fields& more = {}) {
        // An "item" in more makes it a reply, "edit_item" an edit.
        const form_fields usual{
            {"gid", gid}, {"subject", subject}, {"message", "Text of " + subject}, {"new_tpl_style", "1"}};
        return probe(author, "r_post", usual + more, "||item||");
    }

    std::string reply(test_user& author, const std::string& gid, int to) {
        return post(author, gid, "Reply", {{"item", std::to_string(to)}});
    }

    std::string post_files(test_user& author, const std::string& gid, const std::vector<std::string>& contents,
                           const form_fields& more = {}) {
        std::vector<uploaded_file> files;
        for (const std::string& bytes : contents) {
            // Two contents become attach with file1.txt and attach2 with file2.txt.
            const std::string number = std::to_string(files.size() + 1);
            files.push_back(
                {files.empty() ? "attach" : "attach" + number, "file" + number + ".txt", "text/plain", bytes});
        }
        return author
            .upload("r_post", form_fields{{"gid", gid}, {"subject", "With files"}, {"message", "See"}} + more, files)
            .body;
    }

    // The numbers on a page of the list, each with a blank behind it.
    std::string listed(test_user& reader, const std::string& gid, const form_fields& more = {}) {
        return probe(reader, "group_items", form_fields{{"gid", gid}} + more,
                     "||begin_line||||item_num|| ||end_line||");
    }

    // The boxes are the fields' middle words: "post", "moderate", "ban".
    std::string set_member(test_user& editor, const std::string& gid, const test_user& member,
                           const std::vector<std::string>& boxes) {
        form_fields row{{"gid", gid},
                        {"c_i_0", "1"},
                        {"c_hid_0", std::to_string(member.hid)},
                        {"c_uid_0", std::to_string(member.uid)},
                        {"c_display_0", member.name}};
        for (const std::string& box : boxes) row.emplace_back("c_" + box + "_0", "on");
        return editor.send("r_members_set", row).body;
    }

    // Must stand before the users, which are constructed with it and destroyed before it.
    test_server server;
    test_user ann{server, "ann"}, bob{server, "bob"}, cid{server, "cid"}, dan{server, "dan", desktop_client};
};

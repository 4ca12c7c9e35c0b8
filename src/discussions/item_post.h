// item_post.h: the one way into a local group for articles and chat lines, whoever brings them, and the editing of
// what is there. Owns the reject words.
//
// item_put_tof numbers the item itself. It writes the text, then the index record, then the group's counts, and only
// with the last of these does the item exist: after a failure there is no number to give back, and a killed server
// leaves the whole item or none. Who needs the number beforehand, for a Message-ID or for ifile_add, asks
// group_get_next_id, and posts before he returns to the loop.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

constexpr size_t item_max_bytes = 100'000;  // of a text as it is handed in

struct item_parameters {
    int from_hid = 0, from_uid = 0;  // 0 or less: the sender is no user
    int to_hid = 0, to_uid = 0;      // 0: for everybody
    int reply_to = 0;                // 0 or less: none
    std::vector<int> fids = {};      // the attached files, at most 10; after a failure they are the caller's to delete
    bool files_withheld = false;
    int attach_bytes = 0;
    bool add_footer = false;  // post.add, as the setting add_footers says
    bool is_article = false;  // else a chat line: "From: name\nSubject: the line\n\n"
    bool pull_tell = false;   // pass it on to the upstream news server once it is accepted
    bool log_post = false;
    bool moderate = false;  // the group's moderation applies
    bool is_encrypted = false, is_signed = false;
    std::string poster_name = {};
    bool is_edited = false;    // a copy of one with item_flag::edited, whose poster_name it has
    bool is_move = false;      // for the log
    bool no_email = false;     // the members are not told
    bool tell_servers = true;  // of the group's new counts
    size_t added_bytes = 0;    // what the caller has put around the author's text: not counted against item_max_bytes
};

struct item_outcome {
    int number = 0;          // 0: refused or failed, and item_err says why
    bool waiting = false;    // for a moderator
    bool disk_full = false;  // no room, or a write failed: the same text may be taken later

    explicit operator bool() const { return number > 0; }
};

// Checks the text, adds the footer, stores it, links it into its thread, holds it for a moderator where the group
// wants that, queues it for the search index, counts it for its author, and tells the members and the news server.
// Whether the sender may post is for the caller to ask.
[[nodiscard]] item_outcome item_put_tof(int gid, std::string_view text, const item_parameters& params);

// Replaces the text of a live item, and with it author, subject and date as its headers give them. An article keeps the
// current user as its editor. On failure the old text stays. The members are not told: see member_email.
[[nodiscard]] item_outcome item_rewrite(int gid, int n, std::string_view text, size_t added_bytes = 0);

// What both check first: free disk space, reject words, size. Unless it is ok, item_err says why.
enum class item_verdict { ok, refused, disk_full };
item_verdict item_is_ok(bool is_article, std::string_view text, int64_t attach_bytes, size_t added_bytes);

void item_ini_loaded();  // after every load of the settings
bool item_contains_reject_words(bool is_article, std::string_view text);
std::string item_get_footer(int gid);

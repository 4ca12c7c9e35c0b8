// item_site.h: group_site with three groups: a public discussion, a moderated one and a chat room.
#pragma once

#include "base/lib_date.h"
#include "base/lib_path.h"
#include "discussions/group_site.h"
#include "discussions/item_text.h"

using number_list = std::vector<int>;

class item_site : public group_site {
protected:
    // These are the group numbers. The room lacks isgroup, and a post of headers alone there gets
    // no text file.
    static constexpr int open = 1, moderated = 2, room = 3;

    item_site() {
        start_with({test_group(open, "comp.misc Open", {isgroup, defaultpost}),
                    test_group(moderated, "comp.mod Checked", {isgroup, defaultpost, ismoderated, isnntp}),
                    test_group(room, " Lounge", {defaultpost})});
    }

    // A uid above 0 gives host 1, while by(0) stands for a sender without an account.
    static item_parameters by(int uid, int reply_to = 0) {
        return {.from_hid = uid > 0, .from_uid = uid, .reply_to = reply_to, .is_article = true, .moderate = true};
    }
    // A refused post fails the test with the reason but does not end it.
    static int put(int gid, const std::string& text, const item_parameters& params = by(bob)) {
        const item_outcome posted = item_put_tof(gid, text, params);
        EXPECT_TRUE(posted) << item_err();
        return posted.number;
    }
    static int reply(int to, int gid = open) { return put(gid, "From: Bob\nSubject: Re: Hello\n\nYes", by(bob, to)); }
    std::string dated(int days_ago) const { return "Date: " + lib_web_date_at(now - days_ago * day_s) + "\n\ntext"; }

    // A missing item comes back as an empty one, so a comparison fails instead of the program.
    static idx_item item(int n, int gid = open) { return idx_read_item2(gid, n).value_or(idx_item()); }
    static const gdat& group(int gid = open) { return *group_local(gid); }
    static int count_of_user(int uid, user_int field) { return uinfo_geti(uinfo_find(1, uid), field); }
    // Afterwards items are read from the files again, so tests use it to see what the disk really
    // holds.
    static void reopen() {
        item_close();
        restart();
    }
};

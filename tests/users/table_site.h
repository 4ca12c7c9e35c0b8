// table_site.h: the user table inside the test's own process, in an empty data directory, as host 1.
#pragma once

#include <gtest/gtest.h>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/kalto.h"
#include "core/vars.h"
#include "support/data_dir.h"
#include "users/pgroups.h"
#include "users/user_table.h"
#include "users/users_file.h"

// Gives each test a user table of its own. The constructor applies settings and then loads the
// hash, and the destructor closes the users file. Tests put records in with add, which hands back
// the table's own record, alter them by saving an edited copy, and may swap settings or permission
// groups while the table stays loaded.
class table_site : public testing::Test {
protected:
    table_site() {
        set("");
        uinfo_hash_load();
    }
    ~table_site() override { users_file_close(); }

    void set(const std::string& settings) {
        dir.load(settings + "\nlog_error on 10MB 2 flush");
        // Set again after each load, so that a test which swaps its settings still runs as host 1.
        set_host_id(1);
    }

    static Uinf record(int uid, std::string_view name, int hid = 1) {
        Uinf user{.hid = hid, .uid = uid};
        uinfo_sets(user, user_text::user, name);
        uinfo_sets(user, user_text::display, name);
        uinfo_sets(user, user_text::pass, "abcdefgh");
        return user;
    }

    // Saves a new user, and gives the table's record.
    static Uinf& add(int uid, std::string_view name, int hid = 1) {
        Uinf user = record(uid, name, hid);
        EXPECT_TRUE(uinfo_save(user, hid == 1));
        return *uinfo_find(hid, uid);
    }

    // True says that the save succeeded, not that the field took a new value.
    static bool change(const Uinf& stored, std::string_view field, std::string_view value) {
        Uinf user = stored;
        uinfo_set2(user, field, value, flag_truth::letters);
        return uinfo_save(user, true);
    }

    void use_groups(const std::string& file) {
        write_file(dir / "permission_groups.dat", read_file(source_path("data/" + file)));
        user_pgroups_load();
    }

    std::string users_dat() const { return read_file(dir / "users.dat"); }

    data_dir dir;
};

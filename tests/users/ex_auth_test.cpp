// Names, fields and changes as an external authentication program gets them.
#include "users/ex_auth.h"

#include <gtest/gtest.h>

#include "base/lib_misc.h"
#include "support/data_dir.h"
#include "users/ex_pool.h"
#include "users/popauth.h"
#include "users/uinfo.h"

namespace {

class ExAuth : public testing::Test {
protected:
    void TearDown() override { auth_free(); }

    void load(const std::string& settings) const {
        dir.load(settings + "\nauthent_process " + auth_program(dir.path()));
        uinfo_ext_auth_fields_init();
    }

    // What the program is told of this save.
    std::string told(const Uinf* old, Uinf changed) const {
        write_file(dir / "asked", "");
        const bool sent = uinfo_save_to_external_process(old, changed);
        EXPECT_TRUE(eventually([] { return auth_run(), !auth_waiting(); }));
        EXPECT_FALSE(sent && changed.pass_changed);
        return read_file(dir / "asked");
    }

    data_dir dir{"log_debug on 10MB 2 flush"};
};

Uinf with(Uinf user, user_text field, std::string_view text) {
    uinfo_sets(user, field, text);
    user.pass_changed = field == user_text::pass;
    return user;
}

}  // namespace

TEST_F(ExAuth, ANameGoesOutAndComesBackAsItWas) {
    const std::string addresses = "authent_uses_full_email_address true\nauthent_valid_domains my-mail.example";
    const struct {
        std::string settings, own, their;
    } cases[] = {
        {"", "a-b@c", "a-b@c"},
        {"authent_translate_values _ . yes no", "a_b.c", "a@b-c"},
        {"authent_translate_values _\nauth_append @x.example", "a_b", "a@b@x.example"},
        {addresses, "ann", "ann"},
        {addresses, "ann-x.example", "ann@x.example"},
        {addresses, "ann-marie-my-mail.example", "ann-marie@my-mail.example"},
        {addresses, "-ann-marie-x.example", "-ann-marie@x.example"},
    };
    for (const auto& [settings, own, their] : cases) {
        load(settings);
        EXPECT_EQ(ext_auth_translate_name(own, true), their);
        EXPECT_EQ(ext_auth_translate_name(their, false), own);
    }

    const auto user = [](const char* name) { return with({}, user_text::user, name); };
    EXPECT_TRUE(users_in_same_domain(user("a-b-my-mail.example"), user("c-d@my-mail.example")));
    EXPECT_FALSE(users_in_same_domain(user("a-x.example"), user("a-y.example")));
    load("");
    EXPECT_TRUE(users_in_same_domain(user("a-x.example"), user("a-y.example")));
}

TEST_F(ExAuth, OnlyChangesOfTheNamedFieldsAndAllowedPasswordsAreWrittenBack) {
    const std::string settings = "authent_process_num 1\nauthent_translate_values @ - yes no\n"
                                 "authent_translate_fields email=old email=mail junk\n";
    load(settings + "authent_write_fields nosuch gender f_banned email");
    auth_ini_loaded();
    const Uinf ann = with({.hid = host_id(), .uid = 1}, user_text::user, "ann");
    const Uinf with_password = with(ann, user_text::pass, "s3cret");
    Uinf banned = ann, stranger = with(ann, user_text::email, "x");
    uinfo_setf(banned, user_flag::banned, true);
    stranger.hid++;

    EXPECT_EQ(uinfo_ext_auth_translate_ext_name("mail"), "email");
    EXPECT_EQ(told(&ann, banned), "set ann (NULL) mail=\"\" f_banned=\"yes\" gender=\"0\" nosuch=\"\"\n");
    EXPECT_EQ(told(&ann, with(ann, user_text::email, "\"a\"\r\nset bob x")),
              "set ann (NULL) mail=\"'a'  set bob x\" f_banned=\"no\" gender=\"0\" nosuch=\"\"\n");
    EXPECT_EQ(told(&ann, with(ann, user_text::city, "Bonn")), "");
    EXPECT_EQ(told(&ann, stranger), "");
    EXPECT_EQ(told(&ann, with_password), "");
    EXPECT_EQ(told(nullptr, with_password), "");

    load(settings + "external_authent_create_accounts true");
    EXPECT_EQ(told(nullptr, with_password), "set ann s3cret\n");
    EXPECT_EQ(told(nullptr, with(ann, user_text::user, "ann pw")), "");

    load(settings + "external_authent_write_password true");
    EXPECT_EQ(told(&ann, with_password), "set ann s3cret\n");
    for (const char* password : {"ExtAuthed", "s3cret too", ""})
        EXPECT_EQ(told(&ann, with(ann, user_text::pass, password)), "") << password;

    load("authent_write_fields pass\nauthent_translate_fields pass=word");
    EXPECT_EQ(told(&ann, with_password), "set ann (NULL) word=\"s3cret\"\n");
    EXPECT_TRUE(contains(dir.log("info"), "Sending command [0] set ann ******"));
    EXPECT_FALSE(contains(dir.log("info") + dir.log("debug"), "s3cret"));
}

TEST_F(ExAuth, ABurstOfChangesWaitsItsTurnEvenAtTheEnd) {
    load("authent_process_num 25");
    auth_ini_loaded();
    EXPECT_EQ(ex_n(), 19);

    load("authent_process_num 1\nauthent_write_fields city");
    auth_ini_loaded();
    const Uinf ann = with({.hid = host_id(), .uid = 1}, user_text::user, "ann");
    const auto move_to = [&](int n) {
        Uinf changed = with(ann, user_text::city, std::to_string(n));
        return uinfo_save_to_external_process(&ann, changed);
    };
    for (int n = 0; n < 100; n++) ASSERT_TRUE(move_to(n));
    EXPECT_FALSE(move_to(100));
    ASSERT_TRUE(eventually([] {
        for (int pass = 0; pass < 1000; pass++) auth_run();
        return !auth_waiting();
    }));
    EXPECT_EQ(count_of(read_file(dir / "asked"), "set ann"), 100);

    ASSERT_TRUE(move_to(101) && move_to(102));
    auth_free();
    EXPECT_TRUE(contains(read_file(dir / "asked"), "city=\"102\"") || contains(dir.log("warning"), "city=\"102\""));
}

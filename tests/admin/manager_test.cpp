// The manager commands as a web request reaches them.
#include <gtest/gtest.h>

#include "core/chan.h"
#include "core/kalto.h"
#include "support/data_dir.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// An administrator elsewhere has the rights but not an address from which they may be used. ask()
// sets isroot2 for the rights alone and isroot only when both hold.
enum class asker { user, administrator_elsewhere, administrator };

class Manager : public testing::Test {
protected:
    Manager() {
        // Short templates in place of the shipped ones, so that an answer shows just the message
        // and the commands. They have to be written before tpl_init().
        write_file(dir / "tpl/ok.htm", "ok: ||message||\n");
        write_file(dir / "tpl/admin_address.htm", "write: ||admin_from_line||\n");
        write_file(dir / "tpl/manager_commands.htm",
                   "list: ||message||\n||begin_line||\n||type|| ||cmd||\n||end_line||\n");
        lang_init();
        tpl_init();
    }
    ~Manager() override { chan_free(c); }

    std::string ask(asker who, const std::string& query) {
        // Each call starts a new request, so nothing of the asker or query before carries over
        // into this one.
        cmd_request_reset();
        cur.chan = &c;
        cur.user.isroot2 = who != asker::user;
        cur.user.isroot = who == asker::administrator;
        query_decode(query);
        EXPECT_TRUE(process_local_user_commands(c, form_find("cmd"))) << query;
        return cmd_get_hbuf();
    }

    data_dir dir{"languages English"};
    chan& c = *chan_new(chan_class::always);
};

}  // namespace

TEST_F(Manager, OnlyAnAdministratorAtAnAllowedAddressMayRunThem) {
    // A command can come as the value of cmd or as the name of a button, and the check has to
    // catch either form.
    for (const char* query : {"cmd=cmd_server_stop", "cmd_server_stop=Go", "cmd=exit", "cmd=cmd_manager_commands",
                              "cmd=cmd_ini_reload2", "cmd=cmd_add_users"}) {
        EXPECT_TRUE(contains(ask(asker::user, query), "You must be an administrator to do that")) << query;
        EXPECT_TRUE(contains(ask(asker::administrator_elsewhere, query), "write: admin_from ")) << query;
    }
    // Looked at before the permitted exit, since afterwards the flag would no longer show whether
    // a refused command had set it.
    EXPECT_FALSE(main_is_exiting());
    EXPECT_TRUE(contains(ask(asker::administrator, "cmd=exit"), "Parlevo Shutting Down"));
    EXPECT_TRUE(main_is_exiting());
}

TEST_F(Manager, ABrowserGetsTheListAgainWithTheOutcome) {
    const std::string page = ask(asker::administrator, "cmd=cmd_slave_id_clear");
    EXPECT_TRUE(page.starts_with("list: Cleared last slave id OK")) << page;
    // The type stands before each command in the template above, so these counts change whenever a
    // manager command is added or removed.
    EXPECT_EQ(count_of(page, "get_text cmd_"), 7);
    EXPECT_EQ(count_of(page, "cmd cmd_"), 16);
}

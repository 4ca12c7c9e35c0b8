/*
 * Lets the administrator search the users and open one account. Both commands pass
 * cmd_admin_page_check before anything else. For an account, the field "cmd" decides whether it is
 * deleted, saved or just shown; a deletion can lead back to the search, and a save ends on the
 * account's page.
 */
#include "admin/cmd_admin_users.h"

#include "account/cmd_search.h"
#include "account/cmd_user.h"
#include "account/outcome.h"
#include "admin/cmd_config.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/tpl.h"

namespace {

void cmd_admin_user_manage(chan& c) {
    if (!cmd_admin_page_check()) return;
    tpl_set_on("is_user_manage_page", true);
    r_search_user_cmd(c, true, true);
}

const command_table commands{
    {chain::local_user, 15, "cmd_admin_user_manage", match::either, cmd_admin_user_manage, sent_from::any_page},
    {chain::local_user, 31, "admin_user_modify", match::either,
     [](chan& c) { cmd_admin_user_modify_do(c, form_find_int("uid")); }, sent_from::any_page},
};

}  // namespace

void cmd_admin_user_modify_do(chan& c, int uid) {
    if (!cmd_admin_page_check()) return;
    tmsg("cmd_admin_user_modify_do()\n");
    const Uinf* user = uinfo_find(host_id(), uid);
    if (!user) return outcome_answer(outcome_no_such_user());

    const std::string cmd = form_find("cmd");
    if (cmd == "r_delete_user") {
        // Returns in either case: the account may be gone by now, so its pointer must not reach
        // cmd_user_setup below.
        if (outcome_needs_page(account_delete(*user))) cmd_admin_user_manage(c);
        return;
    }
    if (cmd == "r_setuser") {
        // A false result ends the request here, so the note about saved details appears only after
        // a save.
        if (!admin_setuser()) return;
        tpl_set("admin_message", lang_get("User details saved"));
    }
    cmd_user_setup(*user, false, true);
}

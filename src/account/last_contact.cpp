#include "account/last_contact.h"

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "core/chan.h"
#include "users/current_user.h"
#include "users/user_table.h"
#include "web/form.h"
#include "web/request.h"

namespace {

constexpr log_list users_and_actions = {log_id::users, log_id::actions};

int client_type(const chan& c) {
    const head request = c.head.value_or(head{});
    return c.client ? web_type_encode(browser_kind::windows_client, c.client_version, request.platform)
                    : web_type_encode(request.browser, request.browser_version, request.platform);
}

}  // namespace

void cmd_save_client_type_and_ip(chan& c, bool address_only) {
    dmsg("save_client_type_and_ip(%d)\n", address_only);
    const Uinf* user = cmd_cur_local_uid() ? uinfo_find(cur.user.hid, cur.user.uid) : nullptr;
    if (!user) return;

    const std::string &old_address = uinfo_gets(user, user_text::last_ip), &address = chan_remote_ip(c);
    dmsg("old_ip=[%s] new=[%s]\n", old_address.c_str(), address.c_str());
    if (old_address == address) {
        dmsg("No change in ip address\n");
        if (address_only) return;
    }

    Uinf changed = uinfo_dup(*user);
    bool differs = uinfo_sets(changed, user_text::last_ip, address);
    const std::string full_name = cmd_full_username(user->hid, user->uid);
    if (address_only) {
        gmsg(users_and_actions, "User %s (%s) changed ip from %s to %s\n", uinfo_display(user).c_str(),
             full_name.c_str(), old_address.c_str(), address.c_str());
    } else {
        const int type = client_type(c);
        gmsg(users_and_actions, "User %s (%s) logged in (%s) using %s (%s) from %s\n", uinfo_display(user).c_str(),
             full_name.c_str(), c.ssl ? "using SSL" : "not using SSL", web_type_decode(type).c_str(),
             form_find("system_info").c_str(), address.c_str());
        if (uinfo_seti(changed, user_int::last_used, type))
            differs = true;
        else
            dmsg("no change in used\n");
    }
    if (differs && uinfo_save(changed, true)) cmd_reload_cur_inf();
}

#include "pending/account.h"

#include "pending/not_built.h"

void invite_code_free_old(bool) {}
void cmd_del_old_auto_logins() {}
bool auto_login_test(const std::string&, const std::string&) {
    return not_built("Automatic login");
}

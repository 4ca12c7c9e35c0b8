#include "web/admin_rights.h"

#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "web/reply.h"
#include "web/request.h"

bool cmd_root_check() {
    if (cur.is_admin_cmd || cur.user.isroot) return true;
    if (cur.user.isroot2 && cur.chan)
        cmd_ok(false, cmd_admin_ip_wrong(*cur.chan));
    else
        cmd_ok_lang(false, "You must be an administrator to do that");
    return false;
}

std::string cmd_admin_ip_wrong(chan& c) {
    const char* address = chan_remote_ip(c).c_str();
    return str_format("Administrator commands can't be performed from your ip address [%s]. To fix this, edit %s and "
                      "change the admin_from line to \"admin_from %s\" then reload the server using "
                      "\"parlevosvr -reload\"",
                      address, ini_file().c_str(), address);
}

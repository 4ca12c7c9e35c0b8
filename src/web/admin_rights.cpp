#include "web/admin_rights.h"

#include <string>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "web/own_page.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

std::string cmd_admin_ip_wrong(const std::string& address) {
    return str_format("Administrator commands can't be performed from your ip address [%s]. To fix this, edit %s and "
                      "change the admin_from line to \"admin_from %s\" then reload the server using "
                      "\"parlevosvr -reload\"",
                      address.c_str(), ini_file().c_str(), address.c_str());
}

std::string address_past_proxy() {
    const int ssl_port = ini_get_int(setting::ssl_port);
    return str_format("%s://%s:%d/", ssl_port > 0 ? "https" : "http", ini_get(setting::domain).c_str(),
                      ssl_port > 0 ? ssl_port : ini_get_int(setting::port));
}

// Whether the administrator means what comes from his console is for admin/console_origin.h to say. And who has sent
// his password along has no session that others could use.
bool passes(bool (*test)(const head& request)) {
    const chan* c = cur.chan;
    return cur.is_admin_cmd || !c || !c->head || (c->user && c->token_num == 0) || test(*c->head);
}

bool is_own_form(const head& request) {
    const bool has_token = cur.chan->token_num != 0;
    return request_is_from_own_form(request) || (has_token && token_proves_own_form(request));
}

bool refuse_page() {
    log_foreign_page(*cur.chan->head, str_format("a command of user %d", cur.user.uid));
    cmd_ok_lang(false, "Nothing has been done: that request did not come from a page of this site.");
    return false;
}

}  // namespace

bool cmd_root_check() {
    if (cur.is_admin_cmd || cur.user.isroot) return cur.only_shows || own_form_check();
    if (cur.user.isroot2 && cur.chan)
        cmd_refuse_admin_address(*cur.chan);
    else
        cmd_ok_lang(false, "You must be an administrator to do that");
    return false;
}

bool own_form_check() {
    return is_from_own_form() || refuse_page();
}

bool any_form_check() {
    return passes(request_is_from_a_form) || refuse_page();
}

bool is_from_own_form() {
    return passes(is_own_form);
}

void cmd_refuse_admin_address(chan& c) {
    const std::string address = chan_remote_ip(c);
    if (cur.is_zelvik_client) return cmd_ok(false, cmd_admin_ip_wrong(address));
    const std::string admitted = ini_get(setting::admin_from);
    tpl_set("address", address);
    tpl_set_if("past_proxy_ref", address.starts_with("127."), address_past_proxy());
    tpl_set("admin_from_line", "admin_from " + (admitted.empty() ? address : admitted + "," + address));
    tpl_set("settings_file", cur.user.isroot2 ? ini_file() : std::string(lib_file_name(ini_file())));
    tpl_set("reload_command", (cur.user.isroot2 ? get_exe_path() : "") + "parlevosvr -reload");
    tpl_show("admin_address.htm");
}

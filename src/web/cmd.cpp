// The road of a request. It starts at cmd_web, at the end of this file.
#include "web/cmd.h"

#include <algorithm>

#include "base/before_main.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/routes.h"
#include "web/tpl.h"

namespace {

constexpr std::string_view polls[] = {"r_popup_sub",      "cmd_update_data", "cmd_talk_refresh",
                                      "cmd_chat_refresh", "listen_check",    "s_info"};

int local_client_required = 0;

std::string_view request_path(const chan& c) {
    return c.head ? std::string_view(c.head->path) : "";
}

void refuse_excess(chan& c) {
    set_global_vars(c);
    if (form_found_excess() == form_excess::uploads)
        cmd_ok_langf(false, "The request has too many files. Maximum allowed is %d", int(form_max_uploads));
    else
        cmd_ok_langf(false, "The request has too many fields. Maximum allowed is %d", int(form_max_fields));
}

// A proxy may send the requests of many people over one connection. One that news are pushed on has one owner.
void forget_session(chan& c) {
    if (c.update_listener || !c.changes.empty()) return;
    c.user = nullptr;
    c.loggedin = nullptr;
    c.token_num = 0;
    if (c.head && c.head->through_proxy) c.client_listens = false;
}

const before_main requests{[] { chan_upper.on_request = cmd_web; }};

}  // namespace

void cmd_ini_loaded() {
    const std::string& configured = ini_get(setting::win_version_required);
    local_client_required =
        lib_version_to_int(configured.empty() ? kalto_win_program_version_required_local() : configured);
}

int cmd_client_version_required() {
    return local_client_required;
}

bool cmd_is_update_request() {
    return std::ranges::find(polls, form_find("cmd")) != std::end(polls);
}

void cmd_clear_and_decode(chan& c) {
    cur.chan = &c;
    hclear();
    query_decode(c.head ? std::string_view(c.head->query) : "");
    form_decode(c);

    c.update_request = cmd_is_update_request();
    c.client = form_def("v1") || form_def("zelvik_client_version");
    const route* way = route_of(request_path(c));
    // A request that is refused for its size must not tell whether its password was right: nobody would count the try.
    cur.is_admin_cmd =
        form_found_excess() == form_excess::none && way && way->is_from_console && way->is_from_console(c);
    if (cur.is_admin_cmd) cmd_set_cur_user(host_id(), console_uid, lang_get("Administrator"));
    cur.user.isroot = cur.is_admin_cmd;
    tpl_clear_override();
    if (!c.update_request) tpl_set_override(form_find("tpl_page"));
    cmd_lang_check();
}

void cmd_request_done() {
    cmd_request_reset();
    wait_deliver_held_answers();
}

void cmd_web(chan& c) {
    cmd_begin_request(request_kind::http);
    cmd_request_reset();
    forget_session(c);
    if (request_path(c).starts_with('/')) c.head->path.erase(0, 1);
    cmd_clear_and_decode(c);

    const route* way = route_of(request_path(c));
    if (form_found_excess() != form_excess::none) {
        refuse_excess(c);
    } else if (way) {
        if (!way->prefix.empty()) cmd_count_other_request();
        way->serve(c);
    }

    if (c.waiting)
        imsg("Waiting for another channel process to complete before continuing\n");
    else
        hsend(c);
    cmd_end_web_request();
    cmd_request_done();
}

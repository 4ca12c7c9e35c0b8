#include "web/request.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/tcplib.h"
#include "web/cmd.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/tpl.h"
#include "web/tpl_path.h"

request_state cur;

namespace {

constexpr const char* language_cookie = "LANG";
constexpr const char* template_cookie = "TEMPLATE";
constexpr int last_english_only_client = 1202;  // 1.2b
constexpr int first_client = 102;               // it called itself "101" or "102"

// Newer desktop clients send short field names.
const std::string& field_or(std::string_view short_name, std::string_view long_name) {
    const std::string& value = form_find(short_name);
    return value.empty() ? form_find(long_name) : value;
}

int version_or_zero(const std::string& text) {
    return text.empty() ? 0 : lib_version_to_int(text);
}

void read_client_versions(chan& c, const std::string& version) {
    c.client_version = version == "101" || version == "102" ? first_client : lib_version_to_int(version);
    c.server_version_required = version_or_zero(field_or("v2", "server_version_required"));
    c.remote_server_version_required = version_or_zero(field_or("v3", "remote_server_version_required"));
    dmsg("set is_zelvik_client %d,%d %d\n", c.client_version, c.server_version_required,
         c.remote_server_version_required);
    if (c.client_version <= last_english_only_client) lang_set_english(true);
    if (c.head && !c.update_request && form_def("system_info"))
        c.head->platform = web_parse_client_platform(form_find("system_info"));
}

bool is_poll() {
    return cur.chan && cur.chan->update_request;
}

// The desktop client keeps no cookies, and a poll leaves them alone.
bool takes_cookies() {
    return cur.chan && !cur.chan->client && !is_poll();
}

void queue_cookie(reply_cookie cookie) {
    dmsg("cmd_set_cookie(%s)\n", cookie.name.c_str());  // the value may be a secret
    std::vector<reply_cookie>& cookies = cur.reply.cookies;
    const auto queued = std::ranges::find(cookies, cookie.name, &reply_cookie::name);
    if (queued != cookies.end())
        *queued = std::move(cookie);
    else
        cookies.push_back(std::move(cookie));
}

void remember(const char* cookie, const std::string& choice) {
    if (takes_cookies() && cookie_find(cur.chan, cookie) != choice) cmd_set_cookie(cookie, choice);
}

// What the request chooses by the field, which is then remembered, or has chosen before; "" for neither.
std::string visitor_choice(std::string_view field, const char* cookie) {
    const std::string& asked = form_find(field);
    const std::string kept = cookie_find(cur.chan, cookie);
    if (log_debug()) dmsg("cookie=[%s] form=[%s]\n", kept.c_str(), asked.c_str());
    if (asked.empty()) return kept;
    remember(cookie, asked);
    return asked;
}

}  // namespace

void cmd_free() {
    cur.user = {};
    lang_set_default();
    lang_set_english(false);
    lib_set_time_offset(0);
}

void cmd_request_reset() {
    cur = {};
    set_hprint_buffer_standard();
    hclear();
    form_and_query_clear();
    tpl_clear();
    file_set_zelvik_client(false);
    file_set_is_help(false);
    file_set_is_pages(false);
    cmd_free();
}

void cmd_forget_chan(const chan& c) {
    if (cur.chan == &c) cur.chan = nullptr;
}

// ---- Who asks

int cmd_cur_local_uid() {
    return cur.user.inf && cur.user.hid == host_id() ? cur.user.uid : 0;
}

bool cmd_require_cookies() {
    return ini_true(setting::require_cookies);
}

void cmd_set_cur_uid(int uid) {
    cur.user.uid = uid;
}

void cmd_set_cur_user(int hid, int uid, std::string_view display) {
    cur.user.hid = hid;
    cur.user.uid = uid;
    cur.user.display = display;
}

// ---- Sessions

void cmd_set_client_mode(bool is_client) {
    cur.is_zelvik_client = is_client;
    file_set_zelvik_client(is_client);
    file_set_is_help(false);
}

void cmd_read_client(chan& c) {
    cur.chan = &c;
    const std::string& version = field_or("v1", "zelvik_client_version");
    c.client = !version.empty() || form_def("fake_client");
    if (!version.empty()) {
        read_client_versions(c, version);
    } else {
        c.client_version = c.client ? cmd_client_version_required() : 0;
        c.server_version_required = c.remote_server_version_required = 0;
    }
    if (form_find("zelvik_listen") == "true") c.client_listens = true;
    cur.zelvik_client_version = c.client_version;
    cmd_set_client_mode(c.client);
}

void cmd_make_toks(int hid, int uid, int token_num) {
    cur.user.token = str_format("%d_%d_%d", hid, uid, token_num);
    cur.user.short_token = token_num != 0 ? cur.user.token : "";
    // With the time every page's links are new, so that no browser shows an old copy.
    if (!cur.is_zelvik_client) str_appendf(cur.user.token, "_%lld", static_cast<long long>(time_now()));
}

// ---- Language, template set and cookies

void cmd_lang_choose(const std::string& language) {
    remember(language_cookie, language);
    lang_set(language);
}

void cmd_template_choose(const std::string& set) {
    remember(template_cookie, set);
    lang_set_tpl_name(set);
}

void cmd_lang_check() {
    if (is_poll()) return;
    const std::string language = visitor_choice("lang", language_cookie);
    if (language.empty())
        lang_set_default();
    else
        lang_set(language);
    cmd_template_check();
}

void cmd_template_check() {
    if (takes_cookies()) lang_set_tpl_name(visitor_choice("template", template_cookie));
}

void cmd_set_cookie(std::string_view name, std::string_view value) {
    queue_cookie({std::string(name), std::string(value)});
}

void cmd_set_secret_cookie(std::string_view name, std::string_view value, cookie_life life, bool encrypted) {
    queue_cookie({std::string(name), std::string(value), life, true, encrypted});
}

void cmd_drop_cookie(std::string_view name) {
    queue_cookie({std::string(name), "", cookie_life::over});
}

void cmd_clear_cookies() {
    cur.reply.cookies.clear();
}

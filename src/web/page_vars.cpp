// The variables that change with the request. Those of the installation and the language are in site_vars.cpp.
#include "web/page_vars.h"

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/identity.h"
#include "core/ini.h"
#include "hosts/hosts.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr size_t max_window_name_bytes = 4998;
constexpr size_t max_id_bytes = 20;  // the longest number and more: a page may write it in each row
// The frame's other two, main_frame and main_frame2, lose their "_" and so cannot come about.
constexpr std::string_view own_windows[] = {"kalto", "menu", "middle"};

constexpr time_t day_s = 24 * 60 * 60;

// ---- The browser

struct browser_flag {
    std::string_view variable;
    bool head::*flag;
};

constexpr browser_flag browser_flags[] = {
    {"isns4", &head::is_netscape4}, {"isns4+", &head::is_netscape4}, {"isns6", &head::is_mozilla5},
    {"isns4+", &head::is_mozilla5}, {"islinux", &head::is_linux},    {"ismsie", &head::is_msie},
    {"ismsie4", &head::is_msie4},   {"ismac", &head::is_mac},        {"isopera", &head::is_opera},
    {"is_unix", &head::is_unix},
};

// For a site's old templates; no browser of today understands the last column, and our pages use neither.
struct script_fragment {
    std::string_view variable, for_msie, for_others;
};

constexpr script_fragment script_fragments[] = {
    {"show", "'visible'", "'show'"},
    {"hide", "'hidden'", "'hide'"},
    {"layer", "span", "layer"},
    {"layerinfo", "style=\"position:absolute; visibility:hidden\"", "visibility='hide'"},
    {"style", "style.", ""},
    {"document", "", "document."},
    {"cmd_back", "history.back()", "back()"},
    {"ns_layers", "all", "layers"},
};

void set_browser_vars(chan& c) {
    tpl_set("self_ref", hosts_self_ref(c.ssl));
    tpl_set_on("is_ssl", c.ssl);
    for (const browser_flag& each : browser_flags)
        if (c.head && *c.head.*each.flag) tpl_set_on(each.variable, true);
    if (c.fd >= 0) tpl_set("from_ip", chan_remote_ip(c));
    if (cur.user.hid == host_id()) tpl_set_on("is_local_user", true);
}

// ---- Dates to choose from

template <typename Text>
std::string options(int first, int last, int selected, Text text_of) {
    std::string html;
    for (int value = first; value <= last; value++) {
        const std::string option = str_format("<option %s value=\"%d\">%s</option>",
                                              value == selected ? "selected" : "", value, text_of(value).c_str());
        if (html.size() + option.size() > reply_max_text) break;
        html += option;
    }
    return html;
}

calendar_day day_of(time_t time) {
    const tm local = lib_localtime(time);
    return {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday};
}

}  // namespace

void set_global_vars(chan& c) {
    if (!c.update_request) set_browser_vars(c);
    cmd_read_client(c);
}

void cmd_tpl_browser_type_vars_set(const chan& c) {
    if (!c.head) return;
    for (const script_fragment& each : script_fragments)
        tpl_set(each.variable, c.head->is_msie ? each.for_msie : each.for_others);
}

void cmd_tpl_reset() {
    tpl_set("tok", cur.user.token);
    for (const char* id : {"gid", "hid"}) tpl_set(id, utf8_cut(form_find(id), max_id_bytes));
}

void cmd_tpl_host_set(int hid) {
    tpl_set("host_data", hid == host_id() ? "" : hosts_get_data(hid));
}

void cmd_set_date_options(std::string_view prefix, int day, int month, int year, int first_year) {
    const auto digits = [](int number) { return std::to_string(number); };
    tpl_set2(prefix, "_day_options", options(1, 31, day, digits));
    tpl_set2(prefix, "_mon_options", options(1, 12, month, lang_month_name));
    tpl_set2(prefix, "_year_options", options(first_year, lib_get_tomorrow().year, year, digits));
}

calendar_day lib_get_today() {
    return day_of(time_now());
}

calendar_day lib_get_tomorrow() {
    return day_of(time_now() + day_s);
}

std::string cmd_winname(std::string_view name) {
    std::string safe(name.substr(0, max_window_name_bytes));
    std::ranges::replace_if(
        safe, [](char c) { return !ascii_isalnum(c); }, 'x');
    return std::ranges::find(own_windows, safe) == std::end(own_windows) ? safe : safe + "_";
}

#include "admin/console_origin.h"

#include <algorithm>

#include "base/lib_text.h"
#include "core/head.h"
#include "web/form.h"

namespace {

// clang-format off
constexpr std::string_view showing_commands[] = {
    "", "cmd_quick_config", "cmd_admin_user_auth", "cmd_admin_web", "cmd_admin_client", "cmd_admin_other",
    "cmd_admin_online_support_setup", "cmd_main_config", "main_config", "cmd_admin_user_manage", "admin_user_modify",
    "cmd_get_permissions", "cmd_admin_user_fields", "cmd_default_prefs_new", "cmd_admin_ugroups", "cmd_admin_ugroup",
    "cmd_admin_groups", "cmd_admin_edit_group", "cmd_admin_edit_chat", "cmd_admin_group_members", "cmd_admin_status",
    "cmd_status", "cmd_admin_logs", "cmd_slaves", "cmd_manager_commands",
};

// Any other field might be a button, which runs the command of its name.
constexpr std::string_view showing_fields[] = {
    "cmd", "lang", "template", "hid", "uid", "gid", "ugid", "search_text",
    "log_name", "log_name2", "log_size", "log_search",
};
// clang-format on

bool only_shows_a_page() {
    bool harmless = form_n() == 0 && std::ranges::count(showing_commands, form_find("cmd")) > 0;
    tpl_list_each(query_vars(),
                  [&](const tpl_entry& field) { harmless &= std::ranges::count(showing_fields, field.name) > 0; });
    return harmless;
}

struct address_parts {
    std::string_view host;
    int port;  // 0: the scheme's own
    std::string_view path;
};

address_parts parts_of(std::string_view address) {
    const size_t scheme_end = address.find("://");
    const text_halves rest = str_cut(scheme_end == address.npos ? "" : address.substr(scheme_end + 3), '/');
    const text_halves authority = str_cut(rest.before, ':');
    return {authority.before, str_to_int(authority.after), rest.after};
}

// A proxy may have replaced the Host line; then the browser's own verdict counts.
bool is_this_site(const head& request, const address_parts& address) {
    if (!request.fetch_site.empty()) return request.fetch_site == "same-origin";
    return !address.host.empty() && equal_nocase(address.host, request.host_name) && address.port == request.host_port;
}

// Users can put links on the other pages of this site, but no forms.
bool is_from_console_page(const head& request) {
    if (request.post && !request.origin.empty()) return is_this_site(request, parts_of(request.origin));
    const address_parts referer = parts_of(request.referer);
    return is_this_site(request, referer) && referer.path.starts_with("admin");
}

}  // namespace

bool console_request_is_wanted(const head& request) {
    return !head_is_from_browser(request) || is_from_console_page(request) || only_shows_a_page();
}

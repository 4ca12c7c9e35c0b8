#include "admin/console_origin.h"

#include <algorithm>

#include "core/head.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/own_page.h"

namespace {

// Any other field might be a button, which runs the command of its name.
constexpr std::string_view showing_fields[] = {
    "cmd",  "lang",        "template", "hid",       "uid",      "gid",
    "ugid", "search_text", "log_name", "log_name2", "log_size", "log_search",
};

bool only_shows_a_page() {
    const std::string& cmd = form_find("cmd");
    bool harmless = form_n() == 0 && (cmd.empty() || command_only_shows(cmd));
    tpl_list_each(query_vars(),
                  [&](const tpl_entry& field) { harmless &= std::ranges::count(showing_fields, field.name) > 0; });
    return harmless;
}

// Users can put links on the other pages of this site, but no forms.
bool is_from_console_page(const head& request) {
    if (request.post && !request.origin.empty()) return is_own_page(request, parts_of(request.origin));
    const address_parts referer = parts_of(request.referer);
    return is_own_page(request, referer) && referer.path.starts_with("admin");
}

}  // namespace

bool console_request_is_wanted(const head& request) {
    return !head_is_from_browser(request) || is_from_console_page(request) || only_shows_a_page();
}

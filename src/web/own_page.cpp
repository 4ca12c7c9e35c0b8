#include "web/own_page.h"

#include "base/lib_text.h"
#include "core/head.h"
#include "core/identity.h"

address_parts parts_of(std::string_view address) {
    const size_t scheme_end = address.find("://");
    const text_halves rest = str_cut(scheme_end == address.npos ? "" : address.substr(scheme_end + 3), '/');
    const text_halves authority = str_cut(rest.before, ':');
    return {authority.before, str_to_int(authority.after), rest.after};
}

// A proxy may have replaced the Host line; then the browser's own verdict counts, or the address that we tell others.
bool is_own_page(const head& request, const address_parts& page) {
    if (!request.fetch_site.empty()) return request.fetch_site == "same-origin";
    const auto is_at = [&](std::string_view host, int port) {
        return !host.empty() && equal_nocase(page.host, host) && page.port == port;
    };
    const std::string site = kalto_ref();
    const address_parts told = parts_of(site);
    return is_at(request.host_name, request.host_port) || is_at(told.host, told.port);
}

bool request_is_from_own_page(const head& request) {
    const std::string& page = request.origin.empty() ? request.referer : request.origin;
    return !head_is_from_browser(request) || is_own_page(request, parts_of(page));
}

bool request_is_from_own_form(const head& request) {
    return request_is_from_own_page(request) && request_is_from_a_form(request);
}

bool request_is_from_a_form(const head& request) {
    return request.post || !head_is_from_browser(request);
}

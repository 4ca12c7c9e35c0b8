#include "web/own_page.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/repeated_trouble.h"
#include "core/chan.h"
#include "core/head.h"
#include "core/identity.h"
#include "core/tcplib.h"
#include "hosts/hosts.h"
#include "web/request.h"

namespace {

constexpr size_t longest_logged = 99;

bool is_at(const address_parts& page, std::string_view host, int port) {
    return !host.empty() && equal_nocase(page.host, host) && page.port == port;
}

// Few proxies say that they are there, but most stand on this machine.
bool is_through_proxy(const head& request) {
    return request.through_proxy || (cur.chan && tcp_is_own_address(chan_remote_ip(*cur.chan)));
}

bool is_joined() {
    return std::ranges::any_of(hosts_list(), [](const hosts& each) { return each.hid != host_id(); });
}

const std::string& page_of(const head& request) {
    return request.origin.empty() ? request.referer : request.origin;
}

std::string named(std::string_view host, int port) {
    const std::string safe = outside_header_value(host.substr(0, longest_logged));
    return port > 0 ? safe + ":" + std::to_string(port) : safe;
}

}  // namespace

address_parts parts_of(std::string_view address) {
    const size_t scheme_end = address.find("://");
    const text_halves rest = str_cut(scheme_end == address.npos ? "" : address.substr(scheme_end + 3), '/');
    const text_halves authority = str_cut(rest.before, ':');
    return {authority.before, str_to_int(authority.after), rest.after};
}

// A proxy may have replaced the Host line; then the browser's own verdict counts, or the address that we tell others.
// Visitors may reach the proxy at a port that we were never told.
bool is_own_page(const head& request, const address_parts& page) {
    if (!request.fetch_site.empty()) return request.fetch_site == "same-origin";
    const std::string site = kalto_ref();
    const address_parts told = parts_of(site);
    if (is_at(page, request.host_name, request.host_port) || is_at(page, told.host, told.port)) return true;
    const bool is_replaced = !equal_nocase(page.host, request.host_name) && is_through_proxy(request);
    return is_replaced && is_at(page, told.host, page.port);
}

bool request_is_from_own_page(const head& request) {
    return !head_is_from_browser(request) || is_own_page(request, parts_of(page_of(request)));
}

bool request_is_from_own_form(const head& request) {
    return request_is_from_own_page(request) && request_is_from_a_form(request);
}

bool request_is_from_a_form(const head& request) {
    return request.post || !head_is_from_browser(request);
}

// Who was sent a copied link knows the token too. So a browser that has asked for us by name is believed as ever.
bool token_proves_own_form(const head& request) {
    if (!request.post || !request.fetch_site.empty() || is_joined()) return false;
    const std::string site = kalto_ref();
    return is_through_proxy(request) || !is_at(parts_of(site), request.host_name, request.host_port);
}

void log_foreign_page(const head& request, const std::string& refused) {
    static repeated_trouble forms, others;
    const bool names_decided = request.post && request.fetch_site.empty();
    if (!is_new_trouble(names_decided ? forms : others, "foreign page")) return;
    if (!names_decided) return wmsg("Refused %s that no form of ours has sent\n", refused.c_str());
    const address_parts page = parts_of(page_of(request));
    wmsg(
        "Refused %s from a page of [%s], as its Host line names [%s] and the settings %s. If that page is this site's, "
        "let the proxy pass on the Host line, or set domain and port_tell to the page's address\n",
        refused.c_str(), named(page.host, page.port).c_str(), named(request.host_name, request.host_port).c_str(),
        kalto_ref().c_str());
}

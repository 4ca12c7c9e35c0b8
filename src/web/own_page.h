// own_page.h: whether it was a page of our own that made somebody's browser send a request.
//
// A browser sends whatever the page that it shows tells it to. A page of a joined server also knows the token of
// whoever visits it; and users can put links on our own pages, but no forms.
#pragma once

#include <string>
#include <string_view>

struct head;

struct address_parts {
    std::string_view host;
    int port;  // 0: the scheme's own
    std::string_view path;
};
address_parts parts_of(std::string_view address);

// The address is that of the page, as the request's head has it, or only its origin.
bool is_own_page(const head& request, const address_parts& page);
// All three are also true for a program that is no browser.
bool request_is_from_own_page(const head& request);
bool request_is_from_own_form(const head& request);
bool request_is_from_a_form(const head& request);  // of any site, but no link
// Whether a form that has brought the session's token is ours by that alone: many proxies replace the Host line, and
// only joined servers know the tokens of those who visit them.
bool token_proves_own_form(const head& request);
// Once an hour, with what an administrator can do if the page was his site's. `refused` says what: "a command of ...".
void log_foreign_page(const head& request, const std::string& refused);

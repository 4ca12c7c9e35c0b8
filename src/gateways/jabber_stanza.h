// jabber_stanza.h: what all stanzas have in common: addresses, errors, and the form in which they may be logged.
#pragma once

#include "gateways/xml.h"

bool jabber_enabled();
const std::string& jabber_domain();  // the server part of our users' addresses

// ---- Addresses. Servers send them back in lower case, so domains and our users' names are compared without it.

struct jabber_address {
    std::string user, server;  // "user@server/resource"; the user may be empty
};
jabber_address jabber_address_parse(std::string_view text);
jabber_address jabber_from(const xml_element& stanza);
jabber_address jabber_to(const xml_element& stanza);

// Whether a name can stand before the "@" without changing which server is meant.
bool jabber_user_part_ok(std::string_view name);
// A local user's address, with "," for every "@" of his name. So a name that has a "," itself cannot have one.
std::string jabber_username_to_full(std::string_view user_name);
bool jabber_username_ok(std::string_view user_name);
std::string jabber_user_at_restore(std::string_view user_part);  // his name again

// ---- Errors

constexpr int jabber_unauthorized = 401, jabber_forbidden = 403, jabber_registration_required = 407;

bool jabber_is_error(const xml_element& stanza);
// Both read the old form, <error code='407'>why</error>, and today's, <error><condition/><text>why</text></error>.
std::string jabber_error_text(const xml_element& stanza);  // never empty
int jabber_error_code(const xml_element& stanza);          // 0 when it has none

xml_element jabber_reply(xml_element stanza, std::string_view type);  // the same stanza, on its way back
xml_element jabber_error_reply(xml_element stanza, int code, std::string_view text);  // code 0: without one
std::string jabber_unreachable_text(std::string_view gateway_domain);                 // in the current language

// ---- Logs

std::string jabber_masked(xml_element stanza);  // its text, without passwords and dialback keys

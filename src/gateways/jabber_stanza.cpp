#include "gateways/jabber_stanza.h"

#include "base/lib_text.h"
#include "base/outside.h"
#include "core/identity.h"
#include "core/ini.h"
#include "web/lang.h"

namespace {

// A gateway's form may also have the password in <field var='password'><value>.
void mask(xml_element& element, bool inside_secret) {
    const bool secret = inside_secret || element.name.starts_with("db:") || secret_field_name(element.name) ||
                        secret_field_name(xml_attribute(element, "var"));
    if (secret && !element.text.empty()) element.text = "********";
    for (xml_element& child : element.children) mask(child, secret);
}

}  // namespace

bool jabber_enabled() {
    return ini_true(setting::jabber_gateways_enabled);
}

const std::string& jabber_domain() {
    return ini_def(setting::jabber_domain) ? ini_get(setting::jabber_domain) : kalto_domain();
}

// ---- Addresses

jabber_address jabber_address_parse(std::string_view text) {
    const text_halves bare = str_cut(str_until(text, "/"), '@');
    if (!bare.found) return {"", std::string(bare.before)};
    return {std::string(bare.before), std::string(bare.after)};
}

jabber_address jabber_from(const xml_element& stanza) {
    return jabber_address_parse(xml_attribute(stanza, "from"));
}

jabber_address jabber_to(const xml_element& stanza) {
    return jabber_address_parse(xml_attribute(stanza, "to"));
}

bool jabber_user_part_ok(std::string_view name) {
    return !name.empty() && name.find_first_of("/@") == name.npos;
}

std::string jabber_username_to_full(std::string_view user_name) {
    return str_replace(user_name, "@", ",") + "@" + jabber_domain();
}

bool jabber_username_ok(std::string_view user_name) {
    return !user_name.empty() && user_name.find_first_of("/,") == user_name.npos;
}

std::string jabber_user_at_restore(std::string_view user_part) {
    return str_replace(user_part, ",", "@");
}

// ---- Errors

bool jabber_is_error(const xml_element& stanza) {
    return xml_attribute(stanza, "type") == "error";
}

std::string jabber_error_text(const xml_element& stanza) {
    if (const xml_element* error = xml_find(stanza, "error")) {
        const std::string_view condition = error->children.empty() ? std::string_view() : error->children[0].name;
        for (const std::string_view text : {str_trim(error->text), str_trim(xml_child_text(*error, "text")), condition,
                                            str_trim(xml_attribute(*error, "code"))})
            if (!text.empty()) return std::string(text);
    }
    return lang_get("No Message");
}

int jabber_error_code(const xml_element& stanza) {
    const xml_element* error = xml_find(stanza, "error");
    if (!error) return 0;
    if (xml_find(*error, "registration-required")) return jabber_registration_required;
    return str_to_int(xml_attribute(*error, "code"));
}

xml_element jabber_reply(xml_element stanza, std::string_view type) {
    const std::string from = xml_attribute(stanza, "from"), to = xml_attribute(stanza, "to");
    xml_set(stanza, "from", to);
    xml_set(stanza, "to", from);
    xml_set(stanza, "type", type);
    return stanza;
}

xml_element jabber_error_reply(xml_element stanza, int code, std::string_view text) {
    xml_add(stanza, "error", text);
    if (code != 0) xml_set(stanza.children.back(), "code", std::to_string(code));
    return jabber_reply(std::move(stanza), "error");
}

std::string jabber_unreachable_text(std::string_view gateway_domain) {
    return lang_stringf(
        "Could not connect to transport server at %s (maybe %s:5269 is not accessible from the internet)",
        std::string(gateway_domain).c_str(), jabber_domain().c_str());
}

// ---- Logs

std::string jabber_masked(xml_element stanza) {
    mask(stanza, false);
    return xml_to_text(stanza);
}

#include "gateways/xml_chars.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstdint>

#include "web/charset.h"

namespace {

constexpr std::string_view replacement_character = "\xEF\xBF\xBD";
constexpr size_t longest_entity = 12;

struct named_entity {
    char character;
    std::string_view entity;
};

constexpr named_entity named_entities[] = {
    {'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"}, {'\'', "&apos;"}, {'"', "&quot;"},
};

constexpr uint32_t first_code_of_length[] = {0, 0, 0x80, 0x800, 0x10000};  // in UTF-8

bool is_xml_character(uint32_t code) {
    return code == '\t' || code == '\n' || code == '\r' || (code >= 0x20 && code <= 0xD7FF) ||
           (code >= 0xE000 && code <= 0xFFFD) || (code >= 0x10000 && code <= 0x10FFFF);
}

// The bytes of the character that the text begins with; 0 when that is no UTF-8, or none that XML allows.
size_t character_length(std::string_view text) {
    const uint8_t first = text[0];
    const size_t length = std::countl_one(first);
    if (length == 0) return is_xml_character(first);
    if (length == 1 || length > 4 || length > text.size()) return 0;
    uint32_t code = first & (0x7F >> length);
    for (const uint8_t byte : text.substr(1, length - 1)) {
        if ((byte & 0xC0) != 0x80) return 0;
        code = code << 6 | (byte & 0x3F);
    }
    return code >= first_code_of_length[length] && is_xml_character(code) ? length : 0;
}

// What "&...;" stands for; "" when it is unknown.
std::string entity_value(std::string_view entity) {
    if (const auto* named = std::ranges::find(named_entities, entity, &named_entity::entity);
        named != std::end(named_entities))
        return {named->character};
    if (!entity.starts_with("&#")) return "";
    const bool hex = entity.starts_with("&#x");
    uint32_t code = 0;
    const auto read = std::from_chars(entity.data() + 2 + hex, &entity.back(), code, hex ? 16 : 10);
    if (read.ec != std::errc() || read.ptr != &entity.back()) return "";
    return is_xml_character(code) ? utf8_of(code) : std::string(replacement_character);
}

}  // namespace

void xml_append_escaped(std::string& out, std::string_view text) {
    while (!text.empty()) {
        const size_t length = character_length(text);
        const auto* named = std::ranges::find(named_entities, text[0], &named_entity::character);
        if (named != std::end(named_entities))
            out += named->entity;
        else
            out += length ? text.substr(0, length) : replacement_character;
        text.remove_prefix(std::max<size_t>(length, 1));
    }
}

std::string xml_unescape(std::string_view text) {
    std::string plain;
    for (size_t at; (at = text.find('&')) != text.npos;) {
        plain += text.substr(0, at);
        text.remove_prefix(at);
        const std::string_view entity = text.substr(0, text.substr(0, longest_entity).find(';') + 1);
        const std::string value = entity_value(entity);
        plain += value.empty() ? "&" : value;
        text.remove_prefix(value.empty() ? 1 : entity.size());
    }
    return plain.append(text);
}

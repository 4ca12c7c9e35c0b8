#include "gateways/xml.h"

#include <algorithm>

#include "gateways/xml_chars.h"

namespace {

const std::string nothing;

// Without its ">".
void append_start_tag(std::string& out, const xml_element& element) {
    out.append("<").append(element.name);
    for (const auto& [name, value] : element.attributes) {
        out.append(" ").append(name).append("='");
        xml_append_escaped(out, value);
        out += '\'';
    }
}

void append_element(std::string& out, const xml_element& element) {
    append_start_tag(out, element);
    if (element.text.empty() && element.children.empty()) {
        out += "/>";
        return;
    }
    out += '>';
    xml_append_escaped(out, element.text);
    for (const xml_element& child : element.children) append_element(out, child);
    out.append("</").append(element.name).append(">");
}

}  // namespace

const std::string& xml_attribute(const xml_element& element, std::string_view name) {
    for (const auto& [its_name, value] : element.attributes)
        if (its_name == name) return value;
    return nothing;
}

void xml_set(xml_element& element, std::string_view name, std::string_view value) {
    const auto old = std::ranges::find_if(element.attributes, [&](const auto& each) { return each.first == name; });
    if (old != element.attributes.end())
        old->second = value;
    else
        element.attributes.emplace_back(name, value);
}

const xml_element* xml_find(const xml_element& element, std::string_view name) {
    const auto found = std::ranges::find(element.children, name, &xml_element::name);
    return found == element.children.end() ? nullptr : &*found;
}

const std::string& xml_child_text(const xml_element& element, std::string_view name) {
    const xml_element* child = xml_find(element, name);
    return child ? child->text : nothing;
}

void xml_add(xml_element& element, std::string_view name, std::string_view text) {
    element.children.push_back({.name = std::string(name), .text = std::string(text)});
}

bool xml_remove(xml_element& element, std::string_view name) {
    return std::erase_if(element.children, [&](const xml_element& child) { return child.name == name; }) > 0;
}

std::string xml_to_text(const xml_element& element) {
    std::string text;
    append_element(text, element);
    return text;
}

std::string xml_start_tag(const xml_element& element) {
    std::string text;
    append_start_tag(text, element);
    return text + '>';
}

// xml.h: the XML of Jabber streams: elements as values, their text, and a reader for what a peer sends.
//
// The reader is the only user of iksemel, and only of its SAX parser: the library's own stream parser can be crashed
// from outside, and its trees have no limits and lose numeric entities.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct xml_element {
    std::string name;
    std::vector<std::pair<std::string, std::string>> attributes = {};  // in the order in which they are written
    std::string text = {};                                             // all that stands directly inside it
    std::vector<xml_element> children = {};

    bool operator==(const xml_element&) const = default;
};

const std::string& xml_attribute(const xml_element& element, std::string_view name);  // "" when it is missing
void xml_set(xml_element& element, std::string_view name, std::string_view value);    // a new one comes last

const xml_element* xml_find(const xml_element& element, std::string_view name);        // the first such child, or null
const std::string& xml_child_text(const xml_element& element, std::string_view name);  // "" without that child
void xml_add(xml_element& element, std::string_view name, std::string_view text);
bool xml_remove(xml_element& element, std::string_view name);  // all such children; false when there was none

// Always well-formed, since a peer closes the stream on anything else: U+FFFD stands in for control characters and
// for bytes that are not UTF-8.
std::string xml_to_text(const xml_element& element);
std::string xml_start_tag(const xml_element& element);  // for a stream's header

// ---- Reading a stream, which may arrive cut anywhere

constexpr size_t xml_max_depth = 100;  // of a stanza
constexpr size_t xml_max_attributes = 100;

struct xml_event {
    enum { header, stanza, end } kind;
    xml_element element;  // of a header only the start tag
};

struct xml_input {
    std::vector<xml_event> events;  // what these bytes have completed
    const char* error = nullptr;    // why nothing behind those events is read, now or later
};

struct xml_reader;

// No stanza may take more than max_bytes, on the wire or as a tree.
std::shared_ptr<xml_reader> xml_reader_new(size_t max_bytes);
void xml_reader_limit(xml_reader& reader, size_t max_bytes);  // from now on
size_t xml_bytes_in_hand(const xml_reader& reader);           // of the unfinished stanza, at least as a tree
xml_input xml_read(xml_reader& reader, std::string_view bytes);

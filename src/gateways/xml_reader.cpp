// From the SAX parser's calls to whole stanzas; declared in xml.h.
//
// The parser turns numeric entities in text into "?", and leaves all entities in attributes alone. So it is given
// every "&" as "&amp;". Text then comes out of it as the peer wrote it, CDATA escaped once and attributes twice, and
// xml_unescape does all the decoding.
//
// It also takes quadratic time over the attributes of one tag, before we hear of any: minutes for a megabyte. So it is
// fed in small pieces, and no more once a tag has shown too many "=".
#include <iksemel.h>

#include <algorithm>
#include <utility>

#include "base/lib_text.h"
#include "gateways/xml.h"
#include "gateways/xml_chars.h"

struct xml_reader {
    size_t max_bytes;
    std::unique_ptr<iksparser, decltype(&iks_parser_delete)> parser{nullptr, iks_parser_delete};
    bool in_stream = false;
    std::vector<xml_element> open = {};  // the stanza in hand, and in it the path to where the parser is
    size_t bytes_in_hand = 0;
    size_t equals_signs = 0;  // that the parser has been given since it last called
    xml_input input = {};
};

namespace {

constexpr std::string_view stream_tag = "stream:stream";
constexpr size_t piece_bytes = 4096, most_equals_signs = piece_bytes + 1000;  // a value may hold some too
constexpr const char* not_well_formed = "the XML is not well-formed";
constexpr const char* too_large = "the stanza is too large";

int refuse(xml_reader& reader, const char* why) {
    reader.input.error = why;
    return IKS_HOOK;
}

// The parser takes anything for a name, and some stanzas are sent back with the names that they came with.
bool is_name(std::string_view text) {
    const auto fits = [](char c) { return ascii_isalnum(c) || c == '_' || c == ':' || c == '-' || c == '.'; };
    return !text.empty() && (ascii_isalpha(text[0]) || text[0] == '_') && std::ranges::all_of(text, fits);
}

bool take_attributes(xml_element& element, char** pairs) {
    for (size_t count = 1; pairs && pairs[0]; pairs += 2, count++) {
        if (!pairs[1] || !is_name(pairs[0]) || count > xml_max_attributes) return false;
        xml_set(element, pairs[0], xml_unescape(xml_unescape(pairs[1])));
        if (element.attributes.size() != count) return false;  // it stood twice
    }
    return true;
}

void complete(xml_reader& reader, xml_event event) {
    reader.input.events.push_back(std::move(event));
    reader.bytes_in_hand = 0;
}

int open_element(xml_reader& reader, const char* name, char** attributes) {
    xml_element element{name};
    if (!is_name(name) || !take_attributes(element, attributes)) return refuse(reader, not_well_formed);
    if (reader.open.empty() && name == stream_tag) {
        reader.in_stream = true;
        complete(reader, {xml_event::header, std::move(element)});
        return IKS_OK;
    }
    if (!reader.in_stream) return refuse(reader, "expected a stream header");
    reader.bytes_in_hand += sizeof element + element.attributes.size() * sizeof element.attributes[0];
    if (reader.open.size() == xml_max_depth || reader.bytes_in_hand > reader.max_bytes)
        return refuse(reader, too_large);
    reader.open.push_back(std::move(element));
    return IKS_OK;
}

int close_element(xml_reader& reader, std::string_view name) {
    if (name != (reader.open.empty() ? stream_tag : reader.open.back().name)) return refuse(reader, not_well_formed);
    if (reader.open.empty()) {
        reader.in_stream = false;
        complete(reader, {xml_event::end, {}});
        return IKS_OK;
    }
    xml_element element = std::move(reader.open.back());
    reader.open.pop_back();
    element.text = xml_unescape(element.text);
    if (reader.open.empty())
        complete(reader, {xml_event::stanza, std::move(element)});
    else
        reader.open.back().children.push_back(std::move(element));
    return IKS_OK;
}

int on_tag(void* data, char* name, char** attributes, int type) {
    xml_reader& reader = *static_cast<xml_reader*>(data);
    reader.equals_signs = 0;
    if (type != IKS_CLOSE && open_element(reader, name, attributes) != IKS_OK) return IKS_HOOK;
    return type == IKS_OPEN ? IKS_OK : close_element(reader, name);
}

int on_text(void* data, char* text, size_t length) {
    xml_reader& reader = *static_cast<xml_reader*>(data);
    reader.equals_signs = 0;
    if (reader.open.empty())
        reader.bytes_in_hand = 0;  // blanks between stanzas keep a stream alive, for years if need be
    else
        reader.open.back().text.append(text, length);
    return IKS_OK;
}

// Not an empty one: to the parser a length of 0 means "up to the zero byte".
void parse_piece(xml_reader& reader, std::string_view piece) {
    const std::string guarded = str_replace(piece, "&", "&amp;");
    reader.bytes_in_hand += piece.size();
    reader.equals_signs += std::ranges::count(piece, '=');
    const bool parsed = iks_parse(reader.parser.get(), guarded.data(), guarded.size(), 0) == IKS_OK;
    if (reader.input.error) return;
    if (!parsed)
        refuse(reader, not_well_formed);
    else if (reader.bytes_in_hand > reader.max_bytes || reader.equals_signs > most_equals_signs)
        refuse(reader, too_large);
}

}  // namespace

std::shared_ptr<xml_reader> xml_reader_new(size_t max_bytes) {
    auto reader = std::make_shared<xml_reader>(xml_reader{.max_bytes = max_bytes});
    reader->parser.reset(iks_sax_new(reader.get(), on_tag, on_text));
    if (!reader->parser) reader->input.error = "out of memory";
    return reader;
}

void xml_reader_limit(xml_reader& reader, size_t max_bytes) {
    reader.max_bytes = max_bytes;
}

size_t xml_bytes_in_hand(const xml_reader& reader) {
    return reader.bytes_in_hand;
}

xml_input xml_read(xml_reader& reader, std::string_view bytes) {
    xml_input& input = reader.input;
    for (size_t at = 0; at < bytes.size() && !input.error; at += piece_bytes)
        parse_piece(reader, bytes.substr(at, piece_bytes));
    return {std::exchange(input.events, {}), input.error};
}

/*
 * Turns text into forms that fit a link or a page, and reads two forms found in mail. The page
 * encoders and towww share one loop, escaped, and differ in their escape table and length limit.
 * ref_encode leaves the work to lib_encode, while the decoders work on views of their input and
 * return new strings.
 */
#include "web/decode.h"

#include <charconv>

#include "base/escapes.h"
#include "base/lib_encode.h"
#include "base/lib_text.h"

namespace {

constexpr size_t max_ref_length = 4999;
constexpr size_t max_name_length = 4999;
constexpr size_t max_decoded_length = 1999;

// Encoding stops once the result is longer than this, so it never ends inside an escape.
constexpr size_t query_full_at = 4979;
// The last character added may take five bytes, as "&amp;" does, so a result ends at 4,994 bytes
// at most.
constexpr size_t html_full_at = 4989;

// A blank becomes "+", so a real "+" must be escaped or it would be read back as a blank.
constexpr escape_table query_escapes = {{' ', "+"}, {'\t', "+"}, {'\r', "+"}, {'\n', "+"}, {'+', "%2b"}, {'&', "%26"}};
constexpr escape_table text_escapes = {{'<', "&lt;"}, {'>', "&gt;"}, {'&', "&amp;"}};
constexpr escape_table value_escapes = text_escapes.with({{'"', "&#34;"}});

std::string escaped(std::string_view text, const escape_table& escapes, size_t full_at) {
    std::string result;
    for (size_t at = 0; at < text.size() && result.size() <= full_at; at++) escapes.append(result, text.substr(at, 1));
    return result;
}

// The byte that two hexadecimal digits at the start of the text stand for.
std::optional<char> hexbyte(std::string_view text) {
    unsigned char byte = 0;
    // Both digits must be used up: "4G" stops after the "4" and gives nothing. The length is
    // tested first, so that no byte past the end is read.
    if (text.size() < 2 || std::from_chars(text.data(), text.data() + 2, byte, 16).ptr != text.data() + 2) return {};
    return static_cast<char>(byte);
}

}  // namespace

std::string ref_encode(std::string_view text) {
    std::string encoded = lib_encode(text.substr(0, max_ref_length));
    // Encoding can lengthen the text, so the limit is applied to the result as well.
    if (encoded.size() > max_ref_length) encoded.resize(max_ref_length);
    return encoded;
}

std::string towww(std::string_view text) {
    return escaped(text, query_escapes, query_full_at);
}

std::string value_encode(std::string_view text) {
    return escaped(text, value_escapes, html_full_at);
}

std::string text_encode(std::string_view text) {
    return escaped(text, text_escapes, html_full_at);
}

std::string lib_encode_old(std::string_view text) {
    std::string result(text);
    for (char& c : result)
        if (lib_isspace(c) || c == '\v' || c == '\f') c = '+';
    return result;
}

std::string decode_quote(std::string_view text) {
    std::string result;
    while (!text.empty() && result.size() < max_decoded_length) {
        // "=3D" uses up three characters and gives one byte. In "=zz" only the "=" is taken, as it
        // stands, and the next rounds copy the rest.
        const std::optional<char> byte = text[0] == '=' ? hexbyte(text.substr(1)) : std::nullopt;
        result += byte.value_or(text == "=" ? '\n' : text[0]);
        text.remove_prefix(byte ? 3 : 1);
    }
    return result;
}

std::string email_name(std::string_view address_line) {
    const text_halves at_comment = str_cut(address_line, '(');
    const std::string_view name = at_comment.found ? str_until(at_comment.after, ")") : str_until(address_line, "@ ");
    return stringwidth(name, max_name_length);
}

#include "web/mime64.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <utility>

#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "base/mfile.h"
#include "base/outside.h"
#include "web/charset.h"

namespace {

constexpr std::string_view base64_alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr size_t max_decoded_bytes = 5000;  // no field of a message or an article keeps more

constexpr auto base64_values = [] {
    std::array<int8_t, 256> values;
    values.fill(-1);
    for (size_t i = 0; i < base64_alphabet.size(); i++) values[static_cast<uint8_t>(base64_alphabet[i])] = i;
    return values;
}();

// Both codings turn three bytes into four digits of six bits. This appends the first `count` bytes of such a group.
void append_group(std::string& bytes, uint32_t group, size_t count) {
    for (size_t i = 0; i < count; i++) bytes += static_cast<char>(group >> (16 - 8 * i));
}

struct encoded_word {
    std::string_view charset;
    std::string bytes;
};

// Takes the encoded word with which `rest` begins. Nothing, and `rest` stays, when there is none we can read.
std::optional<encoded_word> take_encoded_word(std::string_view& rest) {
    if (!rest.starts_with("=?")) return std::nullopt;
    const text_halves charset = str_cut(rest.substr(2), '?');
    const text_halves coding = str_cut(charset.after, '?');
    const text_halves text = str_cut(coding.after, '?');
    const bool is_q = equal_nocase(coding.before, "q");
    if (!text.after.starts_with('=') || !(is_q || equal_nocase(coding.before, "b"))) return std::nullopt;
    const std::string_view name = str_until(charset.before, "*");  // a language may follow
    if (!mime_to_utf8("", name)) return std::nullopt;
    rest = text.after.substr(1);
    return encoded_word{name, is_q ? decode_iso_q(text.before) : decode_iso_b(text.before)};
}

// "=3D", but not the "= " of a text that was never encoded.
bool is_escape(std::string_view text) {
    constexpr std::string_view digits = "0123456789ABCDEFabcdef";
    return text.starts_with('=') && text.size() >= 3 && text.substr(1, 2).find_first_not_of(digits) == text.npos;
}

}  // namespace

std::optional<std::string> decode_base64(std::string_view text) {
    std::string bytes;
    for (size_t at = 0; at + 1 < text.size(); at += 4) {
        std::string_view digits = text.substr(at, 4);
        digits = digits.substr(0, digits.find('=', 2));
        uint32_t group = 0;
        for (size_t i = 0; i < digits.size(); i++) {
            const int value = base64_values[static_cast<uint8_t>(digits[i])];
            if (value < 0) return std::nullopt;
            group |= value << (18 - 6 * i);
        }
        append_group(bytes, group, digits.size() - 1);
    }
    return bytes;
}

std::optional<std::string> decode_uu(std::string_view line) {
    const auto value_of = [](char digit) { return static_cast<uint32_t>(digit - ' ') & 63; };
    const size_t announced = line.empty() ? 0 : value_of(line[0]);
    std::string bytes;
    for (size_t at = 1; at < line.size() && bytes.size() < announced; at += 4) {
        const std::string_view digits = line.substr(at, 4);
        uint32_t group = 0;
        for (size_t i = 0; i < digits.size(); i++) group |= value_of(digits[i]) << (18 - 6 * i);
        append_group(bytes, group, std::min(digits.size() - 1, announced - bytes.size()));
    }
    if (bytes.size() < announced) return std::nullopt;
    return bytes;
}

std::string decode_quoted_printable(std::string_view line) {
    std::string bytes;
    bool soft_break = false;
    for (size_t i = 0; i < line.size(); i++) {
        const std::string_view rest = line.substr(i);
        if (is_escape(rest)) {
            bytes += hex_char(rest[1], rest[2]);
            i += 2;
        } else if (rest[0] == '=' && rest.find_first_not_of(white_space, 1) == rest.npos) {
            return bytes;
        } else if (rest[0] == '=' && rest.size() == 2) {
            soft_break = true;
        } else {
            bytes += rest[0];
        }
    }
    if (!soft_break) bytes += "\r\n";
    return bytes;
}

int hex_digit(char digit) {
    const size_t value = std::string_view("0123456789abcdef").find(ascii_lower(digit));
    return value == std::string_view::npos ? 0 : static_cast<int>(value);
}

char hex_char(char high, char low) {
    return static_cast<char>(hex_digit(high) * 16 + hex_digit(low));
}

std::string decode_iso(std::string_view value) {
    std::string text, blanks;          // those that follow the open word
    std::optional<encoded_word> open;  // its last letter may be continued in the next one
    const auto close = [&] {
        if (open) text += outside_header_value(mime_to_utf8(open->bytes, open->charset).value_or(""));
        text += std::exchange(blanks, "");
        open.reset();
    };
    while (!value.empty() && text.size() < max_decoded_bytes) {
        if (auto word = take_encoded_word(value)) {
            blanks.clear();  // between two words they are only where a long text was split
            if (open && equal_nocase(open->charset, word->charset)) {
                open->bytes += word->bytes;
            } else {
                close();
                open = std::move(word);
            }
            continue;
        }
        const bool may_be_between_words = open && white_space.find(value[0]) != white_space.npos;
        if (!may_be_between_words) close();
        (may_be_between_words ? blanks : text) += value[0];
        value.remove_prefix(1);
    }
    close();
    return text.append(value);
}

std::string decode_iso_q(std::string_view text) {
    text = str_until(text, "?");
    std::string bytes;
    for (size_t i = 0; i < text.size(); i++) {
        if (is_escape(text.substr(i))) {
            bytes += hex_char(text[i + 1], text[i + 2]);
            i += 2;
        } else {
            bytes += text[i] == '_' ? ' ' : text[i];
        }
    }
    return bytes;
}

std::string decode_iso_b(std::string_view text) {
    return decode_base64(str_until(text, "?")).value_or("");
}

void base64_encode4(std::string_view data, const base64_output& output, size_t width) {
    const std::string text = encode_base64(data);
    for (size_t at = 0; at < text.size() && width > 0; at += width) {
        output(std::string_view(text).substr(at, width));
        output("\r\n");
    }
}

void base64_encode3(std::string_view data, const base64_output& output) {
    base64_encode4(data, output, base64_line_width);
}

bool base64_encode2(std::string_view data, mfile& file) {
    bool written = true;
    base64_encode3(data, [&](std::string_view text) { written = written && mem_fputs(text, file); });
    return written;
}

bool base64_encode(FILE* in, FILE* out) {
    char bytes[base64_line_width / 4 * 3];
    while (const size_t count = fread(bytes, 1, sizeof bytes, in))
        fprintf(out, "%s\n", encode_base64({bytes, count}).c_str());
    const bool copied = !ferror(in) && !ferror(out);
    fclose(in);
    return fclose(out) == 0 && copied;
}

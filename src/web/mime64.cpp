#include "web/mime64.h"

#include <iconv.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdint>

#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "base/mfile.h"
#include "base/outside.h"
#include "base/wild.h"

namespace {

constexpr std::string_view base64_alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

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

// The name comes from a stranger and makes iconv load a converter, so only those that mail really uses are let in.
constexpr std::string_view known_charsets[] = {
    "utf-8",  "iso-8859-[1-9]", "iso-8859-1[0-6]", "windows-125[0-8]", "koi8-[ru]", "iso-2022-jp",
    "euc-jp", "shift_jis",      "euc-kr",          "gb2312",           "gbk",       "big5",
};

std::string convert(iconv_t converter, std::string_view text) {
    constexpr std::string_view replacement_character = "\uFFFD";
    std::string converted;
    char* in = const_cast<char*>(text.data());
    size_t in_left = text.size();
    for (bool done = false; !done;) {
        char buffer[4096];
        char* out = buffer;
        size_t out_left = sizeof buffer;
        done = in_left == 0;  // one more call, without input, gives the letter that a converter may hold back
        const bool stuck =
            iconv(converter, done ? nullptr : &in, &in_left, &out, &out_left) == size_t(-1) && errno != E2BIG;
        converted.append(buffer, out);
        if (stuck && in_left > 0) {
            converted += replacement_character;
            in++;
            in_left--;
        }
    }
    return converted;
}

// Takes the encoded word with which `rest` begins, as UTF-8. Nothing, and `rest` stays, when there is none we can read.
std::optional<std::string> take_encoded_word(std::string_view& rest) {
    if (!rest.starts_with("=?")) return std::nullopt;
    const text_halves charset = str_cut(rest.substr(2), '?');
    const text_halves coding = str_cut(charset.after, '?');
    const text_halves text = str_cut(coding.after, '?');
    const bool is_q = equal_nocase(coding.before, "q");
    if (!text.after.starts_with('=') || !(is_q || equal_nocase(coding.before, "b"))) return std::nullopt;
    auto word = mime_to_utf8(is_q ? decode_iso_q(text.before) : decode_iso_b(text.before), charset.before);
    if (word) rest = text.after.substr(1);
    return word;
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
        if (line[i] != '=') {
            bytes += line[i];
        } else if (i + 2 < line.size()) {
            bytes += hex_char(line[i + 1], line[i + 2]);
            i += 2;
        } else {
            soft_break = true;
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
    std::string text;
    size_t word_end = text.npos;  // in `text`, of the last encoded word
    while (!value.empty()) {
        const auto word = take_encoded_word(value);
        if (!word) {
            text += value[0];
            value.remove_prefix(1);
            continue;
        }
        // White space between two words is only where a long text was split.
        if (word_end != text.npos && text.find_first_not_of(white_space, word_end) == text.npos) text.resize(word_end);
        text += outside_header_value(*word);
        word_end = text.size();
    }
    return text;
}

std::string decode_iso_q(std::string_view text) {
    text = str_until(text, "?");
    std::string bytes;
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == '=' && i + 2 < text.size()) {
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

std::optional<std::string> mime_to_utf8(std::string_view text, std::string_view charset) {
    std::string name = str_lower(charset);
    if (name == "us-ascii") name = "utf-8";  // what senders mean when they put more than ASCII under that name
    if (std::ranges::none_of(known_charsets, [&](std::string_view known) { return match_wild(known, name); }))
        return std::nullopt;
    const iconv_t converter = iconv_open("UTF-8", name.c_str());
    if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
    std::string converted = convert(converter, text);
    iconv_close(converter);
    return converted;
}

std::string mime_guess_utf8(std::string_view text) {
    const bool is_ascii = std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; });
    if (is_ascii || mime_to_utf8(text, "utf-8") == text) return std::string(text);
    return mime_to_utf8(text, "windows-1252").value_or(std::string(text));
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

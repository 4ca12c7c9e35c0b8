// escapes.h: a table of what single bytes are replaced by, built while compiling. The encoders are made of these.
#pragma once

#include <array>
#include <initializer_list>
#include <string>
#include <string_view>

class escape_table {
public:
    struct row {
        unsigned char from;
        const char* to;  // "" drops the byte

        constexpr row(char byte, const char* text) : from(byte), to(text) {}
    };

    constexpr escape_table(std::initializer_list<row> rows) { add(rows); }

    constexpr escape_table with(std::initializer_list<row> rows) const {
        escape_table wider = *this;
        wider.add(rows);
        return wider;
    }

    // Null for a byte that stays as it is.
    constexpr const char* operator[](char c) const { return to_[static_cast<unsigned char>(c)]; }

    void append(std::string& out, std::string_view text) const {
        size_t plain_from = 0;
        for (size_t at = 0; at < text.size(); at++) {
            if (const char* to = (*this)[text[at]]) {
                out.append(text, plain_from, at - plain_from).append(to);
                plain_from = at + 1;
            }
        }
        out.append(text, plain_from);
    }

    std::string apply(std::string_view text) const {
        std::string out;
        out.reserve(text.size());
        append(out, text);
        return out;
    }

private:
    constexpr void add(std::initializer_list<row> rows) {
        for (const row& each : rows) to_[each.from] = each.to;
    }

    std::array<const char*, 256> to_{};
};

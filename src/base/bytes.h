// bytes.h: numbers in files and on the wire, with the byte order in the name: be is big-endian, le little-endian.
// put writes at an address, append at the end of a text, get reads. The caller has checked that the bytes are there.
// A signed number goes in as it is, and comes out through a cast: int32_t(get_be32(at)).
#pragma once

#include <cstdint>
#include <string>

namespace bytes_detail {

enum class order { big, little };

template <order first, class number>
constexpr int shift_of(size_t byte) {
    return 8 * static_cast<int>(first == order::big ? sizeof(number) - 1 - byte : byte);
}

template <order first, class number>
void put(void* at, number value) {
    auto* bytes = static_cast<unsigned char*>(at);
#pragma GCC unroll 8  // so that the compiler sees one store
    for (size_t i = 0; i < sizeof value; i++)
        bytes[i] = static_cast<unsigned char>(value >> shift_of<first, number>(i));
}

template <order first, class number>
number get(const void* at) {
    const auto* bytes = static_cast<const unsigned char*>(at);
    number value = 0;
#pragma GCC unroll 8
    for (size_t i = 0; i < sizeof value; i++) value |= static_cast<number>(bytes[i]) << shift_of<first, number>(i);
    return value;
}

template <order first, class number>
void append(std::string& text, number value) {
    char bytes[sizeof value];
    put<first>(bytes, value);
    text.append(bytes, sizeof bytes);
}

}  // namespace bytes_detail

inline constexpr auto& put_be16 = bytes_detail::put<bytes_detail::order::big, uint16_t>;
inline constexpr auto& put_be32 = bytes_detail::put<bytes_detail::order::big, uint32_t>;
inline constexpr auto& put_be64 = bytes_detail::put<bytes_detail::order::big, uint64_t>;
inline constexpr auto& put_le16 = bytes_detail::put<bytes_detail::order::little, uint16_t>;
inline constexpr auto& put_le32 = bytes_detail::put<bytes_detail::order::little, uint32_t>;
inline constexpr auto& put_le64 = bytes_detail::put<bytes_detail::order::little, uint64_t>;

inline constexpr auto& get_be16 = bytes_detail::get<bytes_detail::order::big, uint16_t>;
inline constexpr auto& get_be32 = bytes_detail::get<bytes_detail::order::big, uint32_t>;
inline constexpr auto& get_be64 = bytes_detail::get<bytes_detail::order::big, uint64_t>;
inline constexpr auto& get_le16 = bytes_detail::get<bytes_detail::order::little, uint16_t>;
inline constexpr auto& get_le32 = bytes_detail::get<bytes_detail::order::little, uint32_t>;
inline constexpr auto& get_le64 = bytes_detail::get<bytes_detail::order::little, uint64_t>;

inline constexpr auto& append_be16 = bytes_detail::append<bytes_detail::order::big, uint16_t>;
inline constexpr auto& append_be32 = bytes_detail::append<bytes_detail::order::big, uint32_t>;
inline constexpr auto& append_be64 = bytes_detail::append<bytes_detail::order::big, uint64_t>;
inline constexpr auto& append_le16 = bytes_detail::append<bytes_detail::order::little, uint16_t>;
inline constexpr auto& append_le32 = bytes_detail::append<bytes_detail::order::little, uint32_t>;
inline constexpr auto& append_le64 = bytes_detail::append<bytes_detail::order::little, uint64_t>;

// zlib_peer.h: zlib's raw DEFLATE, by which tests, fuzzer and benchmark judge ours. The server does not link it.
#pragma once

#include <zlib.h>

#include <optional>
#include <string>
#include <string_view>

inline z_stream zlib_stream(std::string_view in, std::string& out) {
    return {.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(in.data())),
            .avail_in = uInt(in.size()),
            .next_out = reinterpret_cast<Bytef*>(out.data()),
            .avail_out = uInt(out.size())};
}

inline std::string zlib_deflate(std::string_view in, int level) {
    std::string out(compressBound(in.size()), '\0');
    z_stream stream = zlib_stream(in, out);
    deflateInit2(&stream, level, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY);
    deflate(&stream, Z_FINISH);
    out.resize(stream.total_out);
    deflateEnd(&stream);
    return out;
}

// Nothing unless all of the input is one sound stream of at most that many bytes.
inline std::optional<std::string> zlib_inflate(std::string_view in, size_t most) {
    std::string out(most, '\0');
    z_stream stream = zlib_stream(in, out);
    inflateInit2(&stream, -MAX_WBITS);
    const bool sound = inflate(&stream, Z_FINISH) == Z_STREAM_END && stream.avail_in == 0;
    out.resize(stream.total_out);
    inflateEnd(&stream);
    return sound ? std::optional(out) : std::nullopt;
}

inline uint32_t zlib_crc(std::string_view bytes) {
    return crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
}

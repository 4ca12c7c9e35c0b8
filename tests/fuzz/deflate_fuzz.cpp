// The compressor, judged by zlib. The first byte is the level; the second repeats the rest, with small changes, so
// that short inputs reach the window's edge and a second block.
#include "client/deflate.h"
#include "client/zlib_peer.h"
#include "fuzz/fuzz_site.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 2) return 0;
    std::string piece(fuzz_text(data, size).substr(2)), input = piece;
    for (int copy = 0; copy < data[1] - 200; copy++) {
        for (size_t at = 0; at < piece.size(); at += 1 + data[0] / 9) piece[at] += data[(at + copy) % size];
        input += piece;
    }
    require(zlib_inflate(mzip_deflate(input, 1 + data[0] % 9).bytes, input.size()) == input);
    require(mzip_crc32(0, input) == zlib_crc(input));
    return 0;
}

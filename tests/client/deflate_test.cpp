#include "client/deflate.h"

#include "client/archive.h"
#include "client/deflate_blocks.h"
#include "client/zlib_peer.h"

namespace {

TEST(Deflate, EveryLevelGivesWhatZlibReadsBackAndIsAboutAsSmall) {
    const std::string far = random_bytes(32'500), too_far = random_bytes(32'770);
    const std::pair<const char*, std::string> inputs[] = {
        {"nothing", ""},
        {"one byte", "a"},
        {"zeros up to the end", std::string(261, '\0')},
        {"one letter", std::string(100'000, 'a')},
        {"several blocks of noise", random_bytes(100'000)},
        {"exactly one block", random_bytes(32'767)},
        {"a repeat at the window's edge", far + far + far},
        {"a repeat beyond it", too_far + too_far},
        {"text, noise, text", random_words(150'000) + random_bytes(70'000) + random_words(9000)},
    };
    for (const auto& [name, input] : inputs) {
        EXPECT_EQ(mzip_crc32(mzip_crc32(0, input.substr(0, input.size() / 3)), input.substr(input.size() / 3)),
                  zlib_crc(input));
        for (int level = 1; level <= 9; level++) {
            const std::string ours = mzip_deflate(input, level).bytes;
            EXPECT_TRUE(zlib_inflate(ours, input.size()) == input) << name << " at " << level;
            EXPECT_LE(ours.size(), zlib_deflate(input, level).size() * 1.04 + 8) << name << " at " << level;
        }
    }
}

// Counts that grow like Fibonacci's numbers ask for a code of one more bit for each symbol.
TEST(Deflate, CodesStayWithinFifteenBits) {
    std::string input;
    for (size_t symbol = 0, count = 1, next = 2; symbol < 20; symbol++, count = std::exchange(next, count + next))
        input.append(count, char(symbol));
    block_writer out(input, false);
    for (const char byte : input) out.add_literal(byte);
    const std::string bytes = out.finish().bytes;
    EXPECT_TRUE(zlib_inflate(bytes, input.size()) == input);
    EXPECT_LT(bytes.size(), input.size() / 3);
}

}  // namespace

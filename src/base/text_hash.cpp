// The hash of tables whose keys come from outside (declared in lib_text.h): SipHash-1-3.
#include <sys/random.h>

#include <array>
#include <bit>
#include <cerrno>
#include <cstdlib>

#include "base/bytes.h"
#include "base/lib_text.h"

namespace {

const std::array<uint64_t, 2>& process_key() {
    static const std::array<uint64_t, 2> key = [] {
        std::array<uint64_t, 2> drawn;
        while (getrandom(drawn.data(), sizeof drawn, 0) != sizeof drawn)
            if (errno != EINTR) std::abort();
        return drawn;
    }();
    return key;
}

struct sip_state {
    uint64_t v0, v1, v2, v3;

    [[gnu::always_inline]] void round() {
        v0 += v1, v1 = std::rotl(v1, 13) ^ v0, v0 = std::rotl(v0, 32);
        v2 += v3, v3 = std::rotl(v3, 16) ^ v2;
        v0 += v3, v3 = std::rotl(v3, 21) ^ v0;
        v2 += v1, v1 = std::rotl(v1, 17) ^ v2, v2 = std::rotl(v2, 32);
    }
    [[gnu::always_inline]] void take(uint64_t word) {
        v3 ^= word;
        round();
        v0 ^= word;
    }
};

size_t sip_hash(std::string_view text) {
    const auto [k0, k1] = process_key();
    sip_state state{k0 ^ 0x736f6d6570736575, k1 ^ 0x646f72616e646f6d, k0 ^ 0x6c7967656e657261, k1 ^ 0x7465646279746573};
    uint64_t last = uint64_t(text.size()) << 56;
    for (; text.size() >= 8; text.remove_prefix(8)) state.take(get_le64(text.data()));
    for (size_t n = 0; n < text.size(); n++) last |= uint64_t(static_cast<unsigned char>(text[n])) << 8 * n;
    state.take(last);
    state.v2 ^= 0xff;
    for (int n = 0; n < 3; n++) state.round();
    return state.v0 ^ state.v1 ^ state.v2 ^ state.v3;
}

}  // namespace

size_t text_hash::operator()(std::string_view text) const {
    return sip_hash(text);
}

size_t text_hash_nocase::operator()(std::string_view text) const {
    return sip_hash(str_lower(text));
}

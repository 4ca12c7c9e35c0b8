// Every position is entered into a chain of those that begin with the same three bytes, or with three of the same
// hash. A match is looked for by walking that chain backwards, for as long as the level allows.
#include "client/deflate.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <vector>

#include "base/bytes.h"
#include "client/deflate_blocks.h"

namespace {

constexpr int window_bytes = 32'768;
constexpr int max_distance = window_bytes - (deflate_max_match + deflate_min_match + 1);
constexpr int too_far_for_shortest = 4096;  // from there on, three literals are cheaper
constexpr int hash_bits = 15;
constexpr int no_position = -window_bytes;  // too far from everywhere

struct effort {
    int good_match;  // behind a match of this length only a quarter of the chain is searched
    int max_lazy;    // behind one of this length there is no search; greedy: a longer one is not entered
    int nice_match;  // ends the search
    int max_chain;
};

constexpr effort levels[] = {
    {4, 4, 8, 4},      {4, 5, 16, 8},     {4, 6, 32, 32},       {4, 4, 16, 16},       {8, 16, 32, 32},
    {8, 16, 128, 128}, {8, 32, 128, 256}, {32, 128, 258, 1024}, {32, 258, 258, 4096},
};
constexpr int last_greedy_level = 3;
constexpr int first_level_that_ends_blocks_early = 3;

struct match {
    int length = deflate_min_match - 1, distance = 0;

    explicit operator bool() const { return length >= deflate_min_match; }
};

// Only for comparing and hashing, so the byte order is the machine's.
template <class word>
word load(const char* at) {
    word value;
    std::memcpy(&value, at, sizeof value);
    return value;
}

int common_length(const char* a, const char* b, int most) {
    for (int length = 0; length < most; length += 8) {
        const uint64_t different = load<uint64_t>(a + length) ^ load<uint64_t>(b + length);
        if (different == 0) continue;
        const int equal_bits =
            std::endian::native == std::endian::little ? std::countr_zero(different) : std::countl_zero(different);
        return std::min(length + equal_bits / 8, most);
    }
    return most;
}

class match_finder {
public:
    match_finder(std::string_view input, const effort& level) : size_(int(input.size())), level_(level) {
        text_.reserve(input.size() + sizeof(uint64_t));
        text_.append(input).append(sizeof(uint64_t), '\0');  // whole words are read, also at the end
    }

    // Returns the one before it in its chain. Positions must come in order and only once: one that came twice would be
    // its own predecessor, and give a match at the distance 0.
    int insert(int position) {
        const uint32_t three_bytes = get_le32(text_.data() + position) << 8;
        int& newest = head_.data()[three_bytes * 0x9e3779b1 >> (32 - hash_bits)];
        const int before = newest;
        previous_.data()[position & (window_bytes - 1)] = before;
        newest = position;
        return before;
    }

    // No match unless one is longer than `to_beat`.
    match longest(int position, int candidate, int to_beat) const {
        const int oldest = position - max_distance, most = std::min(deflate_max_match, size_ - position);
        if (candidate < oldest || most <= to_beat) return {};
        const char *text = text_.data(), *here = text + position;
        const int* previous = previous_.data();
        const int enough = std::min(level_.nice_match, most);
        match best;
        // `previous` is a ring: what a candidate beyond `oldest` had there may be overwritten, so its link is not
        // followed.
        for (int tries = to_beat >= level_.good_match ? level_.max_chain / 4 : level_.max_chain;
             tries > 0 && candidate >= oldest; tries--, candidate = previous[candidate & (window_bytes - 1)]) {
            // Most candidates fail at the bytes that would make them the best.
            if (to_beat >= deflate_min_match &&
                load<uint32_t>(text + candidate + to_beat - 3) != load<uint32_t>(here + to_beat - 3))
                continue;
            const int length = common_length(text + candidate, here, most);
            if (length <= to_beat) continue;
            best = {length, position - candidate};
            to_beat = length;
            if (length >= enough) break;
        }
        return best;
    }

private:
    std::string text_;
    int size_;
    effort level_;
    std::vector<int> head_ = std::vector(1 << hash_bits, no_position);
    std::vector<int> previous_ = std::vector(window_bytes, no_position);
};

void deflate_greedy(std::string_view input, const effort& level, block_writer& out) {
    match_finder finder(input, level);
    for (int at = 0; at < std::ssize(input);) {
        const match found = finder.longest(at, finder.insert(at), match().length);
        if (!found) {
            out.add_literal(input[at++]);
            continue;
        }
        out.add_match(found.length, found.distance);
        if (found.length <= level.max_lazy)
            for (int i = 1; i < found.length; i++) finder.insert(at + i);
        at += found.length;
    }
}

// A match is taken only when the next position has no longer one.
void deflate_lazy(std::string_view input, const effort& level, block_writer& out) {
    match_finder finder(input, level);
    const auto match_at = [&](int at, int to_beat) {
        const int candidate = finder.insert(at);
        if (to_beat >= level.max_lazy) return match();
        const match found = finder.longest(at, candidate, to_beat);
        return found.length == deflate_min_match && found.distance > too_far_for_shortest ? match() : found;
    };
    for (int at = 0; at < std::ssize(input);) {
        match found = match_at(at, match().length);
        if (!found) {
            out.add_literal(input[at++]);
            continue;
        }
        while (const match next = match_at(at + 1, found.length)) {
            out.add_literal(input[at++]);
            found = next;
        }
        out.add_match(found.length, found.distance);
        for (int i = 2; i < found.length; i++) finder.insert(at + i);
        at += found.length;
    }
}

// Table n gives the checksum's change by a byte that has n more behind it.
constexpr auto crc_tables = [] {
    std::array<std::array<uint32_t, 256>, 8> tables{};
    for (uint32_t byte = 0; byte < 256; byte++) {
        uint32_t crc = byte;
        for (auto& table : tables) {
            for (int bit = 0; bit < 8; bit++) crc = crc >> 1 ^ (crc & 1 ? 0xedb88320 : 0);
            table[byte] = crc;
        }
    }
    return tables;
}();

}  // namespace

deflated mzip_deflate(std::string_view input, int level) {
    level = std::clamp(level, 1, int(std::size(levels)));
    block_writer out(input, level >= first_level_that_ends_blocks_early);
    (level <= last_greedy_level ? deflate_greedy : deflate_lazy)(input, levels[level - 1], out);
    return out.finish();
}

uint32_t mzip_crc32(uint32_t crc, std::string_view bytes) {
    crc = ~crc;
    for (; bytes.size() >= 8; bytes.remove_prefix(8)) {
        const uint64_t word = get_le64(bytes.data()) ^ crc;
        crc = 0;
#pragma GCC unroll 8
        for (int i = 0; i < 8; i++) crc ^= crc_tables[7 - i][uint8_t(word >> 8 * i)];
    }
    for (const char byte : bytes) crc = crc >> 8 ^ crc_tables[0][uint8_t(crc ^ byte)];
    return ~crc;
}

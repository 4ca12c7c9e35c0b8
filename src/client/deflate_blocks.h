// deflate_blocks.h: the second half of the compressor. It gathers literals and matches into blocks, and writes each in
// the shortest of the three forms of RFC 1951: stored, with the fixed codes, or with codes of its own.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "client/deflate.h"

constexpr int deflate_min_match = 3, deflate_max_match = 258;

struct deflate_symbol {
    uint16_t value;     // the literal, or the length of the match
    uint16_t distance;  // 0 for a literal
};

struct deflate_block {
    std::vector<deflate_symbol> symbols;
    std::array<uint32_t, 286> literal_counts{};  // of each code: literals, the end of the block, lengths
    std::array<uint32_t, 30> distance_counts{};
    size_t matches = 0, input_bytes = 0;
};

// Bits go into a byte from its lowest one up.
struct bit_stream {
    std::string bytes;
    uint64_t waiting = 0;
    int waiting_count = 0;  // below 32
};

class block_writer {
public:
    // The symbols must spell `input`. With `ends_early` a block that compresses well is ended before it is full.
    block_writer(std::string_view input, bool ends_early) : rest_(input), ends_early_(ends_early) {}

    void add_literal(uint8_t byte);
    void add_match(int length, int distance);
    deflated finish();

private:
    void add(deflate_symbol symbol, int input_bytes);
    void write_block(bool is_last);

    std::string_view rest_;  // from the start of the open block
    bool ends_early_;
    bool is_first_ = true;
    deflate_block block_;
    bit_stream out_;
    deflated result_;
};

#include "client/deflate_blocks.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <span>
#include <utility>

#include "base/bytes.h"

namespace {

constexpr size_t max_block_symbols = 32'767;
constexpr size_t symbols_between_estimates = 4096;
constexpr size_t max_stored_bytes = 65'535, stored_head_bytes = 4;
constexpr int end_of_block = 256, first_length_code = 257, last_length_code = 285;
constexpr int max_code_bits = 15, max_description_code_bits = 7;

enum class block_type { stored = 0, fixed = 1, dynamic = 2 };
constexpr int block_head_bits = 3;

// ---- Bits

void put_bits(bit_stream& out, uint32_t value, int count) {
    out.waiting |= uint64_t{value} << out.waiting_count;
    out.waiting_count += count;
    if (out.waiting_count < 32) return;
    append_le32(out.bytes, uint32_t(out.waiting));
    out.waiting >>= 32;
    out.waiting_count -= 32;
}

void fill_byte(bit_stream& out) {
    for (; out.waiting_count > 0; out.waiting_count -= 8, out.waiting >>= 8) out.bytes += char(out.waiting);
    out.waiting_count = 0;
}

void put_block_head(bit_stream& out, block_type type, bool is_last) {
    put_bits(out, int(type) << 1 | is_last, block_head_bits);
}

// ---- A number as a code and the plain bits that follow it

struct coded_number {
    int code, extra_bits = 0;
    uint32_t extra = 0;
};

// Lengths and distances are coded alike: 1 << `step_bits` codes for each power of two.
constexpr coded_number split_number(uint32_t number, int step_bits) {
    const int extra_bits = std::max(int(std::bit_width(number)) - 1 - step_bits, 0);
    return {(extra_bits << step_bits) + int(number >> extra_bits), extra_bits, number & ((1u << extra_bits) - 1)};
}

constexpr coded_number split_length(int length) {
    if (length == deflate_max_match) return {last_length_code};
    coded_number split = split_number(length - deflate_min_match, 2);
    split.code += first_length_code;
    return split;
}

constexpr coded_number split_distance(int distance) {
    return split_number(distance - 1, 1);
}

constexpr int length_extra_bits(int code) {
    return code == last_length_code ? 0 : std::max((code - first_length_code) / 4 - 1, 0);
}

constexpr int distance_extra_bits(int code) {
    return std::max(code / 2 - 1, 0);
}

// ---- Huffman codes

using code_lengths = std::vector<uint8_t>;  // by symbol; 0 for one that has no code

// How many leaves of the best tree lie at each depth. `weights` ascend, and so do those of the nodes as they are made:
// the two lightest are always at the heads of these two queues.
std::vector<int> leaves_by_depth(std::vector<uint32_t> weights) {
    const size_t leaves = weights.size();
    std::vector<size_t> parents(2 * leaves - 1);
    size_t next_leaf = 0, next_node = leaves;
    while (weights.size() < parents.size()) {
        uint32_t sum = 0;
        for (int child = 0; child < 2; child++) {
            const bool is_leaf =
                next_leaf < leaves && (next_node == weights.size() || weights[next_leaf] <= weights[next_node]);
            const size_t lightest = is_leaf ? next_leaf++ : next_node++;
            parents[lightest] = weights.size();
            sum += weights[lightest];
        }
        weights.push_back(sum);
    }
    std::vector<int> depths(parents.size()), counts(leaves);
    for (size_t node = parents.size() - 1; node-- > 0;) {
        depths[node] = depths[parents[node]] + 1;
        if (node < leaves) counts[depths[node]]++;
    }
    return counts;
}

// Two of the deepest leaves go: one takes their parent's place, the other becomes the sibling of a shallower leaf.
// There is one as long as the leaves are no more than 2 to the power of `limit`.
void limit_depth(std::vector<int>& counts, size_t limit) {
    for (size_t depth = counts.size() - 1; depth > limit; depth--) {
        while (counts[depth] > 0) {
            size_t shallower = depth - 2;
            while (counts[shallower] == 0) shallower--;
            counts[depth] -= 2;
            counts[depth - 1]++;
            counts[shallower]--;
            counts[shallower + 1] += 2;
        }
    }
}

code_lengths best_lengths(std::span<const uint32_t> counts, int max_bits) {
    std::vector<std::pair<uint32_t, size_t>> used;  // count and symbol
    for (size_t symbol = 0; symbol < counts.size(); symbol++)
        if (counts[symbol] > 0) used.emplace_back(counts[symbol], symbol);
    for (size_t symbol = 0; used.size() < 2; symbol++)  // decoders want a whole tree
        if (counts[symbol] == 0) used.emplace_back(0, symbol);
    std::ranges::sort(used);

    std::vector<uint32_t> weights;
    for (const auto& each : used) weights.push_back(each.first);
    std::vector<int> at_depth = leaves_by_depth(std::move(weights));
    limit_depth(at_depth, max_bits);

    code_lengths lengths(counts.size());
    size_t depth = at_depth.size() - 1;
    for (const auto& rarest : used) {
        while (at_depth[depth] == 0) depth--;
        at_depth[depth]--;
        lengths[rarest.second] = uint8_t(depth);
    }
    return lengths;
}

struct code_word {
    uint16_t bits = 0, length = 0;  // the first to be sent is the lowest
};

std::vector<code_word> canonical_codes(const code_lengths& lengths) {
    std::vector<code_word> words(lengths.size());
    uint32_t next = 0;
    for (int length = 1; length <= max_code_bits; length++, next <<= 1) {
        for (size_t symbol = 0; symbol < lengths.size(); symbol++) {
            if (lengths[symbol] != length) continue;
            for (int bit = 0; bit < length; bit++) words[symbol].bits |= (next >> bit & 1) << (length - 1 - bit);
            words[symbol].length = uint16_t(length);
            next++;
        }
    }
    return words;
}

void put_number(bit_stream& out, const code_word* words, coded_number number) {
    const code_word word = words[number.code];
    put_bits(out, word.bits | number.extra << word.length, word.length + number.extra_bits);
}

// ---- The two codes of a block

struct block_codes {
    code_lengths literals, distances;
};

block_codes fixed_codes() {
    block_codes codes{code_lengths(288, 8), code_lengths(30, 5)};
    std::fill(&codes.literals[144], &codes.literals[256], 9);
    std::fill(&codes.literals[256], &codes.literals[280], 7);
    return codes;
}

size_t coded_bits(const deflate_block& block, const block_codes& codes) {
    size_t bits = 0;
    for (int code = 0; code < std::ssize(block.literal_counts); code++)
        bits += block.literal_counts[code] * (codes.literals[code] + length_extra_bits(code));
    for (int code = 0; code < std::ssize(block.distance_counts); code++)
        bits += block.distance_counts[code] * (codes.distances[code] + distance_extra_bits(code));
    return bits;
}

void put_symbols(bit_stream& out, const deflate_block& block, const block_codes& codes) {
    const std::vector<code_word> literals = canonical_codes(codes.literals);
    const std::vector<code_word> distances = canonical_codes(codes.distances);
    for (const deflate_symbol symbol : block.symbols) {
        if (symbol.distance == 0) {
            put_number(out, literals.data(), {symbol.value});
        } else {
            put_number(out, literals.data(), split_length(symbol.value));
            put_number(out, distances.data(), split_distance(symbol.distance));
        }
    }
    put_number(out, literals.data(), {end_of_block});
}

// ---- How a block describes codes of its own: by their lengths, with runs shortened, in a third code

struct run_code {
    int code, extra_bits;
    size_t shortest, longest;
};
constexpr run_code repeat_last{16, 2, 3, 6}, few_zeros{17, 3, 3, 10}, many_zeros{18, 7, 11, 138};
constexpr uint8_t description_order[] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};

std::span<const uint8_t> without_last_zeros(std::span<const uint8_t> lengths, size_t least) {
    while (lengths.size() > least && lengths.back() == 0) lengths = lengths.first(lengths.size() - 1);
    return lengths;
}

void add_runs(std::vector<coded_number>& runs, std::span<const uint8_t> lengths) {
    for (size_t at = 0; at < lengths.size();) {
        const uint8_t length = lengths[at];
        size_t count = 1;
        while (at + count < lengths.size() && lengths[at + count] == length) count++;
        const run_code& kind = length != 0 ? repeat_last : count < many_zeros.shortest ? few_zeros : many_zeros;
        if (count < kind.shortest || (length != 0 && (at == 0 || lengths[at - 1] != length))) {
            runs.push_back({length});
            at++;
        } else {
            count = std::min(count, kind.longest);
            runs.push_back({kind.code, kind.extra_bits, uint32_t(count - kind.shortest)});
            at += count;
        }
    }
}

bit_stream describe(const block_codes& codes) {
    const std::span<const uint8_t> literals = without_last_zeros(codes.literals, first_length_code);
    const std::span<const uint8_t> distances = without_last_zeros(codes.distances, 1);
    std::vector<coded_number> runs;
    add_runs(runs, literals);
    add_runs(runs, distances);

    std::array<uint32_t, std::size(description_order)> counts{};
    for (const coded_number& run : runs) counts[run.code]++;
    const code_lengths lengths = best_lengths(counts, max_description_code_bits);
    code_lengths in_order;
    for (const uint8_t code : description_order) in_order.push_back(lengths[code]);
    const std::span<const uint8_t> sent = without_last_zeros(in_order, 4);

    bit_stream out;
    put_bits(out, literals.size() - first_length_code, 5);
    put_bits(out, distances.size() - 1, 5);
    put_bits(out, sent.size() - 4, 4);
    for (const uint8_t length : sent) put_bits(out, length, 3);
    const std::vector<code_word> words = canonical_codes(lengths);
    for (const coded_number& run : runs) put_number(out, words.data(), run);
    return out;
}

void put_stream(bit_stream& out, const bit_stream& piece) {
    for (const uint8_t byte : piece.bytes) put_bits(out, byte, 8);
    put_bits(out, uint32_t(piece.waiting), piece.waiting_count);
}

// ---- Blocks

void put_stored(bit_stream& out, std::string_view bytes, bool is_last) {
    do {
        const std::string_view piece = bytes.substr(0, max_stored_bytes);
        bytes.remove_prefix(piece.size());
        put_block_head(out, block_type::stored, is_last && bytes.empty());
        fill_byte(out);
        append_le16(out.bytes, uint16_t(piece.size()));
        append_le16(out.bytes, uint16_t(~piece.size()));
        out.bytes += piece;
    } while (!bytes.empty());
}

size_t block_bytes(size_t bits) {
    return (block_head_bits + bits + 7) / 8;
}

// Few matches have halved it already: more input would only blur the counts.
bool pays_to_end(const deflate_block& block) {
    size_t bits = 8 * block.symbols.size();
    for (int code = 0; code < std::ssize(block.distance_counts); code++)
        bits += block.distance_counts[code] * (5 + distance_extra_bits(code));
    return block.matches < block.symbols.size() / 2 && bits / 8 < block.input_bytes / 2;
}

bool looks_like_text(const deflate_block& block) {
    const auto literals = [&](int from, int end) {
        return std::accumulate(&block.literal_counts[from], &block.literal_counts[end], 0u);
    };
    return literals(0, 7) + literals(128, 256) <= literals(7, 128) / 4;
}

}  // namespace

void block_writer::add_literal(uint8_t byte) {
    block_.literal_counts[byte]++;
    add({byte, 0}, 1);
}

void block_writer::add_match(int length, int distance) {
    block_.literal_counts[split_length(length).code]++;
    block_.distance_counts[split_distance(distance).code]++;
    block_.matches++;
    add({uint16_t(length), uint16_t(distance)}, length);
}

inline void block_writer::add(deflate_symbol symbol, int input_bytes) {
    block_.symbols.push_back(symbol);
    block_.input_bytes += input_bytes;
    const size_t count = block_.symbols.size();
    // The block in which the input ends stays open for finish(), which marks it as the last.
    const bool is_due =
        count == max_block_symbols || (count % symbols_between_estimates == 0 && ends_early_ && pays_to_end(block_));
    if (is_due && block_.input_bytes < rest_.size()) write_block(false);
}

deflated block_writer::finish() {
    write_block(true);
    fill_byte(out_);
    result_.bytes = std::move(out_.bytes);
    return std::move(result_);
}

void block_writer::write_block(bool is_last) {
    const std::string_view input = rest_.substr(0, block_.input_bytes);
    block_.literal_counts[end_of_block] = 1;
    const block_codes fixed = fixed_codes();
    const block_codes own{best_lengths(block_.literal_counts, max_code_bits),
                          best_lengths(block_.distance_counts, max_code_bits)};
    const bit_stream description = describe(own);
    const size_t fixed_bytes = block_bytes(coded_bits(block_, fixed));
    const size_t own_bytes =
        block_bytes(8 * description.bytes.size() + description.waiting_count + coded_bits(block_, own));
    const size_t best_bytes = std::min(fixed_bytes, own_bytes);

    if (std::exchange(is_first_, false)) {
        result_.is_text = looks_like_text(block_);
        result_.is_useless = is_last && input.size() <= best_bytes;
    }
    if (input.size() + stored_head_bytes <= best_bytes) {
        put_stored(out_, input, is_last);
    } else if (fixed_bytes <= own_bytes) {
        put_block_head(out_, block_type::fixed, is_last);
        put_symbols(out_, block_, fixed);
    } else {
        put_block_head(out_, block_type::dynamic, is_last);
        put_stream(out_, description);
        put_symbols(out_, block_, own);
    }
    rest_.remove_prefix(input.size());
    block_.symbols.clear();
    block_ = {.symbols = std::move(block_.symbols)};  // keeps its room
}

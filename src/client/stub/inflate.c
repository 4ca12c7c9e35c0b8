#include "inflate.h"

enum { max_code_bits = 15, literal_codes = 288, distance_codes = 32, description_codes = 19, end_of_block = 256 };

struct stream {
    const uint8_t* in;
    size_t in_bits, next_bit;
    uint8_t* out;
    size_t out_size, written;
    bool broken;  // sticks; from then on every bit is 0
};

// The words of one length are consecutive numbers, given to the symbols in their order.
struct code {
    uint16_t first_word[max_code_bits + 1], words[max_code_bits + 1], first_place[max_code_bits + 1];
    uint16_t symbols[literal_codes];  // by length
};

static uint32_t take_bits(struct stream* s, int count) {
    s->broken |= s->in_bits - s->next_bit < (size_t)count;
    uint32_t value = 0;
    for (int i = 0; i < count && !s->broken; i++, s->next_bit++)
        value |= (uint32_t)(s->in[s->next_bit / 8] >> s->next_bit % 8 & 1) << i;
    return value;
}

static void put_byte(struct stream* s, uint8_t byte) {
    s->broken |= s->written == s->out_size;
    if (!s->broken) s->out[s->written++] = byte;
}

static void make_code(struct stream* s, struct code* code, const uint8_t* lengths, int count) {
    uint32_t word = 0;
    uint16_t place = 0;
    for (int length = 1; length <= max_code_bits; length++) {
        code->first_word[length] = (uint16_t)word;
        code->first_place[length] = place;
        for (int symbol = 0; symbol < count; symbol++)
            if (lengths[symbol] == length) code->symbols[place++] = (uint16_t)symbol;
        code->words[length] = place - code->first_place[length];
        word += code->words[length];
        s->broken |= word > 1u << length;
        word *= 2;
    }
}

static int take_symbol(struct stream* s, const struct code* code) {
    uint32_t word = 0;
    for (int length = 1; length <= max_code_bits; length++) {
        word = word * 2 + take_bits(s, 1);
        const uint32_t rank = word - code->first_word[length];
        if (rank < code->words[length]) return code->symbols[code->first_place[length] + rank];
    }
    s->broken = true;
    return 0;
}

// Lengths and distances have `steps` codes for each power of two, and plain bits for the rest.
static uint32_t take_number(struct stream* s, int code, int steps) {
    if (code < steps) return code;
    const int extra_bits = code / steps - 1;
    return ((uint32_t)(steps + code % steps) << extra_bits) + take_bits(s, extra_bits);
}

// `lengths` are those of the literals' code, then those of the distances'.
static void take_symbols(struct stream* s, const uint8_t* lengths, int literal_count, int distance_count) {
    struct code literals, distances;
    make_code(s, &literals, lengths, literal_count);
    make_code(s, &distances, lengths + literal_count, distance_count);
    while (!s->broken) {
        const int symbol = take_symbol(s, &literals);
        if (symbol == end_of_block) return;
        if (symbol < end_of_block) {
            put_byte(s, (uint8_t)symbol);
            continue;
        }
        uint32_t length = symbol == 285 ? 258 : 3 + take_number(s, symbol - 257, 4);
        const uint32_t distance = 1 + take_number(s, take_symbol(s, &distances), 2);
        s->broken |= symbol > 285 || distance > 32768 || distance > s->written;
        for (; length > 0 && !s->broken; length--) put_byte(s, s->out[s->written - distance]);
    }
}

static void take_stored_block(struct stream* s) {
    take_bits(s, -s->next_bit % 8);
    uint32_t count = take_bits(s, 16);
    const uint32_t complement = take_bits(s, 16);
    s->broken |= (count ^ complement) != 0xffff;
    for (; count > 0 && !s->broken; count--) put_byte(s, (uint8_t)take_bits(s, 8));
}

static void take_fixed_block(struct stream* s) {
    uint8_t lengths[literal_codes + distance_codes];
    for (int i = 0; i < literal_codes + distance_codes; i++)
        lengths[i] = i < 144 ? 8 : i < 256 ? 9 : i < 280 ? 7 : i < literal_codes ? 8 : 5;
    take_symbols(s, lengths, literal_codes, distance_codes);
}

static void take_dynamic_block(struct stream* s) {
    static const uint8_t order[description_codes] = {16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15};
    const int literal_count = 257 + take_bits(s, 5);
    const int distance_count = 1 + take_bits(s, 5);
    const int sent = 4 + take_bits(s, 4), total = literal_count + distance_count;
    uint8_t lengths[literal_codes + distance_codes];
    for (int i = 0; i < description_codes; i++) lengths[order[i]] = i < sent ? (uint8_t)take_bits(s, 3) : 0;
    struct code description;
    make_code(s, &description, lengths, description_codes);

    for (int at = 0; at < total && !s->broken;) {
        const int symbol = take_symbol(s, &description);
        int times = symbol < 16 ? 1 : symbol < 18 ? 3 + take_bits(s, symbol - 14) : 11 + take_bits(s, 7);
        s->broken |= at + times > total || (symbol == 16 && at == 0);
        if (s->broken) break;
        const uint8_t length = symbol < 16 ? (uint8_t)symbol : symbol == 16 ? lengths[at - 1] : 0;
        while (times-- > 0) lengths[at++] = length;
    }
    if (!s->broken) take_symbols(s, lengths, literal_count, distance_count);
}

bool inflate_all(const uint8_t* in, size_t in_size, uint8_t* out, size_t out_size) {
    struct stream s = {.in = in, .in_bits = in_size * 8, .out = out, .out_size = out_size};
    for (bool is_last = false; !is_last && !s.broken;) {
        is_last = take_bits(&s, 1);
        switch (take_bits(&s, 2)) {
        case 0: take_stored_block(&s); break;
        case 1: take_fixed_block(&s); break;
        case 2: take_dynamic_block(&s); break;
        default: return false;
        }
    }
    return !s.broken && s.written == out_size;
}

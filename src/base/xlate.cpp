#include "base/xlate.h"

#include <algorithm>

#include "base/safe.h"

namespace {

// A character only ever moves within its own class. Control characters are in none, and stay.
constexpr std::string_view alphabet = "q7Wm(Ze2.RtK_y9Ub!Ic4OpL~a0Sd*Fg6HjX-k1Vn)Ml8QwE@r3TuY+i5PoA^sDfGhJzCxBvN";
constexpr std::string_view other_printable = " \"#$%&',/:;<=>?[\\]`{|}";
constexpr int high_bytes = 128;
static_assert(alphabet.size() == NUM_VALID_CHARS && alphabet.size() + other_printable.size() == '~' - ' ' + 1);

constexpr auto char_lookup = [] {
    std::array<int, 256> places;
    places.fill(-1);
    for (int place = 0; place < NUM_VALID_CHARS; place++) places[alphabet[place]] = place;
    return places;
}();

constexpr uint32_t key_multiplier = 31, key_character_factor = 7;
constexpr int full_distance = 397, reduced_size = 17, reduced_distance = 7;
constexpr size_t longest_hex_text = 1999;

enum direction { forward = 1, back = -1 };

char shift_within_class(char c, uint32_t draw, direction way) {
    auto shift = [=](int class_size) { return way * int(draw % class_size); };
    auto moved = [=](int place, int class_size) { return (place + shift(class_size) + class_size) % class_size; };
    if (xlate_char_find_fast(c) >= 0) return xlate_char_mod(c, shift(NUM_VALID_CHARS));
    if (size_t place = other_printable.find(c); place != other_printable.npos)
        return other_printable[moved(int(place), other_printable.size())];
    int byte = static_cast<unsigned char>(c);
    return byte >= high_bytes ? char(high_bytes + moved(byte - high_bytes, high_bytes)) : c;
}

std::string shift_text(std::string_view key, std::string_view text, bool reduced, direction way) {
    rand_state state = xlate_get_rand_seed(key, reduced);
    std::string result(text);
    for (char& c : result) c = shift_within_class(c, rand_next(state), way);
    return result;
}

}  // namespace

std::string xlate_encrypt_password(std::string_view key, std::string_view password, bool reduced) {
    return shift_text(key, password, reduced, forward);
}

std::string xlate_decrypt_password(std::string_view key, std::string_view scrambled, bool reduced) {
    return shift_text(key, scrambled, reduced, back);
}

bool xlate_string_valid(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return xlate_char_find_fast(c) >= 0; });
}

int xlate_char_find_fast(char c) {
    return char_lookup[static_cast<unsigned char>(c)];
}

char xlate_char_mod(char c, int shift) {
    return alphabet[(xlate_char_find_fast(c) + shift + NUM_VALID_CHARS) % NUM_VALID_CHARS];
}

rand_state rand_seed(uint32_t seed, bool reduced) {
    rand_state state{};
    state.size = reduced ? reduced_size : int(state.words.size());
    state.distance = reduced ? reduced_distance : full_distance;
    for (int i = 0; i < state.size; i++, seed *= 69069) state.words[i] = seed;
    return state;
}

rand_state xlate_get_rand_seed(std::string_view key, bool reduced) {
    uint32_t seed = 1;
    for (signed char c : key) seed = seed * key_multiplier + uint32_t(c) * key_character_factor;
    return rand_seed(seed, reduced);
}

// Renewing each word just before it is delivered gives the same numbers as renewing all 624 at once.
uint32_t rand_next(rand_state& state) {
    const int next = (state.index + 1) % state.size;
    const int distant = (state.index + state.distance) % state.size;
    uint32_t& word = state.words[state.index];
    const uint32_t joined = (word & 0x80000000) | (state.words[next] & 0x7FFFFFFF);
    word = state.words[distant] ^ (joined >> 1) ^ (joined & 1 ? 0x9908B0DF : 0);
    state.index = next;

    uint32_t tempered = word ^ (word >> 11);
    tempered ^= (tempered << 7) & 0x9D2C5680;
    tempered ^= (tempered << 15) & 0xEFC60000;
    return tempered ^ (tempered >> 18);
}

void xlate_in(rand_state& state, std::span<char> bytes) {
    for (char& byte : bytes) byte = char(byte + rand_next(state) % 255);
}

void xlate_out(rand_state& state, std::span<char> bytes) {
    for (char& byte : bytes) byte = char(byte - rand_next(state) % 255);
}

std::string xlate_hex(std::string_view bytes) {
    std::string text;
    for (unsigned char byte : bytes.substr(0, longest_hex_text)) str_appendf(text, "%2x ", byte);
    return text.substr(0, longest_hex_text);
}

int32_t xlate_hash(std::string_view text) {
    uint32_t hash = 0;
    for (signed char c : text) hash = hash * 16 + uint32_t(c);
    return int32_t(hash);
}

char* xlate_ncpy(char* dst, const char* src, int n) {
    return ncpy(dst, src, n);
}

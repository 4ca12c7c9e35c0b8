// xlate.h: the reversible scrambler for passwords that must be read back: in user records, the login cookie, saved
// mailbox accounts and links. It hides them from a glance and is no encryption: whoever knows the key, which is the
// user's name, can undo it. Scrambled texts are stored, so nothing here may ever change (docs/formats.md).
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// The result has the length of the password. A password made of the alphabet gives a text of the alphabet, which can
// stand as it is in a record, a cookie or a path. Any other gives other printable or high bytes in those places: the
// caller escapes the result. `reduced` picks the generator: true for what is stored, false for links.
std::string xlate_encrypt_password(std::string_view key, std::string_view password, bool reduced);
std::string xlate_decrypt_password(std::string_view key, std::string_view scrambled, bool reduced);

constexpr int NUM_VALID_CHARS = 73;              // the alphabet: letters, digits and ! * + - . @ ^ _ ~ ( )
bool xlate_string_valid(std::string_view text);  // all of it is in the alphabet
int xlate_char_find_fast(char c);                // its place in the alphabet, or -1
char xlate_char_mod(char c, int shift);          // the character that many places on; shift is within -72 to 72

// MT19937 as first published, or the same on a few words, which is quicker to seed. Predictable: see lib_rand.
struct rand_state {
    std::array<uint32_t, 624> words;
    int size, distance;  // the words in use; how far on the word lies that is mixed into each
    int index;
};
rand_state rand_seed(uint32_t seed, bool reduced);
rand_state xlate_get_rand_seed(std::string_view key, bool reduced);
uint32_t rand_next(rand_state& state);

// The same idea for any bytes, in place: xlate_out undoes xlate_in, from an equal state.
void xlate_in(rand_state& state, std::span<char> bytes);
void xlate_out(rand_state& state, std::span<char> bytes);

std::string xlate_hex(std::string_view bytes);  // "%2x " for each, at most 1,999 characters
int32_t xlate_hash(std::string_view text);
char* xlate_ncpy(char* dst, const char* src, int n);  // as ncpy

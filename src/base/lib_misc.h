// lib_misc.h: the small helpers that everybody needs: this server's host id, bits, random numbers and passwords,
// version numbers, counts and sizes.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

// This server among the servers of one installation; 0 until the settings are loaded.
int host_id();
void set_host_id(int id);

// Bit n of a map is bit n % 8 of byte n / 8. A bit outside the map reads as clear and cannot be changed.
bool bmp_isset(std::span<const uint8_t> map, int n);
void bmp_setval(std::span<uint8_t> map, int n, bool on);
void bmp_set(std::span<uint8_t> map, int n);
void bmp_clear(std::span<uint8_t> map, int n);

// Flag words. flag_is_set never sees bit 31, the sign; words that use it are unsigned and go through uflag_.
constexpr uint32_t flag_bit(int n) {
    return uint32_t{1} << (n & 31);
}
constexpr bool flag_is_set(int32_t word, int n) {
    return static_cast<int32_t>(word & flag_bit(n)) > 0;
}
constexpr void flag_set(int32_t& word, int n) {
    word |= flag_bit(n);
}
constexpr void flag_clear(int32_t& word, int n) {
    word &= ~flag_bit(n);
}
constexpr void flag_set_val(int32_t& word, int n, bool on) {
    on ? flag_set(word, n) : flag_clear(word, n);
}
constexpr bool uflag_is_set(uint32_t word, int n) {
    return word & flag_bit(n);
}
constexpr void uflag_set(uint32_t& word, int n) {
    word |= flag_bit(n);
}
constexpr bool cflag_is_set(uint8_t byte, int n) {
    return byte & flag_bit(n);
}
constexpr void cflag_set(uint8_t& byte, int n) {
    byte |= flag_bit(n);
}
constexpr void cflag_clear(uint8_t& byte, int n) {
    byte &= ~flag_bit(n);
}
constexpr void cflag_set_val(uint8_t& byte, int n, bool on) {
    on ? cflag_set(byte, n) : cflag_clear(byte, n);
}

bool lib_int_in_list(int key, std::span<const int> list);  // 0 is in no list
void lib_swap(int& a, int& b);

// From the system's random source: fit for tokens and passwords.
int lib_rand();                               // 0 to 2,147,483,647
int lib_randn(int n);                         // 0 to n - 1, each as likely; 0 when n is below 1
int randn(int n);                             // the same
std::string lib_pass_new();                   // three syllables of three letters, easy to say
std::string lib_pass_new2(int length);        // any lower-case letters
bool lib_pass_reject(std::string_view text);  // it holds a word that we would not send to a new user

uint32_t lib_ip_to_int(std::string_view dotted);  // the first part is the highest byte
std::string lib_int_to_ip(uint32_t address);

// "2.9e" is 2905: 1000 * major + 100 * digit + the letter's place in the alphabet.
int lib_version_to_int(std::string_view text);  // -1 when malformed
std::string lib_int_to_version(int version);
std::string lib_int_to_version2(int version, bool with_dot);

bool lib_is_number(std::string_view text);   // one or more digits and nothing else
std::string lib_comma(int64_t number);       // "1,234,567", for logs and programs
std::string lib_number(int64_t number);      // the same for a reader: "1.234.567" in German
std::string lib_bytes_string(int64_t size);  // "9,999 bytes", "9 KB", "9 MB", in the current language
// All digits of the text are one number, so "1.5 MB" is 15 MB; a k, m or g anywhere is the unit.
int lib_bytes_parse(std::string_view text);  // at most 2,147,483,647
int64_t lib_bytes_parse64(std::string_view text);

// The <option> lines of a selection, whose values are the entries or, with numbers, their positions; with comma,
// the entries joined by commas for the desktop client. An empty entry ends the list. Entries are not encoded.
std::string lib_make_options_list(std::span<const std::string> list, int selected, bool comma, bool numbers);
// Selects the entry equal to value, else the one equal to fallback, else the first.
std::string lib_make_options_list2(std::span<const std::string> list, std::string_view value,
                                   std::string_view fallback);

const char* lib_plural(int64_t count);        // "" or "s"
const char* lib_priority_name(int priority);  // low, normal (0) or high, in the current language
std::string lib_remove_trailing_chars(std::string_view text, std::string_view characters);
std::string lib_remove_trailing_spaces(std::string_view text);  // blanks and tabs

bool lib_file_compare(const std::string& path_a, const std::string& path_b);  // both can be read and are equal
int lib_unix_uid(const std::string& account);                                 // -1 when there is no such account
// As crypt(3). For an unusable salt the result never equals the salt, so no password fits such an entry.
std::string lib_crypt(const std::string& key, const std::string& salt);

// What this platform answers to the questions of one with a service manager and a system directory.
constexpr bool is_nt() {
    return false;
}
constexpr bool lib_start_process() {
    return false;
}
constexpr const char* MyGetWindowsDirectory() {
    return "/etc";
}
const char* mygetenv();  // logs that there is none; ""
constexpr bool xxx() {
    return true;
}

#include <sys/random.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"

namespace {

constexpr int syllables_in_password = 3;
constexpr std::string_view syllable_letters[] = {"bcdfghjkmnprstvwyz", "aeiou", "bcdfgkmnprstvwz"};
constexpr std::string_view rejected_words[] = {"shit", "sex", "fuck", "cunt"};

uint32_t random_word() {
    uint32_t word;
    while (getrandom(&word, sizeof word, 0) != sizeof word) {
        if (errno == EINTR) continue;
        // Going on would mean tokens and passwords that can be guessed.
        emsg("The system gives no random numbers: %s\n", strerror(errno));
        abort();
    }
    return word;
}

char one_of(std::string_view letters) {
    return letters[lib_randn(static_cast<int>(letters.size()))];
}

}  // namespace

int lib_rand() {
    return static_cast<int>(random_word() >> 1);
}

int lib_randn(int n) {
    if (n < 1) return 0;
    // The last, incomplete run of n numbers would favour the low results.
    const uint32_t usable = UINT32_MAX - UINT32_MAX % n;
    uint32_t word = random_word();
    while (word >= usable) word = random_word();
    return static_cast<int>(word % n);
}

int randn(int n) {
    return lib_randn(n);
}

std::string lib_pass_new() {
    std::string password;
    do {
        password.clear();
        for (int i = 0; i < syllables_in_password; i++)
            for (std::string_view letters : syllable_letters) password += one_of(letters);
    } while (lib_pass_reject(password));
    return password;
}

std::string lib_pass_new2(int length) {
    std::string password;
    for (int i = 0; i < length; i++) password += one_of("abcdefghijklmnopqrstuvwxyz");
    return password;
}

bool lib_pass_reject(std::string_view text) {
    return std::ranges::any_of(rejected_words, [&](std::string_view word) { return strstri(text, word).has_value(); });
}

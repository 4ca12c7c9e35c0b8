#include "base/xlate.h"

#include <numeric>
#include <random>
#include <sstream>

#include <gtest/gtest.h>

TEST(Scrambler, EveryPasswordComesBackOnlyWithItsKeyAndVariant) {
    std::string password(700, 0);  // every byte, and more draws than the generator has words
    std::iota(password.begin(), password.end(), 0);
    for (bool reduced : {false, true}) {
        const std::string scrambled = xlate_encrypt_password("zoë", password, reduced);
        EXPECT_EQ(xlate_decrypt_password("zoë", scrambled, reduced), password);
        EXPECT_NE(xlate_decrypt_password("zoe", scrambled, reduced), password);
        EXPECT_NE(xlate_decrypt_password("zoë", scrambled, !reduced), password);
        for (size_t i = 0; i < password.size(); i++) {
            EXPECT_EQ(xlate_char_find_fast(scrambled[i]) >= 0, xlate_char_find_fast(password[i]) >= 0) << i;
            EXPECT_EQ(!std::iscntrl(scrambled[i] & 0xFF), !std::iscntrl(password[i] & 0xFF)) << i;
        }
    }
}

TEST(Scrambler, TheAlphabetIsSafeInRecordsCookiesAndPaths) {
    std::string alphabet;
    for (int c = 0; c < 256; c++)
        if (xlate_char_find_fast(char(c)) >= 0) alphabet += char(c);
    EXPECT_EQ(alphabet, "!()*+-.0123456789@ABCDEFGHIJKLMNOPQRSTUVWXYZ^_abcdefghijklmnopqrstuvwxyz~");
}

TEST(Scrambler, StoredPasswordsStayReadable) {
    EXPECT_EQ(xlate_decrypt_password("ann", "U-b0LA=I;\042\320\330", true), "Secret 1 #é");
    EXPECT_EQ(xlate_decrypt_password("ann", "9NUQS_F", false), "Secret1");
}

TEST(Scrambler, TheFullGeneratorIsMt19937) {
    rand_state state = rand_seed(4357, false);
    std::stringstream words;
    for (uint32_t word : state.words) words << word << ' ';
    words << state.words.size();  // all are used up: the first draw renews them
    std::mt19937 reference;
    words >> reference;
    for (int i = 0; i < 2000; i++) ASSERT_EQ(rand_next(state), reference()) << i;
}

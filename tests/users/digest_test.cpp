/*
 * Checks SHA-1 over text and files, strict Base64 in both directions with a limit on size, and
 * salted password digests that are made again from the stored one. A failed call gives an empty
 * result. The encoder and the digest functions also leave an account of their last run in
 * get_sha_error(), which is therefore read right after the call.
 */
#include "users/digest.h"

#include <gtest/gtest.h>

#include "support/scratch.h"

TEST(Digest, Sha1GivesThePublishedValues) {
    EXPECT_EQ(lutil_SHA1Data("abc"), "a9993e364706816aba3e25717850c26c9cd0d89d");
    const scratch_dir dir;
    write_file(dir / "million", std::string(1'000'000, 'a'));
    EXPECT_EQ(lutil_SHA1File(dir / "million"), "34aa973cd4c4daa4f61eeb2bdbad27316534016f");
    EXPECT_FALSE(lutil_SHA1File(dir / "missing"));
}

TEST(Digest, Base64TakesOnlyWellFormedTextThatFits) {
    EXPECT_EQ(lutil_b64_pton("QU\r\nJD QQ= =\n"), "ABCA");
    for (const char* text : {"QQ=", "QQ", "Q===", "QR==", "QQ==QQ==", "QU*D", "QUJDQ"})
        EXPECT_FALSE(lutil_b64_pton(text)) << text;
    EXPECT_FALSE(lutil_b64_pton("QQ==", 1));
    EXPECT_EQ(lutil_b64_pton("QUJD", 3), "ABC");

    EXPECT_EQ(lutil_b64_ntop("ABC", 5), "QUJD");
    // The size has to hold one byte more than the text: "ABC" gives 4 characters and needs 5,
    // "ABCD" gives 8. The last digit of the error differs with the point where room ran out.
    for (const auto& [bytes, size, error] : {std::tuple{"ABC", 3, "1"}, {"ABCD", 7, "2"}, {"ABC", 4, "3"}}) {
        EXPECT_FALSE(lutil_b64_ntop(bytes, size));
        EXPECT_EQ(get_sha_error(), std::string("details:() error:(Datalength too long ") + error + ")");
    }
}

TEST(Digest, ASaltedDigestComesAgainOnlyFromItsPassword) {
    EXPECT_TRUE(ssha_test());
    EXPECT_EQ(create_sha_base64_digest("abc"), "qZk+NkcGgWq6PiVxeFDCbJzQ2J0=");
    EXPECT_EQ(get_sha_error(), "details:(Digest is:A9993E36 4706816A BA3E2571 7850C26C 9CD0D89D ) error:(No Errors)");

    const std::string password(1023, 'p'), stored = *create_ssha_base64_digest(password);
    EXPECT_NE(create_ssha_base64_digest(password), stored);
    // Bytes of a password after the first 1023 do not count, so the longer one gives the same
    // digest.
    EXPECT_EQ(raw_create_ssha(password + "ignored", stored), stored);
    EXPECT_NE(raw_create_ssha(password.substr(1), stored), stored);
    for (const char* broken : {"", "QUJD", "not base64"}) EXPECT_EQ(raw_create_ssha("x", broken)->size(), 32u);
}

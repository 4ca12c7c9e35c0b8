/*
 * Tests key files, certificates, signed and encrypted messages and the certificate store, using
 * OpenSSL directly to look at some of the results. The fixture writes each key and certificate to
 * the same two paths in a scratch directory, and make reads them back into memory before another
 * person overwrites them. The files therefore belong to whoever was made last, which several
 * checks rely on.
 */
#include "core/encrypt_lib.h"

#include <openssl/pem.h>
#include <sys/stat.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "support/scratch.h"

using namespace std::string_literals;

namespace {

class Keys : public testing::Test {
protected:
    struct person {
        key_ptr key;
        certificate_ptr certificate;
    };

    // Returns copies in memory that stay valid when the next call replaces both files.
    person make(const std::string& name) {
        EXPECT_TRUE(encrypt_lib_create_private_key(key_file, 1024, ""));
        EXPECT_TRUE(encrypt_lib_create_certificate_for_email(certificate_file, key_file, "", name, name + "@x.y", 30));
        return {encrypt_lib_read_private_key(key_file, ""), encrypt_lib_read_certificate(certificate_file)};
    }

    scratch_dir dir;
    std::string key_file = dir / "key.pem", certificate_file = dir / "certificate.pem";
};

std::string name_text(const X509_NAME* name) {
    // The name is written into this buffer, cut if it does not fit, and copied into the returned
    // string before the buffer goes.
    char text[300];
    return X509_NAME_oneline(name, text, sizeof text);
}

}  // namespace

TEST_F(Keys, AKeyFileIsPrivateOpensOnlyWithItsPassPhraseAndLeavesNoOldKeyBehind) {
    write_file(key_file, "old");
    // A mode passed when opening applies only to a new file, so a key written over an existing one
    // needs its permissions narrowed as well.
    chmod(key_file.c_str(), 0666);
    ASSERT_TRUE(encrypt_lib_create_private_key(key_file, 1024, "open sesame"));
    struct stat status;
    ASSERT_EQ(stat(key_file.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    EXPECT_TRUE(
        contains(read_file(key_file), "BEGIN RSA PRIVATE KEY-----\nProc-Type: 4,ENCRYPTED\nDEK-Info: DES-EDE3-CBC"));
    EXPECT_FALSE(encrypt_lib_read_private_key(key_file, ""));
    EXPECT_FALSE(encrypt_lib_create_certificate(certificate_file, key_file, "wrong", "x", 1));
    key_ptr key = encrypt_lib_read_private_key(key_file, "open sesame");

    // A second name for the file shows what becomes of its bytes.
    auto is_wiped_by = [&](const std::function<bool()>& action) {
        std::string twin = dir / "twin", zeros(read_file(key_file).size(), '\0');
        return link(key_file.c_str(), twin.c_str()) == 0 && action() && read_file(twin) == zeros &&
               !unlink(twin.c_str());
    };
    EXPECT_TRUE(is_wiped_by([&] { return encrypt_lib_write_private_key(key_file, key, ""); }));
    EXPECT_TRUE(encrypt_lib_read_private_key(key_file, ""));
    EXPECT_TRUE(is_wiped_by([&] { return encrypt_lib_delete_file(key_file); }));
    // Eight bits are too few for a key, and the failure must not leave a file behind.
    EXPECT_FALSE(encrypt_lib_create_private_key(key_file, 8, ""));
    EXPECT_FALSE(file_exists(key_file));
}

TEST_F(Keys, CertificatesAndRequestsCarryTheirSubjectAndAreSignedByTheirOwnKey) {
    person ann = make("ann");
    X509* x = ann.certificate.get();
    EXPECT_EQ(name_text(X509_get_issuer_name(x)), "/CN=ann/emailAddress=ann@x.y");
    // The certificate made for an email address has these two extensions; the one made from a
    // cert_info below has none.
    EXPECT_GE(X509_get_ext_by_NID(x, NID_netscape_cert_type, -1), 0);
    EXPECT_GE(X509_get_ext_by_NID(x, NID_netscape_ssl_server_name, -1), 0);
    // X509_verify returns 1 for a good signature and 0 or less otherwise, so the result is
    // compared with 1.
    EXPECT_EQ(X509_verify(x, encrypt_lib_read_public_key(certificate_file).get()), 1);

    cert_info info{.common_name = "c", .organisation = "o", .locality = "l", .country = "NZ", .email = "e@x.y"};
    ASSERT_TRUE(encrypt_lib_create_cert(certificate_file, key_file, "", 1, info));
    certificate_ptr full = encrypt_lib_read_certificate(certificate_file);
    EXPECT_EQ(name_text(X509_get_subject_name(full.get())), "/CN=c/O=o/L=l/C=NZ/emailAddress=e@x.y");
    EXPECT_EQ(X509_get_ext_count(full.get()), 0);

    ASSERT_TRUE(encrypt_lib_create_csr(dir / "request.pem", key_file, "", info));
    std::unique_ptr<BIO, decltype(&BIO_free)> file(BIO_new_file((dir / "request.pem").c_str(), "r"), BIO_free);
    X509_REQ* request = PEM_read_bio_X509_REQ(file.get(), nullptr, nullptr, nullptr);
    // key_file still holds the key of ann, so her key has to verify the request.
    EXPECT_EQ(X509_REQ_verify(request, ann.key.get()), 1);
    X509_REQ_free(request);
}

TEST_F(Keys, OnlyRecipientsCanDecryptAndOnlyTheSignedBytesVerify) {
    // The s suffix keeps the zero byte and what follows it. The bare line feed and the final CR LF
    // show that line ends come back unchanged.
    const std::string bytes = "line\nzero\0end\r\n"s;
    person ann = make("ann"), bob = make("bob");
    std::string sealed = encrypt_lib_encrypt({&ann.certificate, 1}, bytes).value();
    EXPECT_EQ(encrypt_lib_decrypt(sealed, ann.certificate, ann.key), bytes);
    EXPECT_FALSE(encrypt_lib_decrypt(sealed, bob.certificate, bob.key));
    EXPECT_FALSE(encrypt_lib_decrypt("no PEM", ann.certificate, ann.key));

    std::string signature = encrypt_lib_sign(bytes, bob.certificate, bob.key).value();
    // Only the bytes and the signature are passed in, so the certificate comes out of the
    // signature. It equals the file because bob was made last.
    EXPECT_EQ(encrypt_lib_cert_to_bf(encrypt_lib_verify_and_get_cert(bytes, signature)), read_file(certificate_file));
    EXPECT_FALSE(encrypt_lib_verify_and_get_cert(bytes + "!", signature));
    EXPECT_FALSE(encrypt_lib_verify_and_get_cert(bytes, sealed));

    // The result is the length of a signature at the very start of the text, which is where the
    // message begins. Anything before it, or a missing last character, gives 0.
    EXPECT_EQ(encrypt_lib_extract_signature(signature + bytes), signature.size());
    EXPECT_EQ(encrypt_lib_extract_signature(" " + signature), 0u);
    EXPECT_EQ(encrypt_lib_extract_signature(signature.substr(0, signature.size() - 1)), 0u);
}

TEST_F(Keys, TheStoreTellsUnknownFromNone) {
    person ann = make("ann");
    // Saving fails until a directory has been set.
    EXPECT_FALSE(encrypt_lib_save_certificate("ann", ann.certificate));
    encrypt_lib_set_certificate_dir(dir / "store");
    // A null certificate records that bob is known to have none, which differs from eve, of whom
    // nothing is known.
    ASSERT_TRUE(encrypt_lib_save_certificate("ann", ann.certificate) && encrypt_lib_save_certificate("bob", nullptr));
    EXPECT_FALSE(encrypt_lib_save_certificate("../eve", ann.certificate));
    EXPECT_TRUE(encrypt_lib_get_certificate("ann").certificate);
    EXPECT_TRUE(encrypt_lib_get_certificate("bob").known && !encrypt_lib_get_certificate("bob").certificate);
    EXPECT_FALSE(encrypt_lib_get_certificate("eve").known);

    using enum signature_expected;
    for (auto [value, stored] : {std::pair{yes, "11"}, {no, "0"}, {unknown, ""}}) {
        ASSERT_TRUE(encrypt_lib_set_expect_sig("ann", value));
        EXPECT_EQ(read_file(dir / "store/ann.expect_cert"), stored);
        EXPECT_EQ(encrypt_lib_expect_sig("ann"), value);
    }
    encrypt_lib_free();
}

// Dashes, spaces and line ends are skipped, and -1 means that nothing was left. A counts 0, B 1
// and = 64, and each step multiplies the sum by 133: "B=" gives 1 * 133 + 64 = 197. In the last
// case the wrapped sum without its sign is 1,333,877,067, and the result is that less
// 1,000,000,000.
TEST(CertificateChecksum, IsTheOneTheDesktopClientComputes) {
    EXPECT_EQ(encrypt_cert_checksum("--- \n"), -1);
    EXPECT_EQ(encrypt_cert_checksum("A-B\n"), 1);
    EXPECT_EQ(encrypt_cert_checksum("B="), 133 + 64);
    EXPECT_EQ(encrypt_cert_checksum("BAAAAA"), 333877067);  // 133^5 wraps to -1,333,877,067
}

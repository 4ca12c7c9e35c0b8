// Encrypted and signed texts.
#include <openssl/pkcs7.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>

#include "core/encrypt_lib.h"
#include "core/encrypt_openssl.h"

namespace {

// Frees the list but not the certificates in it. Those still belong to the caller's
// certificate_ptr objects or to the PKCS7 message, so freeing them here too would release them
// twice.
void free_list_only(STACK_OF(X509) * list) {
    sk_X509_free(list);
}

using pkcs7_ptr = owned<PKCS7, PKCS7_free>;
using certificate_list = owned<STACK_OF(X509), free_list_only>;  // borrows its certificates

// A null message means that the library call before it failed. It becomes nullopt here, so callers
// can pass a fresh PKCS7 result straight in.
std::optional<std::string> pem_text(const pkcs7_ptr& message) {
    if (!message) return std::nullopt;
    return encrypt_lib_bio_text([&](BIO* out) { return PEM_write_bio_PKCS7(out, message.get()); });
}

}  // namespace

std::optional<std::string> encrypt_lib_encrypt(std::span<const certificate_ptr> recipients, std::string_view bytes) {
    certificate_list list(sk_X509_new_null());
    auto data = encrypt_lib_bio_from_data(bytes);
    if (!list || !data || recipients.empty()) return std::nullopt;
    // A push answers the new number of entries, so 0 or less is a failure. One null recipient
    // fails the whole call instead of being skipped.
    for (const certificate_ptr& recipient : recipients)
        if (!recipient || sk_X509_push(list.get(), recipient.get()) <= 0) return std::nullopt;
    // The content is encrypted once, and its key once for each recipient, so any one of them can
    // open the message. PKCS7_BINARY keeps line ends from being turned into CRLF.
    return pem_text(pkcs7_ptr(PKCS7_encrypt(list.get(), data.get(), EVP_des_ede3_cbc(), PKCS7_BINARY)));
}

std::optional<std::string> encrypt_lib_decrypt(std::string_view pem, const certificate_ptr& certificate,
                                               const key_ptr& key) {
    pkcs7_ptr message(encrypt_lib_read_pem(PEM_read_bio_PKCS7, pem));
    if (!message || !certificate || !key) return std::nullopt;
    return encrypt_lib_bio_text(
        [&](BIO* out) { return PKCS7_decrypt(message.get(), key.get(), certificate.get(), out, 0); });
}

std::optional<std::string> encrypt_lib_sign(std::string_view bytes, const certificate_ptr& certificate,
                                            const key_ptr& key) {
    auto data = encrypt_lib_bio_from_data(bytes);
    if (!data || !certificate || !key) return std::nullopt;
    // Detached means that the result holds the signature and the signer's certificate but not the
    // text, so whoever verifies it must supply exactly the same bytes.
    return pem_text(
        pkcs7_ptr(PKCS7_sign(certificate.get(), key.get(), nullptr, data.get(), PKCS7_BINARY | PKCS7_DETACHED)));
}

// PKCS7_NOVERIFY leaves out the check of who issued the certificate. A result therefore says only
// that the bytes match the signature made with the returned certificate; whether that is the
// expected one is for the caller to compare, as encrypt_lib_test2 does.
certificate_ptr encrypt_lib_verify_and_get_cert(std::string_view bytes, std::string_view signature) {
    pkcs7_ptr message(encrypt_lib_read_pem(PEM_read_bio_PKCS7, signature));
    auto data = encrypt_lib_bio_from_data(bytes);
    if (!message || !data) return nullptr;
    if (PKCS7_verify(message.get(), nullptr, nullptr, data.get(), nullptr, PKCS7_BINARY | PKCS7_NOVERIFY) != 1)
        return nullptr;
    certificate_list signers(PKCS7_get0_signers(message.get(), nullptr, 0));
    // The signers belong to `message`, which is freed on return, so the first one is copied.
    return certificate_ptr(signers ? X509_dup(sk_X509_value(signers.get(), 0)) : nullptr);
}

// Answers how many bytes the signature block at the start takes, final newline included, or 0
// without a complete block. With "AB\n" between the two marker lines that is 22 + 3 + 20 = 45, and
// the signed text begins at 45.
size_t encrypt_lib_extract_signature(std::string_view text) {
    constexpr std::string_view end_line = "-----END PKCS7-----\n";
    size_t end = text.starts_with("-----BEGIN PKCS7-----") ? text.find(end_line) : text.npos;
    return end == text.npos ? 0 : end + end_line.size();
}

int encrypt_cert_checksum(std::string_view text) {
    constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=";
    if (text.find_first_of(alphabet) == text.npos) return -1;
    uint32_t sum = 0;
    // Characters outside the alphabet are skipped, so line breaks do not change the sum. "BA"
    // gives 1, then 1 * 133 + 0 = 133. The sum wraps at 32 bits.
    for (char c : text)
        if (size_t place = alphabet.find(c); place != alphabet.npos) sum = sum * 133 + place;
    // Widened to 64 bits first, because the absolute value of the smallest 32-bit number does not
    // fit into 32 bits. The result has at most nine digits and cannot be mistaken for the -1
    // above.
    return static_cast<int>(std::abs(int64_t{static_cast<int32_t>(sum)}) % 1'000'000'000);
}

void encrypt_lib_test2(const std::string& key_file, const std::string& certificate_file) {
    constexpr std::string_view text = "Testing Message Stuff!\nMore";
    certificate_ptr certificate = encrypt_lib_read_certificate(certificate_file);
    // A failed step passes an empty text on, so the steps that depend on it report failure too.
    std::string encrypted = encrypt_lib_encrypt({&certificate, 1}, text).value_or("");
    printf("enc=%d:[%s]\n", static_cast<int>(encrypted.size()), encrypted.c_str());

    key_ptr key = encrypt_lib_read_private_key(key_file, "");
    std::optional<std::string> decrypted = encrypt_lib_decrypt(encrypted, certificate, key);
    printf("dec=%d\n", decrypted.has_value());
    if (decrypted) printf("rslt=%d:[%s]\n", static_cast<int>(decrypted->size()), decrypted->c_str());

    certificate_ptr signer =
        encrypt_lib_verify_and_get_cert(text, encrypt_lib_sign(text, certificate, key).value_or(""));
    if (!signer)
        printf("verify failed\n");
    else if (X509_cmp(signer.get(), certificate.get()) == 0)
        printf("verify same as original cert\n");
    else
        printf("verify different from original cert\n");
    exit(0);
}

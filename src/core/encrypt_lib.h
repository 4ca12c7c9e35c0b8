// encrypt_lib.h: RSA keys, X.509 certificates and PKCS#7 texts, all as PEM, and a directory of certificates by name.
// Nothing here prompts, and only a failing disk is logged: a failure is a false or empty result, whose reason stays in
// the SSL library's error queue (tcp_ssl_log_errors2). An empty pass phrase is none. Files are replaced whole; key
// files have mode 0600.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

struct evp_pkey_st;
struct x509_st;

struct encrypt_lib_release {
    void operator()(evp_pkey_st* key) const;
    void operator()(x509_st* certificate) const;
};
using key_ptr = std::unique_ptr<evp_pkey_st, encrypt_lib_release>;
using certificate_ptr = std::unique_ptr<x509_st, encrypt_lib_release>;

// Whom a certificate or a request is for. Empty texts are left out.
struct cert_info {
    std::string common_name, organisation, unit, state, locality, country, email;
};

// ---- Keys

bool encrypt_lib_seed();  // whether the random pool is, or could be, seeded
[[nodiscard]] bool encrypt_lib_create_private_key(const std::string& key_file, int bits, const std::string& pass);
// Destroys the key that the file held.
[[nodiscard]] bool encrypt_lib_write_private_key(const std::string& key_file, const key_ptr& key,
                                                 const std::string& pass);
key_ptr encrypt_lib_read_private_key(const std::string& key_file, const std::string& pass);
key_ptr encrypt_lib_read_public_key(const std::string& certificate_file);
bool encrypt_lib_delete_file(const std::string& file);  // overwrites it with zeros first; an empty file stays

// Certificates. The self-signed ones have serial number 0 and are valid from two days ago.

[[nodiscard]] bool encrypt_lib_create_certificate(const std::string& certificate_file, const std::string& key_file,
                                                  const std::string& pass, const std::string& name, int days);
[[nodiscard]] bool encrypt_lib_create_certificate_for_email(const std::string& certificate_file,
                                                            const std::string& key_file, const std::string& pass,
                                                            const std::string& name, const std::string& address,
                                                            int days);
[[nodiscard]] bool encrypt_lib_create_cert(const std::string& certificate_file, const std::string& key_file,
                                           const std::string& pass, int days, const cert_info& info);
[[nodiscard]] bool encrypt_lib_create_csr(const std::string& request_file, const std::string& key_file,
                                          const std::string& pass, const cert_info& info);
[[nodiscard]] bool encrypt_lib_write_certificate(const std::string& file, const certificate_ptr& certificate);
certificate_ptr encrypt_lib_read_certificate(const std::string& file);
std::optional<std::string> encrypt_lib_cert_to_bf(const certificate_ptr& certificate);
certificate_ptr encrypt_lib_bf_to_cert(std::string_view pem);

// ---- PKCS#7

std::optional<std::string> encrypt_lib_encrypt(std::span<const certificate_ptr> recipients, std::string_view bytes);
std::optional<std::string> encrypt_lib_decrypt(std::string_view pem, const certificate_ptr& certificate,
                                               const key_ptr& key);
// A detached signature that carries the certificate.
std::optional<std::string> encrypt_lib_sign(std::string_view bytes, const certificate_ptr& certificate,
                                            const key_ptr& key);
// The signer's certificate when the signature holds. Whether to trust that certificate is the caller's question.
certificate_ptr encrypt_lib_verify_and_get_cert(std::string_view bytes, std::string_view signature);
size_t encrypt_lib_extract_signature(std::string_view text);  // the length of the PKCS#7 block it begins with, or 0
// What the desktop client computes over its copy of a certificate; -1 for a text without base64 characters.
int encrypt_cert_checksum(std::string_view text);
// Encrypts, decrypts, signs and verifies a text, reports on the standard output and ends the process.
[[noreturn]] void encrypt_lib_test2(const std::string& key_file, const std::string& certificate_file);

// ---- The store. Names with ".." are refused.

struct stored_certificate {
    bool known = false;  // known without a certificate: the name has none
    certificate_ptr certificate;
};
enum class signature_expected { no = 0, yes = 1, unknown = 2 };

void encrypt_lib_set_certificate_dir(const std::string& directory);  // makes it
void encrypt_lib_free();
stored_certificate encrypt_lib_get_certificate(std::string_view name);
[[nodiscard]] bool encrypt_lib_save_certificate(std::string_view name, const certificate_ptr& certificate_or_none);
signature_expected encrypt_lib_expect_sig(std::string_view name);
[[nodiscard]] bool encrypt_lib_set_expect_sig(std::string_view name, signature_expected value);

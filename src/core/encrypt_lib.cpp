// Keys, certificates and the certificate store.
#include "core/encrypt_lib.h"

#include <openssl/rand.h>
#include <openssl/x509v3.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstdio>

#include "base/lib_file.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "core/encrypt_openssl.h"

namespace {

constexpr int valid_before_days = 2;  // for peers whose clock is behind

struct name_field {
    const char* name;
    std::string cert_info::*text;
};

// The subject name gets its entries in this order. A member of cert_info without a row here would
// be left out without an error.
constexpr name_field name_fields[] = {
    {"CN", &cert_info::common_name},     {"O", &cert_info::organisation}, {"OU", &cert_info::unit},
    {"ST", &cert_info::state},           {"L", &cert_info::locality},     {"C", &cert_info::country},
    {"emailAddress", &cert_info::email},
};

// Empty means that there is no store: store_path then gives nothing, so lookups report unknown and
// saves fail.
std::string certificate_dir;

std::optional<std::string> file_text(const std::string& path) {
    disk_file file(path, open_for::reading);
    return file ? file.read_up_to(0) : std::nullopt;
}

// No PEM means that encoding failed, and the file is then left alone. An empty text is no failure
// and is written.
bool write_pem(const std::string& path, const std::optional<std::string>& pem, std::optional<mode_t> mode = {}) {
    return pem && file_replace(path, *pem, {.mode = mode, .sync = true, .for_directory_owner = !lib_exists(path)});
}

bool write_key(const std::string& key_file, const key_ptr& key, const std::string& pass) {
    auto write = [&](BIO* out) {
        // Without a pass phrase the cipher is null and the key is written unencrypted. With no
        // callback given, OpenSSL takes the last argument as the zero-terminated pass phrase and
        // does not prompt.
        return PEM_write_bio_PrivateKey_traditional(out, key.get(), pass.empty() ? nullptr : EVP_des_ede3_cbc(),
                                                    nullptr, 0, nullptr, const_cast<char*>(pass.c_str()));
    };
    return key && write_pem(key_file, encrypt_lib_bio_text(write), 0600);
}

bool wipe(disk_file& file) {
    // A file that is not open counts as size -1 and fails below, before a string of that length
    // could be made. The sync brings the zeros to disk before a caller removes the file.
    int64_t size = file ? file.size() : -1;
    return size >= 0 && file.write_at(0, std::string(size, '\0')) && file.sync();
}

bool add_cert_info(X509_NAME* name, const cert_info& info) {
    for (const name_field& field : name_fields) {
        const std::string& text = info.*field.text;
        auto* bytes = reinterpret_cast<const unsigned char*>(text.c_str());
        // The length -1 tells OpenSSL to measure the text up to its zero; the next -1 and the 0
        // append it as an entry of its own. OpenSSL also checks lengths: a country must have two
        // letters, so "GBR" makes the whole certificate or request fail.
        if (!text.empty() && X509_NAME_add_entry_by_txt(name, field.name, MBSTRING_UTF8, bytes, -1, -1, 0) != 1)
            return false;
    }
    return true;
}

bool add_ext(X509* certificate, int id, const std::string& value) {
    owned<X509_EXTENSION, X509_EXTENSION_free> extension(X509V3_EXT_conf_nid(nullptr, nullptr, id, value.c_str()));
    // X509_add_ext adds a copy, so `extension` still owns its object and frees it.
    return extension && X509_add_ext(certificate, extension.get(), -1) == 1;
}

bool write_self_signed(const std::string& certificate_file, const key_ptr& key, int days, const cert_info& info,
                       bool for_server) {
    certificate_ptr certificate(X509_new());
    X509* x = certificate.get();
    if (!key || !x) return false;
    // The chain stops at the first failure, before anything is written. With 365 days the
    // certificate is valid for 367, as it begins two days back. The subject must be filled before
    // it is copied as the issuer, and the signature comes last because it covers all the rest.
    bool filled = X509_set_version(x, X509_VERSION_3) && ASN1_INTEGER_set(X509_get_serialNumber(x), 0) &&
                  X509_time_adj_ex(X509_getm_notBefore(x), -valid_before_days, 0, nullptr) &&
                  X509_time_adj_ex(X509_getm_notAfter(x), days, 0, nullptr) && X509_set_pubkey(x, key.get()) &&
                  add_cert_info(X509_get_subject_name(x), info) && X509_set_issuer_name(x, X509_get_subject_name(x));
    if (filled && for_server)
        filled =
            add_ext(x, NID_netscape_cert_type, "server") && add_ext(x, NID_netscape_ssl_server_name, info.common_name);
    return filled && X509_sign(x, key.get(), EVP_sha256()) > 0 &&
           encrypt_lib_write_certificate(certificate_file, certificate);
}

std::optional<std::string> store_path(std::string_view name, const char* ending) {
    if (certificate_dir.empty() || str_contains(name, "..")) return std::nullopt;
    return certificate_dir + "/" + std::string(name) + ending;
}

}  // namespace

void encrypt_lib_release::operator()(evp_pkey_st* key) const {
    EVP_PKEY_free(key);
}

void encrypt_lib_release::operator()(x509_st* certificate) const {
    X509_free(certificate);
}

bool encrypt_lib_seed() {
    return RAND_status() == 1 || (RAND_poll() == 1 && RAND_status() == 1);
}

bool encrypt_lib_create_private_key(const std::string& key_file, int bits, const std::string& pass) {
    encrypt_lib_seed();
    // A negative number would become a huge unsigned size in EVP_RSA_gen. When generation fails,
    // the key is null and write_key refuses it.
    return bits > 0 && write_key(key_file, key_ptr(EVP_RSA_gen(bits)), pass);  // its exponent is 65537
}

// Opens the old file before write_key puts the new one in its place, so that the handle still
// leads to the old bytes. Opened afterwards, it would lead to the new key, and wipe would zero
// that. Without an old file, wipe gets an unopened disk_file and does nothing.
bool encrypt_lib_write_private_key(const std::string& key_file, const key_ptr& key, const std::string& pass) {
    // The old key is destroyed only once the new one is safe.
    disk_file old_key = lib_exists(key_file) ? disk_file(key_file, open_for::updating) : disk_file();
    if (!write_key(key_file, key, pass)) return false;
    wipe(old_key);
    return true;
}

key_ptr encrypt_lib_read_private_key(const std::string& key_file, const std::string& pass) {
    std::optional<std::string> pem = file_text(key_file);
    return key_ptr(pem ? encrypt_lib_read_pem(PEM_read_bio_PrivateKey, *pem, pass) : nullptr);
}

key_ptr encrypt_lib_read_public_key(const std::string& certificate_file) {
    certificate_ptr certificate = encrypt_lib_read_certificate(certificate_file);
    // X509_get_pubkey takes a reference of its own, so the key outlives the certificate freed
    // here.
    return key_ptr(certificate ? X509_get_pubkey(certificate.get()) : nullptr);
}

bool encrypt_lib_delete_file(const std::string& file) {
    if (lib_file_size(file) == 0) return true;
    disk_file doomed(file, open_for::updating);
    // The name goes only once the zeros are on disk; when wiping fails, the file stays and the
    // result is false.
    return wipe(doomed) && remove(file.c_str()) == 0;
}

bool encrypt_lib_create_certificate(const std::string& certificate_file, const std::string& key_file,
                                    const std::string& pass, const std::string& name, int days) {
    return encrypt_lib_create_certificate_for_email(certificate_file, key_file, pass, name, "", days);
}

bool encrypt_lib_create_certificate_for_email(const std::string& certificate_file, const std::string& key_file,
                                              const std::string& pass, const std::string& name,
                                              const std::string& address, int days) {
    return !name.empty() && write_self_signed(certificate_file, encrypt_lib_read_private_key(key_file, pass), days,
                                              {.common_name = name, .email = address}, true);
}

bool encrypt_lib_create_cert(const std::string& certificate_file, const std::string& key_file, const std::string& pass,
                             int days, const cert_info& info) {
    return write_self_signed(certificate_file, encrypt_lib_read_private_key(key_file, pass), days, info, false);
}

bool encrypt_lib_create_csr(const std::string& request_file, const std::string& key_file, const std::string& pass,
                            const cert_info& info) {
    key_ptr key = encrypt_lib_read_private_key(key_file, pass);
    owned<X509_REQ, X509_REQ_free> request(X509_REQ_new());
    X509_REQ* r = request.get();
    // Signed with the key it asks a certificate for, which shows that the requester holds it; the
    // file is written only after that.
    return key && r && X509_REQ_set_version(r, X509_REQ_VERSION_1) &&
           add_cert_info(X509_REQ_get_subject_name(r), info) && X509_REQ_set_pubkey(r, key.get()) &&
           X509_REQ_sign(r, key.get(), EVP_sha256()) > 0 &&
           write_pem(request_file, encrypt_lib_bio_text([&](BIO* out) { return PEM_write_bio_X509_REQ(out, r); }));
}

bool encrypt_lib_write_certificate(const std::string& file, const certificate_ptr& certificate) {
    return write_pem(file, encrypt_lib_cert_to_bf(certificate));
}

certificate_ptr encrypt_lib_read_certificate(const std::string& file) {
    std::optional<std::string> pem = file_text(file);
    return pem ? encrypt_lib_bf_to_cert(*pem) : nullptr;
}

std::optional<std::string> encrypt_lib_cert_to_bf(const certificate_ptr& certificate) {
    if (!certificate) return std::nullopt;
    return encrypt_lib_bio_text([&](BIO* out) { return PEM_write_bio_X509(out, certificate.get()); });
}

certificate_ptr encrypt_lib_bf_to_cert(std::string_view pem) {
    return certificate_ptr(encrypt_lib_read_pem(PEM_read_bio_X509, pem));
}

void encrypt_lib_set_certificate_dir(const std::string& directory) {
    certificate_dir = directory;
    // An existing directory makes mkdir fail too, but is then used as it is, with the mode it has.
    mkdir(directory.c_str(), 0700);  // when this fails, so does every save
}

void encrypt_lib_free() {
    certificate_dir.clear();
}

stored_certificate encrypt_lib_get_certificate(std::string_view name) {
    std::optional<std::string> path = store_path(name, ".txt");
    std::optional<std::string> pem = path ? file_text(*path) : std::nullopt;
    if (!pem) return {};
    // An empty file, which encrypt_lib_save_certificate writes for a null certificate, says that
    // the name is known to have none; a missing file says that nothing is known.
    return {true, pem->empty() ? nullptr : encrypt_lib_bf_to_cert(*pem)};
}

bool encrypt_lib_save_certificate(std::string_view name, const certificate_ptr& certificate_or_none) {
    std::optional<std::string> path = store_path(name, ".txt");
    return path && write_pem(*path, certificate_or_none ? encrypt_lib_cert_to_bf(certificate_or_none) : "");
}

signature_expected encrypt_lib_expect_sig(std::string_view name) {
    std::optional<std::string> path = store_path(name, ".expect_cert");
    std::string mark = path ? file_text(*path).value_or("") : "";
    if (mark.empty()) return signature_expected::unknown;
    // Only the first character counts: "11" and "1" both read as yes, and anything else as no.
    return mark.front() == '1' ? signature_expected::yes : signature_expected::no;
}

bool encrypt_lib_set_expect_sig(std::string_view name, signature_expected value) {
    std::optional<std::string> path = store_path(name, ".expect_cert");
    if (!path) return false;
    // Unknown has no mark of its own but is the absence of the file, so a file already gone
    // (ENOENT) counts as success.
    if (value == signature_expected::unknown) return remove(path->c_str()) == 0 || errno == ENOENT;
    return file_replace(*path, value == signature_expected::yes ? "11" : "0");
}

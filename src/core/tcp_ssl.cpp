#include "core/tcp_ssl.h"

#include <openssl/err.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>

#include <algorithm>
#include <cstdio>
#include <utility>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "core/chan_listen.h"
#include "core/encrypt_lib.h"
#include "core/identity.h"
#include "core/ini.h"

namespace {

constexpr int certificate_days = 3650;
constexpr int most_errors_logged = 100;
constexpr size_t most_bytes_per_write = 128 * 1024;  // the library says nothing of a write before all of it has gone
constexpr const char* ie_bug_fix_ciphers = "ALL:!ADH:!EXPORT56:RC4+RSA:+HIGH:+MEDIUM:+LOW:+SSLv2:+EXP";

// Null when making them failed.
SSL_CTX* server_ctx = nullptr;
SSL_CTX* client_ctx = nullptr;

const char* openssl_ciphers(const std::string& cipher_list) {
    if (equal_nocase(cipher_list, "IE_BUG_FIX")) return ie_bug_fix_ciphers;
    return cipher_list.empty() ? "DEFAULT" : cipher_list.c_str();
}

SSL_CTX* new_context(const SSL_METHOD* method) {
    SSL_CTX* context = SSL_CTX_new(method);
    if (!context) return nullptr;
    // Level 1 still takes the 1,024-bit keys of older installations. Level 0 would admit anonymous ciphers.
    SSL_CTX_set_security_level(context, 1);
    // Browsers hang up without a close notification, and our messages carry their own lengths.
    SSL_CTX_set_options(context, SSL_OP_ALL | SSL_OP_IGNORE_UNEXPECTED_EOF);
    // The output queue may move between an unfinished write and its repetition.
    SSL_CTX_set_mode(context, SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER | SSL_MODE_RELEASE_BUFFERS);
    SSL_CTX_set_read_ahead(context, 1);  // one system call for a record, not two
    // An encrypted key must fail to load, not make a daemon ask for its pass phrase.
    SSL_CTX_set_default_passwd_cb(context, [](char*, int, int, void*) { return 0; });
    return context;
}

void log_waiting_errors(print_fn log, std::source_location where) {
    unsigned long error;
    for (int logged = 0; logged < most_errors_logged && (error = ERR_get_error()) != 0; logged++) {
        char text[256];
        ERR_error_string_n(error, text, sizeof text);
        LOG_FROM_HERE(log, "SSL_ERROR_SSL (%s:%d)(%s)\n", where.file_name(), int(where.line()), text);
    }
}

// The verdict on an SSL call that did not succeed: 0 to try again, -1 for closed or failed.
int tcp_ssl_error_handle2(tcp_ssl& ssl, int result, std::source_location where) {
    int error = SSL_get_error(ssl.handle, result);
    dmsg("tcp_ssl_error_handle(%d) code=%d\n", result, error);
    // What a port scanner or an outdated browser sends is no fault of the server's.
    log_waiting_errors(cmsg2, where);
    ssl.want_write = error == SSL_ERROR_WANT_WRITE;
    ssl.failed |= error == SSL_ERROR_SYSCALL || error == SSL_ERROR_SSL;
    return ssl.failed || error == SSL_ERROR_ZERO_RETURN ? -1 : 0;
}

// Runs one SSL call: its positive result, or the verdict. Somebody else's error in the queue would falsify that.
template <typename Call>
int attempt(tcp_ssl& ssl, Call call, std::source_location where = std::source_location::current()) {
    tcp_ssl_log_errors2(where);
    ssl.want_write = ssl.has_read = false;
    int result = call();
    return result > 0 ? result : tcp_ssl_error_handle2(ssl, result, where);
}

// While a peer only asks for new keys, the library would read on inside one call for as long as he likes.
long read_once(BIO* socket, int operation, const char*, size_t, int, long, int result, size_t*) {
    if (operation != BIO_CB_READ) return result;
    auto& ssl = *reinterpret_cast<tcp_ssl*>(BIO_get_callback_arg(socket));
    if (!std::exchange(ssl.has_read, true)) return result;
    BIO_set_retry_read(socket);
    return -1;
}

void add_random_data(const std::string& random_file) {
    std::optional<std::string> bytes = lib_exists(random_file) ? lib_file_read(random_file) : std::nullopt;
    if (!bytes) return;
    int size = static_cast<int>(bytes->size());
    pmsg("Using %d bytes of random data from %s\n", size, random_file.c_str());
    RAND_seed(bytes->data(), size);
}

void create_key(const std::string& key_file, const std::string& certificate_file, const std::string& random_file) {
    if (RAND_status() != 1) {
        wmsg("Warning - insufficient random data available. Private key may not be secure.\n");
        wmsg("To create a secure private key, place some random data (1K should be sufficient) in the file %s\n",
             random_file.c_str());
        wmsg("Stop your server, delete the files %s and %s and start the server again\n", key_file.c_str(),
             certificate_file.c_str());
        wmsg(
            "You should only do this soon after installing - if you already have existing Windows client users using secure communication with the server, they will be warned your certificate has changed\n");
    }
    // First, so that a start that is cut short never leaves the new key beside the old key's certificate. It is kept,
    // as an authority may have made it, and its key be found again.
    const std::string kept = certificate_file + ".old";
    if (rename(certificate_file.c_str(), kept.c_str()) == 0)
        wmsg("%s was missing, so its certificate is now %s\n", key_file.c_str(), kept.c_str());

    int bits = ini_get_int(setting::ssl_private_key_bits);
    pmsg("Creating %d bit private key...\n", bits);
    if (encrypt_lib_create_private_key(key_file, bits, ""))
        pmsg("Done creating key (%s)\n", key_file.c_str());
    else
        emsg("Could not create a %d bit private key (%s)\n", bits, key_file.c_str());
}

void create_certificate(const std::string& certificate_file, const std::string& key_file) {
    imsg("Creating certificate...\n");
    if (encrypt_lib_create_certificate(certificate_file, key_file, "", kalto_domain(), certificate_days))
        imsg("Done creating certificate (%s)\n", certificate_file.c_str());
    else
        emsg("Could not create a certificate (%s)\n", certificate_file.c_str());
}

refusal load_keys(SSL_CTX* context, const std::string& key_file, const std::string& certificate_file) {
    if (SSL_CTX_use_certificate_file(context, certificate_file.c_str(), SSL_FILETYPE_PEM) != 1)
        return "use_certificate_file failed (" + certificate_file + ")";
    if (SSL_CTX_use_PrivateKey_file(context, key_file.c_str(), SSL_FILETYPE_PEM) != 1)
        return "use_privatekey_file failed (" + key_file + ")";
    if (SSL_CTX_use_certificate_chain_file(context, certificate_file.c_str()) != 1)
        return "SSL_CTX_use_certificate_chain_file failed (" + certificate_file + ")";
    if (SSL_CTX_check_private_key(context) != 1) return "check private key failed";
    return std::nullopt;
}

}  // namespace

tcp_ssl::~tcp_ssl() {
    SSL_free(handle);
}

bool kalto_ssl_init() {
    if (refusal why = tcp_ssl_init()) emsg("SSL Initialisation fail (%s)\n", why->c_str());

    std::string key_file = chan_server_private_key_name();
    std::string certificate_file = chan_server_certificate_name();
    std::string random_file = file_root("random_data.dat");
    add_random_data(random_file);
    if (!lib_exists(key_file)) create_key(key_file, certificate_file, random_file);
    if (!lib_exists(certificate_file)) create_certificate(certificate_file, key_file);

    const refusal why = tcp_ssl_set_keys(key_file, certificate_file);
    if (why)
        emsg("SSL Key Initialisation fail (%s). %s must hold the key of the certificate in %s, without a pass phrase, "
             "and the server must be allowed to read both. %s\n",
             why->c_str(), key_file.c_str(), certificate_file.c_str(),
             server_ctx && SSL_CTX_get0_certificate(server_ctx) ? "The old pair stays in use"
                                                                : "Until then HTTPS does not work");
    tcp_ssl_set_methods(true, true, ini_true(setting::ssl_allow_version3), ini_get(setting::ssl_cipher_suite));
    return !why;
}

const char* kalto_ssl_version() {
    return OpenSSL_version(OPENSSL_VERSION);
}

refusal tcp_ssl_init() {
    static bool tried = false;
    if (std::exchange(tried, true)) return std::nullopt;
    if (OPENSSL_init_ssl(OPENSSL_INIT_LOAD_SSL_STRINGS, nullptr) != 1) return "SSL_Library_Init call failed";
    server_ctx = new_context(TLS_server_method());
    client_ctx = new_context(TLS_client_method());
    tcp_ssl_log_errors2();
    if (!server_ctx) return "SSL failed to create server context";
    if (!client_ctx) return "SSL failed to create client context";
    return std::nullopt;
}

refusal tcp_ssl_set_keys(const std::string& key_file, const std::string& certificate_file) {
    // A context holds one pair for each kind of key, so only a new one is rid of the old pair. And files that do not
    // fit, met at a reload, leave the working pair in place.
    std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> fresh(new_context(TLS_server_method()), SSL_CTX_free);
    if (!fresh) return "SSL failed to create server context";
    refusal why = load_keys(fresh.get(), key_file, certificate_file);
    if (!why) SSL_CTX_free(std::exchange(server_ctx, fresh.release()));  // open connections keep theirs
    tcp_ssl_log_errors2();
    return why;
}

bool tcp_ssl_has_ciphers(const std::string& cipher_list) {
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> trial(new_context(TLS_server_method()), SSL_CTX_free);
    const bool found = trial && SSL_CTX_set_cipher_list(trial.get(), openssl_ciphers(cipher_list)) == 1;
    ERR_clear_error();
    return found;
}

void tcp_ssl_set_methods(bool allow_tls1, bool allow_ssl2, bool allow_ssl3, const std::string& cipher_list) {
    uint64_t options = SSL_OP_ALL;
    if (!allow_tls1) options |= SSL_OP_NO_TLSv1;
    if (!allow_ssl2) options |= SSL_OP_NO_SSLv2;
    if (!allow_ssl3) options |= SSL_OP_NO_SSLv3;
    for (SSL_CTX* context : {server_ctx, client_ctx}) {
        if (!context) continue;
        SSL_CTX_clear_options(context, SSL_OP_NO_TLSv1 | SSL_OP_NO_SSLv2 | SSL_OP_NO_SSLv3);
        SSL_CTX_set_options(context, options);
    }

    const char* ciphers = openssl_ciphers(cipher_list);
    dmsg("Setting cipher_list(%s) %d\n", ciphers, allow_ssl3);
    if (server_ctx && SSL_CTX_set_cipher_list(server_ctx, ciphers) != 1)
        emsg("ssl_cipher_suite is \"%s\", which names no cipher for TLS 1.2, so only TLS 1.3 works\n", ciphers);
    tcp_ssl_log_errors2();
}

std::unique_ptr<tcp_ssl> tcp_ssl_takeover(int fd, bool server_side) {
    SSL_CTX* context = server_side ? server_ctx : client_ctx;
    auto ssl = std::make_unique<tcp_ssl>(context ? SSL_new(context) : nullptr, server_side);
    const bool ready = ssl->handle && SSL_set_fd(ssl->handle, fd) == 1;
    if (ready) {
        BIO_set_callback_arg(SSL_get_rbio(ssl->handle), reinterpret_cast<char*>(ssl.get()));
        BIO_set_callback_ex(SSL_get_rbio(ssl->handle), read_once);
    }
    if (ready && (server_side || tcp_ssl_connected_or_accepted(*ssl) >= 0)) return ssl;
    tcp_ssl_log_errors2();
    return nullptr;
}

int tcp_ssl_connected_or_accepted(tcp_ssl& ssl) {
    if (ssl.established) return 1;
    int result = attempt(ssl, [&] { return ssl.server_side ? SSL_accept(ssl.handle) : SSL_connect(ssl.handle); });
    dmsg("Try %s=%d\n", ssl.server_side ? "accept" : "connect", result);
    ssl.established = result > 0;
    return result;
}

int tcp_ssl_read(tcp_ssl& ssl, std::span<char> buffer) {
    int result = tcp_ssl_connected_or_accepted(ssl);
    if (result > 0)
        result = attempt(ssl, [&] { return SSL_read(ssl.handle, buffer.data(), static_cast<int>(buffer.size())); });
    ssl.starved = result <= 0 && ssl.established;
    return result;
}

int tcp_ssl_write(tcp_ssl& ssl, std::string_view bytes) {
    if (int result = tcp_ssl_connected_or_accepted(ssl); result <= 0) return result;
    int length = static_cast<int>(std::min(bytes.size(), most_bytes_per_write));
    if (ssl.retry_length > 0) length = std::min(length, ssl.retry_length);
    int result = attempt(ssl, [&] { return SSL_write(ssl.handle, bytes.data(), length); });
    ssl.retry_length = result > 0 ? 0 : length;
    return result;
}

int tcp_ssl_shutdown(tcp_ssl& ssl) {
    if (!ssl.established || ssl.failed || ssl.retry_length > 0) return -1;  // not in the middle of a record
    // The library's 0 means that ours has gone and the peer's has not come, for which we do not wait.
    int result = attempt(ssl, [&] { return SSL_shutdown(ssl.handle) >= 0 ? 1 : -1; });
    return result == 0 && !ssl.want_write ? 1 : result;
}

bool tcp_ssl_has_input(const tcp_ssl& ssl) {
    return ssl.established && !ssl.starved && SSL_has_pending(ssl.handle);
}

void tcp_ssl_log_errors2(std::source_location where) {
    log_waiting_errors(wmsg2, where);
}

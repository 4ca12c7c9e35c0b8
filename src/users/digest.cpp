/*
 * Hashes strings, files and passwords with SHA-1 and turns bytes into hexadecimal or base64 text.
 * A digest passes through Init, Update and Final in that order; a failed step drops the state, and
 * Final then reports it with an empty result. Password digests hash the password followed by the
 * salt, then append the salt to the digest before encoding both. raw_create_ssha can therefore
 * take the salt out of a stored text and repeat the calculation. One shared text, sha_error,
 * describes the latest password digest or recorded failure.
 */
#include "users/digest.h"

#include <openssl/evp.h>

#include <array>

#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "web/mime64.h"

namespace {

// With a salt, 20 + 4 = 24 bytes become 32 base64 characters without padding; without one, 20
// bytes become 28, the last of them "=".
constexpr size_t digest_bytes = 20, salt_bytes = 4, max_password_bytes = 1023;
constexpr size_t file_block_bytes = 16384;

std::string sha_error;

// A digest of 20 bytes gives five groups of eight digits, each with a blank behind it, the last
// one too.
std::string in_groups_of_four(std::string_view bytes) {
    std::string text;
    for (size_t at = 0; at < bytes.size(); at += 4) text += str_upper(digest_to_hex(bytes.substr(at, 4))) + " ";
    return text;
}

std::optional<std::string> password_digest(std::string_view password, std::string_view salt, const std::string& label) {
    // Clears what an earlier call left, so that after a failure the text is the one set by
    // lutil_SHA1Final.
    set_sha_error("No Errors", "No Details");
    sha1_context context;
    lutil_SHA1Init(context);
    lutil_SHA1Update(context, password.substr(0, max_password_bytes));
    lutil_SHA1Update(context, salt);
    const std::string digest = lutil_SHA1Final(context);
    if (digest.empty()) return std::nullopt;
    set_sha_error("No Errors", label + in_groups_of_four(digest));
    return lutil_b64_ntop(digest + std::string(salt));
}

}  // namespace

std::string digest_to_hex(std::string_view bytes) {
    std::string text;
    // The bytes must be unsigned: a negative char would be widened to int and printed with leading
    // f digits.
    for (const unsigned char byte : bytes) str_appendf(text, "%02x", byte);
    return text;
}

// A context whose step has failed has no state, and ignores the steps that follow.
void lutil_SHA1Init(sha1_context& context) {
    context.state.reset(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    if (context.state && !EVP_DigestInit_ex(context.state.get(), EVP_sha1(), nullptr)) context.state.reset();
}

void lutil_SHA1Update(sha1_context& context, std::string_view bytes) {
    if (context.state && !EVP_DigestUpdate(context.state.get(), bytes.data(), bytes.size())) context.state.reset();
}

std::string lutil_SHA1Final(sha1_context& context) {
    std::array<unsigned char, digest_bytes> digest;
    // Final takes the state out of the context, so a second Final without a new Init returns ""
    // and records a failure.
    const auto state = std::move(context.state);
    if (state && EVP_DigestFinal_ex(state.get(), digest.data(), nullptr)) return {digest.begin(), digest.end()};
    set_sha_error("SHA-1 is not available", "");
    return "";
}

std::string lutil_SHA1End(sha1_context& context) {
    return digest_to_hex(lutil_SHA1Final(context));
}

std::string lutil_SHA1Data(std::string_view bytes) {
    sha1_context context;
    lutil_SHA1Init(context);
    lutil_SHA1Update(context, bytes);
    return lutil_SHA1End(context);
}

// Nothing when the file cannot be opened or read. A result that holds "" means that SHA-1 itself
// has failed.
std::optional<std::string> lutil_SHA1File(const std::string& path) {
    const disk_file file(path, open_for::reading);
    sha1_context context;
    lutil_SHA1Init(context);
    for (int64_t offset = 0; file; offset += file_block_bytes) {
        const std::optional<std::string> block = file.read_up_to(offset, file_block_bytes);
        if (!block) break;
        lutil_SHA1Update(context, *block);
        // Only a block that is not full marks the end, so a file of 32,768 bytes takes a third,
        // empty read before its digest is returned.
        if (block->size() < file_block_bytes) return lutil_SHA1End(context);
    }
    return std::nullopt;
}

std::optional<std::string> lutil_b64_ntop(std::string_view bytes, size_t target_size) {
    // The text must be shorter than target_size, which leaves room for a terminator: 3 bytes make
    // 4 characters and need a target of 5.
    std::string text = encode_base64(bytes);
    if (text.size() < target_size) return text;
    // What has no room: a full group, the padded one, or the terminator.
    const int lacking = bytes.size() / 3 * 4 > target_size ? 1 : text.size() > target_size ? 2 : 3;
    set_sha_error(str_format("Datalength too long %d", lacking), "");
    return std::nullopt;
}

// Bytes have only one well-formed text, so the way back finds every fault that the lenient decoder lets pass.
std::optional<std::string> lutil_b64_pton(std::string_view text, size_t target_size) {
    const std::string compact = str_without(text, " \t\r\n\v\f");
    std::optional<std::string> bytes = decode_base64(compact);
    // For example "QR==" has left-over bits: it stands for the same byte as "QQ==", which is what
    // encoding gives back, so it is refused.
    if (!bytes || encode_base64(*bytes) != compact) return std::nullopt;
    return bytes->size() + compact.ends_with('=') <= target_size ? bytes : std::nullopt;
}

std::optional<std::string> create_sha_base64_digest(std::string_view password) {
    return password_digest(password, "", "Digest is:");
}

std::optional<std::string> create_ssha_base64_digest(std::string_view password) {
    return raw_create_ssha(password, std::nullopt);
}

std::optional<std::string> raw_create_ssha(std::string_view password, std::optional<std::string_view> stored) {
    const std::string decoded = stored ? lutil_b64_pton(*stored).value_or("") : "";
    // Bytes 20 to 23 of the decoded text are the salt. A stored text that is malformed or has no
    // room for a salt gets a new one, as a new password does.
    const std::string salt =
        decoded.size() >= digest_bytes + salt_bytes ? decoded.substr(digest_bytes, salt_bytes) : make_salt(salt_bytes);
    return password_digest(password, salt, str_format("SSHA salt is:(%s)SSHA Digest is:", salt.c_str()));
}

std::string make_salt(size_t bytes) {
    std::string salt(bytes, '\0');
    for (char& byte : salt) byte = static_cast<char>(lib_randn(256));
    return salt;
}

// The 32 characters behind the scheme decode to 24 bytes, whose last four are the salt to use
// again. A failed digest is an empty optional, which equals no text, so the result is false then.
// The test replaces the shared error text.
bool ssha_test() {
    constexpr std::string_view scheme = "{ssha}", stored = "{ssha}A4FUKVbl1PfZNLbfAyjrKBaegwqaAEH+";
    return raw_create_ssha("pondfox", stored.substr(scheme.size())) == stored.substr(scheme.size());
}

const std::string& get_sha_error() {
    return sha_error;
}

void set_sha_error(std::string_view error, std::string_view detail) {
    // The views need not end in a zero byte, which %s relies on, hence the copies.
    sha_error = str_format("details:(%.200s) error:(%.200s)", std::string(detail).c_str(), std::string(error).c_str());
}

// digest.h: SHA-1, strict base64, and the two password digests that are made of them. The companion mail server
// keeps its administrator's password in the salted form; nothing of ours is stored this way.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct evp_md_ctx_st;

std::string digest_to_hex(std::string_view bytes);  // two lower-case digits for each

// ---- SHA-1

struct sha1_context {
    std::shared_ptr<evp_md_ctx_st> state;
};

void lutil_SHA1Init(sha1_context& context);
void lutil_SHA1Update(sha1_context& context, std::string_view bytes);
std::string lutil_SHA1Final(sha1_context& context);  // 20 bytes; none when the library has failed
std::string lutil_SHA1End(sha1_context& context);    // the same as 40 lower-case hexadecimal digits
std::string lutil_SHA1Data(std::string_view bytes);  // all three steps, with that result
std::optional<std::string> lutil_SHA1File(const std::string& path);

// ---- Base64. Nothing when the result needs more than target_size bytes: one more than it has, unless it is the
// bytes of a text without padding.

std::optional<std::string> lutil_b64_ntop(std::string_view bytes, size_t target_size = SIZE_MAX);
// White space is skipped. Nothing too for any other stray character, for wrong padding and for left-over bits.
std::optional<std::string> lutil_b64_pton(std::string_view text, size_t target_size = SIZE_MAX);

// ---- Password digests, in base64 and without a scheme prefix. Only the first 1,023 bytes of a password count.

std::optional<std::string> create_sha_base64_digest(std::string_view password);
std::optional<std::string> create_ssha_base64_digest(std::string_view password);  // with a new salt
// With the salt of a stored digest, so that the right password gives the stored text again.
std::optional<std::string> raw_create_ssha(std::string_view password, std::optional<std::string_view> stored);
std::string make_salt(size_t bytes);
bool ssha_test();  // a known password gives its known digest

// "details:(...) error:(...)" of the last digest or failure; "" before the first. It never holds a password.
const std::string& get_sha_error();
void set_sha_error(std::string_view error, std::string_view detail);

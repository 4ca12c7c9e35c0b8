#include "users/remembered_login.h"

#include <openssl/evp.h>

#include <cstdio>
#include <memory>
#include <vector>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/kalto_alert.h"
#include "users/digest.h"
#include "web/form.h"

namespace {

constexpr int key_letters = 40;
constexpr size_t digest_bytes = 32;
constexpr size_t lock_block_bytes = 64;  // a password is filled up to this, which hides its length
constexpr size_t max_logins = 10;
constexpr time_t login_life_s = 365 * 24 * 60 * 60;

struct remembered_login {
    time_t made;
    std::string digest, locked_password;  // in hex
};

std::string logins_file(int uid) {
    return file_user_file(uid, "remembered.dat");
}

std::string from_hex(std::string_view hex) {
    std::string bytes;
    for (size_t i = 0; i + 1 < hex.size(); i += 2) bytes += x2c(hex[i], hex[i + 1]);
    return bytes;
}

// SHAKE256 of the key: the first bytes are its digest, and the others its lock. Nothing when the library fails.
std::optional<std::string> stretch(std::string_view key, size_t size) {
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> hash(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    std::string bytes(size, '\0');
    if (hash && EVP_DigestInit_ex(hash.get(), EVP_shake256(), nullptr) &&
        EVP_DigestUpdate(hash.get(), key.data(), key.size()) &&
        EVP_DigestFinalXOF(hash.get(), reinterpret_cast<unsigned char*>(bytes.data()), size))
        return bytes;
    emsg("Cannot compute the digest of a remembered login\n");
    return {};
}

struct turned_key {
    std::string digest;  // in hex
    std::string text;    // locked if it was open, open if it was locked
};

std::optional<turned_key> turn(std::string_view key, std::string text = "") {
    const std::optional<std::string> stream = stretch(key, digest_bytes + text.size());
    if (!stream) return {};
    for (size_t i = 0; i < text.size(); i++) text[i] ^= (*stream)[digest_bytes + i];
    return turned_key{digest_to_hex(stream->substr(0, digest_bytes)), std::move(text)};
}

std::vector<remembered_login> read_logins(int uid) {
    std::vector<remembered_login> logins;
    for (line_reader lines(logins_file(uid)); auto line = lines.next();) {
        const std::vector<std::string> words = token_split2(*line, ' ');
        if (words.size() == 3 && str_to_int64(words[0]) > time_now() - login_life_s)
            logins.push_back({str_to_int64(words[0]), words[1], words[2]});
    }
    return logins;
}

bool write_logins(int uid, const std::vector<remembered_login>& logins) {
    std::string text;
    for (const auto& [made, digest, locked_password] : logins)
        str_appendf(text, "%lld %s %s\n", static_cast<long long>(made), digest.c_str(), locked_password.c_str());
    const std::string path = logins_file(uid);
    lib_mkdir(path);
    return kalto_disk_takes_file(path, std::ssize(text)) && file_replace(path, text, {.mode = 0600});
}

}  // namespace

std::string remembered_login_add(int uid, std::string_view password) {
    std::string key = lib_pass_new2(key_letters), padded(password);
    padded.resize((padded.size() / lock_block_bytes + 1) * lock_block_bytes);
    const std::optional<turned_key> locked = turn(key, padded);
    if (!locked) return "";
    std::vector<remembered_login> logins = read_logins(uid);
    if (logins.size() >= max_logins) logins.erase(logins.begin(), logins.end() - (max_logins - 1));
    logins.push_back({time_now(), locked->digest, digest_to_hex(locked->text)});
    return write_logins(uid, logins) ? key : "";
}

std::optional<std::string> remembered_login_password(int uid, std::string_view key) {
    for (const remembered_login& login : read_logins(uid)) {
        const std::optional<turned_key> opened = turn(key, from_hex(login.locked_password));
        if (opened && opened->digest == login.digest) return opened->text.c_str();  // up to the filling
    }
    return {};
}

void remembered_login_forget(int uid, std::string_view key) {
    const std::optional<turned_key> known = turn(key);
    std::vector<remembered_login> logins = read_logins(uid);
    const auto is_this = [&](const remembered_login& login) { return known && login.digest == known->digest; };
    if (std::erase_if(logins, is_this) > 0 && !write_logins(uid, logins)) remembered_login_forget_all(uid);
}

void remembered_login_forget_all(int uid) {
    std::remove(logins_file(uid).c_str());
}

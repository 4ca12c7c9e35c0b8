// encrypt_openssl.h: what the sources behind encrypt_lib.h share, and nobody else includes: owners for the SSL
// library's objects, and the way between those objects and PEM texts.
#pragma once

#include <openssl/pem.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>

template <auto release>
struct releasing {
    template <typename Object>
    void operator()(Object* object) const {
        release(object);
    }
};
template <typename Object, auto release>
using owned = std::unique_ptr<Object, releasing<release>>;

// A stream that reads these bytes, which must outlive it.
inline owned<BIO, BIO_free> encrypt_lib_bio_from_data(std::string_view bytes) {
    return owned<BIO, BIO_free>(BIO_new_mem_buf(bytes.empty() ? "" : bytes.data(), static_cast<int>(bytes.size())));
}

// What `write` puts into a stream; nothing unless it answers 1.
template <typename Write>
std::optional<std::string> encrypt_lib_bio_text(Write write) {
    owned<BIO, BIO_free> stream(BIO_new(BIO_s_mem()));
    if (!stream || write(stream.get()) != 1) return std::nullopt;
    char* bytes = nullptr;
    long size = BIO_get_mem_data(stream.get(), &bytes);
    return size > 0 ? std::string(bytes, size) : "";
}

// Reads a PEM text with one of the library's PEM_read_bio_ functions, which prompt unless they get a pass phrase.
template <typename Read>
auto* encrypt_lib_read_pem(Read read, std::string_view pem, const std::string& pass = "") {
    auto stream = encrypt_lib_bio_from_data(pem);
    return stream ? read(stream.get(), nullptr, nullptr, const_cast<char*>(pass.c_str())) : nullptr;
}

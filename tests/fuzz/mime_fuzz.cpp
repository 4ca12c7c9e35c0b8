// The mail decoders and the splitting of a mail, on any bytes.
#include <cstdint>
#include <cstdlib>

#include "web/extract.h"
#include "web/mime64.h"

namespace {

// Puts the same bytes through each decoder, then checks that base64 survives a round trip and that
// a split mail keeps to this limit.
constexpr size_t max_attachments = 3;

void require(bool holds) {
    if (!holds) abort();
}

bool has_line_end(std::string_view text) {
    return text.find_first_of("\r\n") != text.npos;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    decode_base64(input);
    decode_uu(input);
    decode_quoted_printable(input);
    // An encoded word such as =?utf-8?q?a=0Ab?= must not bring in a line end that the input
    // lacked.
    require(has_line_end(input) || !has_line_end(decode_iso(input)));

    std::string decoded;
    base64_encode3(input, [&](std::string_view line) {
        // Line ends come as pieces of their own. A refused line makes value() throw, which ends
        // the run.
        if (line != "\r\n") decoded += decode_base64(line).value();
    });
    require(decoded == input);

    const split_mail mail = mail_split(input, max_attachments);
    require(mail.attachments.size() <= max_attachments);
    for (const mail_attachment& attachment : mail.attachments)
        require(!has_line_end(attachment.name) && !has_line_end(attachment.type));
    return 0;
}

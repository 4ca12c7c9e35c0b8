// Multipart bodies: the first line is the content type's parameters, the rest the body.
#include "base/lib_file.h"
#include "base/lib_text.h"
#include "fuzz/fuzz_site.h"
#include "web/form.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    fuzz_site();
    const std::string_view input = fuzz_text(data, size), blocks[] = {input};
    const text_halves halves = str_cut(input, '\n');
    form_decode_body("multipart/form-data; " + std::string(halves.before), halves.after);
    require_no_zero_byte(form_vars());

    // Any bytes, sent as a file, arrive as they are.
    const std::string boundary = cgi_create_mime_boundary(blocks);
    form_decode_body("multipart/form-data; boundary=" + boundary,
                     cgi_mime_file_parameter("file", halves.before, "a/b", boundary).append(input) + "\r\n--" +
                         boundary + "--\r\n");
    require(lib_file_read(form_find_attachment("file")) == input);
    form_and_query_clear();
    require(!lib_file_read(attach_fname(0)) && !lib_file_read(attach_fname(1)));
    return 0;
}

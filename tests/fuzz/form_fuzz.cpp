// Queries and URL-encoded bodies, of any bytes.
#include "base/lib_encode.h"
#include "fuzz/fuzz_site.h"
#include "web/form.h"

// Decodes the input as a query and as a form body, then encodes it and expects it back up to its
// first zero byte.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view input = fuzz_text(data, size);
    query_decode(input);
    form_decode_body("", input);
    require_no_zero_byte(query_vars());
    require_no_zero_byte(form_vars());

    // An encoded byte may take three characters, as in %00.
    if (3 * size < form_max_field_bytes) {
        form_decode_body("", "text=" + lib_encode(input));
        require(form_n() == 1 && form_find("text") == input.substr(0, input.find('\0')));
    }
    form_and_query_clear();
    return 0;
}

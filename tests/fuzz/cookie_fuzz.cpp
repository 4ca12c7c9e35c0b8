// Cookie headers: the first line is the name that is asked for, the rest the header's value.
#include "base/lib_text.h"
#include "core/head.h"
#include "fuzz/fuzz_site.h"
#include "web/form.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace std::string_view_literals;
    const text_halves halves = str_cut(fuzz_text(data, size), '\n');
    head parsed;
    head_line(parsed, "Cookie: " + std::string(halves.after));
    for (const std::string_view header : {halves.after, std::string_view(parsed.cookie)}) {
        const std::string value = cookie_value(header, halves.before);
        require(value.find_first_of(" ;,\r\n\0"sv) == value.npos);
        require(value.empty() || strstri(header, std::string(halves.before) + "=" + value));
    }
    return 0;
}

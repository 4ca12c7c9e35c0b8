// Whatever a peer may send to the HTTP port, through the framing, the head parser and the whole road of a request.
#include <fcntl.h>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/chan_loop.h"
#include "core/web.h"
#include "fuzz/fuzz_site.h"
#include "web/cmd.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr std::string_view secret = "k7Qz-never-served";

void lay_out() {
    const scratch_dir& dir =
        fuzz_site("languages English,Test\ntesting true\ndirect_discussion_group_file_access true");
    for (const char* name :
         {"tpl/ok.htm", "tplzk/ok.htm", "tplzk/not_ok.htm", "tpl/relogin.htm", "pages/a.htm", "img/a.gif"})
        write_file(dir / name, "$$OK$$ ||message||||html_encode_tok||||x||");
    write_file(dir / "tpl/request_error.htm", "||begin_line||||html_encode_name||=||html_encode_value||\n||end_line||");
    write_file(dir / "lang/English.txt", "");
    write_file(dir / "lang/Test.txt", "W:OK\n:Gut\n");
    write_file(dir / "users.dat", secret);
    set_host_id(1);
    lang_init();
    tpl_init();
    tpl_cache_init();
    cmd_ini_loaded();
}

// Replies only, each as long as it says: nothing from a request has ended a head early or added a line to it.
void require_well_framed(std::string_view output) {
    while (!output.empty()) {
        const size_t end = output.find("\r\n\r\n");
        require(end != output.npos && (output.starts_with("HTTP/1.1 ") || output.starts_with("CL: ")));
        std::string_view lines = output.substr(0, end);
        std::vector<size_t> lengths;
        while (const text_piece line = line_next(lines)) {
            const text_halves header = str_cut(*line, ':');
            if (header.before == "Content-Length" || header.before == "CL") lengths.push_back(str_to_int(header.after));
        }
        require(lengths.size() == 1 && end + 4 + lengths[0] <= output.size());
        output.remove_prefix(end + 4 + lengths[0]);
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    [[maybe_unused]] static const bool laid_out = (lay_out(), true);
    chan& c = *chan_new(chan_class::always);
    c.type = chan_type::http;
    chan_set_socket(c, open("/dev/null", O_RDWR));
    chan_add(c);
    c.input.append(fuzz_text(data, size));
    web_request_process(c);

    require_well_framed(c.output.view());
    require(!str_contains(c.output.view(), secret) || str_contains(fuzz_text(data, size), secret));
    require(!cur.chan && query_num() == 0 && lang_current_num() == 0);
    chan_exit();
    return 0;
}

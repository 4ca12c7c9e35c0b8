// Whatever a peer may send to the HTTP port, through the framing, the head parser and the whole road of a request,
// to the handlers of visitors and of users.
#include <fcntl.h>

#include <filesystem>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "core/chan_loop.h"
#include "core/web.h"
#include "fuzz/fuzz_site.h"
#include "users/loggedin.h"
#include "users/user_create.h"
#include "users/user_fields.h"
#include "users/user_table.h"
#include "users/users_file.h"
#include "web/cmd.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr std::string_view secret = "k7Qz-never-served";
constexpr std::string_view password = "abcdefgh";

// The default installation, with nobody who may stop the server or see its settings.
void lay_out() {
    const scratch_dir& dir = fuzz_site("languages English,Test\ntesting true\nfirst_user_admin false\nguest_logins 2\n"
                                       "smtp_pass " +
                                       std::string(secret));
    std::filesystem::copy(source_path("data"), dir.path(), std::filesystem::copy_options::recursive);
    std::filesystem::copy(dir / "user_fields.eg", dir / "user_fields.dat");
    write_file(dir / "lang/Test.txt", "W:OK\n:Gut\n");
    set_host_id(1);
    lang_init();
    tpl_init();
    tpl_cache_init();
    cmd_ini_loaded();
    uinfo_hash_load();
    user_fields_read();
}

// Made anew when an earlier input has ended the session, or deleted the account.
std::string token_of(std::string_view name, int client_version) {
    Uinf* user = uinfo_find_name(host_id(), name);
    if (!user) user = user_create3(name, password, false, false);
    require(user);
    const loggedin_entry* session = user_find_online(user->uid);
    if (!session) session = &user_login_complete(*user, password, 0, {.client_version = client_version});
    return str_format("tok=1_%d_%d", user->uid, session->token);
}

// No fuzzer guesses a token: it writes tok=ANN for a browser's session, and tok=BOB for a desktop client's.
std::string with_tokens(std::string_view input) {
    return str_replace(str_replace(input, "tok=ANN", token_of("ann", 0)), "tok=BOB", token_of("bob", 2905));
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
    if (str_contains(fuzz_text(data, size), secret)) return 0;  // it could be stored, and shown later
    chan& c = *chan_new(chan_class::always);
    c.type = chan_type::http;
    c.on_request = cmd_web;
    chan_set_socket(c, open("/dev/null", O_RDWR));
    chan_add(c);
    c.input.append(with_tokens(fuzz_text(data, size)));
    web_request_process(c);

    require_well_framed(c.output.view());
    require(!str_contains(c.output.view(), secret));
    require(!cur.chan && query_num() == 0 && lang_current_num() == 0);
    chan_exit();
    return 0;
}

// What a page costs that is rendered from templates, beside nginx serving the finished page as a file.
// Aims for the login page: at least 0.6 of nginx's rate with the page cache, 0.3 without it.
#include <csignal>
#include <cstdio>

#include "core/ini.h"
#include "load.h"
#include "nginx.h"
#include "support/test_user.h"

namespace {

constexpr int rounds = 5;

struct page {
    const char *title, *target;
    bool with_session = false;  // and so with all of a session's variables, or in a poll without them
};

constexpr page pages[] = {
    {"login page", "/"},
    {"long form", "/parlevo?cmd_show=form.htm&tpl_set_typed=Ann"},
    {"menu", "/parlevo?cmd=quick_menu", true},
    {"poll", "/parlevo?cmd=r_popup_sub", true},
};

// Two includes and twenty fields, each with a phrase, a condition and three references.
void write_long_form(const test_server& server) {
    server.write("tpl/form_head.htm", "# The head.\n<!DOCTYPE html>\n<html><head>||u_head_tags||\n"
                                      "<title>||html_encode_title|| - ||program_name||</title></head><body>\n");
    server.write("tpl/form_foot.htm", "<footer>||ini_domain||</footer></body></html>\n");
    std::string form = "||define||title||Details||||include||form_head.htm||\n<form action=\"||action||\">\n";
    for (int field = 0; field < 20; field++)
        form += "<label for=\"field\">$$The name of this field$$</label>\n"
                "<input id=\"field\" value=\"||quote_encode_typed||\" data-host=\"||ini_domain||\" ||checked||>\n"
                "||ifdef||mistake||<p class=\"note bad\">||html_encode_mistake||</p>||endif||\\\n";
    server.write("tpl/form.htm", form + "</form>\n||include||form_foot.htm||");
}

void compare(const std::string& cache) {
    test_server server("tpl_cache " + cache + "\nlog_info " + ini_get_default(setting::log_info));  // not flushed
    write_long_form(server);
    if (!server.start()) throw std::runtime_error("the server did not start: " + server.console());
    nginx yardstick(server.path("private_key_test.example.pem"), server.path("certificate_test.example.pem"));

    test_user ann(server, "ann");
    if (!ann.join()) throw std::runtime_error("nobody can log in");

    for (const page& each : pages) {
        const std::string target = each.target + (each.with_session ? "&tok=" + ann.token : "");
        const std::string body = server.get(target, ann.headers()).body;
        if (contains(body, "data-relogin")) throw std::runtime_error("the session is not accepted");
        const std::string start = body.substr(0, body.find("tok="));  // a token changes with the clock
        yardstick.serve("page.htm", body);
        std::vector<load_result> our_rounds, their_rounds;
        for (int round = 0; round < rounds; round++) {
            our_rounds.push_back(
                run_load({server.pid(), server.port, false, get_request(target, ann.headers()), start}));
            their_rounds.push_back(run_load({yardstick.pid(), yardstick.port, false, get_request("/page.htm"), start}));
        }
        const load_result ours = median_of(our_rounds), theirs = median_of(their_rounds);
        std::printf("%-10s %5s %6zu %10.0f %8.1f %10.0f %8.1f %8.2f\n", each.title, cache.c_str(), body.size(),
                    ours.per_second, ours.server_us, theirs.per_second, theirs.server_us,
                    ours.per_second / theirs.per_second);
    }
}

}  // namespace

int main() try {
    std::signal(SIGPIPE, SIG_IGN);
    std::printf("           cache  bytes  Parlevo/s   cpu us    nginx/s   cpu us of nginx\n");
    for (const char* cache : {"true", "false"}) compare(cache);
} catch (const std::exception& failure) {  // caught, so that both servers are stopped
    std::fprintf(stderr, "%s\n", failure.what());
    return 1;
}

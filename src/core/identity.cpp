#include "core/identity.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <algorithm>
#include <optional>

#include "base/emsg.h"
#include "base/lang_get.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tollmere.h"

namespace {

constexpr size_t longest_base_name = 99;
constexpr std::string_view usual_url_path = "/parlevo";
// A path made from the program's name must not hide one of these.
constexpr std::string_view fixed_url_paths[] = {"/img", "/help", "/tpl", "/js", "/include", "/pages", "/files"};

struct own_address {
    std::string dotted;
    sockaddr_in address = {};
};

std::optional<own_address> looked_up;

own_address look_up(const std::string& domain) {
    dmsg("name=[%s]\n", domain.c_str());
    const addrinfo wanted = {.ai_family = AF_INET};
    addrinfo* found = nullptr;
    if (getaddrinfo(domain.c_str(), nullptr, &wanted, &found) != 0) {
        emsg("host lookup on domain setting [%s] failed\n", domain.c_str());
        return {};
    }
    const sockaddr_in address = *reinterpret_cast<const sockaddr_in*>(found->ai_addr);
    freeaddrinfo(found);
    const std::string dotted = inet_ntoa(address.sin_addr);
    tmsg("host name=[%s]=[%s]\n", domain.c_str(), dotted.c_str());
    return {dotted, address};
}

const own_address& own() {
    if (!looked_up) looked_up = look_up(kalto_domain());
    return *looked_up;
}

int advertised_port(setting told, setting listened_on) {
    const int port = ini_get_int(told);
    return port > 0 ? port : ini_get_int(listened_on);
}

}  // namespace

const std::string& kalto_path() {
    return file_data_dir();
}

const std::string& kalto_domain() {
    return ini_get(setting::domain);
}

int kalto_port() {
    return advertised_port(setting::port_tell, setting::port);
}

int kalto_ssl_port() {
    return advertised_port(setting::ssl_port_tell, setting::ssl_port);
}

int kalto_port_for_servers() {
    return ini_true(setting::using_https) ? ini_get_int(setting::port) : kalto_port();
}

// The HTTP port also with https: using_https is for a site whose proxy speaks SSL on that port. A site may have no such
// port, and only encrypt itself.
std::string kalto_ref() {
    const bool only_ssl = kalto_port() <= 0 && kalto_ssl_port() > 0;
    const bool https = only_ssl || ini_true(setting::using_https);
    const int port = only_ssl ? kalto_ssl_port() : kalto_port();
    const std::string url = (https ? "https://" : "http://") + kalto_domain();
    return port == (https ? 443 : 80) ? url : url + ":" + std::to_string(port);
}

const std::string& kalto_ip() {
    return own().dotted;
}

const sockaddr_in& kalto_addr() {
    return own().address;
}

void kalto_forget_ip() {
    looked_up.reset();
}

const std::string& kalto_iprogram_name() {
    return ini_get(setting::program_name);
}

std::string kalto_program_name() {
    // Every link of a page has it in its path.
    static std::string last_name, last_result;
    std::string name = ini_def(setting::program_name) ? lang_oget(kalto_iprogram_name()) : lang_get("Parlevo");
    if (name != last_name) last_result = lib_remove_chars(last_name = std::move(name), "\\/:*?\"<>|.&");
    return last_result;
}

std::string kalto_win_program_name() {
    return kalto_program_name();
}

std::string kalto_win_program_base_file_name() {
    return stringwidth(lib_remove_chars(kalto_program_name(), " !@#$%^&*()"), longest_base_name);
}

std::string kalto_iprogram() {
    const std::string& configured = ini_get(setting::program);
    if (!configured.empty() && configured != usual_url_path) return configured;
    static std::string last_name, last_path;
    std::string name = kalto_program_name();
    if (name == last_name) return last_path;
    last_name = std::move(name);
    last_path = str_lower(utf8_cut("/" + kalto_win_program_base_file_name(), longest_base_name));
    if (std::ranges::any_of(fixed_url_paths, [](auto fixed) { return last_path.starts_with(fixed); }))
        last_path = usual_url_path;
    return last_path;
}

std::string kalto_local_name() {
    return ini_def(setting::local_name) ? lang_oget(ini_get(setting::local_name)) : lang_get("Local");
}

std::string kalto_support_email() {
    for (const setting each : {setting::support_email, setting::manager})
        if (ini_def(each)) return ini_get(each);
    return "postmaster@" + kalto_domain();
}

std::string kalto_email_from() {
    return ini_def(setting::email_from) ? ini_get(setting::email_from) : kalto_support_email();
}

std::string lib_remove_chars(std::string_view text, std::string_view characters) {
    return str_without(text, characters);
}

bool kalto_can_send_email() {
    return ini_def_smtp_host();
}

bool kalto_allow_outgoing_discussion_email() {
    return kalto_can_send_email() && ini_true(setting::allow_discussion_email);
}

bool kalto_users_can_send_email() {
    return kalto_can_send_email() && ini_true(setting::users_can_send_email);
}

bool kalto_accepts_email() {
    return ini_smtp_listen();
}

bool kalto_accepts_email_instant_messages() {
    return ini_true(setting::smtp_accepts_instant_messages) && kalto_accepts_email();
}

bool is_host_alone(std::string_view text) {
    return text.find_first_of(" \t/:@\"'") == text.npos;
}

const std::string& lib_host_name() {
    return ini_get(setting::domain);
}

std::string lib_program_name() {
    return kalto_program_name();
}

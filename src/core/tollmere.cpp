#include "core/tollmere.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "core/ini.h"

namespace {

// As a value of authent_process and authent_valid_domains it means "ask the mail server".
constexpr std::string_view own_name = "tollmere";

text_map<std::string> mail_settings;  // every mail domain is in it too, under its own name
bool loaded = false;
time_t last_file_time = 0;

// The file has the global settings, which begin with "g_", and after each "vdomain" line those of that domain.
// Only the first domain's are kept.
void take_line(std::string_view line, int& domains) {
    constexpr std::string_view domain_intro = "name=\"";
    auto [name, value, has_value] = str_cut(str_trim_left(str_until(line, "\r")), ' ');
    if (!has_value) return;
    value = str_trim(value);

    if (const size_t intro = value.find(domain_intro); name == "vdomain" && intro != value.npos) {
        name = value = str_until(value.substr(intro + domain_intro.size()), "\"");
        if (++domains == 1) mail_settings["x_g_primary_domain_name"] = value;
    } else if (domains > 1 && name != "vdomain" && !name.starts_with("g_")) {
        return;
    }
    if (value.starts_with('"')) value = str_until(value.substr(1), "\"");
    if (domains == 1 && name == "url_host") mail_settings["x_g_primary_domain_url"] = value;

    const std::string key(name);
    dmsg("tollmere found [%s]\n", key.c_str());  // no values: the mail server keeps passwords here
    mail_settings[key] = value;
}

int smtp_port_for_us() {
    return str_to_int(tollmere_get_setting("g_parlevo_smtp_port"));
}

}  // namespace

std::string tollmere_get_setting(std::string_view name) {
    if (!loaded) tollmere_read_ini();
    const auto found = mail_settings.find(name);
    return found == mail_settings.end() ? "" : found->second;
}

std::string tollmere_path() {
    std::string home = tollmere_get_setting("g_home");
    if (home.ends_with('/') || home.ends_with('\\')) home.pop_back();
    return home;
}

bool tollmere_is_valid_domain(std::string_view domain) {
    return !tollmere_get_setting(domain).empty();
}

void tollmere_read_ini() {
    // Asked every second: a file that we may not read must not fill the error log.
    if (access(tollmere_ini_name(), R_OK) != 0) return;
    line_reader lines(tollmere_ini_name());
    if (!lines.is_open()) return;
    mail_settings.clear();
    loaded = true;
    int domains = 0;
    while (const auto line = lines.next()) take_line(*line, domains);
}

void tollmere_free() {
    mail_settings.clear();
    loaded = false;
}

bool kalto_every_10() {
    const time_t file_time = lib_file_time(tollmere_ini_name());
    if (file_time == 0) return false;
    const time_t before = std::exchange(last_file_time, file_time);
    if (before == 0 || before == file_time) return false;
    loaded = false;
    return true;
}

bool tollmere_authenticates() {
    return equal_nocase(ini_get(setting::authent_process), own_name);
}

bool ini_authent_tollmere_defaults() {
    return ini_true(setting::authent_tollmere_defaults) && tollmere_authenticates();
}

bool ini_first_user_admin() {
    return !ini_authent_tollmere_defaults() && ini_true(setting::first_user_admin);
}

bool ini_authent_uses_full_email_address() {
    return ini_authent_tollmere_defaults() || ini_true(setting::authent_uses_full_email_address);
}

std::string ini_authent_valid_domains() {
    if (ini_def(setting::authent_valid_domains)) return ini_get(setting::authent_valid_domains);
    return std::string(ini_authent_tollmere_defaults() ? own_name : "");
}

bool kalto_is_valid_domain(std::string_view domain) {
    const std::string valid = ini_authent_valid_domains();
    if (equal_nocase(valid, own_name))
        return tollmere_is_valid_domain(domain) || tollmere_is_valid_domain(str_lower(domain));
    if (valid.empty()) return equal_nocase(domain, ini_get(setting::domain));
    return std::ranges::any_of(token_split(valid, ", \r\n"),
                               [&](const std::string& each) { return equal_nocase(each, domain); });
}

std::string ini_smtp_host() {
    return ini_authent_tollmere_defaults() ? "127.0.0.1" : ini_get(setting::smtp_host);
}

bool ini_def_smtp_host() {
    return ini_authent_tollmere_defaults() || ini_def(setting::smtp_host);
}

bool ini_smtp_listen() {
    return ini_true(setting::smtp_listen) || smtp_port_for_us() > 0;
}

int ini_smtp_port() {
    const int port = smtp_port_for_us();
    return port > 0 ? port : ini_get_int(setting::smtp_port);
}

std::string ini_smtp_user_base() {
    const std::string prefix = tollmere_get_setting("g_parlevo_smtp_prefix");
    return prefix.empty() ? ini_get(setting::smtp_user_base) : prefix;
}

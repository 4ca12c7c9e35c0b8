// Builds the desktop client's downloads. What they hold is in docs/formats.md.
#include <algorithm>
#include <vector>

#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "client/sfx.h"
#include "client/winclient.h"
#include "client/zip.h"
#include "core/chan_listen.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/lib_active.h"
#include "web/lang.h"

namespace {

constexpr size_t max_base_files = 999;
constexpr size_t max_user_bytes = 100;  // it becomes part of a file's name
constexpr int last_icon = 11, max_stars = 5;
constexpr int standard_port = 8132, standard_ssl_port = 8133;
constexpr const char* standard_background = "marble1.jpg";
constexpr const char* working_archive = "temp.zip";
// Of the files built for one request. winclient_match gives out no such name.
constexpr const char* one_off_prefix = "tmp_";

// Builds for one request get one part in so many of the server's time, and may save up that part of one second.
constexpr int one_off_time_share = 5;
constexpr int one_off_saving_ms = 1000;
int64_t rest_until_ms = INT64_MIN;

// What a download is preset with. The standard ones have none of it.
struct preset {
    std::string user, password, install_path;
    bool stop_after_install = false;
};

using zip_sources = std::vector<zip_source>;

// ---- The files

std::vector<std::string> lines_of(const std::string& path) {
    std::vector<std::string> lines;
    for (line_reader reader(path); const auto line = reader.next();) lines.push_back(str_without(*line, "\r"));
    return lines;
}

void add_if_present(zip_sources& files, const std::string& name, const std::string& path) {
    if (lib_exists(path)) files.push_back({.name = name, .path = path});
}

// Those of the list for that language; without one, of the list for all.
void add_listed(zip_sources& files, const std::string& language = "") {
    const std::string whose = language.empty() ? "" : "for " + language + " ";
    for (const std::string& name : lines_of(file_client((language.empty() ? "client" : language) + ".add"))) {
        if (name.empty() || name.starts_with('#')) continue;
        tmsg("Adding windows client file %s[%s]\n", whose.c_str(), name.c_str());
        files.push_back({.name = name, .path = file_client(name)});
    }
}

std::vector<std::string> resource_names() {
    std::vector<std::string> names{"ColorSchemes.default", "TipsSource.txt", "Parlevo.ini", "main.ico"};
    for (int n = 0; n <= last_icon; n++) names.push_back(str_format("icon%d.ico", n));
    names.push_back("rating_none.gif");
    for (int stars = 1; stars <= max_stars; stars++) {
        names.push_back(str_format("rating%d.gif", stars));
        if (stars < max_stars) names.push_back(str_format("rating%db.gif", stars));
    }
    names.insert(names.end(), {"tick.gif", "cross.gif", "signature.gif", "encrypted.gif", "watch.gif", "ignore.gif",
                               standard_background});
    const std::string& background = ini_get(setting::client_background_image);
    if (!background.empty() && !equal_nocase(background, standard_background)) names.push_back(background);
    return names;
}

// ---- The client's settings

// Proxies and firewalls meddle with the web's own ports, so the client gets ours where we listen there too.
int client_port() {
    return kalto_port() == 80 && str_contains(ini_get(setting::extra_ports), "8132") ? standard_port : kalto_port();
}

int client_ssl_port() {
    const int port = kalto_ssl_port();
    const bool has_standard = port == 443 && str_contains(ini_get(setting::extra_ssl_ports), "8133");
    return has_standard || port == 0 ? standard_ssl_port : port;
}

// The site's own lines, for the current language or else for all.
std::string added_settings(const std::string& extension) {
    const std::string own = file_client(lang_current() + extension);
    std::string text;
    for (const std::string& line : lines_of(lib_exists(own) ? own : file_client("client" + extension)))
        text += line + "\n";
    return text;
}

std::string default_settings() {
    int background = 0;
    if (ini_true(setting::client_background_image_on))
        background = ini_true(setting::client_background_image_off_low_color) ? 2 : 1;
    return str_format("language %s\ndefault_ssl_port %d\ndefault_use_ssl %d\ndefault_background_image %d %s\n"
                      "default_background_adjust %s\ndefault_user_data_in_profile_directory %d\n"
                      "default_set_windows_user_name %d\n",
                      lang_current().c_str(), client_ssl_port(), ini_true(setting::win_default_use_ssl), background,
                      ini_get(setting::client_background_image).c_str(),
                      ini_get(setting::client_background_image_adjust).c_str(),
                      ini_true(setting::client_data_in_user_directory),
                      ini_true(setting::client_use_windows_login_name)) +
           added_settings(".ini");
}

std::string brand_settings() {
    return "program_name " + kalto_program_name() + "\n" +
           (ini_true(setting::client_no_server_change) ? "no_server_change true\n" : "");
}

std::string login_settings(const preset& given) {
    std::string text = "host_port " +
                       (ini_def(setting::win_host_port) ? ini_get(setting::win_host_port)
                                                        : kalto_domain() + " " + std::to_string(client_port())) +
                       "\n";
    if (!given.user.empty()) text += "default_user " + given.user + "\n";
    if (!given.password.empty()) text += "default_pass " + given.password + "\n";
    return text + added_settings(".ini1");
}

std::optional<std::string> phrases_without_comments() {
    const std::optional<std::string> all = lib_file_read(lang_current_cl_file());
    if (!all) return std::nullopt;
    std::string kept;
    for (std::string_view rest = *all; !rest.empty();) {
        const std::string_view line = rest.substr(0, lib_first_pos_in(rest, "\n") + 1);
        if (!line.starts_with('#')) kept += line;
        rest.remove_prefix(line.size());
    }
    return kept;
}

zip_sources language_files(const preset& given) {
    zip_sources files{
        {.name = "config.ini", .bytes = default_settings()},
        {.name = "config0.ini", .bytes = brand_settings()},
        {.name = "config1.ini", .bytes = login_settings(given)},
        {.name = "languages.list", .bytes = str_join(lang_language_list(), "\r\n") + "\r\n"},
    };
    if (const auto phrases = phrases_without_comments())
        files.push_back({.name = lang_current() + ".dat", .bytes = phrases});
    add_if_present(files, "im.exe", file_root("im.exe"));
    const std::string trusted = "trusted_server_certificates.pem";
    add_if_present(files, trusted,
                   lib_exists(file_client(trusted)) ? file_client(trusted) : chan_server_certificate_name());
    add_if_present(files, "license.txt", lang_current_cl_license_file());
    add_listed(files, lang_current());
    return files;
}

// ---- The builds

std::string base_archive() {
    return file_client(winclient_stem() + ".tmp");
}

bool winclient_create_base() {
    const std::string package = file_client(winclient_stem() + ".zip"), base = base_archive();
    imsg("Creating %s from %s\n", base.c_str(), package.c_str());
    zip_sources files;
    add_listed(files);
    for (const std::string& name : resource_names()) add_if_present(files, name, file_client(name));
    if (files.size() > max_base_files) {
        emsg("Too many zip files to add to client");
        files.resize(max_base_files);
    }
    if (!lib_file_copy(package, base) || zip_add(base, files) != zip_result::ok) {
        emsg("failed to create client base zip file (%s from %s)\n", base.c_str(), package.c_str());
        mem_remove(base);
        return false;
    }
    imsg("created base zip file\n");
    return true;
}

std::string setup_command(const preset& given) {
    std::string command = ".\\Parlevo.exe -setup";
    const std::string& path = given.install_path;
    if (path.empty()) return command;
    // Windows takes backslashes before a quote for escapes, unless they are doubled.
    const size_t last_backslashes = path.size() - str_trim_right(path, "\\").size();
    return command + " \"" + path + std::string(last_backslashes, '\\') + "\"" +
           (given.stop_after_install ? " -stop" : "");
}

sfx_options extractor_options(const preset& given) {
    sfx_options options{.folder = "parlevo", .name = kalto_program_name(), .exec = setup_command(given)};
    const std::string stub = file_client("client_header.dat"), icon = file_client("Installer.ico");
    options.stub = lib_file_read(stub);
    if (!options.stub) dmsg("Failed to read client header (%s)\n", stub.c_str());
    if (!lib_exists(icon)) return options;
    options.icon = lib_file_read(icon);
    if (!options.icon) {
        emsg("Failed to read client installer icon (%s)\n", icon.c_str());
    } else if (options.icon->size() != sfx_icon_bytes) {
        emsg("Client installer icon must be a 32x32 256 color 2238 byte icon\n");
        options.icon.reset();
    }
    return options;
}

// In the current language.
bool winclient_create3(const std::string& program, const preset& given) {
    pmsg("Creating client download for %s...\n", lang_current().c_str());
    dmsg("exe-name=[%s]\n", program.c_str());
    const std::string archive = file_client(working_archive);
    const bool built = lib_file_copy(base_archive(), archive) &&
                       zip_add(archive, language_files(given)) == zip_result::ok &&
                       zip_make_sfx2(program, archive, extractor_options(given));
    mem_remove(archive);
    if (built)
        imsg("Created [%s] OK\n", program.c_str());
    else
        wmsg("Failed to create client self-extracting file [%s]\n", program.c_str());
    return built;
}

// A reload has removed the heartbeat, and is not judged.
void show_life() {
    if (lib_exists(file_root(control_file::heartbeat))) lib_crash_on_hang_enabled(1);
}

// ---- For one request

// Anybody can write a link to us, and its values end up in lines that the visitor's machine obeys.
std::string first_line(std::string_view text, std::string_view further_end) {
    const auto control = std::ranges::find_if(text, [](unsigned char c) { return c < ' ' || c == 0x7f; });
    return std::string(text.substr(0, std::min<size_t>(control - text.begin(), text.find(further_end))));
}

std::optional<std::string> create_one_off(const preset& asked) {
    const preset given{first_line(asked.user, ".."), first_line(asked.password, ".."),
                       first_line(asked.install_path, "\""), asked.stop_after_install};
    if (!ini_true(setting::use_windows_client) || !lib_exists(base_archive())) return std::nullopt;
    if (!given.user.empty() && (given.user.size() > max_user_bytes || !outside_name_ok(given.user)))
        return std::nullopt;
    const std::string whose = given.user.empty() ? "" : "_" + lang_current() + "_" + given.user;
    const std::string program = file_client(one_off_prefix + winclient_stem() + whose + ".exe");
    return winclient_create3(program, given) ? std::optional(program) : std::nullopt;
}

}  // namespace

bool winclient_create() {
    if (!ini_true(setting::use_windows_client)) return false;
    if (winclient_latest_version() <= 0) return true;
    if (!winclient_create_base()) return false;
    lang_for_each([](int) {
        show_life();
        winclient_create3(file_client(winclient_exe_name(lang_current())), {});
    });
    winclient_scan();
    return true;
}

std::optional<std::string> winclient_create_for_user(std::string_view user, std::string_view password) {
    return create_one_off({std::string(user), std::string(password)});
}

std::optional<std::string> winclient_create_silent_install(std::string_view user, std::string_view password,
                                                           std::string_view install_path, bool stop_after_install) {
    return create_one_off({std::string(user), std::string(password), std::string(install_path), stop_after_install});
}

bool winclient_is_resting() {
    return lib_milli_time() < rest_until_ms;
}

void winclient_count_work(int64_t start_ms) {
    const int64_t spent_ms = lib_milli_time() - start_ms + 1;
    rest_until_ms = std::max(rest_until_ms, start_ms - one_off_saving_ms) + spent_ms * one_off_time_share;
}

void winclient_remove_leftovers() {
    if (!lib_is_dir(file_client(""))) return;
    for (const std::string& pattern : {std::string(one_off_prefix) + "Parlevo*", std::string(working_archive)})
        for (const std::string& path : wild_find(file_client(pattern)).names) mem_remove(path);
}

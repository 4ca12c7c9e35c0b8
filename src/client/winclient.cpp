#include "client/winclient.h"

#include <algorithm>

#include "base/dir.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/vars.h"
#include "web/lang.h"

namespace {

constexpr std::string_view product = "Parlevo";
constexpr size_t max_packages = 490;
constexpr size_t max_name_bytes = 100;
constexpr int modem_bytes_per_s = 7000;

int version_number = 0;
text_map<int64_t> download_bytes;  // by language; 0 when its file is missing

int newest_package_version() {
    if (!lib_is_dir(file_client(""))) return 0;
    int newest = 0;
    for (const std::string& path : wild_find(file_client(kalto_win_program_package_names()), max_packages).names) {
        dmsg("Found [%s]\n", path.c_str());
        const std::string_view name = lib_file_name(path);
        if (str_contains(name, "svr") || str_contains(name, "cgi")) continue;  // packages of the server
        dmsg("Found2 [%s]\n", path.c_str());
        newest = std::max(newest, winclient_filename_to_version(name));
    }
    return newest;
}

}  // namespace

void winclient_scan() {
    winclient_free();
    version_number = newest_package_version();
    if (version_number == 0) return;
    for (const std::string& language : lang_language_list()) {
        const std::string path = file_client(winclient_exe_name(language));
        download_bytes[language] = lib_disk_file_size(path);
        dmsg("got [%s],%d\n", path.c_str(), int(download_bytes[language]));
    }
}

bool winclient_newversion_check() {
    winclient_remove_leftovers();
    winclient_scan();
    const int recorded = vars.client_version;
    if (version_number == recorded) return false;

    const bool is_news = version_number > recorded && recorded > 0;
    if (is_news) {
        pmsg("We have detected a new version on the win-client (%s)\n", lib_int_to_version(version_number).c_str());
        vars.new_client_time = time_now();
    } else if (version_number < recorded) {
        pmsg("We can't find our old version of the win-client (%s) - using %s instead\n",
             lib_int_to_version(recorded).c_str(), lib_int_to_version(version_number).c_str());
    }
    vars.client_version = version_number;
    vars_save();
    return is_news;
}

bool winclient_is_unbuilt() {
    return ini_true(setting::use_windows_client) &&
           std::ranges::any_of(download_bytes, [](const auto& download) { return download.second == 0; });
}

void winclient_free() {
    version_number = 0;
    download_bytes.clear();
}

int winclient_latest_version() {
    return version_number;
}

std::string winclient_latest_short_name2() {
    if (winclient_size() == 0) return "";
    return kalto_win_program_base_file_name() + winclient_exe_name(lang_current()).substr(product.size());
}

int64_t winclient_size() {
    const auto found = download_bytes.find(lang_current());
    return found == download_bytes.end() ? 0 : found->second;
}

std::string winclient_download_time() {
    return lib_time_approx2(winclient_size() / modem_bytes_per_s);
}

int winclient_filename_to_version(std::string_view path) {
    std::string_view name = lib_file_name(path);
    while (!name.empty() && ascii_isalpha(name.front())) name.remove_prefix(1);
    for (const char* extension : {".zip", ".ZIP", ".exe", ".EXE"}) {
        const size_t length = name.find(extension);
        if (length == name.npos) continue;
        return length < 3 ? 0 : lib_version_to_int(std::string(name.substr(0, length)).insert(length - 2, "."));
    }
    return 0;
}

std::string winclient_stem() {
    return std::string(product) + lib_int_to_version2(version_number, false);
}

std::string winclient_exe_name(std::string_view language) {
    return winclient_stem() + "_" + std::string(language) + ".exe";
}

std::optional<std::string> winclient_match(std::string_view name) {
    if (name.size() > max_name_bytes || str_contains(name, "..") || !name.ends_with(".exe") ||
        !name.starts_with(product))
        return std::nullopt;
    tmsg("real_name=[%s]\n", file_client(name).c_str());
    if (lib_is_file(file_client(name))) return std::string(name);

    const text_halves parts = str_cut(name, '_');
    const std::optional<std::string> language = parts.found ? lang_match(parts.after) : std::nullopt;
    if (!language) return std::nullopt;
    tmsg("lang_match=[%s]\n", language->c_str());
    const std::string completed = std::string(parts.before) + "_" + *language + ".exe";
    tmsg("real_name2=[%s]\n", file_client(completed).c_str());
    return lib_is_file(file_client(completed)) ? std::optional(completed) : std::nullopt;
}

std::string winclient_name_translate(std::string_view name) {
    const std::string base = kalto_win_program_base_file_name();
    return name.starts_with(base) ? std::string(product).append(name.substr(base.size())) : "";
}

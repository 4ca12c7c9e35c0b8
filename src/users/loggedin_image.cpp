// u_login.dat: what is kept of a session beyond its entry (docs/formats.md).
#include <cstdio>
#include <cstring>

#include "base/bytes.h"
#include "base/dlib.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/kalto_alert.h"
#include "users/loggedin.h"

namespace {

constexpr size_t image_bytes = 676;
constexpr uint32_t image_marker = 100;  // at offset 0

// Calls number(offset, field) and text(offset, most bytes, field) for all that is stored. The rest is zero.
template <typename Entry, typename Number, typename Text>
void for_each_field(Entry& entry, Number number, Text text) {
    number(16, entry.token);
    number(20, entry.hid);
    number(24, entry.uid);
    number(28, entry.cookie_token_high);
    number(32, entry.cookie_shown);
    number(68, entry.last_contact);
    number(72, entry.qmenu_reload);
    number(76, entry.friends_reload);
    number(80, entry.cookie_token);
    number(84, entry.last_written);
    number(92, entry.client_version);
    text(104, 23, entry.forwarded_for);
    number(132, entry.client_ip);
    number(152, entry.listen_port);
    text(156, 29, entry.listen_address);
    number(188, entry.listen_token);
    number(192, entry.repeat_login);
    number(200, entry.login_state);
    number(204, entry.hide_menu);
    number(208, entry.listen_ssl);
    text(212, 199, entry.after_logout_page);
    number(412, entry.ssl);
    number(416, entry.new_window);
    text(420, 49, entry.override_dot_top);
    text(470, 49, entry.override_main_name);
    text(520, 149, entry.override_check_main_window);
}

std::string encode(const loggedin_entry& entry) {
    std::string image(image_bytes, '\0');
    put_be32(image.data(), image_marker);
    for_each_field(
        entry, [&](size_t at, auto number) { put_be32(&image[at], static_cast<uint32_t>(number)); },
        [&](size_t at, size_t most, const std::string& text) { utf8_cut(text, most).copy(&image[at], most); });
    return image;
}

void decode(const std::string& image, loggedin_entry& entry) {
    for_each_field(
        entry, [&]<typename Number>(size_t at, Number& number) { number = static_cast<Number>(get_be32(&image[at])); },
        [&](size_t at, size_t most, std::string& text) { text.assign(&image[at], strnlen(&image[at], most)); });
}

}  // namespace

bool loggedin_write(loggedin_entry& entry) {
    entry.last_contact = entry.last_written = time_now();
    const std::string path = file_loggedin(entry.uid);
    lib_mkdir(path);
    return kalto_disk_takes_file(path, image_bytes) && file_replace(path, encode(entry), {.mode = 0600});
}

std::unique_ptr<loggedin_entry> loggedin_read(int uid, int token) {
    const std::string path = file_loggedin(uid);
    const disk_file file(path, open_for::reading);
    const std::optional<std::string> image = file ? file.read_at(0, image_bytes) : std::nullopt;
    if (!image || get_be32(image->data()) != image_marker) return nullptr;

    auto entry = std::make_unique<loggedin_entry>();
    decode(*image, *entry);
    if (entry->token != token || entry->hid != host_id() || entry->uid != uid) return nullptr;
    if (entry->last_contact < time_now() - ini_get_time(setting::relogin_expire)) {
        std::remove(path.c_str());
        return nullptr;
    }
    if (entry->listen_port > 0) entry->listen_port = listen_restarted;
    return entry;
}

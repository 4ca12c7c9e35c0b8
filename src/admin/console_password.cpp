/*
 * Decides whether a user name and password open the console, by a stored line that is kept in
 * memory and read from disk again at each check of credentials. The mail server's administrator
 * file counts only while no console password is known. Loading, saving and clearing share one
 * string, and its being empty means that none is known, so a file that can't be read must leave it
 * filled.
 */
#include "admin/console_password.h"

#include "account/auto_login.h"
#include "admin/install_control.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe_file.h"
#include "core/ini.h"
#include "core/tollmere.h"
#include "users/digest.h"
#include "users/user_table.h"

namespace {

constexpr std::string_view hash_method = "$6$";
constexpr std::string_view no_password_fits = hash_method;  // no hash is as short
constexpr int salt_length = 16;
constexpr std::string_view scrambling_key = "parlo";  // of the older form of the file, which is only read
constexpr size_t tollmere_line_max = 100;
constexpr size_t tollmere_scheme_length = 6;  // "{SSHA}"

std::string admin_password;  // the line of admin.dat; empty when none is known

std::string first_line(const std::string& path) {
    line_reader lines(path);
    return std::string(lib_chop_eol(lines.next().value_or("")));
}

// The stored hash carries its method and salt, so crypt, given it as the setting, returns the same
// text for the right password.
bool hash_fits(const std::string& password, const std::string& hash) {
    return secret_equal(lib_crypt(password, hash), hash);
}

bool password_fits(const std::string& password) {
    if (str_contains(password, std::string_view("\0", 1))) return false;  // crypt would see only what is before it
    if (admin_password.starts_with(hash_method)) return hash_fits(password, admin_password);
    // A line without the prefix is taken as the older form, which is decrypted and compared as
    // plain text.
    return secret_equal(password, decrypt_pass(admin_password, scrambling_key));
}

std::string tollmere_admin_file() {
    const std::string home = tollmere_path();
    return home.empty() ? "" : home + "/admin.dat";
}

}  // namespace

// The option -set_admin comes before the settings are loaded.
std::string admin_password_file() {
    return ini_def(setting::path) ? file_root("admin.dat") : install_get_old_dest().value_or(".") + "/admin.dat";
}

void cmd_web_admin_load_password() {
    line_reader lines(admin_password_file());
    const std::string line(lib_chop_eol(lines.next().value_or("")));
    // This comes first because a failed read may give no line either, and would then pass for an
    // empty file and keep the known password.
    if (lines.failed())
        admin_password = no_password_fits;
    else if (!line.empty())
        admin_password = line;
}

bool console_has_password() {
    if (admin_password.empty()) cmd_web_admin_load_password();
    return !admin_password.empty();
}

bool cmd_admin_save_password(const std::string& password) {
    if (password.empty() || password.size() > console_max_password) return false;
    const std::string hash = lib_crypt(password, std::string(hash_method) + lib_pass_new2(salt_length));
    // Without the prefix the line would later be read as the older form, so such a result is
    // refused before the file is touched.
    if (!hash.starts_with(hash_method)) return false;
    if (!file_replace(admin_password_file(), hash + "\n", {.mode = 0600, .sync = true, .for_directory_owner = true}))
        return false;
    // Set only once the file is replaced, so after a failure memory and disk still agree on the
    // old password.
    admin_password = hash;
    return true;
}

void cmd_web_admin_free() {
    admin_password.clear();
}

bool tollmere_admin_exists() {
    const std::string file = tollmere_admin_file();
    return !file.empty() && lib_exists(file);
}

bool tollmere_admin_check(std::string_view user, const std::string& password) {
    if (!tollmere_admin_exists()) return false;
    // A line "root:{SSHA}abcd" gives the user "root" and the hash "{SSHA}abcd"; further fields are
    // ignored.
    const std::vector<std::string> fields =
        str_fields(first_line(tollmere_admin_file()).substr(0, tollmere_line_max), ':');
    if (fields.size() < 2 || fields[0].empty() || fields[1].empty()) return false;
    if (user != fields[0]) {
        imsg("Wrong admin user (%.100s) (%.100s)\n", outside_header_value(user).c_str(), fields[0].c_str());
        return false;
    }
    const std::string& hash = fields[1];
    if (hash_fits(password, hash)) return true;
    // It was no crypt hash that fits, so the scheme's six characters come off, "{SSHA}abcd"
    // leaving "abcd". The digest is made anew from the password and that rest, which also supplies
    // the salt.
    if (hash.size() <= tollmere_scheme_length) return false;
    const std::string_view digest = std::string_view(hash).substr(tollmere_scheme_length);
    const std::optional<std::string> given = raw_create_ssha(password, digest);
    return given && secret_equal(*given, digest);
}

bool console_is_unclaimed() {
    return users_num_total_local() == 0 && !console_has_password() && !tollmere_admin_exists();
}

bool console_credentials_fit(std::string_view user, const std::string& password) {
    cmd_web_admin_load_password();
    if (admin_password.empty()) return tollmere_admin_check(user, password);
    return user == console_user && password_fits(password);
}

#include "base/outside.h"

#include <algorithm>

#include "base/lib_text.h"

namespace {

constexpr std::string_view line_ends = "\r\n";

std::string login_cookie;

bool is_control(char c) {
    return static_cast<unsigned char>(c) < ' ' || c == '\x7f';
}

// A piece of a text, by positions; empty when there is nothing to hide.
struct stretch {
    size_t begin = 0, end = 0;
};

stretch rest_of_line(std::string_view text, size_t begin) {
    return {begin, std::min(text.find_first_of(line_ends, begin), text.size())};
}

// `before` ends where the name does.
std::string_view name_at_end(std::string_view before) {
    size_t begin = before.size();
    while (begin > 0 && (ascii_isalnum(before[begin - 1]) || before[begin - 1] == '_' || before[begin - 1] == '-'))
        begin--;
    return before.substr(begin);
}

bool is_secret(std::string_view name) {
    return secret_field_name(name) || name == "tok" || name.starts_with("TOKEN_");
}

// In a multipart form:  form-data; name="password" CR LF CR LF value CR LF --boundary
stretch multipart_value(std::string_view text, size_t name_begin) {
    std::string_view name = str_until(text.substr(name_begin), "\"\r\n");
    size_t head_end = is_secret(name) ? text.find("\r\n\r\n", name_begin) : text.npos;
    if (head_end == text.npos) return {};
    return rest_of_line(text, head_end + 4);
}

// Fields of a form are parted by "&". One that stands after a blank is a cookie or prose, where "&" means nothing.
stretch field_value(std::string_view text, size_t equals) {
    std::string_view before = text.substr(0, equals);
    if (before.ends_with("; name") && text.substr(equals).starts_with("=\"")) return multipart_value(text, equals + 2);
    if (before.ends_with("name=\"tok\" value")) return rest_of_line(text, equals + 1);

    const bool is_login_cookie = !login_cookie.empty() && before.ends_with(login_cookie);
    const std::string_view name = is_login_cookie ? std::string_view(login_cookie) : name_at_end(before);
    if (!is_login_cookie && !is_secret(name)) return {};
    before.remove_suffix(name.size());
    if (!before.ends_with(' ')) return {equals + 1, std::min(text.find_first_of("&\r\n", equals), text.size())};
    size_t end = equals + 1;
    while (end < text.size() && text[end] != '\r' && text[end] != '\n' && !text.substr(end).starts_with("; ")) end++;
    return {equals + 1, end};
}

// The link to a user's own download: /files/u_<user>/<password, scrambled with his name>/<file>
stretch download_password(std::string_view text, size_t path_begin) {
    const std::string_view path = str_until(text.substr(path_begin), " ?\r\n");
    const size_t user_end = path.find('/', sizeof "/files/"), password_end = path.rfind('/');
    if (user_end == path.npos || password_end == user_end) return {};
    return {path_begin + user_end + 1, path_begin + password_end};
}

// The commands and headers whose arguments are credentials, and the lines in which a desktop client gets those of its
// user's accounts on other networks.
bool ends_with_login_word(std::string_view before) {
    if (before.empty()) return false;
    switch (ascii_lower(before.back())) {
    case 'd': return before.ends_with("\npref_icq_password");
    case 's':
        return before.ends_with("PASS") || lib_stri_ends_with(before, "authinfo pass") || before.ends_with("\nprefs") ||
               before.ends_with("\npref_jabber_gateways");
    case 'k': return before.ends_with("\ntok");  // in the desktop client's login data
    case 'n': return lib_stri_ends_with(before, "auth plain") || lib_stri_ends_with(before, "authorization");
    default: return false;
    }
}

// The secret that the character at this position announces, if it does.
stretch secret_after(std::string_view text, size_t at) {
    if (text[at] == '=') return field_value(text, at);
    if (text.substr(at).starts_with(" /files/u_")) return download_password(text, at + 1);
    if (!ends_with_login_word(text.substr(0, at))) return {};
    bool is_header = lib_stri_ends_with(text.substr(0, at), "authorization");
    return is_header == (text[at] == ':') ? rest_of_line(text, at + 1) : stretch{};
}

}  // namespace

std::string outside_header_value(std::string_view value) {
    std::string clean(value);
    std::ranges::replace_if(
        clean, [](char c) { return is_control(c) && c != '\t'; }, ' ');
    return clean;
}

bool outside_path_ok(std::string_view name) {
    return !name.starts_with('/') && !str_contains(name, "..") &&
           std::ranges::none_of(name, [](char c) { return c == '\\' || is_control(c); });
}

bool outside_name_ok(std::string_view name) {
    return !name.empty() && name != "." && !str_contains(name, "/") && outside_path_ok(name);
}

bool secret_equal(std::string_view given, std::string_view secret) {
    volatile bool differs = given.size() != secret.size();
    for (size_t i = 0; i < given.size() && i < secret.size(); i++) differs = differs | (given[i] != secret[i]);
    return !differs;
}

bool secret_field_name(std::string_view name) {
    if (name.starts_with("c_value_") || (name.size() > 2 && name.starts_with("p_") && ascii_isdigit(name[2])))
        return true;
    for (size_t i = 0; i + 3 <= name.size(); i++) {
        if (ascii_lower(name[i]) != 'p') continue;
        if (lib_stri_begins_with(name.substr(i), "pass") || lib_stri_begins_with(name.substr(i), "pwd")) return true;
    }
    return false;
}

// Every log line passes here, so it is one pass that looks closer only at "=", ":" and the blank.
bool secret_mask(std::span<char> text) {
    std::string_view view(text.data(), text.size());
    bool masked = false;
    for (size_t at = 0; at < view.size(); at++) {
        if (view[at] != '=' && view[at] != ':' && view[at] != ' ') continue;
        stretch secret = secret_after(view, at);
        if (secret.begin == secret.end) continue;
        std::fill(text.begin() + secret.begin, text.begin() + secret.end, '*');
        masked = true;
        at = secret.end - 1;
    }
    return masked;
}

std::string secret_masked(std::string text) {
    secret_mask(text);
    return text;
}

void secret_set_login_cookie(std::string_view name) {
    login_cookie = name;
}

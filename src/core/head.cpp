// Parsing a request head.
#include "core/head.h"

#include <algorithm>
#include <charconv>

#include "base/lib_text.h"

namespace {

constexpr size_t longest_line = 4999;
constexpr size_t longest_cookies = 16'383;  // those of all that runs on the host, and of the domains above it
constexpr size_t longest_path = 199;
constexpr size_t longest_content_type = 199;
constexpr size_t longest_host_name = 99;
constexpr size_t longest_forwarded_for = 23;

void set_length(head& h, std::string_view value) {
    const int length = std::max(str_to_int(value), 0);
    h.unclear_length |= h.chunked || str_contains(value, ",") || (h.has_length && length != h.content_length);
    h.content_length = length;
    h.has_length = true;
}

void set_encoding(head& h, std::string_view value) {
    h.unclear_length |= h.chunked || h.has_length || !equal_nocase(str_trim(value), "chunked");
    h.chunked = true;
}

// A blank before the colon makes it another name for some, and not for others.
void set_unclear(head& h, std::string_view) {
    h.unclear_length = true;
}

// The desktop client's short form of "Content-Length" and "Connection: keep-alive" together.
void set_compact_length(head& h, std::string_view value) {
    if (h.header_count != 1) return;
    set_length(h, value);
    h.keep_alive = true;
}

void set_connection(head& h, std::string_view value) {
    if (strstri(value, "keep-alive")) h.keep_alive = true;
}

void set_through_proxy(head& h, std::string_view) {
    h.through_proxy = true;
    if (h.forwarded_for.empty()) h.forwarded_for = "unknown";
}

// Some proxies write "10.0.0.1:50123" or "[2001:db8::1]:50123", with another port for each connection.
std::string_view without_port(std::string_view address) {
    if (address.starts_with('[')) return str_until(address.substr(1), "]");
    return std::ranges::count(address, ':') == 1 ? str_until(address, ":") : address;
}

// Each proxy writes the address that called it behind what it was given, which the visitor may have made up.
void set_forwarded_for(head& h, std::string_view value) {
    const std::string_view nearest = without_port(str_trim(value.substr(value.rfind(',') + 1)));
    h.forwarded_for = nearest.substr(0, longest_forwarded_for);
    set_through_proxy(h, "");
}

void set_host(head& h, std::string_view value) {
    text_halves host = str_cut(value, ':');
    h.host_name = host.before.substr(0, longest_host_name);
    h.host_port = str_to_int(host.after);
}

void set_head_only(head& h, std::string_view target) {
    h.head_only = true;
    ref_set(h, target);
}

void set_post(head& h, std::string_view target) {
    h.post = true;
    ref_set(h, target);
}

struct head_field {
    std::string_view name;
    void (*set)(head&, std::string_view value);
};

constexpr head_field head_fields[] = {
    {"get", ref_set},
    {"head", set_head_only},
    {"post", set_post},
    {"authorization:", [](head& h, std::string_view value) { h.authorization = value; }},
    {"cl:", set_compact_length},
    {"connection:", set_connection},
    {"content-length:", set_length},
    {"content-length", set_unclear},
    {"content-type:", [](head& h, std::string_view value) { h.content_type = value.substr(0, longest_content_type); }},
    {"cookie:", [](head& h, std::string_view value) { h.cookie = value; }},
    {"forwarded:", set_through_proxy},
    {"host:", set_host},
    {"origin:", [](head& h, std::string_view value) { h.origin = value; }},
    {"pragma:", [](head& h, std::string_view value) { h.no_cache |= equal_nocase(value, "no-cache"); }},
    {"proxy-connection:", set_connection},
    {"referer:", [](head& h, std::string_view value) { h.referer = value; }},
    {"sec-fetch-site:", [](head& h, std::string_view value) { h.fetch_site = value; }},
    {"transfer-encoding:", set_encoding},
    {"transfer-encoding", set_unclear},
    {"user-agent:", head_user_agent},
    {"via:", set_through_proxy},
    {"x-forwarded-for:", set_forwarded_for},
};

// Unlike in a form, "+" is itself; so is a "%" without two hexadecimal digits.
std::string percent_decoded(std::string_view text) {
    std::string decoded;
    for (size_t i = 0; i < text.size(); i++) {
        const char* digits = text.data() + i + 1;
        unsigned char byte = 0;
        bool escaped =
            text[i] == '%' && i + 2 < text.size() && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2;
        decoded += escaped ? static_cast<char>(byte) : text[i];
        if (escaped) i += 2;
    }
    return decoded;
}

size_t longest(std::string_view line) {
    return lib_stri_begins_with(line, "cookie:") ? longest_cookies : longest_line;
}

}  // namespace

head head_parse(std::string_view text) {
    head h;
    std::string field;  // a header may go on in lines that begin with white space
    for (text_piece line; (line = get_line(text)) && !line->empty();) {
        if (line->front() != ' ' && line->front() != '\t') {
            head_line(h, field);
            field.clear();
        }
        field += line->substr(0, std::min(line->find('\0'), longest(field.empty() ? *line : field) - field.size()));
    }
    head_line(h, field);
    return h;
}

void head_line(head& h, std::string_view line) {
    size_t end = line.find_first_of(" :");
    if (end == line.npos) return;
    std::string_view name = line.substr(0, line[end] == ':' ? end + 1 : end);
    std::string_view value = str_trim_left(line.substr(end + 1), " \t");
    for (const head_field& field : head_fields)
        if (equal_nocase(name, field.name)) field.set(h, value);
    h.header_count++;
}

void ref_set(head& h, std::string_view target) {
    text_halves halves = str_cut(str_until(target, " "), '?');
    h.query = halves.after;

    // Every test is made on the decoded text, which is the one that names a file.
    const bool has_password = halves.before.starts_with("/files/u_");
    std::string path = has_password ? std::string(halves.before) : percent_decoded(halves.before);
    if (size_t program = path.find(".exe/"); program != path.npos) path.resize(program + 4);
    bool has_control = std::ranges::any_of(path, [](unsigned char byte) { return byte < ' '; });
    if (has_control || str_contains(path, "..")) path.clear();
    h.path = std::string_view(path).substr(path.starts_with('/') ? 1 : 0, longest_path);
}

// The query, URL-encoded bodies and cookies. Multipart bodies are form_mime.cpp's.
#include "web/form.h"

#include <set>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "core/chan.h"
#include "core/kalto.h"
#include "web/tpl.h"

using namespace std::string_view_literals;

namespace {

constexpr size_t max_quote_bytes = 4999;
constexpr size_t max_shown_bytes = 65536;  // by one page that lists all fields
constexpr std::string_view input_prefix = "tpl_set_";
// A query field whose value takes the place of the whole query.
constexpr std::string_view nested_query = "xsubmitter";

tpl_list query_fields, form_fields;
const std::string no_value;
size_t fields_counted = 0;
form_excess excess = form_excess::none;

const std::string& or_empty(const std::string* value) {
    return value ? *value : no_value;
}

std::string_view until_zero(std::string_view text) {
    return text.substr(0, text.find('\0'));
}

std::string numbered(std::string_view name, std::string_view separator, int n) {
    return std::string(name).append(separator).append(std::to_string(n));
}

void input_var_check(std::string_view name, std::string_view value) {
    if (name.size() <= input_prefix.size() || !lib_stri_begins_with(name, input_prefix)) return;
    const std::string variable(name.substr(input_prefix.size()));
    tmsg("setting input var [%s]=[%s]\n", variable.c_str(), is_pass(name) ? "***" : std::string(value).c_str());
    tpl_set_input(variable, value);
}

void field_set(tpl_list& list, std::string_view name, std::string_view value) {
    name = until_zero(name);
    value = until_zero(value);
    input_var_check(name, value);
    tpl_list_set(list, name, value);
}

// The whole field is decoded before it is split, so an encoded "=" splits it too. The halves are views into `buffer`.
text_halves field_decode(std::string_view encoded, std::string& buffer) {
    buffer = encoded;
    plustospace(buffer);
    unescape_url(buffer);
    return str_cut(buffer, '=');
}

// Sets the fields up to a nested query, and returns that.
std::optional<std::string> query_decode_fields(std::string_view query) {
    // A password in a nested query is encoded, which would get it past the log's masking.
    if (log_debug()) dmsg("query_decode(%s)\n", std::string(query.substr(0, query.find(nested_query))).c_str());
    std::string buffer;
    while (!query.empty()) {
        const text_halves field = field_decode(getword(query, '&'), buffer);
        if (field.before == nested_query) return std::string(field.after);
        query_set(field.before, field.after);
    }
    return std::nullopt;
}

void form_decode_pairs(std::string_view body) {
    std::string buffer;
    while (!body.empty() && form_count_field()) {
        std::string_view encoded = str_until(body, "&\0"sv);
        if (encoded.empty()) return;
        body.remove_prefix(std::min(encoded.size() + 1, body.size()));
        if (encoded.size() >= form_max_field_bytes) imsg("Too much data in form_decode\n");
        encoded = str_until(encoded.substr(0, form_max_field_bytes + 1), "\r\n");
        if (const text_halves field = field_decode(encoded, buffer); field.found) form_add(field.before, field.after);
    }
    if (log_debug()) dmsg("Got %d form values\n", int(form_n()));
}

void log_fields(const tpl_list& list) {
    if (log_debug()) tpl_list_vars_show(list, [](std::string_view line) { dmsg("%s", std::string(line).c_str()); });
}

void show_rows(const tpl_list& list, std::string_view type, size_t& bytes_left) {
    const auto shown = [&](std::string_view text) {
        text = utf8_cut(text, bytes_left);
        bytes_left -= text.size();
        return text;
    };
    for (const tpl_entry* field : tpl_list_scan(list)) {
        if (bytes_left == 0) return;
        tpl_set("type", type);
        tpl_set("name", shown(field->name));
        tpl_set("value", shown(is_pass(field->name) ? "***"sv : field->value));
        tpl_show_cb();
    }
}

}  // namespace

// ---- Reading fields

const std::string* form_find2(std::string_view name) {
    const std::string* value = tpl_list_get(form_fields, name);
    return value ? value : tpl_list_get(query_fields, name);
}

const std::string& form_find(std::string_view name) {
    return or_empty(form_find2(name));
}

const std::string* query_find2(std::string_view name) {
    return tpl_list_get(query_fields, name);
}

const std::string& query_find(std::string_view name) {
    return or_empty(query_find2(name));
}

int form_find_int(std::string_view name) {
    return str_to_int(form_find(name));
}

bool form_def(std::string_view name) {
    return !form_find(name).empty();
}

bool form_value_specified(std::string_view name) {
    return form_find2(name) != nullptr;
}

bool form_true(std::string_view name) {
    return strstri(form_find(name), "on").has_value();
}

bool form_ticked(std::string_view name) {
    const std::string& value = form_find(name);
    return !value.empty() && value != "0" && !equal_nocase(value, "false");
}

std::vector<int> form_row_numbers() {
    constexpr std::string_view prefix = "c_i_";
    std::set<int> rows;
    const auto take = [&](const tpl_entry& field) {
        if (field.name.starts_with(prefix) && !field.value.empty())
            rows.insert(str_to_int(std::string_view(field.name).substr(prefix.size())));
    };
    tpl_list_each(form_vars(), take);
    tpl_list_each(query_vars(), take);
    return {rows.begin(), rows.end()};
}

const std::string& form_findi(std::string_view name, int n) {
    return form_find(numbered(name, "_", n));
}

bool form_truei(std::string_view name, int n) {
    return form_true(numbered(name, "_", n));
}

const std::string& form_find_i(std::string_view name, int n) {
    return or_empty(tpl_list_get(form_fields, numbered(name, "", n)));
}

size_t form_n() {
    return tpl_list_length(form_fields);
}

size_t query_num() {
    return tpl_list_length(query_fields) + form_n();
}

const tpl_list& form_vars() {
    return form_fields;
}

const tpl_list& query_vars() {
    return query_fields;
}

bool ispressed(std::string_view name) {
    return form_def(name) || form_def(std::string(name) + ".x");
}

bool iseither(std::string_view cmd, std::string_view name) {
    if (cmd != name && !ispressed(name)) return false;
    kalto_set_cmd(name);
    return true;
}

std::string cookie_value(std::string_view cookie_header, std::string_view name) {
    while (const text_piece token = token_next(cookie_header, " ;,\r\n")) {
        const text_halves cookie = str_cut(*token, '=');
        if (cookie.found && equal_nocase(cookie.before, name)) return std::string(until_zero(cookie.after));
    }
    return "";
}

std::string cookie_find(const chan* c, std::string_view name) {
    return c && c->head ? cookie_value(c->head->cookie, name) : "";
}

// ---- Adding and decoding

void form_add(std::string_view name, std::string_view value) {
    field_set(form_fields, name, value);
}

void query_set(std::string_view name, std::string_view value) {
    field_set(query_fields, name, value);
}

void query_decode(std::string_view query) {
    query_clear();
    std::optional<std::string> nested = query_decode_fields(query.substr(0, query_max_bytes));
    while (nested) {
        query_clear();
        tpl_clear_input();
        nested = query_decode_fields(*nested);
    }
    if (log_debug()) dmsg("Got %d query values\n", int(tpl_list_length(query_fields)));
}

void form_decode_body(std::string_view content_type, std::string_view body) {
    form_clear();
    if (str_contains(content_type, "multipart/form-data"))
        form_decode_mime(content_type, body);
    else
        form_decode_pairs(body);
}

void form_decode(const chan& c) {
    if (c.head)
        form_decode_body(c.head->content_type, c.body);
    else
        form_clear();
}

form_excess form_found_excess() {
    return excess;
}

bool form_count_field() {
    if (++fields_counted > form_max_fields) form_note_excess(form_excess::fields);
    return excess == form_excess::none;
}

void form_note_excess(form_excess what) {
    excess = what;
}

void query_clear() {
    tpl_list_clear(query_fields);
}

void form_clear() {
    tpl_list_clear(form_fields);
    fields_counted = 0;
    excess = form_excess::none;
    attach_clear();
}

void form_and_query_clear() {
    form_clear();
    query_clear();
    tpl_clear_input();
}

void query_free() {
    query_fields = {};
}

void form_free() {
    attach_clear();
    form_fields = {};
}

// ---- Listings

void form_show() {
    log_fields(form_fields);
    log_fields(query_fields);
}

void query_show() {
    log_fields(query_fields);
}

void cgi_show() {
    size_t bytes_left = max_shown_bytes;
    show_rows(query_fields, "Query", bytes_left);
    show_rows(form_fields, "Form", bytes_left);
}

// ---- Text routines

void plustospace(std::string& text) {
    for (char& c : text)
        if (c == '+') c = ' ';
}

char x2c(char high, char low) {
    const auto digit = [](char c) { return c <= '@' ? c - '0' : (c & 0xdf) - 'A' + 10; };
    return char(digit(high) * 16 + digit(low));
}

void unescape_url(std::string& text) {
    size_t length = 0;
    for (size_t at = 0; at < text.size(); at++) {
        char byte = text[at];
        if (byte == '%' && at + 2 < text.size()) {
            byte = x2c(text[at + 1], text[at + 2]);
            at += 2;
        }
        // The system would end a file name here, after our checks had seen more of it.
        if (byte == '\0') break;
        text[length++] = byte;
    }
    text.resize(length);
}

std::string c2x(char byte) {
    constexpr const char* digits = "0123456789ABCDEF";
    return {'%', digits[(byte >> 4) & 15], digits[byte & 15]};
}

std::string_view getword(std::string_view& line, char stop) {
    const text_halves halves = str_cut(line, stop);
    line = halves.after;
    return halves.before;
}

std::string makeword(std::string_view& line, char stop) {
    return std::string(getword(line, stop));
}

std::string fmakeword(FILE* file, char stop, int& bytes_left) {
    std::string word;
    while (bytes_left > 0) {
        const int c = fgetc(file);
        if (c == EOF) break;
        bytes_left--;
        if (char(c) == stop) break;
        word += char(c);
    }
    return word;
}

void convert_crlf(std::string& text) {
    text = str_replace(text, "\r\n", "\n");
}

std::string_view get_quote(std::string_view text) {
    const std::string_view value = text.starts_with('"') ? str_until(text.substr(1), "\"") : str_until(text, " ;\n");
    return value.substr(0, max_quote_bytes);
}

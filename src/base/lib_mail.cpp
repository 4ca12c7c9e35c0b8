#include "base/lib_mail.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/escapes.h"
#include "base/lib_lines.h"
#include "base/lib_text.h"
#include "base/safe.h"

namespace {

constexpr size_t longest_file_value = 4999;
constexpr size_t longest_block_value = 300;
constexpr size_t address_test_size = 999;
constexpr size_t longest_attach_name = 4997;
constexpr size_t longest_extension = 20;  // what is longer behind a dot is a part of the name
constexpr escape_table attach_name_escapes = {{'?', "_"}, {'/', "_"}, {'\\', "_"}, {'\0', "_"}};

bool for_each_header_line(const std::string& path, auto visit) {
    mfile file = mem_fopen(path, "r");
    if (!file) return false;
    for (std::optional<std::string> line; (line = fgets_line(file)) && !line->empty();) visit(*line);
    return true;
}

// The next line of a block in memory, without its line end. Nothing at the empty line, or when no whole line is left;
// in the first case `rest` is emptied.
text_piece next_header_line(std::string_view& rest) {
    text_piece line = get_line_lf(rest);
    if (line) line = str_until(*line, "\r");
    if (line != "") return line;
    rest = "";
    return std::nullopt;
}

// The value, when the line is that header.
text_piece block_value(std::string_view line, std::string_view name) {
    if (!lib_stri_begins_with(line, name)) return std::nullopt;
    line.remove_prefix(name.size());
    return line.substr(line.starts_with(' ') || line.starts_with('\t'));
}

std::string_view within_size(std::string_view line, size_t size) {
    return utf8_cut(line, size > 0 ? size - 1 : 0);
}

}  // namespace

std::optional<std::vector<std::string>> lib_get_headers(const std::string& path,
                                                        std::span<const std::string_view> names) {
    std::vector<std::string> values(names.size());
    bool opened = for_each_header_line(path, [&](std::string_view line) {
        for (size_t i = 0; i < names.size(); i++)
            if (lib_stri_begins_with(line, names[i]))
                values[i] = utf8_cut(str_trim_left(line.substr(names[i].size()), " "), longest_file_value);
    });
    if (!opened) return std::nullopt;
    return values;
}

std::optional<mail_headers> get_headers2(const std::string& path) {
    constexpr std::string_view names[] = {
        "from:", "subject:", "message-id:", "date:", "references:", "in-reply-to:", "newsgroups:"};
    std::optional<std::vector<std::string>> found = lib_get_headers(path, names);
    if (!found) return std::nullopt;
    auto value = [&found](int i) { return std::move((*found)[i]); };
    return mail_headers{value(0), value(1), value(2), value(3), value(4), value(5), value(6)};
}

bool lib_for_each_header(const std::string& path,
                         const std::function<void(std::string_view name, std::string_view value)>& visit) {
    return for_each_header_line(path, [&visit](std::string_view line) {
        auto [name, value, found] = str_cut(line, ':');
        if (found) visit(name, value.substr(value.starts_with(' ')));
    });
}

header_values lib_bf_headers(std::string_view block, std::span<const std::string_view> names) {
    for (size_t i = 0; i < names.size(); i++) dmsg("Want %lu %.*s\n", i, int(names[i].size()), names[i].data());
    std::vector<std::string> values(names.size());
    while (text_piece line = next_header_line(block))
        for (size_t i = 0; i < names.size(); i++)
            if (text_piece value = block_value(*line, names[i])) values[i] = utf8_cut(*value, longest_block_value);
    return {std::move(values), block.empty()};
}

std::optional<std::string> get_ahead(std::string_view block, std::string_view name, size_t len) {
    std::string wanted(name);
    if (!str_contains(wanted, ":")) wanted += ':';
    dmsg("Get ahead (%s)\n", wanted.c_str());
    while (text_piece line = next_header_line(block))
        if (text_piece value = block_value(*line, wanted)) return stringwidth(*value, len);
    return std::nullopt;
}

std::string lib_extract_email(std::string_view line) {
    return lib_extract_email_bf(line, text_buffer_size);
}

std::string lib_extract_email_bf(std::string_view line, size_t size) {
    std::string address = lib_extract_email_bf_do(line, size);
    address.resize(lib_first_pos_in(address, "( \t\r\n"));
    return address;
}

std::string lib_extract_email_bf_do(std::string_view line, size_t size) {
    line = within_size(line, size);
    bool quoted = false;
    for (size_t at = 0; at < line.size(); at++) {
        if (line[at] == '"') quoted = !quoted;
        if (line[at] != '<' || quoted) continue;
        text_halves address = str_cut(line.substr(at + 1), '>');
        return std::string(address.found ? address.before : line);
    }
    return std::string(line);
}

std::string lib_extract_email_name(std::string_view line) {
    return lib_extract_email_name_bf(line, text_buffer_size);
}

std::string lib_extract_email_name_bf(std::string_view line, size_t size) {
    std::string_view head = within_size(line, size);
    if (head.starts_with('"'))
        if (text_halves name = str_cut(head.substr(1), '"'); name.found) return std::string(name.before);
    text_halves name = str_cut(head, '<');
    return std::string(name.found ? str_trim_right(name.before) : line);
}

std::string lib_fix_email(std::string_view line) {
    return "<" + lib_extract_email(line) + ">";
}

bool lib_email_compare(std::string_view a, std::string_view b) {
    const std::string fixed_a = lib_fix_email(a), fixed_b = lib_fix_email(b);
    dmsg("lib_email_compare(%.*s,%.*s)(%s,%s)\n", int(a.size()), a.data(), int(b.size()), b.data(), fixed_a.c_str(),
         fixed_b.c_str());
    return fixed_a == fixed_b;
}

std::string lib_format_email(std::string_view name, std::string_view address) {
    return str_without("\"" + lib_remove_quotes(name) + "\" <" + std::string(address) + ">", "\r\n");
}

bool lib_email_valid(std::string_view text) {
    return str_contains(text, "@") && !str_contains(text, " ");
}

bool lib_is_email_address(std::string_view text) {
    return str_contains(str_cut(lib_extract_email_bf(text, address_test_size), '@').after, ".");
}

std::string lib_shorten_file_name(std::string_view name, size_t max_bytes) {
    if (name.size() <= max_bytes) return std::string(name);
    const std::string_view extension = name.substr(std::min(name.rfind('.'), name.size()));
    if (extension.size() > std::min(longest_extension, max_bytes)) return stringwidth(name, max_bytes);
    return stringwidth(name, max_bytes - extension.size()).append(extension);
}

bool lib_is_local_part(std::string_view text) {
    constexpr std::string_view signs = "!#$%&'*+-/=?^_`{|}~.";
    return !text.empty() && !text.starts_with('.') && !text.ends_with('.') && !str_contains(text, "..") &&
           std::ranges::all_of(text, [&](char c) { return ascii_isalnum(c) || signs.find(c) != signs.npos; });
}

std::string lib_tidy_attach_name(std::string_view name) {
    if (name == "." || name == "..") return std::string(name.size(), '_');
    return attach_name_escapes.apply(utf8_cut(name, longest_attach_name));
}

int lib_count_lines(std::string_view text) {
    return int(std::ranges::count(text, '\n')) + (!text.empty() && !text.ends_with('\n'));
}

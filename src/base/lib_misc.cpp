#include "base/lib_misc.h"

#include <crypt.h>
#include <pwd.h>

#include <algorithm>
#include <utility>

#include "base/emsg.h"
#include "base/lang_get.h"
#include "base/lib_text.h"
#include "base/mfile.h"
#include "base/safe.h"

namespace {

constexpr int64_t largest_shown_in_unit = 9999;
constexpr size_t longest_options_list = 4997;

int own_host_id = 0;

bool inside(std::span<const uint8_t> map, int n) {
    return n >= 0 && static_cast<size_t>(n / 8) < map.size();
}

int64_t byte_unit(std::string_view text) {
    const auto holds = [&](std::string_view letters) { return text.find_first_of(letters) != text.npos; };
    return holds("kK") ? 1 << 10 : holds("mM") ? 1 << 20 : holds("gG") ? 1 << 30 : 1;
}

std::span<const std::string> before_empty_entry(std::span<const std::string> list) {
    return {list.begin(), std::ranges::find(list, "")};
}

}  // namespace

int host_id() {
    return own_host_id;
}

void set_host_id(int id) {
    own_host_id = id;
}

bool bmp_isset(std::span<const uint8_t> map, int n) {
    return inside(map, n) && cflag_is_set(map[n / 8], n % 8);
}

void bmp_setval(std::span<uint8_t> map, int n, bool on) {
    if (inside(map, n)) cflag_set_val(map[n / 8], n % 8, on);
}

void bmp_set(std::span<uint8_t> map, int n) {
    bmp_setval(map, n, true);
}

void bmp_clear(std::span<uint8_t> map, int n) {
    bmp_setval(map, n, false);
}

bool lib_int_in_list(int key, std::span<const int> list) {
    return key != 0 && std::ranges::find(list, key) != list.end();
}

void lib_swap(int& a, int& b) {
    std::swap(a, b);
}

uint32_t lib_ip_to_int(std::string_view dotted) {
    uint32_t address = 0;
    while (const auto part = token_next(dotted, ".")) address = address * 256 + str_to_int(*part);
    return address;
}

std::string lib_int_to_ip(uint32_t address) {
    return str_format("%u.%u.%u.%u", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

int lib_version_to_int(std::string_view text) {
    const auto [major, rest, has_dot] = str_cut(text, '.');
    if (rest.size() < 2 || !ascii_isdigit(rest[0]) || !ascii_isalpha(rest[1])) return -1;
    const int64_t version = str_to_int(major) * int64_t{1000} + (rest[0] - '0') * 100 + ascii_lower(rest[1]) - 'a' + 1;
    return std::in_range<int>(version) ? static_cast<int>(version) : -1;
}

std::string lib_int_to_version(int version) {
    return lib_int_to_version2(version, true);
}

std::string lib_int_to_version2(int version, bool with_dot) {
    const int letter = 'a' + std::clamp(version % 100, 1, 26) - 1;
    return str_format("%d%s%d%c", version / 1000, with_dot ? "." : "", version % 1000 / 100, letter);
}

bool lib_is_number(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, ascii_isdigit);
}

std::string lib_comma(int64_t number) {
    std::string text = std::to_string(number);
    const size_t first_digit = number < 0 ? 1 : 0;
    for (size_t end = text.size(); end > first_digit + 3; end -= 3) text.insert(end - 3, ",");
    return text;
}

std::string lib_number(int64_t number) {
    return str_replace(lib_comma(number), ",", lang_get(","));
}

std::string lib_bytes_string(int64_t size) {
    if (size <= largest_shown_in_unit)
        return lib_number(size) + " " + (size == 1 ? lang_get("byte") : lang_get("bytes"));
    if (size / 1024 <= largest_shown_in_unit) return lib_number(size / 1024) + " " + lang_get("KB");
    return lib_number(size / 1024 / 1024) + " " + lang_get("MB");
}

int lib_bytes_parse(std::string_view text) {
    return static_cast<int>(std::min<int64_t>(lib_bytes_parse64(text), INT32_MAX));
}

int64_t lib_bytes_parse64(std::string_view text) {
    std::string digits(text);
    std::erase_if(digits, [](char c) { return !ascii_isdigit(c); });
    const int64_t count = str_to_int64(digits), unit = byte_unit(text);
    return count > INT64_MAX / unit ? INT64_MAX : count * unit;
}

std::string lib_make_options_list(std::span<const std::string> list, int selected, bool comma, bool numbers) {
    std::string options;
    int position = 0;
    for (const std::string& entry : before_empty_entry(list)) {
        const std::string value = numbers ? std::to_string(position) : entry;
        const std::string item = comma
                                     ? (position > 0 ? "," : "") + entry
                                     : str_format("<option %s value=\"%s\">%s</option>\n",
                                                  position == selected ? "selected" : "", value.c_str(), entry.c_str());
        if (options.size() + item.size() <= longest_options_list) options += item;
        position++;
    }
    return options;
}

std::string lib_make_options_list2(std::span<const std::string> list, std::string_view value,
                                   std::string_view fallback) {
    list = before_empty_entry(list);
    const auto last_position_of = [&](std::string_view wanted) {
        return static_cast<int>(list.rend() - std::find(list.rbegin(), list.rend(), wanted)) - 1;
    };
    int selected = last_position_of(value);
    if (selected < 0) selected = std::max(last_position_of(fallback), 0);
    return lib_make_options_list(list, selected, false, false);
}

const char* lib_plural(int64_t count) {
    return count == 1 ? "" : "s";
}

const char* lib_priority_name(int priority) {
    return priority < 0 ? lang_get("Low") : priority > 0 ? lang_get("High") : lang_get("Normal");
}

std::string lib_remove_trailing_chars(std::string_view text, std::string_view characters) {
    return std::string(str_trim_right(text, characters));
}

std::string lib_remove_trailing_spaces(std::string_view text) {
    return lib_remove_trailing_chars(text, " \t");
}

bool lib_file_compare(const std::string& path_a, const std::string& path_b) {
    mfile a = mem_fopen(path_a, "rb"), b = mem_fopen(path_b, "rb");
    if (!a || !b) return false;
    char block_a[16384], block_b[sizeof block_a];
    for (;;) {
        const std::string_view bytes_a(block_a, mem_fread(block_a, 1, sizeof block_a, a));
        const std::string_view bytes_b(block_b, mem_fread(block_b, 1, sizeof block_b, b));
        if (bytes_a != bytes_b) return false;
        if (bytes_a.empty()) return mem_feof(a) && mem_feof(b);  // else a read has failed
    }
}

int lib_unix_uid(const std::string& account) {
    const passwd* entry = getpwnam(account.c_str());
    return entry ? static_cast<int>(entry->pw_uid) : -1;
}

std::string lib_crypt(const std::string& key, const std::string& salt) {
    if (const char* hash = crypt(key.c_str(), salt.c_str())) return hash;
    return salt.starts_with("*0") ? "*1" : "*0";
}

const char* mygetenv() {
    emsg("mygetenv NOT IMPLEMENTED\n");
    return "";
}

// Bodies of the type multipart/form-data: reading them into fields and upload files, and writing them.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/mfile.h"
#include "base/outside.h"
#include "web/content_type.h"
#include "web/form.h"

namespace {

constexpr std::string_view crlf = "\r\n";
constexpr size_t max_header_bytes = 400;
constexpr int max_part_headers = 20;  // the rest counts as its content
constexpr size_t boundary_dashes = 15, boundary_digits = 10, max_boundary_bytes = 179;

// A thousand small files would take longer than their request may. Few are ever asked for, so each waits for that.
constexpr size_t max_waiting_bytes = 65536;

struct upload {
    std::string path;  // "" when it could not be written
    std::optional<std::string> waiting;
};

std::vector<upload> uploads;
std::vector<std::string> extra_attachments;  // stored files that a handler has put in an upload's place

std::string companion(std::string_view field, std::string_view suffix) {
    return std::string(field).append(suffix);
}

// The value after the first occurrence of `key`, which ends in "=".
std::optional<std::string_view> parameter(std::string_view header, std::string_view key) {
    const size_t at = header.find(key);
    if (at == header.npos) return std::nullopt;
    return get_quote(header.substr(at + key.size()));
}

struct delimited {
    std::string_view before;  // with its last line end
    bool is_last;
};

// Takes everything through the next delimiter line off `rest`, which begins a line. Nothing when there is none.
// The delimiter begins with the line feed before it.
std::optional<delimited> take_part(std::string_view& rest, std::string_view delimiter) {
    const std::string_view dash_boundary = delimiter.substr(1);
    for (size_t line = 0;;) {
        if (rest.substr(line).starts_with(dash_boundary)) {
            const std::string_view before = rest.substr(0, line), after = rest.substr(line + dash_boundary.size());
            if (after.starts_with("--\r\n") || after == "--") return delimited{before, true};
            if (after.starts_with(crlf)) {
                rest = after.substr(crlf.size());
                return delimited{before, false};
            }
            if (!form_count_field()) return std::nullopt;  // no file has thousands of lines that begin like this one
        }
        const void* next = memmem(rest.data() + line, rest.size() - line, delimiter.data(), delimiter.size());
        if (!next) return std::nullopt;
        line = static_cast<const char*>(next) + 1 - rest.data();
    }
}

// Takes one header, with its folded lines and its line end, off the part.
std::string_view take_header(std::string_view& part) {
    size_t end = 0;
    do {
        end = std::min(part.find('\n', end), part.size() - 1) + 1;
    } while (end > crlf.size() && end < part.size() && (part[end] == ' ' || part[end] == '\t'));
    const std::string_view header = part.substr(0, end);
    part.remove_prefix(end);
    return header;
}

struct part_head {
    std::string_view field;
    bool is_file = false;
};

// Takes the headers off the part and sets the fields that accompany its own.
part_head take_headers(std::string_view& part) {
    constexpr std::string_view type_header = "content-type: ";
    part_head found;
    for (int n = 0; n < max_part_headers && !part.empty(); n++) {
        const std::string_view header = take_header(part).substr(0, max_header_bytes);
        if (header == crlf) break;
        if (lib_stri_begins_with(header, type_header))
            attach_set_type(found.field, str_until(header.substr(type_header.size()), ";\r\n"));
        if (!strstri(header, "content-disposition:")) continue;
        const auto field = parameter(header, "name=");
        if (!field) continue;
        found.field = str_trim_right(*field, "\r");
        if (const auto file_name = parameter(header, "filename=")) {
            attach_set_name(found.field, str_trim_right(*file_name, "\r"));
            found.is_file = true;
        }
    }
    return found;
}

bool upload_write(const std::string& path, std::string_view data) {
    imsg("fopen %s\n", path.c_str());
    mfile file = mem_fopen(path, "wbm");
    if (file && mem_fputs(data, file) && mem_fclose(file)) return true;
    emsg("Can't store the upload %s: %s\n", path.c_str(), strerror(errno));
    file = {};
    mem_remove(path);
    return false;
}

bool upload_store(std::string_view field, std::string_view data) {
    const std::string path = attach_fname(uploads.size());
    if (data.ends_with(crlf)) data.remove_suffix(crlf.size());
    upload stored{path, {}};
    if (data.size() <= max_waiting_bytes)
        stored.waiting = data;
    else if (!upload_write(path, data))
        return false;
    uploads.push_back(std::move(stored));
    if (!field.empty()) form_add(field, path);
    return true;
}

upload* upload_at(std::string_view path) {
    const size_t n = str_to_int(str_trim_left(lib_file_name(path), "attach"));  // the number in its name
    return n < uploads.size() && path == uploads[n].path ? &uploads[n] : nullptr;
}

void part_decode(std::string_view part) {
    const part_head found = take_headers(part);
    if (found.is_file && uploads.size() == form_max_uploads) return form_note_excess(form_excess::uploads);
    if (found.is_file && upload_store(found.field, part)) return;
    if (found.field.empty()) return;
    part = part.substr(0, form_max_field_bytes);
    if (part.size() >= crlf.size()) part.remove_suffix(crlf.size());
    form_add(found.field, part);
}

void append_digits(std::string& boundary) {
    for (size_t i = 0; i < boundary_digits; i++) boundary += char('0' + lib_randn(10));
}

// A value between the quotes of a part's header.
std::string quoted(std::string_view value) {
    return '"' + str_replace(outside_header_value(value), "\"", "%22") + '"';
}

std::string part_start(std::string_view name, std::string_view boundary) {
    return std::string("--").append(boundary) + "\r\nContent-Disposition: form-data; name=" + quoted(name);
}

}  // namespace

// A part counts only once the delimiter behind it has come.
void form_decode_mime(std::string_view content_type, std::string_view body) {
    dmsg("Form_decode_mime called (%s) len=%d\n", std::string(content_type).c_str(), int(body.size()));
    const auto boundary = parameter(content_type, "boundary=");
    if (!boundary) {
        emsg("Can't find boundary in mime contents %s", std::string(content_type).c_str());
        return;
    }
    const std::string delimiter = std::string("\n--").append(*boundary);
    std::optional<delimited> part = take_part(body, delimiter);  // the preamble
    while (part && !part->is_last && form_count_field()) {
        part = take_part(body, delimiter);
        if (part) part_decode(part->before);
    }
    dmsg("Got %d mime form values\n", int(form_n()));
}

// ---- Uploads

std::string attach_fname(size_t n) {
    return file_work("attach" + std::to_string(n) + ".tmp");
}

bool attachment_valid(std::string_view path) {
    return upload_at(path) || attachment_is_stored(path);
}

bool attachment_is_stored(std::string_view path) {
    return std::ranges::find(extra_attachments, path) != extra_attachments.end();
}

const std::string& form_find_attachment(std::string_view field) {
    static const std::string none;
    const std::string& path = form_find(field);
    if (path.empty()) return none;
    if (upload* asked = upload_at(path); asked && asked->waiting) {
        if (!upload_write(path, *asked->waiting)) asked->path.clear();
        asked->waiting.reset();
    }
    const bool valid = attachment_valid(path);
    tmsg("%s (%s=%s)\n", valid ? "valid attachment" : "invalid attachment name", std::string(field).c_str(),
         path.c_str());
    return valid ? path : none;
}

const std::string& attach_name(std::string_view field) {
    return form_find(companion(field, "_name"));
}

std::string attach_type(std::string_view field) {
    const std::string& sent = form_find(companion(field, "_type"));
    return sent.empty() ? lib_content_type(attach_name(field)) : outside_header_value(sent);
}

void attach_set_fname(std::string_view field, std::string_view path) {
    extra_attachments.emplace_back(path);
    form_add(field, path);
}

void attach_set_name(std::string_view field, std::string_view name) {
    form_add(companion(field, "_name"), name);
}

void attach_set_type(std::string_view field, std::string_view type) {
    form_add(companion(field, "_type"), type);
}

void attach_clear() {
    for (const upload& each : uploads)
        if (!each.path.empty() && !each.waiting) mem_remove(each.path);
    uploads.clear();
    extra_attachments.clear();
}

// ---- Writing

const char* cgi_boundary_find(std::string_view data, std::string_view text) {
    const size_t at = data.find(text);
    return at == data.npos ? nullptr : data.data() + at;
}

std::string cgi_create_mime_boundary(std::span<const std::string_view> blocks) {
    std::string boundary(boundary_dashes, '-');
    do {
        append_digits(boundary);
        if (boundary.size() > max_boundary_bytes) boundary.resize(boundary_dashes + boundary_digits);
    } while (std::ranges::any_of(blocks, [&](std::string_view block) { return cgi_boundary_find(block, boundary); }));
    return boundary;
}

std::string cgi_mime_parameter(std::string_view name, std::string_view value, std::string_view boundary) {
    return part_start(name, boundary).append("\r\n\r\n").append(value).append(crlf);
}

std::string cgi_mime_file_parameter(std::string_view name, std::string_view file_name, std::string_view type,
                                    std::string_view boundary) {
    return part_start(name, boundary) + "; filename=" + quoted(file_name) +
           "\r\nContent-Type: " + outside_header_value(type) + "\r\n\r\n";
}

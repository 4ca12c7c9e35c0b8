// The text of the reply and every form in which it goes out: a page, a file, a pushed message, a refusal.
#include "web/reply.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/before_main.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "core/chan.h"
#include "core/chan_share.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/lang_date.h"
#include "web/request.h"
#include "web/sent_file.h"
#include "web/tpl.h"

namespace {

constexpr size_t max_formatted_bytes = 1'099'999;
constexpr size_t max_push_bytes = 49'998;
constexpr size_t proxy_unread_bytes = 65536;
constexpr int64_t min_file_limit_bytes = 3'000'000;
constexpr int cookie_life_s = 365 * 24 * 60 * 60;
constexpr int first_direct_client = 1501;  // 1.5a, which needs no status line
constexpr std::string_view plain_text_type = "text/plain; charset=utf-8";
constexpr std::string_view status_ok = "HTTP/1.1 200 OK\r\n";

// Keeps its memory from request to request.
std::string standard_text;
std::string* output = &standard_text;
size_t output_size = reply_max_bytes;

std::string pushed_text;

// ---- Heads

void add_line(std::string& head, std::string_view name, std::string_view value) {
    head.append(name).append(": ").append(value).append("\r\n");
}

// Text from outside can neither add a line nor an attribute.
std::string head_value(std::string_view text) {
    return str_without(outside_header_value(text.substr(0, reply_max_text)), ";");
}

void add_server(std::string& head) {
    head.append("Server: Parlevo ").append(kalto_program_version()).append("\r\n");
}

void add_connection(std::string& head, const chan& c) {
    add_line(head, "Connection", c.keep_alive ? "keep-alive" : "close");
}

void add_date(std::string& head) {
    add_line(head, "MIME-version", "1.0");
    add_line(head, "Date", lib_web_date());
}

void add_status(std::string& head) {
    const reply_head& reply = cur.reply;
    if (!reply.location.empty()) {
        head += "HTTP/1.1 302 Object moved\r\n";
        add_line(head, "Location", head_value(reply.location));
    } else if (reply.not_found) {
        head += "HTTP/1.1 404 Error\r\n";
    } else if (reply.admin_authenticate || reply.tollmere_authenticate) {
        head += "HTTP/1.1 401 Unauthorized\r\n";
    } else {
        head += status_ok;
    }
}

void add_cookies(std::string& head, const chan& c) {
    for (auto cookie = cur.reply.cookies.rbegin(); cookie != cur.reply.cookies.rend(); ++cookie) {
        std::string value = head_value(cookie->name) + "=" + head_value(cookie->value) + "; path=/";
        if (cookie->life == cookie_life::year) value += "; expires=" + lib_web_date_at(time_now() + cookie_life_s);
        if (cookie->life == cookie_life::over) value += "; Max-Age=0";
        if (cookie->secret) value += "; HttpOnly; SameSite=Lax";
        const bool encrypted = c.ssl || (ini_true(setting::using_https) && cookie->encrypted);
        if (cookie->secret && encrypted) value += "; Secure";
        if (head.size() + value.size() <= reply_max_text) add_line(head, "Set-Cookie", value);
    }
}

std::string system_host_name() {
    char name[256] = "";
    return gethostname(name, sizeof name - 1) == 0 ? name : "localhost";
}

void add_challenges(std::string& head) {
    if (cur.reply.tollmere_authenticate)
        add_line(head, "WWW-Authenticate", "Basic realm=\"tollmere." + system_host_name() + '"');
    if (cur.reply.admin_authenticate)
        add_line(head, "WWW-Authenticate", "Basic realm=\"Parlevo." + kalto_domain() + '"');
}

// The desktop client gets a shorter head, unless it asks for the whole one with "Pragma: no-cache".
void add_page_head(std::string& head, const chan& c, std::string_view content_type) {
    const reply_head& reply = cur.reply;
    const bool compact = c.client && !(c.head && c.head->no_cache);
    const bool direct = compact && c.client_version >= first_direct_client;
    if (!direct) {
        add_status(head);
        add_server(head);
    }
    add_line(head, direct ? "CL" : "Content-Length", std::to_string(output->size()));
    if (reply.failed_file_download) add_line(head, "X-Not-Found", "true");
    if (direct && c.keep_alive)
        add_line(head, "KA", "1");
    else
        add_connection(head, c);
    if (!reply.filename.empty()) add_line(head, "XFileName", head_value(reply.filename));
    add_cookies(head, c);
    if (!compact) add_date(head);
    add_challenges(head);
    if (cur.is_admin_cmd) add_line(head, "X-Frame-Options", "SAMEORIGIN");  // no other site may lure clicks onto it
    if (reply.can_cache_expires)
        add_line(head, "Cache-control", ini_get(setting::image_cache_control));
    else if (!reply.can_cache && !compact && (reply.no_cache || !(c.head && c.head->post)))
        head += "Pragma: no-cache\r\nCache-control: no-cache\r\n";
    if (content_type == "text/plain" && !c.client) content_type = plain_text_type;  // a page says it of itself
    if (!(compact && c.update_request)) add_line(head, "Content-Type", outside_header_value(content_type));
    head += "\r\n";
}

bool is_pushed_to(const chan& c) {
    return c.update_listener || !c.changes.empty();
}

void settle_keep_alive(chan& c) {
    if (!c.keep_alive) return;
    if (is_pushed_to(c)) {
        dmsg("maintaining keep-alive\n");
    } else if (!ini_true(setting::keep_client_message_connections_open)) {
        tmsg("changing client chan %d to not keep-alive\n", c.id);
        c.keep_alive = false;
    }
}

// Head and body are queued as one piece, because a head alone would have the peer take the next reply for its body.
bool queue_message(chan& c, std::string& head, std::string_view body, const char* sender) {
    const int head_size = int(head.size());
    if (chan_send_behind(c, head.append(body))) return true;
    imsg("Write overvlow in %s %d\n", sender, head_size);
    return false;
}

// A peer that has missed a reply would take the next one for it.
void queue_reply(chan& c, std::string& head, std::string_view body, const char* sender) {
    cur.reply.sent = true;
    if (c.head && c.head->head_only) body = {};
    // Those who share an account are served all the same, but nothing that their proxy would have to leave unread.
    if (body.size() > proxy_unread_bytes && chan_is_shared(c) && chan_must_read_first(c)) return chan_do_close(c);
    if (!queue_message(c, head, body, sender)) chan_do_close(c);
}

void end_head(std::string& head, size_t content_length) {
    add_line(head, "Content-Length", std::to_string(content_length));
    head += "\r\n";
}

// ---- Files

// Strangers ask for files too, and need not learn where the site keeps them.
void send_not_found(chan& c, const std::string& path) {
    const char* reason = strerror(errno);
    cur.reply.not_found = true;
    cur.reply.can_cache = cur.reply.can_cache_expires = false;
    hprintf("File not found (%s) %s", lib_script_fix(lib_file_name(path)).c_str(), reason);
    hsend(c, "text/plain");
}

std::string file_head(const chan& c) {
    std::string head(status_ok);
    add_server(head);
    add_line(head, "XKaltoFile", "true");
    add_connection(head, c);
    add_date(head);
    return head;
}

void send_too_large(chan& c, int64_t size, int64_t limit) {
    const std::string text =
        lang_stringf("The requested file is too large.\r\nIt is %s bytes, but maximum allowed is %s bytes\r\n",
                     lib_number(size).c_str(), lib_number(limit).c_str());
    std::string head = file_head(c);
    add_line(head, "Content-Type", c.client ? "text/plain" : plain_text_type);
    end_head(head, text.size());
    queue_reply(c, head, text, "web_file");
}

// Leaves the part of the file that the desktop client still lacks, if it has the start of this very file; else all.
void resume(std::string& head, sent_file& file) {
    if (file.checksum != 0) add_line(head, "X-CRC", std::to_string(file.checksum));
    int from = form_find_int("from_byte");
    if (from <= 0) return;
    if (const int seen = form_find_int("from_byte_crc"); seen != 0 && seen != file.checksum) {
        tmsg("crc=%d from_byye_crc=%d\n", file.checksum, seen);
        return;
    }
    const int64_t size = file.to - file.from;
    if (from > size) {
        tmsg("from_byte=%d fz=%d\n", from, int(size));
        from = 0;
    }
    add_line(head, "X-Original-Content-Length", std::to_string(size));
    add_line(head, "X-From-Byte", std::to_string(from));
    file.from += from;
}

void send_next_piece(chan& c) {
    auto& file = std::any_cast<sent_file&>(c.protocol_state);
    const std::optional<std::string> piece = sent_file_next(file);
    if (!piece) return chan_do_close(c);  // its length has been promised
    if (file.from == file.to) {
        c.on_drained = nullptr;
        c.protocol_state.reset();
    }
    chan_send(c, *piece);
}

void queue_file(chan& c, std::string& head, sent_file file) {
    const std::optional<std::string> start = sent_file_next(file);
    if (!start) return chan_do_close(c);
    queue_reply(c, head, *start, "web_file");
    if (file.from == file.to || (c.head && c.head->head_only) || !c.is_open()) return;
    c.protocol_state = std::move(file);
    c.on_drained = send_next_piece;  // news come behind it
}

[[gnu::format(printf, 1, 2)]] void print_to_reply(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    hprint(str_vformat(format, arguments));
    va_end(arguments);
}

// A refusal is no request, but its page may have been given variables.
std::string refusing_response(const std::string& page) {
    cmd_set_client_mode(false);
    std::string text = cmd_html_response(tpl_show_text(page), "text/html");
    cmd_request_reset();
    return text;
}

void refuse(chan_refusal why, int fd, chan* c) {
    switch (why) {
    case chan_refusal::too_many_connections: return cmd_show_and_close(fd, "toomany.htm");
    case chan_refusal::address_not_allowed:
        tpl_set("ip_from", tcp_remoteip(fd));
        return cmd_show_and_close(fd, "badip.htm");
    case chan_refusal::too_much_data:
        tpl_set("max_in_bytes", lib_number(ini_get_bytes(setting::max_tcp_data_size)));
        tpl_set("max_attach_size", lib_number(cmd_max_file_bytes()));
        return cmd_show_and_socket_shutdown(*c, "toomuch.htm");
    case chan_refusal::bad_request:
        chan_send(*c, "HTTP/1.1 400 Bad Request\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
    }
}

const before_main refusals{[] { chan_upper.refuse = refuse; }};

}  // namespace

// ---- The text

size_t hprintf_bytes_left() {
    return output_size - std::min(output_size, output->size() + 2);
}

bool hprint(std::string_view text) {
    if (text.size() > hprintf_bytes_left()) return false;
    output->append(text);
    return true;
}

bool hprintf(const char* format, ...) {
    const size_t before = output->size(), room = hprintf_bytes_left();
    va_list arguments;
    va_start(arguments, format);
    str_vappendf(*output, format, arguments);
    va_end(arguments);
    const size_t length = std::min(output->size() - before, max_formatted_bytes);
    output->resize(length <= room ? before + length : before);
    return length <= room;
}

void cmd_plain(std::string_view text) {
    cur.reply.content = "text/plain";
    hprint(text);
}

const std::string& cmd_get_hbuf() {
    return *output;
}

size_t set_hprint_buffer(std::string& buffer, size_t size) {
    const size_t written = output->size();
    buffer.clear();
    output = &buffer;
    output_size = size;
    return written;
}

int set_hprint_buffer_standard() {
    const int written = output == &standard_text ? -1 : int(output->size());
    output = &standard_text;
    output_size = reply_max_bytes;
    return written;
}

// ---- The head

void hclear() {
    output->clear();
    reply_head& reply = cur.reply;
    reply = {.content = std::move(reply.content),
             .not_found = reply.not_found,
             .failed_file_download = reply.failed_file_download};
}

void h_set_cache(bool on) {
    cur.reply.can_cache = on;
}

void h_set_cache_expires(bool on) {
    cur.reply.can_cache_expires = on;
}

void h_set_no_cache(bool on) {
    cur.reply.no_cache = on;
}

void cmd_set_admin_authenticate() {
    cur.reply.admin_authenticate = true;
}

void cmd_set_tollmere_admin_authenticate() {
    cur.reply.tollmere_authenticate = true;
}

void hsend(chan& c, std::string_view content_type) {
    constexpr size_t usual_head_bytes = 300;
    if (cur.reply.sent) return;
    settle_keep_alive(c);
    std::string head;
    head.reserve(usual_head_bytes + output->size());
    add_page_head(head, c, content_type);
    cur.reply.not_found = cur.reply.failed_file_download = false;
    queue_reply(c, head, *output, "hsend");
}

void hsend(chan& c) {
    hsend(c, cur.reply.content);
}

// ---- Files

void cmd_web_file(chan& c, const std::string& path, std::string_view content_type) {
    const int64_t size = lib_file_size(path);
    const int64_t limit = std::max(ini_get_bytes64(setting::max_file_size), min_file_limit_bytes);
    if (size > limit) return send_too_large(c, size, limit);
    cmd_web_file2(c, path, content_type, false);
}

void cmd_web_file2(chan& c, const std::string& path, std::string_view content_type, bool strip_signature) {
    const std::string type = outside_header_value(content_type);
    kalto_set_cmd(path);
    imsg("cmd_web_file(%s,%s)\n", path.c_str(), type.c_str());
    std::optional<sent_file> file = sent_file_open(path, strip_signature);
    if (!file) return send_not_found(c, path);

    std::string head = file_head(c);
    if (cur.reply.can_cache_expires) add_line(head, "Cache-Control", ini_get(setting::image_cache_control));
    add_line(head, "Content-Type", type);
    if (c.head && c.head->contype) {
        end_head(head, 0);
        return queue_reply(c, head, "", "web_file");
    }
    resume(head, *file);
    end_head(head, file->to - file->from);
    queue_file(c, head, std::move(*file));
}

std::optional<std::string_view> cmd_harmless_type(std::string_view senders_type) {
    constexpr std::string_view harmless[] = {"image/png",  "image/jpeg", "image/gif",
                                             "image/webp", "image/bmp",  plain_text_type};
    for (const std::string_view type : harmless)
        if (equal_nocase(str_until(type, ";"), str_until(senders_type, "; "))) return type;
    return std::nullopt;
}

void cmd_show_file(const std::string& path) {
    imsg_flush();
    if (!lib_exists(path)) return cmd_ok_langf(false, "That file (%s) does not exist", cmd_echo(path).c_str());
    cur.reply.content = "text/plain";
    cur.reply.filename = lib_file_name(path);
    const std::string shown = lib_script_fix(path);
    hprintf("Contents of [%s]. Size = %s bytes. Last modified on %s:\r\n", shown.c_str(),
            lib_comma(lib_file_size(path)).c_str(), lib_datetime_string(lib_file_time(path)).c_str());
    if (!lib_show_file_text(path, print_to_reply)) hprint("[Failed to Show File]\r\n");
    hprintf("[End of file (%s)]\r\n", shown.c_str());
}

bool cmd_do_send() {
    return file_replace(file_root(control_file::reply), *output);
}

// ---- Pushed messages

bool cmd_keep_for_pushes(chan& c) {
    if (!c.head || !c.head->through_proxy) return true;
    c.keep_alive = false;
    return false;
}

bool uprintf(const char* format, ...) {
    const size_t before = pushed_text.size();
    va_list arguments;
    va_start(arguments, format);
    str_vappendf(pushed_text, format, arguments);
    va_end(arguments);
    if (pushed_text.size() <= max_push_bytes) return true;
    pushed_text.resize(before);
    return false;
}

bool uprintf_send(chan& c) {
    if (chan_is_deaf(c)) {
        pushed_text.clear();
        return false;
    }
    std::string head(status_ok);
    add_server(head);
    add_line(head, "KaltoMessage", "true");
    if (c.keep_alive) add_connection(head, c);
    end_head(head, pushed_text.size());
    const bool queued = queue_message(c, head, pushed_text, "Usend");
    pushed_text.clear();
    return queued;
}

// ---- Refusals

std::string cmd_html_response(std::string_view body, std::string_view content_type) {
    std::string text(status_ok);
    add_server(text);
    add_line(text, "Date", lib_web_date());
    add_line(text, "Content-Type", content_type);
    end_head(text, body.size());
    return text.append(body);
}

void cmd_show_and_close(int socket, const std::string& page) {
    if (socket < 0) return;
    const std::string text = refusing_response(page);
    imsg("Sending and closing on sock %d (%d bytes) (%s)\n", socket, int(text.size()), text.c_str());
    tcp_write(socket, text);
    socket_soft_close(socket);
}

void cmd_show_and_socket_shutdown(chan& c, const std::string& page) {
    const std::string text = refusing_response(page);
    if (c.fd < 0) return;
    imsg("Sending and socket_shutdown on chan %d (%d bytes) (%s)\n", c.id, int(text.size()), text.c_str());
    chan_send_and_close(c, text);
}

void cmd_full_free() {
    cmd_request_reset();
    standard_text.shrink_to_fit();
}

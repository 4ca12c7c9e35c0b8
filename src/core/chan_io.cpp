// A channel's buffered output and input.
#include <algorithm>
#include <array>
#include <cstdarg>
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "base/outside.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/chan_loop.h"
#include "core/chan_share.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcplib.h"

namespace {

constexpr size_t read_bytes_per_pass = 65536;
constexpr size_t most_unread_bytes = 65536;
constexpr size_t least_input_room = 1999;  // whatever the setting says, a plain request head fits

int cur_chan_id = 0;

constexpr size_t secret_context_bytes = 8192;

int write_some(chan& c, std::string_view bytes, bool closing) {
    return c.ssl_state ? tcp_ssl_write(*c.ssl_state, bytes) : tcp_write(c.fd, bytes, closing);
}

bool logs_traffic(const chan& c) {
    return chan_log_data(c) && gmsg_log_enabled(log_id::tcp_data);
}

void log_traffic(const chan& c, const char* verb, std::string_view bytes, bool secret) {
    if (!logs_traffic(c)) return;
    int length = static_cast<int>(bytes.size());
    cdmsg("Channel [%d] %s %d bytes {%.*s}\n", c.id, verb, length, secret ? 0 : length, bytes.data());
}

// The name of a secret may have come with an earlier read than its value.
void log_received(const chan& c, size_t count) {
    if (!logs_traffic(c)) return;
    const std::string_view input = c.input.view();
    const std::string masked =
        secret_masked(std::string(input.substr(input.size() - std::min(input.size(), count + secret_context_bytes))));
    log_traffic(c, "received", std::string_view(masked).substr(masked.size() - count), c.secret_input);
}

// keep_alive follows the newest request, so an earlier reply must not close the channel under a later request.
bool closes_when_drained(const chan& c) {
    return !c.keep_alive && !c.server_link && !c.head && !c.waiting && !c.input_backlog;
}

bool has_room_for_more(const chan& c, size_t pending_bytes) {
    if (pending_bytes <= chan_max_in_bytes()) return true;
    const int pending = static_cast<int>(pending_bytes);
    emsg("Dropping data on channel %d as %d bytes of %d still pending\n", c.id, pending, pending);
    return false;
}

}  // namespace

bool chan_send(chan& c, std::string_view bytes) {
    if (kalto_is_freeing()) return true;
    if (!has_room_for_more(c, c.output.size())) return false;
    c.output.append(bytes);
    chan_count_output(c);
    chan_make_due(c);
    return true;
}

bool chan_send_behind(chan& c, std::string_view bytes) {
    if (!c.on_drained) return chan_send(c, bytes);
    if (!has_room_for_more(c, c.output_behind.size())) return false;
    c.output_behind.append(bytes);
    chan_count_output(c);
    return true;
}

bool e_printf(chan& c, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string line = str_vformat(format, arguments);
    va_end(arguments);
    dmsg("email -> %s", line.c_str());  // the log masks what follows PASS and AUTH PLAIN
    return chan_send(c, line);
}

bool chan_printf(chan& c, const char* format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = str_vformat(format, args);
    va_end(args);
    return chan_send(c, text);
}

void chan_write(chan& c) {
    if (!c.sending()) return;
    int written = write_some(c, c.output.view(), closes_when_drained(c) && !c.on_drained);
    if (written < 0) {
        imsg("tcp_write failed, closing\n");
        return chan_do_close_by_them(c);
    }
    if (written == 0) return;

    c.last_activity = c.last_write = time_now();
    log_traffic(c, "sent", c.output.view().substr(0, written), c.secret_output);
    c.output.drop(written);
    c.written_bytes += written;
    chan_count_output(c);
    if (!c.sending() && c.on_drained) c.on_drained(c);
    if (!c.on_drained && !c.output_behind.empty()) chan_send(c, std::exchange(c.output_behind, {}));
    if (c.input_backlog && chan_has_room(c)) chan_go_on_in_turn(c);
    chan_close_if_over(c);
}

void chan_close_if_over(chan& c) {
    if (!c.is_open() || c.sending()) return;
    if (!c.head && !c.on_drained) chan_give_back_to_proxy(c);
    if (!closes_when_drained(c)) return;
    dmsg("Closing as not keepalive\n");
    chan_do_close(c);
}

size_t chan_out_size(const chan& c) {
    return c.output.size() + c.output_behind.size();
}

size_t chan_out_left(const chan& c) {
    return chan_max_in_bytes() - std::min(chan_max_in_bytes(), c.output.size() + 1);
}

bool chan_has_room(const chan& c) {
    return c.output.size() <= std::min(most_unread_bytes, chan_max_in_bytes() / 2);
}

void chan_send_and_close(chan& c, std::string_view text) {
    if (!c.is_open()) return;
    // In the middle of an SSL record nothing else can be sent.
    if (!c.ssl_state || c.ssl_state->retry_length == 0)
        dmsg("Wrote %d bytes before closing chan %d\n", write_some(c, text, true), c.id);
    c.free_when_closed = true;
    chan_shutdown(c);
}

void chan_set_cur_chan(chan* c) {
    cur_chan_id = c ? c->id : 0;
}

bool chan_cur_print(std::string_view text) {
    chan* c = chan_find(cur_chan_id);
    return c && chan_send(*c, text);
}

bool chan_cur_printf(const char* format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = str_vformat(format, args);
    va_end(args);
    return chan_cur_print(text);
}

bool chan_readin(chan& c) {
    if (c.input_backlog) return true;
    size_t limit = std::max(chan_max_in_bytes(), least_input_room);
    if (c.input.size() >= limit) {
        dmsg("CHAN, request too big\n");
        if (c.type == chan_type::http)
            chan_send_tomuchmsg_and_close(c);
        else
            chan_do_close(c);  // a page would be taken for words of another protocol
        return false;
    }

    static std::array<char, read_bytes_per_pass> buffer;
    std::span room(buffer.data(), std::min(buffer.size(), limit - c.input.size()));
    int count = c.ssl_state ? tcp_ssl_read(*c.ssl_state, room) : tcp_read(c.fd, room);
    if (count < 0) {
        dmsg("chan %d closed on read\n", c.id);
        // Some close only their sending side behind the last request, and read on. A server whose link ends has gone.
        c.input_ended = c.accepted && !c.server_link && c.sending() && !c.head && !c.waiting;
        if (c.input_ended)
            c.keep_alive = false;
        else
            chan_do_close_by_them(c);
        return false;
    }
    if (count > 0) {
        std::string_view bytes(buffer.data(), count);
        c.last_activity = c.last_read = time_now();
        c.input.append(bytes);
        log_received(c, count);
        chan_count_input(count);
    }
    return c.is_open();
}

size_t chan_max_in_bytes() {
    return std::max(ini_get_bytes(setting::max_tcp_data_size), 0);
}

void chan_send_tomuchmsg_and_close(chan& c) {
    if (!c.is_open()) return;
    chan_upper.refuse(chan_refusal::too_much_data, c.fd, &c);

    // The owner of the channel must hear of this end like of any other.
    c.callbacks_pending = true;
    if (c.fd < 0) chan_do_callbacks(c);
}

void chan_lines(chan& c, const std::function<bool(chan&, const std::string& line)>& handler) {
    std::string line;
    while (size_t length = c.input.length_through("\n")) {
        line = c.input.view().substr(0, length - 1);
        c.input.drop(length);
        std::erase(line, '\0');
        if (line.ends_with('\r')) line.pop_back();
        if (!handler(c, line) || c.shutting_down) return;
    }
}

char chan_ingetc(chan& c) {
    return chan_feof(c) ? 0 : c.body[c.body_at++];
}

char chan_inpeekc(const chan& c) {
    return chan_feof(c) ? 0 : c.body[c.body_at];
}

void chan_instart(chan& c) {
    c.body_at = 0;
}

bool chan_feof(const chan& c) {
    return c.body_at >= c.body.size();
}

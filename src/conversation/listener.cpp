#include "conversation/listener.h"

#include <algorithm>

#include "base/emsg.h"
#include "base/lib_time.h"
#include "core/chan.h"
#include "web/reply.h"

namespace {

// Without these, each dead client of a full room would collect max_tcp_data_size before he is noticed. The backlog
// alone does not tell: he may be fetching a file.
constexpr size_t stalled_backlog_bytes = 256 * 1024;
constexpr int stalled_after_s = 20;

bool has_stalled(const chan& c) {
    return chan_out_size(c) > stalled_backlog_bytes &&
           time_now() - std::max(c.last_write, c.last_read) > stalled_after_s;
}

}  // namespace

void listener_push(chan& c, const std::string& lines) {
    if (!c.is_open()) return;
    if (!has_stalled(c) && (!uprintf("%s", lines.c_str()) || uprintf_send(c))) return;
    imsg("The client on channel %d has stopped reading, and is dropped\n", c.id);
    chan_close2(c, {.hard = true, .run_callbacks = false});
}

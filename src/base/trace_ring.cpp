#include "base/trace_ring.h"

#include <vector>

#include "base/emsg.h"
#include "base/lib_time.h"

namespace {

struct trace_entry {
    const char* file;
    int line;
    time_t time;
    size_t length;
};

struct trace_ring {
    bool enabled = true;
    size_t lines = 100, width = 200;
    std::vector<trace_entry> entries;  // made by the first line
    std::vector<char> texts;           // `width` bytes for each entry
    size_t next = 0;
    bool wrapped = false;
};

// Never destroyed: the destructors of other modules' objects log while the program ends.
auto& ring = *new trace_ring;
volatile bool recording = false;  // a fault in the middle of a line must not come in a second time
bool paused = false, exact_times = false;

}  // namespace

void trace(std::string_view line) {
    if (recording || paused || !ring.enabled) return;
    recording = true;
    if (ring.entries.empty()) {
        ring.entries.resize(ring.lines);
        ring.texts.resize(ring.lines * ring.width);
    }
    size_t length = line.copy(&ring.texts[ring.next * ring.width], ring.width - 1);
    ring.entries[ring.next] = {lm_file, lm_line, exact_times ? time(nullptr) : time_now_last(), length};
    if (++ring.next == ring.lines) {
        ring.next = 0;
        ring.wrapped = true;
    }
    recording = false;
}

void trace_set(bool enabled, size_t lines, size_t width) {
    ring = {.enabled = enabled && lines > 0 && width > 0, .lines = lines, .width = width};
}

size_t trace_width() {
    return ring.width;
}

void trace_pause(bool on) {
    paused = on;
}

void trace_each(void (*visit)(const trace_line& line)) {
    const size_t count = ring.wrapped ? ring.lines : ring.next, oldest = ring.wrapped ? ring.next : 0;
    for (size_t i = 0; i < count; i++) {
        const size_t at = (oldest + i) % ring.lines;
        const trace_entry& entry = ring.entries[at];
        visit({entry.file, entry.line, entry.time, {&ring.texts[at * ring.width], entry.length}});
    }
}

void trace_set_exact_times(bool on) {
    exact_times = on;
}

bool trace_has_exact_times() {
    return exact_times;
}

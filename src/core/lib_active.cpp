#include "core/lib_active.h"

#include <malloc.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <chrono>

#include "base/dfile.h"
#include "base/dlib.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_time.h"
#include "base/mfile.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "containers/dmalloc.h"

namespace {

using std::chrono::nanoseconds;
using std::chrono::steady_clock;

constexpr long ns_per_second = 1'000'000'000;
constexpr int history_size = 1440;  // a day, when the status is logged every minute
constexpr int hang_message_ms = 5000;

time_t last_heartbeat = 0;

// The present interval. Measured with the steady clock, which setting the time of day does not disturb.
nanoseconds active_time, slept_time;
steady_clock::time_point last_switch = steady_clock::now();

struct usage_entry {
    double active_percent, cpu_percent, seconds;
    timespec made;
};

std::array<usage_entry, history_size> recent_usage;
int recent_usage_index = 0;  // the next to be written
bool recent_usage_wrapped = false;

// Age 0 is the newest.
const usage_entry& usage_of_age(int age) {
    return recent_usage[(recent_usage_index - 1 - age + history_size) % history_size];
}

int entries_within(int window) {
    return std::clamp(window, 0, recent_usage_wrapped ? history_size : recent_usage_index);
}

// The percentages are means, weighted by the lengths of the intervals.
usage_entry usage_total(int entries) {
    usage_entry total = {};
    for (int age = 0; age < entries; age++) {
        const usage_entry& entry = usage_of_age(age);
        total.active_percent += entry.active_percent * entry.seconds;
        total.cpu_percent += entry.cpu_percent * entry.seconds;
        total.seconds += entry.seconds;
    }
    if (total.seconds > 0) {
        total.active_percent /= total.seconds;
        total.cpu_percent /= total.seconds;
    }
    return total;
}

void count_time_as(nanoseconds& total) {
    steady_clock::time_point now = steady_clock::now();
    total += now - last_switch;
    last_switch = now;
}

void log_time_spent(const char* how, nanoseconds time) {
    imsg("Since last log, have %s %d.%09d seconds\n", how, static_cast<int>(time.count() / ns_per_second),
         static_cast<int>(time.count() % ns_per_second));
}

}  // namespace

void lib_crash_on_hang_enabled(int interval_s) {
    if (interval_s < 1) {
        last_heartbeat = 0;
        mem_remove(file_work("parlevo.active"));
        return;
    }
    time_t now = time(nullptr);  // not time_now, which runs ahead when the clock is set back
    if (now >= last_heartbeat && now <= last_heartbeat + interval_s) return;
    last_heartbeat = now;
    dmsg("touching file\n");
    lib_touch_file(file_work("parlevo.active"));
}

void lib_touch_file(const std::string& path) {
    file_create(path);
}

bool lib_active_record(const std::string& path) {
    return file_replace(path, std::to_string(time(nullptr)), {.temp_path = path + "_tmp1"});
}

void lib_hang() {
    emsg("Going to intentionally hang now since received admin hang command\n");
    while (true) {
        lib_msleep(hang_message_ms);
        emsg("Hanging ...\n");
    }
}

void lib_active_start() {
    active_time = slept_time = {};
    last_switch = steady_clock::now();
}

void lib_sleep_start() {
    count_time_as(active_time);
}

void lib_sleep_end() {
    count_time_as(slept_time);
}

void lib_active_log(print_fn print) {
    count_time_as(active_time);
    log_time_spent("used", active_time);
    log_time_spent("slept", slept_time);

    std::chrono::duration<double> interval = active_time + slept_time;
    recent_usage_add(interval.count() > 0 ? 100 * (active_time / interval) : 0, lib_clock_usage(), interval.count());
    recent_usage_log(print, 1, 10, 60, history_size, false);

    lib_active_start();
    lib_memory_log(print);
    show_open_files_do_brief(print);
}

void recent_usage_add(double active_percent, double cpu_percent, double seconds) {
    recent_usage[recent_usage_index] = {active_percent, cpu_percent, seconds, nano_time()};
    recent_usage_index = (recent_usage_index + 1) % history_size;
    if (recent_usage_index == 0) recent_usage_wrapped = true;
}

void recent_usage_log(print_fn print, int latest, int window1, int window2, int window3, bool with_times) {
    for (int age = entries_within(latest) - 1; age >= 0; age--) {
        const usage_entry& entry = usage_of_age(age);
        std::string when = with_times ? "At " + lib_hour_mins_sec_millis(entry.made) + ": " : "";
        print("%sBeen active for %1.2f%% of the time for previous %1.2f seconds. CPU Usage=%1.2f%%\n", when.c_str(),
              entry.active_percent, entry.seconds, entry.cpu_percent);
    }
    if (usage_total(entries_within(window1)).seconds <= 1) return;

    const struct {
        int number, window;
        const char* unit;
        double unit_s;
    } totals[] = {{1, window1, "minutes", 60}, {2, window2, "minutes", 60}, {3, window3, "hours", 3600}};
    int already_covered = 1;
    for (const auto& [number, window, unit, unit_s] : totals) {
        int entries = entries_within(window);
        if (entries > already_covered && (with_times || recent_usage_index % std::min(window, history_size) == 0)) {
            usage_entry total = usage_total(entries);
            print("Total.%d: Active for %1.2f%% of the time for previous %1.2f %s. CPU Usage=%1.2f%%\n", number,
                  total.active_percent, total.seconds / unit_s, unit, total.cpu_percent);
        }
        already_covered = entries;
    }
}

void lib_memory_log(print_fn print) {
    static long highest_peak = 0;
    long bytes = dmalloc_tot_allocated(), peak = dmalloc_peak_allocated();
    std::string blocks = lib_comma(dmalloc_num_blocks());
    // Most memory is the standard library's, of which the debug allocator knows nothing.
    const struct mallinfo2 heap = mallinfo2();
    rusage usage = {};
    getrusage(RUSAGE_SELF, &usage);
    print("Memory: %s KB of the heap in use, %s KB free in it. Peak resident size: %s KB\n",
          lib_comma((heap.uordblks + heap.hblkhd) / 1024).c_str(), lib_comma(heap.fordblks / 1024).c_str(),
          lib_comma(usage.ru_maxrss).c_str());
    if (bytes < 0) {
        if (dmalloc_num_blocks() > 0) print("Currently have allocated %s blocks of memory\n", blocks.c_str());
        return;
    }
    highest_peak = std::max(highest_peak, peak);
    print("Memory: Currently allocated %s KB over %s blocks. Peak: %s KB. Peak since previous log: %s KB\n",
          lib_comma(bytes / 1024).c_str(), blocks.c_str(), lib_comma(highest_peak / 1024).c_str(),
          lib_comma(peak / 1024).c_str());
    dmalloc_peak_clear();
}

double lib_clock_usage() {
    static double previous_cpu_s = 0;
    static time_t previous_call = 0;
    double cpu_s = static_cast<double>(clock()) / CLOCKS_PER_SEC;
    time_t now = time(nullptr);
    time_t wall_s = previous_call ? std::max<time_t>(now - previous_call, 1) : 1;
    double percent = 100 * (cpu_s - previous_cpu_s) / static_cast<double>(wall_s);
    previous_cpu_s = cpu_s;
    previous_call = now;
    return std::clamp(percent, 0.0, 100.0);
}

timespec nano_time() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    now.tv_nsec -= now.tv_nsec % 1000;
    return now;
}

void lib_active_add(timespec& sum, timespec added) {
    long ns = sum.tv_nsec + added.tv_nsec;
    long carry = ns / ns_per_second - (ns % ns_per_second < 0);
    sum = {sum.tv_sec + added.tv_sec + carry, ns - carry * ns_per_second};
}

std::string lib_hour_mins_sec_millis(timespec time) {
    tm local = lib_localtime(time.tv_sec);
    return str_format("%02d:%02d:%02d.%03ld", local.tm_hour, local.tm_min, local.tm_sec, time.tv_nsec / 1'000'000);
}

int64_t lib_milli_time() {
    return std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now().time_since_epoch()).count();
}

int32_t lib_power(int32_t base, int exponent) {
    uint32_t result = 1;
    for (; exponent > 0; exponent--) result *= static_cast<uint32_t>(base);
    return static_cast<int32_t>(result);
}

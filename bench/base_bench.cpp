// The base's formatting, allocators and containers beside what the platform offers for the same work.
// Fails when one of ours takes more than twice the platform's time.
#include <malloc.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>

#include "base/emsg.h"
#include "base/lib_text.h"
#include "containers/dmalloc.h"
#include "containers/hash_table.h"
#include "containers/lib_ring.h"
#include "containers/qpair.h"
#include "containers/zmalloc.h"
#include "core/lib_crash.h"

namespace {

constexpr double worst_allowed_ratio = 2;
constexpr int steps = 1000;  // what one call of a contestant does
constexpr int rounds = 1000;

bool all_within_limit = true;

// Keeps the compiler from dropping work whose result nobody reads.
void use(const void* result) {
    asm volatile("" : : "r"(result) : "memory");
}

// The two take turns, and the best round of each counts: that one was disturbed least.
void compare(const char* work, const char* peer, const std::function<void()>& ours,
             const std::function<void()>& platform) {
    auto step_ns = [](const std::function<void()>& contestant) {
        auto start = std::chrono::steady_clock::now();
        contestant();
        return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / steps;
    };
    double our_ns = 1e18, platform_ns = 1e18;
    for (int round = 0; round < rounds; round++) {
        our_ns = std::min(our_ns, step_ns(ours));
        platform_ns = std::min(platform_ns, step_ns(platform));
    }
    const double ratio = our_ns / platform_ns;
    all_within_limit &= ratio <= worst_allowed_ratio;
    std::printf("%-34s %7.1f ns   %-16s %7.1f ns   x %.2f%s\n", work, our_ns, peer, platform_ns, ratio,
                ratio > worst_allowed_ratio ? "  TOO SLOW" : "");
}

std::function<void()> repeated(auto step) {
    return [step] {
        for (int i = 0; i < steps; i++) step(i);
    };
}

#define LOG_LINE(i) "User %s (%d:%d) asked for {%s} from %-15s\n", "Ann Lee", 7, (i)*997, "/pages/main.htm", "10.1.2.3"

void formatting() {
    static char buffer[text_buffer_size];
    auto platform_line = repeated([](int i) { use(buffer + std::snprintf(buffer, sizeof buffer, LOG_LINE(i))); });
    compare("pf_snprintf, a log line", "snprintf",
            repeated([](int i) { pf_snprintf(buffer, sizeof buffer, LOG_LINE(i)); }), platform_line);
    compare("pf_snprintf, a float", "snprintf",
            repeated([](int i) { pf_snprintf(buffer, sizeof buffer, "%.2f", i * 1.37); }),
            repeated([](int i) { use(buffer + std::snprintf(buffer, sizeof buffer, "%.2f", i * 1.37)); }));
    compare("stringf, a log line", "snprintf", repeated([](int i) { use(stringf(LOG_LINE(i))); }), platform_line);
    compare("str_format, a log line", "asprintf", repeated([](int i) { use(str_format(LOG_LINE(i)).data()); }),
            repeated([](int i) {
                char* text;
                if (asprintf(&text, LOG_LINE(i)) >= 0) std::free(text);
            }));
}

// Each step replaces one of a hundred live blocks by one of another size.
void allocating() {
    static void *our_blocks[100], *platform_blocks[100];
    auto size_of = [](int i) { return 16 + i * 37 % 240; };
    for (void*& block : our_blocks) block = d_malloc(1);
    compare("d_free and d_malloc", "free and malloc", repeated([=](int i) {
                d_free(our_blocks[i % 100]);
                use(our_blocks[i % 100] = d_malloc(size_of(i), false));
            }),
            repeated([=](int i) {
                std::free(platform_blocks[i % 100]);
                use(platform_blocks[i % 100] = std::malloc(size_of(i)));
            }));
    compare(
        "rmalloc, all freed at once", "calloc and free",
        [=] {
            region* r = rmalloc_new(20'000);
            for (int i = 0; i < steps; i++) use(rmalloc_aligned2(r, size_of(i)));
            rfreeall(r);
        },
        [=] {
            void* blocks[steps];
            for (int i = 0; i < steps; i++) use(blocks[i] = std::calloc(1, size_of(i)));
            for (void* block : blocks) std::free(block);
        });
}

std::vector<std::string> names(int count) {
    const char* const stems[] = {"ann", "smtp_port", "authent_process", "bob.miller", "g_log_path"};
    std::vector<std::string> all;
    for (int i = 0; i < count; i++) all.push_back(stems[i % std::size(stems)] + std::to_string(i * 7919 % 100'003));
    return all;
}

// As a settings file is used: a hundred names are set, and each is looked up nine times.
void name_value_lists() {
    const std::vector<std::string> keys = names(steps / 10);
    compare(
        "qpair, set and find", "unordered_map",
        [&] {
            qpair* list = nullptr;
            for (const std::string& key : keys) qpair_set_x(list, key, "/usr/local/some/value");
            for (size_t i = keys.size(); i < steps; i++) use(qpair_find(list, keys[i % keys.size()]));
            qpair_free_x(list);
        },
        [&] {
            std::unordered_map<std::string, std::string> map;
            for (const std::string& key : keys) map[key] = "/usr/local/some/value";
            for (size_t i = keys.size(); i < steps; i++) use(map.find(keys[i % keys.size()])->second.data());
        });
}

// A thousand names in as many buckets: a step is one name added, found and freed.
void hash_tables() {
    std::vector<std::string> keys = names(steps);
    auto same_name = [](const void* element, const void* key) {
        return *static_cast<const std::string*>(element) == *static_cast<const std::string*>(key);
    };
    compare(
        "hash_table, add and find", "unordered_map",
        [&] {
            hash_table* table = hash_table_new(steps);
            for (std::string& key : keys) hash_table_add_entry(table, str_hash(key, steps), &key);
            for (const std::string& key : keys)
                use(hash_table_find(table, str_hash(key, steps), &key, same_name, true));
            hash_table_free(table);
        },
        [&] {
            std::unordered_map<std::string_view, void*> map(steps);
            for (std::string& key : keys) map.emplace(key, &key);
            for (const std::string& key : keys) use(map.find(key)->second);
        });
}

}  // namespace

int main() {
    lib_set_main_thread();
    dmalloc_use_list(false);  // as in a running server
    // Else whoever happens to lie at the top of the heap gives his pages back to the system in every round.
    mallopt(M_TRIM_THRESHOLD, 64 << 20);
    formatting();
    allocating();
    name_value_lists();
    hash_tables();
    return all_within_limit ? 0 : 1;
}

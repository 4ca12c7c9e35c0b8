#include "discussions/fts_writer.h"

#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <string>
#include <vector>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_path.h"
#include "base/lib_spawn.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/lib_active.h"
#include "core/lib_crash.h"
#include "fts/fts_options.h"

namespace {

constexpr int start_wait_ms = 5'000, stop_wait_ms = 30'000, kill_wait_ms = 5'000;
constexpr int leftover_wait_ms = 2'000;  // for one of an earlier run to finish by itself; a kill costs only time
constexpr int look_every_ms = 5;
constexpr int64_t shortest_pause_ms = 10'000, longest_pause_ms = 600'000;  // before another start; they double

// Made in good time, so that the crash path needs no memory for them.
struct {
    std::string exit, active, lock;
} paths;

pid_t started = 0;  // ours, until its end is known

struct {
    int64_t at_ms = 0;  // 0: none is due
    int64_t pause_ms = shortest_pause_ms;
} restart;

void set_paths() {
    paths = {file_root("fts/fwriter.exit"), file_root("fts/fwriter.active"), file_root("fts/fwriter.now")};
}

pid_t running() {
    return paths.lock.empty() ? 0 : lib_process_lock_holder(paths.lock);
}

template <class condition>
bool wait_until(int limit_ms, condition done) {
    for (const int64_t end_ms = lib_milli_time() + limit_ms; !done(); lib_msleep(look_every_ms))
        if (lib_milli_time() >= end_ms) return false;
    return true;
}

// It removes its marker only after it has let go of the lock.
bool has_ended() {
    return running() == 0 && (started == 0 || !spawn_isalive(started));
}

void forget() {
    started = 0;
    unlink(paths.active.c_str());
    unlink(paths.exit.c_str());
}

bool ask_to_finish(int limit_ms) {
    fts_writer_kill();
    return wait_until(limit_ms, has_ended);
}

bool fts_writer_spawn() {
    unlink(file_root("fts/fwriter.reload").c_str());
    std::vector<std::string> words = {file_root("parlevofts"), "bstart", kalto_path()};
    for (int option = 0; option < fts_option_count; option++)
        words.insert(words.end(), {std::to_string(option), ini_fts_lookup(option)});

    dmsg("Starting fts writer...\n");
    const spawned child = lib_spawn_unheard(words);
    if (!child) {
        emsg("Could not fts spawn %.500s [%s]\n", child.error.c_str(), words[0].c_str());
        return false;
    }
    started = child.pid;
    return true;
}

bool has_reported() {
    wait_until(start_wait_ms, [] { return lib_exists(paths.active) || !spawn_isalive(started); });
    if (!lib_exists(paths.active)) {
        emsg("Failed to start fts writer\n");
        return false;
    }
    dmsg("Started fts writer\n");
    return true;
}

const dies_with_us indexer{[] {
    fts_writer_kill();
    fts_writer_kill_now();
}};

}  // namespace

bool fts_writer_init() {
    set_paths();
    if (running() != 0) ask_to_finish(leftover_wait_ms);
    return fts_writer_end() && fts_writer_spawn() && has_reported();
}

bool fts_writer_stop() {
    restart = {};
    if (started == 0) {
        imsg("No FTS Writer to stop\n");
        return true;
    }
    pmsg("Stopping fts writer...\n");
    if (!ask_to_finish(stop_wait_ms)) {
        emsg("Failed to stop fts writer\n");
        return false;
    }
    forget();
    pmsg("Stopped FTS writer\n");
    return true;
}

bool fts_writer_end() {
    set_paths();
    restart = {};
    if (started != 0) spawn_kill(started);  // it may not have taken the lock yet
    fts_writer_kill_now();
    if (!wait_until(kill_wait_ms, has_ended)) {
        emsg("Failed to stop fts writer\n");
        return false;
    }
    forget();
    return true;
}

void fts_writer_check() {
    const int64_t now_ms = lib_milli_time();
    if (started != 0 && has_ended()) {
        forget();
        if (restart.at_ms != 0 && now_ms - restart.at_ms > longest_pause_ms) restart = {};  // the last one did well
        restart.at_ms = now_ms + restart.pause_ms;
        emsg("The fts writer has ended; see log/fts.log. It is started again in %d seconds\n",
             int(restart.pause_ms / 1000));
        restart.pause_ms = std::min(2 * restart.pause_ms, longest_pause_ms);
    } else if (started == 0 && restart.at_ms != 0 && now_ms >= restart.at_ms) {
        restart.at_ms = fts_writer_spawn() ? now_ms : now_ms + restart.pause_ms;
    }
}

void fts_writer_kill() {
    if (running() != 0 || started != 0) file_create(paths.exit);
}

void fts_writer_kill_now() {
    if (const pid_t pid = running()) kill(pid, SIGKILL);
}

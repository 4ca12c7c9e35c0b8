// parlevofts: keeps the full-text index. The server starts it (discussions/fts_writer.h) as
//
//     parlevofts bstart <data directory> [<option number> <value>]...
//
// and from then on the two meet only through the files in <data directory>/fts. It ends when fwriter.exit appears
// there, and always with status 0: what went wrong is in log/fts.log.
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <map>
#include <string>
#include <utility>

#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_spawn.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "fts/fts_work.h"
#include "indexer/indexer_log.h"

namespace {

constexpr const char* fts_version = "FTS Writer Linux 1.0f (" __DATE__ " " __TIME__ ")";
constexpr int pause_ms = 100;  // the server waits for our end, so we look often

struct control_files {
    std::string exit, active, lock;

    // With the lock file its directory has gone, and nobody could ask us to end any more.
    bool ask_to_end() const { return lib_exists(exit) || !lib_exists(lock); }
};

std::map<int, std::string> read_options(int argc, char** argv) {
    std::map<int, std::string> options;
    for (int i = 3; i + 1 < argc; i += 2) options[str_to_int(argv[i])] = argv[i + 1];
    return options;
}

void keep_index(const std::string& data_dir, std::map<int, std::string>& options, const control_files& control) {
    const auto main_is_exit = [&control, asked = time_t{0}, answer = false]() mutable {
        if (const time_t now = time_now(); std::exchange(asked, now) != now) answer = control.ask_to_end();
        return answer;
    };
    wmsg("%s Doing Init...\n", fts_version);
    fts_work work = fts_main_init(
        data_dir, [&](int option) { return options[option]; }, main_is_exit);
    wmsg("******* %s Init OK ***\n", fts_version);
    while (!work.index.failed && !control.ask_to_end()) {
        fts_background(work);
        do_log_flush();
        lib_msleep(pause_ms);
    }
    fts_main_free(work);
    wmsg("******* %s Exiting ***\n", fts_version);
}

}  // namespace

time_t time_now() {
    return time(nullptr);
}

int main(int argc, char** argv) {
    lib_open_standard_files();
    if (argc < 3 || std::string_view(argv[1]) != "bstart") {
        puts("ERROR: parlevofts should only be started by parlevo server");
        return 0;
    }
    signal(SIGHUP, SIG_IGN);   // the terminal that the server was started from may go
    signal(SIGXFSZ, SIG_IGN);  // a limit on the size of files is a failed write like any other

    const std::string data_dir = argv[2];
    std::map<int, std::string> options = read_options(argc, argv);
    const control_files control{data_dir + "/fts/fwriter.exit", data_dir + "/fts/fwriter.active",
                                data_dir + "/fts/fwriter.now"};
    set_log_name(data_dir + "/log/fts.log");
    fts_set_log_level(str_to_int(options[int(fts_option::log_level)]));
    if (!lib_get_process_lock(control.lock)) {
        emsg("Another FTS process is already running\n");
        log_close();
        return 0;
    }
    file_create(control.active);
    keep_index(data_dir, options, control);

    // Whoever sees fwriter.active go may start the next indexer at once, so the lock goes before it.
    unlink(control.exit.c_str());
    log_close();
    lib_free_process_lock();
    unlink(control.active.c_str());
    return 0;
}

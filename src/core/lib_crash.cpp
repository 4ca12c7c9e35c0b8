#include "core/lib_crash.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>

#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/safe_file.h"
#include "containers/dmalloc.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/kalto_alert.h"

namespace {

constexpr unsigned cleanup_limit_s = 60;
constexpr int old_probe_signal = 16;  // older watchdogs ask with it whether we are alive; its default would kill us
constexpr int first_crash_test = 10, last_crash_test = 19;

// Without memory of its own, since it serves a damaged process.
constexpr int most_child_killers = 16;
void (*child_killers[most_child_killers])() = {};
int child_killer_count = 0;

volatile sig_atomic_t term_unlogged = 0;

// The report must be written when the fault was a full stack, too.
alignas(16) char fault_stack[256 * 1024];

void set_action(int signal, void (*handler)(int), int flags = 0) {
    struct sigaction action = {};
    action.sa_handler = handler;
    action.sa_flags = flags;
    sigaction(signal, &action, nullptr);
}

void unblock_all_signals() {
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
}

// We throw none, but the standard library does.
[[noreturn]] void crash_on_exception() {
    try {
        if (const std::exception_ptr thrown = std::current_exception()) std::rethrow_exception(thrown);
    } catch (const std::exception& thrown) {
        emsg("Uncaught exception: %s\n", thrown.what());
    } catch (...) {
    }
    sig_dump(SIGABRT);
}

// It holds passwords, so the copy is for our user's eyes only.
void save_settings_file() {
    std::string copy = file_root("log/crash/parlevosvr.ini");
    lib_mkdir(copy);
    std::optional<std::string> settings = lib_file_read(ini_file());
    if (!settings || !file_replace(copy, *settings, {.mode = 0600}))
        emsg("Could not copy [%s] to [%s]\n", ini_file().c_str(), copy.c_str());
}

// The sanitizers would end the process in their own way before the fault reached our handler.
#define FAULTS_ON_PURPOSE [[gnu::noinline, gnu::no_sanitize("address", "undefined")]]

FAULTS_ON_PURPOSE void write_through_null() {
    imsg("before NULL pointer ref\n");
    volatile int* volatile nowhere = nullptr;
    *nowhere = 1;
}

FAULTS_ON_PURPOSE void divide_by_zero() {
    imsg("before div by 0\n");
    volatile int dividend = 10, zero = 0;
    dividend = dividend / zero;
    raise(SIGFPE);  // on some processors the division does not trap
}

[[gnu::noinline]] void crash_at_depth(int depth) {
    depth > 1 ? crash_at_depth(depth - 1) : lib_crash();
    asm volatile("");  // or the calls would become jumps, which leave no frames
}

}  // namespace

bool lib_detach() {
    dmsg("lib_detach()\n");
    fflush(nullptr);
    pid_t child = fork();
    if (child < 0) {
        emsg("Detach(), fork failed %s\n", strerror(errno));
        return false;
    }
    if (child > 0) _exit(0);

    lib_set_main_thread();
    if (setsid() < 0) {
        emsg("Detach(), child setsid failed %s\n", strerror(errno));
        return false;
    }
    if (int null = open("/dev/null", O_RDWR); null >= 0) {
        for (int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO}) dup2(null, standard);
        if (null > STDERR_FILENO) close(null);
        imsg_console_gone();
    }
    dmsg("Detached\n");
    return true;
}

void sig_init() {
    make_backtrace();  // its first call loads a library, which is no work for a damaged process
    stack_t stack = {.ss_sp = fault_stack, .ss_flags = 0, .ss_size = sizeof fault_stack};
    sigaltstack(&stack, nullptr);

    for (int fault : {SIGFPE, SIGILL, SIGSEGV}) set_action(fault, sig_dump, SA_ONSTACK);
    for (int ignored : {SIGUSR1, old_probe_signal, SIGPIPE, SIGABRT}) set_action(ignored, SIG_IGN);
    set_action(SIGTERM, sig_term, SA_RESTART);
    dmalloc_handle_new(kalto_did_malloc_fail);
    std::set_terminate(crash_on_exception);
}

// The clean-up allocates and uses streams, which is not safe here and may hang or fault again. Either ends the process.
void sig_dump(int signal) {
    for (int each : {SIGALRM, SIGFPE, SIGABRT, SIGILL, SIGSEGV, SIGTERM, SIGHUP, SIGTRAP, SIGBUS, SIGQUIT})
        set_action(each, SIG_DFL);  // not SIGPIPE: a closed console or a dead child must not cut the report short
    alarm(cleanup_limit_s);
    unblock_all_signals();

    printf("sig_dump(%d)\n", signal);
    if (lib_is_main_thread()) lib_error_cleanup(signal);
    raise(SIGSEGV);
    _exit(128 + SIGSEGV);  // the first process of a container is not ended by its own signals
}

void sig_term(int) {
    set_action(SIGTERM, SIG_DFL);
    term_unlogged = 1;
    main_setexit();
}

void sig_log_term() {
    if (!term_unlogged) return;
    term_unlogged = 0;
    wmsg("Recevied a SIG_TERM - shutting down now\n");
}

dies_with_us::dies_with_us(void (*kill)()) {
    if (child_killer_count == most_child_killers) std::abort();  // at every start, so nobody can miss it
    child_killers[child_killer_count++] = kill;
}

void lib_error_cleanup(int code) {
    emsg("Exception Code=%d\n", code);
    imsg_flush();  // what led here is safe even if a later step faults
    crash_log_open();
    lib_bt();
    crash_log_generate();
    crash_log_close();
    kalto_did_crash();

    for (int i = 0; i < child_killer_count; i++) child_killers[i]();

    imsg_flush();
    save_settings_file();
}

void lib_crash() {
    emsg("Going to intentionally crash now since received crash command\n");
    write_through_null();
}

void lib_crash2() {
    crash_at_depth(3);
}

void lib_crash_test() {
    int test = ini_get_int(setting::test_value);
    if (test < first_crash_test || test > last_crash_test) return;
    emsg("Going to intentionally crash now since ini value test_value=%d\n", test);
    test == first_crash_test ? divide_by_zero() : write_through_null();
    emsg("Should not be here - should have crashed\n");
}

void lib_test() {
    dmsg("lib_test.1\n");
    int free_mb = lib_disk_free_mb();
    dmsg("lib_test.2\n");
    if (free_mb >= 0)
        imsg("Free disk space=%s MB\n", lib_comma(free_mb).c_str());
    else
        dmsg("Can't work out free disk space\n");
}

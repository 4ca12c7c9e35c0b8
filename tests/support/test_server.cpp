/*
 * Builds an installation in a scratch directory, runs the real server there and talks to it
 * through files, signals and HTTP. The constructor lays out data and settings, start launches the
 * program and waits for its heartbeat file, and the calls after that need a started server
 * wherever they use running_. end_expected_ separates an end that the test asked for from a sudden
 * death, which the destructor reports. Polling with eventually joins the steps, since the server
 * does its part in its own time.
 */
#include "support/test_server.h"

#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <sstream>

#include <gtest/gtest.h>

namespace fs = std::filesystem;

namespace {

constexpr const char* settings_file = "parlevosvr.ini";
constexpr const char* heartbeat_file = "work/parlevo.active";
constexpr const char* programs[] = {"parlevosvr", "parlevowatch", "parlevodns", "parlevofts"};
constexpr const char* flushed_logs[] = {"info", "users", "actions", "email_in", "email_out", "ex_process"};

std::string first_word(const std::string& line) {
    return line.substr(0, line.find(' '));
}

}  // namespace

test_server::test_server(std::string_view settings, long disk_kb) {
    // Mounted before anything is copied, because the mount hides what the directory held until
    // then.
    if (disk_kb > 0) disk_ = std::make_unique<small_disk>(dir(), disk_kb);
    fs::copy(source_path("data"), dir(), fs::copy_options::recursive);
    // Started through links in this directory, the programs have command lines that begin with its
    // path, which is how processes() finds them.
    for (const char* program : programs) fs::create_symlink(program_path(program), path(program));
    fs::copy(path("user_fields.eg"), path("user_fields.dat"));
    fs::copy(path("user_fields.eg"), path("user_fields.default"));
    fs::copy(path("permission_groups.eg"), path("permission_groups.dat"));

    std::ostringstream usual;
    usual << "path " << dir() << "\ndomain test.example\n"
          << "port " << port << "\nextra_ports " << port << "\n"
          << "ssl_port " << ssl_port << "\nextra_ssl_ports " << ssl_port << "\n"
          << "languages English\nerror_auto_restart false\njabber_gateways_enabled false\n";
    for (const char* log : flushed_logs) usual << "log_" << log << " on 10MB 2 flush\n";
    // The usual lines are written first, as set() then lets the caller's lines replace those of
    // the same name.
    write(settings_file, usual.str());
    set(settings);
}

test_server::~test_server() {
    if (running_) {
        if (!end_expected_ && !running_->running()) ADD_FAILURE() << "The server died:\n" << console();
        running_->signal(SIGKILL);
        wait();
    }
    // Until none is left: a watchdog may just be starting a new server.
    eventually([&] {
        const std::vector<pid_t> left = processes();
        for (pid_t each : left) kill(each, SIGKILL);
        // A round that found something counts as a failure, even though it sent its kills; only a
        // later look that finds nothing ends the wait.
        return left.empty();
    });
}

pid_t test_server::pid_on_file() const {
    // A missing file reads as "", which atoi turns into 0.
    return std::atoi(read("work/parlevo.pid").c_str());
}

// The watchdog, the lookup program and a detached server are not our children; their command lines give them away.
std::vector<pid_t> test_server::processes() const {
    std::vector<pid_t> found;
    std::error_code gone;
    for (fs::directory_iterator entry("/proc", gone), end; entry != end; entry.increment(gone)) {
        // Names in /proc that are not numbers give 0 and are passed over.
        const pid_t each = std::atoi(entry->path().filename().c_str());
        if (each > 0 && read_file(entry->path() / "cmdline").starts_with(dir() + "/")) found.push_back(each);
    }
    return found;
}

std::string test_server::all_logs() const {
    std::string text;
    for (const auto& entry : fs::recursive_directory_iterator(path("log")))
        if (entry.is_regular_file()) text += read_file(entry.path());
    return text;
}

bool test_server::wait_for(std::string_view name, std::string_view text, std::chrono::milliseconds limit) const {
    return eventually([&] { return contains(read(name), text); }, limit);
}

void test_server::set(std::string_view settings) const {
    std::string text(settings);
    if (!text.empty() && !text.ends_with('\n')) text += '\n';
    // With a line end in front, each given line can be found by "\n" and its first word. The blank
    // or line end after the word keeps names apart: a new "port 80" replaces "port 4000" but
    // leaves "port_x 1" alone.
    const std::string given = "\n" + text;
    std::istringstream old(read(settings_file));
    for (std::string line; std::getline(old, line);) {
        const std::string start = "\n" + first_word(line);
        if (!contains(given, start + " ") && !contains(given, start + "\n")) text += line + "\n";
    }
    write(settings_file, text);
}

std::vector<std::string> test_server::command_line(const std::vector<std::string>& options) const {
    std::vector<std::string> line = {path("parlevosvr"), "-ini", path(settings_file)};
    line.insert(line.end(), options.begin(), options.end());
    return line;
}

bool test_server::start(const std::vector<std::string>& options) {
    std::vector<std::string> line = command_line(options);
    line.push_back("-nodetach");
    // A heartbeat left by an earlier run would pass for the sign of this one.
    fs::remove(path(heartbeat_file));
    running_ = std::make_unique<process>(line);
    eventually([&] { return exists(heartbeat_file) || !running_->running(); }, 90s);
    // A failed start is reported to the caller here, so the destructor must not count it as a
    // sudden death again.
    end_expected_ = !running_->running() || !exists(heartbeat_file);
    if (end_expected_) std::cout << "The server did not start:\n" << console();
    return !end_expected_;
}

int test_server::stop() {
    return end_by(SIGTERM);
}

int test_server::end_by(int signal) {
    running_->signal(signal);
    return wait();
}

// In the middle of a hook, or of the allocator, the outcome would differ from run to run.
int test_server::crash() {
    const std::string status = "/proc/" + std::to_string(pid()) + "/status";
    // S is the sleeping state of the main thread, which /proc shows while it waits for something
    // to do.
    EXPECT_TRUE(eventually([&] { return contains(read_file(status), "State:\tS"); })) << "It never comes to rest";
    return end_by(SIGSEGV);
}

int test_server::wait() {
    // Set before waiting, so that the destructor takes this end for a wanted one. The status is -1
    // if the server still runs when the wait gives up.
    end_expected_ = true;
    const int status = running_->wait();
    if (contains(console(), "Sanitizer:") || contains(console(), "runtime error:")) ADD_FAILURE() << console();
    return status;
}

run_result test_server::tool(const std::vector<std::string>& options) const {
    return run(command_line(options));
}

std::string test_server::command(std::string_view line) const {
    // Otherwise the reply to an earlier command could be read as the answer to this one.
    fs::remove(path("work/parlevo.reply"));
    write("work/test.cmd", std::string(line) + "\n");
    // The rename puts the file in place in one step, so the server cannot read a half-written
    // command. Its disappearance is then taken as the sign that the command was handled.
    fs::rename(path("work/test.cmd"), path("work/parlevo.cmd"));
    eventually([&] { return !exists("work/parlevo.cmd"); });
    return read("work/parlevo.reply");
}

bool test_server::reload() const {
    write("work/parlevo.reload", "x");
    if (!eventually([&] { return !exists("work/parlevo.reload"); })) return false;
    // The marker goes before the work begins. Command files are read after it, and an empty line gets no reply.
    command("");
    // command() does not tell whether its wait ran out, but a command file that is still there
    // does.
    return !exists("work/parlevo.cmd");
}

http_reply test_server::get(std::string_view target, std::string_view headers) const {
    return http_exchange(port, get_request(target, headers));
}

http_reply test_server::post(const form_fields& fields, std::string_view headers) const {
    return http_exchange(port, post_request("/parlevo", form_text(fields), headers));
}

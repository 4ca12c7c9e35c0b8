// test_server.h: the real programs in an installation of their own, on free ports.
//
//     test_server server("max_chans 5\n");
//     ASSERT_TRUE(server.start());
//     EXPECT_EQ(server.get("/blank.htm").body, "<html></html>");
//
// When the object goes, everything that runs from its directory is killed. A server that died without the test
// having asked for its end fails the test, and so does a sanitizer's report.
#pragma once

#include <memory>

#include "support/net.h"
#include "support/process.h"

// Settings for a test that looks for secrets in the logs.
inline const std::string every_log_on =
    "log_debug on 50MB 2 flush\nlog_tcp_data on 50MB 2 flush\nlog_messages on 50MB 2 flush\n";

class test_server {
public:
    // Lays out the default installation and a settings file: the given lines first, so that they win, then path,
    // domain test.example, the ports, English only, no restart after a crash, and no gateways.
    // With disk_kb it all stands on a file system of that size (see disk()).
    explicit test_server(std::string_view settings = "", long disk_kb = 0);
    ~test_server();

    const int port = free_port(), ssl_port = port + 1;

    const std::string& dir() const { return dir_.path(); }
    std::string path(std::string_view name) const { return dir_ / name; }
    std::string read(std::string_view name) const { return read_file(path(name)); }
    void write(std::string_view name, std::string_view bytes) const { write_file(path(name), bytes); }
    bool exists(std::string_view name) const { return file_exists(path(name)); }
    // Waits until the file holds the text. Most logs reach the disk only every 10 seconds; ours are set to "flush".
    bool wait_for(std::string_view name, std::string_view text, std::chrono::milliseconds limit = 30s) const;
    std::string all_logs() const;  // one after another; complete once the server has stopped
    const small_disk& disk() const { return *disk_; }
    void set(std::string_view settings) const;  // these lines replace those of the same names

    // Runs parlevosvr in the foreground; true once its main loop runs.
    bool start(const std::vector<std::string>& options = {});
    int stop();              // SIGTERM; the exit status
    int end_by(int signal);  // the exit status
    int crash();             // SIGSEGV, once it has finished what it is doing; the exit status
    int wait();              // for an end that the test has caused in another way
    pid_t pid() const { return running_->pid(); }
    pid_t pid_on_file() const;             // also of a server that has detached or was restarted; 0 when there is none
    std::vector<pid_t> processes() const;  // all that run from this installation
    std::string console() const { return running_->output(); }

    run_result tool(const std::vector<std::string>& options) const;  // parlevosvr -ini FILE options, to its end
    std::string command(std::string_view line) const;                // through work/parlevo.cmd; the reply
    bool reload() const;                                             // true when the new settings are in force

    http_reply get(std::string_view target, std::string_view headers = "") const;
    http_reply post(const form_fields& fields, std::string_view headers = "") const;  // to /parlevo

private:
    std::vector<std::string> command_line(const std::vector<std::string>& options) const;

    scratch_dir dir_;
    std::unique_ptr<small_disk> disk_;
    std::unique_ptr<process> running_;
    bool end_expected_ = false;
};

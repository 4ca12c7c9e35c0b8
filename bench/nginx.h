// nginx.h: the yardstick: one nginx process that serves a directory, plain and over TLS, and logs no requests.
#pragma once

#include <memory>
#include <stdexcept>
#include <string>

#include "support/net.h"
#include "support/process.h"

class nginx {
public:
    // Give it the key and the certificate of the server it is compared with, so that handshakes cost the same.
    nginx(const std::string& key_file, const std::string& certificate_file) {
        std::string settings = "daemon off; master_process off; pid nginx.pid;\n"
                               "events { worker_connections 2048; }\n"
                               "http { access_log off; keepalive_timeout 1h; default_type text/html;\n";
        for (const char* kind : {"client_body", "proxy", "fastcgi", "uwsgi", "scgi"})
            settings += std::string(kind) + "_temp_path temp;\n";
        settings += "server { root files; ssl_protocols TLSv1.2 TLSv1.3;\n";
        settings += "listen 127.0.0.1:" + std::to_string(port) + ";\n";
        settings += "listen 127.0.0.1:" + std::to_string(ssl_port) + " ssl;\n";
        settings += "ssl_certificate_key " + key_file + "; ssl_certificate " + certificate_file + "; } }\n";
        write_file(dir_ / "nginx.conf", settings);

        running_ = std::make_unique<process>(
            std::vector<std::string>{"/usr/sbin/nginx", "-p", dir_.path(), "-c", "nginx.conf", "-e", "stderr"});
        eventually([&] { return !running_->running() || connection::to(port); });
        if (!running_->running()) throw std::runtime_error("nginx did not start: " + running_->output());
    }

    const int port = free_port(), ssl_port = port + 1;

    void serve(const std::string& name, std::string_view bytes) const { write_file(dir_ / ("files/" + name), bytes); }
    pid_t pid() const { return running_->pid(); }

private:
    scratch_dir dir_;
    std::unique_ptr<process> running_;
};

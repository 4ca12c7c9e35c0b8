// loaded_settings.h: for tests that call the server's functions in their own process. An empty installation whose
// settings are in force and whose logs are written.
#pragma once

#include "base/emsg.h"
#include "base/lib_crash.h"
#include "base/lib_path.h"
#include "core/ini.h"
#include "support/scratch.h"

class loaded_settings {
public:
    explicit loaded_settings(std::string_view lines = "") {
        lib_set_main_thread();
        ini_free();
        ini_setini(file());
        load(lines);
        lib_init();
        imsg_set_enabled(true);
    }
    ~loaded_settings() {
        imsg_set_enabled(false);
        imsg_close();
    }

    // As a reload does, from a file of these lines and the path.
    bool load(std::string_view lines) const {
        write_file(file(), "path " + dir.path() + "\n" + std::string(lines));
        return ini_load();
    }
    std::string file() const { return dir / "parlevosvr.ini"; }
    std::string log(const std::string& name) const {
        imsg_flush();
        return read_file(dir / ("log/" + name + ".log"));
    }

    const scratch_dir dir;
};

// data_dir.h: makes the test's own process a main process with settings and open logs in an empty data directory.
#pragma once

#include "base/emsg.h"
#include "base/lib_path.h"
#include "core/ini.h"
#include "core/lib_crash.h"
#include "support/scratch.h"

class data_dir : public scratch_dir {
public:
    explicit data_dir(std::string_view settings = "") {
        lib_set_main_thread();
        ini_setini(*this / "parlevosvr.ini");
        load(settings);
        lib_init();
        imsg_set_enabled(true);
    }
    ~data_dir() {
        imsg_set_enabled(false);
        imsg_close();
        ini_free();
    }

    void load(std::string_view settings) const {
        write_file(ini_file(), std::string(settings) + "\npath " + path() + "\ndomain test.example\n");
        ini_load();
    }

    // All that was written to log/<name>.log so far.
    std::string log(const std::string& name) const {
        imsg_flush();
        return read_file(*this / ("log/" + name + ".log"));
    }
};

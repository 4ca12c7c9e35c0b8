// lang_site.h: an installation that has only what the language tests write into it; also their working directory.
#pragma once

#include <unistd.h>

#include <gtest/gtest.h>

#include "base/emsg.h"
#include "core/ini.h"
#include "core/lib_crash.h"
#include "support/scratch.h"
#include "web/lang.h"

class lang_site : public testing::Test {
protected:
    void SetUp() override {
        lib_set_main_thread();  // only the main process reports
        ASSERT_EQ(chdir(dir_.path().c_str()), 0);
        set("");
    }
    void TearDown() override { lang_free(); }

    void write(std::string_view name, std::string_view text) { write_file(dir_ / name, text); }
    std::string read(std::string_view name) { return read_file(dir_ / name); }
    std::string path(std::string_view name) { return dir_ / name; }

    // These settings in place of all earlier ones.
    void set(const std::string& settings) {
        write("parlevosvr.ini", settings + "\npath " + dir_.path() + "\n");
        ini_free();
        ini_setini(path("parlevosvr.ini"));
        ASSERT_TRUE(ini_load());
    }

    template <typename Action>
    static std::string console_of(Action action) {
        testing::internal::CaptureStdout();
        action();
        return testing::internal::GetCapturedStdout();
    }

    // Loads English and then this language, and makes it current. The result is what the console said of it.
    std::string load_test_language(std::string_view phrases, std::string_view data = "") {
        write("lang/English.txt", "");
        write("lang/English.dat", "");
        write("lang/Test.txt", phrases);
        write("lang/Test.dat", data);
        std::string console = console_of([] { lang_init_do("English,Test"); });
        lang_set_num(1);
        return console;
    }

private:
    scratch_dir dir_;
};

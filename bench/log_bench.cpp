// What a log call costs a request, beside the platform's fprintf of the same line into a buffered file.
#include <chrono>
#include <cstdio>

#include "base/emsg.h"
#include "base/outside.h"
#include "core/ini.h"
#include "core/lib_crash.h"
#include "support/scratch.h"

namespace {

// Gives the mean over all calls, loop included: 30 ms in total prints as 100 ns. Taking the
// callable by its own type lets the compiler inline it, which a std::function would hinder.
template <class work>
void measure(const char* what, work once) {
    constexpr int calls = 300'000;
    auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < calls; i++) once(i);
    std::chrono::duration<double, std::nano> spent = std::chrono::steady_clock::now() - start;
    printf("%-48s %7.0f ns\n", what, spent.count() / calls);
}

}  // namespace

int main() {
    scratch_dir dir;
    write_file(dir / "ini", "path " + dir.path() + "\nlog_info on 500MB 1 no-flush\n");
    lib_set_main_thread();
    ini_setini(dir / "ini");
    ini_load();
    imsg_set_enabled(true);

    // Grows by whole lines of 43 bytes, so it ends at 94 lines or 4,042 bytes.
    std::string request;
    while (request.size() < 4000) request += "Accept: text/html, application/xml; q=0.9\r\n";
    FILE* plain = fopen((dir / "plain").c_str(), "w");

    // The next three measurements format the same line with the same arguments, so their figures
    // differ by what each call does besides.
    static constexpr char line[] = "Request %d from %s: cmd=%s took %d ms\n";
    measure("fprintf", [&](int i) { fprintf(plain, line, i, "192.0.2.1", "show_main", 3); });
    measure("dmsg, log off (the crash report's ring only)", [&](int i) { dmsg(line, i, "192.0.2.1", "show_main", 3); });
    measure("imsg, log on", [&](int i) { imsg(line, i, "192.0.2.1", "show_main", 3); });
    measure("cdmsg of 4 KB, log off", [&](int) { cdmsg("Read {%s}\n", request.c_str()); });
    measure("masking 4 KB", [&](int) { secret_mask(request); });
    fclose(plain);
}

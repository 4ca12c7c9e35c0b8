// Any bytes as a template and as a definition file. A page must also be the same with the cache and without it.
#include <cstdint>
#include <cstdlib>

#include "base/lib_path.h"
#include "base/lib_text.h"
#include "core/ini.h"
#include "support/scratch.h"
#include "web/lang.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

// Too long for an operand: a page that includes itself twice would rightly be shown 2^50 times.
const std::string page_name(120, 'p');

constexpr int max_rows = 40;  // in all, since nested blocks multiply
int rows_left = 0;

// These read differently from one time to the next, or with the cache.
constexpr std::string_view unsteady_names[] = {"unique_count", "uptime", "tpl_cache"};

const scratch_dir& site() {
    static const scratch_dir dir;
    return dir;
}

void two_rows() {
    for (const char* name : {"<one>", ""}) {
        if (rows_left-- <= 0) return;
        tpl_set("name", name);
        tpl_show_cb();
    }
}

std::string shown(bool for_client, const char* cache) {
    cmd_request_reset();
    cmd_set_client_mode(for_client);
    ini_set_by_name("tpl_cache", cache);
    lang_set("Test");
    tpl_set("a", "1234567");
    tpl_set("b", "\"é\" <b> & a:b|c\r\n:-) http://a.example/ $$Hi$$ ||a||");
    tpl_set_input("c", "<typed>");
    rows_left = max_rows;
    tpl_set_callback(two_rows);
    tpl_set_callback_sub(two_rows);
    tpl_set_callback1([] { tpl_show_sub("open"); });
    return tpl_show_text(page_name);
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    const std::pair<const char*, std::string> files[] = {
        {"parlevosvr.ini", "path " + site().path() + "\nlanguages Test\nsmtp_pass sesame\n"},
        {"lang/Test.txt", "W:Hi\n:Ho ||a|| ||name\n"},
        {"lang/Test.dat", ""},
        {"tpl/std_define.txt", "x=$$Hi$$\nhead_tags_get=get\n"},
    };
    for (const auto& [name, text] : files) write_file(site() / name, text);
    for (const std::string tree : {"tpl/", "tplzk/"}) {
        write_file(site() / (tree + "open"), "||ifdef||name||||begin_line||||name||");
        write_file(site() / (tree + "close"), "||end_sub||||else||||endif||");
        write_file(site() / (tree + "again"), "x||include||again||");
    }
    ini_setini(site() / "parlevosvr.ini");
    if (!ini_load()) abort();
    lang_init();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    if (str_contains(input, "..")) return 0;  // an author may include any file; the fuzzer stays in its site
    const bool for_client = size % 4 == 0;
    const std::string path = site() / ((for_client ? "tplzk/" : "tpl/") + page_name);
    write_file(path, input);
    tpl_cache_clear();

    const std::string from_file = shown(for_client, "false");
    shown(for_client, "true");
    bool steady = true;
    for (const std::string_view name : unsteady_names) steady = steady && !strstri(input, name);
    if (shown(for_client, "true") != from_file && steady) abort();
    tpl_cache_show_to(page_name, [](std::string_view) {});

    tpl_list definitions;
    tpl_init_file(path, definitions);
    return 0;
}

#include "web/tpl_path.h"

#include "base/dlib.h"
#include "base/lib_path.h"
#include "web/lang.h"

namespace {

bool is_pages = false, is_help = false, is_zelvik_client = false;

}  // namespace

void file_set_is_pages(bool on) {
    is_pages = on;
}

void file_set_is_help(bool on) {
    is_help = on;
}

void file_set_zelvik_client(bool on) {
    is_zelvik_client = on;
}

bool file_is_pages() {
    return is_pages;
}

bool file_is_help() {
    return is_help;
}

bool file_is_zelvik_client() {
    return is_zelvik_client;
}

std::string file_tpl3(std::string_view base, std::string_view name, std::string_view lang, std::string_view set) {
    std::string path;
    if (!lang.empty() && !set.empty() && lib_exists(path = path_join({base, lang, set, name}))) return path;
    if (!lang.empty() && lib_exists(path = path_join({base, lang, name}))) return path;
    if (!set.empty() && lib_exists(path = path_join({base, set, name}))) return path;
    return path_join({base, name});
}

std::string file_tpl2(std::string_view base, std::string_view name) {
    return file_tpl3(base, name, lang_current(), lang_get_tpl_name());
}

std::string file_tpl(std::string_view name) {
    return file_tpl2(file_root(file_tpl_tree()), name);
}

std::string_view file_tpl_tree() {
    if (is_pages) return "pages";
    if (is_help) return "help";
    return is_zelvik_client ? "tplzk" : "tpl";
}

// What is served from the data directory: the static paths, the pages that a path names, and the commands that show a
// template or its text.
#include "web/cmd_files.h"

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/lib_active.h"
#include "web/chains.h"
#include "web/cmd.h"
#include "web/content_type.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/routes.h"
#include "web/sounds.h"
#include "web/tpl.h"
#include "web/tpl_path.h"

namespace {

// show_named_page cuts a longer name here before it looks for the file, so the existence test and
// tpl_show get the same shortened name.
constexpr size_t max_page_name_bytes = 100;

void allow_caching() {
    h_set_cache(true);
    h_set_cache_expires(true);
}

// ---- Static files

std::string logged_mapping(const char* kind, std::string_view path, std::string file) {
    dmsg("%s was=[%s]\n", kind, std::string(path).c_str());
    dmsg("%s is=[%s]\n", kind, file.c_str());
    return file;
}

// With testing on, a path that begins with "img/itest" is exchanged for "img/plus.gif" before it
// is mapped, so the log shows the exchanged path and not the requested one.
std::string image_file(std::string_view path) {
    if (path.starts_with("img/itest") && ini_true(setting::testing)) path = "img/plus.gif";
    return logged_mapping("img", path, cmd_real_image_name(path));
}

std::string sound_file(std::string_view path) {
    return logged_mapping("sound", path, sound_real_name(path));
}

// The prefix "tplsource/" is only a name in the URL: the file name is taken from the path and
// looked up in tpl/.
std::string template_source(std::string_view path) {
    return file_root("tpl/" + lib_file_name_only(path));
}

// `file` gets the whole request path with its prefix and gives the path of the file to send.
// `cacheable` decides whether cmd_web_tpl allows caching before it sends.
struct static_tree {
    std::string_view prefix;
    std::string (*file)(std::string_view path);
    bool cacheable;
};

// Nothing else of the data directory is ever served.
constexpr static_tree static_trees[] = {
    {"img/", image_file, true}, {"sounds/", sound_file, true}, {"include/", file_root, true},
    {"js/", file_root, true},   {"css/", file_root, true},     {"tplsource/", template_source, false},
};

// Each prefix here needs a row in static_trees as well, because cmd_web_tpl looks the path up
// again there. A prefix without such a row would leave its loop with nothing sent.
const route_table routes{
    {"img/", cmd_web_tpl}, {"sounds/", cmd_web_tpl}, {"include/", cmd_web_tpl},
    {"js/", cmd_web_tpl},  {"css/", cmd_web_tpl},    {"tplsource/", cmd_web_tpl},
};

// ---- Pages by their path

// The page is shown only when it lies in that directory itself, not merely in that of a language or template set.
void show_named_page(std::string_view directory, std::string_view name) {
    // Tested before the name is joined to the directory, since ".." could lead out of it. A
    // harmless name such as "a..b" is refused too.
    if (str_contains(name, "..")) return cmd_okf(false, "Invalid page (%s)", cmd_echo(name).c_str());
    const std::string page(name.substr(0, max_page_name_bytes));
    if (!lib_exists(file_root(std::string(directory) + "/" + page)))
        return cmd_ok_langf(false, "Page does not exist (%s)", cmd_echo(page).c_str());
    // tpl_show gets only the bare page name, so the choice of directory travels in this flag. It
    // must be cleared again afterwards: a return between the two calls would leave it set for
    // later templates.
    file_set_is_pages(directory == "pages");
    tpl_show(page);
    file_set_is_pages(false);
}

// ---- Commands that name a template in the field of their own name

// Null, and answered, when it is not a plain file name.
const std::string* named_file(std::string_view field) {
    const std::string& name = form_find(field);
    // An empty field passes, so callers can get a pointer to an empty string and go on with it.
    // Null means that the reply has been given and the caller must just return.
    if (name.empty() || outside_name_ok(name)) return &name;
    cmd_ok_langf(false, "Invalid name (%s)", cmd_echo(name).c_str());
    return nullptr;
}

// The directory is joined to the name without a separator, so it must end in "/": "tpl/" and
// "a.htm" give "tpl/a.htm".
void show_source(std::string_view field, const std::string& directory) {
    const std::string* name = named_file(field);
    if (!name) return;
    cmd_plain("Contents of " + directory + *name + ":\r\n");
    // A file that cannot be read adds nothing, and the reply is then the heading alone.
    hprint(lib_file_read(file_root(directory + *name)).value_or(""));
}

void cmd_get_tpl_cache(chan&) {
    const std::string* name = named_file("cmd_get_tpl_cache");
    if (!name) return;
    cmd_plain("Contents of " + *name + ":\r\n");
    tpl_cache_show_to(*name, hprint);
}

void cmd_show(chan&) {
    if (const std::string* name = named_file("cmd_show")) tpl_show(*name);
}

// Three commands end here. The form's cmd_get_js is preferred to cmd_get_js2 as soon as it is
// defined, even when empty, and cmd_get_js3 is read only when the chosen field is empty. In that
// last case no_main_window is set as well, whether or not cmd_get_js3 has a value.
void cmd_get_js(chan&) {
    std::string name = form_find(form_def("cmd_get_js") ? "cmd_get_js" : "cmd_get_js2");
    if (name.empty()) {
        name = form_find("cmd_get_js3");
        tpl_set("no_main_window", "true");
    }
    allow_caching();
    if (str_contains(name, "..")) return cmd_okf(false, "Invalid file name (%s)\b", cmd_echo(name).c_str());
    // The name of the file is passed on here, not that of the command, and only once it has got
    // past the test above.
    kalto_set_cmd(name);
    tpl_show(name);
}

// cmd_show stands in two chains with different matching: without_token for no_user, either for
// any_user. cmd_get_js is listed for any_user, while its two variants are listed for no_user.
const command_table commands{
    {chain::no_user, 17, "cmd_get_tpl", match::either, [](chan&) { show_source("cmd_get_tpl", "tpl/"); }},
    {chain::no_user, 18, "cmd_get_tpl_cache", match::either, cmd_get_tpl_cache},
    {chain::no_user, 20, "cmd_get_tplzk", match::either, [](chan&) { show_source("cmd_get_tplzk", "tplzk/"); }},
    {chain::no_user, 23, "cmd_get_help", match::either, [](chan&) { show_source("cmd_get_help", "help/"); }},
    {chain::no_user, 24, "cmd_show", match::without_token, cmd_show},
    {chain::no_user, 31, "cmd_get_js2", match::either, cmd_get_js},
    {chain::no_user, 32, "cmd_get_js3", match::either, cmd_get_js},
    {chain::any_user, 15, "cmd_show", match::either, cmd_show},
    {chain::any_user, 17, "cmd_get_js", match::either, cmd_get_js},
};

}  // namespace

// "img/en/blue/plus.gif" loses "img", then gives "en" as language and "blue" as set, which leaves
// "plus.gif". "img/en/plus.gif" gives a language only, and "img/plus.gif" neither. Slashes beyond
// these stay in the name.
std::string cmd_real_image_name(std::string_view path) {
    std::string_view name = str_cut(path, '/').after, language, set;
    if (str_contains(name, "/")) language = getword(name, '/');
    if (str_contains(name, "/")) set = getword(name, '/');
    return file_tpl3(file_root("img"), name, language, set);
}

void cmd_web_tpl(chan& c) {
    const std::string& path = c.head->path;
    imsg("request of file (%s)\n", path.c_str());
    for (const static_tree& tree : static_trees) {
        if (!path.starts_with(tree.prefix)) continue;
        if (tree.cacheable) allow_caching();
        const std::string file = tree.file(path);
        // The type comes from the mapped file, not from the requested path, so an image that
        // image_file has exchanged is sent with the type of what is really sent.
        return cmd_web_file(c, file, lib_content_type(lib_file_name(file)));
    }
}

void cmd_web_pages(chan&, std::string_view name) {
    show_named_page("pages", name);
}

void cmd_web_pages_tpl(chan&, std::string_view name) {
    show_named_page("tpl", name);
}

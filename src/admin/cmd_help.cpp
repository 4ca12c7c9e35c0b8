#include "admin/cmd_help.h"

#include <algorithm>

#include "admin/help_search.h"
#include "base/dir.h"
#include "base/dlib.h"
#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/outside.h"
#include "base/safe_file.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tollmere.h"
#include "users/popauth.h"
#include "users/pref_table.h"
#include "web/changes.h"
#include "web/decode.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/routes.h"
#include "web/tpl.h"
#include "web/tpl_path.h"
#include "web/tpl_tables.h"

namespace {

constexpr size_t max_pages = 99;
constexpr std::string_view unsearched_pages[] = {"search.htm", "notfound.htm", "x.htm", "top.htm", "head.htm"};

// Says across a restart that the cache is out of date.
constexpr const char* stale_marker = "help/cache/stale";

bool help_files_built = true;

std::string cache_path(std::string_view page) {
    return file_root("help/cache/" + lang_current() + "/" + lang_get_tpl_name() + "/" + std::string(page));
}

// ---- Pages with rows

void smiley_rows() {
    for (int i = 0; i < lib_smiley_count(); i++) {
        tpl_set("smiley_from", lib_smiley_from(i));
        tpl_set("smiley_to", lib_smiley_to(i));
        tpl_show_cb();
    }
}

void download_rows() {
    const auto row = [](std::string_view platform, const std::string& name) {
        tpl_set("im_platform", platform);
        tpl_set("im_name", name);
        tpl_set("im_href", "/files/" + name);
        tpl_set_if("im_missing", !lib_is_file(file_root(name)), "true");
        tpl_show_cb();
    };
    row("Windows", "im.exe");
    for (const std::string& path : wild_find(file_root("im_*"), max_pages).names) {
        const std::string name = lib_file_name_only(path);
        row(str_cut(name, '_').after, name);
    }
}

void set_row_callbacks(std::string_view page) {
    const auto client_prefs = [] { user_prefs_help_tpl_cb(pref_scope::client); };
    const auto web_prefs = [] { user_prefs_help_tpl_cb(pref_scope::web); };
    if (str_contains(page, "smileys.htm")) tpl_set_callback1(smiley_rows);
    if (str_contains(page, "im.htm")) tpl_set_callback(download_rows);
    if (str_contains(page, "preferences.htm")) {
        tpl_set_callback1(client_prefs);
        tpl_set_callback2(web_prefs);
        tpl_set_callback3(client_prefs);
        tpl_set_callback4(web_prefs);
    }
    if (str_contains(page, "changes.htm")) {
        changes_init();
        changes_cb_begin();
        tpl_set_callback1(changes_cb1);
        tpl_set_callback2(changes_cb2);
        tpl_set_callback3(changes_cb3);
    }
}

// ---- The cache

// Only a page of help/ itself can be asked for; a language or set may have its own version of it.
bool is_page(const std::string& name) {
    return outside_name_ok(name) && str_contains(name, ".htm") && lib_exists(file_root("help/" + name));
}

// For the current language and template set. False when a page could not be written.
bool build_pages() {
    imsg("Generating Help Files for %s (%s)...\n", lang_current().c_str(), lang_get_tpl_name().c_str());
    lib_mkdir(cache_path(""));
    bool complete = true;
    for (const std::string& source : wild_find(file_root("help/*.htm"), max_pages).names) {
        const std::string page(lib_file_name(source));
        tpl_clear();  // nothing of the request that happens to come first, nor of the page before
        set_row_callbacks(page);
        complete &= file_replace(cache_path(page), tpl_show_text(page));
    }
    tpl_clear();
    imsg("Done generating help files\n");
    return complete;
}

void cmd_check_help_files_built() {
    if (ini_true(setting::dont_build_help) || (help_files_built && !lib_exists(file_root(stale_marker)))) return;
    pmsg("Building Help Files Now...\n");
    cmd_set_client_mode(false);
    file_set_is_help(true);
    bool complete = true;
    lang_for_each([&complete](int) {
        imsg("Generating Help Files for %s...\n", lang_current().c_str());
        for (int set = 0; set < lang_num_templates(); set++) {
            lang_tpl_set_num(set);
            complete &= build_pages();
        }
    });
    file_set_is_help(false);
    help_files_built = true;
    mem_remove(file_root(stale_marker));
    if (!complete) emsg("Some help pages could not be written; they are tried again when the help next changes\n");
    pmsg("Finished Building Help Files\n");
}

// ---- Requests

struct search_result {
    std::string title, page;
    int score;
};

// The best first.
std::vector<search_result> cmd_help_search(std::string_view search) {
    const std::vector<std::string> words = help_search_words(search);
    std::vector<search_result> results;
    for (const std::string& path : wild_find(cache_path("*.htm"), max_pages).names) {
        const std::string page(lib_file_name(path));
        if (std::ranges::count(unsearched_pages, page) > 0 || !is_page(page)) continue;
        const std::string html = lib_file_read(path).value_or("");
        const int score = cmd_html_file_search(html, words);
        const auto place = std::ranges::find_if(results, [score](const auto& other) { return other.score <= score; });
        if (score > 0) results.insert(place, {std::string(help_page_title(html)), page, score});
    }
    return results;
}

void show_search(const std::string& search) {
    const std::vector<search_result> results = cmd_help_search(search);
    tpl_set_int("results", results.size());
    tpl_quote_set("search", search);
    tpl_set_callback([&] {
        for (const search_result& result : results) {
            tpl_set("result_title", result.title);
            tpl_set("result_ref", result.page + "?search=" + ref_encode(search));
            tpl_set_int("result_count", result.score);
            tpl_show_cb();
        }
    });
    tpl_show("search.htm");
}

void show_not_found(std::string_view name) {
    tpl_set("filename", name);
    tpl_show("notfound.htm");
}

void show_cached(const std::string& page, std::string_view search) {
    const std::optional<std::string> html = lib_file_read(cache_path(page));
    if (!html && !search.empty()) return show_not_found(page);
    hprint(cmd_highlight(html.value_or(""), help_search_words(search), tpl_get("u_help_highlight_start"),
                         tpl_get("u_help_highlight_end")));
}

// Selects the language and the template set that stand before it.
std::string page_of_path(std::string_view path) {
    std::string_view name = str_cut(path, '/').after;
    tmsg("Got help [%s] [%s]\n", std::string(path).c_str(), std::string(name).c_str());
    const std::string set = lang_get_tpl_name();
    if (str_contains(name, "/")) lang_set(getword(name, '/'));
    lang_set_tpl_name(str_contains(name, "/") ? getword(name, '/') : set);
    return name.empty() ? "contents.htm" : std::string(name);
}

// What help pages know of the settings.
void cmd_set_help_vars() {
    const bool pulls = ini_def(setting::pull_host), serves_news = ini_true(setting::nntp_listen);
    const auto reach = [](setting allowed, setting world_wide) {
        return !ini_true(allowed) ? "" : ini_true(world_wide) ? "global" : "local";
    };
    const auto on = [](bool flag) { return flag ? "true" : ""; };
    const std::string& support = ini_get(setting::support_email);
    const std::pair<const char*, std::string> variables[] = {
        {"can_create", on(ini_true(setting::user_accounts))},
        {"email_password", on(ini_true(setting::email_password))},
        {"no_password", on(ini_true(setting::email_password) || auth_using())},
        {"user_broadcasts", on(ini_true(setting::user_broadcasts))},
        {"user_chats", reach(setting::user_chats, setting::user_global_chats)},
        {"user_discussions", reach(setting::user_discussions, setting::user_global_discussions)},
        {"multi_server", kalto_ismaster()  ? "master"
                         : kalto_isslave() ? "slave"
                                           : ""},
        {"can_pull", on(pulls)},
        {"can_usenet", on(pulls || serves_news)},
        {"can_nntp_listen", on(serves_news)},
        {"can_pull_and_listen", on(pulls && serves_news)},
        {"nntp_port", serves_news ? std::to_string(ini_get_int(setting::nntp_port)) : ""},
        {"domain", ini_get(setting::domain)},
        {"master", ini_get(setting::master)},
        {"pull_host", ini_get(setting::pull_host)},
        {"pop_host", ini_get(setting::auth_pop_host)},
        {"smtp_host", ini_smtp_host()},
        {"manager_email", support},
        {"manager_ref", support_email_link()},
        {"i_group_page_size", ini_get(setting::group_page_size)},
        {"i_search_page_size", ini_get(setting::search_page_size)},
    };
    for (const auto& [name, value] : variables) tpl_help_set(name, value);
}

const tpl_variable_source help_vars{cmd_set_help_vars};
const route_table routes{{"help/", cmd_help}};

}  // namespace

void cmd_help(chan& c) {
    cmd_check_help_files_built();
    const std::string page = page_of_path(c.head->path);
    set_global_vars(c);
    cmd_set_client_mode(false);  // it is HTML, whoever asks
    file_set_is_help(true);
    h_set_cache(true);

    const std::string& search = form_find("search");
    if (!is_page(page))
        show_not_found(page);
    else if (page == "search.htm" && !search.empty())
        show_search(search);
    else
        show_cached(page, search);
    file_set_is_help(false);
}

void cmd_generate_help_files() {
    if (ini_true(setting::dont_build_help)) return;
    help_files_built = false;
    if (lib_is_dir(file_root("help/cache"))) file_create(file_root(stale_marker));
}

std::string support_email_link() {
    const std::string address = lib_textarea_encode(ini_get(setting::support_email));
    return address.empty() ? "" : "<a href=\"mailto:" + address + "\">" + address + "</a>";
}

// The page cache: parsed files, kept until the next settings reload; and the listing of a cached page.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/emsg.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "core/ini.h"
#include "web/lang.h"
#include "web/tpl_engine.h"
#include "web/tpl_path.h"

namespace {

text_map<tpl_page_ptr> cache_table;

// All that decides which file a name means and how its phrases read.
std::string cache_key(std::string_view name) {
    std::string key(file_tpl_tree());
    key.append(1, '\n').append(lang_current()).append(lang_is_english() ? "\n!" : "\n-");
    key.append(lang_get_tpl_name()).append(1, '\n').append(name);
    return key;
}

// Requests choose page names, and "a.htm", "./a.htm", ".//a.htm"... would fill the memory with one file.
bool is_plain_name(std::string_view name) {
    return !name.starts_with("./") && !str_contains(name, "/./") && !str_contains(name, "//") &&
           name.find('\0') == name.npos;
}

// A page as text again, with its includes in place and with what hangs only on settings and definitions decided.
class listing {
public:
    explicit listing(const tpl_print_fn& print) : print_(print) {}

    void add_file(const tpl_page& file) {
        open_paths_.push_back(file.path);
        for (const tpl_step& step : file.steps) {
            if (tpl_is_condition(step.op) && !step.faulty)
                add_condition(step);
            else if (visible())
                add_step(step);
        }
        open_paths_.pop_back();
    }

private:
    enum class branch {
        awaited,    // every test so far has failed
        taken,      // its test holds
        over,       // another was taken, or the whole condition stands in a branch that was not
        undecided,  // it hangs on the request, so the condition is listed from here on
    };

    bool visible() const {
        return conditions_.empty() || conditions_.back() == branch::taken || conditions_.back() == branch::undecided;
    }

    void add_condition(const tpl_step& step) {
        if (tpl_opens_condition(step.op)) conditions_.push_back(visible() ? branch::awaited : branch::over);
        if (conditions_.empty() || conditions_.back() == branch::undecided)
            print_(step.source);
        else if (step.op != tpl_op::endif)
            conditions_.back() = conditions_.back() == branch::awaited ? decide(step) : branch::over;
        if (step.op == tpl_op::endif && !conditions_.empty()) conditions_.pop_back();
    }

    branch decide(const tpl_step& step) {
        if (step.op == tpl_op::otherwise) return branch::taken;
        if (tpl_name_is_fixed(step.name))
            return tpl_test_holds(step, tpl_get(step.name.text)) ? branch::taken : branch::awaited;

        constexpr std::string_view continued = "||else";  // the first branch that is listed opens the condition
        print_(tpl_opens_condition(step.op) ? step.source : "||" + std::string(step.source.substr(continued.size())));
        return branch::undecided;
    }

    void add_step(const tpl_step& step) {
        if (step.op == tpl_op::variable && tpl_name_is_fixed(step.name))
            return tpl_translate_and_call(tpl_get(step.name.text), print_);
        if (step.op == tpl_op::include && !step.faulty) {
            const tpl_page_ptr file = tpl_cache_get_page(std::string(step.name.text));
            if (file && std::count(open_paths_.begin(), open_paths_.end(), file->path) == 0) return add_file(*file);
        }
        print_(step.source);
    }

    const tpl_print_fn& print_;
    std::vector<branch> conditions_;
    std::vector<std::string> open_paths_;
};

}  // namespace

bool tpl_cache_in_use() {
    return ini_true(setting::tpl_cache) && !file_is_help();
}

tpl_page_ptr tpl_cache_get_page(const std::string& name) {
    std::string key = cache_key(name);
    if (const auto found = cache_table.find(key); found != cache_table.end()) return found->second;

    tpl_page_ptr page = tpl_read_page(name);
    if (!page || !is_plain_name(name)) return page;
    dmsg("Setting = [%s]\n", page->path.c_str());
    cache_table.emplace(std::move(key), page);

    // Also the includes of branches that no request has taken yet, so that a page's files are all of one time.
    for (const tpl_step& step : page->steps)
        if (step.op == tpl_op::include && !step.faulty) tpl_cache_get_page(std::string(step.name.text));
    return page;
}

void tpl_cache_init() {
    tpl_cache_clear();
}

void tpl_cache_clear() {
    cache_table.clear();
}

bool tpl_cache_show_to(const std::string& page, const tpl_print_fn& print) {
    const tpl_page_ptr file = tpl_cache_get_page(page);
    if (!file) {
        print(tpl_unreadable_text(page, strerror(ENOENT)));
        return false;
    }
    print("Cache for " + page + ":\r\n");
    listing(print).add_file(*file);
    print("[End]\n");
    return true;
}

// Running the steps of a page: conditions, includes, row blocks, and the writing of text and values.
#include <cerrno>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_file.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl_engine.h"
#include "web/tpl_path.h"

namespace {

constexpr int max_nested_files = 50;
constexpr size_t max_block_length = 59999;
constexpr size_t max_value_length = 59999;
constexpr size_t max_client_value_length = 120000;  // when it is escaped
constexpr size_t max_override_length = 4999;

// The steps from a ||begin_line|| on, while its end is awaited. They may come from more than one file.
struct captured_block {
    bool open = false;
    int nested = 0;  // blocks inside it that have not ended
    size_t length = 0;
    std::vector<tpl_step> steps;
};

// The block whose callback is running.
struct row_block {
    std::span<const tpl_step> steps;
    int row = 0;
};

struct place {
    const tpl_page* file = nullptr;
    int line = 0;
    int depth = 0;  // of the file: 1 for the page itself
};

// All that lasts for one page.
struct page_state {
    std::vector<std::pair<std::string, tpl_page_ptr>> files;  // by name; each is fetched once, and held to the end
    std::optional<bool> has_variants;  // the language or the template set has a directory of its own
    place at;
    tpl_list defined;
    std::vector<bool> branch_taken;  // for each open condition
    int skip = 0;                    // 0: writing; else 1 + the conditions opened inside the branch being skipped
    captured_block capture;
    row_block rows;
    bool script_mode = false;
    std::string computed;  // the value that was looked up last
};

page_state* page = nullptr;
tpl_print_fn print_to;
std::string tpl_override;

// ---- Writing

void print(std::string_view text) {
    if (print_to)
        print_to(text);
    else
        hprint(text);
}

void write(std::string_view text) {
    if (text.empty()) return;
    if (page->script_mode)
        print("document.write(\"" + make_c_string2(text) + "\");\n");
    else
        print(text);
}

void write_value(const tpl_name& name) {
    const tpl_value value = tpl_get2(name, page->computed);
    std::string escaped;
    if (cur.is_zelvik_client) escaped = lib_line_encode(value.text, max_client_value_length + 2);
    const std::string_view text = cur.is_zelvik_client ? escaped : utf8_cut(value.text, max_value_length);
    if (value.translate)
        tpl_translate_and_call(text, write);
    else
        write(text);
}

// ---- Errors

std::string cur_location() {
    return str_format("%s line %d", page->at.file->path.c_str(), page->at.line);
}

void report(const tpl_step& directive, const char* complaint) {
    const std::string keyword(str_until(directive.source.substr(2), "|"));
    emsg("||%s|| %s in %s\n", keyword.c_str(), complaint, cur_location().c_str());
}

// ---- Conditions

bool test_holds(const tpl_step& condition) {
    return tpl_test_holds(condition, tpl_get2(condition.name, page->computed).text);
}

void open_condition(const tpl_step& step) {
    const bool taken = page->skip == 0 && test_holds(step);
    page->branch_taken.push_back(taken);
    if (!taken) page->skip++;
}

void next_branch(const tpl_step& step) {
    if (page->skip > 1) return;
    const bool taken = !page->branch_taken.back() && (step.op == tpl_op::otherwise || test_holds(step));
    if (taken) page->branch_taken.back() = true;
    page->skip = taken ? 0 : 1;
}

void close_condition() {
    page->branch_taken.pop_back();
    if (page->skip > 0) page->skip--;
}

// False when the directive is out of place.
bool run_condition(const tpl_step& step) {
    if (tpl_opens_condition(step.op)) {
        if (step.faulty) report(step, "faulty syntax");
        // In a skipped branch even a faulty one counts, or its ||endif|| would let out what is meant to stay hidden.
        if (!step.faulty || page->skip > 0) open_condition(step);
    } else if (page->branch_taken.empty()) {
        report(step, step.op == tpl_op::endif ? "- no matching if" : "no matching if");
        return false;
    } else if (step.faulty) {
        report(step, "faulty syntax");
    } else if (step.op == tpl_op::endif) {
        close_condition();
    } else {
        next_branch(step);
    }
    return true;
}

// ---- Row blocks

// Takes the step into the open block, unless it is the block's end.
bool captured(const tpl_step& step) {
    captured_block& block = page->capture;
    if (step.op == tpl_op::begin_block) {
        block.nested++;
    } else if (step.op == tpl_op::end_block || step.op == tpl_op::end_unknown) {
        if (block.nested == 0) return false;
        block.nested--;
    }
    block.length += step.source.size();
    if (block.length <= max_block_length) block.steps.push_back(step);
    return true;
}

void end_block(std::string_view kind) {
    const captured_block block = std::exchange(page->capture, {});
    const row_block outer = std::exchange(page->rows, {block.steps});
    tpl_run_callback(kind);
    page->rows = outer;
    tpl_set_cb_vars(outer.row);
}

void show_item() {
    const std::span<const tpl_step> outer = std::exchange(page->rows.steps, {});
    tpl_run_main_callback_once();
    page->rows.steps = outer;
}

// ---- Steps

void define(const tpl_step& step) {
    if (log_debug())
        dmsg("define(%s)=(%s)\n", std::string(step.name.text).c_str(),
             tpl_shown_value(step.name.text, step.value).c_str());
    tpl_list_set(page->defined, step.name.text, step.value);
}

void include(const std::string& name) {
    if (log_debug()) dmsg("include(%s)\n", name.c_str());
    tpl_show_sub(name);
}

void run_step(const tpl_step& step) {
    if (step.faulty) return report(step, "faulty syntax");
    switch (step.op) {
    case tpl_op::text: return write(step.source);
    case tpl_op::variable: return write_value(step.name);
    case tpl_op::define: return define(step);
    case tpl_op::include: return include(std::string(step.name.text));
    case tpl_op::begin_block: page->capture = {.open = true}; return;
    case tpl_op::end_block: return end_block(step.name.text);
    case tpl_op::end_unknown: page->capture = {.open = page->capture.open}; return;  // an open block starts over
    case tpl_op::show_item: return show_item();
    case tpl_op::show_advert: return tpl_run_directive("show_advert");
    default: return;  // the conditions are run_condition's
    }
}

void run_steps(std::span<const tpl_step> steps) {
    bool segment_dropped = false;
    for (const tpl_step& step : steps) {
        if (segment_dropped && !step.starts_segment) continue;
        segment_dropped = false;
        if (page->capture.open && captured(step)) continue;
        page->at.line = step.line;
        if (tpl_is_condition(step.op))
            segment_dropped = !run_condition(step);
        else if (page->skip == 0)
            run_step(step);
    }
}

// ---- Files

// A missing include is the site's own fault. The page itself may be any name that a visitor made up.
void report_unreadable(const std::string& name, const std::string& reason) {
    if (page->at.file)
        emsg("Unable to read (%s) in %s\n", file_tpl(name).c_str(), cur_location().c_str());
    else
        wmsg("Unable to read (%s) (%s)\n", file_tpl(name).c_str(), reason.c_str());
    print(tpl_unreadable_text(name, reason));
}

// As file_tpl, which looks in three places for each file of the page; most sites have none of them.
std::string path_of(const std::string& name) {
    const std::string tree = file_root(file_tpl_tree());
    if (!page->has_variants)
        page->has_variants = lib_exists(tree + "/" + lang_current()) || lib_exists(tree + "/" + lang_get_tpl_name());
    return *page->has_variants ? file_tpl(name) : file_tpl3(tree, name, "", "");
}

const tpl_page* fetch_file(const std::string& name) {
    for (const auto& held : page->files)
        if (held.first == name) return held.second.get();

    const bool from_cache = tpl_cache_in_use();
    tpl_page_ptr file = from_cache ? tpl_cache_get_page(name) : tpl_read_page(name, path_of(name));
    if (!file) {
        report_unreadable(name, strerror(errno));
        return nullptr;
    }
    const char* way = from_cache ? "tpl_show_cache" : "tpl_show";
    if (!page->at.file)
        imsg("%s(%s) (%s)\n", way, name.c_str(), file->path.c_str());
    else if (log_debug())
        dmsg("%s(%s) (%s)\n", way, name.c_str(), file->path.c_str());
    return page->files.emplace_back(name, std::move(file)).second.get();
}

void run_file(const tpl_page& file) {
    const place outer = std::exchange(page->at, {&file, 0, page->at.depth + 1});
    const size_t conditions_before = page->branch_taken.size();
    const bool named = ini_true(setting::tpl_names) && !file_is_zelvik_client();

    if (named) print("<!--Start of \"" + file.path + "\"-->\r\n");
    run_steps(file.steps);
    if (named) print("<!--End of \"" + file.path + "\"-->\r\n");

    if (page->branch_taken.size() != conditions_before)
        emsg("Unterminated if statement at end of %s\n", file.path.c_str());
    page->at = outer;
}

void show_file(const std::string& name) {
    page->capture = {};
    page->skip = 0;
    const tpl_page* file = fetch_file(name);
    if (!file) return;
    if (page->at.depth == max_nested_files)
        return emsg("To many nested tpl includes (maximum of %d) in %s\n", max_nested_files, cur_location().c_str());
    run_file(*file);
    if (log_debug()) dmsg("done tpl_show(%s)\n", name.c_str());
}

// A page shown from inside another has a state of its own, and leaves the other's as it was.
void show_page(const std::string& name) {
    page_state state;
    page_state* const outer = std::exchange(page, &state);
    show_file(name);
    page = outer;
}

}  // namespace

void tpl_show(const std::string& name) {
    lib_timer timer;
    lib_timer_start(timer);
    kalto_set_cmd_if_not_set(name);
    show_page(name);
    tpl_clear_callbacks();
    if (log_debug())
        dmsg("tpl_show(%s) took %s micro-seconds\n", name.c_str(), lib_comma(lib_timer_end(timer)).c_str());
}

void tpl_show2(const std::string& name) {
    const std::string shown = tpl_override.empty() ? name : tpl_override;
    if (log_debug()) dmsg("start tpl_show(%s)\n", shown.c_str());
    tpl_show(shown);
    if (log_debug()) dmsg("end tpl_show(%s)\n", shown.c_str());
}

void tpl_show_sub(const std::string& name) {
    if (page)
        show_file(name);
    else
        show_page(name);
}

std::string tpl_show_text(const std::string& name) {
    std::string text;
    tpl_print_fn former = tpl_set_print_fn([&text](std::string_view piece) { text += piece; });
    tpl_show(name);
    tpl_set_print_fn(std::move(former));
    return text;
}

void tpl_show_cb() {
    if (!page) return;
    tpl_set_cb_vars(++page->rows.row);
    run_steps(page->rows.steps);
}

void tpl_show_vars() {
    tpl_list_vars_show(tpl_vars.request, print);
}

tpl_print_fn tpl_set_print_fn(tpl_print_fn print) {
    return std::exchange(print_to, std::move(print));
}

void tpl_set_override(std::string_view name) {
    if (!str_contains(name, "..")) tpl_override = name.substr(0, max_override_length);
}

void tpl_clear_override() {
    tpl_override.clear();
}

const std::string* tpl_defined_in_page(const tpl_name& name) {
    return page ? tpl_list_get_hnum(page->defined, name.text, name.hash) : nullptr;
}

std::string_view tpl_current_file() {
    return page && page->at.file ? page->at.file->path : std::string_view();
}

void tpl_set_script_mode(bool on) {
    if (page) page->script_mode = on;
}

std::string tpl_unreadable_text(std::string_view name, std::string_view reason) {
    return "Unable to read (" + cmd_echo(name) + ") (" + std::string(reason) + ")";
}

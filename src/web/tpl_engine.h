// tpl_engine.h: what the files of the template engine share; everybody else includes tpl.h.
//
// A file is parsed once into steps (tpl_parse.cpp). Parsing settles only what the file and the language decide:
// comments, joined lines, phrases, and where the directives and references stand. Every name is looked up
// (tpl_lookup.cpp) when its step runs (tpl_show.cpp). The page cache (tpl_cache.cpp) does no more than keep the
// steps, which is why it cannot change a page.
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "web/tpl.h"

// ---- Variables (tpl_vars.cpp, tpl_lookup.cpp)

struct tpl_variables {
    tpl_list request, standard, help;
    tpl_list input, input_html;  // the request's own fields, as they came and encoded
};
extern tpl_variables tpl_vars;

// A variable's name with all that can be worked out before its value is wanted.
struct tpl_name {
    std::string_view text;
    size_t hash = 0;
    const struct tpl_computed_name* computed = nullptr;  // the rule that the name falls under, if any
};
tpl_name tpl_name_of(std::string_view text);

struct tpl_value {
    std::string_view text;   // in one of the lists, or in the caller's `computed`
    bool translate = false;  // it comes from a definition file, so its $$phrases$$ are still in English
};
tpl_value tpl_get2(const tpl_name& name, std::string& computed);

bool tpl_name_is_fixed(const tpl_name& name);       // a setting or a definition that reads the same for every visitor
bool tpl_setting_is_secret(std::string_view name);  // by the setting's own name, without "ini_"

// ---- Steps (tpl_parse.cpp)

enum class tpl_op {
    text,
    variable,
    ifdef,
    ifndef,
    ifeq,
    ifneq,
    elseifdef,
    elseifndef,
    otherwise,
    endif,
    define,
    include,
    begin_block,
    end_block,
    end_unknown,  // "||end_" without a kind of block; its text follows as steps of their own
    show_item,
    show_advert,
};

constexpr bool tpl_opens_condition(tpl_op op) {
    return op >= tpl_op::ifdef && op <= tpl_op::ifneq;
}
constexpr bool tpl_is_condition(tpl_op op) {
    return op >= tpl_op::ifdef && op <= tpl_op::endif;
}

struct tpl_step {
    tpl_op op;
    bool faulty = false;          // a directive whose operands are not closed
    bool starts_segment = false;  // a misplaced directive takes the steps up to the next such one with it
    int line = 0;
    std::string_view source;  // as written; of a text step, what is written out
    tpl_name name;            // the variable, or the first operand
    std::string_view value;   // the second operand
};

// One file in one language. The steps point into it, so it is never moved.
struct tpl_page {
    std::string path, text;
    std::deque<std::string> translations;
    std::vector<tpl_step> steps;
};
using tpl_page_ptr = std::shared_ptr<const tpl_page>;

tpl_page_ptr tpl_read_page(const std::string& name);  // null, with errno set, when the file cannot be read
tpl_page_ptr tpl_read_page(const std::string& name, const std::string& path);  // the same, when it has been looked up
tpl_page_ptr tpl_read_file(std::string path);                                  // only what is there

bool tpl_test_holds(const tpl_step& condition, std::string_view value);

// Hands on the text piece by piece, with each $$phrase$$ translated.
void tpl_translate_and_call(std::string_view text, const tpl_print_fn& take);

// ---- The cache (tpl_cache.cpp)

bool tpl_cache_in_use();  // not for help pages

// As tpl_read_page, from the cache when it has the page for the current tree, language and template set.
tpl_page_ptr tpl_cache_get_page(const std::string& name);

// ---- Callbacks (tpl_rows.cpp)

bool tpl_is_block_kind(std::string_view kind);  // the KIND of ||end_KIND||
void tpl_run_callback(std::string_view kind);
void tpl_run_directive(std::string_view directive);  // one of tpl_tables.h, with its argument behind its name
void tpl_run_main_callback_once();
void tpl_set_cb_vars(int row);

// ---- The page that is being shown (tpl_show.cpp). Outside a page there are no definitions and no file.

const std::string* tpl_defined_in_page(const tpl_name& name);
std::string_view tpl_current_file();
void tpl_set_script_mode(bool on);

// For the place of a page that does not exist. The name may come from a request, so a browser gets it encoded; where
// the site's files are is no visitor's business.
std::string tpl_unreadable_text(std::string_view name, std::string_view reason);

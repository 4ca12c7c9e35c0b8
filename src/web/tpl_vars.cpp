// The lists of template variables: their setters and their lives.
#include <algorithm>
#include <cstdarg>
#include <vector>

#include "base/emsg.h"
#include "base/lib_encode.h"
#include "base/lib_text.h"
#include "base/safe.h"
#include "web/form.h"
#include "web/request.h"
#include "web/tpl_engine.h"
#include "web/tpl_tables.h"

tpl_variables tpl_vars;

namespace {

constexpr size_t max_formatted_length = 59998;
constexpr size_t max_input_bytes = 1000;  // a page may write it in each of a thousand rows

// No request may fill these in: encoding them would not make them harmless.
constexpr std::string_view servers_own[] = {
    "is_validated_message",  // lets "message" into the page as HTML
    "update_code",           // runs as a script
    "close_stuff",           // likewise
    "after_login_page",      // the login form passes it on, and it runs as a command of whoever logs in
};

using variable_setter = void (*)();

// Sources are handed over while the program starts; hence this is made on first use.
std::vector<variable_setter>& variable_sources() {
    static std::vector<variable_setter> sources;
    return sources;
}

std::string_view on_text(bool flag) {
    return flag ? "true" : "";
}

void log_variables(const tpl_list& list) {
    tpl_list_vars_show(list, [](std::string_view line) { imsg("%s", std::string(line).c_str()); });
}

}  // namespace

tpl_variable_source::tpl_variable_source(void (*set)()) {
    variable_sources().push_back(set);
}

void tpl_set(std::string_view name, std::string_view value) {
    tpl_list_set(tpl_vars.request, name, value);
}

void tpl_add(std::string_view name, std::string_view value) {
    tpl_list_add(tpl_vars.request, name, value);
}

void tpl_setf(std::string_view name, const char* format, ...) {
    static std::string text;  // kept for its memory: every request formats dozens of links
    text.clear();
    va_list args;
    va_start(args, format);
    str_vappendf(text, format, args);
    va_end(args);
    tpl_set(name, utf8_cut(text, max_formatted_length));
}

void tpl_set_int(std::string_view name, long long number) {
    tpl_set(name, std::to_string(number));
}

void tpl_set2(std::string_view prefix, std::string_view name, std::string_view value) {
    tpl_set(std::string(prefix).append(name), value);
}

void tpl_set_if(std::string_view name, bool flag, std::string_view value) {
    tpl_set(name, flag ? value : "");
}

void tpl_set_alt(std::string_view name, std::string_view value, std::string_view alternative) {
    tpl_set(name, value.empty() ? alternative : value);
}

void tpl_set_on(std::string_view name, bool flag) {
    tpl_set(name, on_text(flag));
}

void tpl_bool_set(std::string_view name, bool flag) {
    tpl_set_on(name, flag);
}

void tpl_set_bool(std::string_view name, bool flag) {
    tpl_set(name, flag ? "true" : "false");
}

void tpl_set_checked(std::string_view name, bool flag) {
    if (cur.is_zelvik_client)
        tpl_set(name, flag ? "1" : "0");
    else
        tpl_set_checked2(name, flag);
}

void tpl_set_checked2(std::string_view name, bool flag) {
    tpl_set_if(name, flag, "checked");
}

void tpl_quote_set(std::string_view name, std::string_view value) {
    tpl_set(name, cur.is_zelvik_client ? value : lib_quote_replace(value));
}

void tpl_html_set(std::string_view name, std::string_view value) {
    if (log_debug()) dmsg("tpl_set(%s)=(%s)\n", std::string(name).c_str(), tpl_shown_value(name, value).c_str());
    tpl_set(name, cur.is_zelvik_client ? value : lib_html_replace(value));
}

void tpl_set_no_script(std::string_view name, std::string_view value) {
    tpl_set(name, strstri(value, "<script") ? "script not allowed in template variables." : value);
}

bool tpl_reset(std::string_view name) {
    const std::string& value = form_find(name);
    if (value.empty()) return false;
    tmsg("tpl_reset(%s)=(%s)\n", std::string(name).c_str(), tpl_shown_value(name, value).c_str());
    tpl_set(name, value);
    return true;
}

bool tpl_check_reset(std::string_view name) {
    if (form_find(name).empty()) return false;
    tpl_set(name, "checked");
    return true;
}

void tpl_set_input(std::string_view name, std::string_view value) {
    if (name.starts_with("u_") || name.ends_with("_ref") || std::ranges::count(servers_own, name) > 0) return;
    value = utf8_cut(value, max_input_bytes);
    tpl_list_set(tpl_vars.input, name, value);
    tpl_list_set(tpl_vars.input_html, name, lib_html_encode(value));  // here, since every row may ask for it
}

void tpl_clear_input() {
    if (log_debug()) dmsg("tpl_clear_input()\n");
    tpl_list_clear(tpl_vars.input);
    tpl_list_clear(tpl_vars.input_html);
}

void tpl_standard_set(std::string_view name, std::string_view value) {
    tpl_list_set(tpl_vars.standard, name, value);
}

void tpl_standard_add(std::string_view name, std::string_view value) {
    tpl_list_add(tpl_vars.standard, name, value);
}

void tpl_standard_set_on(std::string_view name, bool flag) {
    tpl_standard_set(name, on_text(flag));
}

void tpl_help_set(std::string_view name, std::string_view value) {
    tpl_list_set(tpl_vars.help, name, value);
}

void tpl_help_add(std::string_view name, std::string_view value) {
    tpl_list_add(tpl_vars.help, name, value);
}

void tpl_init() {
    tpl_define_reload();
}

void tpl_define_reload() {
    tpl_list_clear(tpl_vars.standard);
    tpl_list_clear(tpl_vars.help);
    for (const variable_setter set : variable_sources()) set();

    imsg("Have %lu standard variables\n", tpl_list_length(tpl_vars.standard));
    imsg("Standard Variable values follow:\n");
    log_variables(tpl_vars.standard);
    imsg("Have %lu standard help variables\n", tpl_list_length(tpl_vars.help));
    imsg("Help Variables values follow:\n");
    log_variables(tpl_vars.help);
}

void tpl_clear() {
    tpl_list_clear(tpl_vars.request);
    tpl_clear_callbacks();
    tpl_clear_override();
}

void tpl_exit() {
    tpl_clear();
    tpl_vars = {};
}

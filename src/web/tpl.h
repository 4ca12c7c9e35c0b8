// tpl.h: the template engine, as handlers see it. docs/templates.md describes the language.
//
// A handler sets variables, registers a callback for each list on its page, and shows the page:
//
//     tpl_set("title", group.title);
//     tpl_set_callback([&] {
//         for (const member& each : members) {
//             tpl_set("name", each.name);
//             tpl_show_cb();
//         }
//     });
//     tpl_show2("members.htm");
//
// Values are copied, and live until tpl_clear ends the request. They reach a browser as they are: encoding them is
// the template's work. For the desktop client the engine escapes every value as a record field.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "web/tpl_list.h"

// ---- Variables of the request. To a template "on" is any text but the empty one.

void tpl_set(std::string_view name, std::string_view value);
void tpl_add(std::string_view name, std::string_view value);  // a further entry, which hides the older ones
void tpl_setf(std::string_view name, const char* format, ...) __attribute__((format(printf, 2, 3)));
void tpl_set_int(std::string_view name, long long number);
void tpl_set2(std::string_view prefix, std::string_view name, std::string_view value);          // under prefix + name
void tpl_set_if(std::string_view name, bool flag, std::string_view value);                      // the value or ""
void tpl_set_alt(std::string_view name, std::string_view value, std::string_view alternative);  // for an empty value

void tpl_set_on(std::string_view name, bool flag);        // "true" or ""
void tpl_bool_set(std::string_view name, bool flag);      // the same
void tpl_set_bool(std::string_view name, bool flag);      // "true" or "false": both are "on" to a condition
void tpl_set_checked(std::string_view name, bool flag);   // "checked" or ""; for the desktop client "1" or "0"
void tpl_set_checked2(std::string_view name, bool flag);  // "checked" or "" for everybody

void tpl_quote_set(std::string_view name, std::string_view value);  // for a browser with &quot; for each double quote
void tpl_html_set(std::string_view name, std::string_view value);   // for a browser as HTML, with links and smileys
void tpl_set_no_script(std::string_view name, std::string_view value);  // a notice instead when it holds "<script"

// These two carry a form field back into its form. An empty or missing field sets nothing and gives false.
bool tpl_reset(std::string_view name);        // the field's text
bool tpl_check_reset(std::string_view name);  // "checked"

// What ||name|| stands for now, computed names included; "" for a name that nobody knows.
std::string tpl_get(std::string_view name);

// ---- Variables with other lives

// From the request's fields "tpl_set_NAME". Anybody can put those into a link, so a browser's pages get them
// HTML-encoded, and they hide no variable of the site or the handler. Ignored are definitions ("u_..."), the addresses
// of links and scripts ("..._ref"), is_validated_message, update_code, close_stuff and after_login_page.
void tpl_set_input(std::string_view name, std::string_view value);
void tpl_clear_input();

// For every page, until the next tpl_define_reload.
void tpl_standard_set(std::string_view name, std::string_view value);
void tpl_standard_add(std::string_view name, std::string_view value);
void tpl_standard_set_on(std::string_view name, bool flag);

// For help pages, until the next tpl_define_reload.
void tpl_help_set(std::string_view name, std::string_view value);
void tpl_help_add(std::string_view name, std::string_view value);

// ---- Rows

// Called once where its block stands. For each row it sets the row's variables and calls tpl_show_cb.
// All callbacks are forgotten at the end of the page, and by tpl_clear; an empty one unregisters.
using tpl_callback = std::function<void()>;

void tpl_set_callback(tpl_callback rows);         // ||end_line||, ||show_item||
void tpl_set_callback_sub(tpl_callback rows);     // ||end_sub||
void tpl_set_callback_msg(tpl_callback rows);     // ||end_msg||
void tpl_set_callback_ignore(tpl_callback rows);  // ||end_ignore||
void tpl_set_callback1(tpl_callback rows);        // ||end_line1||, and so on
void tpl_set_callback2(tpl_callback rows);
void tpl_set_callback3(tpl_callback rows);
void tpl_set_callback4(tpl_callback rows);
void tpl_set_callback5(tpl_callback rows);
void tpl_set_callback6(tpl_callback rows);
void tpl_set_callback7(tpl_callback rows);
void tpl_set_callback8(tpl_callback rows);
void tpl_clear_callbacks();

// Inside a callback: writes the block once, with cb_id (from 1), is_odd and is_even set for it.
void tpl_show_cb();

// ---- Pages. A name is looked up with file_tpl. One that cannot be read writes "Unable to read ..." instead.

void tpl_show(const std::string& name);
void tpl_show2(const std::string& name);     // the override instead, when the request has named one
void tpl_show_sub(const std::string& name);  // from a callback or a hook: a further file, at this place of the page

std::string tpl_show_text(const std::string& name);  // as tpl_show, but the page is returned instead of written

// Where pages go from now on; an empty function means the reply (hprint), as at the start. Returns the former one.
tpl_print_fn tpl_set_print_fn(tpl_print_fn print);

void tpl_set_override(std::string_view name);  // ignored when it holds ".."
void tpl_clear_override();

void tpl_show_vars();  // for debugging: writes the request's variables where pages go

// ---- The page cache (setting tpl_cache). A page is the same with and without it.

void tpl_cache_init();
void tpl_cache_clear();  // due whenever template files or languages may have changed

// Prints the page with all that is the same for every request filled in. False, and a message, when there is none.
bool tpl_cache_show_to(const std::string& page, const tpl_print_fn& print);

// ---- Definition files

// Reads the lines "name=value" of std_define.txt or define.txt into the list, as u_name. A missing file is no error.
void tpl_init_file(const std::string& path, tpl_list& list);

// The text with every `find` replaced; at most 4,995 characters.
std::string tpl_do_replace(std::string_view text, std::string_view find, std::string_view replacement);

// The text with ||ini_X||, ||ifdef||ini_X||...||endif|| and the list's ||u_X|| filled in; at most 4,995 characters.
std::string tpl_do_replace2(std::string_view text, const tpl_list& list);

// ---- Life cycle

void tpl_init();
void tpl_define_reload();  // builds the standard and the help variables anew
void tpl_clear();          // the end of a request: its variables, callbacks and override go
void tpl_exit();

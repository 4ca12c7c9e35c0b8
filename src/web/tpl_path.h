// tpl_path.h: where a template is: in one of four trees, there in the current language and template set.
#pragma once

#include <string>
#include <string_view>

// Which tree file_tpl looks in: pages/ before help/ before tplzk/ (the desktop client's), else tpl/.
// The flags are the whole server's: whoever sets one clears it on every way out of the request.
void file_set_is_pages(bool on);
void file_set_is_help(bool on);
void file_set_zelvik_client(bool on);
bool file_is_pages();
bool file_is_help();
bool file_is_zelvik_client();

// The first that exists of base/lang/set/name, base/lang/name and base/set/name; else base/name, existing or not.
std::string file_tpl3(std::string_view base, std::string_view name, std::string_view lang, std::string_view set);
std::string file_tpl2(std::string_view base, std::string_view name);  // in the current language and template set
std::string file_tpl(std::string_view name);                          // and in the tree that the flags choose
std::string_view file_tpl_tree();                                     // that tree: "pages", "help", "tplzk" or "tpl"
// A second name, for the files of variables that stand beside the templates.
inline constexpr auto& file_define = file_tpl;

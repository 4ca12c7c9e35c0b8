// changes.h: the history of the releases, read from changes.txt in the installation (format in docs/formats.md).
// It feeds the help page "changes.htm", the language tools and the option "-ver_changes".
#pragma once

#include <functional>
#include <string>

void changes_init();  // reads the file, unless that has been done since the last changes_free
void changes_free();

bool changes_do();  // writes changes.htm, the table of all releases, in the current directory

// Every text that the help page can show, for translation.
void changes_lang_do(const std::function<void(const std::string& text)>& each);

// The row callbacks of the help page, which shows only what concerns the desktop client.
void changes_cb_begin();
void changes_cb1();  // a row for each version: version, version_date
void changes_cb2();  // within it, a row for each new feature: text
void changes_cb3();  // and for each fix: text

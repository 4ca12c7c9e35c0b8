// ini_docs.h: pages of the manual that the server writes about itself. Each is a tool of the command line, works in
// the current directory, and is false when its page could not be written.
#pragma once

#include <string>
#include <string_view>

bool ini_make_docs();                                      // inidocs.htm: every setting
bool ini_make_changes(std::string_view previous_version);  // inichanges.htm: the settings that are new since then
bool docs_create_misc();                                   // docs/misc.htm: the questions and answers of misc.txt

// Links to the settings that came after one version, up to and including another; "None" when there are none.
std::string ini_make_changes2(std::string_view since, std::string_view up_to);
std::string ini_make_tag(const char* name);  // a setting's name as the anchor that those links lead to

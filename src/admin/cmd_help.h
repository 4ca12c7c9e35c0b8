// cmd_help.h: the users' manual under the path "help/", and the search in it.
//
// Its sources are the templates in help/. Each is rendered once for every language and template set, into
// help/cache/, so nothing in it can depend on who reads it. The first request after a change renders them all.
#pragma once

#include <string>

struct chan;

void cmd_help(chan& c);  // the route: help/[language/[set/]]page

void cmd_generate_help_files();    // the cache is out of date, unless the setting dont_build_help wants it kept
std::string support_email_link();  // a whole <a> element; "" without the setting support_email

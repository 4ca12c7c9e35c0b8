// cmd_files.h: what is served from the data directory under its own name.
#pragma once

#include <string>
#include <string_view>

struct chan;

void cmd_web_tpl(chan& c);                               // the route of static files
void cmd_web_pages(chan& c, std::string_view name);      // a page of pages/
void cmd_web_pages_tpl(chan& c, std::string_view name);  // a template as a page
std::string cmd_real_image_name(std::string_view path);  // the file for img/[language/[set/]]name

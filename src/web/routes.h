// routes.h: who serves a path. A source file registers its paths with a table in its unnamed namespace, as it does with
// its commands (chains.h):
//
//     const route_table routes{{"help/", cmd_help}};
//
// The longest prefix that fits wins. That of the commands is "", so they get every path that nobody else serves.
#pragma once

#include <initializer_list>
#include <string_view>

struct chan;

struct route {
    std::string_view prefix;  // a '#' at its end stands for a digit
    void (*serve)(chan& c);  // only writes its answer or sends a file: cmd_web sends what is left, and ends the request
    // Whether the request comes from the administrator at his console, and has all rights. None: it never does.
    bool (*is_from_console)(chan& c) = nullptr;
};

struct route_table {
    route_table(std::initializer_list<route> rows);
};

const route* route_of(std::string_view path);  // null when nobody serves it

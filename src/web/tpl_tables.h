// tpl_tables.h: what the folders above this one add to the template language. A source file adds its part with an
// object in its unnamed namespace, as it does its commands (chains.h); nothing else has to know of it:
//
//     const tpl_name_table names{
//         {tpl_computed_name::whole, "num_users_online", tpl_counted<user_state_num_online>},
//     };
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

// ---- Names whose value is computed

using tpl_answer = std::optional<std::string>;

// Of several rows that match, the one with the longest name counts.
struct tpl_computed_name {
    enum { prefix, whole } match;
    std::string_view name;
    // Gets what follows the prefix. Without a result the name is looked up like any other.
    tpl_answer (*compute)(std::string_view rest);
    bool in_help = false;  // help pages know the name too
};

// Asked before the lists of variables, so that no variable can hide the name.
struct tpl_name_table {
    tpl_name_table(std::initializer_list<tpl_computed_name> rows);
};

// Asked when no list has the name.
struct tpl_last_name_table {
    tpl_last_name_table(std::initializer_list<tpl_computed_name> rows);
};

template <int (*count)()>
tpl_answer tpl_counted(std::string_view) {
    return std::to_string(count());
}

// ---- Directives that write something of their own into the page

struct tpl_directive {
    std::string_view name;  // "show_advert"; or "end_KIND_", for row blocks that pass on what follows in their end
    void (*run)(std::string_view argument);
};

struct tpl_directive_table {
    tpl_directive_table(std::initializer_list<tpl_directive> rows);
};

// ---- Variables for every page. tpl_define_reload calls `set`, which uses tpl_standard_set or tpl_help_set.

struct tpl_variable_source {
    explicit tpl_variable_source(void (*set)());
};

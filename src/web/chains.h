// chains.h: which handler a command gets.
//
// There is one chain of rows for each kind of caller, and the first row that matches wins. A source file puts its
// handlers into the chains with a table in its unnamed namespace; nothing else has to know of them:
//
//     const command_table commands{
//         {chain::local_user, "cmd_friends", match::either, cmd_friends},
//         {chain::local_user, "cmd_state_idle", match::either, [](chan& c) { cmd_set_idle(c, true); }},
//     };
//
// A field named like a command runs it, whatever "cmd" says. That is how buttons work, and why nothing that a user
// fills in may have such a name; a test over the templates holds them to it.
#pragma once

#include <climits>
#include <initializer_list>
#include <span>
#include <string_view>

struct chan;

enum class chain {
    first,       // before all else, polls too; no session is looked for
    no_user,     // before any session is looked for; never for a poll
    update,      // the polls of a local user, before all else
    any_user,    // every session, also that of another server's user
    local_user,  // users of this server, and the console
    admin_user,  // in the middle of local_user; each handler checks the right itself
    by_path,     // after all of these, for everybody
};

enum class match {
    either,         // "cmd" is the name, or a button of that name was pressed
    exact,          // "cmd" is the name
    prefix,         // "cmd" begins with the name
    button,         // a button of that name was pressed
    without_token,  // as either, but only when the field "tok" is empty
    path,           // the request's path is the name, or lies below it
    pre_action,     // as either, but the chain goes on unless the handler has written an answer
};

// What may make a browser send it. A page of a joined server knows the token of whoever visits it, and whoever runs
// that server can put it into a link and send him that.
enum class sent_from {
    as_usual,  // anything; but cmd_root_check (admin_rights.h) wants a form of ours
    any_page,  // past that check too, when "cmd" is the name: it only shows something
    any_form,  // a form, as own_form, but joined servers have it too: in a message that brings an article of ours
    own_form,  // a form of ours: it changes something, or says something in the user's name
};

using command_handler = void (*)(chan& c);

struct command_row {
    chain in;
    int position;           // from 1; no two rows of a chain have the same
    std::string_view name;  // of two rows of a chain with one name, the second never runs
    match kind;
    command_handler handler;
    sent_from from;

    constexpr command_row(chain chain_in, std::string_view name_is, match kind_is, command_handler handler_is,
                          sent_from from_is = sent_from::as_usual)
        : command_row(chain_in, INT_MAX, name_is, kind_is, handler_is, from_is) {}
    // Only where a request may match another row too, and the order decides: it stands before those without a position.
    constexpr command_row(chain chain_in, int position_is, std::string_view name_is, match kind_is,
                          command_handler handler_is, sent_from from_is = sent_from::as_usual)
        : in(chain_in), position(position_is), name(name_is), kind(kind_is), handler(handler_is), from(from_is) {}
};

struct command_table {
    command_table(std::initializer_list<command_row> rows);
    explicit command_table(std::span<const command_row> rows);
};

// What other servers ask with cmd=host_cmd. The handler writes a line: a status (0 is failure), a blank and a text.
struct host_command_row {
    std::string_view name;
    command_handler handler;
};

struct host_command_table {
    host_command_table(std::initializer_list<host_command_row> rows);
};

// Each is true when a row took the command.
bool process_first_commands(chan& c, std::string_view cmd);
bool process_no_user_commands(chan& c, std::string_view cmd);
bool process_update_commands(chan& c, std::string_view cmd);
bool process_any_user_commands(chan& c, std::string_view cmd);
bool process_local_user_commands(chan& c, std::string_view cmd);  // with the next one
bool process_admin_user_commands(chan& c, std::string_view cmd);
bool process_no_or_any_user_commands(chan& c, std::string_view cmd);  // the chain by_path

void cmd_host(chan& c);  // checks the sender and runs his host command

std::span<const command_row> chain_rows(chain which);  // by position
bool command_only_shows(std::string_view cmd);         // a row of that name is marked so: sent_from::any_page

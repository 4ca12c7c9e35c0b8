// The callbacks that supply the rows of a block, by the kind that the block's end names.
#include <utility>
#include <vector>

#include "web/tpl_engine.h"
#include "web/tpl_tables.h"

namespace {

struct slot {
    std::string_view kind;
    tpl_callback rows;
};

slot slots[] = {{"line"},  {"sub"},   {"line1"}, {"line2"}, {"line3"}, {"line4"},
                {"line5"}, {"line6"}, {"line7"}, {"line8"}, {"msg"},   {"ignore"}};

// Tables are handed over while the program starts; hence this is made on first use.
std::vector<tpl_directive>& tpl_commands() {
    static std::vector<tpl_directive> directives;
    return directives;
}

tpl_callback* callback_for(std::string_view kind) {
    for (slot& each : slots)
        if (each.kind == kind) return &each.rows;
    return nullptr;
}

const tpl_directive* command_for(std::string_view directive) {
    for (const tpl_directive& each : tpl_commands())
        if (directive.starts_with(each.name)) return &each;
    return nullptr;
}

std::string end_of(std::string_view kind) {
    return std::string("end_").append(kind);
}

}  // namespace

tpl_directive_table::tpl_directive_table(std::initializer_list<tpl_directive> rows) {
    tpl_commands().insert(tpl_commands().end(), rows);
}

void tpl_set_callback(tpl_callback rows) {
    *callback_for("line") = std::move(rows);
}
void tpl_set_callback_sub(tpl_callback rows) {
    *callback_for("sub") = std::move(rows);
}
void tpl_set_callback_msg(tpl_callback rows) {
    *callback_for("msg") = std::move(rows);
}
void tpl_set_callback_ignore(tpl_callback rows) {
    *callback_for("ignore") = std::move(rows);
}
void tpl_set_callback1(tpl_callback rows) {
    *callback_for("line1") = std::move(rows);
}
void tpl_set_callback2(tpl_callback rows) {
    *callback_for("line2") = std::move(rows);
}
void tpl_set_callback3(tpl_callback rows) {
    *callback_for("line3") = std::move(rows);
}
void tpl_set_callback4(tpl_callback rows) {
    *callback_for("line4") = std::move(rows);
}
void tpl_set_callback5(tpl_callback rows) {
    *callback_for("line5") = std::move(rows);
}
void tpl_set_callback6(tpl_callback rows) {
    *callback_for("line6") = std::move(rows);
}
void tpl_set_callback7(tpl_callback rows) {
    *callback_for("line7") = std::move(rows);
}
void tpl_set_callback8(tpl_callback rows) {
    *callback_for("line8") = std::move(rows);
}

void tpl_clear_callbacks() {
    for (slot& each : slots) each.rows = nullptr;
}

bool tpl_is_block_kind(std::string_view kind) {
    return callback_for(kind) || command_for(end_of(kind));
}

void tpl_run_callback(std::string_view kind) {
    if (const tpl_callback* registered = callback_for(kind)) {
        const tpl_callback rows = *registered;  // a copy, since it may register another in its own place
        if (rows) rows();
    } else {
        tpl_run_directive(end_of(kind));
    }
}

void tpl_run_directive(std::string_view directive) {
    if (const tpl_directive* row = command_for(directive)) row->run(directive.substr(row->name.size()));
}

void tpl_run_main_callback_once() {
    if (const tpl_callback rows = std::exchange(*callback_for("line"), nullptr)) rows();
}

void tpl_set_cb_vars(int row) {
    tpl_set_on("is_even", row % 2 == 0);
    tpl_set_on("is_odd", row % 2 != 0);
    tpl_set_int("cb_id", row);
}

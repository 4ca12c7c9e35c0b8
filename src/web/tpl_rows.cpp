// The callbacks that supply the rows of a block, by the kind that the block's end names.
#include <utility>

#include "web/tpl_engine.h"
#include "web/upcalls.h"

namespace {

struct slot {
    std::string_view kind;
    tpl_callback rows;
};

slot slots[] = {{"line"},  {"sub"},   {"line1"}, {"line2"}, {"line3"}, {"line4"},
                {"line5"}, {"line6"}, {"line7"}, {"line8"}, {"msg"},   {"ignore"}};

// Kinds that any page may use, with an argument behind the prefix.
struct command {
    std::string_view prefix;
    void (*rows)(std::string_view argument);
};

constexpr command tpl_commands[] = {
    {"group_moderators_", cmd_group_moderators_cb},
};

tpl_callback* callback_for(std::string_view kind) {
    for (slot& each : slots)
        if (each.kind == kind) return &each.rows;
    return nullptr;
}

const command* command_for(std::string_view kind) {
    for (const command& each : tpl_commands)
        if (kind.starts_with(each.prefix)) return &each;
    return nullptr;
}

}  // namespace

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
    return callback_for(kind) || command_for(kind);
}

void tpl_run_callback(std::string_view kind) {
    if (const tpl_callback* registered = callback_for(kind)) {
        const tpl_callback rows = *registered;  // a copy, since it may register another in its own place
        if (rows) rows();
    } else if (const command* named = command_for(kind)) {
        named->rows(kind.substr(named->prefix.size()));
    }
}

void tpl_run_main_callback_once() {
    if (const tpl_callback rows = std::exchange(*callback_for("line"), nullptr)) rows();
}

void tpl_set_cb_vars(int row) {
    tpl_set_on("is_even", row % 2 == 0);
    tpl_set_on("is_odd", row % 2 != 0);
    tpl_set_int("cb_id", row);
}

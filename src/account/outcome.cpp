#include "account/outcome.h"

#include "users/user_rights.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

bool people_check() {
    if (!user_only_talks(cur.user.inf)) return true;
    cmd_ok_lang(false, "Guests cannot do that here");
    return false;
}

const Uinf* own_account() {
    if (!local_check() || !people_check()) return nullptr;
    if (!cur.user.inf) cmd_ok_lang(false, "You must be logged in to do that");
    return cur.user.inf;
}

user_result outcome_not_saved() {
    return {false, lang_get("That could not be saved. The server's disk may be full")};
}

refusal outcome_unless_saved(bool saved) {
    if (saved) return {};
    return outcome_not_saved().text;
}

user_result outcome_not_mailed() {
    return {false, lang_get("The mail could not be sent. Try again later")};
}

user_result outcome_no_such_user() {
    return {false, lang_get("No such user")};
}

bool outcome_needs_page(const user_result& outcome) {
    if (cur.is_zelvik_client)
        outcome_answer(outcome);
    else
        tpl_set(outcome.ok ? "notice" : "message", outcome.text);
    return !cur.is_zelvik_client;
}

void outcome_answer(const user_result& outcome) {
    cmd_ok(outcome.ok, cmd_echo(outcome.text));
}

// The commands with which a user says how others see him, and with which anybody asks.
#include "account/account_form.h"
#include "account/outcome.h"
#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "core/chan.h"
#include "users/loggedin.h"
#include "users/loggedin_news.h"
#include "users/online.h"
#include "users/user_fields.h"
#include "users/user_login.h"
#include "users/user_prefs.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"

namespace {

struct state_choice {
    std::string_view word;
    int presence;
    int login_state;
};

constexpr state_choice state_choices[] = {
    {"online", presence_online, login_state_online},
    {"idle", presence_idle, login_state_idle},
    {"offline", presence_offline, login_state_offline},
};

// Null, and answered, for a caller without a session: nothing would ever set him offline again.
loggedin_entry* own_session(chan& c) {
    if (!c.loggedin) cmd_ok_lang(false, "You must be logged in to do that");
    return c.loggedin;
}

std::optional<std::string> form_status_message() {
    const std::string* sent = form_find2("message");
    if (!sent) return {};
    const std::string line = account_clean_text(str_until(*sent, "\r\n"));
    return stringwidth(line, u_info_str[int(user_text::status_message)].max_len - 1);
}

int form_idle_seconds() {
    return std::max(form_find_int("idle"), 0);
}

void set_presence(const loggedin_entry& session, int state, const std::optional<std::string>& message) {
    const int seconds_ago = state == presence_idle ? form_idle_seconds() : 0;
    if (!user_state_set3(session.hid, session.uid, state, seconds_ago, message))
        return outcome_answer(outcome_not_saved());
    // Or the next login, and a session that comes back after a short silence, would put the old one in its place.
    const bool lasts = message && session.login_state == login_state_online;
    const bool saved = !lasts || user_value_set(session.uid, "online_msg", *message);
    user_tell_qmenu_reload(session.uid);
    if (!saved) return outcome_answer(outcome_not_saved());
    cmd_ok_lang(true, "OK");
}

// His choice is kept with the session, so that a restart of the server does not show one who wants to seem offline.
void choose_state(loggedin_entry& session, int login_state) {
    session.login_state = login_state;
    loggedin_write(session);
    set_presence(session, user_set_state_translate(login_state), form_status_message());
}

// The field "state" is a word, or the number of a presence.
void cmd_set_state(chan& c) {
    loggedin_entry* session = own_session(c);
    if (!session) return;
    for (const state_choice& choice : state_choices)
        if (equal_nocase(form_find("state"), choice.word) || form_find_int("state") == choice.presence)
            return choose_state(*session, choice.login_state);
    cmd_ok_lang(false, "Choose online, idle or offline");
}

// Here it is the desktop client's number, as at login.
void cmd_set_state_new(chan& c) {
    if (loggedin_entry* session = own_session(c)) choose_state(*session, form_find_int("state"));
}

// The client's own notice that the keyboard is still. It does not overrule a state that the user has chosen.
void cmd_set_idle(chan& c, bool idle) {
    const loggedin_entry* session = own_session(c);
    if (!session) return;
    const int chosen = user_set_state_translate(session->login_state);
    set_presence(*session, idle && chosen == presence_online ? presence_idle : chosen, {});
}

void cmd_set_status_message(chan& c) {
    if (const loggedin_entry* session = own_session(c))
        set_presence(*session, user_state_get(session->hid, session->uid), form_status_message().value_or(""));
}

void cmd_get_state(chan&) {
    const Uinf* user =
        form_def("uid") ? uinfo_find(host_id(), form_find_int("uid")) : user_find_login(form_find("user"));
    outcome_answer(user ? user_result{true, user_state_string(user_state_get(user->hid, user->uid))}
                        : outcome_no_such_user());
}

const command_table commands{
    {chain::no_user, 27, "get_state", match::either, cmd_get_state},
    {chain::local_user, 55, "set_status_message", match::exact, cmd_set_status_message, sent_from::own_form},
    {chain::local_user, 157, "cmd_state_idle", match::either, [](chan& c) { cmd_set_idle(c, true); }},
    {chain::local_user, 158, "cmd_state_not_idle", match::either, [](chan& c) { cmd_set_idle(c, false); }},
    {chain::local_user, 159, "cmd_set_state", match::either, cmd_set_state, sent_from::own_form},
    {chain::local_user, 160, "cmd_set_state_new", match::either, cmd_set_state_new, sent_from::own_form},
};

}  // namespace

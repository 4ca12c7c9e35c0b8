/*
 * Sets up the global state of a request for the user of its connection, and answers who he is and
 * which main features he uses. cmd_set_cur_chan clears what was there, then fills in his record,
 * name, session tokens and administrator's rights, and last stores preferences that came as fields
 * of the request. The language, template set and time offset follow from his record through
 * cmd_set_cur_inf. cmd_reload_inf goes the same way after a record has changed, so that the
 * request and its connection both point to the current one.
 */
#include "users/current_user.h"

#include <optional>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "base/safe.h"
#include "core/chan.h"
#include "core/ini.h"
#include "core/tcplib.h"
#include "users/pref_table.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/admin_rights.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/request.h"

namespace {

// A field set_user_pref_use_chat_rooms, for example, sets the preference use_chat_rooms.
constexpr std::string_view preference_prefix = "set_user_pref_";

}  // namespace

// ---- Who he is

std::string cmd_cur_user() {
    const request_user& user = cur.user;
    return str_format("%s (%s %d:%d)", user.display.c_str(), cmd_full_username(user.hid, user.uid).c_str(), user.hid,
                      user.uid);
}

std::string cmd_cur_full_user_name() {
    return cur.user.inf ? cmd_full_username2(*cur.user.inf) : "";
}

// Guests and users of other servers have no preferences here, so for them the caller's
// `if_not_ours` is the answer.
bool cmd_user_prefers(std::string_view preference, bool if_not_ours) {
    const int uid = cmd_cur_local_uid();
    return uid > 0 ? user_value_true(uid, preference) : if_not_ours;
}

// The right comes first, and the preference can only narrow it. For those who are not ours the
// right alone decides, here and in the next two.
bool cmd_use_instant_messages() {
    return user_can_use_instant_messages(cmd_cur_inf()) && cmd_user_prefers("use_instant_messages", true);
}

bool cmd_use_discussions() {
    return user_can_use_discussions(cmd_cur_inf()) && cmd_user_prefers("use_discussions", true);
}

bool cmd_use_chat_rooms() {
    return user_can_use_chat_rooms(cmd_cur_inf()) && cmd_user_prefers("use_chat_rooms", true);
}

// ---- Whose request it is

void cmd_set_chan_user(chan& c, Uinf& user, int token_num) {
    // The token number is the session's secret, and stays out of the log.
    imsg("cmd_set_chan_user(%d,%d:%d:%s)\n", c.id, user.hid, user.uid, uinfo_display(user).c_str());
    c.user = &user;
    c.token_num = token_num;
    cur.chan = &c;
}

// A connection without a user leaves the state cleared, with no channel in it.
void cmd_set_cur_chan(chan& c) {
    cmd_free();
    if (!c.user) return;
    cur.chan = &c;
    cmd_set_cur_inf(c.user);
    cmd_set_cur_user(c.user->hid, c.user->uid, uinfo_display(*c.user));
    cur.user.local = cur.user.hid == host_id();
    cmd_make_toks(cur.user.hid, cur.user.uid, c.token_num);
    cur.user.isroot2 = uinfo_isroot(*c.user);
    // isroot2 says that he is an administrator, isroot that he also comes from an address in
    // admin_from. From elsewhere he has the first without the second.
    cur.user.isroot = cur.user.isroot2 && lib_ip_from_match(c.fd, ini_get(setting::admin_from));
    cmd_user_check_input_vars();
}

void cmd_set_cur_inf(Uinf* user) {
    cur.user.inf = user;
    // Without a record only the language is settled. The template set and the time offset stay as
    // they are.
    if (!user) return cmd_lang_check();
    cmd_lang_choose(uinfo_gets(user, user_text::language));
    // Only now: each language has its own sets, and selecting it selects the first.
    cmd_template_choose(lang_get_tpl_name_num(uinfo_geti(user, user_int::template_set)));
    lib_set_time_offset(uinfo_geti(user, user_int::time_diff));
}

void cmd_reload_inf(int hid, int uid) {
    dmsg("cur_hid=%d uid=%d\n", hid, uid);
    // This may be null when the user is gone, and the connection then loses its user too, rather
    // than keep an old pointer.
    Uinf* user = uinfo_find(hid, uid);
    dmsg("time_diff was %d\n", uinfo_geti(cur.user.inf, user_int::time_diff));
    cmd_set_cur_inf(user);
    dmsg("time_diff is %d\n", uinfo_geti(cur.user.inf, user_int::time_diff));
    // The ids may be those of somebody else, whose name must not become the current user's.
    if (user && hid == cur.user.hid && uid == cur.user.uid) cur.user.display = uinfo_display(user);
    if (cur.chan) cur.chan->user = user;
}

void cmd_reload_cur_inf() {
    cmd_reload_inf(cur.user.hid, cur.user.uid);
}

// Collects the changes in a copy and saves once at the end. The preferences are read only when a
// fitting field turns up, so most requests cost no access to them.
void cmd_user_check_input_vars() {
    const int uid = cmd_cur_local_uid();
    if (uid == 0) return;
    std::optional<pref_set> prefs;
    bool changed = false;
    const auto take = [&](const tpl_entry& field) {
        const std::string_view name = field.name;
        const pref_row* row =
            name.starts_with(preference_prefix) ? pref_find(name.substr(preference_prefix.size())) : nullptr;
        if (!row || !*row->title) return;  // one without a title is the server's own note
        if (!prefs) prefs = user_prefs_get(uid);
        changed |= user_pref_set(*prefs, row->name, field.value);
    };
    // Fields of the address come first, so a form field with the same name wins.
    tpl_list_each(query_vars(), take);
    tpl_list_each(form_vars(), take);
    // What came from elsewhere is dropped with the copy and changes nothing.
    if (!changed || !is_from_own_form()) return;
    if (!user_prefs_save(*prefs)) imsg("The preferences in a request of user %d are not stored\n", uid);
}

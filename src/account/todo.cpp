#include "account/todo.h"

#include "account/outcome.h"
#include "base/dlib.h"
#include "base/lib_encode.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/safe_file.h"
#include "core/identity.h"
#include "core/kalto_alert.h"
#include "users/friends.h"
#include "users/loggedin.h"
#include "users/user_prefs.h"
#include "users/user_rights.h"
#include "users/user_table.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr size_t todo_max_bytes = 20'000;
constexpr todo_audience audiences[] = {todo_audience::only_me, todo_audience::friends, todo_audience::local_users,
                                       todo_audience::everyone};

std::string file_todo(int uid) {
    return file_user_file(uid, "todo.txt");
}

todo_audience audience_of(int uid) {
    return todo_audience(user_value_int(uid, "todo_visibility"));
}

void show_audiences(todo_audience chosen) {
    for (const todo_audience audience : audiences) {
        tpl_set_int("option_value", int(audience));
        tpl_set("option_text", user_todo_vis_text(audience));
        tpl_set_on("is_selected", audience == chosen);
        tpl_show_cb();
    }
}

void show_todo(const Uinf& owner, std::string_view text) {
    const bool is_own = owner.uid == cmd_cur_local_uid();
    tpl_set_int("uid", owner.uid);
    tpl_set("display", uinfo_display_guest_translate(owner));
    tpl_set("text", text);
    tpl_set_on("is_own", is_own);
    if (is_own) {
        const todo_audience audience = audience_of(owner.uid);
        tpl_set_int("visibility", int(audience));
        tpl_set_on("reminder", user_value_true(owner.uid, "todo_reminder"));
        tpl_set_callback([audience] { show_audiences(audience); });
    }
    tpl_show("todo.htm");
}

void cmd_todo(chan&) {
    const Uinf* viewer = own_account();
    if (!viewer) return;
    const Uinf* owner = form_def("uid") ? uinfo_find(host_id(), form_find_int("uid")) : viewer;
    if (!owner) return outcome_answer(outcome_no_such_user());
    if (!todo_can_view(*owner)) return cmd_ok_lang(false, "You are not allowed to see that to-do list");
    const std::optional<std::string> text = todo_read(owner->uid);
    if (!text) return cmd_ok_lang(false, "The to-do list could not be read");
    show_todo(*owner, *text);
}

// The preferences go first: a text must not be stored while those whom he has just shut out can still read it.
user_result save_todo(int uid, std::string_view text) {
    if (text.size() > todo_max_bytes)
        return {false, lang_stringf("The to-do list is too long (%s bytes). Maximum allowed is %s bytes",
                                    lib_number(text.size()).c_str(), lib_number(todo_max_bytes).c_str())};
    pref_set prefs = user_prefs_get(uid);
    bool changed = user_pref_set(prefs, "todo_reminder", form_ticked("reminder") ? "true" : "false");
    if (form_def("visibility"))
        changed |= user_pref_set(prefs, "todo_visibility", std::to_string(form_find_int("visibility")));
    if (changed && !user_prefs_save(prefs)) return outcome_not_saved();

    const std::string path = file_todo(uid), lines = "100\n" + lib_string_encode(text) + '\n';
    lib_mkdir(path);
    if (!kalto_disk_takes_file(path, std::ssize(lines)) || !file_replace(path, lines)) return outcome_not_saved();
    return {true, lang_get("Your to-do list has been saved")};
}

void cmd_save_todo(chan&) {
    const Uinf* owner = own_account();
    if (!owner) return;
    if (!user_can_use_todo_feature(owner)) return cmd_ok_lang(false, "You are not allowed to keep a to-do list");
    const std::string text = str_without(form_find("text"), "\r");
    if (outcome_needs_page(save_todo(owner->uid, text))) show_todo(*owner, text);
}

const command_table commands{
    {chain::local_user, 52, "todo", match::exact, cmd_todo},
    {chain::local_user, 54, "save_todo", match::exact, cmd_save_todo, sent_from::own_form},
};

}  // namespace

std::string user_todo_vis_text(todo_audience audience) {
    switch (audience) {
    case todo_audience::local_users: return lang_stringf("%s Users", kalto_local_name().c_str());
    case todo_audience::everyone: return lang_get("Everyone");
    case todo_audience::friends: return lang_get("Friends");
    case todo_audience::only_me: break;
    }
    return lang_get("Only Me");
}

std::optional<std::string> todo_read(int uid) {
    line_reader lines(file_todo(uid));
    lines.next();  // the version
    const auto text = lines.next();
    if (lines.failed()) return {};
    return lib_string_decode(text.value_or(""));
}

bool todo_can_view(const Uinf& owner) {
    if (!user_can_use_todo_feature(owner) || !user_can_use_todo_feature(cur.user.inf)) return false;
    const int viewer = cmd_cur_local_uid();
    if (viewer == owner.uid) return true;
    if (!user_can_communicate_with(owner.uid, viewer)) return false;
    switch (audience_of(owner.uid)) {
    case todo_audience::local_users: return viewer > 0;
    case todo_audience::everyone: return true;
    case todo_audience::friends: return user_is_friend(owner.uid, cur.user.hid, cur.user.uid, "");
    case todo_audience::only_me: break;
    }
    return false;
}

void todo_remind(loggedin_entry& session) {
    if (!user_value_true(session.uid, "todo_reminder") || !user_can_use_todo_feature(uinfo_inf(session))) return;
    if (!todo_read(session.uid).value_or("").empty())
        session.popup.append(lang_get("There is something on your to-do list")).push_back('\n');
}

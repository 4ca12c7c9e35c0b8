/*
 * Draws the configuration pages, saves their forms and reloads the settings. A page function sets
 * variables and callbacks and then shows its template; it leaves the check of the right to show,
 * save or the command that calls it. Most saves prepare the form if needed and pass through
 * cmd_config_save, which writes the settings and then draws the page again from their new values.
 * The page function travels along as an argument, so that each command returns to its own page.
 */
#include "admin/cmd_config.h"

#include "account/cmd_login.h"
#include "account/session_vars.h"
#include "admin/cmd_manager.h"
#include "admin/cmd_permissions.h"
#include "admin/cmd_slaves.h"
#include "admin/config_rows.h"
#include "admin/console_password.h"
#include "admin/ini_writer.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "containers/zmalloc.h"
#include "conversation/guest_links.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tollmere.h"
#include "federation/slaves.h"
#include "users/cmd_prefs.h"
#include "users/guest.h"
#include "users/popauth.h"
#include "users/user_table.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/page_vars.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"

namespace {

constexpr const char* settings_file = "parlevosvr.ini";
constexpr const char* other_options_file = "config_other.htm";
// The quick page has one box for these two: a tick is saved as 3 and no tick as 2, and the box is
// shown ticked for a priority above 2.
constexpr int normal_priority = 2, high_priority = 3;

// ---- Pages. Whoever calls one has checked the right.

// Visitors would choose one and get English. Of English itself only a site's own wording is in the file.
void warn_of_missing_languages() {
    // Gathers the names first, so that several missing files make one message and not one each.
    std::vector<std::string> missing;
    for (const std::string& name : lang_language_list())
        if (name != "English" && !lib_exists(file_lang(name + ".txt"))) missing.push_back("lang/" + name + ".txt");
    if (!missing.empty())
        tpl_set("message4",
                lang_stringf("There is no file %s, so that language would be shown in English. The names in "
                             "the setting \"languages\" are those of the files in lang/, without .txt",
                             str_join(missing, ", ").c_str()));
}

// Each warning has a variable of its own, apart from "message", which a save or reload sets before
// the page is drawn. So they can all appear at once without overwriting each other.
void set_warnings() {
    const std::string program = kalto_program_name();
    if (slaves_is_ignoring())
        tpl_setf(
            "message2",
            "WARNING - %s can not be both a master and slave server - The master setting in %s indicates that this "
            "is a slave server, so any slaves in slaves.dat are being ignored",
            program.c_str(), settings_file);
    if (ini_should_restart())
        tpl_setf("message3",
                 "WARNING - One or more settings have been changed in %s that require %s to restart before they take "
                 "effect. These settings are listed with their old values , and choosing save changes now will revert "
                 "them to their old values. You can restart %s from the manager commands page.",
                 settings_file, program.c_str(), program.c_str());
    warn_of_missing_languages();
}

// The callbacks produce the rows while the template is being drawn, so they have to be in place
// before tpl_show2.
void main_page() {
    tpl_set_on("ismaster", kalto_ismaster());
    tpl_set_on("isslave", kalto_isslave());
    tpl_setf("user_reload_free", "%ld bytes", ztotal_leeked());
    tpl_set_callback(config_cb);
    tpl_set_callback_sub(config_cb_sub);
    tpl_set_callback_msg(config_cb_msg);
    tpl_set_callback_ignore(config_cb_ignore);
    set_warnings();
    tpl_set_on("is_main_config_page", true);
    tpl_show2("config.htm");
}

// The desktop client has only the main page.
void option_page(const char* file, const char* mark, std::span<const config_option> options) {
    // The mark and the options are dropped then, and main_page sets its own callbacks over one
    // that a caller may have set.
    if (cur.is_zelvik_client) return main_page();
    // show and save check only the right, so the variables that cmd_admin_page_check would have
    // set are set here.
    cmd_set_config_short_variables();
    set_warnings();
    tpl_set_on(mark, true);
    // The capture copies the span but not the rows it points to, so the options must be tables
    // that outlive the drawing.
    tpl_set_callback1([options] { config_options_cb(options); });
    tpl_show2(file);
}

void other_page() {
    option_page(other_options_file, "is_other_options_page", other_options);
}

// The page of other options has no command of its own: its form names it.
void quick_page() {
    // A save also comes back through here, as cmd_quick_config_save draws quick_page. The form's
    // tpl_page then returns the administrator to the page he saved from.
    if (form_find("tpl_page") == other_options_file) return other_page();
    tpl_set_on("is_first_time", users_num_total_local() == 0);
    option_page("config_short.htm", "is_quick_config_page", quick_options);
}

void user_auth_page() {
    option_page("config_user_auth.htm", "is_user_auth_page", login_options);
}

void client_page() {
    option_page("config_client.htm", "is_client_options_page", client_options);
}

void support_page() {
    cmd_login_set_guest_to_group_refs();
    tpl_set_int("online_support_setup_sample_uid", 1);
    tpl_set_callback2(config_answerers_cb);
    // The template user is looked up only while guest logins are on. If they are off, or there is
    // no such user, the variable stays unset.
    if (const Uinf* model = ini_get_int(setting::guest_logins) > 0 ? user_guest_template() : nullptr)
        tpl_set_int("guest_template_uid", model->uid);
    option_page("admin_online_support_setup.htm", "is_admin_online_support_setup", support_options);
}

void web_page() {
    // This page has two sets of rows. The colours use the plain callback and the options
    // callback1, which option_page sets, so neither displaces the other.
    tpl_set_callback([] { config_options_cb(web_colors); });
    option_page("config_web.htm", "is_web_options_page", web_options);
}

using page_fn = void (*)();

// Makes a command handler of a page function and adds the check that the page itself leaves out.
// When the check fails, nothing is drawn here.
template <page_fn page>
void show(chan&) {
    if (cmd_root_check()) page();
}

// ---- Saving

// A reload may have moved the web interface to another path. The visitor of a new installation goes on in the console.
void renew_links() {
    cur.user.isroot ? cmd_tpl_standard_set() : tpl_set("base_ref", "/admin?");
}

void cmd_config_save(page_fn page) {
    // The permissions are checked before the settings are written, so a refusal of them leaves the
    // settings file untouched. They are stored only further down, once the settings have been
    // saved.
    refusal why = cmd_check_default_permissions();
    if (!why) why = cmd_ini_save_form();
    if (why) {
        emsg("%s\n", why->c_str());
        return cmd_ok(false, cmd_echo(*why));
    }
    // Has to come after the save and before page(), whose links are built from what this sets.
    renew_links();
    // Kept in a variable so that both defaults are attempted: if this one fails,
    // cmd_set_default_permissions below still runs. The settings are already written at this
    // point, which is why the error says that they were saved.
    const bool prefs_saved = cmd_save_default_prefs_with_prefix("pref_");
    if (!cmd_set_default_permissions() || !prefs_saved)
        return cmd_ok_lang(false, "The settings were saved, but not the defaults for new users. The disk may be full");
    tpl_set("message", lang_get("Changes Saved"));
    page();
}

// A form that was cut short must not pass for a whole one.
void cmd_main_config_save(chan&) {
    if (!cmd_root_check()) return;
    // A browser sends the fields in the order of the form, so the presence of the last setting in
    // the table stands for all those before it.
    if (!form_value_specified(ini_table().back().name))
        return cmd_ok_lang(false, "Can't save - all config values are not specified");
    cmd_config_save(main_page);
}

// Empties what the chosen type has no use for: "internal" clears auth_pop_host and
// authent_process, "external" only auth_pop_host, and another type clears neither. It changes the
// form and not the settings, so it must run before cmd_config_save reads the form.
void cmd_parse_auth_config_options() {
    const std::string type = form_find("auth_type");
    if (type == "internal" || type == "external") form_add("auth_pop_host", "");
    if (type == "internal") form_add("authent_process", "");
}

// A browser sends nothing for a box without a tick, so is_x_priority tells that the page had the
// box at all. Without it the priority is left as it is; with it, x_priority gives 3 and its
// absence 2.
void parse_priority() {
    if (!form_value_specified("is_x_priority")) return;
    form_add("is_priority", "true");
    form_add("priority", std::to_string(form_value_specified("x_priority") ? high_priority : normal_priority));
}

// Settings name programs that the server runs. So a visitor may save them only while he could as well take the console.
void cmd_quick_config_save(chan&) {
    // While the console is unclaimed, cmd_root_check is not called at all, so it cannot turn the
    // visitor away.
    if (!console_is_unclaimed() && !cmd_root_check()) return;
    cmd_parse_auth_config_options();
    parse_priority();
    // True only for a save made before the first local user exists. It is set ahead of the save
    // because cmd_config_save draws the page itself.
    tpl_set_on("did_save", users_num_total_local() == 0);
    cmd_config_save(quick_page);
}

void cmd_auth_config_save(chan&) {
    if (!cmd_root_check()) return;
    cmd_parse_auth_config_options();
    cmd_config_save(user_auth_page);
}

// For the forms that can be saved as they were sent. Those whose fields have to be adjusted first
// have commands of their own above.
template <page_fn page>
void save(chan&) {
    if (cmd_root_check()) cmd_config_save(page);
}

// ---- Reloading

template <page_fn page>
void cmd_ini_reload(chan&) {
    // The order matters below: the new settings are read first, the links are renewed from them,
    // and then the page is drawn with both.
    if (!cmd_root_check()) return;
    imsg("cmd_ini_reload()\n");
    cmd_reload_settings();
    renew_links();
    tpl_set("message", lang_stringf("%s config file %s reloaded OK", kalto_program_name().c_str(), settings_file));
    page();
}

void cmd_xini_reload(chan& c) {
    // Needs no login, so the setting is its only condition. It is read as it was before the
    // reload: turning testing on in the file does not open this command until the settings are
    // loaded in another way.
    if (!ini_true(setting::testing)) return cmd_ok(false, "Can't do that - testing not enabled\n");
    cmd_reload_settings();
    cmd_login(c);
}

// The two cmd_start_ rows are in the chain no_user because a new installation has nobody who could
// log in. They share their handler with the two quick saves for local users, and the handler
// itself decides who may save.
const command_table commands{
    {chain::no_user, 33, "cmd_start_config_save", match::either, cmd_quick_config_save},
    {chain::no_user, 34, "cmd_start_config_save2", match::either, cmd_quick_config_save},
    {chain::no_user, 36, "cmd_xini_reload", match::either, cmd_xini_reload},
    {chain::local_user, 7, "main_config", match::either, show<main_page>, sent_from::any_page},
    {chain::local_user, 14, "cmd_admin_user_auth", match::either, show<user_auth_page>, sent_from::any_page},
    {chain::local_user, 40, "cmd_main_config", match::either, show<main_page>, sent_from::any_page},
    {chain::local_user, 41, "cmd_quick_config", match::either, show<quick_page>, sent_from::any_page},
    {chain::local_user, 42, "cmd_config_save", match::either, cmd_main_config_save},
    {chain::local_user, 162, "cmd_quick_config_save", match::either, cmd_quick_config_save},
    {chain::local_user, 163, "cmd_quick_config_save2", match::either, cmd_quick_config_save},
    {chain::local_user, 164, "cmd_auth_config_save", match::either, cmd_auth_config_save},
    {chain::local_user, 165, "cmd_online_support_config_save", match::either, save<support_page>},
    {chain::local_user, 166, "cmd_client_config_save", match::either, save<client_page>},
    {chain::local_user, 167, "cmd_web_config_save", match::either, save<web_page>},
    {chain::admin_user, 3, "cmd_ini_reload", match::either, cmd_ini_reload<main_page>},
    {chain::admin_user, 5, "cmd_quick_ini_reload", match::either, cmd_ini_reload<quick_page>},
    {chain::admin_user, 9, "cmd_admin_other", match::either, show<other_page>, sent_from::any_page},
    {chain::admin_user, 10, "cmd_admin_client", match::either, show<client_page>, sent_from::any_page},
    {chain::admin_user, 11, "cmd_admin_web", match::either, show<web_page>, sent_from::any_page},
    {chain::admin_user, 13, "cmd_admin_online_support_setup", match::either, show<support_page>, sent_from::any_page},
};

}  // namespace

void cmd_quick_config() {
    if (cmd_root_check()) quick_page();
}

void cmd_set_config_short_variables() {
    tpl_set("tollmere_authent_process", tollmere_get_setting("g_authent_process"));
    tpl_set("tollmere_parlevo_smtp_port", tollmere_get_setting("g_parlevo_smtp_port"));
    // Pop takes precedence: external is ticked only when pop is not, so the two are never ticked
    // together.
    tpl_set_checked2("auth_is_pop", auth_is_pop());
    tpl_set_checked2("auth_is_external", !auth_is_pop() && auth_is_external());
    tpl_set_checked2("auth_is_internal", !auth_using());
    tpl_set_checked2("smtp_listen", ini_smtp_listen());
    tpl_set_checked2("x_priority", ini_get_int(setting::priority) > normal_priority);
    // Each variable is named after the setting's row, so a page uses the same name for the
    // variable and for the field that saves it.
    for (const setting flag : {setting::nntp_listen, setting::email_password, setting::user_accounts, setting::show_ads,
                               setting::use_instant_messages})
        tpl_set_checked2(ini_row_of(flag).name, ini_true(flag));
    cmd_tpl_set_default_permissions();
}

// The variables are set only once the right is established. On false the caller should just
// return, as the callers here do, without drawing a page.
bool cmd_admin_page_check() {
    if (!cmd_root_check()) return false;
    cmd_set_config_short_variables();
    return true;
}

#include "admin/cmd_manager.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <memory>
#include <utility>

#include "admin/cmd_direct.h"
#include "admin/cmd_reports.h"
#include "admin/ini_writer.h"
#include "base/emsg.h"
#include "base/lib_file.h"
#include "base/lib_path.h"
#include "base/lib_spawn.h"
#include "base/lib_wrap.h"
#include "base/safe.h"
#include "core/chan_listen.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/tcp_ssl.h"
#include "core/vars.h"
#include "discussions/item_fts.h"
#include "federation/master.h"
#include "federation/user_registration.h"
#include "mail_news/pull.h"
#include "shell/shell.h"
#include "users/pgroups.h"
#include "users/user_create.h"
#include "users/user_import.h"
#include "users/user_table.h"
#include "users/users_file.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/request.h"
#include "web/tpl.h"
#include "web/turns.h"

namespace {

constexpr int console_help_width = 49;
constexpr int users_between_clock_checks = 20;

void show_manager_commands() {
    tpl_set_callback(config_cb_msg);
    tpl_set_callback_msg(config_cb_msg);
    tpl_set("is_manager_commands_page", "true");
    tpl_show("manager_commands.htm");
}

// A browser gets the list again, with the text above it.
void answer_on_page(bool success, const char* text) {
    if (!cur.chan || cur.is_zelvik_client) return cmd_ok(success, text);
    tpl_set("message", text);
    tpl_set_on("is_failure", !success);
    show_manager_commands();
}

void cmd_ini_reload2() {
    imsg("cmd_ini_reload2()\n");
    cmd_reload_settings();
    cmd_okf(true, "%s config file parlevosvr.ini reloaded OK", kalto_program_name().c_str());
}

// The new process stops this one and takes over.
void cmd_restart() {
    wmsg("Received Admin Restart Command\n");
    const std::string program = file_root("parlevosvr");
    if (lib_spawn_exec(program, {program, "-ini", ini_file(), "-restart"}) > 0)
        cmd_ok(true, "Restarting Server - All connections will soon be lost");
    else
        cmd_okf(false, "Failed to Restart Server - Could not execute command [%s]", program.c_str());
}

void cmd_server_stop() {
    wmsg("Received Admin Stop Server request, so shutting down\n");
    main_setexit();
    cmd_okf(true, "%s Shutting Down", kalto_program_name().c_str());
}

// The old pair is only put aside until the new one works.
void cmd_recreate_private_key() {
    const std::string files[] = {chan_server_private_key_name(), chan_server_certificate_name()};
    const auto aside = [](const std::string& file) { return file + ".replaced"; };
    const bool recreated =
        std::ranges::all_of(
            files, [&](const std::string& file) { return mem_rename(file, aside(file)) || !lib_exists(file); }) &&
        kalto_ssl_init();
    for (const std::string& file : files) {
        if (recreated)
            mem_remove(aside(file));
        else if (lib_exists(aside(file)) && !mem_rename(aside(file), file))
            emsg("Could not put %s back\n", aside(file).c_str());
    }
    if (recreated) return cmd_ok(true, "Private key and matching certificate recreated");
    kalto_ssl_init();
    cmd_ok(false, "Failed to recreate the private key and certificate - see log/error.log");
}

void cmd_daily_now() {
    wmsg("Received Command to perform daily cleanup operations now.\n");
    kalto_check_daily(true);
    cmd_ok(true, "Starting daily operations now. These will be done in the background while still responding to other "
                 "requests. A line will be logged to log/info.log of the form 'Finished background operations after "
                 "11,296 milliseconds' when daily operations have completed.");
}

void cmd_pull_renumber() {
    imsg("Renumbering pull articles\n");
    cmd_ok(true,
           "Starting now... (check error.log for completion) , For each NNTP group, the most recent article number "
           "will be recorded, and future articles will be renumbered from that.");
    pull_set_renumber_now();
    pull_start();
}

void cmd_fts_index_all() {
    imsg("cmd_fts_index_all\n");
    if (!ini_true(setting::fts_enabled)) return cmd_ok_lang(false, "Full Text Searching is not enabled on this server");
    if (!item_fts_index_all())
        return cmd_ok(false,
                      "The indexing program parlevofts could not be restarted. See log/error.log and log/fts.log.");
    cmd_ok(true, "Starting full text search indexing now ... (this might take a while)");
}

void cmd_add_users_txt() {
    cmd_import_users("", false, [](const user_import& done) {
        if (!done.ok) return cmd_ok(false, cmd_echo(done.reason));
        cmd_okf(true, "Added %d users", done.added);
    });
}

void cmd_set_users_txt() {
    cmd_import_users("", true, [](const user_import& done) {
        if (!done.ok) return cmd_ok(false, cmd_echo(done.reason));
        cmd_okf(true, "Added %d users, and modified %d users", done.added, done.modified);
    });
}

void cmd_default_word_replacements() {
    if (refusal why = cmd_ini_save(install_default_english_replace_words())) return cmd_ok(false, cmd_echo(*why));
    cmd_ok(true, cur.is_admin_cmd || cur.is_zelvik_client ? "" : "Changes Saved");  // a page must say something
}

// A line of users.dat for each user, so on a large site it takes turns.
void cmd_default_permissions() {
    const auto failures = std::make_shared<int>(0);
    const auto move_user = [failures](Uinf& user) {
        dmsg("setting1 user %d\n", user.uid);
        uinfo_seti(user, user_int::permissions, default_pgroup());
        *failures += !uinfo_save2(user);
        return true;
    };
    const turn_work work = [move_user, next_uid = 1](const turn& now) mutable {
        do next_uid = user_for_each_local(move_user, true, next_uid, users_between_clock_checks);
        while (next_uid > 0 && !now.is_over());
        return next_uid > 0;
    };
    const auto answer = [failures] {
        cmd_ok(*failures == 0, *failures == 0 ? "Done" : str_format("Failed to save %d users", *failures));
    };
    cmd_manage_in_turns(work, answer);
}

void cmd_apply_all_friends() {
    const auto changed = std::make_shared<int>(0);
    cmd_manage_in_turns(user_friends_of_all_do(changed), [changed] {
        cmd_okf(true, "Added list [%s] to %d users", cmd_echo(user_friends_of_all_list()).c_str(), *changed);
    });
}

void cmd_clean_users() {
    users_clean_begin();
    answer_on_page(true, str_format("Cleaning of %s commencing\n", file_root("users.dat").c_str()).c_str());
}

void cmd_register_users() {
    const auto next_uid = std::make_shared<std::optional<int>>(1);  // none after a failure
    const turn_work work = [next_uid](const turn& now) {
        do *next_uid = users_register_some(**next_uid);
        while (next_uid->value_or(0) > 0 && !now.is_over());
        return next_uid->value_or(0) > 0;
    };
    cmd_manage_in_turns(work, [next_uid] {
        const bool ok = next_uid->has_value();
        user_register_all_begin();
        answer_on_page(ok, ok ? "User details being resent to master server" : "Re-registering of user details failed");
    });
}

void cmd_request_register_users() {
    const bool ok = slaves_resend_all();
    answer_on_page(ok, ok ? "Reqeusting all slaves to resend their users details"
                          : "Failed to request all slaves to resend their user details");
}

void cmd_slave_id_clear() {
    vars.last_slave_hid = 0;
    const bool ok = vars_save();
    answer_on_page(ok, ok ? "Cleared last slave id OK" : "Failed to save the last slave id");
}

// Numbered users, for trying a server out.
void cmd_add_users() {
    const int count = std::max(form_find_int("num_to_add"), 1);
    const std::string &base = form_find("base_name"), shown = cmd_echo(base);
    const int made = uinfo_add_bulk(base, count, std::max(form_find_int("cycle_size"), 1), form_true("create_dirs"));
    user_register_all_begin();
    if (made == count)
        cmd_okf(true, "Created %d users (%s0 to %s%d)", count, shown.c_str(), shown.c_str(), count - 1);
    else
        cmd_okf(false, "Failed to create %d users beginning with %s (%d were created)", count, shown.c_str(), made);
}

using enum manager_cmd_type;

constexpr manager_cmd rows[] = {
    {report, lang_mark("Parlevo Status"), "cmd_status", cmd_status, lang_mark("Check out the status of the server.")},
    {report, lang_mark("User Status"), "cmd_user_status", cmd_user_status,
     lang_mark("See what users are logged in, from where and using what")},
    {report, lang_mark("Group Status"), "cmd_group_status", cmd_group_status,
     lang_mark("See a list of groups and how many articles are in each one.")},
    {report, lang_mark("Connection Status"), "cmd_connection_status", cmd_connection_status,
     lang_mark("List all open connections.")},
    {report, lang_mark("Performance"), "cmd_performance", cmd_performance,
     lang_mark("View recent server performance statistics.")},
    {report, lang_mark("Instant message statistics"), "cmd_im_stats", cmd_im_stats,
     lang_mark("View counts of the number of instant messages sent each day recently.")},
    {action, lang_mark("Reload"), "cmd_ini_reload2", cmd_ini_reload2,
     lang_mark("Reloads all config files from disk - eg parlevosvr.ini, template/help files etc.")},
    {action, lang_mark("Restart Server"), "cmd_restart", cmd_restart,
     lang_mark(
         "Restarts the Server. All open connections will be closed, so you may or may not get a reply to this command "
         "depending on how soon restart happens")},
    {action, lang_mark("Stop Server"), "cmd_server_stop", cmd_server_stop,
     lang_mark(
         "Stops the Server. All open connections will be closed, so you will not get a reply to this command. WARNING - "
         "you will not be able to start the server again via this interface")},
    {report, lang_mark("View list of all users"), "cmd_list_users", cmd_list_users,
     lang_mark("Displays a list of all users registered on this server.")},
    {action, lang_mark("Set default word replacements"), "cmd_default_word_replacements", cmd_default_word_replacements,
     lang_mark("Gives friends and groups the English names that a new installation has, in the setting "
               "english_replace_words."),
     lang_mark(
         "Sets all default English word replacements. These are 'friend'->'contact', 'discussion group'->'forum' and "
         "'group'->'discussion'")},
    {action, lang_mark("Recreate SSL private key"), "cmd_recreate_private_key", cmd_recreate_private_key,
     lang_mark(
         "Recreates your SSL private key. WARNING - if you do this any of your existing Windows client users using SSL to "
         "connect to the server will be warned the server they are connecting to is probably no longer the same server "
         "they have been connecting to on previous occasions. Use the ssl_private_key_bits server setting to use a key "
         "bit length other than the default of a 2048 bit key length. If you want to provide your own random data seed "
         "for creating the key, put about 1000 bytes of random data in the file random_data.dat in the server directory.")},
    {action, lang_mark("All Users Use Default Permission Group"), "cmd_default_permissions", cmd_default_permissions,
     lang_mark("Makes all existing users use the default permission group.")},
    {action, lang_mark("Full Text Index All Existing Articles"), "cmd_fts_index_all", cmd_fts_index_all,
     lang_mark(
         "Begins Scanning of all existing articles for creating full text searching index. Only necessary "
         "if you have upgraded from a version prior to 1.4a and want to index articles posted before then. You should "
         "make sure you have at least as much temporary disk space free as your items directory currently uses. This "
         "command may take a while to complete if you have thousands of items to index. (about 1 minute per 4000 items). "
         "Make sure you have set all your fts_ configuration settings to the values you want before doing this command. "),
     lang_mark(
         "Begins Scanning of all existing discussion groups items for creating full text searching index. Only necessary "
         "if you have upgraded from a version prior to 1.4a and want to index articles posted before then. You should "
         "make sure you have at least as much temporary disk space free as your items directory currently uses. This "
         "command may take a while to complete if you have thousands of items to index. (about 1 minute per 4000 items). "
         "Make sure you have set all your fts_ configuration settings to the values you want before doing this command. ")},
    {action, lang_mark("Renumber Articles to match Pull Server"), "cmd_pull_renumber", cmd_pull_renumber,
     lang_mark(
         "Starts future article numbering to be higher than the numbers on the NNTP server that groups "
         "are being pulled from. Useful if you plan to replace your existing NNTP server with Parlevo in future. Doesn't "
         "apply to additional NNTP ports specified by nntp_extra_ports."),
     lang_mark(
         "Starts future discussion group article numbering to be higher than the numbers on the NNTP server that groups "
         "are being pulled from. Useful if you plan to replace your existing NNTP server with Parlevo in future. Doesn't "
         "apply to additional NNTP ports specified by nntp_extra_ports.")},
    {action, lang_mark("Perform Daily Operations Now"), "cmd_daily_now", cmd_daily_now,
     lang_mark("Perform Daily Operations Now (such as expiring old articles)."),
     lang_mark("Perform Daily Operations Now (such as expiring old discussion articles).")},
    {action, lang_mark("Add Users"), "cmd_add_users_txt", cmd_add_users_txt,
     lang_mark(
         "Used for adding an text file containing a list of users to Parlevo's user database. See add_users.txt in the "
         "parlevo server directory for details.")},
    {action, lang_mark("Set Users"), "cmd_set_users_txt", cmd_set_users_txt,
     lang_mark("Like \"Add Users\" except that existing users will have their settings updated to match the values in "
               "add_users.txt")},
    {action, lang_mark("Apply friends_of_all_users setting"), "cmd_apply_all_friends", cmd_apply_all_friends,
     lang_mark("Adds all users specified by friends_of_all_users setting to the friends lists of all existing users")},
    {action, lang_mark("Clean Users File"), "cmd_clean_users", cmd_clean_users,
     lang_mark(
         "Whenever users change their details, we just append the changes to the end of the user details file. This "
         "function will remove old entries from the file, but takes a while. It can run concurrently with other requests. "
         "This is automatically done daily.")},
    {action, lang_mark("Re-register Users with Master Server"), "cmd_register_users", cmd_register_users,
     lang_mark(
         "If you have manually changed users.dat, or changed master server, this will re-register your users with the "
         "master server")},
    {action, lang_mark("Request Slaves to Re-register Users"), "cmd_request_register_users", cmd_request_register_users,
     lang_mark(
         "If this is a master server, and our users.dat file is corrupted or lost or not correct, this will tell slave "
         "servers to send all their users details again")},
    {action, lang_mark("Clear last slave-id"), "cmd_slave_id_clear", cmd_slave_id_clear,
     lang_mark(
         "If you have used too many slaves and deleted old ones, and want new slave-id's to start numbering from the last "
         "current id, this function will do that")},
};

template <void (*handler)()>
void as_root(chan&) {
    if (cmd_root_check()) handler();
}

constexpr sent_from pages_for(manager_cmd_type type) {
    return type == report ? sent_from::any_page : sent_from::as_usual;
}

template <size_t... row>
constexpr std::array<command_row, std::size(rows)> commands_of(std::index_sequence<row...>) {
    return {command_row{chain::admin_user, rows[row].command, match::either, as_root<rows[row].handler>,
                        pages_for(rows[row].type)}...};
}

const command_table manager_commands(commands_of(std::make_index_sequence<std::size(rows)>()));

const command_table commands{
    {chain::local_user, 1, "exit", match::either, as_root<cmd_server_stop>},
    {chain::admin_user, 4, "cmd_ini_reload2", match::either, as_root<cmd_ini_reload2>},
    {chain::admin_user, 6, "cmd_status", match::either, as_root<cmd_status>, sent_from::any_page},
    {chain::admin_user, 7, "cmd_apply_all_friends", match::either, as_root<cmd_apply_all_friends>},
    {chain::admin_user, 8, "cmd_manager_commands", match::either, as_root<show_manager_commands>, sent_from::any_page},
    {chain::admin_user, 18, "cmd_add_users", match::either, as_root<cmd_add_users>},
};

}  // namespace

std::span<const manager_cmd> manager_cmds() {
    return rows;
}

void cmd_import_users(const std::string& file, bool update, const std::function<void(const user_import&)>& answer) {
    const auto result = std::make_shared<user_import>();
    cmd_manage_in_turns(user_add_do(file, update, [result](const user_import& done) { *result = done; }),
                        [result, answer] { answer(*result); });
}

void config_cb_msg() {
    tpl_set("param", "");  // no command has one
    tpl_set("param_name", "");
    for (const manager_cmd& row : rows) {
        tpl_set("type", row.type == action ? "cmd" : "get_text");
        tpl_set("cmd", row.command);
        tpl_set("name", lang_get(row.title));
        tpl_set("help", lang_get(cur.is_zelvik_client && row.client_help ? row.client_help : row.help));
        tpl_show_cb();
    }
}

void cmd_print_cmds() {
    printf("Valid manager commands are:\n\n");
    for (const manager_cmd& row : rows) {
        const char* left = row.command;
        for (const std::string& line : lib_split_to_lines(row.help, console_help_width))
            printf("%-28s %s\n", std::exchange(left, ""), line.c_str());
    }
    printf("\n\nTo use one of the above, type:\nparlevosvr -cmd cmd_name\nFor example:\nparlevosvr -cmd cmd_status\n");
}

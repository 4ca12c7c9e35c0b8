/*
 * Shows an administrator the slave servers of this master, takes the edited list back, and lets
 * another server register itself as a slave through a public form. An administrator's changes go
 * from the form through take_form into the list, then to the file, then into force with
 * slaves_apply, and the page is shown again. Registration goes through slave_register instead and
 * answers with the new slave's number and password. The handlers that can change the number of
 * slaves read kalto_ismaster() first, because follow_role needs the role from before the change.
 */
#include "admin/cmd_slaves.h"

#include "account/outcome.h"
#include "admin/cmd_help.h"
#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "federation/slaves.h"
#include "web/admin_rights.h"
#include "web/chains.h"
#include "web/form.h"
#include "web/lang.h"
#include "web/reply.h"
#include "web/tpl.h"

namespace {

// Applied before program_of_form puts a slash in front, so an added slash is not counted.
constexpr size_t longest_program = 99;
constexpr int suggested_password_length = 16;

int default_global_groups() {
    return ini_get_int(setting::slave_default_global_groups);
}

// With its first slave a server becomes a master, and without its last it is none: pages and help say so.
void follow_role(bool was_master) {
    // Needs the role as it was before the list changed. Going from one slave to two leaves the
    // server a master, so nothing is rebuilt. Going from none to one, or from one to none, reloads
    // the templates and writes the help files again.
    if (was_master == kalto_ismaster()) return;
    tpl_define_reload();
    cmd_generate_help_files();
}

// ---- The administrator's page

void show_slaves(std::span<const slaves> list) {
    int row = 0;
    for (const slaves& slave : list) {
        tpl_set_int("c_i", row++);
        tpl_set_int("s_hid", slave.hid);
        tpl_set("s_host", slave.host);
        tpl_set_int("s_port", slave.port);
        tpl_set("s_program", slave.program);
        tpl_set("s_ip", slave.match_ip);
        tpl_set_int("s_maxgroups", slave.max_groups);
        tpl_set("s_password", slave.password);
        tpl_set_on("s_connected", slave.connected);
        tpl_show_cb();
    }
    // What follows the rows is for the entry of a new slave. It is set even when the list is
    // empty, so that the first slave can be added.
    tpl_set_int("next_hid", slave_next_unused_hid());
    tpl_set("default_host", "");
    tpl_set("default_password", "");
    tpl_set("suggested_password", lib_pass_new2(suggested_password_length));
    tpl_set("default_program", slave_default_program);
    tpl_set_int("default_maxgroups", default_global_groups());
    tpl_set_int("default_port", slave_default_port);
}

void cmd_slaves(chan&) {
    if (!cmd_root_check()) return;
    // slaves_load2() runs here, once, and the callback keeps its result for when the template asks
    // for the rows.
    tpl_set_callback_sub([list = slaves_load2()] { show_slaves(list); });
    tpl_set_on("is_slaves_page", true);
    tpl_show("slaves.htm");
}

// The row's fields are PREFIX, a name and SUFFIX.
slaves slave_of_form(const std::string& prefix, const std::string& suffix) {
    // With prefix "c_" and suffix "_2" the host is read from "c_host_2". With "new_" and no suffix
    // it is read from "new_host".
    const auto field = [&](const char* name) { return form_find(prefix + name + suffix); };
    return {.hid = str_to_int(field("hid")),
            .host = field("host"),
            .password = field("password"),
            .port = str_to_int(field("port")),
            .program = field("program"),
            .max_groups = str_to_int(field("maxgroups")),
            .match_ip = field("ip")};
}

// The host ids of the entries that were not taken.
std::vector<std::string> take_form() {
    std::vector<std::string> refused;
    for (const int row : form_row_numbers()) {
        const slaves slave = slave_of_form("c_", "_" + std::to_string(row));
        // A row marked for deletion goes to slave_delete only, so other edits in that row have no
        // effect.
        const bool is_deleted = !form_findi("c_del", row).empty();
        if (!is_deleted) imsg("slave_set(%d)\n", slave.hid);
        if (!(is_deleted ? slave_delete(slave.hid) : slave_set(slave))) refused.push_back(std::to_string(slave.hid));
    }
    // The new entry comes after the rows, when their deletions have been carried out. An empty
    // host means that no slave is being added, which is not an error.
    if (const slaves added = slave_of_form("new_", ""); !added.host.empty()) {
        imsg("Setting new slave %s\n", added.host.c_str());
        if (!slave_set(added)) refused.push_back(std::to_string(added.hid));
    }
    return refused;
}

void cmd_slave_save(chan& c) {
    if (!cmd_root_check()) return;
    // Must be read before take_form, which already changes the list.
    const bool was_master = kalto_ismaster();
    const std::vector<std::string> refused = take_form();
    const bool saved = slaves_save();
    // When the file could not be written, the list is loaded again, so that the edits just taken
    // do not stay in force. slaves_apply then runs in both cases.
    if (!saved) slaves_load();
    slaves_apply();
    follow_role(was_master);
    if (!saved) return outcome_answer(outcome_not_saved());
    // A refused entry does not hold back the others, which have been saved by now. Refusals of 3
    // and 7 are reported as "3, 7".
    if (!refused.empty())
        return cmd_ok_langf(false,
                            "Saved, except for slave %s. A slave needs a host, a password without blanks, and a number "
                            "up to %d that is not this server's own",
                            str_join(refused, ", ").c_str(), slave_max_hid);
    tpl_set("message", lang_get("Slave changes saved OK"));
    cmd_slaves(c);
}

void cmd_slaves_reload(chan& c) {
    if (!cmd_root_check()) return;
    const bool was_master = kalto_ismaster();
    // The file may hold more or fewer slaves than the list in memory, so the role is compared here
    // as it is after a save.
    slaves_load();
    slaves_apply();
    follow_role(was_master);
    tpl_set("message",
            lang_stringf("%s file \"%s\" reloaded", kalto_program_name().c_str(), file_root("slaves.dat").c_str()));
    cmd_slaves(c);
}

// ---- Registration, by anybody

// When it says no, it has answered.
bool registration_is_open() {
    // A server that is itself a slave takes no registrations, whatever the setting says.
    if (!kalto_isslave() && ini_true(setting::slave_auto_register)) return true;
    cmd_ok_lang(false, "Slave Registration not permitted on this server");
    return false;
}

void cmd_slave_register(chan&) {
    imsg("cmd_slave_register()\n");
    if (!registration_is_open()) return;
    tpl_set("default_program", slave_default_program);
    tpl_set_int("default_port", slave_default_port);
    tpl_set_int("default_global_groups", default_global_groups());
    tpl_show("slave_register.htm");
}

std::string program_of_form() {
    // An empty field gives the default program. "cgi/run" becomes "/cgi/run", while a path that
    // already starts with a slash or a backslash is kept as it is.
    const std::string program = stringwidth(form_find("program"), longest_program);
    if (program.empty()) return slave_default_program;
    return program.find_first_of("/\\") == 0 ? program : "/" + program;
}

void r_slave_register(chan&) {
    imsg("r_slave_register()\n");
    // Tested here as well as for the form, since this command can be sent without the form having
    // been shown.
    if (!registration_is_open()) return;
    // The limit on groups comes from this server's setting and not from the form. The number and
    // the password are left out too, and are read from the same object once slave_register has
    // succeeded.
    slaves slave{.host = form_find("host"),
                 .port = form_find_int("port"),
                 .program = program_of_form(),
                 .max_groups = default_global_groups(),
                 .match_ip = form_find("match_ip")};
    if (slave.host.empty()) return cmd_ok_lang(false, "You must specify a server host");
    const bool was_master = kalto_ismaster();
    if (!slave_register(slave)) return cmd_ok_lang(false, "Failed to generate new slave");
    follow_role(was_master);
    tpl_set_int("hid", slave.hid);
    tpl_set("password", slave.password);
    tpl_set("host", slave.host);
    tpl_set("match_ip", slave.match_ip);
    tpl_set("program", slave.program);
    tpl_set_int("port", slave.port);
    tpl_set_int("max_global_groups", slave.max_groups);
    tpl_setf("master", "%s:%d", kalto_domain().c_str(), kalto_port_for_servers());
    tpl_set("manager_email", ini_get(setting::support_email));
    tpl_set("manager_ref", support_email_link());
    tpl_show("slave_register_ok.htm");
}

// The commands for anybody test registration_is_open, and the administrator's test cmd_root_check,
// each as its first decision. A command added here needs such a test of its own.
const command_table commands{
    {chain::no_user, 29, "cmd_slave_register", match::either, cmd_slave_register},
    {chain::no_user, 30, "r_slave_register", match::either, r_slave_register},
    {chain::admin_user, 16, "cmd_slaves_reload", match::either, cmd_slaves_reload},
    {chain::admin_user, 17, "cmd_slaves", match::either, cmd_slaves, sent_from::any_page},
    {chain::admin_user, 19, "cmd_slave_save", match::either, cmd_slave_save},
};

}  // namespace

void config_cb_sub() {
    show_slaves(slaves_list());
}

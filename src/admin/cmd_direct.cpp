/*
 * Runs manager commands that arrive as a line of text and answers them through the same reply
 * buffer as web requests. cmd_do splits the line, starts a fresh request, lets run_command search
 * the built-ins and then manager_cmds(), and sends what was printed. Work done in turns leaves
 * that path: cmd_manage_in_turns marks the command as unfinished, cmd_do keeps the text printed so
 * far, and finish later sends it together with the rest. One shared variable, unfinished_reply,
 * holds that state, so there is room for one such command at a time.
 */
#include "admin/cmd_direct.h"

#include <array>
#include <memory>
#include <optional>
#include <utility>

#include "admin/cmd_manager.h"
#include "admin/ini_writer.h"
#include "base/emsg.h"
#include "base/lib_date.h"
#include "base/lib_misc.h"
#include "base/lib_path.h"
#include "base/lib_text.h"
#include "base/lib_time.h"
#include "base/mfile.h"
#include "base/safe.h"
#include "core/ini.h"
#include "core/kalto.h"
#include "core/lib_active.h"
#include "core/lib_crash.h"
#include "hosts/must_tell.h"
#include "messages/msg_send.h"
#include "messages/umsg_deliver.h"
#include "messages/umsg_summary.h"
#include "users/online.h"
#include "users/user_create.h"
#include "users/user_import.h"
#include "users/user_login.h"
#include "users/user_table.h"
#include "web/cmd.h"
#include "web/lang_date.h"
#include "web/reply.h"
#include "web/request.h"

namespace {

// The table of built-ins and cmd_masked share these two prefixes, so that a command which is
// recognised is also masked.
constexpr std::string_view set_user_prefix = "cmd_set_user_";
constexpr std::string_view set_ini_prefix = "cmd_set_ini_";
constexpr const char* asterisks = "********";
constexpr int log_test_lines = 27'000;

// "set_state(1,5,2)" and "set_state 1,5,2" are the same.
struct direct_command {
    std::string word;
    std::array<std::string, 3> arguments;
    std::string rest;  // all that follows the prefix of a prefix command

    int number(int i) const { return str_to_int(arguments[i]); }
};

// "set_state(1,5,2)" gives the word "set_state" and the arguments "1", "5" and "2". A space ends
// the word but not an argument, so an argument may hold spaces. Missing arguments are left empty,
// and prefix commands get their rest later, from run_command.
direct_command split_command(std::string_view line) {
    direct_command command;
    command.word = token_next(line, " ()\r\n").value_or("");
    for (std::string& argument : command.arguments) argument = token_next(line, ",()\r\n").value_or("");
    return command;
}

// Hands success back, so that a command can answer and return in one statement.
bool answer(bool success, const std::string& text) {
    cmd_ok(success, text);
    return success;
}

// Null when he does not exist; that has been answered then.
Uinf* find_local_user(const std::string& name) {
    Uinf* user = user_find_login(name);
    if (!user) cmd_okf(false, "No such user \"%s\"", name.c_str());
    return user;
}

bool set_state(const direct_command& command) {
    user_state_set(command.number(0), command.number(1), command.number(2));
    return true;
}

bool test_host_queue(const direct_command& command) {
    if (!ini_true(setting::testing)) {
        pmsg("Can't Test - testing not enabled\n");
        return answer(false, "Can't Test - testing not enabled");
    }
    const int hid = command.number(0), n = command.number(1), m = command.number(2);
    pmsg("cmd_test(%d,%d,%d)\n", hid, n, m);
    // Only a failure is answered here. On success run_command adds its own line.
    return hosts_must_tell(hid, str_format("cmd_%d", n), str_format("data %d\nmore:data\n", m)) ||
           answer(false, str_format("Could not queue a command for host %d", hid));
}

bool log_test(const direct_command&) {
    for (int i = 0; i < log_test_lines; i++) dmsg("log test %d\n", i);
    return true;
}

// Looks the user up first, so that an unknown name gets a different answer from a failed save.
bool make_admin(const direct_command& command) {
    if (!find_local_user(command.rest)) return false;
    return user_make_admin(command.rest) || answer(false, "Could not save user \"" + command.rest + "\"");
}

bool uptime(const direct_command&) {
    const time_t start = kalto_startup_time();
    return answer(true,
                  "Server up for " + lib_time_approx3(time_now() - start) + " since " + lib_datetime_string(start));
}

bool get_uid(const direct_command& command) {
    const Uinf* user = find_local_user(command.rest);
    // A null user has been answered by find_local_user already, so only false is passed on.
    return user && answer(true, str_format("User \"%s\" user-id=%d", command.rest.c_str(), user->uid));
}

bool repair_messages(const direct_command& command) {
    const char* name = command.rest.c_str();
    Uinf* user = find_local_user(command.rest);
    if (!user) return false;
    if (!umsg_repair(user->uid)) return answer(false, str_format("Could not repair the messages of user \"%s\"", name));
    return answer(true, str_format("Repaired message summary file for user \"%s\" (%d)\n", name, user->uid));
}

// Takes the masked form of the command, since this line goes to whoever sent it.
void confirm(const std::string& shown) {
    hprintf("+OK Successfully did command [%s]\n", shown.c_str());
}

// The callback may run in a later turn, after this function has returned, so it holds its own
// copies of update and file. It also confirms the command itself, after the counts, and for that
// reason both rows in the table switch off the usual confirmation.
bool import_users(const std::string& file, bool update) {
    cmd_import_users(file, update, [update, file](const user_import& done) {
        const std::string counts = update ? str_format("Modified %d users. Added %d users", done.modified, done.added)
                                          : str_format("Added %d users", done.added);
        if (answer(done.ok, done.ok ? counts : done.reason))
            confirm((update ? "cmd_set_users_file_" : "cmd_add_users_file_") + file);
    });
    // The reply was emptied before the command, so an error from it stands at the very start. An
    // import that is still going on has printed no error yet and counts as a success for now.
    return !cmd_get_hbuf().starts_with("-ERROR ");
}

bool set_ini(const direct_command& command) {
    // "cmd_set_ini_show_ads-1" arrives as "show_ads-1" and gives the name "show_ads" and the value
    // "1".
    const text_halves halves = str_cut(command.rest, '-');
    const std::string name(halves.before), value(halves.after);
    // The line goes both to the log and into the reply, so the value of a secret setting is left
    // out of it.
    const std::string assigning = ini_is_secret(name)
                                      ? str_format("Assigning setting=\"%s\"\n", name.c_str())
                                      : str_format("Assigning setting=\"%s\"=\"%s\"\n", name.c_str(), value.c_str());
    imsg("%s", assigning.c_str());
    hprint(assigning);

    const ini_row* row = ini_find(name);
    if (!row) return answer(false, "Unknown setting (" + name + ")");
    // One value is all that a command line can carry, and saving it would not do for a setting
    // that has several.
    if (row->type == ini_type::repeatable)
        return answer(false, "Setting (" + name + ") has several values - edit the settings file to change them");
    // An empty refusal means that the setting was saved, and the answer is then "OK".
    const refusal why = cmd_ini_save({{row->index, {value}}});
    return answer(!why, why.value_or("OK"));
}

// Names and passwords may both hold hyphens. A name in quotes, which no name holds, ends with them; of the others the
// longest that an existing user has wins, else the shortest.
size_t end_of_user_name(const std::string& text) {
    // In "\"a-b\"-c-d" the closing quote is at 4, so the result is 5, the hyphen after it, and the
    // password is "c-d".
    if (const size_t quote = text.find("\"-"); text.starts_with('"') && quote != text.npos) return quote + 1;
    // For "x-y-z-w" this tries the users "x-y-z" and "x-y", and settles for "x" without looking it
    // up. The loop stops at the first hyphen, so end - 1 cannot fall below zero. Without any
    // hyphen both searches give npos, the loop is skipped and npos is returned.
    const size_t first = text.find('-');
    for (size_t end = text.rfind('-'); end != first; end = text.rfind('-', end - 1))
        if (user_find_login(text.substr(0, end))) return end;
    return first;
}

bool set_user(const direct_command& command) {
    const size_t end = end_of_user_name(command.rest);
    if (end == std::string::npos) return answer(false, "No password specified");
    // The quotes only mark where the name ends and are not part of it.
    const std::string name(str_trim(std::string_view(command.rest).substr(0, end), "\""));
    hprintf("Setting password for user \"%s\"\n", name.c_str());
    // Skips the hyphen itself. If that is the last character, the password is empty.
    const user_result done = user_add_one_do(name, command.rest.substr(end + 1));
    return answer(done.ok, done.text);
}

// The user is both sender and recipient, so the first argument is the only uid needed. The time is
// added to the text given as the second argument.
bool send_test_message(const direct_command& command) {
    const int uid = command.number(0);
    umessage_parameters request;
    request.from_hid = request.to_hid = host_id();
    request.from_uid = request.to_uid = uid;
    request.from_display = user_display(host_id(), uid);
    request.text = str_format("%s at %ld", command.arguments[1].c_str(), time_now());
    const umessage_result result = local_send_messagef(request);
    return result || answer(false, result.text);
}

bool help(const direct_command&) {
    hprint("Valid manager commands are:\n");
    for (const manager_cmd& row : manager_cmds()) hprintf("%-20s %s\n", row.command, row.help);
    return true;
}

// These never come back, so the sender gets his answer first.
bool answer_and_fail(const char* text, void (*failure)()) {
    cmd_ok(true, text);
    cmd_do_send();
    // Nothing after failure() will run, so the control file is removed before it. If it were left,
    // the same command could be found again after a restart.
    mem_remove(file_root(control_file::command));
    failure();
    return false;
}

struct built_in {
    std::string_view name;  // one that ends in "_" is a prefix, and takes the rest of the line
    bool (*run)(const direct_command&);
    bool confirmed = true;  // by a success line
};

// run_command takes the first row that matches, but no row hides another: names without a final
// "_" must equal the whole word, so "crash2" is not taken for "crash", and "cmd_set_users_file_"
// does not begin with "cmd_set_user_".
constexpr built_in built_ins[] = {
    {"set_state", set_state},
    {"test", test_host_queue},
    {"log_test", log_test},
    {"cmd_admin_", make_admin},
    {"uptime", uptime},
    {"cmd_get_uid_", get_uid},
    {"cmd_repair_msg_", repair_messages},
    {"cmd_add_users_file_", [](const direct_command& command) { return import_users(command.rest, false); }, false},
    {"cmd_set_users_file_", [](const direct_command& command) { return import_users(command.rest, true); }, false},
    {set_ini_prefix, set_ini},
    {set_user_prefix, set_user},
    {"send_message", send_test_message},
    {"help", help, false},
    {"hang", [](const direct_command&) { return answer_and_fail("Hanging now...", lib_hang); }},
    {"crash", [](const direct_command&) { return answer_and_fail("Crashing now...", lib_crash); }},
    {"crash2", [](const direct_command&) { return answer_and_fail("Crashing now...", lib_crash2); }},
};

// Of a command whose work goes on: what it has said so far.
std::optional<std::string> unfinished_reply;

// Needed twice for a command done in turns: cmd_do closes its request while the work goes on, and
// other requests may use cur before finish opens a new one.
void begin_request() {
    cmd_request_reset();
    cur.is_admin_cmd = true;
    cur.is_zelvik_client = true;  // so that reports come as text
}

// Puts back the text that cmd_do kept, lets answer add the rest and sends both as one reply. The
// exchange clears unfinished_reply before answer runs, so the command no longer counts as
// unfinished by then.
void finish(const std::function<void()>& answer) {
    begin_request();
    hprint(*std::exchange(unfinished_reply, std::nullopt));
    answer();
    cmd_do_send();
    cmd_request_done();
    mem_remove(file_root(control_file::command));
}

// Skips what split_command also passes over before the word, so the length of a prefix can be cut
// straight off the result.
std::string_view from_command_word(std::string_view line) {
    return str_trim_left(line, " ()");
}

bool run_command(std::string_view line, direct_command& command, const std::string& shown) {
    for (const built_in& row : built_ins) {
        if (row.name.ends_with('_') ? !command.word.starts_with(row.name) : command.word != row.name) continue;
        // Taken from the line because the word ends at the first space or bracket:
        // "cmd_set_user_ann-a b" has the word "cmd_set_user_ann-a", but its rest is "ann-a b",
        // with the whole password.
        command.rest = from_command_word(line).substr(row.name.size());
        const bool success = row.run(command);
        // A command that failed has answered with its own error, so it gets no success line.
        if (success && row.confirmed) confirm(shown);
        return success;
    }
    for (const manager_cmd& row : manager_cmds()) {
        if (command.word != row.command) continue;
        hprintf("Doing command [%s]\n", shown.c_str());
        // These handlers return nothing, so their success is read from the reply. Only an error at
        // the exact place where the handler began to write counts as a failure; one further on, or
        // none at all, counts as success.
        const size_t answer_start = cmd_get_hbuf().size();
        row.handler();
        return cmd_get_hbuf().find("-ERROR ", answer_start) != answer_start;
    }
    pmsg("Invalid command (%s)\n", command.word.c_str());
    return answer(false, "Invalid Command (" + command.word + ")");
}

}  // namespace

bool cmd_do(std::string_view line) {
    // From here on only this form goes into logs and confirmations, as the line itself may hold a
    // password.
    const std::string shown = cmd_masked(line);
    pmsg("Receieved Command[%s]\n", shown.c_str());
    direct_command command = split_command(line);
    if (command.word.empty()) {
        pmsg("No command specified\n");
        return false;
    }

    begin_request();
    const bool success = run_command(line, command, shown);
    // cmd_manage_in_turns has set an empty text as a mark. It is now replaced by what the command
    // has printed so far, because the request is closed here. Nothing is sent yet, and true only
    // means that the work has begun.
    if (unfinished_reply) {
        unfinished_reply = cmd_get_hbuf();
        cmd_request_done();
        return true;
    }
    if (success) pmsg("Successfully did command [%s]\n", shown.c_str());
    cmd_do_send();
    cmd_request_done();
    return success;
}

bool cmd_is_unfinished() {
    return unfinished_reply.has_value();
}

void cmd_manage_in_turns(const turn_work& work, const std::function<void()>& answer) {
    // A command from the web has a connection in cur.chan, and its answer goes there. The rest of
    // this function is for commands that came through cmd_do.
    if (cur.chan) return cmd_change_in_turns(*cur.chan, work, answer);
    // turns_begin may run the first turn at once, and that may already be the last. The flag is
    // shared because the callback can outlive this function.
    const auto is_done = std::make_shared<bool>(false);
    turns_begin([work, answer, is_done](const turn& now) {
        // True asks for another turn.
        if (work(now)) return true;
        *is_done = true;
        // If the work ends within cmd_do, nothing is marked as unfinished, so answer writes into
        // the open request and cmd_do sends it. In a later turn that request is closed, and finish
        // opens another.
        cmd_is_unfinished() ? finish(answer) : answer();
        return false;
    });
    // Tells cmd_do to hold back the reply. It is skipped when the work is already done, or cmd_do
    // would wait for a finish that never comes.
    if (!*is_done) unfinished_reply = "";
}

// Builds a line that end_of_user_name splits correctly: "ann" and "pw" give "cmd_set_user_ann-pw",
// while "a-b" and "pw" give the name in quotes. A hyphen in the password calls for quotes too:
// with "x-y" for ann, an existing user "ann-x" would otherwise be taken for the name.
std::string cmd_set_user_line(const std::string& name, const std::string& password) {
    const bool has_hyphen = str_contains(name + password, "-");
    return std::string(set_user_prefix) + (has_hyphen ? '"' + name + '"' : name) + "-" + password;
}

// Hides the user's name along with his password, because where the one ends and the other begins
// depends on which users exist. For a secret setting the name stays readable and only the value is
// replaced. Other lines come back unchanged.
std::string cmd_masked(std::string_view line) {
    const std::string_view command = from_command_word(line);
    if (command.starts_with(set_user_prefix)) return std::string(set_user_prefix) + asterisks;
    if (command.starts_with(set_ini_prefix)) {
        const std::string name(str_until(command.substr(set_ini_prefix.size()), "-"));
        if (ini_is_secret(name)) return std::string(set_ini_prefix) + name + "-" + asterisks;
    }
    return std::string(line);
}

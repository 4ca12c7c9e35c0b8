// A running server under the control of a second parlevosvr, and of command files written by hand.
#include <sys/stat.h>
#include <unistd.h>

#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include <gtest/gtest.h>

#include "support/test_user.h"

namespace fs = std::filesystem;

namespace {

// What stands between the dashes.
std::string reply_of(const run_result& result) {
    // The head is searched from the front and the closing dashes from the back, so dashes inside
    // the reply do not cut it short. Without a head the whole output is returned, which then shows
    // in the failed comparison what the tool said instead.
    const std::string head = "------------------\nReceived Response:\n\n";
    const size_t start = result.output.find(head), end = result.output.rfind("------------------\n");
    return start == std::string::npos ? result.output
                                      : result.output.substr(start + head.size(), end - start - head.size());
}

// Plays a server as far as the lock goes.
int hold_lock(const test_server& server) {
    // The file is written before it is locked, because a process loses its lock on a file as soon
    // as it closes any descriptor of it.
    server.write("work/Parlevo.now", "");
    // O_CLOEXEC keeps the descriptor out of the programs started later. The lock lasts until the
    // caller closes the returned descriptor.
    const int fd = open(server.path("work/Parlevo.now").c_str(), O_RDWR | O_CLOEXEC);
    EXPECT_EQ(lockf(fd, F_TLOCK, 0), 0);
    return fd;
}

// The command line for a process that runs beside the test, where server.tool() would wait for its
// end.
std::vector<std::string> tool_line(const test_server& server, std::vector<std::string> options) {
    options.insert(options.begin(), {server.path("parlevosvr"), "-ini", server.path("parlevosvr.ini")});
    return options;
}

}  // namespace

TEST(Control, DirectCommandsAreAnsweredOnTheConsole) {
    test_server server;
    ASSERT_TRUE(server.start());
    const std::string settings = server.read("parlevosvr.ini");

    const run_result uptime = server.tool({"-cmd", "uptime"});
    EXPECT_TRUE(contains(uptime.output, "\nSuccessfully sent command [uptime] to Parlevo\n"));
    // The command's own answer comes first, then the line that confirms it, and nothing else.
    EXPECT_TRUE(
        match_of(reply_of(uptime), "^\\+OK Server up for .* since .*\n\\+OK Successfully did command \\[uptime\\]$"))
        << uptime.output;

    // Options and the replies they must give, word for word. In cmd_admin_status, what follows
    // "cmd_admin_" is taken for a user's name, hence the complaint about "status".
    const std::pair<std::vector<std::string>, std::string> cases[] = {
        {{"-cmd", "nonsense(1)"}, "-ERROR Invalid Command (nonsense)\n"},
        {{"-uid", "nobody1"}, "-ERROR No such user \"nobody1\"\n"},
        {{"-repair_msg", "no (body"}, "-ERROR No such user \"no (body\"\n"},
        {{"-cmd", "cmd_admin_status"}, "-ERROR No such user \"status\"\n"},
        {{"-set_ini", "nosuch", "1-2"}, "Assigning setting=\"nosuch\"=\"1-2\"\n-ERROR Unknown setting (nosuch)\n"},
        {{"-cmd", "test 2,1,1"}, "-ERROR Can't Test - testing not enabled\n"},
        {{"-cmd", "cmd_slave_id_clear"}, "Doing command [cmd_slave_id_clear]\n+OK Cleared last slave id OK\n"},
        {{"-cmd", "cmd_ini_reload2"},
         "Doing command [cmd_ini_reload2]\n+OK Parlevo config file parlevosvr.ini reloaded OK\n"},
    };
    for (const auto& [options, reply] : cases) {
        const run_result done = server.tool(options);
        EXPECT_EQ(reply_of(done), reply);
        // The sender's exit status follows the reply, so scripts can rely on it.
        EXPECT_EQ(done.status, contains(reply, "-ERROR") ? 1 : 0) << reply;
    }
    EXPECT_TRUE(contains(reply_of(server.tool({"-set_ini", "jabber_gateway", "x"})), "\n-ERROR "));
    // None of the commands so far, the refused settings included, may have touched the file.
    EXPECT_EQ(server.read("parlevosvr.ini"), settings);

    // The rights of a direct command end with it.
    EXPECT_FALSE(contains(server.post({{"cmd", "cmd_server_stop"}}).body, "Shutting Down"));
    EXPECT_EQ(reply_of(server.tool({"-cmd", "cmd_server_stop"})),
              "Doing command [cmd_server_stop]\n+OK Parlevo Shutting Down\n");
    EXPECT_EQ(server.wait(), 0);
}

TEST(Control, UsersAreMadeFoundPromotedAndRepaired) {
    // With hyphens allowed in names, a command such as cmd_set_user_bob-x-not-his can be read in
    // two ways, as bob with "x-not-his" or as bob-x with "not-his".
    test_server server("users_with_hyphen_symbols true");
    ASSERT_TRUE(server.start() && test_user(server, "ann").create());
    const auto logs_in = [&](const char* name, const char* password) {
        test_user user(server, name);
        user.password = password;
        return user.login();
    };
    // The order matters: bob-x must exist before bob gets a password that begins with "x-". The
    // check after the loop shows that bob-x still has his own.
    const std::pair<const char*, const char*> accounts[] = {
        {"bob", "s3 (cret"}, {"bob-x", "his-own"}, {"bob", "x-not-his"}};
    for (const auto& [name, password] : accounts) {
        server.tool({"-set_user", name, password});
        EXPECT_TRUE(logs_in(name, password)) << name;
    }
    EXPECT_TRUE(logs_in("bob-x", "his-own"));
    server.command("cmd_set_user_bob-x-by-hand");  // the longest name that exists
    EXPECT_TRUE(logs_in("bob-x", "by-hand"));
    // Numbers are given in order of creation: ann 1, bob 2, bob-x 3 and then cid 4. The messages
    // below rely on this, as 4 is cid and 5 is nobody.
    EXPECT_TRUE(reply_of(server.tool({"-uid", "bob-x"})).starts_with("+OK User \"bob-x\" user-id=3\n"));

    test_user cid(server, "cid");
    ASSERT_TRUE(cid.join());
    // The list is asked for before and after the promotion with the same login, so the new rights
    // must reach a session that is already open.
    EXPECT_FALSE(contains(cid.send("cmd_list_users").body, "User-ID"));
    server.tool({"-admin", "cid"});
    EXPECT_TRUE(contains(cid.send("cmd_list_users").body, "User-ID"));

    EXPECT_TRUE(server.command("send_message 4,Ping").starts_with("+OK"));
    EXPECT_TRUE(server.command("send_message 5,Ping").starts_with("-ERROR No such user"));
    EXPECT_TRUE(contains(server.tool({"-repair_msg", "cid"}).output, "summary file for user \"cid\" (4)"));
    EXPECT_TRUE(contains(cid.get("cmd=read_old_messages").body, "Ping at "));
}

// It takes many turns, so the next command comes meanwhile.
TEST(Control, AnImportIsAnsweredWhenItIsComplete) {
    test_server server;
    ASSERT_TRUE(server.start());
    std::string accounts = "# Staff\n";
    for (int n = 1; n <= 100; n++) accounts += "user=\"staff" + std::to_string(n) + "\" pass=\"abcdefgh\"\n";
    server.write("staff.txt", accounts);
    // Both senders are started before either is waited for. The import has to get its own complete
    // answer although another command is queued behind it.
    process import(tool_line(server, {"-addusers", "staff.txt"})), next(tool_line(server, {"-uid", "staff100"}));
    EXPECT_EQ(import.wait(), 0);
    EXPECT_TRUE(contains(import.output(), "+OK Added 100 users\n+OK Successfully did command [cmd_add_users_file_"))
        << import.output();
    next.wait();
    server.write("staff.txt", accounts + "user=\"a b\"\n");
    const run_result stopped = server.tool({"-setusers", "staff.txt"});
    EXPECT_TRUE(contains(reply_of(stopped), "-ERROR Stopped at line 102 of ") &&
                contains(reply_of(stopped), " modifying 100 users: Invalid user name (a b)"))
        << stopped.output;
}

TEST(Control, CommandsThatAreSentAtOnceAreAllCarriedOut) {
    test_server server;
    ASSERT_TRUE(server.start());
    // All senders are started before the first is waited for, otherwise they would merely run one
    // after the other.
    std::vector<std::unique_ptr<process>> senders;
    for (const char* name : {"ann", "bob", "cid", "dan"})
        senders.push_back(std::make_unique<process>(tool_line(server, {"-set_user", name, "abcdefgh"})));
    for (const auto& sender : senders) {
        EXPECT_EQ(sender->wait(), 0);
        EXPECT_TRUE(contains(sender->output(), "+OK ")) << sender->output();
    }
    for (const char* name : {"ann", "bob", "cid", "dan"}) EXPECT_TRUE(test_user(server, name).login()) << name;
}

TEST(Control, PasswordsInCommandsAreShownNowhere) {
    test_server server;
    ASSERT_TRUE(server.start({"-debug"}));
    std::string shown;
    // The password is tried through a user, through a setting written in another case, through a
    // second name for it, and in a raw command that starts with a space.
    for (const std::vector<std::string>& options : std::initializer_list<std::vector<std::string>>{
             {"-set_user", "bob", "s3 (cret"},
             {"-set_ini", "SMTP_pass", "s3 (cret"},
             {"-set_ini", "smtp_password", "s3 (cret"},
             {"-cmd", " cmd_set_user_bob-s3 (cret"},
         })
        shown += server.tool(options).output;
    // If a command had not been sent at all, its password could not turn up anywhere, and the test
    // would prove nothing.
    EXPECT_EQ(count_of(shown, "Successfully sent"), 4);
    // The server is stopped first, so that its console output and logs are complete when they are
    // read.
    ASSERT_EQ(server.stop(), 0);
    shown += server.console();
    for (const auto& log : fs::directory_iterator(server.path("log"))) shown += read_file(log.path());
    // The two halves are searched separately, because a command cut at the space or the bracket
    // could still show one of them.
    EXPECT_FALSE(contains(shown, "s3 ") || contains(shown, "(cret"));
}

TEST(Control, CommandFilesWrittenByHand) {
    test_server server;
    ASSERT_TRUE(server.start());
    // Only the first line of a file is carried out. If the second were too, the server would be
    // gone for the commands that follow.
    EXPECT_EQ(server.command("set_state(1,5,2)\r\ncmd_server_stop"),
              "+OK Successfully did command [set_state(1,5,2)]\n");
    const std::string help = server.command("help");
    // Counts the lines that begin with "cmd_", so the number has to change along with the list of
    // commands in the help.
    EXPECT_EQ(count_of(help, "\ncmd_"), 23);
    EXPECT_FALSE(contains(help, "+OK"));
    EXPECT_TRUE(contains(server.command("cmd_daily_now"), "+OK Starting daily operations now."));
    EXPECT_TRUE(server.wait_for("log/info.log", "Finished background operations"));

    for (const char* nothing : {"", "\r\n", " ()\n"}) {
        // The reply to the previous command is removed first, or the check below would find that
        // one.
        fs::remove(server.path("work/parlevo.reply"));
        server.write("work/parlevo.cmd", nothing);
        // The server takes such a file away, which shows that it has seen it, but gives no reply.
        EXPECT_TRUE(eventually([&] { return !server.exists("work/parlevo.cmd"); }));
        EXPECT_FALSE(server.exists("work/parlevo.reply"));
    }
    server.command("crash2");
    // A process ended by a signal is reported as 128 plus its number, with SIGSEGV 11 on Linux
    // thus 139.
    EXPECT_EQ(server.wait(), 128 + SIGSEGV);
    EXPECT_TRUE(server.exists("work/did.crash"));
}

TEST(Control, TheKeyIsRenewedOrKept) {
    test_server server;
    ASSERT_TRUE(server.start());
    const char *key = "private_key_test.example.pem", *certificate = "certificate_test.example.pem";
    const std::string first = server.read(key);
    EXPECT_TRUE(
        contains(server.command("cmd_recreate_private_key"), "+OK Private key and matching certificate recreated"));
    const std::string second = server.read(key), second_certificate = server.read(certificate);
    EXPECT_NE(second, first);

    fs::create_directory(server.path(certificate) + ".tmp");  // so no new one can be written
    EXPECT_TRUE(contains(server.command("cmd_recreate_private_key"), "-ERROR"));
    // When the certificate cannot be written, the old key must stay as well, since a new key would
    // not fit the old certificate. The TLS request below shows that the pair still works.
    EXPECT_EQ(server.read(key), second);
    EXPECT_EQ(server.read(certificate), second_certificate);
    connection secure = connection::tls_to(server.ssl_port);
    secure.send(get_request("/blank.htm"));
    EXPECT_EQ(read_reply(secure).status, 200);
}

TEST(Control, RestartHandsOverToANewProcess) {
    test_server server;
    ASSERT_TRUE(server.start());
    EXPECT_TRUE(contains(server.command("cmd_restart"), "+OK Restarting Server"));
    // The old process must end by itself and without an error. Only then is it worth waiting for
    // the file of the new one.
    EXPECT_EQ(server.wait(), 0);
    ASSERT_TRUE(eventually([&] { return server.exists("work/parlevo.active"); }));
    EXPECT_NE(server.pid_on_file(), server.pid());
    EXPECT_EQ(server.get("/blank.htm").status, 200);
    EXPECT_EQ(server.tool({}).status, 1) << "the new one must hold the lock";
}

TEST(Control, WithoutAServerTheSenderGivesUpOrSaysWhatFailed) {
    const test_server server, importing;
    // These two come before anything is written into work/, so the sender has nowhere to put its
    // file and must say so at once.
    EXPECT_TRUE(contains(server.tool({"-reload"}).output, "Can't create"));
    EXPECT_TRUE(contains(server.tool({"-cmd", "uptime"}).output, "Failed - Cannot create command file"));
    // A reply left over from earlier must not be taken for the answer to a new command. At the end
    // it has to be gone.
    server.write("work/parlevo.reply", "an old one");
    importing.write("work/parlevo.reply", "");
    const uid_t servers_user = geteuid() == 0 ? 4242 : geteuid();
    ASSERT_EQ(chown(importing.path("work").c_str(), servers_user, -1), 0);
    // A command ends with its line, so a password with a line break is refused instead of being
    // sent in part.
    EXPECT_TRUE(contains(server.tool({"-set_user", "bob", "two\nlines"}).output, "Failed - "));

    // The three wait side by side, so the test takes only as long as the slowest of them.
    process command(tool_line(server, {"-cmd", "uptime"})), reload(tool_line(server, {"-fast_reload"}));
    process import(tool_line(importing, {"-addusers", "my users.txt"}));
    ASSERT_TRUE(importing.wait_for("work/parlevo.cmd", "cmd_add_users_file_my users.txt\n"));
    struct stat file = {};
    ASSERT_EQ(stat(importing.path("work/parlevo.cmd").c_str(), &file), 0);
    // The file may hold a password, so only its owner may read it. It belongs to the owner of
    // work/, so that a server running as that user can read it even when root has sent the
    // command.
    EXPECT_EQ(file.st_mode & 0777, 0600u);
    EXPECT_EQ(file.st_uid, servers_user);
    for (process* each : {&command, &reload, &import}) EXPECT_EQ(each->wait(), 1);
    const std::string giving_up =
        "giving up\nParlevo not responding - it is not running with path " + server.dir() + "\n";
    // The dots show how long each sender waits: 16 for a command, 11 for a reload.
    EXPECT_EQ(command.output(), "Sending command [uptime] to Parlevo." + std::string(16, '.') + giving_up);
    EXPECT_EQ(reload.output(), "Telling Parlevo to reload config files." + std::string(11, '.') + giving_up);
    // Whoever gives up takes his command back, or a server started later would still carry it out.
    EXPECT_FALSE(server.exists("work/parlevo.reply") || server.exists("work/parlevo.cmd") ||
                 importing.exists("work/parlevo.cmd"));
}

TEST(Control, OnlyTheFreeLockProvesAStop) {
    const test_server server;
    // The blanks after the path must not keep the sender from finding the directory.
    server.set("path " + server.dir() + "  ");
    const int lock = hold_lock(server);
    process stop(tool_line(server, {"-stop"}));
    for (int round = 0; round < 2; round++) {  // as a server does that was still starting
        ASSERT_TRUE(eventually([&] { return server.exists("parlevo.exit"); }));
        // The request is taken away once. The second round passes only if the sender notices and
        // writes it again.
        if (round == 0) fs::remove(server.path("parlevo.exit"));
    }
    // The request has been made twice by now, but while the lock is held nothing may be reported
    // as stopped.
    EXPECT_FALSE(contains(stop.output(), "has stopped"));
    close(lock);
    EXPECT_EQ(stop.wait(), 0);
    EXPECT_TRUE(contains(stop.output(), "Parlevo has stopped"));
    EXPECT_TRUE(server.exists("parlevo.exit")) << "the watchdog would start a server that hung until now again";
}

TEST(Control, AStopThatTakesLongAsksWhetherToWaitOn) {
    const test_server server;
    const int lock = hold_lock(server);
    // The "no" is the answer to the question that the sender asks when its time is up.
    const run_result stop = run(tool_line(server, {"-stop"}), "no\n");
    const std::string& output = stop.output;
    EXPECT_EQ(stop.status, 1);
    EXPECT_TRUE(contains(output, "Failed to stop Parlevo\n\nDo you want to continue waiting for it to stop [yes]?"))
        << output;
    EXPECT_FALSE(contains(output, "has stopped"));
    // Giving up does not withdraw the request, so the server can still stop later.
    EXPECT_TRUE(server.exists("parlevo.exit"));
    // Closed only here, since the lock must be held for as long as the sender runs.
    close(lock);
}

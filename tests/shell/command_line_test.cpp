/*
 * Runs the server program with options that make it print something and end, or that keep it from
 * starting, and compares its exit status and text with what is expected. The option table and the
 * start-up refusals go through a test_server, whose directory is shared within a test, so what one
 * call leaves there meets the next. Help and key creation run the bare program. A missing work
 * directory serves as the sign that a call ended before the server set itself up.
 */
#include <gtest/gtest.h>

#include "support/test_server.h"

TEST(CommandLine, ToolsAndMistakesEndTheProcessWithTheirTextAndStatus) {
    const test_server server;
    server.write("a", "same");
    server.write("b", "same");
    const std::string a = server.path("a"), b = server.path("b");
    const struct {
        std::vector<std::string> options;
        int status;
        // Searched for anywhere in the output; a row that cares where its text stands anchors it
        // with ^ or $.
        std::string expression;
    } cases[] = {
        {{"-version"}, 0, "^Parlevo .* Version [0-9.]+[a-z] \\(Built on .* at ..:..:..\\)\nEncryption using: OpenSSL"},
        {{"-nonsense"}, 1, "\\)\nERROR: Unknown command line option \\[-nonsense\\]\n\n\\*{5} Valid"},
        {{"-Version"}, 1, "option \\[-Version\\]"},
        {{"-admin"}, 1, "option \\[-admin\\]"},
        {{"-set", "only_a_name"}, 1, "option \\[-set\\]"},
        {{"-fastinstall", "1", "1", "x"}, 1, "option \\[-fastinstall\\]"},  // only as the first option
        {{"-set", "-stop", "-die", "-debug", "-test_value", "1", "-x"}, 1, "option \\[-x\\]"},
        {{"-set_user", "bob"}, 0, "^Usage:\nparlevosvr -set_user user_name password$"},
        {{"-unpile", "p", "d"}, 0, "^unpile Usage:"},
        {{"-unpile", server.path("missing"), server.path("out/"), "1"}, 1, "Failed to read it"},
        {{"-langtest", "Nosuch"}, 1, "lang/Nosuch.txt"},
        {{"-autologintest", a, "key"}, 1, "is no login file"},
        {{"-stop", "-nonsense"}, 0, "ERROR: Can't stop Parlevo - it is not running with path " + server.dir() + "$"},
        {{"-fc", a, b, "-nonsense"}, 0, "^comparing .*/a and .*/b = 1$"},
        {{"-checksum", a}, 0, "^checksum for \\[.*/a\\]=-?[1-9]"},
        {{"-cmd"}, 0, "^cmd_server_stop {14}Stops the Server. All open connections will be\n {29}closed, so"},
    };
    for (const auto& each : cases) {
        const run_result result = server.tool(each.options);
        // The first option names the failed case, so a row needs at least one.
        EXPECT_EQ(result.status, each.status) << each.options[0];
        EXPECT_TRUE(match_of(result.output, each.expression)) << each.expression << " is not in\n" << result.output;
    }
    // One look after the loop is enough, because a directory made by one case would still be
    // there.
    EXPECT_FALSE(server.exists("work"));
}

TEST(CommandLine, HelpStandsInTwoColumns) {
    // The ini file is given twice because the help names the one in use: my.ini in the text below
    // shows that the later option wins.
    const std::string help = run({program_path("parlevosvr"), "-ini", "first.ini", "-ini", "my.ini", "-?"}).output;
    for (const char* entry : {
             "-ini ini_file_name  Specifies an alternative ini file to use rather than\n"
             "                    my.ini\n",
             "-stop               Stops Parlevo\n",
             "-set_user user_name password\n"
             "                    Sets the password for the specified user and creates the\n",
         })
        EXPECT_TRUE(contains(help, entry)) << entry << help;
}

TEST(CommandLine, CreateKeyMakesAMatchingPairOrSaysThatItCouldNot) {
    const scratch_dir dir;
    const std::string server = program_path("parlevosvr"), key = dir / "key.pem", certificate = dir / "cert.pem";
    ASSERT_EQ(run({server, "-create_key", "bob", key, certificate, "1024", "30", "bob@test.example"}).status, 0);
    const std::string shown = run({"openssl", "x509", "-in", certificate, "-noout", "-subject", "-modulus"}).output;
    EXPECT_TRUE(contains(shown, "bob@test.example")) << shown;
    // openssl prints the modulus of a certificate and of an RSA key in the same form, so the two
    // belong together when the key's line occurs in the certificate's output.
    EXPECT_TRUE(contains(shown, run({"openssl", "rsa", "-in", key, "-noout", "-modulus"}).output));

    const run_result failed = run({server, "-create_key", "bob", dir / "missing/key.pem", certificate, "1024"});
    EXPECT_EQ(failed.status, 1);
    EXPECT_FALSE(contains(failed.output, "Done")) << failed.output;
}

TEST(CommandLine, StartUpRefusesAnUnusableInstallation) {
    const test_server server;
    const auto refused = [&](const std::vector<std::string>& options, const std::string& reason) {
        const run_result result = server.tool(options);
        EXPECT_EQ(result.status, 1) << reason;
        EXPECT_TRUE(contains(result.output, "Cannot continue as " + reason)) << result.output;
    };
    refused({"-ini", server.path("missing.ini")}, "path not defined in " + server.path("missing.ini"));
    refused({"-set", "domain", ""}, "domain not defined in " + server.path("parlevosvr.ini"));
    refused({"-set", "path", server.path("help")}, server.path("help/user_fields.dat") + " does not exist");
    // Has to come before work/vars.dat is written below, which needs the directory to exist.
    EXPECT_FALSE(server.exists("work"));
    refused({"-set", "hid", "0"}, "HID must be at least 1");
    // The length is given because the literal holds zero bytes and would otherwise end at the
    // first. 8 and 1996 bytes make 2004; the second big-endian number, bytes 4 to 7, is the 5.
    server.write("work/vars.dat", std::string("\0\0\0\x64\0\0\0\x05", 8) + std::string(1996, '\0'));  // 5 users
    refused({}, server.path("users.dat") + " is missing, though there were users");
    server.write("users.dat", std::string(400, '\0'));
    refused({}, server.path("users.dat") + " is damaged");
    // Frees the name, because the next write needs users.dat to be a directory.
    std::remove(server.path("users.dat").c_str());
    server.write("users.dat/x", "");  // no file, so it cannot be read
    refused({}, server.path("users.dat") + " cannot be used");
    EXPECT_TRUE(server.processes().empty());
}

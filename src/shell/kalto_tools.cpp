#include "shell/kalto_tools.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <utility>
#include <vector>

#include "base/lib_misc.h"
#include "base/lib_text.h"
#include "base/lib_wrap.h"
#include "base/safe.h"
#include "base/safe_file.h"
#include "base/xlate.h"
#include "containers/dmalloc.h"
#include "core/encrypt_lib.h"
#include "core/identity.h"
#include "core/ini.h"
#include "core/tcp_ssl.h"

namespace {

constexpr size_t option_column_width = 20;
constexpr int description_width = 58;
constexpr int default_key_bits = 2048;
constexpr int default_certificate_days = 3650;
constexpr long test_megabyte = 1'000'000;

bool key_tool_failed(const std::string& file) {
    printf("ERROR: Could not create %s\n", file.c_str());
    tcp_ssl_log_errors2();
    return false;
}

void report_faulty_word(size_t index, uint32_t found, uint32_t expected) {
    const std::string line = str_format("Faulty memory location FOUND !!! %lu %x!=%x \n", index, found, expected);
    fputs(line.c_str(), stdout);
    (void)file_append("testmem.log", line);
}

}  // namespace

void show_option(const std::string& option, const std::string& description) {
    const char* left = option.c_str();
    if (option.size() >= option_column_width) printf("%s\n", std::exchange(left, ""));
    for (const std::string& line : lib_split_to_lines(description, description_width))
        printf("%-19s %s\n", std::exchange(left, ""), line.c_str());
}

void show_option_help() {
    const std::string name = kalto_program_name();
    const std::string other_file = "Specifies an alternative ini file to use rather than " + ini_file();

    printf("\n***** Valid command line options for server management:\n\n");
    show_option("-ini ini_file_name", other_file);
    show_option("-reload", "Reloads configuration files (parlevosvr.ini, user_fields.dat, and web templates)");
    show_option("-stop", "Stops " + name);
    show_option("-restart", "Restarts " + name);
    show_option("-admin user_name", "Makes the specified user into an administrator");
    show_option("-set_user user_name password",
                "Sets the password for the specified user and creates the user if they do not already exist");

    printf("\n***** Installation and upgrading commands:\n\n");
    show_option("-install", "Performs a new " + name + " installation or upgrade");
    show_option("-uninstall", "Stops and deletes " + name);
    show_option("-changes", "Creates a list of changes between different template versions");
    printf("\n");
    show_option("-addstartup", "Adds " + name + " to your startup script");
    show_option("-delstartup", "Removes " + name + " from your startup script");
    printf("\n");
    show_option("-cmd cmd_name", "Sends the specified command to " + name +
                                     ". If no command specified, a list of valid commands is returned");
    show_option("-set_ini setting_name setting_value",
                "Assumes the server is already running and updates an initialisation file setting. Note: Some "
                "settings will not take effect until you do a server reload command (-reload) too.");

    printf("\n***** Valid command line options during server startup are:\n\n");
    show_option("-ini ini_file_name", other_file);
    show_option("-debug", "All debug levels are set to maximum and log-flushing is turned on");
    show_option("-autoini",
                "Does not read ini-file. Autogenerates essential settings and uses defaults for other values");
    show_option("-test_value value", "Overrides the ini-file test value with this value");
    show_option("-set name value", "Overrides the ini-file value \"name\" with \"value\"");
    show_option("-nodetach", "Doesn't detach from console after starting");
}

bool create_key_tool(option_arguments arguments) {
    const std::string &name = arguments[0], &key_file = arguments[1], &certificate_file = arguments[2];
    const int bits = arguments.size() > 3 ? str_to_int(arguments[3]) : default_key_bits;
    const int days = arguments.size() > 4 ? str_to_int(arguments[4]) : default_certificate_days;

    printf("Creating private key...\n");
    if (!encrypt_lib_create_private_key(key_file, bits, "")) return key_tool_failed(key_file);
    printf("Done creating key (%s)\nCreating certificate...\n", key_file.c_str());
    const bool made = arguments.size() > 5 ? encrypt_lib_create_certificate_for_email(certificate_file, key_file, "",
                                                                                      name, arguments[5], days)
                                           : encrypt_lib_create_certificate(certificate_file, key_file, "", name, days);
    if (!made) return key_tool_failed(certificate_file);
    printf("Done creating certificate (%s)\n", certificate_file.c_str());
    return true;
}

void encrypt_tool(const std::string& user, const std::string& password) {
    sleep(1);
    printf("Encrypted password for %s is %s\n", user.c_str(), xlate_encrypt_password(user, password, true).c_str());
}

void use_mem_test(int megabytes) {
    std::vector<void*> blocks;
    for (int i = 0; i < megabytes; i++) blocks.push_back(d_malloc(test_megabyte));
    for (void* block : blocks) d_free(block);
}

void test_mem(int megabytes) {
    const size_t count = size_t(std::max(megabytes, 0)) * test_megabyte / sizeof(uint32_t);
    printf("Allocating %lu bytes...\n", count * sizeof(uint32_t));
    auto* words = static_cast<volatile uint32_t*>(malloc(count * sizeof(uint32_t)));
    if (!words) {
        printf("Failed to allocate memory\n");
        exit(1);
    }
    printf(
        "Testing memory now. Leave running for a few hours. Any faults will be printed here. (press ctrl-c to exit)\n");

    uint32_t base = 3;
    for (size_t i = 0; i < count; i++) words[i] = base + i;
    for (unsigned pass = 0;; pass++) {
        for (size_t i = 0; i < count; i++)
            if (const uint32_t found = words[i], expected = base + i; found != expected)
                report_faulty_word(i, found, expected);
        base = lib_rand();
        for (size_t i = 0; i < count; i++) words[i] = base + i;
        fflush(stdout);
        sleep(pass % 300 + 5);  // ever longer, for cells that lose their charge slowly
    }
}

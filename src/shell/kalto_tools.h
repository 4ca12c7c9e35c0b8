// kalto_tools.h: the command line's help, and those of its tools that belong to no other module. For main() only.
#pragma once

#include <span>
#include <string>

using option_arguments = std::span<const std::string>;  // what follows the option's name

void show_option_help();
void show_option(const std::string& option, const std::string& description);  // one entry of that help

bool create_key_tool(option_arguments arguments);  // name, key file, certificate file [bits [days [address]]]
void encrypt_tool(const std::string& user, const std::string& password);
void use_mem_test(int megabytes);
[[noreturn]] void test_mem(int megabytes);  // looks for faulty memory until it is interrupted

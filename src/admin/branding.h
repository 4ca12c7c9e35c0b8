// branding.h: res.dat, in which a distribution gives its own values for built-in ones, as lines "name:value".
#pragma once

#include <string>
#include <string_view>

// "none" without the file, "" without such a line, "noaddress" for a line without a value.
std::string resell_get(const std::string& file, std::string_view name);
std::string resell(std::string_view name);  // from the installation's file
std::string register_manual_site();

// A setting's help, with the distribution's address of the manual, if it has one, in place of ours.
std::string manual_replace(std::string_view help, std::string_view manual_site);

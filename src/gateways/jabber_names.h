// jabber_names.h: when two names are one to a Jabber server, which ignores case in every alphabet and sends all names
// back in lower case.
#pragma once

#include <string>
#include <string_view>

std::string jabber_fold(std::string_view name);
bool jabber_same_name(std::string_view a, std::string_view b);

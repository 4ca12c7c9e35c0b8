// jabber_names.h: two names are one to a Jabber server if these texts of them are equal: it ignores case in every
// alphabet, and sends all names back in lower case.
#pragma once

#include <string>
#include <string_view>

std::string jabber_fold(std::string_view name);

// upcalls.h: all that the base calls of the folders above it. It includes none of their headers, so the base
// stands alone; a program that links a module which calls one of these supplies it.
#pragma once

#include <string>
#include <string_view>

#include "base/setting.h"

// Settings (core/ini.h)
const std::string& ini_get(setting which);
bool ini_def(setting which);
bool ini_true(setting which);
int ini_get_int(setting which);

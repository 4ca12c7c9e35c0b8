// upcalls.h: all that the base calls of the folders above it. It includes none of their headers, so the base
// stands alone; a program that links a module which calls one of these supplies it.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

#include "base/lang_mark.h"
#include "base/setting.h"

// Settings (core/ini.h)
const std::string& ini_get(setting which);
bool ini_def(setting which);
bool ini_true(setting which);
int ini_get_int(setting which);

// The server (core/identity.h, core/tcplib.h)
std::string kalto_program_name();
std::string tcp_remoteip(int fd);

// Languages (web/lang.h)
const char* lang_get(const char* phrase);
[[gnu::format_arg(1)]] const char* lang_getf(const char* format);
[[gnu::format(printf, 1, 2)]] std::string lang_stringf(const char* format, ...);
const std::string& lang_current();
int lang_current_num();
int lang_num_languages();
const std::string& lang_name(int language);
const std::string& lang_get_tpl_name();
const std::string& lang_month_name(int month);
std::string lang_date_string(const tm& date, bool with_weekday);
std::string lang_time_string(const tm& time);
std::string lang_datetime_string(const tm& time, std::string_view zone);

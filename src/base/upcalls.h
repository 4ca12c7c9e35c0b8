// upcalls.h: all that the base calls of the folders above it. It includes none of their headers, so the base
// stands alone; a program that links a module which calls one of these supplies it.
#pragma once

#include <cstdint>
#include <ctime>
#include <functional>
#include <string>
#include <string_view>

#include "base/lang_get.h"
#include "base/setting.h"

// Settings (core/ini.h)
const std::string& ini_get(setting which);
bool ini_def(setting which);
bool ini_true(setting which);
int ini_get_int(setting which);
const std::string& ini_file();
void ini_log_values(const std::function<void(const std::string& line)>& write);

// Counters (core/vars.h)
int32_t vars_last_uid();
int32_t vars_last_gid();

// The server (core/identity.h, core/tcplib.h)
const std::string& kalto_path();
std::string kalto_program_name();
std::string tcp_remoteip(int fd);

// Languages (web/lang.h)
const std::string& lang_current();
int lang_current_num();
int lang_num_languages();
const std::string& lang_name(int language);
const std::string& lang_get_tpl_name();
const std::string& lang_month_name(int month);
std::string lang_date_string(const tm& date, bool with_weekday);
std::string lang_time_string(const tm& time);
std::string lang_datetime_string(const tm& time, std::string_view zone);

// A stop or a crash: what the report names, and the children that must not outlive us
void main_setexit();
std::string kalto_build_info();
std::string kalto_support_email();
time_t kalto_startup_time();
void kalto_did_crash();
void ex_kill_all();
void fts_writer_kill();
void fts_writer_kill_now();
void robot_free();
void gethostbyname_kill_process();

// Leaves the marker that tells the next start why this run crashed (core/kalto_alert.h)
void kalto_did_malloc_fail();

// page_vars.h: the variables that every page has without its handler setting them: those of the request. The session's
// are in account/session_vars.h, those of the installation and the language in shell/site_vars.h. data/vars.txt
// describes them for those who write templates.
#pragma once

#include <string>
#include <string_view>

struct chan;

void set_global_vars(chan& c);  // for every command: the browser's variables, and cmd_read_client

// ---- Pieces for handlers

void cmd_tpl_browser_type_vars_set(const chan& c);
void cmd_tpl_reset();                            // tok; gid and hid from the request's fields
void cmd_tpl_host_set(int hid);                  // host_data: how to reach that server; "" for this one
std::string cmd_winname(std::string_view name);  // as the name of a browser window, and none of the frame's own

// PREFIX_day_options, PREFIX_mon_options and PREFIX_year_options: the <option>s of a date, up to tomorrow's year.
void cmd_set_date_options(std::string_view prefix, int day, int month, int year, int first_year);

struct calendar_day {
    int year, month, day;  // months and days from 1
};
calendar_day lib_get_today();  // by the server's clock
calendar_day lib_get_tomorrow();

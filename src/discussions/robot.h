// robot.h: the administrator's own program that runs beside the server (the setting external_process). What it
// prints goes to the ex_process log; when it dies it is started again, three times a day at most.
#pragma once

// It is started by the first poll, so that it is a child of the server that has detached, which can watch and stop it.
void robot_ini_loaded();     // follows the setting: a changed one ends the old process
void robot_poll();           // every second
void robot_restart_clear();  // daily. One that was given up stays so until the setting changes.
void robot_free();           // kills it: at shutdown, and after a crash

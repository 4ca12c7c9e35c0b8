// virus_scan.h: hands a file that has just been stored to the program of the setting external_viruschecker, which
// itself removes or repairs an infected one. Nobody waits for it, or reads what it says.
#pragma once

#include <sys/types.h>

#include <string>

// The scanner's process. 0 when there is none: no scanner is set, or the error log says why the file goes unscanned.
pid_t robot_virus_scan(const std::string& path);

// vars.h: the few counters and stamps that outlive a run, kept in work/vars.dat (layout in docs/formats.md).
// Whoever changes a field calls vars_save at once: an id that was handed out but not saved is handed out again
// after a crash.
#pragma once

#include <array>
#include <cstdint>
#include <ctime>
#include <string>

struct vars_record {
    int32_t last_uid = 0;        // the highest ids handed out: local users,
    int32_t last_gid = 0;        // groups,
    int32_t last_ugid = 0;       // user groups,
    int32_t last_talk_id = 0;    // talks,
    int32_t last_slave_hid = 0;  // and hosts, this one included
    int32_t first_uid = 0;       // the first account, who is the manager unless the settings name another

    int32_t local_hid = 0;    // the host id of the last run
    std::string version;      // the server version of the last run; 15 characters are stored
    std::string last_master;  // the setting master when it was last looked at; 127 characters are stored
    bool is_running = false;  // found set at the start: the last run did not stop cleanly
    time_t last_time = 0;     // when is_running was last written

    time_t last_daily = 0;  // when the daily jobs last began
    time_t upgraded = 0;    // when this release first ran here, or one after it; 0 again when an older one has

    int32_t site_number = 0;  // random; tells its cookies from those of other sites

    int32_t client_version = 0;  // of the newest desktop client package seen
    time_t new_client_time = 0;  // when that package was found
    time_t files_built = 0;      // the time of the newest source of the client downloads when they were last built

    int32_t check_value = 0;              // as read or last written
    std::array<char, 132> reserved = {};  // written back as it was read

    bool operator==(const vars_record&) const = default;
};

extern vars_record vars;

// False, with an error in the log, when the disk refuses; vars.dat is then as it was.
bool vars_save();
// From vars.dat, else from its backup; false when neither is sound, and all counters start at 0.
// Quiet is for the time before the logs are open: it tries only vars.dat, and on failure changes nothing.
bool vars_load(bool quiet);
void vars_defaults();

#include "core/kalto.h"

#include <csignal>
#include <cstdlib>
#include <utility>

#include "base/emsg.h"
#include "base/lib_misc.h"
#include "base/lib_time.h"
#include "core/lib_active.h"

namespace {

time_t startup_time = 0;
volatile std::sig_atomic_t doexit = 0;
bool is_freeing = false;
bool kalto_continuing = false;  // a background run is in progress
int64_t continue_start_ms = 0;
server_role role = server_role::stand_alone;

}  // namespace

time_t kalto_startup_time() {
    return startup_time;
}

void kalto_set_started() {
    startup_time = time_now();
}

void main_setexit() {
    doexit = 1;
}

bool main_is_exiting() {
    return doexit;
}

bool kalto_is_freeing() {
    return is_freeing;
}

void kalto_set_freeing() {
    is_freeing = true;
}

void kalto_exit() {
    imsg("kalto_exit called\n");
    std::abort();
}

void kalto_continue_begin() {
    if (std::exchange(kalto_continuing, true)) return;
    continue_start_ms = lib_milli_time();
    smsg("Beginning backgound operations\n");
}

bool kalto_is_continuing() {
    return kalto_continuing;
}

void kalto_continue_end() {
    if (!std::exchange(kalto_continuing, false)) return;
    smsg("Finished background operations after %s milliseconds\n",
         lib_comma(lib_milli_time() - continue_start_ms).c_str());
}

void kalto_set_role(server_role new_role) {
    role = new_role;
}

bool kalto_ismaster() {
    return role == server_role::master;
}

bool kalto_isslave() {
    return role == server_role::slave;
}

bool kalto_is_stand_alone() {
    return role == server_role::stand_alone;
}

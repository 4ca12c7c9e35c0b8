#include "pending/client.h"

bool winclient_newversion_check() {
    return false;
}
void winclient_create() {}
void winclient_free() {}
void cmd_tell_new_version_clear() {}

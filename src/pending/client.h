// client.h: stand-ins for the downloads of the desktop client.
// Until they are built, there is no client package.
#pragma once

bool winclient_newversion_check();
void winclient_create();
void winclient_free();
void cmd_tell_new_version_clear();

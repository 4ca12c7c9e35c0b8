// not_built.h: how a stand-in behind a command-line option says no.
#pragma once

#include <cstdio>

inline bool not_built(const char* what) {
    printf("ERROR: %s is not part of this build\n", what);
    return false;
}

// flock.h: a lock on a whole file, made of a record lock, so that it belongs to the process and no child inherits it.
#pragma once

#include <sys/file.h>

// Takes the operations of flock(2): LOCK_SH, LOCK_EX or LOCK_UN, with LOCK_NB for not waiting.
// On failure errno says why: EWOULDBLOCK when another process holds the lock.
bool lib_flock(int fd, int operation);

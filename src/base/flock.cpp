/*
 * Maps flock operations onto an fcntl record lock whose zero length covers the file however far it
 * grows.
 */
#include "base/flock.h"

#include <fcntl.h>

#include <cerrno>

bool lib_flock(int fd, int operation) {
    struct flock whole_file = {};
    whole_file.l_whence = SEEK_SET;
    whole_file.l_type = operation & LOCK_EX ? F_WRLCK : operation & LOCK_SH ? F_RDLCK : F_UNLCK;
    if (fcntl(fd, operation & LOCK_NB ? F_SETLK : F_SETLKW, &whole_file) == 0) return true;
    // POSIX allows EACCES as well as EAGAIN for a lock held elsewhere.
    if (errno == EACCES) errno = EWOULDBLOCK;
    return false;
}

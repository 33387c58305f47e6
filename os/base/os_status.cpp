// Converts the error numbers of the system, as in errno, to the status values of the library.

#include "os/base/os_status.h"

#include <cerrno>

EOSSTS OsStatusFromErrno(int a_errno)
{
    switch (a_errno) {
    case ENOENT:
        return OS_STS_FILENOTFOUND;
    case EACCES:
        return OS_STS_ACCESSDENIED;
    case EIO:
        return OS_STS_IOERROR;
    case EAGAIN:
        return OS_STS_FILEINUSE;
    case EEXIST:
        return OS_STS_ALREADYEXISTS;
    default:
        return OS_STS_FAILED;
    }
}

// EOSSTS, the status codes that the functions of the library return.

#pragma once

enum [[nodiscard]] EOSSTS : int{
    OS_STS_SUCCESS = 0,
    OS_STS_FAILED = 1,        // failure without a code of its own
    OS_STS_NOROOM = 2,        // out of memory, buffer too small, or table full
    OS_STS_BADARGUMENT = 3,   // missing argument, or value out of range
    OS_STS_BUSY = 4,          // in use by another thread or process
    OS_STS_TIMEOUT = 5,       // the time limit of a wait was reached
    OS_STS_NOTHING = 6,       // no such element, no match, or no more entries
    OS_STS_DISCONNECTED = 7,  // the channel is broken, or was cancelled during a wait
    OS_STS_CANCELLED = 8,     // cancelled by the user, or by another thread
    OS_STS_LOCKED = 9,        // this process has locked the shared memory block
    OS_STS_UNLOCKED = 10,     // the shared block isn't mapped, or isn't locked by the caller
    OS_STS_STARTING = 11,     // the scanner is still waking up
    OS_STS_INCOMPLETE = 11,   // some steps of a removal failed
    OS_STS_NOTOPEN = 12,      // COsSocket::ReadString has received nothing in time
    OS_STS_PEERDIED = 13,     // the peer has ended or closed the connection
    OS_STS_NOTAVAILABLE = 14, // not found, or not possible without waiting
    OS_STS_OFFLINE = 15,      // the device is offline
    OS_STS_NOTOWNER = 16,     // another computer uses the scanner
    OS_STS_UPDATE = 17,       // success, and something has changed
    OS_STS_BADTASK = 18,      // the XML document can't be loaded
    OS_STS_DEVICEBUSY = 21,   // the device is in use

    OS_STS_FILENOTFOUND = 257, OS_STS_ACCESSDENIED = 258,  OS_STS_IOERROR = 259,
    OS_STS_FILEINUSE = 260,    OS_STS_ALREADYEXISTS = 261,
};

// Returns the status for a value of errno, such as OS_STS_FILENOTFOUND for ENOENT. Returns
// OS_STS_FAILED if there is no special status for the error.
EOSSTS OsStatusFromErrno(int a_errno);

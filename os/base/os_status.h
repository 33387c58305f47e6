// EOSSTS, the result of an operation, the same one everywhere in the library.

#pragma once

enum [[nodiscard]] EOSSTS : int{
    OS_STS_SUCCESS = 0,
    OS_STS_FAILED = 1,        // anything without a code of its own
    OS_STS_NOROOM = 2,        // no memory, a buffer that is too small, a table that is full
    OS_STS_BADARGUMENT = 3,   // a missing argument, or a value out of range
    OS_STS_BUSY = 4,          // held by somebody else
    OS_STS_TIMEOUT = 5,       // the wait ran out of time
    OS_STS_NOTHING = 6,       // no such element, match or further entry
    OS_STS_DISCONNECTED = 7,  // a channel broke, or was cancelled while it waited
    OS_STS_CANCELLED = 8,     // ended by a stop command or a cancel event
    OS_STS_LOCKED = 9,        // a shared block that this process has locked
    OS_STS_UNLOCKED = 10,     // a shared block that is not mapped, or not locked by the caller
    OS_STS_STARTING = 11,     // a thread that has not reported ready yet
    OS_STS_INCOMPLETE = 11,   // of a removal: some of its steps failed
    OS_STS_NOTOPEN = 12,      // the channel of a string read is not open, or stayed silent
    OS_STS_PEERDIED = 13,     // the process at the other end has gone
    OS_STS_NOTAVAILABLE = 14, // a named thing that does not exist; a ring without data or room
    OS_STS_OFFLINE = 15,      // the device is not there
    OS_STS_NOTOWNER = 16,     // somebody else owns it
    OS_STS_UPDATE = 17,       // success, and something changed
    OS_STS_BADTASK = 18,      // a task that is no well-formed XML
    OS_STS_DEVICEBUSY = 21,   // the device is in use

    OS_STS_FILENOTFOUND = 257, OS_STS_ACCESSDENIED = 258,  OS_STS_IOERROR = 259,
    OS_STS_FILEINUSE = 260,    OS_STS_ALREADYEXISTS = 261,
};

// The status for an errno: rows 257 to 261, and OS_STS_FAILED for any other error.
EOSSTS OsStatusFromErrno(int a_errno);

// The class OsFileProgress, which reports the progress of creating or unpacking a package.

#pragma once

#include <algorithm>

#include "os/base/text/os_cosstring.h"
#include "os/file/package/os_cosfilepackage.h"

// Updates a progress record and passes it to the caller's callback. For each file, call BeginFile,
// SetFileSize, AddBytes for each part, and EndFile. If one of them returns an error, end the
// operation and return this error.
class OsFileProgress {
public:
    // a_callback may be null. a_record must remain valid as long as this object exists.
    OsFileProgress(OsFilePackageCallback a_callback, OsFilePackageProgress* a_record)
        : m_callback(a_callback), m_record(a_record)
    {
    }

    EOSSTS BeginFile(const char* a_path)
    {
        OsStrCopyOrTruncate(m_record->currentFile, sizeof(m_record->currentFile), a_path);
        return NotifyCallback();
    }

    // Sets the size of the current file. AddBytes and EndFile together add exactly this size to
    // OsFilePackageProgress::bytesDone, even if the file turns out to be shorter or longer.
    void SetFileSize(uint64_t a_bytes) { m_remainingFileBytes = a_bytes; }
    EOSSTS AddBytes(uint64_t a_bytes)
    {
        const uint64_t counted = std::min(a_bytes, m_remainingFileBytes);
        m_remainingFileBytes -= counted;
        m_record->bytesDone += counted;
        return NotifyCallback();
    }
    EOSSTS EndFile()
    {
        ++m_record->filesDone;
        return AddBytes(m_remainingFileBytes);
    }

private:
    EOSSTS NotifyCallback()
    {
        const EOSSTS answer = m_callback == nullptr ? OS_STS_SUCCESS : m_callback(m_record);
        if (answer != OS_STS_SUCCESS) {
            OS_LOG_DEBUG("Cancel requested...<%s>", m_record->currentFile);
        }
        return answer;
    }

    OsFilePackageCallback m_callback;
    OsFilePackageProgress* m_record;
    uint64_t m_remainingFileBytes = 0;
};

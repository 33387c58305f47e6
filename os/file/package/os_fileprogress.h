// Tells a caller how far the work on his files is, and hears whether he wants it to go on.

#pragma once

#include <algorithm>

#include "os/base/text/os_cosstring.h"
#include "os/file/package/os_cosfilepackage.h"

class OsFileProgress {
public:
    OsFileProgress(OsFilePackageCallback a_callback, OsFilePackageProgress* a_record)
        : m_callback(a_callback), m_record(a_record)
    {
    }

    EOSSTS BeginFile(const char* a_path)
    {
        OsStrCut(m_record->currentFile, sizeof(m_record->currentFile), a_path);
        return Tell();
    }

    // What the file counts for, all in all: it may turn out longer or shorter.
    void Expect(uint64_t a_bytes) { m_expected = a_bytes; }
    EOSSTS AddBytes(uint64_t a_bytes)
    {
        const uint64_t counted = std::min(a_bytes, m_expected);
        m_expected -= counted;
        m_record->bytesDone += counted;
        return Tell();
    }
    EOSSTS EndFile()
    {
        ++m_record->filesDone;
        return AddBytes(m_expected);
    }

private:
    EOSSTS Tell()
    {
        const EOSSTS answer = m_callback == nullptr ? OS_STS_SUCCESS : m_callback(m_record);
        if (answer != OS_STS_SUCCESS) {
            OS_LOG_DEBUG("Cancel requested...<%s>", m_record->currentFile);
        }
        return answer;
    }

    OsFilePackageCallback m_callback;
    OsFilePackageProgress* m_record;
    uint64_t m_expected = 0;
};

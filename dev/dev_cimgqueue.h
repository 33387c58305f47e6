// CImgQueue: records on their way between the threads of a scan.

#pragma once

#include <chrono>
#include <cstddef>
#include <string>
#include <vector>

#include "dev/dev_types.h"
#include "os/base/os_mutex.h"

// An image is what its report says; its bytes stay in the file that the report names.
struct DevRecord {
    EDEVSTS status = DEV_STS_SUCCESS;
    std::string text;       // the report, or the message
    std::string deviceText; // the device library's own report, where the first one isn't
    int imageCount = 0;
    int pageCount = 0;
    int pageImageCount = 0;
    int pageSideCount = 0;
    bool isOfMirel = false; // an image that the imaging component has made, and deletes
};

enum class DevSheet { GOESON, ENDS, UNDECIDED, EMPTY };

// Any thread may push and pop. The texts' memory goes round with the records, so that a scan
// allocates none.
class CImgQueue {
public:
    // One that isn't limited grows.
    explicit CImgQueue(size_t a_capacity, bool a_isLimited = true)
        : m_isLimited(a_isLimited), m_records(a_capacity)
    {
    }

    EDEVSTS Push(const DevRecord& a_record);       // DEV_STS_LOWMEMORY: it is full
    bool Pop(DevRecord* a_record);                 // false: it is empty
    bool Await(std::chrono::milliseconds a_limit); // a record
    void ResetAll();
    size_t Count();
    size_t Count(bool (*a_isWanted)(const DevRecord& a_record));
    std::string FirstText(); // empty: there is none

    // Whether the first record is the last image of its sheet, as far as the records behind it
    // tell. a_isAsked says for which cameras that counts at all.
    DevSheet CheckEndOfSheet(bool a_isFeederAsked, bool a_isFlatbedAsked);

private:
    const DevRecord& At(size_t a_index) const OS_REQUIRES(m_lock)
    {
        return m_records[(m_first + a_index) % m_records.size()];
    }

    const bool m_isLimited;
    OsMutex m_lock;
    OsCondition m_pushed;
    std::vector<DevRecord> m_records OS_GUARDED_BY(m_lock); // a ring
    size_t m_first OS_GUARDED_BY(m_lock) = 0;
    size_t m_count OS_GUARDED_BY(m_lock) = 0;
};

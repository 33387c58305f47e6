// CImgQueue: a queue that passes records between the threads of a scan.

#pragma once

#include <chrono>
#include <cstddef>
#include <string>
#include <vector>

#include "dev/dev_types.h"
#include "os/base/os_mutex.h"

// An image or a message of a scan. An image is represented by its report, which names the file with
// the image data.
struct DevScanRecord {
    EDEVSTS status = DEV_STS_SUCCESS;
    std::string text;         // the report or message
    std::string deviceReport; // the device library's report, if it asks the user a question
    int imageCount = 0;       // number of the image
    int pageCount = 0;        // number of its sheet
    int pageImageCount = 0;   // number of the image on its sheet
    int pageSideCount = 0;    // number of its sheet in this scan
    bool isFromMirel = false; // the imaging component has created the image, and deletes its file
};

// The result of CImgQueue::CheckIfNextImageEndsSheet.
enum class DevSheetEnd {
    // The image needn't be marked as the last one of its sheet, for example because more images of
    // the sheet follow.
    NOTHINGTOMARK,
    ENDS,      // the image must be marked as the last one of its sheet
    UNDECIDED, // this depends on later records, which aren't in the queue yet
    EMPTY      // the queue is empty
};

// A queue of images and messages between the threads of a scan. Any thread may push and pop.
class CImgQueue {
public:
    // If a_isLimited is false, the queue grows beyond a_capacity when it is full.
    explicit CImgQueue(size_t a_capacity, bool a_isLimited = true)
        : m_isLimited(a_isLimited), m_records(a_capacity)
    {
    }

    // Appends a copy of the record. Returns DEV_STS_LOWMEMORY if the queue is full.
    EDEVSTS Push(const DevScanRecord& a_record);
    // Removes the first record and returns it in a_record. Returns false if the queue is empty.
    bool Pop(DevScanRecord* a_record);
    // Waits until the queue has a record. Returns false if it is still empty after a_timeout.
    bool WaitForRecord(std::chrono::milliseconds a_timeout);
    // Removes all records.
    void ResetAll();
    size_t Count();
    size_t Count(bool (*a_isCounted)(const DevScanRecord& a_record));
    // Returns the text of the first record, or an empty string if the queue is empty.
    std::string GetFirstRecordText();

    // Returns whether the caller must mark the next image in the queue as the last image of its
    // sheet. The arguments specify whether images of the feeder and of the flatbed are marked at
    // all. Images that the scanner has already marked needn't be marked again.
    DevSheetEnd CheckIfNextImageEndsSheet(bool a_checksFeederImages, bool a_checksFlatbedImages);

private:
    const DevScanRecord& GetRecord(size_t a_index) const OS_REQUIRES(m_lock)
    {
        return m_records[(m_first + a_index) % m_records.size()];
    }

    const bool m_isLimited;
    OsMutex m_lock;
    OsCondition m_recordPushed;
    std::vector<DevScanRecord> m_records OS_GUARDED_BY(m_lock); // a ring buffer
    size_t m_first OS_GUARDED_BY(m_lock) = 0;
    size_t m_count OS_GUARDED_BY(m_lock) = 0;
};

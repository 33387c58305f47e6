// DevCalibration: the scanner measures itself, mostly with a sheet of which it knows all.

#pragma once

#include <atomic>
#include <chrono>

#include "db/model/db_types.h"
#include "dev/dev_parts.h"
#include "dev/dev_task.h"
#include "dev/dev_types.h"
#include "os/process/os_costhread.h"

class CDevScan;

// Begin, Run, and GetStatus until it isn't DEV_STS_BUSY, then End. The settings say which
// calibration. Of a scanner that is offline all fail. Begin and Run come from one thread, the
// others from any; the thread of the run takes no lock of theirs.
class DevCalibration {
public:
    DevCalibration(const DevParts& a_parts, CDevScan& a_scan) : m_parts(a_parts), m_scan(a_scan) {}
    ~DevCalibration() { Stop(); }
    DevCalibration(const DevCalibration&) = delete;
    DevCalibration& operator=(const DevCalibration&) = delete;

    EDEVSTS Begin();                        // waits some seconds for the sheet
    EDEVSTS Run();                          // goes on by itself
    void Cancel() { m_isCancelled = true; } // ends the wait for the sheet; End has to follow
    EDEVSTS End();
    EDEVSTS Reset(); // to what the maker has measured

    // Of the last run, DEV_STS_PROCESSERROR before the first.
    EDEVSTS GetStatus() const { return m_status; }
    void SetStatus(EDEVSTS a_status) { m_status.store(a_status); }

    void Stop(); // what still runs; the scanner doesn't hear of it

private:
    using Clock = std::chrono::steady_clock;

    EDEVSTS Ask(EDBID_FIRMWARE a_part, const char* a_command, const DevElements& a_others = {});
    bool Rest(int a_milliseconds) const;
    EDEVSTS AwaitPaper();
    EDEVSTS BeginDevice();
    void RunThread();
    EDEVSTS Measure();
    bool AwaitLamps();
    EDEVSTS EndDevice();
    void Show(EDEVMSG a_message, int a_value = 0) const;

    const DevParts m_parts;
    CDevScan& m_scan;
    EDBID_FIRMWARE m_part = DB_ID_FIRMWARE_ENUM_ADF; // that is calibrated
    Clock::time_point m_warm;                        // when its lamps are
    std::atomic<bool> m_isCancelled = false;
    std::atomic<bool> m_isBegun = false; // in the device, which wants an end, but only one
    std::atomic<EDEVSTS> m_status = DEV_STS_PROCESSERROR;
    COsThread m_thread; // last, so that it ends first
};

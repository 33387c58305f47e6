// DevCalibration: the calibration of a scanner, usually with a special calibration sheet.

#pragma once

#include <atomic>
#include <chrono>

#include "db/model/db_types.h"
#include "dev/dev_parts.h"
#include "dev/dev_task.h"
#include "dev/dev_types.h"
#include "os/process/os_costhread.h"

class CDevScan;

// Calibrates a scanner. Call Begin, then Run, then poll GetStatus until it no longer returns
// DEV_STS_BUSY, then call End. The setting DB_ID_CALIBRATIONTYPE selects the calibration. Begin,
// Run and End fail if the scanner is offline.
//
// Only one thread at a time may call Begin and Run. Any thread may call the other functions. End
// and Stop may be called with the driver's task lock held: the calibration thread never acquires
// this lock.
class DevCalibration {
public:
    DevCalibration(const DevSessionParts& a_parts, CDevScan& a_scan)
        : m_parts(a_parts), m_scan(a_scan)
    {
    }
    ~DevCalibration() { Stop(); }
    DevCalibration(const DevCalibration&) = delete;
    DevCalibration& operator=(const DevCalibration&) = delete;

    // Opens a dialog, and prepares the scanner for the calibration. May wait up to 10 seconds for
    // the calibration sheet, and fails if none is inserted.
    //
    // After a failure, call End to close the dialog. Exception: if GetStatus returns DEV_STS_BUSY,
    // another calibration is running, and End would stop that calibration.
    EDEVSTS Begin();
    // Starts the calibration on a separate thread and returns immediately.
    EDEVSTS Run();
    // Makes Begin stop waiting for the calibration sheet and return DEV_STS_CANCEL. Has no effect
    // if Begin isn't waiting: call End to stop a calibration that has begun.
    void Cancel() { m_isCancelled = true; }
    // Stops the calibration thread, which can take up to 3 minutes, and ends the calibration in the
    // scanner.
    EDEVSTS End();
    // Restores the factory calibration.
    EDEVSTS Reset();

    // Returns DEV_STS_BUSY only while a calibration runs, and its result afterwards. If Begin has
    // failed, returns an error. If there was no calibration, returns DEV_STS_PROCESSERROR.
    EDEVSTS GetStatus() const { return m_status; }
    void SetStatus(EDEVSTS a_status) { m_status.store(a_status); }

    // Like End, but only stops the calibration thread. CDev calls this when a session ends.
    void Stop();

private:
    using Clock = std::chrono::steady_clock;

    EDEVSTS SendCalibrationCommand(EDBID_FIRMWARE a_device, const char* a_command,
                                   const DevElementWriter& a_otherElements = {});
    bool SleepAllowingTasks(int a_durationMs) const;
    EDEVSTS WaitForSheet();
    EDEVSTS BeginCalibrationInDevice();
    void RunThread();
    EDEVSTS CalibrateDevice();
    bool WaitUntilLampsAreWarm();
    EDEVSTS EndCalibrationInDevice();
    void Show(EDEVMSG a_message, int a_value = 0) const;

    const DevSessionParts m_parts;
    CDevScan& m_scan;
    EDBID_FIRMWARE m_device = DB_ID_FIRMWARE_ENUM_ADF; // the device that is being calibrated
    Clock::time_point m_lampsWarmTime;                 // when the lamps of the device will be warm
    std::atomic<bool> m_isCancelled = false;
    std::atomic<bool> m_hasBegunInDevice = false; // <calibrateend> must still be sent, exactly once
    std::atomic<EDEVSTS> m_status = DEV_STS_PROCESSERROR;
    COsThread m_thread; // declared last, so that it ends before the other members are destroyed
};

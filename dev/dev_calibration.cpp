#include "dev/dev_calibration.h"

#include <algorithm>
#include <string>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_messages.h"
#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/document/os_cosxmltask.h"

using std::chrono::milliseconds;
using std::chrono::seconds;

void DevCalibration::Show(EDEVMSG a_message, int a_value) const
{
    m_parts.messages.Show(DEV_DLG_CALIBRATE, a_message, nullptr, a_value);
}

// Sends a command for the calibration type that is selected in the settings.
EDEVSTS DevCalibration::SendCalibrationCommand(EDBID_FIRMWARE a_device, const char* a_command,
                                               const DevElementWriter& a_otherElements)
{
    const DbSetting type = DbGetSetting(DB_ID_CALIBRATIONTYPE);
    const DbValueNames* const word = type.FindValueNames(type.GetNumber());
    if (word == nullptr) {
        OS_LOG_ERROR("Unrecognized DB_ID_CALIBRATIONTYPE...");
        return DEV_STS_FAIL;
    }
    return m_parts.device.SendCommand(a_device, a_command, [&](COsXmlTask& a_task) {
        a_task.AddArgument("calibrationtype", word->lexicon);
        if (a_otherElements) {
            a_otherElements(a_task);
        }
    });
}

// ---- Begin

EDEVSTS DevCalibration::Begin()
{
    if (m_status == DEV_STS_BUSY) {
        return DEV_STS_BUSY;
    }
    if (!m_parts.events.IsOnline()) {
        m_status.store(DEV_STS_FAIL);
        return DEV_STS_FAIL;
    }
    Show(DEV_MSG_SHOW);
    m_isCancelled = false;
    m_device = m_parts.database.GetFirmware();
    m_lampsWarmTime = {};
    EDEVSTS status = WaitForSheet();
    if (status == DEV_STS_SUCCESS) {
        status = BeginCalibrationInDevice();
    }
    // In m_status, DEV_STS_BUSY would mean that a calibration is running.
    m_status.store(status == DEV_STS_BUSY ? DEV_STS_FAIL : status);
    return status;
}

bool DevCalibration::SleepAllowingTasks(int a_durationMs) const
{
    if (m_parts.driver.sleepAllowingTasks) {
        return m_parts.driver.sleepAllowingTasks(a_durationMs);
    }
    COsTime::Sleep(a_durationMs);
    return true;
}

// Gives the user up to 10 seconds to put the calibration sheet into the feeder. Returns immediately
// if the feeder isn't empty, or if this calibration doesn't wait for a sheet.
EDEVSTS DevCalibration::WaitForSheet()
{
    constexpr seconds timeout(10);
    constexpr int step = 250;
    const int type = DbGetSetting(DB_ID_CALIBRATIONTYPE).GetNumber();
    const bool isOfPanel = type == DB_ID_CALIBRATIONTYPE_ENUM_LCDCONTRAST ||
                           type == DB_ID_CALIBRATIONTYPE_ENUM_TOUCHSCREEN;
    const auto isEmpty = [this] {
        return m_scan.IsFeederLoaded(true) == DB_ID_FEEDERLOADED_ENUM_FALSE;
    };
    if (m_device == DB_ID_FIRMWARE_ENUM_FLATBED || isOfPanel ||
        DbGetSetting(DB_ID_TRANSPORTAUTOSTART).GetNumber() != DB_ID_TRANSPORTAUTOSTART_ENUM_TRUE ||
        !isEmpty()) {
        return DEV_STS_SUCCESS;
    }
    Show(DEV_MSG_WAITPAPER, static_cast<int>(timeout.count()));
    const Clock::time_point end = Clock::now() + timeout;
    do {
        const bool isWanted = SleepAllowingTasks(step);
        if (m_isCancelled || !isWanted) {
            return DEV_STS_CANCEL;
        }
        if (Clock::now() >= end) {
            Show(DEV_MSG_NOPAPER);
            return DEV_STS_FAIL;
        }
    } while (isEmpty());
    return DEV_STS_SUCCESS;
}

// Begins the calibration in the device. Succeeds even if the lamps are still warming up, because
// the calibration thread waits for them.
EDEVSTS DevCalibration::BeginCalibrationInDevice()
{
    constexpr const char* time = "lampwarmuptime";
    constexpr int64_t maxWarmup = 3600;
    // Delete the warm-up time from an earlier reply, because the new reply may not contain one.
    m_parts.database.Config().SetNumber(time, 0);
    const DevUncertainResultDetector doubt;
    const EDEVSTS status =
        SendCalibrationCommand(m_device, "calibratebegin", [](COsXmlTask& a_task) {
            const bool isKept = DbGetSetting(DB_ID_CALIBRATEKEEPIMAGE).GetNumber() ==
                                DB_ID_CALIBRATEKEEPIMAGE_ENUM_TRUE;
            a_task.AddArgument("calibrationsavedata", isKept ? "true" : "false");
            const std::string folder = DbGetSetting(DB_ID_CALIBRATIONDIRECTORY).GetString();
            if (!folder.empty()) {
                a_task.AddArgumentCheck("calibrationdirectory", folder.c_str());
            }
        });
    const auto warmup = std::clamp(static_cast<int64_t>(m_parts.database.Config().GetNumber(time)),
                                   int64_t{0}, maxWarmup);
    m_lampsWarmTime = Clock::now() + seconds(warmup);
    if (status == DEV_STS_LAMPSWARMINGUP) {
        m_parts.events.Set(DEV_EVENT_LAMPSWARMING, std::to_string(warmup));
    } else if (status != DEV_STS_SUCCESS) {
        m_hasBegunInDevice = doubt.HasOccurred();
        // The result is ignored, because the earlier error is returned.
        std::ignore = EndCalibrationInDevice();
        Show(DEV_MSG_FAIL);
        return status;
    }
    m_hasBegunInDevice = true;
    return DEV_STS_SUCCESS;
}

// ---- Calibration thread

EDEVSTS DevCalibration::Run()
{
    if (!m_parts.events.IsOnline()) {
        return DEV_STS_FAIL;
    }
    if (m_status.exchange(DEV_STS_BUSY) == DEV_STS_BUSY) {
        return DEV_STS_BUSY;
    }
    if (m_thread.Start("DriverCalibrate", OsThreadMethod<&DevCalibration::RunThread>, this) !=
        OS_STS_SUCCESS) {
        m_status.store(DEV_STS_FAIL);
        return DEV_STS_FAIL;
    }
    return DEV_STS_SUCCESS;
}

void DevCalibration::RunThread()
{
    const EDEVSTS status = OsCatchExceptions([this] { return CalibrateDevice(); }, DEV_STS_FAIL);
    m_status.store(status);
    if (status != DEV_STS_CANCEL) {
        Show(status == DEV_STS_SUCCESS          ? DEV_MSG_SUCCESS
             : status == DEV_STS_DOUBLEDOCUMENT ? DEV_MSG_MULTIFEED
             : status == DEV_STS_PAPERJAM       ? DEV_MSG_PAPERJAM
                                                : DEV_MSG_FAIL);
    }
}

EDEVSTS DevCalibration::CalibrateDevice()
{
    if (!WaitUntilLampsAreWarm()) {
        return DEV_STS_CANCEL;
    }
    const bool isTest = DbGetSetting(DB_ID_CALIBRATIONTYPE).GetNumber() ==
                        DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATIONTEST;
    Show(isTest ? DEV_MSG_TESTING : DEV_MSG_CALIBRATING);
    const EDEVSTS run = m_parts.device.SendCommand(m_device, "calibraterun");
    const EDEVSTS end = EndCalibrationInDevice();
    if (run == DEV_STS_DOUBLEDOCUMENT || run == DEV_STS_PAPERJAM) {
        return run;
    }
    return run == DEV_STS_SUCCESS && end == DEV_STS_SUCCESS ? DEV_STS_SUCCESS : DEV_STS_FAIL;
}

bool DevCalibration::WaitUntilLampsAreWarm()
{
    constexpr seconds shortest(2); // shorter times aren't shown to the user
    const auto left = [this] { return m_lampsWarmTime - Clock::now(); };
    if (left() > shortest) {
        Show(DEV_MSG_WARMUP, static_cast<int>(std::chrono::ceil<seconds>(left()).count()));
    }
    while (m_thread.GetCommand() == OS_THREADCMD_RUN && left() > Clock::duration::zero()) {
        m_thread.Rest(static_cast<int>(std::chrono::ceil<milliseconds>(left()).count()));
    }
    return m_thread.GetCommand() == OS_THREADCMD_RUN;
}

// ---- End

EDEVSTS DevCalibration::EndCalibrationInDevice()
{
    return m_hasBegunInDevice.exchange(false) ? m_parts.device.SendCommand(m_device, "calibrateend")
                                              : DEV_STS_SUCCESS;
}

// Waits up to 3 minutes for the calibration thread, because a scanner can't be stopped before it
// has processed the calibration sheet.
void DevCalibration::Stop()
{
    constexpr int timeout = 180'000; // milliseconds
    m_isCancelled = true;
    m_parts.device.EndThreadOrAbandonLibrary(&m_thread, timeout);
    EDEVSTS busy = DEV_STS_BUSY;
    // If the thread hasn't stored a result, the calibration was cancelled.
    m_status.compare_exchange_strong(busy, DEV_STS_CANCEL);
}

EDEVSTS DevCalibration::End()
{
    Show(DEV_MSG_CLEAR);
    Stop();
    if (!m_parts.events.IsOnline()) {
        m_hasBegunInDevice = false; // an offline scanner has ended the calibration itself
        return DEV_STS_FAIL;
    }
    return EndCalibrationInDevice();
}

EDEVSTS DevCalibration::Reset()
{
    return m_parts.events.IsOnline()
               ? SendCalibrationCommand(m_parts.database.GetFirmware(), "calibratereset")
               : DEV_STS_FAIL;
}

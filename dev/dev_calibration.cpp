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
EDEVSTS DevCalibration::Ask(EDBID_FIRMWARE a_part, const char* a_command,
                            const DevElements& a_others)
{
    const DbSetting type = DbAt(DB_ID_CALIBRATIONTYPE);
    const DbLookupEnum* const word = type.Word(type.Number());
    if (word == nullptr) {
        OS_LOG_ERROR("Unrecognized DB_ID_CALIBRATIONTYPE...");
        return DEV_STS_FAIL;
    }
    return m_parts.device.Do(a_part, a_command, [&](COsXmlTask& a_task) {
        a_task.AddArgument("calibrationtype", word->lexicon);
        if (a_others) {
            a_others(a_task);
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
    m_part = m_parts.database.GetFirmware();
    m_warm = {};
    EDEVSTS status = AwaitPaper();
    if (status == DEV_STS_SUCCESS) {
        status = BeginDevice();
    }
    m_status.store(status);
    return status;
}

bool DevCalibration::Rest(int a_milliseconds) const
{
    if (m_parts.driver.rest) {
        return m_parts.driver.rest(a_milliseconds);
    }
    COsTime::Sleep(a_milliseconds);
    return true;
}

// Waits up to 10 seconds until the calibration sheet is in the feeder, because the user may have to
// walk to the scanner first.
EDEVSTS DevCalibration::AwaitPaper()
{
    constexpr seconds longest(10);
    constexpr int step = 250;
    const int type = DbAt(DB_ID_CALIBRATIONTYPE).Number();
    const bool isOfPanel = type == DB_ID_CALIBRATIONTYPE_ENUM_LCDCONTRAST ||
                           type == DB_ID_CALIBRATIONTYPE_ENUM_TOUCHSCREEN;
    const auto isEmpty = [this] {
        return m_scan.IsFeederLoaded(true) == DB_ID_FEEDERLOADED_ENUM_FALSE;
    };
    if (m_part == DB_ID_FIRMWARE_ENUM_FLATBED || isOfPanel ||
        DbAt(DB_ID_TRANSPORTAUTOSTART).Number() != DB_ID_TRANSPORTAUTOSTART_ENUM_TRUE ||
        !isEmpty()) {
        return DEV_STS_SUCCESS;
    }
    Show(DEV_MSG_WAITPAPER, static_cast<int>(longest.count()));
    const Clock::time_point end = Clock::now() + longest;
    do {
        const bool isWanted = Rest(step);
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
EDEVSTS DevCalibration::BeginDevice()
{
    constexpr const char* time = "lampwarmuptime";
    constexpr int64_t longest = 3600;
    // Delete the previous time, because the reply may not contain a new one.
    m_parts.database.Config().SetNumber(time, 0);
    const DevDoubt doubt;
    const EDEVSTS status = Ask(m_part, "calibratebegin", [](COsXmlTask& a_task) {
        const bool isKept =
            DbAt(DB_ID_CALIBRATEKEEPIMAGE).Number() == DB_ID_CALIBRATEKEEPIMAGE_ENUM_TRUE;
        a_task.AddArgument("calibrationsavedata", isKept ? "true" : "false");
        const std::string folder = DbAt(DB_ID_CALIBRATIONDIRECTORY).Text();
        if (!folder.empty()) {
            a_task.AddArgumentCheck("calibrationdirectory", folder.c_str());
        }
    });
    const auto warmup = std::clamp(static_cast<int64_t>(m_parts.database.Config().GetNumber(time)),
                                   int64_t{0}, longest);
    m_warm = Clock::now() + seconds(warmup);
    if (status == DEV_STS_LAMPSWARMINGUP) {
        m_parts.events.Set(DEV_EVENT_LAMPSWARMING, std::to_string(warmup));
    } else if (status != DEV_STS_SUCCESS) {
        m_isBegun = doubt.HasBeen();
        // The result is ignored, because the earlier error is returned.
        std::ignore = EndDevice();
        Show(DEV_MSG_FAIL);
        return status;
    }
    m_isBegun = true;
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
    const EDEVSTS status = OsCatch([this] { return Measure(); }, DEV_STS_FAIL);
    m_status.store(status);
    if (status != DEV_STS_CANCEL) {
        Show(status == DEV_STS_SUCCESS          ? DEV_MSG_SUCCESS
             : status == DEV_STS_DOUBLEDOCUMENT ? DEV_MSG_MULTIFEED
             : status == DEV_STS_PAPERJAM       ? DEV_MSG_PAPERJAM
                                                : DEV_MSG_FAIL);
    }
}

EDEVSTS DevCalibration::Measure()
{
    if (!AwaitLamps()) {
        return DEV_STS_CANCEL;
    }
    const bool isTest =
        DbAt(DB_ID_CALIBRATIONTYPE).Number() == DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATIONTEST;
    Show(isTest ? DEV_MSG_TESTING : DEV_MSG_CALIBRATING);
    const EDEVSTS run = m_parts.device.Do(m_part, "calibraterun");
    const EDEVSTS end = EndDevice();
    if (run == DEV_STS_DOUBLEDOCUMENT || run == DEV_STS_PAPERJAM) {
        return run;
    }
    return run == DEV_STS_SUCCESS && end == DEV_STS_SUCCESS ? DEV_STS_SUCCESS : DEV_STS_FAIL;
}

bool DevCalibration::AwaitLamps()
{
    constexpr seconds shortest(2); // shorter times aren't shown to the user
    const auto left = [this] { return m_warm - Clock::now(); };
    if (left() > shortest) {
        Show(DEV_MSG_WARMUP, static_cast<int>(std::chrono::ceil<seconds>(left()).count()));
    }
    while (m_thread.GetCommand() == OS_THREADCMD_RUN && left() > Clock::duration::zero()) {
        m_thread.Rest(static_cast<int>(std::chrono::ceil<milliseconds>(left()).count()));
    }
    return m_thread.GetCommand() == OS_THREADCMD_RUN;
}

// ---- End

EDEVSTS DevCalibration::EndDevice()
{
    return m_isBegun.exchange(false) ? m_parts.device.Do(m_part, "calibrateend") : DEV_STS_SUCCESS;
}

// Waits up to 3 minutes for the calibration thread, because a scanner can't be stopped before it
// has processed the calibration sheet.
void DevCalibration::Stop()
{
    constexpr int longest = 180'000; // milliseconds
    m_isCancelled = true;
    m_parts.device.EndThread(&m_thread, longest);
    EDEVSTS busy = DEV_STS_BUSY;
    // If the thread hasn't stored a result, the calibration was cancelled.
    m_status.compare_exchange_strong(busy, DEV_STS_CANCEL);
}

EDEVSTS DevCalibration::End()
{
    Show(DEV_MSG_CLEAR);
    Stop();
    if (!m_parts.events.IsOnline()) {
        m_isBegun = false; // an offline scanner has ended the calibration itself
        return DEV_STS_FAIL;
    }
    return EndDevice();
}

EDEVSTS DevCalibration::Reset()
{
    return m_parts.events.IsOnline() ? Ask(m_parts.database.GetFirmware(), "calibratereset")
                                     : DEV_STS_FAIL;
}

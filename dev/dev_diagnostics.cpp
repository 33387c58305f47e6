#include "dev/dev_diagnostics.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_devicelog.h"
#include "dev/dev_messages.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"

using std::chrono::seconds;

static constexpr EDBID_FIRMWARE s_feeder = DB_ID_FIRMWARE_ENUM_ADF;
static constexpr EDBID_FIRMWARE s_flatbed = DB_ID_FIRMWARE_ENUM_FLATBED;

// ---- Diagnostic mode

// Resets the diagnostic settings before diagnostic mode begins. Otherwise, a part whose setting
// still has the value "cycle" would start to move.
void DevDiagnostics::ResetDiagnosticSettings()
{
    constexpr EDBID settings[] = {
        DB_ID_DIAGCOOLINGFAN,     DB_ID_DIAGFEEDERCLUTCH,    DB_ID_DIAGFRONTLAMPS,
        DB_ID_DIAGREARLAMPS,      DB_ID_DIAGREAREXIT,        DB_ID_DIAGTRAY,
        DB_ID_DIAGFLATBED,        DB_ID_DIAGIMAGETEST,       DB_ID_DIAGLOCKCAMERA,
        DB_ID_DIAGTRANSPORTMOTOR, DB_ID_DIAGBACKGROUNDFRONT, DB_ID_DIAGBACKGROUNDREAR,
        DB_ID_DIAGELEVATOR};
    const DpFromScannerScope exchange;
    for (const EDBID id : settings) {
        if (const DbSetting setting = DbGetSetting(id)) {
            setting.SetFromScanner(setting.GetNumber(DbValueKind::DEFAULT));
        }
    }
}

EDEVSTS DevDiagnostics::BeginDiagnosticsInDevice(EDBID_FIRMWARE a_device)
{
    const auto addType = [this](COsXmlTask& a_task) {
        if (m_parts.device.IsDeviceTypeRequiredInTasks()) {
            a_task.AddArgument(
                "devicetype", m_parts.database.GetFirmware() == s_feeder ? "adf" : "flatbedviaadf");
        }
    };
    return m_parts.device.BeginOperation(a_device, {"diagnosticbegin", addType}, {"diagnosticend"});
}

// Ends diagnostic mode in the device. If this takes long, because parts have to return to their
// position, a message is shown to the user.
EDEVSTS DevDiagnostics::EndDiagnosticsInDevice(EDBID_FIRMWARE a_device)
{
    constexpr int64_t shortest = 2000; // milliseconds; shorter times aren't shown to the user
    const auto time = static_cast<int64_t>(m_parts.database.Config().GetNumber("diagendtime"));
    if (time > shortest) {
        m_parts.messages.Show(DEV_DLG_DIAGNOSTIC, DEV_MSG_SHOW, nullptr, static_cast<int>(time));
    }
    const EDEVSTS status = m_parts.device.SendCommand(a_device, "diagnosticend");
    if (time > shortest) {
        m_parts.messages.Show(DEV_DLG_DIAGNOSTIC, DEV_MSG_CLEAR);
    }
    return status;
}

EDEVSTS DevDiagnostics::Begin(bool a_isForFrontEnd)
{
    if (!m_parts.events.IsOnline()) {
        return DEV_STS_FAIL;
    }
    for (const char* const time : {"diagruntimeout", "diagendtime"}) {
        m_parts.database.Config().SetNumber(time, 0);
    }
    if (m_nestingDepth == 0) {
        ResetDiagnosticSettings();
        EDEVSTS status = BeginDiagnosticsInDevice(s_feeder);
        if (status == DEV_STS_SUCCESS && m_parts.device.HasFlatbed()) {
            status = BeginDiagnosticsInDevice(s_flatbed);
            if (status != DEV_STS_SUCCESS) {
                // The result is ignored, because the earlier error is returned.
                std::ignore = EndDiagnosticsInDevice(s_feeder);
            }
        }
        if (status != DEV_STS_SUCCESS) {
            return status;
        }
        if (m_thread.Start("FwDiagnostic", OsThreadMethod<&DevDiagnostics::RepeatTestsUntilStopped>,
                           this) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("nothing will cycle..."); // not fatal, because single tests still work
        }
    }
    ++m_nestingDepth;
    if (!a_isForFrontEnd) {
        CDatabase::SetDbState(DB_STATE_DIAGNOSTICS);
    }
    return DEV_STS_SUCCESS;
}

EDEVSTS DevDiagnostics::End()
{
    const bool isOnline = m_parts.events.IsOnline();
    if (m_nestingDepth > 1 && isOnline) {
        --m_nestingDepth;
        return DEV_STS_SUCCESS;
    }
    const bool hasBegun = m_nestingDepth != 0;
    Stop();
    if (!isOnline) {
        return DEV_STS_FAIL;
    }
    EDEVSTS status = hasBegun ? EndDiagnosticsInDevice(s_feeder) : DEV_STS_SUCCESS;
    if (hasBegun && m_parts.device.HasFlatbed()) {
        const EDEVSTS other = EndDiagnosticsInDevice(s_flatbed);
        status = status == DEV_STS_SUCCESS ? other : status;
    }
    return status;
}

void DevDiagnostics::Stop()
{
    constexpr int timeout = 70'000; // milliseconds for the longest movement of a part
    m_parts.device.EndThreadOrAbandonLibrary(&m_thread, timeout);
    if (m_nestingDepth != 0) {
        m_nestingDepth = 0;
        CDatabase::ClearDbState(DB_STATE_DIAGNOSTICS);
    }
}

// ---- Single tests

EDEVSTS DevDiagnostics::Run(const std::string& a_testType, std::string* a_value)
{
    if (!m_parts.events.IsOnline()) {
        return DEV_STS_FAIL;
    }
    const EDBID_FIRMWARE part = m_parts.database.GetFirmware();
    EDEVSTS status = BeginDiagnosticsInDevice(part);
    if (status == DEV_STS_SUCCESS) {
        status = RunTestInDevice(a_testType, a_value, nullptr);
        std::ignore = EndDiagnosticsInDevice(part); // the result of the test is returned
    }
    return status;
}

EDEVSTS DevDiagnostics::ReadSensorStates(DeviceLog* a_log)
{
    return !CDatabase::TestDbState(DB_STATE_DIAGNOSTICS) || !m_parts.events.IsOnline()
               ? DEV_STS_SUCCESS
               : RunTestInDevice("diaggetinputs", nullptr, a_log);
}

EDEVSTS DevDiagnostics::RunTestInDevice(const std::string& a_testType,
                                        std::string* a_inputAndResult, DeviceLog* a_log)
{
    constexpr std::string_view withoutValue[] = {
        "diagclearflash", "diaggetrasters", "diagimagetest", "diaglockcamera", "diaggetinputs"};
    const EDBID_FIRMWARE part = m_parts.database.GetFirmware();
    if (!m_parts.database.Config().EnumExists("diagnostictype", a_testType,
                                              part == s_flatbed ? DB_CONFIGTARGET_FLATBED
                                                                : DB_CONFIGTARGET_ADF)) {
        if (a_log != nullptr) {
            // The model doesn't support the test, so the result is empty.
            *a_log = {.part = a_log->part, .kind = a_log->kind};
        }
        return DEV_STS_SUCCESS;
    }
    COsXmlTask task(nullptr, 0);
    DevWriteTask(&task, "diagnosticrun", [&](COsXmlTask& a_task) {
        a_task.AddArgumentCheck("diagnostictype", a_testType.c_str());
        if (a_inputAndResult != nullptr &&
            std::ranges::find(withoutValue, a_testType) == std::end(withoutValue)) {
            a_task.AddArgumentCheck("diagnosticvalue", a_inputAndResult->c_str());
        }
    });
    const std::string reply = m_parts.device.ScannerEntry(part, &task);
    const std::string value = OsXmlReadElement(reply, "diagnosticvalue");
    if (a_inputAndResult != nullptr && !value.empty()) {
        *a_inputAndResult = value;
    }
    return m_parts.device.Dispatch(part, reply, false, a_log);
}

// ---- Repeated movements

// A part of the scanner that is tested repeatedly while the setting `id` has the value `cycle`.
struct DevDiagnostics::CyclingPart {
    EDBID id;
    seconds period{3}; // time between two tests
    int cycle = 3;
    int end = 2; // the tests send 1 and this value in turn
};

void DevDiagnostics::RepeatTestsUntilStopped()
{
    static constexpr CyclingPart motions[] = {
        {DB_ID_DIAGCOOLINGFAN},
        {DB_ID_DIAGFEEDERCLUTCH},
        {DB_ID_DIAGELEVATOR, seconds(6)},
        {DB_ID_DIAGFRONTLAMPS},
        {DB_ID_DIAGREARLAMPS},
        {DB_ID_DIAGREAREXIT},
        {DB_ID_DIAGTRANSPORTMOTOR},
        {DB_ID_DIAGTRAY},
        {DB_ID_DIAGFLATBED, seconds(0), DB_ID_DIAGFLATBED_ENUM_CYCLE, DB_ID_DIAGFLATBED_ENUM_END},
        {DB_ID_DIAGBACKGROUNDFRONT},
        {DB_ID_DIAGBACKGROUNDREAR},
    };
    constexpr int pause = 50;
    std::array<CycleState, std::size(motions)> turns;
    for (size_t i = 0; i < turns.size(); ++i) {
        turns[i].last = DbGetSetting(motions[i].id).GetNumber(DbValueKind::DEFAULT);
    }
    while (m_thread.GetCommand() == OS_THREADCMD_RUN) {
        for (size_t i = 0; i < turns.size(); ++i) {
            Move(motions[i], &turns[i]);
        }
        m_thread.Rest(pause);
    }
}

void DevDiagnostics::Move(const CyclingPart& a_part, CycleState* a_state)
{
    const DbSetting setting = DbGetSetting(a_part.id);
    if (!setting || setting.GetNumber(DbValueKind::STORED) != a_part.cycle) {
        a_state->next = {};
        return;
    }
    const Clock::time_point now = Clock::now();
    if (a_state->next == Clock::time_point()) {
        a_state->next = now + a_part.period;
    }
    if (now < a_state->next) {
        return;
    }
    a_state->last = a_state->last == 1 ? a_part.end : 1;
    a_state->next = now + a_part.period;
    // Ignore errors, because the test is soon repeated.
    std::ignore =
        m_parts.device.DiagnosticRun(m_parts.database.GetFirmware(), a_part.id, a_state->last);
}

#include "dev/dev_capabilities.h"

#include "db/core/db_cdatabase.h"
#include "db/indexing/db_cdbia.h"
#include "db/values/db_values.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_ecdo.h"
#include "dev/dev_messages.h"
#include "dev/dp_cdispatch.h"
#include "os/base/text/os_strgive.h"

namespace {

constexpr unsigned GetStateBits(auto... a_states) { return ((1u << a_states) | ...); }

// Sets of database states (EDBSTATE) for ExchangeRule::blockingStates. While the database is in one
// of these states, the rule doesn't read the setting from the device or send it there.
constexpr unsigned s_blockingAll = GetStateBits(DB_STATE_DEVICEEXCHANGE);
constexpr unsigned s_blockingWrite = s_blockingAll | GetStateBits(DB_STATE_PROFILE, DB_STATE_UI);
constexpr unsigned s_blockingRead =
    s_blockingAll | GetStateBits(DB_STATE_DIAGNOSTICS, DB_STATE_UISET);
constexpr unsigned s_blockingAddressRead = s_blockingRead | GetStateBits(DB_STATE_UIREPORT);
constexpr unsigned s_blockingCounterRead = s_blockingAddressRead | GetStateBits(DB_STATE_SETUP);

// When a setting may be read from the device or sent to it.
enum ExchangeCondition : unsigned char {
    ALWAYS,      // even if the scanner is offline
    ONLINE,      // if the scanner is online
    IDLE,        // if the scanner is online, no scan is running, and preview mode is off
    DIAGNOSTICS, // like IDLE, but only in diagnostic mode
};
// The device from which a setting is read, or to which it is sent.
enum ExchangeTarget : unsigned char {
    SELECTEDDEVICE, // the device that is selected in the database
    FEEDER,         // the feeder, even if the flatbed is selected
    ONLYFEEDER,     // the feeder; if the flatbed is selected, nothing is read or sent
};

} // namespace

// Specifies how and when the value of a setting is read from a device or sent to it.
struct DevScannerSettings::ExchangeRule {
    EDBID id;
    EDBCALLBACK kind;
    EDEVSTS (DevScannerSettings::*exchangeValue)(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    ExchangeCondition when;
    // While the database is in one of these states, the rule neither reads the setting from the
    // device nor sends it there.
    unsigned blockingStates = s_blockingAll;
    ExchangeTarget target = SELECTEDDEVICE;
    bool isStatusStored = false; // if true, GetStatus returns the result of exchangeValue

    static const ExchangeRule ms_rules[];
};

// clang-format off
#define DEV_ROW(a_id, a_kind, a_function, ...) \
    {DB_ID_##a_id, DB_CALLBACK_##a_kind, &DevScannerSettings::a_function, __VA_ARGS__}
#define DEV_MAGNIFICATION(a_id) \
    DEV_ROW(a_id, GETLONG, GetConfig, IDLE, s_blockingRead, ONLYFEEDER, true), \
    DEV_ROW(a_id, SETLONG, SetConfig, ONLINE, s_blockingAll, SELECTEDDEVICE, true)
#define DEV_METER(a_id, ...) \
    DEV_ROW(a_id, GETLONG, GetMeter, IDLE, s_blockingRead __VA_OPT__(,) __VA_ARGS__), \
    DEV_ROW(a_id, SETLONG, SetMeter, ONLINE)
#define DEV_INDEXING(a_id) \
    DEV_ROW(a_id, SETLONG, SetConfig, ONLINE, s_blockingAll, FEEDER), \
    DEV_ROW(a_id, GETLONG, GetConfig, IDLE, s_blockingCounterRead, FEEDER, true)
#define DEV_DIAGNOSTIC(a_id, ...) \
    DEV_ROW(a_id, SETLONG, RunDiagnostic, DIAGNOSTICS __VA_OPT__(,) __VA_ARGS__)
const DevScannerSettings::ExchangeRule DevScannerSettings::ExchangeRule::ms_rules[] = {
    DEV_DIAGNOSTIC(DIAGBACKGROUNDFRONT),
    DEV_DIAGNOSTIC(DIAGBACKGROUNDREAR),
    DEV_DIAGNOSTIC(DIAGELEVATOR),
    DEV_DIAGNOSTIC(DIAGCOOLINGFAN),
    DEV_DIAGNOSTIC(DIAGFEEDERCLUTCH),
    DEV_DIAGNOSTIC(DIAGFRONTLAMPS),
    DEV_DIAGNOSTIC(DIAGREARLAMPS, s_blockingAll, ONLYFEEDER),
    DEV_DIAGNOSTIC(DIAGREAREXIT, s_blockingAll, ONLYFEEDER),
    DEV_DIAGNOSTIC(DIAGTRANSPORTMOTOR),
    DEV_DIAGNOSTIC(DIAGTRAY, s_blockingAll, ONLYFEEDER),
    DEV_DIAGNOSTIC(DIAGFLATBED),
    DEV_ROW(ENERGYSTAR,             SETLONG, SendSettingToAllDevices, ONLINE, s_blockingWrite),
    DEV_ROW(POWEROFFTIMEOUT,        SETLONG, SendSettingToAllDevices, ONLINE, s_blockingWrite),
    DEV_ROW(POWEROFFTIMEOUTENABLED, SETLONG, SendSettingToAllDevices, ONLINE, s_blockingWrite),
    DEV_ROW(FEEDERLOADED,           GETLONG, GetFeederLoaded, ONLINE),
    DEV_MAGNIFICATION(MAGNIFICATIONFRONTX),
    DEV_MAGNIFICATION(MAGNIFICATIONFRONTY),
    DEV_MAGNIFICATION(MAGNIFICATIONREARX),
    DEV_MAGNIFICATION(MAGNIFICATIONREARY),
    DEV_ROW(TIMEDATE,    GETSTRING, GetConfig, IDLE, s_blockingRead),
    DEV_ROW(TIMEDATEUTC, GETSTRING, GetConfig, IDLE, s_blockingRead),
    DEV_METER(METERLAMPFRONT),
    DEV_METER(METERLAMPREAR, ONLYFEEDER),
    DEV_METER(METERPAGECOUNT),
    DEV_METER(METERPOWER),
    DEV_METER(METERTRANSPORT),
    DEV_METER(METERTRAY),
    DEV_METER(METERREAREXIT),
    DEV_ROW(METERFIRSTSCAN,      GETSTRING, GetMeter,        IDLE,   s_blockingRead),
    DEV_ROW(METERFIRSTSCAN,      SETSTRING, SetMeter,        ONLINE),
    DEV_ROW(SERIALNUMBER,        SETSTRING, SetSerialNumber, ONLINE, s_blockingAll | GetStateBits(DB_STATE_PROFILE), SELECTEDDEVICE, true),
    DEV_ROW(SERIALNUMBER,        GETSTRING, GetSerialNumber, IDLE,   s_blockingRead, SELECTEDDEVICE, true),
    DEV_ROW(IMAGEADDRESSSCANNER, GETSTRING, GetConfig,       IDLE,   s_blockingAddressRead, FEEDER, true),
    DEV_INDEXING(INDEXINGDOCUMENT),
    DEV_INDEXING(INDEXINGSHEET),
    DEV_ROW(DEVICEONLINE, SETLONG, ShowOrClearOfflineMessage, ALWAYS, 0),
    DEV_ROW(ECDO,         LOAD,    GetEcdo,         ALWAYS, 0),
    DEV_ROW(PAPERSOURCE,  SETLONG, SetConfig,       ONLINE, s_blockingWrite, SELECTEDDEVICE, true),
};
#undef DEV_ROW
#undef DEV_MAGNIFICATION
#undef DEV_METER
#undef DEV_INDEXING
#undef DEV_DIAGNOSTIC
// clang-format on

static EDBBIN GetCallbackBin(EDBID a_id)
{
    return a_id == DB_ID_ECDO ? DB_BIN_BITONAL_FRONT : DB_BIN_MACHINE;
}

// Registers a callback for each rule in ExchangeRule::ms_rules. The database ignores callbacks for
// settings that the model doesn't have.
void DevScannerSettings::RegisterSettingCallbacks()
{
    if (!m_callbacks.empty()) {
        return;
    }
    // Avoids a reallocation, because the database stores the addresses of the elements.
    m_callbacks.reserve(std::size(ExchangeRule::ms_rules));
    for (const ExchangeRule& row : ExchangeRule::ms_rules) {
        m_callbacks.emplace_back(*this, row);
        m_parts.database.RegisterCallback(row.kind, row.id, GetCallbackBin(row.id),
                                          &m_callbacks.back());
    }
}

DevScannerSettings::~DevScannerSettings()
{
    for (const SettingCallback& link : m_callbacks) {
        m_parts.database.RegisterCallback(link.row.kind, link.row.id, GetCallbackBin(link.row.id),
                                          nullptr);
    }
}

bool DevScannerSettings::CanReadOrSendSetting(const ExchangeRule& a_rule) const
{
    for (unsigned state = 0; state < DB_STATE_LAST; ++state) {
        if ((a_rule.blockingStates >> state & 1) != 0 &&
            CDatabase::TestDbState(static_cast<EDBSTATE>(state))) {
            return false;
        }
    }
    if (a_rule.when == ALWAYS) {
        return true;
    }
    if (a_rule.when == DIAGNOSTICS && !CDatabase::TestDbState(DB_STATE_DIAGNOSTICS)) {
        return false;
    }
    const bool isBusy = m_scan.IsScanning() ||
                        DbGetSetting(DB_ID_PREVIEWMODE).GetNumber() == DB_ID_PREVIEWMODE_ENUM_TRUE;
    return (a_rule.when == ONLINE || !isBusy) && m_parts.events.IsOnline();
}

void DevScannerSettings::ReadOrSendSetting(const ExchangeRule& a_rule, CDbDatum& a_setting)
{
    if (!CanReadOrSendSetting(a_rule)) {
        return;
    }
    const EDBID_FIRMWARE current = m_parts.database.GetFirmware();
    if (a_rule.target == ONLYFEEDER && current != DB_ID_FIRMWARE_ENUM_ADF) {
        return;
    }
    const EDEVSTS status = (this->*a_rule.exchangeValue)(
        &a_setting, a_rule.target == SELECTEDDEVICE ? current : DB_ID_FIRMWARE_ENUM_ADF);
    if (a_rule.isStatusStored) {
        m_status.store(status);
    }
}

static std::array<int, 2> GetCountersInDatabase()
{
    return {DbGetSetting(DB_ID_INDEXINGDOCUMENT).GetNumber(DbValueKind::STORED),
            DbGetSetting(DB_ID_INDEXINGSHEET).GetNumber(DbValueKind::STORED)};
}

void DevScannerSettings::ReadSheetCounters()
{
    if (DbIsPreviewModeOn()) {
        return; // the next scan doesn't continue from the counters of a preview
    }
    if (CDbIa* const rules = m_parts.database.GetDbIa()) {
        rules->RecordCurrentAddress();
    }
    m_countersAtFailure = GetCountersInDatabase();
    RetryReadSheetCounters();
}

void DevScannerSettings::RetryReadSheetCounters()
{
    if (DbIsPreviewModeOn() || m_countersAtFailure != GetCountersInDatabase()) {
        return;
    }
    bool isComplete = m_parts.events.IsOnline();
    // Calls a_read and returns its result. Sets isComplete to false if an error occurs.
    const auto read = [&](const auto& a_read) {
        m_status.store(DEV_STS_SUCCESS);
        const auto value = a_read();
        isComplete = isComplete && m_status == DEV_STS_SUCCESS;
        return value;
    };
    const std::string address =
        read([] { return DbGetSetting(DB_ID_IMAGEADDRESSSCANNER).GetString(); });
    const int document = read([] { return DbGetSetting(DB_ID_INDEXINGDOCUMENT).GetNumber(); });
    const int sheet = read([] { return DbGetSetting(DB_ID_INDEXINGSHEET).GetNumber(); });
    OS_LOG_DEBUG("DB_ID_IMAGEADDRESSSCANNER...%s", address.c_str());
    OS_LOG_DEBUG("DB_ID_INDEXINGDOCUMENT...%d", document);
    OS_LOG_DEBUG("DB_ID_INDEXINGSHEET...%d", sheet);
    m_countersAtFailure = isComplete ? std::nullopt : std::optional(GetCountersInDatabase());
}

EDEVSTS DevScannerSettings::GetConfig(CDbDatum* a_setting, EDBID_FIRMWARE a_device)
{
    return m_parts.device.GetConfig(a_device, a_setting->GetId());
}

EDEVSTS DevScannerSettings::SetConfig(CDbDatum* a_setting, EDBID_FIRMWARE a_device)
{
    return m_parts.device.SetConfig(a_device, a_setting->GetId());
}

// Sends each device its own value of the setting.
EDEVSTS DevScannerSettings::SendSettingToAllDevices(CDbDatum* a_setting, EDBID_FIRMWARE)
{
    EDEVSTS status = DEV_STS_SUCCESS;
    for (const EDBID_FIRMWARE part : {DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FIRMWARE_ENUM_FLATBED}) {
        if (part == DB_ID_FIRMWARE_ENUM_FLATBED && !m_parts.device.HasFlatbed()) {
            break;
        }
        const DbDeviceScope meant(m_parts.database, part);
        status = m_parts.device.SetConfig(part, a_setting->GetId());
    }
    return status;
}

EDEVSTS DevScannerSettings::GetMeter(CDbDatum* a_setting, EDBID_FIRMWARE a_device)
{
    return m_parts.device.GetMeter(a_device, a_setting->GetId());
}

EDEVSTS DevScannerSettings::SetMeter(CDbDatum* a_setting, EDBID_FIRMWARE a_device)
{
    return m_parts.device.SetMeter(a_device, a_setting->GetId());
}

EDEVSTS DevScannerSettings::GetSerialNumber(CDbDatum*, EDBID_FIRMWARE a_device)
{
    const EDEVSTS status = m_parts.device.GetSerialNumber(a_device);
    CDatabase& database = m_parts.database;
    const std::string number = database.Config().Exists("serialnumber")
                                   ? OsStrOrDefault(database.Config().GetString("serialnumber"))
                                   : "00000000";
    const DpFromScannerScope exchange;
    std::ignore = DbGetSetting(DB_ID_SERIALNUMBER).SetFromScanner(number); // failures are logged
    return status;
}

EDEVSTS DevScannerSettings::SetSerialNumber(CDbDatum*, EDBID_FIRMWARE a_device)
{
    return m_parts.device.SetSerialNumber(a_device);
}

EDEVSTS DevScannerSettings::GetFeederLoaded(CDbDatum* a_setting, EDBID_FIRMWARE)
{
    const DpFromScannerScope exchange;
    DbSetting(a_setting).SetFromScanner(m_scan.IsFeederLoaded(false));
    return DEV_STS_SUCCESS;
}

EDEVSTS DevScannerSettings::ShowOrClearOfflineMessage(CDbDatum* a_onlineSetting, EDBID_FIRMWARE)
{
    const bool isOnline =
        a_onlineSetting->GetCurrentLongNoCallback() == DB_ID_DEVICEONLINE_ENUM_TRUE;
    m_parts.messages.Show(DEV_DLG_SCANNING,
                          isOnline ? DEV_MSG_CLEARIFVISIBLE : DEV_MSG_DEVICEOFFLINE);
    return DEV_STS_SUCCESS;
}

// Starts a diagnostic test in the device. Does nothing for the value "cycle", which DevDiagnostics
// handles.
EDEVSTS DevScannerSettings::RunDiagnostic(CDbDatum* a_setting, EDBID_FIRMWARE a_device)
{
    const DbSetting test(a_setting);
    const int value = test.GetNumber(DbValueKind::STORED);
    const DbValueNames* const word = test.FindValueNames(value);
    const bool isCycling = word != nullptr && std::string_view(word->lexicon) == "cycle";
    return isCycling ? DEV_STS_SUCCESS
                     : m_parts.device.DiagnosticRun(a_device, a_setting->GetId(), value);
}

EDEVSTS DevScannerSettings::GetEcdo(CDbDatum*, EDBID_FIRMWARE)
{
    DevReadEcdoColorsFromDevices(m_parts);
    return DEV_STS_SUCCESS;
}

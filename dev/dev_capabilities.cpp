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

constexpr unsigned Bits(auto... a_states) { return ((1u << a_states) | ...); }

// Sets of database states. The value of a setting isn't exchanged with the device while one of the
// states in its set is active. All sets contain the state in which values from the device are being
// stored. s_write is for sending values to the device, and also contains the states in which a
// profile is loaded, or the settings window changes settings. The sets after it are for reading
// values from the device.
constexpr unsigned s_echo = Bits(DB_STATE_DEVICEEXCHANGE);
constexpr unsigned s_write = s_echo | Bits(DB_STATE_PROFILE, DB_STATE_UI);
constexpr unsigned s_read = s_echo | Bits(DB_STATE_DIAGNOSTICS, DB_STATE_UISET);
constexpr unsigned s_address = s_read | Bits(DB_STATE_UIREPORT);
constexpr unsigned s_indexing = s_address | Bits(DB_STATE_SETUP);

// When the value of a setting may be exchanged with the device.
enum When : unsigned char {
    ALWAYS,      // even if the scanner is offline
    ONLINE,      // if the scanner is online
    IDLE,        // if the scanner is online, and no scan or preview is running
    DIAGNOSTICS, // like IDLE, but only in diagnostic mode
};
// The device with which the value is exchanged.
enum Where : unsigned char {
    CURRENT,     // the device that is selected in the database
    FEEDER,      // the feeder, even if the flatbed is selected
    FEEDERSONLY, // the feeder; if the flatbed is selected, nothing is exchanged
};

} // namespace

// Specifies how and when the value of a setting is read from a device or sent to it.
struct DevCapabilities::Row {
    EDBID id;
    EDBCALLBACK kind;
    EDEVSTS (DevCapabilities::*act)(CDbDatum* a_datum, EDBID_FIRMWARE a_part);
    When when;
    unsigned notWhile = s_echo; // database states in which the value isn't exchanged
    Where where = CURRENT;
    bool isTold = false; // if true, GetStatus returns the result of the exchange

    static const Row ms_rows[];
};

// clang-format off
#define DEV_ROW(a_id, a_kind, a_function, ...) \
    {DB_ID_##a_id, DB_CALLBACK_##a_kind, &DevCapabilities::a_function, __VA_ARGS__}
#define DEV_MAGNIFICATION(a_id) \
    DEV_ROW(a_id, GETLONG, GetConfig, IDLE, s_read, FEEDERSONLY, true), \
    DEV_ROW(a_id, SETLONG, SetConfig, ONLINE, s_echo, CURRENT, true)
#define DEV_METER(a_id, ...) \
    DEV_ROW(a_id, GETLONG, GetMeter, IDLE, s_read __VA_OPT__(,) __VA_ARGS__), \
    DEV_ROW(a_id, SETLONG, SetMeter, ONLINE)
#define DEV_INDEXING(a_id) \
    DEV_ROW(a_id, SETLONG, SetConfig, ONLINE, s_echo | Bits(DB_STATE_UI)), \
    DEV_ROW(a_id, GETLONG, GetConfig, IDLE, s_indexing, FEEDER, true)
#define DEV_DIAGNOSTIC(a_id, ...) \
    DEV_ROW(a_id, SETLONG, RunDiagnostic, DIAGNOSTICS __VA_OPT__(,) __VA_ARGS__)
const DevCapabilities::Row DevCapabilities::Row::ms_rows[] = {
    DEV_DIAGNOSTIC(DIAGBACKGROUNDFRONT),
    DEV_DIAGNOSTIC(DIAGBACKGROUNDREAR),
    DEV_DIAGNOSTIC(DIAGELEVATOR),
    DEV_DIAGNOSTIC(DIAGCOOLINGFAN),
    DEV_DIAGNOSTIC(DIAGFEEDERCLUTCH),
    DEV_DIAGNOSTIC(DIAGFRONTLAMPS),
    DEV_DIAGNOSTIC(DIAGREARLAMPS, s_echo, FEEDERSONLY),
    DEV_DIAGNOSTIC(DIAGREAREXIT, s_echo, FEEDERSONLY),
    DEV_DIAGNOSTIC(DIAGTRANSPORTMOTOR),
    DEV_DIAGNOSTIC(DIAGTRAY, s_echo, FEEDERSONLY),
    DEV_DIAGNOSTIC(DIAGFLATBED),
    DEV_ROW(ENERGYSTAR,             SETLONG, SetConfigOfBoth, ONLINE, s_write),
    DEV_ROW(POWEROFFTIMEOUT,        SETLONG, SetConfigOfBoth, ONLINE, s_write),
    DEV_ROW(POWEROFFTIMEOUTENABLED, SETLONG, SetConfigOfBoth, ONLINE, s_write),
    DEV_ROW(FEEDERLOADED,           GETLONG, GetFeederLoaded, ONLINE),
    DEV_MAGNIFICATION(MAGNIFICATIONFRONTX),
    DEV_MAGNIFICATION(MAGNIFICATIONFRONTY),
    DEV_MAGNIFICATION(MAGNIFICATIONREARX),
    DEV_MAGNIFICATION(MAGNIFICATIONREARY),
    DEV_ROW(TIMEDATE,    GETSTRING, GetConfig, IDLE, s_read),
    DEV_ROW(TIMEDATEUTC, GETSTRING, GetConfig, IDLE, s_read),
    DEV_METER(METERLAMPFRONT),
    DEV_METER(METERLAMPREAR, FEEDERSONLY),
    DEV_METER(METERPAGECOUNT),
    DEV_METER(METERPOWER),
    DEV_METER(METERTRANSPORT),
    DEV_METER(METERTRAY),
    DEV_METER(METERREAREXIT),
    DEV_ROW(METERFIRSTSCAN,      GETSTRING, GetMeter,        IDLE,   s_read),
    DEV_ROW(METERFIRSTSCAN,      SETSTRING, SetMeter,        ONLINE),
    DEV_ROW(SERIALNUMBER,        SETSTRING, SetSerialNumber, ONLINE, s_echo | Bits(DB_STATE_PROFILE), CURRENT, true),
    DEV_ROW(SERIALNUMBER,        GETSTRING, GetSerialNumber, IDLE,   s_read, CURRENT, true),
    DEV_ROW(IMAGEADDRESSSCANNER, GETSTRING, GetConfig,       IDLE,   s_address, FEEDER, true),
    DEV_INDEXING(INDEXINGDOCUMENT),
    DEV_INDEXING(INDEXINGSHEET),
    DEV_ROW(DEVICEONLINE, SETLONG, SetDeviceOnline, ALWAYS, 0),
    DEV_ROW(ECDO,         LOAD,    GetEcdo,         ALWAYS, 0),
    DEV_ROW(PAPERSOURCE,  SETLONG, SetConfig,       ONLINE, s_write, CURRENT, true),
};
#undef DEV_ROW
#undef DEV_MAGNIFICATION
#undef DEV_METER
#undef DEV_INDEXING
#undef DEV_DIAGNOSTIC
// clang-format on

static EDBBIN BinOf(EDBID a_id)
{
    return a_id == DB_ID_ECDO ? DB_BIN_BITONAL_FRONT : DB_BIN_MACHINE;
}

// Registers a callback for each row of the table. The database ignores callbacks for settings that
// the model doesn't have.
void DevCapabilities::Register()
{
    if (!m_links.empty()) {
        return;
    }
    // Avoids a reallocation, because the database stores the addresses of the elements.
    m_links.reserve(std::size(Row::ms_rows));
    for (const Row& row : Row::ms_rows) {
        m_links.emplace_back(*this, row);
        m_parts.database.RegisterCallback(row.kind, row.id, BinOf(row.id), &m_links.back());
    }
}

DevCapabilities::~DevCapabilities()
{
    for (const Link& link : m_links) {
        m_parts.database.RegisterCallback(link.row.kind, link.row.id, BinOf(link.row.id), nullptr);
    }
}

bool DevCapabilities::IsAllowed(const Row& a_row) const
{
    for (unsigned state = 0; state < DB_STATE_LAST; ++state) {
        if ((a_row.notWhile >> state & 1) != 0 &&
            CDatabase::TestDbState(static_cast<EDBSTATE>(state))) {
            return false;
        }
    }
    if (a_row.when == ALWAYS) {
        return true;
    }
    if (a_row.when == DIAGNOSTICS && !CDatabase::TestDbState(DB_STATE_DIAGNOSTICS)) {
        return false;
    }
    const bool isBusy =
        m_scan.IsScanning() || DbAt(DB_ID_PREVIEWMODE).Number() == DB_ID_PREVIEWMODE_ENUM_TRUE;
    return (a_row.when == ONLINE || !isBusy) && m_parts.events.IsOnline();
}

void DevCapabilities::Exchange(const Row& a_row, CDbDatum& a_datum)
{
    if (!IsAllowed(a_row)) {
        return;
    }
    const EDBID_FIRMWARE current = m_parts.database.GetFirmware();
    if (a_row.where == FEEDERSONLY && current != DB_ID_FIRMWARE_ENUM_ADF) {
        return;
    }
    const EDEVSTS status =
        (this->*a_row.act)(&a_datum, a_row.where == CURRENT ? current : DB_ID_FIRMWARE_ENUM_ADF);
    if (a_row.isTold) {
        m_status.store(status);
    }
}

static std::array<int, 2> Counters()
{
    return {DbAt(DB_ID_INDEXINGDOCUMENT).Number(DbOf::KEPT),
            DbAt(DB_ID_INDEXINGSHEET).Number(DbOf::KEPT)};
}

void DevCapabilities::ReadCounters()
{
    if (DbIsPreview()) {
        return; // the next scan doesn't continue from the counters of a preview
    }
    if (CDbIa* const rules = m_parts.database.GetDbIa()) {
        rules->ExpectAddress();
    }
    m_missing = Counters();
    ReadMissingCounters();
}

void DevCapabilities::ReadMissingCounters()
{
    if (DbIsPreview() || m_missing != Counters()) {
        return;
    }
    bool isTold = m_parts.events.IsOnline();
    // Reads one of the settings below, which queries the scanner. If this fails, isTold becomes
    // false.
    const auto read = [&](const auto& a_read) {
        m_status.store(DEV_STS_SUCCESS);
        const auto value = a_read();
        isTold = isTold && m_status == DEV_STS_SUCCESS;
        return value;
    };
    const std::string address = read([] { return DbAt(DB_ID_IMAGEADDRESSSCANNER).Text(); });
    const int document = read([] { return DbAt(DB_ID_INDEXINGDOCUMENT).Number(); });
    const int sheet = read([] { return DbAt(DB_ID_INDEXINGSHEET).Number(); });
    OS_LOG_DEBUG("DB_ID_IMAGEADDRESSSCANNER...%s", address.c_str());
    OS_LOG_DEBUG("DB_ID_INDEXINGDOCUMENT...%d", document);
    OS_LOG_DEBUG("DB_ID_INDEXINGSHEET...%d", sheet);
    m_missing = isTold ? std::nullopt : std::optional(Counters());
}

EDEVSTS DevCapabilities::GetConfig(CDbDatum* a_datum, EDBID_FIRMWARE a_part)
{
    return m_parts.device.GetConfig(a_part, a_datum->GetId());
}

EDEVSTS DevCapabilities::SetConfig(CDbDatum* a_datum, EDBID_FIRMWARE a_part)
{
    return m_parts.device.SetConfig(a_part, a_datum->GetId());
}

// Sends each device its own value of the setting.
EDEVSTS DevCapabilities::SetConfigOfBoth(CDbDatum* a_datum, EDBID_FIRMWARE)
{
    EDEVSTS status = DEV_STS_SUCCESS;
    for (const EDBID_FIRMWARE part : {DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FIRMWARE_ENUM_FLATBED}) {
        if (part == DB_ID_FIRMWARE_ENUM_FLATBED && !m_parts.device.HasFlatbed()) {
            break;
        }
        const DbForPart meant(m_parts.database, part);
        status = m_parts.device.SetConfig(part, a_datum->GetId());
    }
    return status;
}

EDEVSTS DevCapabilities::GetMeter(CDbDatum* a_datum, EDBID_FIRMWARE a_part)
{
    return m_parts.device.GetMeter(a_part, a_datum->GetId());
}

EDEVSTS DevCapabilities::SetMeter(CDbDatum* a_datum, EDBID_FIRMWARE a_part)
{
    return m_parts.device.SetMeter(a_part, a_datum->GetId());
}

EDEVSTS DevCapabilities::GetSerialNumber(CDbDatum*, EDBID_FIRMWARE a_part)
{
    const EDEVSTS status = m_parts.device.GetSerialNumber(a_part);
    CDatabase& database = m_parts.database;
    const std::string number = database.Config().Exists("serialnumber")
                                   ? OsStrOr(database.Config().GetString("serialnumber"))
                                   : "00000000";
    const DpFromScanner exchange;
    std::ignore = DbAt(DB_ID_SERIALNUMBER).Force(number); // failures are logged
    return status;
}

EDEVSTS DevCapabilities::SetSerialNumber(CDbDatum*, EDBID_FIRMWARE a_part)
{
    return m_parts.device.SetSerialNumber(a_part);
}

EDEVSTS DevCapabilities::GetFeederLoaded(CDbDatum* a_datum, EDBID_FIRMWARE)
{
    const DpFromScanner exchange;
    DbSetting(a_datum).Force(m_scan.IsFeederLoaded(false));
    return DEV_STS_SUCCESS;
}

EDEVSTS DevCapabilities::SetDeviceOnline(CDbDatum* a_datum, EDBID_FIRMWARE)
{
    const bool isOnline = a_datum->GetCurrentLongNoCallback() == DB_ID_DEVICEONLINE_ENUM_TRUE;
    m_parts.messages.Show(DEV_DLG_SCANNING,
                          isOnline ? DEV_MSG_CLEARIFVISIBLE : DEV_MSG_DEVICEOFFLINE);
    return DEV_STS_SUCCESS;
}

// Starts a diagnostic test in the device. Does nothing for the value "cycle", because the thread of
// DevDiagnostics repeats such tests by itself.
EDEVSTS DevCapabilities::RunDiagnostic(CDbDatum* a_datum, EDBID_FIRMWARE a_part)
{
    const DbSetting test(a_datum);
    const int value = test.Number(DbOf::KEPT);
    const DbLookupEnum* const word = test.Word(value);
    const bool isCycling = word != nullptr && std::string_view(word->lexicon) == "cycle";
    return isCycling ? DEV_STS_SUCCESS
                     : m_parts.device.DiagnosticRun(a_part, a_datum->GetId(), value);
}

EDEVSTS DevCapabilities::GetEcdo(CDbDatum*, EDBID_FIRMWARE)
{
    DevLoadEcdo(m_parts);
    return DEV_STS_SUCCESS;
}

// CDatabase: writes all settings to a file, to diagnose faults.

#include "db/core/db_cdatabase.h"
#include "db/model/db_dumptext.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbrange.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

// Returns the name of an access. People search dumps for these names, so they must not change.
static const char* AccessWord(EDBACCESS a_access)
{
    static constexpr const char* s_words[] = {
        "unknown",           "disabled",        "hidden",         "readonly", "readwrite",
        "readwritedisabled", "readwritehidden", "readonlyhidden", "enabled"};
    return s_words[static_cast<size_t>(a_access) < std::size(s_words) ? a_access : 0];
}

static const char* DeviceWord(EDBDEVICEDATA a_device)
{
    switch (a_device) {
    case DB_DEVICEDATA_FWADF:
        return "fwadf";
    case DB_DEVICEDATA_FWFLATBED:
        return "fwflatbed";
    case DB_DEVICEDATA_FWADFFLATBED:
        return "fwadfflatbed";
    case DB_DEVICEDATA_MIREL:
        return "mirel";
    case DB_DEVICEDATA_FWADFFLATBEDMIREL:
        return "fwadfflatbedmirel";
    default:
        return "unknown";
    }
}

static std::string Marks(const CDbDatum& a_datum)
{
    static constexpr struct {
        EDBNOTIFY kind;
        const char* name;
    } s_kinds[] = {
        {DB_NOTIFY_VALUE, "DB_NOTIFY_VALUE"},           {DB_NOTIFY_ACCESS, "DB_NOTIFY_ACCESS"},
        {DB_NOTIFY_CONSTRAINT, "DB_NOTIFY_CONSTRAINT"}, {DB_NOTIFY_PROFILES, "DB_NOTIFY_PROFILES"},
        {DB_NOTIFY_SIDES, "DB_NOTIFY_SIDES"},           {DB_NOTIFY_IMAGES, "DB_NOTIFY_IMAGES"},
    };
    std::string marks;
    for (const auto& [kind, name] : s_kinds) {
        if (g_dbTable.notify.Get(kind, 0, a_datum.GetBin(), a_datum.GetId()) == &a_datum) {
            marks.append(marks.empty() ? "" : ",").append(name);
        }
    }
    return marks;
}

static void DumpList(std::string* a_text, int a_count, auto a_item)
{
    DbDumpLine(a_text, "\t%d\r\n", a_count);
    for (int i = 0; i < a_count; ++i) {
        DbDumpLine(a_text, "\t  %d\r\n", a_item(i));
    }
}

static void DumpDatum(std::string* a_text, CDbDatum& a_datum)
{
    const std::string marks = Marks(a_datum);
    if (!a_datum.IsSupported()) {
        DbDumpLine(a_text, "%4d %-32s undefined (%s)\r\n", a_datum.GetId(), a_datum.GetName(),
                   marks.c_str());
        return;
    }
    const char* const access = AccessWord(a_datum.GetAccess());
    const char* const type = a_datum.GetDataType() == DB_DATATYPE_LONG ? "long" : "string";
    const char* const device = DeviceWord(a_datum.GetDeviceData());
    switch (a_datum.GetContainerType()) {
    case DB_CONTAINERTYPE_RANGE: {
        const auto& range = static_cast<const CDbRange&>(a_datum);
        const DbLimits& now = range.GetLimits();
        const DbLimits& defaults = range.GetDefaultLimits();
        DbDumpLine(a_text, "%4d %-32s range(%s,%s,%s): %d %d %d %d, %d %d %d %d (%s)\r\n",
                   a_datum.GetId(), a_datum.GetName(), access, type, device,
                   a_datum.GetCurrentLong(), now.min, now.max, now.step, range.GetDefaultLong(),
                   defaults.min, defaults.max, defaults.step, marks.c_str());
        break;
    }
    case DB_CONTAINERTYPE_ENUM: {
        const auto& list = static_cast<const CDbEnum&>(a_datum);
        DbDumpLine(a_text, "%4d %-32s enum(%s,%s,%s): %d %d (%s)\r\n", a_datum.GetId(),
                   a_datum.GetName(), access, type, device, a_datum.GetCurrentLong(),
                   a_datum.GetDefaultLong(), marks.c_str());
        DumpList(a_text, list.GetCurrentItemCount(), [&](int i) { return list.GetCurrentItem(i); });
        DumpList(a_text, list.GetDefaultItemCount(), [&](int i) { return list.GetDefaultItem(i); });
        break;
    }
    case DB_CONTAINERTYPE_STRING:
        DbDumpLine(a_text, "%4d %-32s string(%s,%s,%s): %zu <%s> <%s> (%s)\r\n", a_datum.GetId(),
                   a_datum.GetName(), access, type, device, a_datum.GetSizetMaxString(),
                   a_datum.GetCurrentString(), a_datum.GetDefaultString(), marks.c_str());
        break;
    }
}

void CDatabase::Dump(const char* a_name)
{
    static constexpr const char* s_bins[] = {"DB_BIN_MACHINE", "DB_BIN_BITONAL_FRONT",
                                             "DB_BIN_BITONAL_REAR", "DB_BIN_COLOR_FRONT",
                                             "DB_BIN_COLOR_REAR"};
    OS_LOG_DEBUG(">>> CDatabase::Dump(%s)", OsStrOr(a_name));
    std::string text;
    {
        const OsGuard guard(g_dbLock);
        for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin) {
            DbDumpLine(&text, "\r\n%s\r\n", s_bins[bin - DB_BIN_MACHINE]);
            for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
                if (CDbDatum* const datum = g_dbTable.Get(0, id, bin)) {
                    DumpDatum(&text, *datum);
                }
            }
        }
    }
    DbDumpWrite(OsStrOr(a_name, "TavDbFixed.txt"), text);
}

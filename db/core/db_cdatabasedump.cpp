// CDatabase: writes all settings to a file, to diagnose faults.

#include "db/core/db_cdatabase.h"
#include "db/model/db_dumptext.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbrange.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"

// Returns the name of an access. People search dumps for these names, so they must not change.
static const char* GetAccessName(EDBACCESS a_access)
{
    static constexpr const char* s_words[] = {
        "unknown",           "disabled",        "hidden",         "readonly", "readwrite",
        "readwritedisabled", "readwritehidden", "readonlyhidden", "enabled"};
    return s_words[static_cast<size_t>(a_access) < std::size(s_words) ? a_access : 0];
}

static const char* GetDeviceName(EDBDEVICEDATA a_devices)
{
    switch (a_devices) {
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

static std::string GetChangeMarkNames(const CDbDatum& a_setting)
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
        if (g_dbSettingTable.notify.Get(kind, 0, a_setting.GetBin(), a_setting.GetId()) ==
            &a_setting) {
            marks.append(marks.empty() ? "" : ",").append(name);
        }
    }
    return marks;
}

static void AppendValueList(std::string* a_text, int a_count, auto a_getItem)
{
    DbAppendFormattedLine(a_text, "\t%d\r\n", a_count);
    for (int i = 0; i < a_count; ++i) {
        DbAppendFormattedLine(a_text, "\t  %d\r\n", a_getItem(i));
    }
}

static void AppendSetting(std::string* a_text, CDbDatum& a_setting)
{
    const std::string marks = GetChangeMarkNames(a_setting);
    if (!a_setting.IsSupported()) {
        DbAppendFormattedLine(a_text, "%4d %-32s undefined (%s)\r\n", a_setting.GetId(),
                              a_setting.GetName(), marks.c_str());
        return;
    }
    const char* const access = GetAccessName(a_setting.GetAccess());
    const char* const type = a_setting.GetDataType() == DB_DATATYPE_LONG ? "long" : "string";
    const char* const device = GetDeviceName(a_setting.GetDeviceData());
    switch (a_setting.GetContainerType()) {
    case DB_CONTAINERTYPE_RANGE: {
        const auto& range = static_cast<const CDbRange&>(a_setting);
        const DbLimits& now = range.GetLimits();
        const DbLimits& defaults = range.GetDefaultLimits();
        DbAppendFormattedLine(
            a_text, "%4d %-32s range(%s,%s,%s): %d %d %d %d, %d %d %d %d (%s)\r\n",
            a_setting.GetId(), a_setting.GetName(), access, type, device,
            a_setting.GetCurrentLong(), now.min, now.max, now.step, range.GetDefaultLong(),
            defaults.min, defaults.max, defaults.step, marks.c_str());
        break;
    }
    case DB_CONTAINERTYPE_ENUM: {
        const auto& list = static_cast<const CDbEnum&>(a_setting);
        DbAppendFormattedLine(a_text, "%4d %-32s enum(%s,%s,%s): %d %d (%s)\r\n", a_setting.GetId(),
                              a_setting.GetName(), access, type, device, a_setting.GetCurrentLong(),
                              a_setting.GetDefaultLong(), marks.c_str());
        AppendValueList(a_text, list.GetCurrentItemCount(),
                        [&](int i) { return list.GetCurrentItem(i); });
        AppendValueList(a_text, list.GetDefaultItemCount(),
                        [&](int i) { return list.GetDefaultItem(i); });
        break;
    }
    case DB_CONTAINERTYPE_STRING:
        DbAppendFormattedLine(a_text, "%4d %-32s string(%s,%s,%s): %zu <%s> <%s> (%s)\r\n",
                              a_setting.GetId(), a_setting.GetName(), access, type, device,
                              a_setting.GetSizetMaxString(), a_setting.GetCurrentString(),
                              a_setting.GetDefaultString(), marks.c_str());
        break;
    }
}

void CDatabase::Dump(const char* a_fileName)
{
    static constexpr const char* s_bins[] = {"DB_BIN_MACHINE", "DB_BIN_BITONAL_FRONT",
                                             "DB_BIN_BITONAL_REAR", "DB_BIN_COLOR_FRONT",
                                             "DB_BIN_COLOR_REAR"};
    OS_LOG_DEBUG(">>> CDatabase::Dump(%s)", OsStrOrDefault(a_fileName));
    std::string text;
    {
        const OsGuard guard(g_dbLock);
        for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin) {
            DbAppendFormattedLine(&text, "\r\n%s\r\n", s_bins[bin - DB_BIN_MACHINE]);
            for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
                if (CDbDatum* const datum = g_dbSettingTable.Get(0, id, bin)) {
                    AppendSetting(&text, *datum);
                }
            }
        }
    }
    DbWriteDumpFile(OsStrOrDefault(a_fileName, "TavDbFixed.txt"), text);
}

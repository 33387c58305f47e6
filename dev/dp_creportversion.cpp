// Stores the versions that a device reports.

#include <cstdio>
#include <cstring>
#include <string>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cdbversion.h"
#include "dev/dp_cdispatch.h"

using Setter = void (CDbVersion::*)(const char*);

// Stores a version, such as the firmware version, for the feeder or the flatbed.
template <Setter t_feeder, Setter t_flatbed>
static bool StoreVersion(CDispatch& a_reply, const DpElementHandler&, const char* a_content)
{
    const bool isFlatbed = a_reply.database.GetFirmware() == DB_ID_FIRMWARE_ENUM_FLATBED;
    (a_reply.database.GetDbVersion()->*(isFlatbed ? t_flatbed : t_feeder))(a_content);
    return true;
}

// Formats a version number. 3020000 becomes "3.2", and 6010203 becomes "6.1.2.3".
static std::string FormatVersion(int a_number)
{
    const int last = a_number % 100;
    const int third = a_number % 10'000 / 100;
    char text[64];
    int length =
        snprintf(text, sizeof text, "%d.%d", a_number / 1'000'000, a_number % 1'000'000 / 10'000);
    if (last != 0 || third != 0) {
        length += snprintf(text + length, sizeof text - length, ".%d", third);
    }
    if (last != 0) {
        snprintf(text + length, sizeof text - length, ".%d", last);
    }
    return text;
}

static bool StoreVersionNumber(CDispatch& a_reply, const DpElementHandler& a_row,
                               const char* a_content)
{
    const std::string text = std::strchr(a_content, '.') != nullptr
                                 ? a_content
                                 : FormatVersion(DpParseNumber(a_content));
    return StoreVersion<&CDbVersion::SetVersionNumberAdf, &CDbVersion::SetVersionNumberFlatbed>(
               a_reply, a_row, text.c_str()) &&
           StoreVersion<&CDbVersion::SetVersionFirmwareAdf, &CDbVersion::SetVersionFirmwareFlatbed>(
               a_reply, a_row, text.c_str());
}

// clang-format off
#define DP_STORE(a_name) StoreVersion<&CDbVersion::SetVersion##a_name##Adf, &CDbVersion::SetVersion##a_name##Flatbed>
static constexpr DpElementHandler s_version[] = {
    {"versionnumber", StoreVersionNumber},
    {"versiontext",   DP_STORE(Text)},
};
static constexpr DpElementHandler s_versionUser[] = {
    {"versiontesselin",    DP_STORE(Tesselin)},
    {"versionfirmware",    DP_STORE(Firmware)},
    {"versionfirmwaretcm", DP_STORE(FirmwareTcm)},
    {"versionmirel",       DP_STORE(Mirel)},
    {"versiondevice",      DP_STORE(Device)},
    {"versionui",          StoreVersion<&CDbVersion::SetVersionUi, &CDbVersion::SetVersionUi>},
};
// clang-format on
constinit const std::span<const DpElementHandler> g_dpVersion = s_version;
constinit const std::span<const DpElementHandler> g_dpVersionUser = s_versionUser;

// CDatabase: relations between the sides, and between the image types.

#include <algorithm>
#include <array>
#include <climits>
#include <cstdint>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"

// ---- Linked settings

static DbSetting FindPartnerSetting(const DbSetting& a_setting, EDBBIN (*a_getPartner)(EDBBIN))
{
    const DbSetting other = DbGetSetting(a_setting->GetId(), a_getPartner(a_setting->GetBin()));
    return other == a_setting ? DbSetting() : other;
}

DbSetting CDatabase::GetLinkedSide(const DbSetting& a_setting)
{
    const OsGuard guard(g_dbLock);
    const int differ = DbGetSetting(DB_ID_SIDESDIFFERENT).GetNumber();
    const EDBID id = a_setting->GetId();
    const bool isUi = TestDbState(DB_STATE_UI);
    const bool isOfOneSide =
        (id == DB_ID_CAMERAENABLE || (isUi && id == DB_ID_BARCODETYPE)) &&
        DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber() > DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;
    const bool isAlone = !a_setting || differ == DB_ID_SIDESDIFFERENT_ENUM_TRUE ||
                         (isUi && differ == 0) || isOfOneSide;
    return isAlone ? DbSetting() : FindPartnerSetting(a_setting, DbGetCameraOnOtherSide);
}

DbSetting CDatabase::GetLinkedImage(const DbSetting& a_setting)
{
    const OsGuard guard(g_dbLock);
    return !a_setting || DbGetSetting(DB_ID_IMAGESDIFFERENT).GetNumber() !=
                             DB_ID_IMAGESDIFFERENT_ENUM_FALSE
               ? DbSetting()
               : FindPartnerSetting(a_setting, DbGetCameraForOtherImageType);
}

// ---- Effects of the cameras that are on

// Returns true if both cameras of a side are on in the same window. Only checks window 0 and the
// current window.
static bool AreBothCamerasOfSideOn(EDBBIN a_bin)
{
    return std::ranges::any_of(
        std::array{0, DbGetMachineValue(DB_ID_WINDOW)}, [a_bin](int a_window) {
            return DbIsCameraOn(a_window, a_bin) &&
                   DbIsCameraOn(a_window, DbGetCameraForOtherImageType(a_bin));
        });
}

void CDatabase::FixImagesDifferent(bool a_isCopySkipped)
{
    const OsGuard guard(g_dbLock);
    const DbSetting differ = DbGetSetting(DB_ID_IMAGESDIFFERENT);
    if (!differ) {
        return;
    }
    // Bitonal and color images need their own settings if a side delivers both, or if the scanner
    // selects one of them for each page.
    bool isNeeded = DbGetSetting(DB_ID_TOGGLEPATCH).GetNumber() > DB_ID_TOGGLEPATCH_ENUM_NONE;
    for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR}) {
        const EDBBIN color = DbGetCameraForOtherImageType(bin);
        isNeeded = isNeeded || DbIsColorDetectionOn(bin) || DbIsColorDetectionOn(color) ||
                   AreBothCamerasOfSideOn(bin);
    }
    if (!isNeeded && !a_isCopySkipped &&
        differ->GetCurrentLong() == DB_ID_IMAGESDIFFERENT_ENUM_TRUE) {
        m_mustCopyImageSettings = true;
    }
    // Both values are always valid, so SetIfSupported doesn't hide an error.
    differ.SetIfSupported(isNeeded ? DB_ID_IMAGESDIFFERENT_ENUM_TRUE
                                   : DB_ID_IMAGESDIFFERENT_ENUM_FALSE);
}

// A model can't fill edges if its list "edgefill" contains only "none".
EDBACCESS CDatabase::FixAccessEdgeFill(CDbDatum* a_setting)
{
    if (a_setting == nullptr) {
        return DB_ACCESS_UNDEFINED;
    }
    const OsGuard guard(g_dbLock);
    if (Config().EnumGetFirst("edgefill") == nullptr) {
        return a_setting->GetAccess();
    }
    auto* const fill =
        static_cast<CDbEnum*>(CDbDatum::DbDatumFind(0, DB_ID_IMAGEEDGEFILL, a_setting->GetBin()));
    if (fill == nullptr) {
        return DB_ACCESS_UNDEFINED;
    }
    bool isFillable = fill->IsSupported();
    if (isFillable && a_setting->GetId() == DB_ID_IMAGEEDGEBOTTOM) {
        FixDefaultEnumFromDbConfig(*fill, DB_CONFIGTARGET_COMMON);
        isFillable = fill->DefaultList() != std::vector<int>{DB_ID_IMAGEEDGEFILL_ENUM_NONE};
    }
    if (!isFillable) {
        fill->SetAccess(DB_ACCESS_UNDEFINED);
        a_setting->SetAccess(DB_ACCESS_UNDEFINED);
    }
    return a_setting->GetAccess();
}

int CDatabase::GetOutputImageCountGivenPageCount(int a_sheetCount)
{
    if (a_sheetCount < 1) {
        return 0;
    }
    const OsGuard guard(g_dbLock);
    if (a_sheetCount == 1 && Config().EnumGetFirst("imagemerge") != nullptr &&
        DbGetSetting(DB_ID_IMAGEMERGE).GetNumber() > DB_ID_IMAGEMERGE_ENUM_NONE) {
        return 1;
    }
    if (Config().Exists("sheetcount")) {
        return 0; // the scanner counts the sheets itself
    }
    int64_t images = 0;
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        int windows = 0;
        for (int window = 0; window < g_dbSettingTable.windowCount; ++window) {
            windows += DbIsCameraOnAndInPaperSource(window, bin);
        }
        // If colors are dropped, the scanner can also deliver a second image with all colors.
        const DbSetting second = DbGetSetting(DB_ID_ECDOINCLUDENONDROPPED, bin);
        const bool isSecond = second && second->GetAccess() != DB_ACCESS_READWRITEHIDDEN &&
                              DbGetSetting(DB_ID_ECDOINCLUDENONDROPPED, bin, 0).GetNumber() ==
                                  DB_ID_ECDOINCLUDENONDROPPED_ENUM_TRUE;
        images += isSecond ? 2 * windows : windows;
    }
    return static_cast<int>(std::min(images * a_sheetCount, int64_t{INT_MAX}));
}

// What front and rear, bitonal and color images share.

#include "db/core/db_cdatabase.h"
#include "db/core/db_values.h"
#include "os/base/os_coslog.h"

// ---- Partners

// Of a camera; the search's and the machine's bins have no other side.
static EDBBIN Turn(EDBBIN a_bin, const EDBBIN (&a_bins)[4])
{
    if (DbIsCameraBin(a_bin)) {
        return a_bins[a_bin - DB_BIN_BITONAL_FRONT];
    }
    if (a_bin != DB_BIN_SEARCH && a_bin != DB_BIN_MACHINE) {
        OS_LOG_ERROR("Unrecognized bin...%d", a_bin);
    }
    return a_bin;
}

EDBBIN CDatabase::GetBinOtherSide(EDBBIN a_bin)
{
    return Turn(a_bin,
                {DB_BIN_BITONAL_REAR, DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_REAR, DB_BIN_COLOR_FRONT});
}

EDBBIN CDatabase::GetBinSameSide(EDBBIN a_bin)
{
    return Turn(a_bin,
                {DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR, DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR});
}

EDBBIN CDatabase::GetBinOppositeImageSide(EDBBIN a_bin)
{
    return Turn(a_bin,
                {DB_BIN_COLOR_REAR, DB_BIN_COLOR_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_BITONAL_FRONT});
}

static bool IsDatum(const CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        OS_LOG_ERROR("Bad a_hdbdatum...");
    }
    return a_datum != nullptr;
}

CDbDatum* CDatabase::GetDatumOtherSide(CDbDatum* a_datum)
{
    return IsDatum(a_datum) ? FindInBin(GetBinOtherSide(a_datum->GetBin()), a_datum->GetId())
                            : nullptr;
}

CDbDatum* CDatabase::GetDatumSameSide(CDbDatum* a_datum)
{
    return IsDatum(a_datum) ? FindInBin(GetBinSameSide(a_datum->GetBin()), a_datum->GetId())
                            : nullptr;
}

bool CDatabase::IsCurrentOtherSideMatch(CDbDatum* a_datum)
{
    return IsValueMatch(a_datum, GetDatumOtherSide(a_datum));
}

bool CDatabase::IsCurrentOtherStreamMatch(CDbDatum* a_datum)
{
    return IsValueMatch(a_datum, GetDatumSameSide(a_datum));
}

// In the settings window a sheet that has one side has no camera and no barcodes on the other.
CDbDatum* CDatabase::GetLinkedSide(CDbDatum* a_datum)
{
    if (!IsDatum(a_datum)) {
        return nullptr;
    }
    const OsGuard guard(g_dbLock);
    const int differ = DbValue(DB_ID_SIDESDIFFERENT);
    const bool isOfOneSide =
        (a_datum->GetId() == DB_ID_CAMERAENABLE || a_datum->GetId() == DB_ID_BARCODETYPE) &&
        DbValue(DB_ID_INPUTDOCUMENT) > DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;
    if (differ == DB_ID_SIDESDIFFERENT_ENUM_TRUE ||
        (TestDbState(DB_STATE_UI) && (differ == 0 || isOfOneSide))) {
        return nullptr;
    }
    CDbDatum* const other = GetDatumOtherSide(a_datum);
    return other == a_datum ? nullptr : other;
}

CDbDatum* CDatabase::GetLinkedImage(CDbDatum* a_datum)
{
    if (!IsDatum(a_datum)) {
        return nullptr;
    }
    const OsGuard guard(g_dbLock);
    if (DbValue(DB_ID_IMAGESDIFFERENT) != DB_ID_IMAGESDIFFERENT_ENUM_FALSE) {
        return nullptr;
    }
    CDbDatum* const other = GetDatumSameSide(a_datum);
    return other == a_datum ? nullptr : other;
}

// ---- What follows from the cameras that are on

// Images need settings of their own as soon as a side brings two of them, or may.
EDBSTS CDatabase::FixImagesDifferent(bool a_isWithoutCopy)
{
    const OsGuard guard(g_dbLock);
    CDbDatum* const differ = Find(DB_ID_IMAGESDIFFERENT);
    if (differ == nullptr) {
        return DB_STS_SUCCESS;
    }
    bool isNeeded = DbValue(DB_ID_TOGGLEPATCH) > DB_ID_TOGGLEPATCH_ENUM_NONE;
    for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR}) {
        const EDBBIN color = GetBinSameSide(bin);
        isNeeded = isNeeded || DbIsAutoColor(bin) || DbIsAutoColor(color) ||
                   (GetCameraEnable(bin) && GetCameraEnable(color));
    }
    if (isNeeded) {
        return SetCurrentLong(differ, DB_ID_IMAGESDIFFERENT_ENUM_TRUE);
    }
    if (differ->GetCurrentLong() == DB_ID_IMAGESDIFFERENT_ENUM_TRUE && !a_isWithoutCopy) {
        m_isCopyingImages = true;
    }
    return SetCurrentLong(differ, DB_ID_IMAGESDIFFERENT_ENUM_FALSE);
}

bool CDatabase::IsFrontAndRearIdentical(EDBBIN a_bin)
{
    if (!DbIsCameraBin(a_bin)) {
        OS_LOG_ERROR("Unrecognized edbbin...%d", a_bin);
        return false;
    }
    const OsGuard guard(g_dbLock);
    const EDBBIN frontBin = DbIsRearBin(a_bin) ? GetBinOtherSide(a_bin) : a_bin;
    for (int id = DB_ID_UNDEFINED + 1; id < DB_ID_LAST; ++id) {
        CDbDatum* const front = FindInBin(frontBin, id);
        CDbDatum* const rear =
            front == nullptr ? nullptr : FindInBin(GetBinOtherSide(frontBin), id);
        if (rear == nullptr || front->GetDataType() != DB_DATATYPE_LONG ||
            front->GetCurrentLong() == rear->GetCurrentLong()) {
            continue;
        }
        OS_LOG(OS_LOGFLAG_DATA, "%s doesn't match: F=%d R=%d", front->GetName(),
               front->GetCurrentLong(), rear->GetCurrentLong());
        return false;
    }
    return true;
}

// Edges can be filled on models that list a way to do so, beside "none".
EDBACCESS CDatabase::FixAccessEdgeFill(CDbDatum* a_datum)
{
    if (a_datum == nullptr) {
        return DB_ACCESS_UNDEFINED;
    }
    const OsGuard guard(g_dbLock);
    if (ConfigEnumGetFirst("edgefill", DB_CONFIGTARGET_COMMON) == nullptr) {
        return a_datum->GetAccess();
    }
    CDbDatum* const fill =
        CDbDatum::DbDatumFind(a_datum->GetWindow(), DB_ID_IMAGEEDGEFILL, a_datum->GetBin());
    if (fill == nullptr) {
        return DB_ACCESS_UNDEFINED;
    }
    bool isFillable = fill->IsSupported();
    if (isFillable && a_datum->GetId() == DB_ID_IMAGEEDGEBOTTOM) {
        FixDefaultEnumFromDbConfig(fill, DB_CONFIGTARGET_COMMON);
        isFillable = EnumGetDefaultItemCount(fill) != 1 ||
                     EnumGetDefaultItem(fill, 0) != DB_ID_IMAGEEDGEFILL_ENUM_NONE;
    }
    if (!isFillable) {
        fill->SetAccess(DB_ACCESS_UNDEFINED);
        a_datum->SetAccess(DB_ACCESS_UNDEFINED);
    }
    return a_datum->GetAccess();
}

int CDatabase::GetOutputImageCountGivenPageCount(int a_pages)
{
    if (a_pages < 1) {
        return 0;
    }
    const OsGuard guard(g_dbLock);
    if (a_pages == 1 && ConfigEnumGetFirst("imagemerge", DB_CONFIGTARGET_COMMON) != nullptr &&
        DbValue(DB_ID_IMAGEMERGE) > DB_ID_IMAGEMERGE_ENUM_NONE) {
        return 1;
    }
    if (ConfigExists("sheetcount", DB_CONFIGTARGET_COMMON)) {
        return 0; // the scanner counts sheets itself
    }
    int images = 0;
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        if (!GetCameraEnable(bin)) {
            continue;
        }
        // Colors that are dropped may come in an image of their own.
        const CDbDatum* const second = FindInBin(bin, DB_ID_ECDOINCLUDENONDROPPED);
        const bool isSecond =
            second != nullptr && second->GetAccess() != DB_ACCESS_READWRITEHIDDEN &&
            DbValue(DB_ID_ECDOINCLUDENONDROPPED, bin) == DB_ID_ECDOINCLUDENONDROPPED_ENUM_TRUE;
        images += isSecond ? 2 : 1;
    }
    return images * a_pages;
}

// Functions of CDatabase and db_sizes.h for paper sizes, frames and cropping modes.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/paper/db_cdbframe.h"
#include "db/paper/db_sizes.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbrange.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_coslocale.h"

bool CDatabase::IsValidFrame(int a_x, int a_y, int a_width, int a_height, int a_angle,
                             int a_minWidth, int a_minHeight, int a_maxWidth, int a_maxHeight)
{
    return CDbFrame::IsValidFrame(a_x, a_y, a_width, a_height, a_angle, a_minWidth, a_minHeight,
                                  a_maxWidth, a_maxHeight);
}

int CDatabase::ConvertWindowSizeFromFrame(int a_x, int a_y, int a_width, int a_height)
{
    return CDbFrame::SupportedSizesFromCurrentFrame(a_x, a_y, a_width, a_height);
}

int CDatabase::Convert1200FromSupportedSizes(int a_paperSize, bool a_isCentered, int a_width,
                                             int a_height, int a_id)
{
    return CDbFrame::Cvt1200FromSupportedSizes(a_paperSize, a_isCentered, a_width, a_height, a_id);
}

static int GetModelMax(CDatabase& a_database, const char* a_rangeName,
                       EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON)
{
    return static_cast<int>(a_database.Config().RangeGetMax(a_rangeName, a_device));
}

// ---- Paper sizes

bool DbUsesMetricUnits()
{
    constexpr int metric = 1;
    return g_poslocale != nullptr && g_poslocale->GetMeasurement() == metric;
}

int CDatabase::GetDefaultSupportedSizes()
{
    return DbUsesMetricUnits() ? DB_ID_SUPPORTEDSIZES_ENUM_A4 : DB_ID_SUPPORTEDSIZES_ENUM_USLETTER;
}

static int GetPaperWidth(int a_paperSize)
{
    return CDbFrame::Cvt1200FromSupportedSizes(a_paperSize, false, 0, 0, DB_ID_FRAMEWIDTH);
}

static int GetPaperHeight(int a_paperSize)
{
    return CDbFrame::Cvt1200FromSupportedSizes(a_paperSize, false, 0, 0, DB_ID_FRAMEHEIGHT);
}

static CDbEnum* CastToEnum(CDbDatum* a_setting)
{
    if (a_setting == nullptr || a_setting->GetContainerType() != DB_CONTAINERTYPE_ENUM) {
        OS_LOG_ERROR("a_hdbdatum is NULL");
        return nullptr;
    }
    return static_cast<CDbEnum*>(&a_setting->GetBaseWindowObject());
}

// Removes the paper sizes that are too large for the scanner. Also removes the sizes that users can
// define, but haven't defined yet: their width is 0.
void CDatabase::EnumSizeConstrainDefaultList(CDbDatum* a_sizes)
{
    const OsGuard guard(g_dbLock);
    CDbEnum* const sizes = CastToEnum(a_sizes);
    if (sizes == nullptr) {
        return;
    }
    const int maxWidth = GetModelMax(*this, "sheetwidth");
    const int maxHeight = GetModelMax(*this, "sheetheight");
    for (const int size : std::vector<int>(sizes->DefaultList())) {
        const int width = GetPaperWidth(size);
        const int height = GetPaperHeight(size);
        const bool fits = width > 0 && height > 0 && width <= maxWidth && height <= maxHeight;
        if (size != DB_ID_SUPPORTEDSIZES_ENUM_NONE && !fits) {
            sizes->DeleteDefaultItem(size);
        }
    }
}

// Adds the values USER0 to USER9, which stand for paper sizes that users define.
// EnumSizeConstrainDefaultList then removes the values that aren't defined yet.
void DbAdaptPaperSizesToModel(CDbEnum& a_sizes)
{
    const OsGuard guard(g_dbLock);
    CDbFrame::LoadCustomSupportedSizes();
    for (int size = DB_ID_SUPPORTEDSIZES_ENUM_USER0; size <= DB_ID_SUPPORTEDSIZES_ENUM_USER9;
         ++size) {
        a_sizes.AddDefaultItem(size);
    }
    DbGetDatabase().EnumSizeConstrainDefaultList(&a_sizes);
    if (const int usual = DbGetDatabase().GetDefaultSupportedSizes();
        a_sizes.HasDefaultItem(usual)) {
        a_sizes.SetDefaultLong(usual);
    }
    a_sizes.FixDefaultReset();
    DbGetDatabase().FixImagePresetFromPhysicalHeightAdjust(&a_sizes);
}

int CDatabase::ConvertSupportedSizesFromCurrentFrame()
{
    const OsGuard guard(g_dbLock);
    int width = 0;
    int height = 0;
    for (int window = 0; window < GetWindowMax(); ++window) {
        if (!DbIsWindowUsed(window)) {
            continue;
        }
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            const int itsWidth = DbGetSetting(DB_ID_FRAMEWIDTH, bin, window).GetNumber();
            const int itsHeight = DbGetSetting(DB_ID_FRAMEHEIGHT, bin, window).GetNumber();
            // The frames match no paper size if one of them is rotated, doesn't begin at the top of
            // the sheet, or has another size than the others.
            if (DbGetSetting(DB_ID_IMAGESKEWANGLE, bin, window).GetNumber() != 0 ||
                DbGetSetting(DB_ID_FRAMEYOFFSET, bin, window).GetNumber() != 0 ||
                (itsWidth != 0 && width != 0 && itsWidth != width) ||
                (itsHeight != 0 && height != 0 && itsHeight != height)) {
                return DB_ID_SUPPORTEDSIZES_ENUM_NONE;
            }
            width = std::max(width, itsWidth);
            height = std::max(height, itsHeight);
        }
    }
    return CDbFrame::SupportedSizesFromCurrentFrame(0, 0, width, height);
}

void CDatabase::FixImagePresetFromPhysicalHeightAdjust(CDbDatum* a_sizes)
{
    const OsGuard guard(g_dbLock);
    CDbEnum* const sizes = CastToEnum(a_sizes);
    if (sizes == nullptr) {
        return;
    }
    const DbSetting sheet = DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST);
    const int maxSheetLength = sheet ? sheet->GetCurrentLong() : GetModelMax(*this, "sheetheight");
    std::vector<int> fitting;
    std::ranges::copy_if(sizes->DefaultList(), std::back_inserter(fitting),
                         [maxSheetLength](int a_paperSize) {
                             return GetPaperHeight(a_paperSize) <= maxSheetLength;
                         });
    if (!fitting.empty() && std::ranges::count(fitting, a_sizes->GetCurrentLong()) == 0) {
        a_sizes->StoreValue(fitting[0]);
    }
    sizes->SetCurrentList(fitting);
}

// ---- Limits of frames

int DbGetMaxSheetLength()
{
    const OsGuard guard(g_dbLock);
    const DbSetting sheet = DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST);
    // While a profile is being loaded, `sheet` may still have its old value, unless `sheet` is the
    // setting that has just changed.
    const bool isKnown = sheet && (!CDbDatum::TestDbState(DB_STATE_PROFILE) ||
                                   CDbDatum::GetModified() == sheet.GetSettingObject());
    return isKnown ? sheet->GetCurrentLong() : GetModelMax(DbGetDatabase(), "sheetheight");
}

// While a profile is being loaded, this function is called for all windows. So it must be fast, and
// reads the table of setting objects directly.
int DbClampFrameValueToSheet(const CDbDatum& a_frameSetting, int a_sheetLength)
{
    const OsGuard guard(g_dbLock);
    const auto read = [&](EDBID a_id) {
        return g_dbSettingTable.Get(a_frameSetting.GetWindow(), a_id, a_frameSetting.GetBin())
            ->GetCurrentLongNoCallback();
    };
    const int y = read(DB_ID_FRAMEYOFFSET);
    const int height = read(DB_ID_FRAMEHEIGHT);
    const int extent = CDbFrame::GetMaxHeight(read(DB_ID_FRAMEXOFFSET), y, read(DB_ID_FRAMEWIDTH),
                                              height, read(DB_ID_IMAGESKEWANGLE));
    return a_frameSetting.GetId() == DB_ID_FRAMEYOFFSET
               ? std::min(y, std::max(a_sheetLength - extent, 0))
               : std::min(height - std::max(extent - a_sheetLength, 0), a_sheetLength);
}

void CDatabase::FixRangeFromPhysicalHeightAdjust(CDbDatum* a_range, bool a_canOnlyShrink)
{
    if (a_range == nullptr || a_range->GetContainerType() != DB_CONTAINERTYPE_RANGE) {
        OS_LOG_ERROR("a_hdbdatum is NULL");
        return;
    }
    const OsGuard guard(g_dbLock);
    auto& range = static_cast<CDbRange&>(a_range->GetBaseWindowObject());
    int maxSheetLength = DbGetMaxSheetLength();
    if (a_canOnlyShrink && maxSheetLength > range.GetMax()) {
        return;
    }
    maxSheetLength = std::min(maxSheetLength, range.GetDefaultLimits().max);

    const bool isFrame = range.GetId() == DB_ID_FRAMEHEIGHT || range.GetId() == DB_ID_FRAMEYOFFSET;
    const int value = isFrame ? DbClampFrameValueToSheet(range, maxSheetLength)
                              : std::min(range.GetCurrentLong(), maxSheetLength);
    // If maxSheetLength is less than the minimum of the range, SetCurrent fails and logs this.
    std::ignore = range.SetCurrent(std::max(value, range.GetMin()), range.GetMin(), maxSheetLength,
                                   range.GetLimits().step);
}

// Returns the horizontal offset of the area that a camera scans, after a change between the feeder
// and the flatbed. An area with a paper size, such as A4, moves with the paper, which lies in the
// middle of a feeder, but in the corner of a flatbed.
//
// An area that isn't exactly where the paper lies only moves if a_movesMisplacedFrames is true.
static int GetOffsetOnOtherDevice(int a_window, int a_bin, bool a_isToFlatbed,
                                  bool a_movesMisplacedFrames = false)
{
    const auto read = [&](EDBID a_id) { return DbGetSetting(a_id, a_bin, a_window).GetNumber(); };
    const int x = read(DB_ID_FRAMEXOFFSET);
    const int mode = read(DB_ID_CROPPINGMODE);
    const int size = CDbFrame::SupportedSizesFromCurrentFrame(
        x, read(DB_ID_FRAMEYOFFSET), read(DB_ID_FRAMEWIDTH), read(DB_ID_FRAMEHEIGHT));
    if (size == DB_ID_SUPPORTEDSIZES_ENUM_NONE || read(DB_ID_IMAGESKEWANGLE) != 0 ||
        (mode != DB_ID_CROPPINGMODE_ENUM_TRANSPORT && mode != DB_ID_CROPPINGMODE_ENUM_CONTINUOUS)) {
        return x;
    }
    const int middle = CDbFrame::Cvt1200FromSupportedSizes(
        size, true, DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber(), 0, DB_ID_FRAMEXOFFSET);
    const int before = a_isToFlatbed ? middle : 0;
    return x == before || a_movesMisplacedFrames ? middle - before : x;
}

static void MoveFramesToOtherDevice(bool a_isToFlatbed, bool a_movesMisplacedFrames)
{
    const OsGuard guard(g_dbLock);
    for (int window = 0; window < g_dbSettingTable.windowCount; ++window) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            DbGetSetting(DB_ID_FRAMEXOFFSET, bin, window)
                ->StoreValue(
                    GetOffsetOnOtherDevice(window, bin, a_isToFlatbed, a_movesMisplacedFrames));
        }
    }
}

void DbAdaptFramesToPaperSource(int a_oldPaperSource, int a_newPaperSource)
{
    const bool isToFlatbed = a_newPaperSource == DB_ID_PAPERSOURCE_ENUM_FLATBED;
    if (isToFlatbed != (a_oldPaperSource == DB_ID_PAPERSOURCE_ENUM_FLATBED)) {
        MoveFramesToOtherDevice(isToFlatbed, false);
    }
}

void DbAdaptFramesToModel()
{
    MoveFramesToOtherDevice(DbGetMachineValue(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_FLATBED,
                            true);
}

int CDatabase::GetAdjustedFrame(CDbDatum* a_frame)
{
    if (a_frame == nullptr) {
        OS_LOG_ERROR("a_hdbdatum is NULL");
        return 0;
    }
    const OsGuard guard(g_dbLock);
    // a_frame belongs to the base window, but the value may be needed for another window. So get
    // the number of the window whose scan setup is being written.
    const int window = DbGetScanSetupWindow();
    const auto find = [&](EDBID a_id) {
        CDbDatum* const datum = CDbDatum::DbDatumFind(window, a_id, a_frame->GetBin());
        return datum != nullptr && datum->IsSupported() ? datum : nullptr;
    };
    struct {
        CDbDatum* offset;
        CDbDatum* length;
        const char* sheet;
    } const across = {find(DB_ID_FRAMEXOFFSET), find(DB_ID_FRAMEWIDTH), "sheetwidth"},
            down = {find(DB_ID_FRAMEYOFFSET), find(DB_ID_FRAMEHEIGHT), "sheetheight"};
    if (across.offset == nullptr || across.length == nullptr || down.offset == nullptr ||
        down.length == nullptr) {
        OS_LOG_ERROR("Couldn't find all the frame in bin %d", a_frame->GetBin());
        return a_frame->GetCurrentLong();
    }
    const bool isFlatbed = NeedScanFromFlatbed(false);
    const EDBCONFIGTARGET part = isFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    // If the paper source includes both the feeder and the flatbed, FRAMEXOFFSET contains the
    // position in the feeder. Convert it for the flatbed.
    const bool isMoved =
        isFlatbed && DbGetSetting(DB_ID_PAPERSOURCE).GetNumber() != DB_ID_PAPERSOURCE_ENUM_FLATBED;
    for (const auto& [offset, length, sheet] : {across, down}) {
        const int most = GetModelMax(*this, sheet, part);
        const int begin = std::min(isMoved && offset == across.offset
                                       ? GetOffsetOnOtherDevice(window, a_frame->GetBin(), true)
                                       : offset->GetCurrentLong(),
                                   most);
        if (offset->GetId() == a_frame->GetId()) {
            return begin;
        }
        if (length->GetId() == a_frame->GetId()) {
            const int wanted = length->GetCurrentLong();
            const int least = static_cast<const CDbRange&>(length->GetBaseWindowObject()).GetMin();
            // A frame that reaches beyond the glass of the flatbed is cut off there, even if it
            // becomes smaller than its minimum.
            return begin + int64_t{wanted} <= most ? std::max(wanted, least)
                   : isFlatbed                     ? most - begin
                                                   : std::max(most - begin, least);
        }
    }
    OS_LOG_ERROR("Unrecognized edbid %d ", a_frame->GetId());
    return a_frame->GetCurrentLong();
}

int CDatabase::GetHeightMax(CDbDatum* a_setting)
{
    if (a_setting == nullptr) {
        return 0;
    }
    const OsGuard guard(g_dbLock);
    const auto reach = [&](int a_window, int a_bin) {
        const auto heightOf = [](int a_paperSize) {
            return CDbFrame::Cvt1200FromSupportedSizes(
                a_paperSize, true, DbGetSetting(DB_ID_PHYSICALWIDTH).GetNumber(),
                DbGetSetting(DB_ID_PHYSICALHEIGHTADJUST).GetNumber(), DB_ID_FRAMEHEIGHT);
        };
        switch (a_setting->GetId()) {
        case DB_ID_AUTOCOLORCONTENT:
        case DB_ID_CAMERAENABLE:
        case DB_ID_CROPPINGMODE:
        case DB_ID_FRAMEHEIGHT:
        case DB_ID_FRAMEYOFFSET:
        case DB_ID_INPUTDOCUMENT:
        case DB_ID_PAGESIZELIMIT:
        case DB_ID_TOGGLEPATCH:
            return DbGetSetting(DB_ID_FRAMEYOFFSET, a_bin, a_window).GetNumber() +
                   DbGetSetting(DB_ID_FRAMEHEIGHT, a_bin, a_window).GetNumber();
        case DB_ID_SUPPORTEDSIZES:
            return heightOf(a_setting->GetCurrentLong());
        case DB_ID_WINDOWSIZE:
            return heightOf(DbGetSetting(DB_ID_WINDOWSIZE, a_bin, a_window).GetNumber());
        default:
            return 0;
        }
    };
    int most = 0;
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        for (int window = 0; IsDefinedCropbox(bin) && window < GetWindowMax(); ++window) {
            most = std::max(most, DbIsWindowUsed(window) ? reach(window, bin) : 0);
        }
    }
    return most;
}

// ---- Cropping

bool CDatabase::IsCroppingBoxAllow(int a_croppingMode)
{
    switch (a_croppingMode) {
    case DB_ID_CROPPINGMODE_ENUM_TRANSPORT:
    case DB_ID_CROPPINGMODE_ENUM_DOCUMENT:
    case DB_ID_CROPPINGMODE_ENUM_CONTINUOUS:
    case DB_ID_CROPPINGMODE_ENUM_PHOTOINROI:
        return true;
    case DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION:
    case DB_ID_CROPPINGMODE_ENUM_AGGRESSIVEAUTOCROP:
    case DB_ID_CROPPINGMODE_ENUM_PHOTO:
        return false;
    default:
        OS_LOG_ERROR("Unrecognized cropping mode...%d", a_croppingMode);
        return false;
    }
}

bool CDatabase::IsCroppingBoxAlignmentCenter(int a_croppingMode)
{
    const OsGuard guard(g_dbLock);
    // On a flatbed, the sheet lies in the corner, not in the middle.
    return a_croppingMode == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS ||
           (a_croppingMode == DB_ID_CROPPINGMODE_ENUM_TRANSPORT &&
            DbGetSetting(DB_ID_PAPERSOURCE).GetNumber() != DB_ID_PAPERSOURCE_ENUM_FLATBED);
}

int CDatabase::GetCroppingForPreview(int a_croppingMode)
{
    const OsGuard guard(g_dbLock);
    if (!DbIsPreviewModeOn()) {
        OS_LOG_SEVERE("GetCroppingForPreview must only be called in preview state");
        return 0;
    }
    switch (a_croppingMode) {
    case DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION:
    case DB_ID_CROPPINGMODE_ENUM_DOCUMENT:
    case DB_ID_CROPPINGMODE_ENUM_PHOTOINROI:
        return DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION;
    case DB_ID_CROPPINGMODE_ENUM_TRANSPORT:
    case DB_ID_CROPPINGMODE_ENUM_CONTINUOUS:
    case DB_ID_CROPPINGMODE_ENUM_NONE:
        return DB_ID_CROPPINGMODE_ENUM_TRANSPORT;
    case DB_ID_CROPPINGMODE_ENUM_AGGRESSIVEAUTOCROP:
    case DB_ID_CROPPINGMODE_ENUM_PHOTO:
        return a_croppingMode;
    default:
        OS_LOG_ERROR("Unexpected DB_ID_CROPPINGMODE...%d", a_croppingMode);
        return a_croppingMode;
    }
}

bool DbDoesPreviewShowWholeSheet(int a_bin)
{
    const OsGuard guard(g_dbLock);
    return DbIsPreviewModeOn() && DbGetDatabase().GetCroppingForPreview(
                                      DbGetSetting(DB_ID_CROPPINGMODE, a_bin, 0).GetNumber()) ==
                                      DB_ID_CROPPINGMODE_ENUM_TRANSPORT;
}

// Returns true if the camera's cropping mode uses a frame, and if the camera is on or the scanner
// can switch to it during the scan.
bool CDatabase::IsDefinedCropbox(int a_bin)
{
    if (!DbIsCameraBin(a_bin)) {
        OS_LOG_SEVERE("Unrecognized value...");
        return false;
    }
    const OsGuard guard(g_dbLock);
    switch (DbGetSetting(DB_ID_CROPPINGMODE, a_bin, 0).GetNumber()) {
    case 0: // the model doesn't support cropping
    case DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION:
    case DB_ID_CROPPINGMODE_ENUM_AGGRESSIVEAUTOCROP:
    case DB_ID_CROPPINGMODE_ENUM_PHOTO:
        return false;
    default:
        break;
    }
    const EDBBIN other = DbGetCameraForOtherImageType(static_cast<EDBBIN>(a_bin));
    return GetCameraEnable(a_bin) ||
           DbGetSetting(DB_ID_TOGGLEPATCH).GetNumber() > DB_ID_TOGGLEPATCH_ENUM_NONE ||
           (GetCameraEnable(other) && (DbIsColorDetectionOn(a_bin) || DbIsColorDetectionOn(other)));
}

void CDatabase::ValidateSleeveDocument()
{
    const OsGuard guard(g_dbLock);
    const DbSetting sleeve = DbGetSetting(DB_ID_SLEEVEDOCUMENT);
    if (!sleeve || sleeve->GetCurrentLong() != DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED) {
        return;
    }
    OS_LOG_DEBUG("Validating SleeveDocument 'Folded' State...");
    const auto hasBoth = [this](EDBBIN a_bin) {
        return GetCameraEnable(a_bin) && GetCameraEnable(DbGetCameraForOtherImageType(a_bin));
    };
    const bool isTwoSided =
        DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber() == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;
    const char* const reason =
        DbGetSetting(DB_ID_TOGGLEPATCH).GetNumber() > DB_ID_TOGGLEPATCH_ENUM_NONE
            ? "Toggle Patch is on"
        : DbIsColorDetectionOn(DbGetBin(GetWindowBin())) ? "Auto Color Content is on"
        : hasBoth(DB_BIN_BITONAL_FRONT) || (isTwoSided && hasBoth(DB_BIN_BITONAL_REAR))
            ? "there are multiple images per side"
            : nullptr;
    if (reason == nullptr) {
        return;
    }
    OS_LOG_DEBUG("Sleeve cannot be 'FOLDED' when %s", reason);
    sleeve.SetIfSupported(sleeve.ListContains(DB_ID_SLEEVEDOCUMENT_ENUM_NONE)
                              ? int(DB_ID_SLEEVEDOCUMENT_ENUM_NONE)
                              : sleeve->GetDefaultLong());
}

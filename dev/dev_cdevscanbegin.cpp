// Begins a scan, and reads the settings for it.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_cdevscan.h"
#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_tidy.h"
#include "os/image/os_cosimage.h"

static constexpr EDBBIN s_cameras[] = {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR,
                                       DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};

CDevScan::CDevScan(const DevSessionParts& a_parts)
    : m_parts(a_parts), m_feederLoaded(DB_ID_FEEDERLOADED_ENUM_TRUE)
{
}
CDevScan::~CDevScan() = default;

EDEVSTS CDevScan::Begin()
{
    CDatabase& database = m_parts.database;
    for (const char* const count :
         {"lampwarmuptime", "multifeedcount", "patchcountfront", "patchcountrear"}) {
        database.Config().SetNumber(count, 0);
    }
    ReadOptionsFromSettings();

    // The last scan may have ended in the middle of a sheet. Count this sheet, too.
    m_imageNumbers.page += m_imageNumbers.imageOnSheet > 1 ? 1 : 0;
    m_imageNumbers.imageOnSheet = 1;
    m_imageNumbers.sheetInScan = 1;
    if (m_options.isPreview || CDatabase::TestDbState(DB_STATE_ECDOLEARNING) ||
        CDatabase::TestDbState(DB_STATE_COLORLEARNING)) {
        m_imageNumbers = {1, 1, 1, 1};
    }
    m_remainingImages = GetExpectedScanImageCount();
    OS_LOG_DEBUG("m_lImagesRemaining=%d", m_remainingImages.load());

    for (CImgQueue* const queue :
         {&m_output, &m_unreleasedImages, &m_releasedImages, &m_scannerMessages}) {
        queue->ResetAll();
    }
    m_undecidedSince = {};
    m_hasReducedStorage = false;
    m_nextImage.reset();
    {
        const OsGuard guard(m_statisticsLock);
        m_statistics.images = 0;
    }
    m_isStopRequested = false;
    m_isWaitingForCaller = m_options.isOnDemand;
    m_isWaitingForScanner = false;
    m_hasDeliveredImage = false;
    m_hasDiscardedBlank = false;
    m_stopReason.store(DEV_STS_CANCEL);
    m_lastPushedStatus.store(DEV_STS_SUCCESS);
    m_parts.events.AllowDeviceLostEvent();
    PrepareImageSaving();
    if (OsLogIsEnabled(OS_LOGFLAG_DEBUG)) {
        g_posmem->DumpSystem("TavMemStartScan.txt");
    }

    m_isScanning = true;
    if (m_thread.Start("ScanThread", OsThreadMethod<&CDevScan::Run>, this) == OS_STS_SUCCESS) {
        return DEV_STS_SUCCESS;
    }
    m_isScanning = false;
    return DEV_STS_FAIL;
}

// Returns true if a window can deliver several images of a sheet, such as one for each document on
// the flatbed's glass.
static bool HasSeveralImagesPerWindow()
{
    return DbGetSetting(DB_ID_FLATBEDMULTIDOCLOCATE).GetNumber() ==
               DB_ID_FLATBEDMULTIDOCLOCATE_ENUM_ON ||
           DbGetSetting(DB_ID_SPLITDOCUMENTCOUNT).GetNumber() > DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE;
}

void CDevScan::ReadOptionsFromSettings()
{
    CDatabase& database = m_parts.database;
    const auto has = [&](const char* a_key) { return database.Config().Exists(a_key); };
    ScanOptions plan;
    plan.isPreview = DbGetSetting(DB_ID_PREVIEWMODE).GetNumber() == DB_ID_PREVIEWMODE_ENUM_TRUE;
    plan.isPreviewOfLastSheet =
        plan.isPreview &&
        DbGetSetting(DB_ID_PREVIEWIMAGEACQUIRE).GetNumber() == DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE;
    plan.isOnDemand = DbGetSetting(DB_ID_AUTOSCAN).GetNumber() == DB_ID_AUTOSCAN_ENUM_FALSE;
    const int toggling = DbGetSetting(DB_ID_TOGGLEPATCH).GetNumber();
    plan.isToggling = toggling != 0 && toggling != DB_ID_TOGGLEPATCH_ENUM_NONE &&
                      toggling != DB_ID_TOGGLEPATCH_ENUM_DETECTONLY;
    plan.isFromFlatbed = database.NeedScanFromFlatbed(false);
    plan.isFromFeeder =
        !plan.isFromFlatbed && (!has("inquiryflatbed") || database.IsPapersourceADFSpecific());
    plan.part = plan.isFromFlatbed && has("modeldirectoryflatbed") ? DB_ID_FIRMWARE_ENUM_FLATBED
                                                                   : DB_ID_FIRMWARE_ENUM_ADF;
    plan.usesMirel = m_parts.mirel.IsUsedToScan();
    database.SetScanSource(plan.isFromFlatbed ? DB_SCANSOURCE_FLATBED : DB_SCANSOURCE_ADF);
    plan.returnsEndOfSheet =
        !has("useendofsheet") || database.Config().GetNumber("useendofsheet") != 0;
    const bool isOfAll = has("usedevicetypecommandset");
    plan.isSheetEndMarked = has("endofsheetreportimage");
    plan.isFlatbedSheetEndMarked =
        isOfAll ? plan.isSheetEndMarked
                : database.Config().Exists("endofsheetreportimage", DB_CONFIGTARGET_FLATBED);
    plan.lastWindows = HasSeveralImagesPerWindow() ? std::vector<std::string>() : m_lastWindows;
    for (const EDBBIN bin : s_cameras) {
        plan.blankRules[bin] = {DbGetSetting(DB_ID_BLANKPAGEMODE, bin).GetNumber(),
                                DbGetSetting(DB_ID_BLANKPAGESIZE, bin).GetNumber(),
                                DbGetSetting(DB_ID_BLANKPAGECONTENT, bin).GetNumber()};
    }
    m_options = plan;
    m_options.cache = GetMaxUnreleasedImages();
}

int CDevScan::GetMaxUnreleasedImages() const
{
    const bool isTwoSided =
        DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber() == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;
    int size = 0;
    if (m_options.isFromFlatbed) {
        size = !isTwoSided && HasSeveralImagesPerWindow() ? 2 : 1;
    } else if (m_options.isOnDemand) {
        size = isTwoSided ? 2 : 1;
    } else {
        size = isTwoSided ? 6 : 3;
    }
    OS_LOG_DEBUG("### lCacheSize calculated...%d", size);
    constexpr int forPreview = 4;
    size = m_options.isPreview ? forPreview : GetConfiguredMaxUnreleasedImages(size, isTwoSided);
    OS_LOG_DEBUG("### lCacheSize final...%d", size);
    return size;
}

// Returns how many images the scanner may store at the same time. If this number isn't configured,
// returns a_default.
int CDevScan::GetConfiguredMaxUnreleasedImages(int a_default, bool a_isTwoSided) const
{
    int resolution = 0;
    std::array<bool, 6> isOn = {};
    for (const EDBBIN bin : s_cameras) {
        isOn[bin] =
            DbGetSetting(DB_ID_CAMERAENABLE, bin).GetNumber() == DB_ID_CAMERAENABLE_ENUM_TRUE;
        resolution =
            std::max(resolution, isOn[bin] ? DbGetSetting(DB_ID_XRESOLUTION, bin).GetNumber() : 0);
    }
    const auto forced = [](EDBCFGTAG a_tag) {
        return static_cast<int>(COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, a_tag, 0));
    };
    int size = 0;
    if (resolution <= DB_ID_XRESOLUTION_ENUM_200_DPI) {
        size = forced(DB_CFGTAG_FORCE_IMAGE_CACHE_SIZE_200);
    }
    if (size == 0 && resolution <= DB_ID_XRESOLUTION_ENUM_300_DPI) {
        size = forced(DB_CFGTAG_FORCE_IMAGE_CACHE_SIZE_300);
    }
    if (size == 0) {
        size = static_cast<int>(COsCfg::GetLong(OS_CFGTAG_FORCE_IMAGE_CACHE_SIZE, 0));
    }
    if (size <= 0) {
        return a_default;
    }
    const bool hasTwoOfSide = (isOn[DB_BIN_BITONAL_FRONT] && isOn[DB_BIN_COLOR_FRONT]) ||
                              (isOn[DB_BIN_BITONAL_REAR] && isOn[DB_BIN_COLOR_REAR]);
    size *= a_isTwoSided && !m_options.isFromFlatbed ? 2 : 1;
    size *= hasTwoOfSide ? 2 : 1;
    OS_LOG_DEBUG("### lCacheSize overridden by const.ini...%d (%s)", size,
                 a_isTwoSided ? "duplex" : "simplex");
    return size;
}

int CDevScan::GetExpectedScanImageCount()
{
    CDatabase& database = m_parts.database;
    if (m_options.isPreview) {
        return static_cast<int>(std::ranges::count_if(
            s_cameras, [&](EDBBIN a_bin) { return database.GetCameraEnable(a_bin); }));
    }
    if (CDatabase::TestDbState(DB_STATE_FLATBEDSCAN) ||
        CDatabase::TestDbState(DB_STATE_COLORLEARNING)) {
        return -1;
    }
    const int images = DbGetSetting(DB_ID_XFERCOUNT).GetNumber();
    const int sheets = DbGetSetting(DB_ID_PAGECOUNT).GetNumber();
    if (images > 0) {
        return images;
    }
    return sheets < 1 ? -1 : database.GetOutputImageCountGivenPageCount(sheets);
}

int CDevScan::GetOutputImageCount()
{
    CDatabase& database = m_parts.database;
    if (DbGetSetting(DB_ID_PREVIEWMODE).GetNumber() == DB_ID_PREVIEWMODE_ENUM_TRUE) {
        const bool isTwoSided =
            DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber() == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;
        const bool isOfLast = DbGetSetting(DB_ID_PREVIEWIMAGEACQUIRE).GetNumber() ==
                              DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE;
        return isTwoSided && !isOfLast ? 4 : 2;
    }
    const bool isFlatbed = CDatabase::TestDbState(DB_STATE_FLATBEDSCAN);
    if (CDatabase::TestDbState(DB_STATE_COLORLEARNING) && !isFlatbed) {
        return 0;
    }
    const int images = DbGetSetting(DB_ID_XFERCOUNT).GetNumber();
    const int sheets = isFlatbed ? 0 : DbGetSetting(DB_ID_PAGECOUNT).GetNumber();
    if (images > 0 || (images == 0 && sheets == 0)) {
        return images;
    }
    return sheets < 1 ? -1 : database.GetOutputImageCountGivenPageCount(sheets);
}

void CDevScan::PrepareImageSaving()
{
    m_savedImage.reset();
    if (m_parts.database.GetDebugSettings()->imagesToApplication != "on") {
        return;
    }
    const std::string folder = std::string(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY)) + "/images";
    OsCreateFolderIfMissing(folder);
    m_savedImagePath = folder + "/app";
    m_savedImage = OS_NEW(COsImage);
}

// CDatabase: writes parts of the tasks of the scan setup.

#include <string_view>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"

namespace {

// Writes the start tag of an element, and the end tag when this object is destroyed. So the task
// remains valid XML after an error.
class XmlElementScope {
public:
    XmlElementScope(COsXmlTask& a_task, const char* a_name, int a_depth)
        : m_task(a_task), m_name(a_name)
    {
        m_task.StartCommand(m_name, a_depth);
    }
    ~XmlElementScope() { m_task.FinalizeCommand(m_name); }
    XmlElementScope(const XmlElementScope&) = delete;
    XmlElementScope& operator=(const XmlElementScope&) = delete;

private:
    COsXmlTask& m_task;
    const char* const m_name;
};

} // namespace

static DbLookup2* GetLookupRecordOrLog(const CDbDatum& a_setting)
{
    if (a_setting.GetLookupRecord() == nullptr) {
        OS_LOG_SEVERE("pdblookup2 is NULL (%d)", a_setting.GetId());
    }
    return a_setting.GetLookupRecord();
}

static EDBSTS AddValueKeyword(COsXmlTask& a_task, const char* a_elementName, DbLookup2& a_lookup,
                              int a_value)
{
    const DbValueNames* const value = CDbLookup::FindDbEnum(&a_lookup, a_value);
    if (value == nullptr) {
        OS_LOG_SEVERE("pdblookupenum is NULL for the Id = %d; Value = %d", a_lookup.id, a_value);
        return DB_STS_FAILED;
    }
    a_task.AddArgument(a_elementName, value->lexicon);
    return DB_STS_SUCCESS;
}

// Adds an element for each selected value.
static EDBSTS AddSelectedValues(COsXmlTask& a_task, const CDbDatum& a_setting)
{
    DbLookup2* const lookup = GetLookupRecordOrLog(a_setting);
    if (lookup == nullptr) {
        return DB_STS_FAILED;
    }
    for (const int value : static_cast<const CDbEnum&>(a_setting).CurrentList()) {
        if (AddValueKeyword(a_task, lookup->lexicon, *lookup, value) != DB_STS_SUCCESS) {
            return DB_STS_FAILED;
        }
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::MakeXmlAddArgument(COsXmlTask* a_task, int a_id, int a_bin,
                                     const char* a_elementName)
{
    const OsGuard guard(g_dbLock);
    CDbDatum* const datum = CDbDatum::DbDatumFind(0, a_id, a_bin);
    if (!datum || !datum->IsSupported()) {
        return DB_STS_SUCCESS;
    }
    DbLookup2* const lookup = GetLookupRecordOrLog(*datum);
    if (lookup == nullptr) {
        return DB_STS_FAILED;
    }
    const char* const name = a_elementName == nullptr ? lookup->lexicon : a_elementName;
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM:
        return AddValueKeyword(*a_task, name, *lookup, datum->GetCurrentLong());
    case DB_CONTAINERTYPE_RANGE:
        a_task->AddArgument(name, datum->GetCurrentLong());
        return DB_STS_SUCCESS;
    default:
        OS_LOG_ERROR("Unrecognized container type...");
        return DB_STS_FAILED;
    }
}

// Returns the camera whose settings for barcodes and characters apply to both cameras of a side:
// the color camera if it is on, otherwise the bitonal camera.
static EDBBIN GetCameraOfSide(std::string_view a_sideKeyword)
{
    const EDBBIN color = a_sideKeyword == "rear" ? DB_BIN_COLOR_REAR : DB_BIN_COLOR_FRONT;
    return DbIsCameraOn(0, color) ? color : DbGetCameraForOtherImageType(color);
}

EDBSTS CDatabase::MakeXmlBarCodeSubCommand(COsXmlTask* a_task, const char* a_sideKeyword)
{
    static constexpr struct {
        EDBID id;
        const char* name;
    } region[] = {
        {DB_ID_BARCODESEARCHREGIONOFFSETX, "imageoffsetx"},
        {DB_ID_BARCODESEARCHREGIONOFFSETY, "imageoffsety"},
        {DB_ID_BARCODESEARCHREGIONWIDTH, "imagewidth"},
        {DB_ID_BARCODESEARCHREGIONHEIGHT, "imageheight"},
    };
    if (COsCfg::GetLong(OS_CFGTAG_FORCE_BARCODE_SUB_COMMAND_OFF, 0) != 0) {
        OS_LOG_DEBUG("Skipping <barcode> subcommand...");
        return DB_STS_SUCCESS;
    }
    const OsGuard guard(g_dbLock);
    const EDBBIN bin = GetCameraOfSide(a_sideKeyword);
    if (DbGetSetting(DB_ID_BARCODEENABLE, bin, 0).GetNumber() != DB_ID_BARCODEENABLE_ENUM_TRUE) {
        return DB_STS_SUCCESS;
    }
    const XmlElementScope barcode(*a_task, "barcode", 2);
    const CDbDatum* const types = CDbDatum::DbDatumFind(0, DB_ID_BARCODETYPE, bin);
    EDBSTS status = types != nullptr && types->IsSupported() ? AddSelectedValues(*a_task, *types)
                                                             : DB_STS_SUCCESS;
    for (const EDBID id : {DB_ID_BARCODESEARCHMODE, DB_ID_BARCODECOUNT, DB_ID_BARCODESEARCHAREA}) {
        if (status == DB_STS_SUCCESS) {
            status = MakeXmlAddArgument(a_task, id, bin, nullptr);
        }
    }
    if (status != DB_STS_SUCCESS || DbGetSetting(DB_ID_BARCODESEARCHAREA, bin, 0).GetNumber() !=
                                        DB_ID_BARCODESEARCHAREA_ENUM_PARTIALDOCUMENT) {
        return status;
    }
    const XmlElementScope inner(*a_task, "region", 3);
    for (const auto& [id, name] : region) {
        if (status == DB_STS_SUCCESS) {
            status = MakeXmlAddArgument(a_task, id, bin, name);
        }
    }
    return status;
}

EDBSTS CDatabase::MakeXmlImageRotateOrthogonalCharSetSubCommand(COsXmlTask* a_task,
                                                                const char* a_sideKeyword)
{
    const OsGuard guard(g_dbLock);
    const EDBBIN bin = GetCameraOfSide(a_sideKeyword);
    if (!DbIsCameraOn(0, bin)) {
        OS_LOG_DEBUG("No cameras enabled for this side...");
        return DB_STS_SUCCESS;
    }
    const CDbDatum* const sets = CDbDatum::DbDatumFind(0, DB_ID_IMAGEROTATEORTHOGONALCHARSET, bin);
    if (sets == nullptr || !sets->IsSupported()) {
        return DB_STS_SUCCESS;
    }
    const XmlElementScope list(*a_task, "imagerotateorthogonalcharsetlist", 2);
    return AddSelectedValues(*a_task, *sets);
}

bool CDatabase::GetNeedSendWindowAdd(EDBBIN a_bin, EDBID_WINDOW a_window, const char** a_pixelType)
{
    if (!DbIsCameraBin(a_bin)) {
        OS_LOG_ERROR("Unrecognized bin %d...", a_bin);
        *a_pixelType = "rgb_24";
        return false;
    }
    const OsGuard guard(g_dbLock);
    if (DbIsRearBin(a_bin) &&
        (NeedScanFromFlatbed(false) ||
         DbGetSetting(DB_ID_PAPERSOURCE).GetNumber() == DB_ID_PAPERSOURCE_ENUM_FLATBED)) {
        return false;
    }
    const int format = DbGetSetting(DB_ID_IMAGEFORMAT, a_bin, GetWindow()).GetNumber();
    const bool isGray = format == 0 || format == DB_ID_IMAGEFORMAT_ENUM_GRAY_8;
    *a_pixelType = !DbIsColorBin(a_bin) ? "bw" : isGray ? "gray_8" : "rgb_24";
    return DbIsCameraOn(a_window, a_bin) ||
           (DbIsCameraOn(a_window, DbGetCameraForOtherImageType(a_bin)) &&
            (DbIsColorDetectionOn(a_bin) || DbIsPatchTogglingOn()));
}

const char* CDatabase::GetPatchToggleState(EDBBIN a_bin)
{
    const OsGuard guard(g_dbLock);
    const int window = DbGetScanSetupWindow();
    if (DbGetSetting(DB_ID_TOGGLEPATCH).GetNumber() <= DB_ID_TOGGLEPATCH_ENUM_NONE ||
        !DbIsCameraOn(window, a_bin)) {
        return "off";
    }
    return DbIsCameraOn(window, DbGetCameraForOtherImageType(a_bin)) ? "alwayson" : "on";
}

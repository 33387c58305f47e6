// Settings for how sheets are fed, and for the number of sheets.

#include "db/capability/db_rules.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_cdbprofilelist.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

DB_RULES(ADFACTIVEFEED, {.list = DbListSource::NUMERICAL})
DB_RULES(ADFSEPARATION, {.list = DbListSource::NUMERICAL})
DB_RULES(FEEDERMODE, {.list = DbListSource::FILTERED, .minCount = 2})
DB_RULES(FEEDGUARDIAN, {.list = DbListSource::FILTERED,
                        .minCount = 2,
                        .accessBelowMinCount = DB_ACCESS_READONLY,
                        .hasExcludableValues = true,
                        .accessRules = {{Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_ACCESS_HIDDEN}}})

DB_RULES(PAPERDESTINATION, {.list = DbListSource::NUMERICAL, .hasExcludableValues = true})
DB_RULES(PAPERJAMRESPONSE, {.list = DbListSource::ALPHABETICAL, .hasExcludableValues = true})

DB_PLAIN(ADFTIMEOUTENABLED)
DB_PLAIN(ADFUNIQUE)
DB_PLAIN(AUTOSCAN)
DB_PLAIN(COUNTONLYMODE)
DB_PLAIN(FEEDERLOADED)
DB_PLAIN(TRANSPORTAUTOSTART)

// ---- Timeouts if there is no more paper

static constexpr DbAccessRule s_endless = Unless(Is(DB_ID_ADFTIMEOUTENABLED_ENUM_TRUE));

class CTRANSPORTTIMEOUT final : public CDbRuleBased<CDbRange> {
public:
    using CDbRuleBased::CDbRuleBased;
    // If the first page may be on the flatbed, the feeder must not wait for it.
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const bool isAtOnce = !TestDbState(DB_STATE_ECDOLEARNING) &&
                              Is(DB_ID_PAPERSOURCE_ENUM_ADFFLATBED).IsTrueFor(*this) &&
                              !Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR).IsTrueFor(*this);
        CDbRuleBased::MakeXml(a_value, a_devices);
        AddElementToSetupTask(std::to_string(isAtOnce ? 0 : a_value).c_str(), a_devices,
                              "adftimeoutfirstpage");
    }
};
DB_CLASS(TRANSPORTTIMEOUT, {.accessRules = {s_endless}})

// All profiles can share one value of this setting, which UpdateShare sets.
class CTRANSPORTTIMEOUTRESPONSE final : public CDbRuleBased<CDbEnum> {
public:
    using CDbRuleBased::CDbRuleBased;
    void FixDefault() override
    {
        CDbRuleBased::FixDefault();
        if (IsSupported()) {
            DbGetDatabase().GetProfiles().UpdateShare(GetId());
        }
    }
};
DB_CLASS(TRANSPORTTIMEOUTRESPONSE, {.list = DbListSource::NUMERICAL,
                                    .isOptional = true,
                                    .hasExcludableValues = true,
                                    .accessRules = {s_endless}})

// ---- Number of sheets or images. Only one of them can be limited.

// Returns true if more than one sheet or image is to be scanned from the flatbed, and the
// configuration doesn't allow this.
static bool IsTooManyForFlatbed(const CDbDatum& a_count)
{
    return a_count.GetCurrentLongNoCallback() > 1 &&
           Is(DB_ID_PAPERSOURCE_ENUM_FLATBED).IsTrueFor(a_count) &&
           COsCfg::GetLong(OS_CFGTAG_FORCE_REPEAT_PLATEN, 0) == 0;
}

static bool IsFeederScan()
{
    return !DbIsPreviewModeOn() && !CDbDatum::TestDbState(DB_STATE_COLORLEARNING) &&
           !DbGetDatabase().NeedScanFromFlatbed(false);
}

static int GetForcedCountOr(EDBCFGTAG a_tag, int a_defaultCount)
{
    const long forced = COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, a_tag, 0);
    return forced > 0 ? static_cast<int>(forced) : a_defaultCount;
}

static constexpr const char* s_noCamera = "There are no cameras enabled...";

class CPAGECOUNT final : public CDbRuleBased<CDbRange> {
public:
    using CDbRuleBased::CDbRuleBased;
    // Sends the maximum number of sheets. If the scanner can't count sheets, sends the maximum
    // number of images instead.
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        const auto sendImages = [&](int a_count) {
            AddElementToSetupTask(std::to_string(a_count).c_str(), a_devices, "imagecount");
        };
        if (DbGetDatabase().Config().Exists("sheetcount")) {
            const int sheets = GetForcedCountOr(DB_CFGTAG_FORCE_SHEET_COUNT,
                                                TestDbState(DB_STATE_COLORLEARNING) ? 0 : a_value);
            CDbRuleBased::MakeXml(sheets, a_devices);
            if (sheets > 0 && IsFeederScan()) {
                sendImages(0);
            }
        } else if (a_value != 0 && IsFeederScan()) {
            const int images = DbGetDatabase().GetOutputImageCountGivenPageCount(a_value);
            if (images == 0) {
                OS_LOG_SEVERE("%s", s_noCamera);
            } else {
                sendImages(GetForcedCountOr(DB_CFGTAG_FORCE_SHEET_COUNT, images));
            }
        }
    }
};

class CXFERCOUNT final : public CDbRuleBased<CDbRange> {
public:
    using CDbRuleBased::CDbRuleBased;
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override
    {
        if (DbIsPreviewModeOn()) {
            // A preview is limited to one image for each camera that is on.
            int images = 0;
            for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
                images += DbGetDatabase().GetCameraEnable(bin);
            }
            if (images == 0) {
                OS_LOG_SEVERE("%s", s_noCamera);
            } else {
                CDbRuleBased::MakeXml(images, a_devices);
            }
        } else if (!IsFeederScan()) {
            CDbRuleBased::MakeXml(0, a_devices);
        } else if (DbGetSetting(DB_ID_PAGECOUNT).GetNumber() == 0) {
            // PAGECOUNT is 0 and doesn't limit the scan, so XFERCOUNT is sent.
            CDbRuleBased::MakeXml(GetForcedCountOr(DB_CFGTAG_FORCE_IMAGE_COUNT, a_value),
                                  a_devices);
        }
    }
};

static constexpr DbValueRule s_batches = {Is(DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), 0};
static constexpr DbValueRule s_longPaper = {Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS), 0};
DB_CLASS(PAGECOUNT, {.accessRules = {{If(IsTooManyForFlatbed)}},
                     .triggers = {DB_ID_PAPERSOURCE},
                     .valueRules = {s_batches, s_longPaper, {Not(DB_ID_XFERCOUNT, 0), 0}}})
DB_CLASS(XFERCOUNT, {.accessRules = {{If(IsTooManyForFlatbed), DB_ACCESS_READWRITEDISABLED}},
                     .triggers = {DB_ID_PAPERSOURCE},
                     .valueRules = {s_batches, s_longPaper, {Not(DB_ID_PAGECOUNT, 0), 0}}})

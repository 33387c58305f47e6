// How sheets are taken in, how many, and what watches over them.

#include "db/capability/db_rules.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_cdbprofilelist.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

DB_RULES(ADFACTIVEFEED, {.list = DbList::ORDERED})
DB_RULES(ADFSEPARATION, {.list = DbList::ORDERED})
DB_RULES(FEEDERMODE, {.list = DbList::CUT, .least = 2})
DB_RULES(FEEDGUARDIAN, {.list = DbList::CUT,
                        .least = 2,
                        .tooFew = DB_ACCESS_READONLY,
                        .isAlsoBase = true,
                        .steps = {{Is(DB_ID_PAPERSOURCE_ENUM_FLATBED), DB_ACCESS_HIDDEN}}})

DB_RULES(PAPERDESTINATION, {.list = DbList::ORDERED, .isAlsoBase = true})
DB_RULES(PAPERJAMRESPONSE, {.list = DbList::LISTED, .isAlsoBase = true})

DB_PLAIN(ADFTIMEOUTENABLED)
DB_PLAIN(ADFUNIQUE)
DB_PLAIN(AUTOSCAN)
DB_PLAIN(COUNTONLYMODE)
DB_PLAIN(FEEDERLOADED)
DB_PLAIN(TRANSPORTAUTOSTART)

// ---- When no more paper comes

static constexpr DbStep s_endless = Unless(Is(DB_ID_ADFTIMEOUTENABLED_ENUM_TRUE));

class CTRANSPORTTIMEOUT final : public CDbRuled<CDbRange> {
public:
    using CDbRuled::CDbRuled;
    // The first page may lie on the flatbed: then nobody waits for it.
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const bool isAtOnce = !TestDbState(DB_STATE_ECDOLEARNING) &&
                              Is(DB_ID_PAPERSOURCE_ENUM_ADFFLATBED).Holds(*this) &&
                              !Is(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR).Holds(*this);
        CDbRuled::MakeXml(a_value, a_mask);
        MakeXmlText(std::to_string(isAtOnce ? 0 : a_value).c_str(), a_mask, "adftimeoutfirstpage");
    }
};
DB_CLASS(TRANSPORTTIMEOUT, {.steps = {s_endless}})

// Profiles may share it.
class CTRANSPORTTIMEOUTRESPONSE final : public CDbRuled<CDbEnum> {
public:
    using CDbRuled::CDbRuled;
    void FixDefault() override
    {
        CDbRuled::FixDefault();
        if (IsSupported()) {
            Db().Profiles().UpdateShare(GetId());
        }
    }
};
DB_CLASS(TRANSPORTTIMEOUTRESPONSE,
         {.list = DbList::ORDERED, .isOptional = true, .isAlsoBase = true, .steps = {s_endless}})

// ---- How many sheets, or how many images: one of them counts

// The flatbed has but one sheet, unless somebody changes it.
static bool IsTooMany(const CDbDatum& a_count)
{
    return a_count.GetCurrentLongNoCallback() > 1 &&
           Is(DB_ID_PAPERSOURCE_ENUM_FLATBED).Holds(a_count) &&
           COsCfg::GetLong(OS_CFGTAG_FORCE_REPEAT_PLATEN, 0) == 0;
}

// A scan of pages from the feeder, as the user has set it up.
static bool IsFeederScan()
{
    return !DbIsPreview() && !CDbDatum::TestDbState(DB_STATE_COLORLEARNING) &&
           !Db().NeedScanFromFlatbed(false);
}

static int ForcedOr(EDBCFGTAG a_tag, int a_count)
{
    const long forced = COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, a_tag, 0);
    return forced > 0 ? static_cast<int>(forced) : a_count;
}

static constexpr const char* s_noCamera = "There are no cameras enabled...";

class CPAGECOUNT final : public CDbRuled<CDbRange> {
public:
    using CDbRuled::CDbRuled;
    // A scanner that can't count sheets is told how many images they give.
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        const auto sendImages = [&](int a_count) {
            MakeXmlText(std::to_string(a_count).c_str(), a_mask, "imagecount");
        };
        if (Db().Config().Exists("sheetcount")) {
            const int sheets = ForcedOr(DB_CFGTAG_FORCE_SHEET_COUNT,
                                        TestDbState(DB_STATE_COLORLEARNING) ? 0 : a_value);
            CDbRuled::MakeXml(sheets, a_mask);
            if (sheets > 0 && IsFeederScan()) {
                sendImages(0);
            }
        } else if (a_value != 0 && IsFeederScan()) {
            const int images = Db().GetOutputImageCountGivenPageCount(a_value);
            if (images == 0) {
                OS_LOG_SEVERE("%s", s_noCamera);
            } else {
                sendImages(ForcedOr(DB_CFGTAG_FORCE_SHEET_COUNT, images));
            }
        }
    }
};

class CXFERCOUNT final : public CDbRuled<CDbRange> {
public:
    using CDbRuled::CDbRuled;
    void MakeXml(int a_value, EDBDEVICEDATA a_mask) override
    {
        if (DbIsPreview()) {
            int images = 0; // one of each camera
            for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
                images += Db().GetCameraEnable(bin);
            }
            if (images == 0) {
                OS_LOG_SEVERE("%s", s_noCamera);
            } else {
                CDbRuled::MakeXml(images, a_mask);
            }
        } else if (!IsFeederScan()) {
            CDbRuled::MakeXml(0, a_mask);
        } else if (DbAt(DB_ID_PAGECOUNT).Number() == 0) { // else the sheets count
            CDbRuled::MakeXml(ForcedOr(DB_CFGTAG_FORCE_IMAGE_COUNT, a_value), a_mask);
        }
    }
};

static constexpr DbFollow s_batches = {Is(DB_ID_BATCHCOUNTENABLED_ENUM_TRUE), 0};
static constexpr DbFollow s_longPaper = {Is(DB_ID_CROPPINGMODE_ENUM_CONTINUOUS), 0};
DB_CLASS(PAGECOUNT, {.steps = {{If(IsTooMany)}},
                     .triggers = {DB_ID_PAPERSOURCE},
                     .follows = {s_batches, s_longPaper, {Not(DB_ID_XFERCOUNT, 0), 0}}})
DB_CLASS(XFERCOUNT, {.steps = {{If(IsTooMany), DB_ACCESS_READWRITEDISABLED}},
                     .triggers = {DB_ID_PAPERSOURCE},
                     .follows = {s_batches, s_longPaper, {Not(DB_ID_PAGECOUNT, 0), 0}}})

// Settings for how sheets are fed, and for the number of sheets.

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

// ---- Timeouts if there is no more paper

static constexpr DbStep s_endless = Unless(Is(DB_ID_ADFTIMEOUTENABLED_ENUM_TRUE));

class CTRANSPORTTIMEOUT final : public CDbRuled<CDbRange> {
public:
    using CDbRuled::CDbRuled;
    // If the first page may be on the flatbed, the feeder must not wait for it.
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

// All profiles can share one value of this setting. UpdateShare applies this value once the list of
// values is known.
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

// ---- Number of sheets or images. Only one of them can be limited.

// Returns true if the number is too large for the flatbed, which has only one sheet. The
// configuration can allow more.
static bool IsTooMany(const CDbDatum& a_count)
{
    return a_count.GetCurrentLongNoCallback() > 1 &&
           Is(DB_ID_PAPERSOURCE_ENUM_FLATBED).Holds(a_count) &&
           COsCfg::GetLong(OS_CFGTAG_FORCE_REPEAT_PLATEN, 0) == 0;
}

// Returns true if pages are scanned from the feeder with the user's settings.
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
    // A scanner that can't count sheets gets the number of their images instead.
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
            // A preview delivers one image for each camera that is on.
            int images = 0;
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
        } else if (DbAt(DB_ID_PAGECOUNT).Number() == 0) { // otherwise, PAGECOUNT is the limit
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

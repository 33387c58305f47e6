// CDbIa: determines the access and the defaults of the settings for image addresses, and when they
// react to other settings.

#include "db/indexing/db_cdbia.h"

#include <algorithm>
#include <array>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "db/indexing/db_cdbiareact.h"
#include "db/values/db_cdbenum.h"
#include "db/values/db_cdbrange.h"
#include "db/values/db_cdbstring.h"
#include "db/values/db_cdbtable.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

static int GetIndexingFormat() { return DbGetMachineValue(DB_ID_INDEXINGFORMAT); }

bool CDbIa::UsesImageAddresses()
{
    return GetIndexingFormat() == DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS;
}

bool CDbIa::IsLevelCounted(int a_level)
{
    for (int id = DB_ID_IMAGEADDRESS_A; IsField(id); ++id) {
        if (*DbGetMachineText(id) == '0' + a_level) {
            return true;
        }
    }
    return false;
}

bool CDbIa::IsValidationOff()
{
    return CDbDatum::TestDbState(DB_STATE_PROFILE) ||
           ((CDbDatum::TestDbState(DB_STATE_COMMAND) || CDbDatum::TestDbState(DB_STATE_UI)) &&
            COsCfg::GetLong(OS_CFGTAG_SKIP_IA_VALIDATION, 0) != 0);
}

// ---- Access

static bool AreSheetsCounted()
{
    return GetIndexingFormat() == DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE ||
           GetIndexingFormat() == DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP;
}

static EDBACCESS GetAccessForImageAddresses(const CDbDatum&)
{
    return CDbIa::UsesImageAddresses() ? DB_ACCESS_READWRITE : DB_ACCESS_READWRITEDISABLED;
}

static EDBACCESS GetIndexAccess(bool a_isCounted)
{
    return GetIndexingFormat() == 0 ? DB_ACCESS_UNDEFINED
           : a_isCounted            ? DB_ACCESS_READWRITE
                                    : DB_ACCESS_HIDDEN;
}
static EDBACCESS GetDocumentIndexAccess(const CDbDatum&)
{
    return GetIndexAccess(AreSheetsCounted() ||
                          GetIndexingFormat() == DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE);
}
static EDBACCESS GetSheetIndexAccess(const CDbDatum&) { return GetIndexAccess(AreSheetsCounted()); }

// Returns the access of BATCHCOUNT. This setting is disabled while PAGECOUNT or XFERCOUNT limits
// the scan.
static EDBACCESS GetBatchCountAccess(const CDbDatum& a_setting)
{
    const CDbDatum* const changed = CDbDatum::GetModified();
    // Turning BATCHCOUNTENABLED on resets PAGECOUNT and XFERCOUNT. They may still have their old
    // values here, so ignore them.
    const bool isSwitched = changed != nullptr && changed->GetId() == DB_ID_BATCHCOUNTENABLED;
    const bool isCounted =
        DbGetMachineValue(DB_ID_PAGECOUNT) > 0 || DbGetMachineValue(DB_ID_XFERCOUNT) > 0;
    return (isCounted && !isSwitched) ||
                   DbGetMachineValue(DB_ID_BATCHCOUNTENABLED) != DB_ID_BATCHCOUNTENABLED_ENUM_TRUE
               ? DB_ACCESS_DISABLED
               : GetAccessForImageAddresses(a_setting);
}

static EDBACCESS GetBatchSettingAccess(const CDbDatum& a_setting)
{
    return !a_setting.IsSupported() ? DB_ACCESS_UNDEFINED
           : DbGetMachineValue(DB_ID_BATCHCOUNTENABLED) == DB_ID_BATCHCOUNTENABLED_ENUM_FALSE
               ? DB_ACCESS_DISABLED
               : GetAccessForImageAddresses(a_setting);
}

static EDBACCESS GetPatchSettingAccess(const CDbDatum& a_setting)
{
    return !a_setting.IsSupported() ? DB_ACCESS_UNDEFINED
           : CDbIa::UsesImageAddresses() && DbGetMachineValue(DB_ID_PATCHCODEDETECTIONENABLED) !=
                                                DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE
               ? DB_ACCESS_DISABLED
               : GetAccessForImageAddresses(a_setting);
}

static EDBACCESS GetCurrentAccess(const CDbDatum& a_setting) { return a_setting.GetAccess(); }

// ---- The rules of all settings

namespace {

// When a setting doesn't react to other settings. FOR_PROFILES: while a profile is being loaded.
// WITHOUT_VALIDATION: while values aren't checked (see IsValidationOff).
enum class ReactionPause { NEVER, FOR_PROFILES, WITHOUT_VALIDATION };

// The rules of one setting, or of several settings with consecutive ids.
struct Rule {
    int id;
    EDBACCESS (*access)(const CDbDatum& a_datum);
    void (*react)(CDbDatum& a_datum, const CDbDatum& a_changed) = nullptr;
    ReactionPause pause = ReactionPause::NEVER;
    int last = id; // the last setting to which these rules apply
};

} // namespace

static constexpr auto s_withoutValidation = ReactionPause::WITHOUT_VALIDATION;
static constexpr Rule s_rules[] = {
    {DB_ID_BATCHCOUNT, GetBatchCountAccess, DbAdaptBatchCount},
    {DB_ID_BATCHCOUNTENABLED, GetAccessForImageAddresses, DbAdaptBatchCountEnabled},
    {DB_ID_BATCHENDFUNCTION, GetBatchSettingAccess},
    {DB_ID_BATCHLEVEL, GetBatchSettingAccess, DbAdaptBatchLevel, s_withoutValidation},
    {DB_ID_BATCHSTARTFUNCTION, GetBatchSettingAccess, DbAdaptBatchStart, s_withoutValidation},
    {DB_ID_IMAGEADDRESS, GetAccessForImageAddresses, DbAdaptImageAddress, s_withoutValidation},
    {DB_ID_IMAGEADDRESSSCANNER, GetAccessForImageAddresses},
    {DB_ID_IMAGEADDRESSTEMPLATES, GetAccessForImageAddresses, DbAdaptImageAddressTemplate,
     s_withoutValidation},
    {DB_ID_IMAGEADDRESSTEMPLATES_PREV, GetCurrentAccess, DbAdaptPreviousAddressTemplate,
     ReactionPause::FOR_PROFILES},
    {DB_ID_IMAGEADDRESS_A, GetAccessForImageAddresses, DbAdaptImageAddressField,
     s_withoutValidation, DB_ID_IMAGEADDRESS_D},
    {DB_ID_INDEXINGDOCUMENT, GetDocumentIndexAccess},
    {DB_ID_INDEXINGPRINTONPATCH, GetSheetIndexAccess},
    {DB_ID_INDEXINGSHEET, GetSheetIndexAccess, DbAdaptSheetIndex},
    {DB_ID_LEVELTOFOLLOW1, GetAccessForImageAddresses, DbAdaptAddressLevelToFollow,
     s_withoutValidation, DB_ID_LEVELTOFOLLOW3},
    {DB_ID_PATCHCODEDETECTIONENABLED, GetPatchSettingAccess, DbAdaptPatchDetection},
    {DB_ID_PATCHFEATURE1, GetPatchSettingAccess, nullptr, ReactionPause::NEVER,
     DB_ID_PATCHTRANSFER},
    {DB_ID_PRINTERWRITESEQUENCESTRING, GetCurrentAccess, DbAdaptImprinterAddressCodes,
     ReactionPause::FOR_PROFILES},
};

// The rules, indexed by setting. They are needed at every change, so finding them must be fast.
static constexpr auto s_ruleOf = [] {
    std::array<const Rule*, DB_ID_LAST> rules = {};
    for (const Rule& rule : s_rules) {
        std::fill(&rules[rule.id], &rules[rule.last] + 1, &rule);
    }
    return rules;
}();

static const Rule* FindRule(const CDbDatum& a_setting)
{
    const Rule* const rule = s_ruleOf[a_setting.GetId()];
    if (rule == nullptr) {
        OS_LOG_ERROR("Unrecognized edbid...%d", a_setting.GetId());
    }
    return rule;
}

void CDbIa::FixAccess(CDbDatum& a_setting)
{
    if (const Rule* const rule = FindRule(a_setting)) {
        a_setting.SetAccess(rule->access(a_setting));
    }
}

// Changing one of these settings can change the access of other settings, even if no image
// addresses are used.
static constexpr auto s_affectsAccess = [] {
    constexpr struct {
        int first;
        int last;
    } ids[] = {
        {DB_ID_BATCHCOUNT, DB_ID_BATCHSTARTFUNCTION},
        {DB_ID_CHECKDIGIT, DB_ID_CHECKDIGIT},
        {DB_ID_IMAGEADDRESSTEMPLATES, DB_ID_IMAGEADDRESSTEMPLATES},
        {DB_ID_IMAGEADDRESS_A, DB_ID_IMAGEADDRESS_D},
        {DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT},
        {DB_ID_LEVELTOFOLLOW1, DB_ID_LEVELTOFOLLOW3},
        {DB_ID_PAGECOUNT, DB_ID_PAGECOUNT},
        {DB_ID_XFERCOUNT, DB_ID_XFERCOUNT},
        {DB_ID_PATCHCODEDETECTIONENABLED, DB_ID_PATCHTRANSFER},
        {DB_ID_PRINTERIMAGEADDRESSFORMAT, DB_ID_PRINTERIMAGEADDRESSLEVEL},
    };
    std::array<bool, DB_ID_LAST> isOne = {};
    for (const auto& [first, last] : ids) {
        std::fill(&isOne[first], &isOne[last] + 1, true);
    }
    return isOne;
}();

void CDbIa::ReactToChange(CDbDatum& a_setting, const CDbDatum& a_changed)
{
    const Rule* const rule = &a_setting == &a_changed ? nullptr : FindRule(a_setting);
    if (rule == nullptr) {
        return;
    }
    const bool isProfile = CDbDatum::TestDbState(DB_STATE_PROFILE);
    const bool isResting =
        (rule->pause == ReactionPause::WITHOUT_VALIDATION && IsValidationOff()) ||
        (rule->pause == ReactionPause::FOR_PROFILES && isProfile);
    if (rule->react != nullptr && !isResting) {
        rule->react(a_setting, a_changed);
    }
    // While a profile is being loaded, the access isn't updated here, because FixAccessAll does
    // this afterwards.
    if (!isProfile && (UsesImageAddresses() || s_affectsAccess[a_changed.GetId()])) {
        a_setting.SetAccess(rule->access(a_setting));
    }
}

// ---- Defaults, and values for the device

// Returns true if the model supports an indexing format that counts documents.
static bool CanCountDocuments()
{
    DbLookup2* const lookup =
        CDbDatum::DbDatumFindQuick(0, DB_ID_INDEXINGFORMAT, DB_BIN_MACHINE).GetLookupRecord();
    for (int format = DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE;
         lookup != nullptr && format <= DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP; ++format) {
        const DbValueNames* const value = CDbLookup::FindDbEnum(lookup, format);
        if (value != nullptr &&
            DbGetDatabase().Config().EnumExists("indexingformat", value->lexicon)) {
            return true;
        }
    }
    return false;
}

static bool CanCountSheets()
{
    const auto* const format =
        static_cast<const CDbEnum*>(CDbDatum::DbDatumFind(0, DB_ID_INDEXINGFORMAT, DB_BIN_MACHINE));
    return format != nullptr && (format->HasCurrentItem(DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE) ||
                                 format->HasCurrentItem(DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP));
}

void CDbIa::FixDefault(CDbDatum& a_setting)
{
    // First call FixDefault of the setting's base class.
    switch (a_setting.GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM:
        static_cast<CDbEnum&>(a_setting).CDbEnum::FixDefault();
        break;
    case DB_CONTAINERTYPE_RANGE:
        static_cast<CDbRange&>(a_setting).CDbRange::FixDefault();
        break;
    default:
        static_cast<CDbString&>(a_setting).CDbString::FixDefault();
        break;
    }
    bool isThere = true;
    switch (a_setting.GetId()) {
    case DB_ID_INDEXINGFORMAT:
        DbGetDatabase().FixDefaultEnumFromDbConfig(static_cast<CDbEnum&>(a_setting),
                                                   DB_CONFIGTARGET_COMMON);
        isThere = static_cast<CDbEnum&>(a_setting).GetDefaultItemCount() > 0;
        break;
    case DB_ID_INDEXINGDOCUMENT:
        isThere = CanCountDocuments();
        break;
    case DB_ID_INDEXINGPRINTONPATCH:
    case DB_ID_INDEXINGSHEET:
        isThere = CanCountSheets();
        break;
    default:
        break;
    }
    if (!isThere) {
        a_setting.SetAccess(DB_ACCESS_UNDEFINED);
    }
}

void CDbIa::RecordCurrentAddress() { m_lastScannerAddress = DbGetMachineText(DB_ID_IMAGEADDRESS); }

bool CDbIa::AcceptsScannerAddress(const char* a_scannerAddress)
{
    const std::string known =
        DbTrimImageAddressFromScanner(std::exchange(m_lastScannerAddress, a_scannerAddress));
    // `known` is the scanner's previous address, and m_lastScannerAddress is the new one.
    return known == DbTrimImageAddressFromScanner(DbGetMachineText(DB_ID_IMAGEADDRESS)) &&
           known != DbTrimImageAddressFromScanner(m_lastScannerAddress);
}

// Sends a_value if documents are indexed by image addresses and patch sheets are detected.
// Otherwise, sends the value that turns the setting off.
void CDbIa::MakeXml(CDbDatum& a_setting, int a_value, EDBDEVICEDATA a_devices)
{
    if (a_setting.GetId() < DB_ID_PATCHFEATURE1 || a_setting.GetId() > DB_ID_PATCHTRANSFER) {
        OS_LOG_ERROR("Unrecognized edbid...%d", a_setting.GetId());
        return;
    }
    constexpr int off = 1; // turns off any of these settings
    const bool isUsed =
        UsesImageAddresses() && DbGetSetting(DB_ID_PATCHCODEDETECTIONENABLED).GetNumber() ==
                                    DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE;
    static_cast<CDbEnum&>(a_setting).CDbEnum::MakeXml(isUsed ? a_value : off, a_devices);
}

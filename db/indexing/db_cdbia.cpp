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

static int Format() { return DbNumber(DB_ID_INDEXINGFORMAT); }

bool CDbIa::IsAddressing() { return Format() == DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS; }

bool CDbIa::HasLevel(int a_level)
{
    for (int id = DB_ID_IMAGEADDRESS_A; IsField(id); ++id) {
        if (*DbText(id) == '0' + a_level) {
            return true;
        }
    }
    return false;
}

bool CDbIa::IsRelaxed()
{
    return CDbDatum::TestDbState(DB_STATE_PROFILE) ||
           ((CDbDatum::TestDbState(DB_STATE_COMMAND) || CDbDatum::TestDbState(DB_STATE_UI)) &&
            COsCfg::GetLong(OS_CFGTAG_SKIP_IA_VALIDATION, 0) != 0);
}

// ---- Access

static bool CountsSheets()
{
    return Format() == DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE ||
           Format() == DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP;
}

static EDBACCESS AccessWhileAddressing(const CDbDatum&)
{
    return CDbIa::IsAddressing() ? DB_ACCESS_READWRITE : DB_ACCESS_READWRITEDISABLED;
}

static EDBACCESS AccessOfIndex(bool a_isCounted)
{
    return Format() == 0 ? DB_ACCESS_UNDEFINED
           : a_isCounted ? DB_ACCESS_READWRITE
                         : DB_ACCESS_HIDDEN;
}
static EDBACCESS AccessOfDocuments(const CDbDatum&)
{
    return AccessOfIndex(CountsSheets() || Format() == DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE);
}
static EDBACCESS AccessOfSheets(const CDbDatum&) { return AccessOfIndex(CountsSheets()); }

// If a scan is set to end after a certain number of sheets or images, batches aren't counted. But
// when users turn on the counting of batches, these numbers are reset, so they are ignored.
static EDBACCESS AccessOfBatchCount(const CDbDatum& a_datum)
{
    const CDbDatum* const changed = CDbDatum::GetModified();
    const bool isSwitched = changed != nullptr && changed->GetId() == DB_ID_BATCHCOUNTENABLED;
    const bool isCounted = DbNumber(DB_ID_PAGECOUNT) > 0 || DbNumber(DB_ID_XFERCOUNT) > 0;
    return (isCounted && !isSwitched) ||
                   DbNumber(DB_ID_BATCHCOUNTENABLED) != DB_ID_BATCHCOUNTENABLED_ENUM_TRUE
               ? DB_ACCESS_DISABLED
               : AccessWhileAddressing(a_datum);
}

static EDBACCESS AccessOfBatch(const CDbDatum& a_datum)
{
    return !a_datum.IsSupported() ? DB_ACCESS_UNDEFINED
           : DbNumber(DB_ID_BATCHCOUNTENABLED) == DB_ID_BATCHCOUNTENABLED_ENUM_FALSE
               ? DB_ACCESS_DISABLED
               : AccessWhileAddressing(a_datum);
}

static EDBACCESS AccessOfPatches(const CDbDatum& a_datum)
{
    return !a_datum.IsSupported() ? DB_ACCESS_UNDEFINED
           : CDbIa::IsAddressing() && DbNumber(DB_ID_PATCHCODEDETECTIONENABLED) !=
                                          DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE
               ? DB_ACCESS_DISABLED
               : AccessWhileAddressing(a_datum);
}

static EDBACCESS AccessAsItIs(const CDbDatum& a_datum) { return a_datum.GetAccess(); }

// ---- The rules of all settings

namespace {

// When a setting doesn't react to others: while a profile is loaded, or while values aren't checked
// (see IsRelaxed).
enum class Rests { NEVER, FOR_PROFILES, WHILE_RELAXED };

// The rules of one setting, or of several consecutive ones.
struct Rule {
    int id;
    EDBACCESS (*access)(const CDbDatum& a_datum);
    void (*react)(CDbDatum& a_datum, const CDbDatum& a_changed) = nullptr;
    Rests rests = Rests::NEVER;
    int last = id; // the last one if several consecutive settings share the rule
};

} // namespace

static constexpr auto s_relaxed = Rests::WHILE_RELAXED;
static constexpr Rule s_rules[] = {
    {DB_ID_BATCHCOUNT, AccessOfBatchCount, DbReactBatchCount},
    {DB_ID_BATCHCOUNTENABLED, AccessWhileAddressing, DbReactBatchCountEnabled},
    {DB_ID_BATCHENDFUNCTION, AccessOfBatch},
    {DB_ID_BATCHLEVEL, AccessOfBatch, DbReactBatchLevel, s_relaxed},
    {DB_ID_BATCHSTARTFUNCTION, AccessOfBatch, DbReactBatchStart, s_relaxed},
    {DB_ID_IMAGEADDRESS, AccessWhileAddressing, DbReactAddress, s_relaxed},
    {DB_ID_IMAGEADDRESSSCANNER, AccessWhileAddressing},
    {DB_ID_IMAGEADDRESSTEMPLATES, AccessWhileAddressing, DbReactTemplates, s_relaxed},
    {DB_ID_IMAGEADDRESSTEMPLATES_PREV, AccessAsItIs, DbReactPreviousTemplate, Rests::FOR_PROFILES},
    {DB_ID_IMAGEADDRESS_A, AccessWhileAddressing, DbReactField, s_relaxed, DB_ID_IMAGEADDRESS_D},
    {DB_ID_INDEXINGDOCUMENT, AccessOfDocuments},
    {DB_ID_INDEXINGPRINTONPATCH, AccessOfSheets},
    {DB_ID_INDEXINGSHEET, AccessOfSheets, DbReactSheets},
    {DB_ID_LEVELTOFOLLOW1, AccessWhileAddressing, DbReactLevelToFollow, s_relaxed,
     DB_ID_LEVELTOFOLLOW3},
    {DB_ID_PATCHCODEDETECTIONENABLED, AccessOfPatches, DbReactPatchDetection},
    {DB_ID_PATCHFEATURE1, AccessOfPatches, nullptr, Rests::NEVER, DB_ID_PATCHTRANSFER},
    {DB_ID_PRINTERWRITESEQUENCESTRING, AccessAsItIs, DbReactPrintSequence, Rests::FOR_PROFILES},
};

// The rules, indexed by setting. They are needed at every change, so finding them must be fast.
static constexpr auto s_ruleOf = [] {
    std::array<const Rule*, DB_ID_LAST> rules = {};
    for (const Rule& rule : s_rules) {
        std::fill(&rules[rule.id], &rules[rule.last] + 1, &rule);
    }
    return rules;
}();

static const Rule* RuleOf(const CDbDatum& a_datum)
{
    const Rule* const rule = s_ruleOf[a_datum.GetId()];
    if (rule == nullptr) {
        OS_LOG_ERROR("Unrecognized edbid...%d", a_datum.GetId());
    }
    return rule;
}

void CDbIa::FixAccess(CDbDatum& a_datum)
{
    if (const Rule* const rule = RuleOf(a_datum)) {
        a_datum.SetAccess(rule->access(a_datum));
    }
}

// The settings whose changes can affect the access of others even if no image addresses are used.
static constexpr auto s_isOfAddresses = [] {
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

void CDbIa::React(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    const Rule* const rule = &a_datum == &a_changed ? nullptr : RuleOf(a_datum);
    if (rule == nullptr) {
        return;
    }
    const bool isProfile = CDbDatum::TestDbState(DB_STATE_PROFILE);
    const bool isResting = (rule->rests == Rests::WHILE_RELAXED && IsRelaxed()) ||
                           (rule->rests == Rests::FOR_PROFILES && isProfile);
    if (rule->react != nullptr && !isResting) {
        rule->react(a_datum, a_changed);
    }
    // After a profile is loaded, FixAccessAll determines the access of all settings.
    if (!isProfile && (IsAddressing() || s_isOfAddresses[a_changed.GetId()])) {
        a_datum.SetAccess(rule->access(a_datum));
    }
}

// ---- Defaults, and values for the device

// Returns true if the model supports an indexing format that counts documents.
static bool CanCountDocuments()
{
    DbLookup2* const lookup =
        CDbDatum::DbDatumFindQuick(0, DB_ID_INDEXINGFORMAT, DB_BIN_MACHINE).GetLookup();
    for (int format = DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE;
         lookup != nullptr && format <= DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP; ++format) {
        const DbLookupEnum* const value = CDbLookup::FindDbEnum(lookup, format);
        if (value != nullptr && Db().Config().EnumExists("indexingformat", value->lexicon)) {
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

// The class of the setting calls this function instead of its base class's FixDefault, so this
// function has to call that FixDefault, too.
void CDbIa::FixDefault(CDbDatum& a_datum)
{
    switch (a_datum.GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM:
        static_cast<CDbEnum&>(a_datum).CDbEnum::FixDefault();
        break;
    case DB_CONTAINERTYPE_RANGE:
        static_cast<CDbRange&>(a_datum).CDbRange::FixDefault();
        break;
    default:
        static_cast<CDbString&>(a_datum).CDbString::FixDefault();
        break;
    }
    bool isThere = true;
    switch (a_datum.GetId()) {
    case DB_ID_INDEXINGFORMAT:
        Db().FixDefaultEnumFromDbConfig(static_cast<CDbEnum&>(a_datum), DB_CONFIGTARGET_COMMON);
        isThere = static_cast<CDbEnum&>(a_datum).GetDefaultItemCount() > 0;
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
        a_datum.SetAccess(DB_ACCESS_UNDEFINED);
    }
}

void CDbIa::ExpectAddress() { m_address = DbText(DB_ID_IMAGEADDRESS); }

bool CDbIa::IsNewAddress(const char* a_text)
{
    const std::string known = DbAddressFromScanner(std::exchange(m_address, a_text));
    // The result is false if the address in the database has been changed, but not sent to the
    // scanner yet.
    return known == DbAddressFromScanner(DbText(DB_ID_IMAGEADDRESS)) &&
           known != DbAddressFromScanner(m_address);
}

// Sends the value that turns the setting off if documents aren't indexed by image addresses,
// because the scanner then doesn't have to detect patch sheets.
void CDbIa::MakeXml(CDbDatum& a_datum, int a_value, EDBDEVICEDATA a_mask)
{
    if (a_datum.GetId() < DB_ID_PATCHFEATURE1 || a_datum.GetId() > DB_ID_PATCHTRANSFER) {
        OS_LOG_ERROR("Unrecognized edbid...%d", a_datum.GetId());
        return;
    }
    constexpr int off = 1; // turns off any of these settings
    const bool isUsed = IsAddressing() && DbAt(DB_ID_PATCHCODEDETECTIONENABLED).Number() ==
                                              DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE;
    static_cast<CDbEnum&>(a_datum).CDbEnum::MakeXml(isUsed ? a_value : off, a_mask);
}

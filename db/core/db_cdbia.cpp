// What follows from image addresses, and what they follow.

#include "db/core/db_cdbia.h"

#include <algorithm>
#include <array>
#include <string>
#include <string_view>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbenum.h"
#include "db/core/db_cdbrange.h"
#include "db/core/db_cdbstring.h"
#include "db/core/db_cdbtable.h"
#include "db/core/db_values.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

// ---- Templates

namespace {

struct Template {
    std::array<const char*, 4> fields;
    const char* address; // that the first document gets; null leaves it
};

} // namespace

// From the template "none" on.
static constexpr Template s_templates[] = {
    {{"FFFFFFFFF", "", "", ""}, "A"},
    {{"FFFFFFFFF", "333333", "222222", "111111"}, "A.1.0.0"},
    {{"FFFFFFFFF", "222222222", "111111111", ""}, "A.1.0"},
    {{"FFFFFFFFF", "111111111", "", ""}, "A.1"},
    {{"FFFFFFFFF", "333333333", "222222222", ""}, "A.1.0"},
    {{"FFFFFFFFF", "222222222", "", ""}, "A.1"},
};
static constexpr Template s_otherTemplate = {{"FFFFFFFFF", "", "", ""}, nullptr};

// Null for a custom one.
static const Template* CurrentTemplate()
{
    const int value = DbValue(DB_ID_IMAGEADDRESSTEMPLATES);
    const int place = value - DB_ID_IMAGEADDRESSTEMPLATES_ENUM_NONE;
    return place < 0 || value > DB_ID_IMAGEADDRESSTEMPLATES_ENUM_16 ? nullptr
           : place < static_cast<int>(std::size(s_templates))       ? &s_templates[place]
                                                                    : &s_otherTemplate;
}

static bool IsOfLevel(const char* a_field, int a_level) { return *a_field == '0' + a_level; }

bool CDbIa::HasLevel(int a_level)
{
    for (int id = DB_ID_IMAGEADDRESS_A; IsField(id); ++id) {
        if (IsOfLevel(DbText(id), a_level)) {
            return true;
        }
    }
    return false;
}

bool CDbIa::IsRelaxed()
{
    return CDbDatum::TestDbState(DB_STATE_PROFILE) ||
           (COsCfg::GetLong(OS_CFGTAG_SKIP_IA_VALIDATION, 0) != 0 &&
            (CDbDatum::TestDbState(DB_STATE_COMMAND) || CDbDatum::TestDbState(DB_STATE_UI)));
}

// ---- Access

static int Format() { return DbValue(DB_ID_INDEXINGFORMAT); }
static bool IsAddressing() { return Format() == DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS; }
static bool CountsSheets()
{
    return Format() == DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE ||
           Format() == DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP;
}

static EDBACCESS AccessWhileAddressing(const CDbDatum&)
{
    return IsAddressing() ? DB_ACCESS_READWRITE : DB_ACCESS_READWRITEDISABLED;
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

// A scan that ends after a number of sheets or images has no batches.
static EDBACCESS AccessOfBatchCount(const CDbDatum& a_datum)
{
    const CDbDatum* const changed = CDbDatum::GetModified();
    const bool isSwitched = changed != nullptr && changed->GetId() == DB_ID_BATCHCOUNTENABLED;
    const bool isCounted = DbValue(DB_ID_PAGECOUNT) > 0 || DbValue(DB_ID_XFERCOUNT) > 0;
    return (isCounted && !isSwitched) ||
                   DbValue(DB_ID_BATCHCOUNTENABLED) != DB_ID_BATCHCOUNTENABLED_ENUM_TRUE
               ? DB_ACCESS_DISABLED
               : AccessWhileAddressing(a_datum);
}

static EDBACCESS AccessOfBatch(const CDbDatum& a_datum)
{
    return !a_datum.IsSupported() ? DB_ACCESS_UNDEFINED
           : DbValue(DB_ID_BATCHCOUNTENABLED) == DB_ID_BATCHCOUNTENABLED_ENUM_FALSE
               ? DB_ACCESS_DISABLED
               : AccessWhileAddressing(a_datum);
}

static EDBACCESS AccessOfPatches(const CDbDatum& a_datum)
{
    return !a_datum.IsSupported() ? DB_ACCESS_UNDEFINED
           : IsAddressing() && DbValue(DB_ID_PATCHCODEDETECTIONENABLED) !=
                                   DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE
               ? DB_ACCESS_DISABLED
               : AccessWhileAddressing(a_datum);
}

static EDBACCESS AccessAsItIs(const CDbDatum& a_datum) { return a_datum.GetAccess(); }

// ---- Reactions

static void Store(CDbDatum& a_datum, const char* a_text)
{
    std::ignore = a_datum.SetCurrentString(a_text); // it says when the text is too long
}

static bool IsCount(const CDbDatum& a_datum)
{
    return a_datum.GetId() == DB_ID_PAGECOUNT || a_datum.GetId() == DB_ID_XFERCOUNT;
}

static bool IsLevelToFollow(const CDbDatum& a_datum)
{
    return a_datum.GetId() >= DB_ID_LEVELTOFOLLOW1 && a_datum.GetId() <= DB_ID_LEVELTOFOLLOW3;
}

// The template that has just been chosen, if one was.
static const Template* NewTemplate(const CDbDatum& a_changed)
{
    return a_changed.GetId() == DB_ID_IMAGEADDRESSTEMPLATES ? CurrentTemplate() : nullptr;
}

static void ReactNot(CDbDatum&, const CDbDatum&) {}

static void ReactBatchCount(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (IsCount(a_changed)) {
        a_datum.SetAccess(AccessOfBatchCount(a_datum));
    } else if (a_changed.GetId() == DB_ID_BATCHCOUNTENABLED && a_datum.GetCurrentLong() == 0 &&
               a_changed.GetCurrentLongNoCallback() == DB_ID_BATCHCOUNTENABLED_ENUM_TRUE) {
        a_datum.SetCurrentLong(1);
    }
}

static void ReactBatchCountEnabled(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (IsCount(a_changed) && a_changed.GetCurrentLongNoCallback() > 0) {
        a_datum.SetCurrentLong(DB_ID_BATCHCOUNTENABLED_ENUM_FALSE);
    }
}

// Levels 2 and 3 can only be meant while something counts them; else it is the first.
static bool LeaveLevel(CDbDatum& a_datum, int a_firstLevel, auto a_isCounted)
{
    const int level = a_datum.GetCurrentLong() - a_firstLevel + 1;
    const bool isLost = (level == 2 || level == 3) && !a_isCounted(level);
    if (isLost) {
        a_datum.SetCurrentLong(a_firstLevel);
    }
    return isLost;
}

static void ReactBatchLevel(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (CDbIa::IsField(a_changed.GetId())) {
        LeaveLevel(a_datum, DB_ID_BATCHLEVEL_ENUM_LEVEL1, CDbIa::HasLevel);
    } else if (const Template* const chosen = NewTemplate(a_changed)) {
        // The fields follow later.
        LeaveLevel(a_datum, DB_ID_BATCHLEVEL_ENUM_LEVEL1, [=](int a_level) {
            return std::ranges::any_of(
                chosen->fields, [=](const char* a_field) { return IsOfLevel(a_field, a_level); });
        });
    }
}

static void ReactBatchStart(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (CDbIa::IsField(a_changed.GetId())) {
        LeaveLevel(a_datum, DB_ID_BATCHSTARTFUNCTION_ENUM_LEVEL1, CDbIa::HasLevel);
    }
}

static void ReactLevelToFollow(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (NewTemplate(a_changed) != nullptr) {
        a_datum.SetCurrentLong(DB_ID_LEVELTOFOLLOW1_ENUM_LEVEL1);
    } else if (CDbIa::IsField(a_changed.GetId()) &&
               LeaveLevel(a_datum, DB_ID_LEVELTOFOLLOW1_ENUM_LEVEL1, CDbIa::HasLevel)) {
        Db().SetLastImageAddressError("E_LEVELTOFOLLOWRESET");
    }
}

// The scanner fills its counters with blanks and zeros.
static std::string AddressFromScanner(std::string_view a_address)
{
    constexpr size_t longest = 47;
    std::string address;
    for (int id = DB_ID_IMAGEADDRESS_A; CDbIa::IsField(id); ++id) {
        std::string_view part = a_address.substr(0, a_address.find('.'));
        const bool isLast = part.size() == a_address.size();
        a_address.remove_prefix(part.size() + (isLast ? 0 : 1));
        if (*DbText(id) != 'F' && !part.empty()) {
            part.remove_prefix(std::min(part.find_first_not_of(" 0"), part.size()));
            part = part.empty() ? "0" : part;
        }
        address += part;
        if (isLast) {
            break;
        }
        address += '.';
    }
    address.resize(std::min(address.size(), longest));
    address.resize(address.find_last_not_of('.') + 1);
    return address;
}

static void ReactAddress(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (CDbIa::IsField(a_changed.GetId())) {
        Store(a_datum, "");
    } else if (const Template* const chosen = NewTemplate(a_changed)) {
        if (chosen->address != nullptr) {
            Store(a_datum, chosen->address);
        }
    } else if (a_changed.GetId() == DB_ID_IMAGEADDRESSSCANNER) {
        const std::string address = AddressFromScanner(a_changed.GetCurrentStringNoCallback());
        Store(a_datum, address.c_str());
        OS_LOG_DEBUG("Set DB_ID_IMAGEADDRESS based on scanner's IA: %s", address.c_str());
        // The first one that the scanner tells is no change by anybody.
        if (std::string_view(a_datum.GetPreviousString()) == a_datum.GetDefaultString()) {
            static_cast<CDbString&>(a_datum).Copy(address.c_str());
        }
    }
}

static void ReactTemplates(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    const bool isOther =
        CDbIa::IsField(a_changed.GetId())
            ? std::string_view(a_changed.GetPreviousString()) !=
                  a_changed.GetCurrentStringNoCallback()
            : IsLevelToFollow(a_changed) &&
                  a_changed.GetPreviousLong() != a_changed.GetCurrentLongNoCallback();
    if (isOther) {
        a_datum.SetCurrentLong(DB_ID_IMAGEADDRESSTEMPLATES_ENUM_CUSTOM);
    }
}

static void ReactPreviousTemplate(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (a_changed.GetId() == DB_ID_IMAGEADDRESSTEMPLATES) {
        a_datum.SetCurrentLong(a_changed.GetCurrentLongNoCallback());
    }
}

static void ReactField(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (const Template* const chosen = NewTemplate(a_changed)) {
        Store(a_datum, chosen->fields[a_datum.GetId() - DB_ID_IMAGEADDRESS_A]);
    }
}

// Each document counts its own sheets.
static void ReactSheets(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (a_changed.GetId() == DB_ID_INDEXINGDOCUMENT &&
        Format() == DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE && a_datum.GetCurrentLong() != 0) {
        a_datum.SetCurrentLong(0);
    }
}

// Patches are looked for while they count something, whoever wanted what before.
static void ReactPatchDetection(CDbDatum& a_datum, const CDbDatum&)
{
    a_datum.SetCurrentLong(IsAddressing() ? DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE
                                          : DB_ID_PATCHCODEDETECTIONENABLED_ENUM_FALSE);
    a_datum.SetAccess(AccessOfPatches(a_datum));
}

static void ReactPatch(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    if (a_changed.GetId() == DB_ID_PATCHCODEDETECTIONENABLED) {
        a_datum.SetAccess(AccessOfPatches(a_datum));
    }
}

static bool IsInUse(int a_field)
{
    const CDbDatum& field = CDbDatum::DbDatumFindQuick(0, a_field, DB_BIN_MACHINE);
    const EDBACCESS access = field.GetAccess();
    return (access == DB_ACCESS_READONLY || access == DB_ACCESS_READWRITE ||
            access == DB_ACCESS_ENABLED) &&
           *DbText(a_field) != '\0';
}

// What is printed may name fields, A to D, that the addresses no longer have.
static void ReactPrintSequence(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    const std::string_view codes = a_datum.GetCurrentStringNoCallback();
    const bool isAsked = a_changed.GetId() == DB_ID_IMAGEADDRESSTEMPLATES ||
                         (a_changed.GetId() == DB_ID_INDEXINGFORMAT && IsAddressing());
    const bool isStale =
        isAsked && std::ranges::any_of(codes, [](char a_code) {
            return a_code >= 'A' && a_code <= 'D' && !IsInUse(DB_ID_IMAGEADDRESS_A + a_code - 'A');
        });
    if (isStale) {
        const std::string nothing(a_datum.GetSizetMaxString(), 'Z');
        Store(a_datum, nothing.c_str());
        OS_LOG_DEBUG("Wiped out DB_ID_PRINTERWRITESEQUENCESTRING: %s", nothing.c_str());
    }
}

// ---- All of them

namespace {

enum class Rests { NEVER, FOR_PROFILES, WHILE_RELAXED };

// From one capability to another.
struct Rule {
    int first;
    int last;
    EDBACCESS (*access)(const CDbDatum& a_datum);
    void (*react)(CDbDatum& a_datum, const CDbDatum& a_changed);
    Rests rests = Rests::NEVER;
};

} // namespace

static constexpr Rule s_rules[] = {
    {DB_ID_BATCHCOUNT, DB_ID_BATCHCOUNT, AccessOfBatchCount, ReactBatchCount},
    {DB_ID_BATCHCOUNTENABLED, DB_ID_BATCHCOUNTENABLED, AccessWhileAddressing,
     ReactBatchCountEnabled},
    {DB_ID_BATCHENDFUNCTION, DB_ID_BATCHENDFUNCTION, AccessOfBatch, ReactNot},
    {DB_ID_BATCHLEVEL, DB_ID_BATCHLEVEL, AccessOfBatch, ReactBatchLevel, Rests::WHILE_RELAXED},
    {DB_ID_BATCHSTARTFUNCTION, DB_ID_BATCHSTARTFUNCTION, AccessOfBatch, ReactBatchStart,
     Rests::WHILE_RELAXED},
    {DB_ID_IMAGEADDRESS, DB_ID_IMAGEADDRESS, AccessWhileAddressing, ReactAddress,
     Rests::WHILE_RELAXED},
    {DB_ID_IMAGEADDRESSSCANNER, DB_ID_IMAGEADDRESSSCANNER, AccessWhileAddressing, ReactNot},
    {DB_ID_IMAGEADDRESSTEMPLATES, DB_ID_IMAGEADDRESSTEMPLATES, AccessWhileAddressing,
     ReactTemplates, Rests::WHILE_RELAXED},
    {DB_ID_IMAGEADDRESSTEMPLATES_PREV, DB_ID_IMAGEADDRESSTEMPLATES_PREV, AccessAsItIs,
     ReactPreviousTemplate, Rests::FOR_PROFILES},
    {DB_ID_IMAGEADDRESS_A, DB_ID_IMAGEADDRESS_D, AccessWhileAddressing, ReactField,
     Rests::WHILE_RELAXED},
    {DB_ID_INDEXINGDOCUMENT, DB_ID_INDEXINGDOCUMENT, AccessOfDocuments, ReactNot},
    {DB_ID_INDEXINGPRINTONPATCH, DB_ID_INDEXINGPRINTONPATCH, AccessOfSheets, ReactNot},
    {DB_ID_INDEXINGSHEET, DB_ID_INDEXINGSHEET, AccessOfSheets, ReactSheets},
    {DB_ID_LEVELTOFOLLOW1, DB_ID_LEVELTOFOLLOW3, AccessWhileAddressing, ReactLevelToFollow,
     Rests::WHILE_RELAXED},
    {DB_ID_PATCHCODEDETECTIONENABLED, DB_ID_PATCHCODEDETECTIONENABLED, AccessOfPatches,
     ReactPatchDetection},
    {DB_ID_PATCHFEATURE1, DB_ID_PATCHTRANSFER, AccessOfPatches, ReactPatch},
    {DB_ID_PRINTERWRITESEQUENCESTRING, DB_ID_PRINTERWRITESEQUENCESTRING, AccessAsItIs,
     ReactPrintSequence, Rests::FOR_PROFILES},
};

static const Rule* RuleOf(const CDbDatum& a_datum)
{
    const int id = a_datum.GetId();
    const Rule* const rule = std::ranges::find_if(
        s_rules, [=](const Rule& a_rule) { return a_rule.first <= id && id <= a_rule.last; });
    if (rule == std::end(s_rules)) {
        OS_LOG_ERROR("Unrecognized edbid...%d", id);
        return nullptr;
    }
    return rule;
}

void CDbIa::FixAccess(CDbDatum& a_datum)
{
    if (const Rule* const rule = RuleOf(a_datum)) {
        a_datum.SetAccess(rule->access(a_datum));
    }
}

// Whether a change may open or close capabilities although no addresses are in use.
static bool IsOfAddresses(int a_id)
{
    static constexpr struct {
        int first;
        int last;
    } ids[] = {
        {DB_ID_BATCHCOUNT, DB_ID_BATCHSTARTFUNCTION},
        {DB_ID_CHECKDIGIT, DB_ID_CHECKDIGIT},
        {DB_ID_IMAGEADDRESSTEMPLATES, DB_ID_IMAGEADDRESSTEMPLATES},
        {DB_ID_IMAGEADDRESS_A, DB_ID_IMAGEADDRESS_D},
        {DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT},
        {DB_ID_LEVELTOFOLLOW1, DB_ID_LEVELTOFOLLOW3},
        {DB_ID_PATCHCODEDETECTIONENABLED, DB_ID_PATCHTRANSFER},
        {DB_ID_PRINTERIMAGEADDRESSFORMAT, DB_ID_PRINTERIMAGEADDRESSLEVEL},
    };
    return std::ranges::any_of(
        ids, [=](const auto& a_ids) { return a_ids.first <= a_id && a_id <= a_ids.last; });
}

void CDbIa::React(CDbDatum& a_datum, const CDbDatum& a_changed)
{
    const Rule* const rule = &a_datum == &a_changed ? nullptr : RuleOf(a_datum);
    if (rule == nullptr) {
        return;
    }
    if (IsAddressing() || IsOfAddresses(a_changed.GetId())) {
        a_datum.SetAccess(rule->access(a_datum));
    }
    const bool isResting = rule->rests == Rests::WHILE_RELAXED ? IsRelaxed()
                           : rule->rests == Rests::FOR_PROFILES
                               ? CDbDatum::TestDbState(DB_STATE_PROFILE)
                               : false;
    if (!isResting) {
        rule->react(a_datum, a_changed);
    }
}

// ---- Defaults and the device

// Whether the model has a way to index that counts documents.
static bool CanCountDocuments()
{
    DbLookup2* const lookup =
        CDbDatum::DbDatumFindQuick(0, DB_ID_INDEXINGFORMAT, DB_BIN_MACHINE).GetLookup();
    for (int format = DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE;
         lookup != nullptr && format <= DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP; ++format) {
        const DbLookupEnum* const value = CDbLookup::FindDbEnum(lookup, format);
        if (value != nullptr &&
            Db().ConfigEnumExists("indexingformat", value->lexicon, DB_CONFIGTARGET_COMMON)) {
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

// The capability's own rule has called this, so its container's is next.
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
        Db().FixDefaultEnumFromDbConfig(&a_datum, DB_CONFIGTARGET_COMMON);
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

// Without addresses the scanner needn't look for patches.
void CDbIa::MakeXml(CDbDatum& a_datum, int a_value, EDBDEVICEDATA a_mask)
{
    if (a_datum.GetId() < DB_ID_PATCHFEATURE1 || a_datum.GetId() > DB_ID_PATCHTRANSFER) {
        OS_LOG_ERROR("Unrecognized edbid...%d", a_datum.GetId());
        return;
    }
    constexpr int off = 1; // of all of them
    const bool isUsed = IsAddressing() && DbValue(DB_ID_PATCHCODEDETECTIONENABLED) ==
                                              DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE;
    static_cast<CDbEnum&>(a_datum).CDbEnum::MakeXml(isUsed ? a_value : off, a_mask);
}
